// Every product and quotient is rounded to the nearest integer, ties to the even one.
#include "ull/guided_filter_loops.h"

#include "kit/core/level.h"
#include "kit/core/rounding.h"
#include "kit/core/rows.h"
#include "util/scalar_math.h"

namespace LEVEL {
namespace {

// a * value, for an `a` of at most 32768, which is 1. Its negative fits a signed word.
LX_INLINE int16_t times(uint16_t a, int16_t value) { return q15_product(-a, -value); }

}  // namespace

void guided_filter_moments(plane<const uint8_t> guide, plane<uint16_t> squares,
                           plane<uint16_t> samples) {
  for (int y = 0; y < samples.height; y++) {
    const uint8_t* const from = guide[y];
    uint16_t* const sample = samples[y];
    uint16_t* const square = squares[y];
    for (int x = 0; x < samples.width; x++) sample[x] = from[x];
    for (int x = 0; x < samples.width; x++) square[x] = sample[x] * sample[x];
  }
}

void guided_filter_coefficients(plane<uint16_t> squares_to_a, plane<uint16_t> means_to_b,
                                int half_epsilon) {
  for (int y = 0; y < means_to_b.height; y++) {
    uint16_t* const a = squares_to_a[y];
    uint16_t* const b = means_to_b[y];
    for (int x = 0; x < means_to_b.width; x++) {
      const uint16_t mean = b[x];
      const int half_variance = qz_lx_round_shift(max(a[x] - mean * mean, 0), 1);
      const int divisor = clamp(half_variance + half_epsilon, 1, 65535);
      a[x] = __builtin_irint(32768.0 * half_variance / divisor);
      b[x] = mean - times(a[x], mean);
    }
  }
}

void guided_filter_apply(plane<const uint8_t> in, plane<const uint16_t> a, plane<const uint16_t> b,
                         plane<uint8_t> out) {
  const auto rule = [](uint8_t pixel, uint16_t a, uint16_t b) {
    return min<int16_t>(times(a, pixel) + b, 255);
  };
  map(out.width, out.height, rule, rows(out.data, out.step), rows(in.data, in.step),
      rows(a.data, a.step), rows(b.data, b.step));
}

void guided_filter_detail_rows(plane<const uint8_t> src, plane<uint8_t> filtered,
                               detail_ramp ramp) {
  const auto rule = [=](uint8_t pixel, uint8_t smooth) {
    const int detail = pixel - smooth;
    const int rise = qz_lx_round_shift((__builtin_abs(detail) - ramp.start) * ramp.slope, 4);
    const int share = clamp(rise, INT16_MIN, ramp.cap);
    return saturate<uint8_t>(smooth + qz_lx_round_shift(share * detail, 8));
  };
  map(filtered.width, filtered.height, rule, rows(filtered.data, filtered.step),
      rows(src.data, src.step), rows<const uint8_t>(filtered.data, filtered.step));
}

}  // namespace LEVEL

// Means keep fractions: the square of a whole one may be off by more than the variance of a smooth
// wall.
#include "ull/guided_filter_loops.h"

#include "kit/core/rounding.h"
#include "kit/core/rows.h"
#include "ull/cell_sums.h"
#include "ull/eighths.h"
#include "util/scalar_math.h"

namespace LEVEL {
namespace {

// Sums are taken in eighths for both kinds of pixel, so one scaling serves bytes and words. With
// cells of 2 x 2 at level 100, four eighths values of 800 sum to 3200, and 3200 / 4 * 32 gives
// 25600, which is 100 in 256ths. Level 255 gives 65280, which still fits a word. The squares come
// out as whole squared levels, here 10000.
template <class Pixel>
LX_INLINE void find_moments(plane<const Pixel> guide, int side, plane<uint16_t> squares,
                            plane<uint16_t> means) {
  const float share = 1.0f / (side * side);
  for (int y = 0; y < means.height; y++) {
    const auto pixel = [=](int x, int row) { return in_eighths(guide[y * side + row][x]); };
    const auto store = [=, square = squares[y], mean = means[y]](int x, int sum, int square_sum) {
      square[x] = __builtin_irintf(share / 64 * square_sum);
      mean[x] = __builtin_irintf(share * 32 * sum);
    };
    sum_cells(side, means.width, pixel, store);
  }
}

// Both coefficients need a value for every pixel of `out` by now. The sum is in 128ths: bytes drop
// 7 bits to reach whole levels, words drop 4 and stay in eighths. With `a` 16384 (a half), `b`
// 6400 (50) and a pixel of 100, it is 6400 + 6400 = 12800, and the result 100.
template <class In, class Out>
LX_INLINE void apply(plane<const In> in, plane<const uint16_t> a, plane<const uint16_t> b,
                     plane<Out> out) {
  constexpr int surplus_bits = sizeof(Out) == 1 ? 7 : 4;
  const auto rule = [](In pixel, uint16_t a, uint16_t b) {
    // The negative of an `a` of 1 fits a signed word.
    const uint16_t sum = q15_product(-a, -16 * in_eighths(pixel)) + b;
    return Out(uint16_t(sum + (1 << surplus_bits) / 2) >> surplus_bits);
  };
  map(out.width, out.height, rule, rows(out.data, out.step), rows(in.data, in.step),
      rows(a.data, a.step), rows(b.data, b.step));
}

}  // namespace

void guided_filter_moments_8u(plane<const uint8_t> guide, int side, plane<uint16_t> squares,
                              plane<uint16_t> means) {
  find_moments(guide, side, squares, means);
}
void guided_filter_moments_16u(plane<const uint16_t> guide, int side, plane<uint16_t> squares,
                               plane<uint16_t> means) {
  find_moments(guide, side, squares, means);
}

// Works in place, so both means of a cell are read before either is overwritten. A mean of 100
// with variance 120 and epsilon 40 leaves a rest of 0.25: `a` becomes 24576 and `b` 3200, which is
// 25 in 128ths.
void guided_filter_coefficients(plane<uint16_t> squares_to_a, plane<uint16_t> means_to_b,
                                int epsilon) {
  for (int y = 0; y < means_to_b.height; y++) {
    uint16_t* const a = squares_to_a[y];
    uint16_t* const b = means_to_b[y];
    for (int x = 0; x < means_to_b.width; x++) {
      const float mean = b[x] / 256.0f;
      // The mean of squares was rounded to a whole number, so a flat cell at 12.5 gives 156 -
      // 156.25, just below zero.
      const float variance = max(a[x] - mean * mean, 0.0f);
      // The floor of 1 avoids 0 / 0 in a flat cell when epsilon is 0; the pixel then passes
      // unchanged.
      const float rest = epsilon / max(variance + epsilon, 1.0f);
      a[x] = __builtin_irintf(32768 * (1 - rest));
      b[x] = __builtin_irintf(128 * mean * rest);
    }
  }
}

void guided_filter_apply_8u(plane<const uint8_t> in, plane<const uint16_t> a,
                            plane<const uint16_t> b, plane<uint8_t> out) {
  apply(in, a, b, out);
}
void guided_filter_apply_8u16u(plane<const uint8_t> in, plane<const uint16_t> a,
                               plane<const uint16_t> b, plane<uint16_t> out) {
  apply(in, a, b, out);
}
void guided_filter_apply_16u(plane<const uint16_t> in, plane<const uint16_t> a,
                             plane<const uint16_t> b, plane<uint16_t> out) {
  apply(in, a, b, out);
}

void guided_filter_detail_rows(plane<const uint8_t> src, plane<uint8_t> filtered,
                               detail_ramp ramp) {
  const auto rule = [=](uint8_t pixel, uint8_t smooth) {
    const int detail = pixel - smooth;
    // Below `start` this is negative and pushes the result further from the source. With start 4
    // and slope 256, a difference of 12 gives 128, so half of it returns.
    const int rise = qz_lx_round_shift((__builtin_abs(detail) - ramp.start) * ramp.slope, 4);
    const int share = clamp(rise, INT16_MIN, ramp.cap);
    return saturate<uint8_t>(smooth + qz_lx_round_shift(share * detail, 8));
  };
  // `filtered` can be input and output at once, as a result depends on no neighbour.
  map(filtered.width, filtered.height, rule, rows(filtered.data, filtered.step),
      rows(src.data, src.step), rows<const uint8_t>(filtered.data, filtered.step));
}

}  // namespace LEVEL

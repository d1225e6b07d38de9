// The kernels of integer convolutions.
#include "kit/core/rounding.h"
#include "kit/core/rows.h"

namespace LEVEL {
namespace {

// Accumulates products of pixels and taps in a row of 32-bit sums, one pass for each tap, then
// turns finished sums into 8-bit pixels.
template <int Channels>
void multiply_add_row(const uint8_t* src, int32_t* sums, int count, const int16_t* taps,
                      int tapCount, int accumulate) {
  const rows result(sums, 0);
  for (int k = 0; k < tapCount; k++) {
    // Eight values hold one pair, so tap 3 is at 1 * 8 + 1 = 9.
    const int16_t tap = taps[k / 2 * 8 + k % 2];
    // Without `accumulate` the first tap overwrites the sums, so they need no clearing.
    const bool adds = accumulate || k > 0;
    const auto add = [=](uint8_t value, int32_t sum) {
      return uint32_t(int16_t(value) * tap) + (adds ? sum : 0);
    };
    map(ptrdiff_t(count) * Channels, 1, add, result, rows(src + ptrdiff_t(k) * Channels, 0),
        rows<const int32_t>(sums, 0));
  }
}

template <layout pixels>
void store_sums(const int32_t* sums, int count, uint8_t* dst, const float* reciprocal, int shift) {
  const auto store = [=](auto rule) {
    map_elements<pixels>(count, 1, rule, rows(dst, 0), rows(sums, 0));
  };
  if (shift > 31) {  // half of that is beyond any sum
    store([](int32_t) { return uint8_t(0); });
  } else if (shift > 0) {
    store([=](int32_t sum) { return saturate<uint8_t>(round_half_even(sum, shift)); });
  } else {
    // `reciprocal` is read only here, when `shift` is not positive.
    store([=, by = *reciprocal](int32_t sum) { return pixel_by_mode<uint8_t>(float(sum) * by); });
  }
}

}  // namespace
}  // namespace LEVEL

#include "kit/filter/integer_filter_kernels.h"

// The linear filter for 8u in fixed point. Weights count in 2^-14 and filtered rows in 2^-6; both
// passes round halves up. They are written so that every step fits 16-bit lanes.
#pragma once

#include "kit/resize/gather.h"
#include "kit/resize/tile.h"

namespace LEVEL {
namespace {

class fixed_filter {
 public:
  using sample = uint8_t;
  using filtered = int16_t;
  using frame_filtered = int32_t;
  static constexpr int taps = 2;

  fixed_filter(const ruk_resize_tile& tile, ptrdiff_t first, ptrdiff_t width, uint8_t* memory)
      : pick_pairs(tile.x.axis->index + first, width, memory),
        column_weights(tile.x.axis->weights16 + taps * first),
        width(width) {}

  // (left * (2^14 - weight) + right * weight + 2^7) >> 8
  void across(int16_t* to, const uint8_t* row, const uint8_t* coming) const {
    uint16_t* const pairs = reinterpret_cast<uint16_t*>(to);
    pick_pairs(pairs, row, coming);
    const int16_t* const weights = column_weights;
#pragma GCC ivdep
    for (ptrdiff_t x = 0, end = width; x < end; x++) {
      const int16_t left = pairs[x] & 0xFF;
      const int16_t right = pairs[x] >> 8;
      const int16_t rise = (right - left) * 128;
      to[x] = (left << row_bits) + rounded_product(rise, weights[taps * x + 1]);
    }
  }

  // (upper * (2^14 - weight) + lower * weight + 2^19) >> 20
  void down(uint8_t* to, const int16_t* const window[taps], const ruk_resize_span& rows,
            ptrdiff_t y) const {
    const int16_t* const upper = window[0];
    const int16_t* const lower = window[1];
    const int16_t weight = -2 * rows.axis->weights16[y];  // -2^15 fits, 2^15 would not
#pragma GCC ivdep
    for (ptrdiff_t x = 0, end = width; x < end; x++) {
      const int16_t fall = 2 * (upper[x] - lower[x]);
      const int16_t value = upper[x] + high_product(fall, weight) + (1 << (row_bits - 1));
      to[x] = value >> row_bits;
    }
  }

  static int32_t frame_across(const uint8_t (&pixels)[taps], const ruk_resize_span& columns,
                              ptrdiff_t x) {
    const int16_t* const weights = columns.axis->weights16 + taps * x;
    return pixels[0] * weights[0] + pixels[1] * weights[1];
  }

  // Along at least one axis both taps are the same pixel, so the blend is exact in 2^-14. It is
  // rounded once; what lies one unit below a half goes up too if its whole part is odd.
  static void frame_down(uint8_t* to, const int32_t* const window[taps],
                         const ruk_resize_span& rows, ptrdiff_t y, ptrdiff_t width) {
    constexpr int bits = ruk_resize_weight_bits;
    const int32_t* const upper = window[0];
    const int32_t* const lower = window[1];
    const int64_t weight = rows.axis->weights16[y];
    for (ptrdiff_t x = 0; x < width; x++) {
      keep_scalar();
      const int64_t value = upper[x] + ((lower[x] - upper[x]) * weight >> bits);
      const int64_t odd = (value >> bits) & 1;
      to[x] = (value + (1 << (bits - 1)) + odd) >> bits;
    }
  }

 private:
  static constexpr int row_bits = 6;

  // a * b / 2^15 to the nearest and a * b / 2^16 rounded down: one instruction each.
  static int16_t rounded_product(int16_t a, int16_t b) { return ((a * b >> 14) + 1) >> 1; }
  static int16_t high_product(int16_t a, int16_t b) { return a * b >> 16; }

  gather<uint16_t, uint8_t> pick_pairs;
  const int16_t* column_weights;
  ptrdiff_t width;
};

}  // namespace
}  // namespace LEVEL

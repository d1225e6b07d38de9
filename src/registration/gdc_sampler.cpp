// The four interpolations of the distortion correction. Every division rounds down.
#include "registration/gdc_sampler.h"

#include <algorithm>

// Reads a window of samples that starts at the whole part of the position and weighs them by its
// fraction, which nearest and look-up ignore. Bicubic runs along four rows and then down their
// results, each of which is rounded down and clamped to 0..255 before the second pass.
uint8_t gdc_sampler::operator()(plane<const uint8_t> src, gdc_position at) const {
  const int bits = precision.fraction_bits;
  const int fraction_x = at.x & (precision.fractions() - 1);
  const int fraction_y = at.y & (precision.fractions() - 1);
  const auto window = [&](int row, int column) -> int {
    const int64_t y = std::min<int64_t>((at.y >> bits) + row, src.height - 1);
    const int64_t x = std::min<int64_t>((at.x >> bits) + column, src.width - 1);
    return src[y][x];
  };
  const auto entry = [&](int array, int index) { return (*table)[(array << bits) + index]; };

  switch (interpolation) {
    case qz_lx_scale_interp_lookup:
      return uint8_t(entry(window(0, 0) % 4, window(0, 0) / 4));
    case qz_lx_scale_interp_bilinear: {
      // Just the top 4 bits of a fraction count, so the weights are sixteenths and their products
      // add up to 256. With a = 8, b = 0 and samples 10 and 21, 3968 >> 8 gives 15.
      const int a = fraction_x >> (bits - 4);
      const int b = fraction_y >> (bits - 4);
      const auto across = [&](int row) { return (16 - a) * window(row, 0) + a * window(row, 1); };
      return ((16 - b) * across(0) + b * across(1)) >> 8;
    }
    case qz_lx_scale_interp_bicubic: {
      const auto cubic = [&](int fraction, const auto& sample) {
        int64_t sum = 0;
        for (int tap = 0; tap < 4; tap++) sum += int64_t(entry(3 - tap, fraction)) * sample(tap);
        return std::clamp<int64_t>(sum >> precision.weight_bits, 0, 255);
      };
      return cubic(fraction_y, [&](int row) {
        return cubic(fraction_x, [&](int column) { return window(row, column); });
      });
    }
    default:
      return window(0, 0);
  }
}

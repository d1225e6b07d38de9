// Full-range BT.601 in single precision, for pixel loops: two rows of 4:2:0 to RGB and back. The
// order of the sums decides results. Other conversions: color_planes.h.
#pragma once

#include "util/lanes.h"
#include "util/plane.h"

namespace LEVEL {
namespace {

// A run of chroma samples with the two rows of luma that share them.
struct yuv_block {
  bytes y[2];
  words u, v;
};

// The same pixels, by row and channel.
struct rgb_block {
  bytes of[2][3];
};

LX_INLINE yuv_block load_block(const yuv_planes<const uint8_t>& picture, int chroma_row, run at) {
  return {{load(picture.y[2 * chroma_row], at.twice()),
           load(picture.y[2 * chroma_row + 1], at.twice())},
          load_words(picture.u[chroma_row], at),
          load_words(picture.v[chroma_row], at)};
}

LX_INLINE void store_block(const yuv_planes<uint8_t>& picture, int chroma_row, run at,
                           const yuv_block& block) {
  store(picture.y[2 * chroma_row], at.twice(), block.y[0]);
  store(picture.y[2 * chroma_row + 1], at.twice(), block.y[1]);
  store_words(picture.u[chroma_row], at, block.u);
  store_words(picture.v[chroma_row], at, block.v);
}

struct colour_weights {
  float r, g, b;
};
constexpr colour_weights luma_of_rgb = {0.299f, 0.587f, 0.114f};
constexpr colour_weights u_of_rgb = {-0.168736f, -0.331264f, 0.5f};
constexpr colour_weights v_of_rgb = {0.5f, -0.418688f, -0.081312f};

LX_INLINE words weighted(const reals (&rgb)[3], colour_weights by) {
  return as_words(rounded(rgb[0] * by.r + rgb[1] * by.g + rgb[2] * by.b));
}

// With colours that many times as strong.
LX_INLINE rgb_block to_rgb(const yuv_block& block, float strength = 1) {
  const reals u = as_reals(block.u - 128) * strength;
  const reals v = as_reals(block.v - 128) * strength;
  rgb_block rgb;
  for (int row = 0; row < 2; row++) {
    const reals even = as_reals(of_parity(block.y[row], 0));
    const reals odd = as_reals(of_parity(block.y[row], 1));
    const auto channel = [&](auto of_luma) {
      return interleaved(as_words(rounded(of_luma(even))), as_words(rounded(of_luma(odd))));
    };
    rgb.of[row][0] = channel([&](reals y) { return y + v * 1.402f; });
    rgb.of[row][1] = channel([&](reals y) { return y - u * 0.344136f - v * 0.714136f; });
    rgb.of[row][2] = channel([&](reals y) { return y + u * 1.772f; });
  }
  return rgb;
}

// Chroma is rounded for each pixel, and again for the mean of four.
LX_INLINE yuv_block to_yuv(const rgb_block& block) {
  yuv_block yuv;
  words u_sum = all(4 * 128), v_sum = u_sum;
  for (int row = 0; row < 2; row++) {
    words y[2];
    for (int parity = 0; parity < 2; parity++) {
      const auto channel = [&](int c) { return as_reals(of_parity(block.of[row][c], parity)); };
      const reals rgb[3] = {channel(0), channel(1), channel(2)};
      y[parity] = weighted(rgb, luma_of_rgb);
      u_sum += weighted(rgb, u_of_rgb);
      v_sum += weighted(rgb, v_of_rgb);
    }
    yuv.y[row] = interleaved(y[0], y[1]);
  }
  yuv.u = min(round_shift(u_sum, 2), all(255));
  yuv.v = min(round_shift(v_sum, 2), all(255));
  return yuv;
}

}  // namespace
}  // namespace LEVEL

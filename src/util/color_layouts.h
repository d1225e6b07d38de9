// What the conversions of frames and of planar images share: chroma at half its size, and pixels
// between RGB and YUV in any layout.
#pragma once

#include "util/plane.h"

// Each sample of `half` becomes the mean, rounded down, of a block of 2 x 2.
void average_blocks(plane<const uint8_t> full, plane<uint8_t> half);

// What a picture's channels are, and how their bytes lie.
struct color_layout {
  bool is_yuv = false;
  int pixel_size = 1;  // 1 for three planes; 3, or 4 with alpha last, for one of packed RGB
  int red_byte = 0;    // of a packed pixel: 0 or 2, and blue is the other
};

namespace colors {
constexpr color_layout yuv = {.is_yuv = true};
constexpr color_layout rgb = {};
constexpr color_layout packed_rgb = {.pixel_size = 3};
constexpr color_layout packed_rgba = {.pixel_size = 4};
constexpr color_layout packed_bgra = {.pixel_size = 4, .red_byte = 2};
}  // namespace colors

struct color_view : color_layout {
  plane<uint8_t> planes[3];  // widths count pixels
};

// Writes the pixels of `src`, opaque, to the top left of `dst`. The source may be 4:2:0: an odd
// last row or column then takes the chroma beside it.
void convert_colors(const color_view& src, const color_view& dst);

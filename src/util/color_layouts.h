// What the conversions of frames and of planar images share: chroma at half and at full size, and
// pixels between RGB and YUV in any layout.
#pragma once

#include <array>

#include "util/plane.h"

// Each sample of `half` becomes the mean, rounded down, of a block of 2 x 2.
void average_blocks(plane<const uint8_t> full, plane<uint8_t> half);

// Each sample of `half` fills a block of 2 x 2. An odd last row or column is not written.
void repeat_in_blocks(plane<const uint8_t> half, plane<uint8_t> full);

// R, G and B, or Y, U and V with the last two centred on 0.
using pixel_triple = std::array<int32_t, 3>;

// Full-range BT.601 with 12 fractional bits, ties to even. U and V are not clamped, the others are.
pixel_triple qz_lx_yuv_to_rgb_pixel(pixel_triple yuv);
pixel_triple qz_lx_rgb_to_yuv_pixel(pixel_triple rgb);

enum class color_model { rgb, yuv };

// Where the bytes of the three channels of a picture lie.
struct color_view {
  color_model model;
  std::array<plane<uint8_t>, 3> channels;  // from their first byte; widths count pixels
  int pitch = 1;                           // bytes from a pixel to the next
  plane<uint8_t> alpha = {};               // a fourth channel, if there is one
};

// The view of packed RGB pixels of 3 or 4 bytes. Red is byte 0 or 2, and blue the other.
color_view packed_rgb(plane<uint8_t> pixels, int pitch, int red_byte);

// Writes the pixels of `src`, opaque, to the top left of `dst`; one of them is RGB. The source may
// be 4:2:0: an odd last row or column then takes the chroma beside it.
void convert_colors(const color_view& src, const color_view& dst);

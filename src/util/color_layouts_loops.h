// The pixel loops of color_layouts.h, and the arithmetic of one pixel.
#pragma once

#include "util/scalar_math.h"

struct rgb_pixel {
  int32_t r, g, b;
};

struct yuv_pixel {
  int32_t y, u, v;  // U and V are centred on 0
};

LX_INLINE int32_t held_to_byte(int32_t value) { return qz_lx_saturate(value - 128, 127) + 128; }

// Full-range BT.601 with 12 fractional bits. Other conversions: color_planes.h.
LX_INLINE rgb_pixel qz_lx_yuv_to_rgb_pixel(yuv_pixel pixel) {
  const auto [y, u, v] = pixel;
  return {held_to_byte(qz_lx_round_shift(4096 * y + 5742 * v, 12)),
          held_to_byte(qz_lx_round_shift(4096 * y - 2925 * v - 1409 * u, 12)),
          held_to_byte(qz_lx_round_shift(4096 * y + 7258 * u, 12))};
}

// Its inverse. The weights keep all three within the range of a byte.
LX_INLINE yuv_pixel qz_lx_rgb_to_yuv_pixel(rgb_pixel pixel) {
  const auto [r, g, b] = pixel;
  return {qz_lx_round_shift(1225 * r + 2404 * g + 467 * b, 12),
          qz_lx_round_shift(2044 * b - 692 * r - 1356 * g, 12),
          qz_lx_round_shift(2044 * r - 1712 * g - 333 * b, 12)};
}

// Some pixels of a row, channel by channel.
struct pixel_run {
  static constexpr int capacity = 512;
  alignas(64) uint8_t channels[3][capacity];
  int count;
};

PIXEL_LOOP(void, run_to_rgb, pixel_run& run);
PIXEL_LOOP(void, run_to_yuv, pixel_run& run);

// From and to packed pixels of 3 or 4 bytes whose red is byte 0 or 2. A fourth is written as 255.
PIXEL_LOOP(void, unpack_run, const uint8_t* pixels, int pixel_size, int red_byte, pixel_run& run);
PIXEL_LOOP(void, pack_run, const pixel_run& run, int pixel_size, int red_byte, uint8_t* pixels);

// `count` means of blocks of 2 x 2.
PIXEL_LOOP(void, average_rows, const uint8_t* upper, const uint8_t* lower, uint8_t* means,
           int count);

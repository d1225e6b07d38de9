// The pixel loops of color_planes.h.
#pragma once

#include "util/color_planes.h"

// Each makes the rows from `first` up to `last`.
PIXEL_LOOP(void, color_matrix_rows, rgb_planes<const int16_t> src, rgb_planes<int16_t> dst,
           color_matrix matrix, int first, int last);
PIXEL_LOOP(void, yuv420_to_rgb_rows, yuv_planes<const uint8_t> src, rgb_planes<uint8_t> dst,
           int first, int last);
PIXEL_LOOP(void, rgb_to_yuv420_rows, rgb_planes<const uint8_t> src, yuv_planes<uint8_t> dst,
           int first, int last);

// In single precision; these count the rows of the chroma.
PIXEL_LOOP(void, blocks_to_rgb, yuv_planes<const uint8_t> src, rgb_planes<uint8_t> dst, int first,
           int last);
PIXEL_LOOP(void, blocks_to_yuv, rgb_planes<const uint8_t> src, yuv_planes<uint8_t> dst, int first,
           int last);

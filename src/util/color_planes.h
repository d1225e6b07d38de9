// Between planes of 4:2:0 and planes of R, G and B, in full-range BT.601.
//
// Three conversions lead from YUV to RGB, and pictures depend on how each rounds:
//
//                         weights   rounds             serves
//   qz_lx_yuv420_to_rgb   11 bits   what chroma adds   HDR's reference target, dumps
//   to_rgb of bt601.h     floats    the sum            HDR on the processor, colour histograms
//   convert_colors        12 bits   the sum            other formats of frames
//
// Each has a way back, which rounds each pixel and then the mean chroma of four; only that of
// frames rounds the mean down.
#pragma once

#include <cstdint>

#include "base/status.h"
#include "util/plane.h"

// Each row makes one output of the three inputs: their weighted sum of 32 bits over 2^shift.
struct color_matrix {
  int16_t rows[3][3];
  int shift;
};

constexpr color_matrix rgb_to_yuv_matrix = {
    {{1225, 2404, 467}, {-691, -1357, 2048}, {2048, -1715, -333}},
    12,
};
constexpr color_matrix yuv_to_rgb_matrix = {
    {{2048, 0, 2871}, {2048, -705, -1463}, {2048, 3629, 0}},
    11,
};

// For any three channels of one size; `dst` may be `src`. Results are rounded, ties to even, and
// saturated. Where the first column is all 2^shift, the first input is added after the rounding.
void qz_lx_color_matrix_16s(rgb_planes<const int16_t> src, rgb_planes<int16_t> dst,
                            const color_matrix& matrix);

// By yuv_to_rgb_matrix, over the size of the luma. A sample of chroma serves its 2 x 2 pixels, and
// the last one also an odd column or row that has none of its own. Fails without any chroma.
qz_lx_algo_status qz_lx_yuv420_to_rgb(yuv_planes<const uint8_t> src, rgb_planes<uint8_t> dst);

// By rgb_to_yuv_matrix, over the size of `src`. Chroma is the rounded mean of 2 x 2 pixels; of an
// odd number of columns or rows it leaves out the first. Fails where that leaves no chroma.
qz_lx_algo_status qz_lx_rgb_to_yuv420(rgb_planes<const uint8_t> src, yuv_planes<uint8_t> dst);

// The same two in single precision, as HDR on the processor converts. An odd last row or column is
// not written. Only tests call the second.
void qz_lx_yuv420_to_rgb_sse(yuv_planes<const uint8_t> src, rgb_planes<uint8_t> dst);
void qz_lx_rgb_to_yuv420_sse(rgb_planes<const uint8_t> src, yuv_planes<uint8_t> dst);

// The row kernels of the warps, for every type, layout and interpolation. A kernel makes the pixels
// of the spans that a warp has found, and checks nothing.
//
// Each level has a table of its kernels, by slot:
//
//   slot = interpolation + count * (layout + 6 * type)
//
//   interpolation   0 nn (nearest), 1 linear, 2 cubic, 3 cr (Catmull-Rom)
//   count           4, or 3 for the clipped kernels, which have no Catmull-Rom
//   layout          0 c1, 1 c3, 2 ac4, 3 p3, 4 c4, 5 p4
//   type            0 8u, 1 32f, 2 16u, 3 64f (affine only)
//
// The same words make a kernel's name, as in ruk_warp_affine_cr_64f_p4 and
// ruk_warp_perspective_linear_clip_8u_c3; no function bears it. The warps between quadrangles share
// the kernels of those by coefficients. No warp offers Catmull-Rom interpolation.
#pragma once

#include "kit/core/entry.h"

// The first and the last column to write in a row; none if the last comes before the first.
struct ruk_warp_row_span {
  int32_t first, last;
};

// `src` points at pixel (0, 0) and `dst` at column 0 of row `yFirst`; for planar images, at three
// or four such addresses. There is a span for each row from `yFirst` to `yLast`. The coefficients
// are those of ruk_warp_affine_back_8u_c1. The source ends with column `xMax` and row `yMax`;
// linear kernels need two columns and rows of it, cubic ones four. Whatever the coefficients,
// nothing beside the source is read, but a pixel whose position lies there may keep its value. No
// kernel needs `buffer`.
using ruk_warp_affine_row_kernel = void(const void* src, void* dst, int srcStep, int dstStep,
                                        int yFirst, int yLast, const ruk_warp_row_span* rowSpans,
                                        const double coeffs[2][3], int xMax, int yMax,
                                        void* buffer);

// The same with the coefficients of ruk_warp_perspective_back_8u_c1.
using ruk_warp_perspective_row_kernel = void(const void* src, void* dst, int srcStep, int dstStep,
                                             int yFirst, int yLast, const ruk_warp_row_span* spans,
                                             const double coeffs[3][3], void* buffer, int lastX,
                                             int lastY);

// The same, but a pixel keeps its value if its position lies outside the given columns and rows.
using ruk_warp_perspective_clip_kernel = void(const void* src, void* dst, int srcStep, int dstStep,
                                              int yFirst, int yLast, const ruk_warp_row_span* spans,
                                              const double coeffs[3][3], void* buffer, int roiX0,
                                              int roiY0, int roiX1, int roiY1, int lastX,
                                              int lastY);

// Tables of 96, 72 and 54 slots.
struct ruk_warp_kernels {
  ruk_warp_affine_row_kernel* const* affine;
  ruk_warp_perspective_row_kernel* const* perspective;
  ruk_warp_perspective_clip_kernel* const* perspective_clip;
};

// The kernels of the current level.
KIT_FUNCTION(ruk_warp_kernels, ruk_warp_kernel_table);

// The first three slots of each table, so that a program without other images holds no kernels for
// them. The fourth is ruk_interp_linear_half_up.
KIT_FUNCTION(ruk_warp_kernels, ruk_warp_kernel_table_8u_c1);

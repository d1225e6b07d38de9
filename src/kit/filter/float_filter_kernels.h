// Kernels of filters with float taps. What they read must not overlap what they write.
#pragma once

#include <cstddef>
#include <cstdint>

#include "kit/core/entry.h"
#include "kit/core/kernel.h"

// One row of a two-dimensional kernel, for a row of sums that the caller keeps. It is added to
// `acc`, or replaces that if `accumulate` is 0. For sum i, tap t meets src[i + t * channels].
// `width` counts the sums.
//
// A tap is a vector of four floats, of which sum i takes the one at i mod 4. The taps for 16s are
// divided by 2^16.
template <class T>
using sum_row_kernel = void(const T* src, float* acc, size_t width, const float* taps,
                            int kernelWidth, int accumulate);

KIT_KERNEL(ruk_filter32f_8u_c1_row, sum_row_kernel<uint8_t>, sum_row<c1>);
KIT_KERNEL(ruk_filter32f_8u_c3_row, sum_row_kernel<uint8_t>, sum_row<c3>);
KIT_KERNEL(ruk_filter32f_8u_c4_row, sum_row_kernel<uint8_t>, sum_row<c4>);
KIT_KERNEL(ruk_filter32f_16u_c1_row, sum_row_kernel<uint16_t>, sum_row<c1>);
KIT_KERNEL(ruk_filter32f_16u_c3_row, sum_row_kernel<uint16_t>, sum_row<c3>);
KIT_KERNEL(ruk_filter32f_16u_c4_row, sum_row_kernel<uint16_t>, sum_row<c4>);
KIT_KERNEL(ruk_filter32f_16s_c1_row, sum_row_kernel<int16_t>, sum_row<c1>);
KIT_KERNEL(ruk_filter32f_16s_c3_row, sum_row_kernel<int16_t>, sum_row<c3>);
KIT_KERNEL(ruk_filter32f_16s_c4_row, sum_row_kernel<int16_t>, sum_row<c4>);

// The same for two rows of sums, each with taps of its own. Only `accB` may be replaced: if
// `rowIndex` is 1.
template <class T>
using sum_row_pair_kernel = void(const T* src, float* accA, float* accB, size_t width,
                                 const float* tapsA, const float* tapsB, int kernelWidth,
                                 int rowIndex);

KIT_KERNEL(ruk_filter32f_8u_c1_row_pair, sum_row_pair_kernel<uint8_t>, sum_row_pair<c1>);
KIT_KERNEL(ruk_filter32f_8u_c3_row_pair, sum_row_pair_kernel<uint8_t>, sum_row_pair<c3>);
KIT_KERNEL(ruk_filter32f_8u_c4_row_pair, sum_row_pair_kernel<uint8_t>, sum_row_pair<c4>);
KIT_KERNEL(ruk_filter32f_16u_c1_row_pair, sum_row_pair_kernel<uint16_t>, sum_row_pair<c1>);
KIT_KERNEL(ruk_filter32f_16u_c3_row_pair, sum_row_pair_kernel<uint16_t>, sum_row_pair<c3>);
KIT_KERNEL(ruk_filter32f_16u_c4_row_pair, sum_row_pair_kernel<uint16_t>, sum_row_pair<c4>);
KIT_KERNEL(ruk_filter32f_16s_c1_row_pair, sum_row_pair_kernel<int16_t>, sum_row_pair<c1>);
KIT_KERNEL(ruk_filter32f_16s_c3_row_pair, sum_row_pair_kernel<int16_t>, sum_row_pair<c3>);
KIT_KERNEL(ruk_filter32f_16s_c4_row_pair, sum_row_pair_kernel<int16_t>, sum_row_pair<c4>);

// The steps of a column filter, with such sums and taps. If r0 is the row at `src`, r1 the one
// below it, and t0, t1 and t2 are the taps:
//
//   pair_first   acc0 = r0 t0 + r1 t1      acc1 = r1 t0
//   pair         acc0 += r0 t1             acc1 += r0 t0, then r1 t1
//   row          acc += r0 t0, but acc = r0 t0 if `accumulate` is 0
//   row3         acc0 += r0 t2             acc1 += r0 t1
//                acc2 += r0 t0, but acc2 = r0 t0 if `mode` is 2
using sum_column_pair_kernel = void(const uint8_t* src, int srcStep, float* acc0, float* acc1,
                                    int width, const float* taps);
using sum_column_kernel = void(const uint8_t* src, float* acc, int64_t width, const float* taps,
                               int accumulate);
using sum_column3_kernel = void(const uint8_t* src, float* acc0, float* acc1, float* acc2,
                                int width, const float* taps, int mode);

KIT_KERNEL(ruk_filter_column32f_8u_pair_first, sum_column_pair_kernel, start_column_pair);
KIT_KERNEL(ruk_filter_column32f_8u_pair, sum_column_pair_kernel, end_column_pair);
KIT_KERNEL(ruk_filter_column32f_8u_row, sum_column_kernel, sum_column);
KIT_KERNEL(ruk_filter_column32f_8u_row3, sum_column3_kernel, sum_column3);

// Whole filters. `src` is the first element of the first window, and the taps, the last of which
// is at `kernelLast`, are applied flipped. Integers are rounded in the caller's mode. The alpha
// of ac4 images is not touched. `buffer` may be null.
//
// The result is 1, or 0 where the rest of the region is left to another form: from the start if
// there are fewer than three taps in a line, else at the latest from the first row whose address
// does not suit the kernel. Floats should lie at multiples of 4 bytes, and 16-bit elements at
// multiples of 2.
template <class T>
using filter_line_kernel = int(const T* src, int srcStep, T* dst, int dstStep, int width,
                               int height, const float* kernelLast, int tapCount, void* buffer);

// Along the rows. `width` counts pixels.
KIT_KERNEL(ruk_filter_row32f_8u_c1_kernel, filter_line_kernel<uint8_t>, filter_rows<c1>);
KIT_KERNEL(ruk_filter_row32f_8u_c3_kernel, filter_line_kernel<uint8_t>, filter_rows<c3>);
KIT_KERNEL(ruk_filter_row32f_16u_c1_kernel, filter_line_kernel<uint16_t>, filter_rows<c1>);
KIT_KERNEL(ruk_filter_row32f_16u_c3_kernel, filter_line_kernel<uint16_t>, filter_rows<c3>);
KIT_KERNEL(ruk_filter_row32f_16u_c4_kernel, filter_line_kernel<uint16_t>, filter_rows<c4>);
KIT_KERNEL(ruk_filter_row32f_16u_ac4_kernel, filter_line_kernel<uint16_t>, filter_rows<ac4>);
KIT_KERNEL(ruk_filter_row32f_16s_c3_kernel, filter_line_kernel<int16_t>, filter_rows<c3>);
KIT_KERNEL(ruk_filter_row32f_16s_c4_kernel, filter_line_kernel<int16_t>, filter_rows<c4>);
KIT_KERNEL(ruk_filter_row32f_16s_ac4_kernel, filter_line_kernel<int16_t>, filter_rows<ac4>);
KIT_KERNEL(ruk_filter_row32f_32f_c1_kernel, filter_line_kernel<float>, filter_rows<c1>);
KIT_KERNEL(ruk_filter_row32f_32f_c3_kernel, filter_line_kernel<float>, filter_rows<c3>);
KIT_KERNEL(ruk_filter_row32f_32f_c4_kernel, filter_line_kernel<float>, filter_rows<c4>);
KIT_KERNEL(ruk_filter_row32f_32f_ac4_kernel, filter_line_kernel<float>, filter_rows<ac4>);

// These two add in an order that depends on the level.
KIT_FUNCTION(int, ruk_filter_row32f_8u_c4_kernel, const uint8_t* src, int srcStep, uint8_t* dst,
             int dstStep, int width, int height, const float* kernelLast, int tapCount,
             void* buffer);
KIT_FUNCTION(int, ruk_filter_row32f_8u_ac4_kernel, const uint8_t* src, int srcStep, uint8_t* dst,
             int dstStep, int width, int height, const float* kernelLast, int tapCount,
             void* buffer);

// Along the columns. `width` counts elements, but pixels for 32f_ac4.
KIT_KERNEL(ruk_filter_column32f_16u_c1_kernel, filter_line_kernel<uint16_t>, filter_columns<c1>);
KIT_KERNEL(ruk_filter_column32f_16u_ac4_kernel, filter_line_kernel<uint16_t>, filter_columns<ac4>);
KIT_KERNEL(ruk_filter_column32f_16s_c1_kernel, filter_line_kernel<int16_t>, filter_columns<c1>);
KIT_KERNEL(ruk_filter_column32f_16s_ac4_kernel, filter_line_kernel<int16_t>, filter_columns<ac4>);
KIT_KERNEL(ruk_filter_column32f_32f_c1_kernel, filter_line_kernel<float>, filter_columns<c1>);
KIT_KERNEL(ruk_filter_column32f_32f_ac4_kernel, filter_line_kernel<float>, filter_columns<ac4>);

// In two dimensions. `width` counts pixels.
using filter_2d_kernel = ptrdiff_t(const float* src, ptrdiff_t srcStep, float* dst,
                                   ptrdiff_t dstStep, int width, int height,
                                   const float* kernelLast, int kernelWidth, int kernelHeight,
                                   void* buffer);

KIT_KERNEL(ruk_filter32f_32f_c1_kernel, filter_2d_kernel, filter_2d<c1>);
KIT_KERNEL(ruk_filter32f_32f_c3_kernel, filter_2d_kernel, filter_2d<c3>);
KIT_KERNEL(ruk_filter32f_32f_c4_kernel, filter_2d_kernel, filter_2d<c4>);
KIT_KERNEL(ruk_filter32f_32f_ac4_kernel, filter_2d_kernel, filter_2d<ac4>);

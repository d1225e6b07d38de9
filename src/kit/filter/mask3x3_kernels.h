// Kernels of fixed masks over three by three pixels. The source reaches one pixel beyond the result
// on every side. Steps and addresses may be odd.
//
// Except for 16u images, a row of the result is made in two steps: a loader sums three source rows,
// column by column, into a row buffer, and a row kernel finishes the mask along that. Each of them
// serves several masks. A `count` is of elements, and with four channels a multiple of four.
//
// Behind the type of a kernel stands its rule. Where floats have one for a layout, or for pixels
// in_pairs, it differs from the others only in its order of additions. Sums of 16s pixels are
// raised, so that they need no sign (see mask_types.h); rules that end in _16s lower them again.
#pragma once

#include <cstdint>

#include "kit/core/entry.h"
#include "kit/core/kernel.h"
#include "kit/core/types.h"
#include "kit/filter/mask_types.h"

// `src` is the pixel above and to the left of the row's first, and `count` has a pixel more at each
// end than the row. Behind floats, zeros fill the last group of four.
template <class T>
using sum_loader = ruk_fixed_row_loader<T, mask_sum<T>>;
template <class T>
using slope_loader = ruk_fixed_row_loader<T, mask_slope<T>>;

// The sum of the three rows.
KIT_KERNEL(ruk_prewitt_vert_load_8u, sum_loader<uint8_t>, load<sum>);
KIT_KERNEL(ruk_prewitt_vert_load_8s, sum_loader<int8_t>, load<sum>);
KIT_KERNEL(ruk_prewitt_vert_load_16s, sum_loader<int16_t>, load<raised_sum>);
// From level avx on, the step is cut to whole floats.
KIT_FUNCTION(void, ruk_prewitt_vert_load_32f, const float* src, float* buffer, int count, int step);

// The same, the middle row twice.
KIT_KERNEL(ruk_sobel_vert_load_8u, sum_loader<uint8_t>, load<binomial>);
KIT_KERNEL(ruk_sobel_vert_load_8s, sum_loader<int8_t>, load<binomial>);
KIT_KERNEL(ruk_sobel_vert_load_16s, sum_loader<int16_t>, load<raised_binomial>);
// The order of the additions depends on whether the last of the three rows is aligned.
KIT_KERNEL(ruk_sobel_vert_load_32f, sum_loader<float>, load_binomial_32f);

// The outer rows three times, the middle one ten times.
KIT_KERNEL(ruk_scharr_vert_load_8u, slope_loader<uint8_t>, load<scharr>);
KIT_KERNEL(ruk_scharr_vert_load_8s, slope_loader<int8_t>, load<scharr>);
KIT_KERNEL(ruk_scharr_vert_load_32f, slope_loader<float>, load<scharr_32f>);

// The last row less the first.
KIT_KERNEL(ruk_edge_horiz_load_8u, slope_loader<uint8_t>, load<last_less_first>);
KIT_KERNEL(ruk_edge_horiz_load_8s, slope_loader<int8_t>, load<last_less_first>);
KIT_KERNEL(ruk_edge_horiz_load_16s, slope_loader<int16_t>, load<last_less_first>);
KIT_KERNEL(ruk_edge_horiz_load_32f, slope_loader<float>, load<last_less_first_32f>);

// The outer rows less the middle one twice.
KIT_KERNEL(ruk_sobel_yy_load_8u, slope_loader<uint8_t>, load<curvature>);
KIT_KERNEL(ruk_sobel_yy_load_8s, slope_loader<int8_t>, load<curvature>);
KIT_KERNEL(ruk_sobel_yy_load_32f, slope_loader<float>, load<curvature_32f>);

// Row kernels for the buffers of a sum_loader, of a slope_loader, and of any loader of 8u or 8s
// images.
template <class T>
using sum_row = ruk_fixed_row_kernel<mask_sum<T>, T>;
template <class T>
using slope_row = ruk_fixed_row_kernel<mask_slope<T>, T>;
using wide_row = ruk_fixed_row_kernel<int16_t, int16_t>;

// Vertical edges, the left less the right: 1 0 -1 in each row after ruk_prewitt_vert_load, with the
// middle row twice after ruk_sobel_vert_load.
KIT_KERNEL(ruk_edge_vert_row_8u_c1, sum_row<uint8_t>, row<c1, first_less_last>);
KIT_KERNEL(ruk_edge_vert_row_8u_c3, sum_row<uint8_t>, row<c3, first_less_last>);
KIT_KERNEL(ruk_edge_vert_row_8u_c4, sum_row<uint8_t>, row<c4, first_less_last>);
KIT_KERNEL(ruk_edge_vert_row_8u_ac4, sum_row<uint8_t>, row<ac4, first_less_last>);
KIT_KERNEL(ruk_edge_vert_row_16s_c1, sum_row<int16_t>, row<c1, first_less_last>);
KIT_KERNEL(ruk_edge_vert_row_16s_c3, sum_row<int16_t>, row<c3, first_less_last>);
KIT_KERNEL(ruk_edge_vert_row_16s_c4, sum_row<int16_t>, row<c4, first_less_last>);
KIT_KERNEL(ruk_edge_vert_row_16s_ac4, sum_row<int16_t>, row<ac4, first_less_last>);
KIT_KERNEL(ruk_edge_vert_row_32f_c1, sum_row<float>, row<c1, first_less_last_32f>);
KIT_KERNEL(ruk_edge_vert_row_32f_c3, sum_row<float>, row<c3, first_less_last_32f>);
KIT_KERNEL(ruk_edge_vert_row_32f_c4, sum_row<float>, row<c4, first_less_last_32f>);
KIT_KERNEL(ruk_edge_vert_row_32f_ac4, sum_row<float>, row<ac4, first_less_last_32f>);
KIT_KERNEL(ruk_edge_vert_row_8u16s_c1, wide_row, row<c1, first_less_last>);

// Horizontal edges, after ruk_edge_horiz_load: the pixels below less those above.
KIT_KERNEL(ruk_prewitt_horiz_row_8u_c1, slope_row<uint8_t>, row<c1, saturated_sum>);
KIT_KERNEL(ruk_prewitt_horiz_row_8u_c3, slope_row<uint8_t>, row<c3, saturated_sum>);
KIT_KERNEL(ruk_prewitt_horiz_row_8u_c4, slope_row<uint8_t>, row<c4, saturated_sum>);
KIT_KERNEL(ruk_prewitt_horiz_row_8u_ac4, slope_row<uint8_t>, row<ac4, saturated_sum>);
KIT_KERNEL(ruk_prewitt_horiz_row_16s_c1, slope_row<int16_t>, row<c1, saturated_sum>);
KIT_KERNEL(ruk_prewitt_horiz_row_16s_c3, slope_row<int16_t>, row<c3, saturated_sum>);
KIT_KERNEL(ruk_prewitt_horiz_row_16s_c4, slope_row<int16_t>, row<c4, saturated_sum>);
KIT_KERNEL(ruk_prewitt_horiz_row_16s_ac4, slope_row<int16_t>, row<ac4, saturated_sum>);
KIT_KERNEL(ruk_prewitt_horiz_row_32f_c1, slope_row<float>, row<c1, sum_32f>);
KIT_KERNEL(ruk_prewitt_horiz_row_32f_c3, slope_row<float>, row<c3, sum_32f>);
KIT_KERNEL(ruk_prewitt_horiz_row_32f_c4, slope_row<float>, row<c4, sum_32f_in_pairs>);
KIT_KERNEL(ruk_prewitt_horiz_row_32f_ac4, slope_row<float>, row<ac4, sum_32f_in_pairs>);

KIT_KERNEL(ruk_sobel_horiz_row_8u_c1, slope_row<uint8_t>, row<c1, saturated_binomial>);
KIT_KERNEL(ruk_sobel_horiz_row_8u_c3, slope_row<uint8_t>, row<c3, saturated_binomial>);
KIT_KERNEL(ruk_sobel_horiz_row_8u_c4, slope_row<uint8_t>, row<c4, saturated_binomial>);
KIT_KERNEL(ruk_sobel_horiz_row_8u_ac4, slope_row<uint8_t>, row<ac4, saturated_binomial>);
KIT_KERNEL(ruk_sobel_horiz_row_16s_c1, slope_row<int16_t>, row<c1, saturated_binomial>);
KIT_KERNEL(ruk_sobel_horiz_row_16s_c3, slope_row<int16_t>, row<c3, saturated_binomial>);
KIT_KERNEL(ruk_sobel_horiz_row_16s_c4, slope_row<int16_t>, row<c4, saturated_binomial>);
KIT_KERNEL(ruk_sobel_horiz_row_16s_ac4, slope_row<int16_t>, row<ac4, saturated_binomial>);
KIT_KERNEL(ruk_sobel_horiz_row_32f_c1, slope_row<float>, row<c1, binomial_32f>);
KIT_KERNEL(ruk_sobel_horiz_row_32f_c3, slope_row<float>, row<c3, binomial_32f>);
KIT_KERNEL(ruk_sobel_horiz_row_32f_c4, slope_row<float>, row<c4, binomial_32f_c4>);
KIT_KERNEL(ruk_sobel_horiz_row_32f_ac4, slope_row<float>, row<ac4, binomial_32f_c4>);
// Also, after ruk_sobel_yy_load, how the slope changes from row to row.
KIT_KERNEL(ruk_sobel_horiz_row_8u16s_c1, wide_row, row<c1, binomial>);

// How the slope changes from column to column, after ruk_sobel_vert_load.
KIT_KERNEL(ruk_sobel_xx_row_8u16s_c1, wide_row, row<c1, curvature>);
KIT_KERNEL(ruk_sobel_xx_row_32f_c1, sum_row<float>, row<c1, curvature_32f>);

// Edges by weights of 3 10 3: vertical ones, the right less the left, after ruk_scharr_vert_load,
// and horizontal ones after ruk_edge_horiz_load.
KIT_KERNEL(ruk_scharr_vert_row_8u16s_c1, wide_row, row<c1, last_less_first>);
KIT_KERNEL(ruk_scharr_vert_row_32f_c1, sum_row<float>, row<c1, last_less_first_32f>);
KIT_KERNEL(ruk_scharr_horiz_row_8u16s_c1, wide_row, row<c1, scharr>);
KIT_KERNEL(ruk_scharr_horiz_row_32f_c1, slope_row<float>, row<c1, scharr_32f>);

// 1 2 1, 2 4 2, 1 2 1 over 16, after ruk_sobel_vert_load. Halves go to even.
KIT_KERNEL(ruk_gauss3x3_row_8u_c1, sum_row<uint8_t>, row<c1, gauss_8u>);
KIT_KERNEL(ruk_gauss3x3_row_8u_c3, sum_row<uint8_t>, row<c3, gauss_8u>);
KIT_KERNEL(ruk_gauss3x3_row_8u_c4, sum_row<uint8_t>, row<c4, gauss_8u>);
KIT_KERNEL(ruk_gauss3x3_row_8u_ac4, sum_row<uint8_t>, row<ac4, gauss_8u>);
KIT_KERNEL(ruk_gauss3x3_row_16s_c1, sum_row<int16_t>, row<c1, gauss_16s>);
KIT_KERNEL(ruk_gauss3x3_row_16s_c3, sum_row<int16_t>, row<c3, gauss_16s>);
KIT_KERNEL(ruk_gauss3x3_row_16s_c4, sum_row<int16_t>, row<c4, gauss_16s>);
KIT_KERNEL(ruk_gauss3x3_row_16s_ac4, sum_row<int16_t>, row<ac4, gauss_16s>);
KIT_KERNEL(ruk_gauss3x3_row_32f_c1, sum_row<float>, row<c1, gauss_32f>);
KIT_KERNEL(ruk_gauss3x3_row_32f_c3, sum_row<float>, row<c3, gauss_32f>);
KIT_KERNEL(ruk_gauss3x3_row_32f_c4, sum_row<float>, row<c4, gauss_32f_c4>);
KIT_KERNEL(ruk_gauss3x3_row_32f_ac4, sum_row<float>, row<ac4, gauss_32f_c4>);

// The mean, after ruk_prewitt_vert_load. That of 16s images follows the thread's rounding mode.
KIT_KERNEL(ruk_lowpass3x3_row_8u_c1, sum_row<uint8_t>, row<c1, mean>);
KIT_KERNEL(ruk_lowpass3x3_row_8u_c3, sum_row<uint8_t>, row<c3, mean>);
KIT_KERNEL(ruk_lowpass3x3_row_8u_ac4, sum_row<uint8_t>, row<ac4, mean>);
KIT_KERNEL(ruk_lowpass3x3_row_16s_c1, sum_row<int16_t>, row<c1, mean_16s>);
KIT_KERNEL(ruk_lowpass3x3_row_16s_c3, sum_row<int16_t>, row<c3, mean_16s>);
KIT_KERNEL(ruk_lowpass3x3_row_16s_ac4, sum_row<int16_t>, row<ac4, mean_16s>);
KIT_KERNEL(ruk_lowpass3x3_row_32f_c1, sum_row<float>, row<c1, mean_32f>);
KIT_KERNEL(ruk_lowpass3x3_row_32f_c3, sum_row<float>, row<c3, mean_32f>);
KIT_KERNEL(ruk_lowpass3x3_row_32f_ac4, sum_row<float>, row<ac4, mean_32f_in_pairs>);

// Masks that weigh the centre against the sum of all nine pixels, after ruk_prewitt_vert_load.
template <class T>
using centre_row = ruk_fixed_centre_row_kernel<T, mask_sum<T>, T>;
template <class T>
using wide_centre_row = ruk_fixed_centre_row_kernel<T, mask_sum<T>, int16_t>;

// Nine times the centre less that sum.
KIT_KERNEL(ruk_hipass3x3_row_8u_c1, centre_row<uint8_t>, row<c1, hipass>);
KIT_KERNEL(ruk_hipass3x3_row_8u_c3, centre_row<uint8_t>, row<c3, hipass>);
KIT_KERNEL(ruk_hipass3x3_row_8u_c4, centre_row<uint8_t>, row<c4, hipass>);
KIT_KERNEL(ruk_hipass3x3_row_8u_ac4, centre_row<uint8_t>, row<ac4, hipass>);
KIT_KERNEL(ruk_hipass3x3_row_16s_c1, centre_row<int16_t>, row<c1, hipass_16s>);
KIT_KERNEL(ruk_hipass3x3_row_16s_c3, centre_row<int16_t>, row<c3, hipass_16s>);
KIT_KERNEL(ruk_hipass3x3_row_16s_c4, centre_row<int16_t>, row<c4, hipass_16s>);
KIT_KERNEL(ruk_hipass3x3_row_16s_ac4, centre_row<int16_t>, row<ac4, hipass_16s>);
KIT_KERNEL(ruk_hipass3x3_row_32f_c1, centre_row<float>, row<c1, hipass_32f_c1>);
KIT_KERNEL(ruk_hipass3x3_row_32f_c3, centre_row<float>, row<c3, hipass_32f_c3>);
KIT_KERNEL(ruk_hipass3x3_row_32f_c4, centre_row<float>, row<c4, hipass_32f_c4>);
KIT_KERNEL(ruk_hipass3x3_row_32f_ac4, centre_row<float>, row<ac4, hipass_32f_ac4>);
KIT_KERNEL(ruk_hipass3x3_row_8u16s_c1, wide_centre_row<uint8_t>, row<c1, hipass>);
KIT_KERNEL(ruk_hipass3x3_row_8s16s_c1, wide_centre_row<int8_t>, row<c1, hipass>);

// 17 times the centre less that sum, over 8. Halves go to even.
KIT_KERNEL(ruk_sharpen3x3_row_8u_c1, centre_row<uint8_t>, row<c1, sharpen>);
KIT_KERNEL(ruk_sharpen3x3_row_8u_c3, centre_row<uint8_t>, row<c3, sharpen>);
KIT_KERNEL(ruk_sharpen3x3_row_8u_c4, centre_row<uint8_t>, row<c4, sharpen>);
KIT_KERNEL(ruk_sharpen3x3_row_8u_ac4, centre_row<uint8_t>, row<ac4, sharpen>);
KIT_KERNEL(ruk_sharpen3x3_row_16s_c1, centre_row<int16_t>, row<c1, sharpen_16s>);
KIT_KERNEL(ruk_sharpen3x3_row_16s_c3, centre_row<int16_t>, row<c3, sharpen_16s>);
KIT_KERNEL(ruk_sharpen3x3_row_16s_c4, centre_row<int16_t>, row<c4, sharpen_16s>);
KIT_KERNEL(ruk_sharpen3x3_row_16s_ac4, centre_row<int16_t>, row<ac4, sharpen_16s>);
KIT_KERNEL(ruk_sharpen3x3_row_32f_c1, centre_row<float>, row<c1, sharpen_32f_c1>);
KIT_KERNEL(ruk_sharpen3x3_row_32f_c3, centre_row<float>, row<c3, sharpen_32f_c3>);
KIT_KERNEL(ruk_sharpen3x3_row_32f_c4, centre_row<float>, row<c4, sharpen_32f_c4>);
KIT_KERNEL(ruk_sharpen3x3_row_32f_ac4, centre_row<float>, row<ac4, sharpen_32f_ac4>);

// The Gauss mask and the mean for whole images.
KIT_KERNEL(ruk_filter_gauss3x3_16u_c1, mask_region<uint16_t>, region<c1, gauss_16u>);
KIT_KERNEL(ruk_filter_gauss3x3_16u_c3, mask_region<uint16_t>, region<c3, gauss_16u>);
KIT_KERNEL(ruk_filter_gauss3x3_16u_c4, mask_region<uint16_t>, region<c4, gauss_16u>);
KIT_KERNEL(ruk_filter_gauss3x3_16u_ac4, mask_region<uint16_t>, region<ac4, gauss_16u>);
KIT_KERNEL(ruk_filter_lowpass3x3_16u_c1, mask_region<uint16_t>, region<c1, mean>);
KIT_KERNEL(ruk_filter_lowpass3x3_16u_c3, mask_region<uint16_t>, region<c3, mean>);
KIT_KERNEL(ruk_filter_lowpass3x3_16u_ac4, mask_region<uint16_t>, region<ac4, mean>);

// Makes edges of a whole image, with the loader and the row kernel that the codes choose:
//
//   kind     0 Prewitt, 1 Sobel
//   type     0 8u, 1 16s, 2 32f
//   layout   1 c1, 2 c4, 3 c3, 4 ac4
//
// Any other code gives rukStsBadArgErr. All else is as for ruk_sobel_horiz_16s_c1 and
// ruk_sobel_vert_16s_c1.
KIT_FUNCTION(ruk_status, ruk_edge_horiz_rows, const void* src, int srcStep, void* dst, int dstStep,
             ruk_size roi, int kind, int type, int layout);
KIT_FUNCTION(ruk_status, ruk_edge_vert_rows, const void* src, int srcStep, void* dst, int dstStep,
             ruk_size roi, int kind, int type, int layout);

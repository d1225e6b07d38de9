// Kernels of fixed masks over five by five pixels. A `count` is of elements, and with four channels
// a multiple of four. Steps and addresses may be odd.
//
// Except for 16u images, a row of the result is made in two steps, through rows of sums along the
// rows or down the columns of the source, and `src` is the first pixel under the mask of the row's
// first. The masks are not flipped.
//
// Behind the type of a kernel stands its rule, as in mask3x3_kernels.h. There a 5 counts the pixels
// that a sum takes, and 0 to 4 are the rows that a column kernel reads.
#pragma once

#include <cstdint>
#include <type_traits>

#include "kit/core/kernel.h"
#include "kit/filter/mask_types.h"

// Sums of pixels of which none is subtracted. Here those of 16s images are not raised.
template <class T>
using mask5_sum = std::conditional_t<std::is_same_v<T, uint8_t>, uint16_t, mask_slope<T>>;

template <class Sum, class T>
using mask5_column = void(const Sum* row0, const Sum* row1, const Sum* row2, const Sum* row3,
                          const Sum* row4, T* dst, int count);

// The Sobel masks: one of these sums along the rows, and another one down the columns.
template <class T>
using sobel_along = ruk_fixed_row_kernel<T, mask_slope<T>>;
template <class T>
using sobel_down = mask5_column<T, T>;

// The slope: 1 2 0 -2 -1 along the row, but -1 -2 0 2 1 down the column. row2 is not read.
KIT_KERNEL(ruk_filter_sobel5x5_d1_row_8u16s_c1, sobel_along<uint8_t>, row<c1, slope_along, 5>);
KIT_KERNEL(ruk_filter_sobel5x5_d1_row_8s16s_c1, sobel_along<int8_t>, row<c1, slope_along, 5>);
KIT_KERNEL(ruk_filter_sobel5x5_d1_row_32f_c1, sobel_along<float>, row<c1, slope_along_32f, 5>);
KIT_KERNEL(ruk_filter_sobel5x5_d1_col_16s, sobel_down<int16_t>, column<c1, slope_down, 0, 1, 3, 4>);
KIT_KERNEL(ruk_filter_sobel5x5_d1_col_32f, sobel_down<float>,
           column<c1, slope_down_32f, 0, 1, 3, 4>);

// Its change: 1 0 -2 0 1. row1 and row3 are not read.
KIT_KERNEL(ruk_filter_sobel5x5_d2_row_8u16s_c1, sobel_along<uint8_t>, row<c1, curvature, 5>);
KIT_KERNEL(ruk_filter_sobel5x5_d2_row_8s16s_c1, sobel_along<int8_t>, row<c1, curvature, 5>);
KIT_KERNEL(ruk_filter_sobel5x5_d2_row_32f_c1, sobel_along<float>, row<c1, curvature_32f, 5>);
KIT_KERNEL(ruk_filter_sobel5x5_d2_col_16s, sobel_down<int16_t>,
           column<c1, curvature_down, 0, 2, 4>);
KIT_KERNEL(ruk_filter_sobel5x5_d2_col_32f, sobel_down<float>,
           column<c1, curvature_down_32f, 0, 2, 4>);

// A smooth weight: 1 4 6 4 1. The order in which floats are added depends on the address of the
// source along the row, and of the destination down the column.
KIT_KERNEL(ruk_filter_sobel5x5_smooth_row_8u16s_c1, sobel_along<uint8_t>, row<c1, binomial, 5>);
KIT_KERNEL(ruk_filter_sobel5x5_smooth_row_8s16s_c1, sobel_along<int8_t>, row<c1, binomial, 5>);
KIT_KERNEL(ruk_filter_sobel5x5_smooth_row_32f_c1, sobel_along<float>, smooth_row);
KIT_KERNEL(ruk_filter_sobel5x5_smooth_col_16s, sobel_down<int16_t>, column<c1, binomial>);
KIT_KERNEL(ruk_filter_sobel5x5_smooth_col_32f, sobel_down<float>, smooth_column);

// The Laplace and Gauss masks have three rows that differ, and the others mirror them. Each source
// row is summed with all three, into d0, d1 and d2. The column kernels then add d0, d1, d2, d1 and
// d0 of five source rows.
template <class T, class Sum>
using mask5_rows = void(const T* src, Sum* d0, Sum* d1, Sum* d2, int count);
template <class T>
using laplace_rows = mask5_rows<T, mask_slope<T>>;
template <class T>
using laplace_column = mask5_column<mask_slope<T>, T>;
using laplace_wide_column = mask5_column<int16_t, int16_t>;
template <class T>
using gauss_rows = mask5_rows<T, mask5_sum<T>>;
template <class T>
using gauss_column = mask5_column<mask5_sum<T>, T>;

// -1 -3 -4 -3 -1, -3 0 6 0 -3 and -4 6 20 6 -4. A wrapped_sum wraps to 16 bits before it is
// saturated.
KIT_KERNEL(ruk_filter_laplace5x5_row_8u16s_c1, laplace_rows<uint8_t>, laplace<c1>);
KIT_KERNEL(ruk_filter_laplace5x5_row_8u16s_c3, laplace_rows<uint8_t>, laplace<c3>);
KIT_KERNEL(ruk_filter_laplace5x5_row_8u16s_c4, laplace_rows<uint8_t>, laplace<c4>);
KIT_KERNEL(ruk_filter_laplace5x5_row_8s16s_c1, laplace_rows<int8_t>, laplace<c1>);
KIT_KERNEL(ruk_filter_laplace5x5_row_16s32s_c1, laplace_rows<int16_t>, laplace<c1>);
KIT_KERNEL(ruk_filter_laplace5x5_row_16s32s_c3, laplace_rows<int16_t>, laplace<c3>);
KIT_KERNEL(ruk_filter_laplace5x5_row_16s32s_c4, laplace_rows<int16_t>, laplace<c4>);
KIT_KERNEL(ruk_filter_laplace5x5_row_32f_c1, laplace_rows<float>, laplace_32f<c1>);
KIT_KERNEL(ruk_filter_laplace5x5_row_32f_c3, laplace_rows<float>, laplace_32f<c3>);
KIT_KERNEL(ruk_filter_laplace5x5_row_32f_c4, laplace_rows<float>, laplace_32f_c4);
KIT_KERNEL(ruk_filter_laplace5x5_col_16s8u, laplace_column<uint8_t>, column<c1, wrapped_sum>);
KIT_KERNEL(ruk_filter_laplace5x5_col_16s8u_ac4, laplace_column<uint8_t>, column<ac4, wrapped_sum>);
KIT_KERNEL(ruk_filter_laplace5x5_col_16s, laplace_wide_column, column<c1, sum>);
KIT_KERNEL(ruk_filter_laplace5x5_col_32s16s, laplace_column<int16_t>, column<c1, saturated_sum>);
KIT_KERNEL(ruk_filter_laplace5x5_col_32s16s_ac4, laplace_column<int16_t>,
           column<ac4, saturated_sum>);
KIT_KERNEL(ruk_filter_laplace5x5_col_32f, laplace_column<float>, column<c1, sum_32f>);
KIT_KERNEL(ruk_filter_laplace5x5_col_32f_ac4, laplace_column<float>, column<ac4, sum_32f>);

// 2 7 12 7 2, 7 31 52 31 7 and 12 52 127 52 12, over 571. The integers follow the thread's rounding
// mode.
KIT_KERNEL(ruk_filter_gauss5x5_row_8u16u_c1, gauss_rows<uint8_t>, gauss<c1>);
KIT_KERNEL(ruk_filter_gauss5x5_row_8u16u_c3, gauss_rows<uint8_t>, gauss<c3>);
KIT_KERNEL(ruk_filter_gauss5x5_row_8u16u_c4, gauss_rows<uint8_t>, gauss<c4>);
KIT_KERNEL(ruk_filter_gauss5x5_row_16s32s_c1, gauss_rows<int16_t>, gauss<c1>);
KIT_KERNEL(ruk_filter_gauss5x5_row_16s32s_c3, gauss_rows<int16_t>, gauss<c3>);
KIT_KERNEL(ruk_filter_gauss5x5_row_16s32s_c4, gauss_rows<int16_t>, gauss<c4>);
KIT_KERNEL(ruk_filter_gauss5x5_row_32f_c1, gauss_rows<float>, gauss<c1>);
KIT_KERNEL(ruk_filter_gauss5x5_row_32f_c3, gauss_rows<float>, gauss<c3>);
KIT_KERNEL(ruk_filter_gauss5x5_row_32f_c4, gauss_rows<float>, gauss<c4>);
KIT_KERNEL(ruk_filter_gauss5x5_col_16u8u, gauss_column<uint8_t>, column<c1, over_571_8u>);
KIT_KERNEL(ruk_filter_gauss5x5_col_16u8u_ac4, gauss_column<uint8_t>, column<ac4, over_571_8u>);
KIT_KERNEL(ruk_filter_gauss5x5_col_32s16s, gauss_column<int16_t>, column<c1, over_571_16s>);
KIT_KERNEL(ruk_filter_gauss5x5_col_32s16s_ac4, gauss_column<int16_t>, column<ac4, over_571_16s>);
KIT_KERNEL(ruk_filter_gauss5x5_col_32f, gauss_column<float>, column<c1, over_571_32f>);
KIT_KERNEL(ruk_filter_gauss5x5_col_32f_ac4, gauss_column<float>, column<ac4, over_571_32f>);

// The box masks, through a row of sums down the columns. The first kernel makes that from five rows
// at once; behind floats, zeros fill the last group of four. The next moves it down by a row, where
// `src` is the top row that it leaves.
template <class T>
using box5_sums = ruk_fixed_row_loader<T, mask5_sum<T>>;

KIT_KERNEL(ruk_filter_box5x5_colsum_8u16u, box5_sums<uint8_t>, load<sum, 5>);
KIT_KERNEL(ruk_filter_box5x5_colsum_16s32s, box5_sums<int16_t>, load<sum, 5>);
KIT_KERNEL(ruk_filter_box5x5_colsum_32f, box5_sums<float>, load<sum_32f, 5>);
KIT_KERNEL(ruk_filter_box5x5_update_8u16u, box5_sums<uint8_t>, move_down<next_sum>);
KIT_KERNEL(ruk_filter_box5x5_update_16s32s, box5_sums<int16_t>, move_down<next_sum>);
KIT_KERNEL(ruk_filter_box5x5_update_32f, box5_sums<float>, move_down<next_sum_32f>);

// 25 times the centre less the sum of all pixels. For floats of four channels, here and below, the
// sum slides along the row, so that what is not finite stays in it.
template <class T>
using hipass5_row = ruk_fixed_centre_row_kernel<T, mask5_sum<T>, T>;

KIT_KERNEL(ruk_filter_hipass5x5_8u_c1, hipass5_row<uint8_t>, row<c1, hipass, 5>);
KIT_KERNEL(ruk_filter_hipass5x5_8u_c3, hipass5_row<uint8_t>, row<c3, hipass, 5>);
KIT_KERNEL(ruk_filter_hipass5x5_8u_c4, hipass5_row<uint8_t>, row<c4, hipass, 5>);
KIT_KERNEL(ruk_filter_hipass5x5_8u_ac4, hipass5_row<uint8_t>, row<ac4, hipass, 5>);
KIT_KERNEL(ruk_filter_hipass5x5_16s_c1, hipass5_row<int16_t>, row<c1, hipass, 5>);
KIT_KERNEL(ruk_filter_hipass5x5_16s_c3, hipass5_row<int16_t>, row<c3, hipass, 5>);
KIT_KERNEL(ruk_filter_hipass5x5_16s_c4, hipass5_row<int16_t>, row<c4, hipass, 5>);
KIT_KERNEL(ruk_filter_hipass5x5_16s_ac4, hipass5_row<int16_t>, row<ac4, hipass, 5>);
KIT_KERNEL(ruk_filter_hipass5x5_32f_c1, hipass5_row<float>, row<c1, hipass_32f_c1, 5>);
KIT_KERNEL(ruk_filter_hipass5x5_32f_c3, hipass5_row<float>, row<c3, hipass_32f_c3, 5>);
KIT_KERNEL(ruk_filter_hipass5x5_32f_c4, hipass5_row<float>, slide<c4, hipass_32f>);
KIT_KERNEL(ruk_filter_hipass5x5_32f_ac4, hipass5_row<float>, slide<ac4, hipass_32f>);

// The mean. That of 16s images follows the thread's rounding mode.
template <class T>
using lowpass5_row = ruk_fixed_row_kernel<mask5_sum<T>, T>;

KIT_KERNEL(ruk_filter_lowpass5x5_8u_c1, lowpass5_row<uint8_t>, row<c1, mean, 5>);
KIT_KERNEL(ruk_filter_lowpass5x5_8u_c3, lowpass5_row<uint8_t>, row<c3, mean, 5>);
KIT_KERNEL(ruk_filter_lowpass5x5_8u_ac4, lowpass5_row<uint8_t>, row<ac4, mean, 5>);
KIT_KERNEL(ruk_filter_lowpass5x5_16s_c1, lowpass5_row<int16_t>, row<c1, mean_by_mode, 5>);
KIT_KERNEL(ruk_filter_lowpass5x5_16s_c3, lowpass5_row<int16_t>, row<c3, mean_by_mode, 5>);
KIT_KERNEL(ruk_filter_lowpass5x5_16s_ac4, lowpass5_row<int16_t>, row<ac4, mean_by_mode, 5>);
KIT_KERNEL(ruk_filter_lowpass5x5_32f_c1, lowpass5_row<float>, row<c1, mean_32f_c1, 5>);
KIT_KERNEL(ruk_filter_lowpass5x5_32f_c3, lowpass5_row<float>, row<c3, mean_32f_c3, 5>);
KIT_KERNEL(ruk_filter_lowpass5x5_32f_ac4, lowpass5_row<float>, slide<ac4, mean_32f>);

// The Gauss mask and the mean for whole images. The mean follows the thread's rounding mode, but
// for that of three channels.
KIT_KERNEL(ruk_filter_gauss5x5_16u_c1, mask_region<uint16_t>, region<c1, gauss_16u, 5>);
KIT_KERNEL(ruk_filter_gauss5x5_16u_c3, mask_region<uint16_t>, region<c3, gauss_16u, 5>);
KIT_KERNEL(ruk_filter_gauss5x5_16u_c4, mask_region<uint16_t>, region<c4, gauss_16u, 5>);
KIT_KERNEL(ruk_filter_gauss5x5_16u_ac4, mask_region<uint16_t>, region<ac4, gauss_16u, 5>);
KIT_KERNEL(ruk_filter_lowpass5x5_16u_c1, mask_region<uint16_t>, region<c1, mean_by_mode, 5>);
KIT_KERNEL(ruk_filter_lowpass5x5_16u_c3, mask_region<uint16_t>, region<c3, mean, 5>);
KIT_KERNEL(ruk_filter_lowpass5x5_16u_ac4, mask_region<uint16_t>, region<ac4, mean_by_mode, 5>);

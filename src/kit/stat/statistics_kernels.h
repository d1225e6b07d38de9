// Kernels that reduce images and vectors of integers to a few numbers. Addresses and steps of the
// sources may be odd, and results are exact. An image has one result for each channel that its
// layout works on: the alpha of ac4 has none.
#pragma once

#include <cstdint>

#include "kit/core/kernel.h"
#include "kit/core/types.h"

template <class T>
using extreme_kernel = void(const T* src, int srcStep, uint32_t width, uint32_t height, T* extreme);
template <class T>
using min_max_kernel = void(const T* src, int srcStep, uint32_t width, uint32_t height, T* min,
                            T* max);
// Of one row. Without pixels a minimum is the highest value of T, and a maximum the lowest.
template <class T>
using extreme_row_kernel = void(const T* src, uint32_t len, T* extreme);

KIT_KERNEL(ruk_min_8u_c1_kernel, extreme_kernel<uint8_t>, extreme<c1, least>);
KIT_KERNEL(ruk_min_8u_c3_kernel, extreme_kernel<uint8_t>, extreme<c3, least>);
KIT_KERNEL(ruk_min_8u_c4_kernel, extreme_kernel<uint8_t>, extreme<c4, least>);
KIT_KERNEL(ruk_min_8u_ac4_kernel, extreme_kernel<uint8_t>, extreme<ac4, least>);
KIT_KERNEL(ruk_max_8u_c1_kernel, extreme_kernel<uint8_t>, extreme<c1, greatest>);
KIT_KERNEL(ruk_max_8u_c3_kernel, extreme_kernel<uint8_t>, extreme<c3, greatest>);
KIT_KERNEL(ruk_max_8u_c4_kernel, extreme_kernel<uint8_t>, extreme<c4, greatest>);
KIT_KERNEL(ruk_max_8u_ac4_kernel, extreme_kernel<uint8_t>, extreme<ac4, greatest>);
KIT_KERNEL(ruk_min_16s_c1_kernel, extreme_kernel<int16_t>, extreme<c1, least>);
KIT_KERNEL(ruk_min_16s_c3_kernel, extreme_kernel<int16_t>, extreme<c3, least>);
KIT_KERNEL(ruk_min_16s_c4_kernel, extreme_kernel<int16_t>, extreme<c4, least>);
KIT_KERNEL(ruk_min_16s_ac4_kernel, extreme_kernel<int16_t>, extreme<ac4, least>);
KIT_KERNEL(ruk_max_16s_c1_kernel, extreme_kernel<int16_t>, extreme<c1, greatest>);
KIT_KERNEL(ruk_max_16s_c3_kernel, extreme_kernel<int16_t>, extreme<c3, greatest>);
KIT_KERNEL(ruk_max_16s_c4_kernel, extreme_kernel<int16_t>, extreme<c4, greatest>);
KIT_KERNEL(ruk_max_16s_ac4_kernel, extreme_kernel<int16_t>, extreme<ac4, greatest>);
KIT_KERNEL(ruk_max_16u_c1_kernel, extreme_kernel<uint16_t>, extreme<c1, greatest>);

KIT_KERNEL(ruk_min_max_8u_c1_kernel, min_max_kernel<uint8_t>, extremes<c1>);
KIT_KERNEL(ruk_min_max_8u_c3_kernel, min_max_kernel<uint8_t>, extremes<c3>);
KIT_KERNEL(ruk_min_max_8u_c4_kernel, min_max_kernel<uint8_t>, extremes<c4>);
KIT_KERNEL(ruk_min_max_8u_ac4_kernel, min_max_kernel<uint8_t>, extremes<ac4>);
KIT_KERNEL(ruk_min_max_16s_c1_kernel, min_max_kernel<int16_t>, extremes<c1>);
KIT_KERNEL(ruk_min_max_16s_c3_kernel, min_max_kernel<int16_t>, extremes<c3>);
KIT_KERNEL(ruk_min_max_16s_c4_kernel, min_max_kernel<int16_t>, extremes<c4>);
KIT_KERNEL(ruk_min_max_16s_ac4_kernel, min_max_kernel<int16_t>, extremes<ac4>);

KIT_KERNEL(ruk_min_8u_c3_row_kernel, extreme_row_kernel<uint8_t>, extreme_of_row<c3, least>);
KIT_KERNEL(ruk_min_8u_c4_row_kernel, extreme_row_kernel<uint8_t>, extreme_of_row<c4, least>);
KIT_KERNEL(ruk_min_8u_ac4_row_kernel, extreme_row_kernel<uint8_t>, extreme_of_row<ac4, least>);
KIT_KERNEL(ruk_max_8u_c3_row_kernel, extreme_row_kernel<uint8_t>, extreme_of_row<c3, greatest>);
KIT_KERNEL(ruk_max_8u_c4_row_kernel, extreme_row_kernel<uint8_t>, extreme_of_row<c4, greatest>);
KIT_KERNEL(ruk_max_8u_ac4_row_kernel, extreme_row_kernel<uint8_t>, extreme_of_row<ac4, greatest>);
KIT_KERNEL(ruk_min_16s_c3_row_kernel, extreme_row_kernel<int16_t>, extreme_of_row<c3, least>);
KIT_KERNEL(ruk_min_16s_c4_row_kernel, extreme_row_kernel<int16_t>, extreme_of_row<c4, least>);
KIT_KERNEL(ruk_min_16s_ac4_row_kernel, extreme_row_kernel<int16_t>, extreme_of_row<ac4, least>);
KIT_KERNEL(ruk_max_16s_c3_row_kernel, extreme_row_kernel<int16_t>, extreme_of_row<c3, greatest>);
KIT_KERNEL(ruk_max_16s_c4_row_kernel, extreme_row_kernel<int16_t>, extreme_of_row<c4, greatest>);
KIT_KERNEL(ruk_max_16s_ac4_row_kernel, extreme_row_kernel<int16_t>, extreme_of_row<ac4, greatest>);

// The extreme, with the column and the row of the first pixel that has it. While a camera writes to
// the image, there may be none any more: then both are 0.
template <class T>
using extreme_index_kernel = void(const T* src, int srcStep, uint32_t width, uint32_t height,
                                  T* extreme, int32_t* indexX, int32_t* indexY);

KIT_KERNEL(ruk_min_index_8u_c1_kernel, extreme_index_kernel<uint8_t>, first_extreme<least>);
KIT_KERNEL(ruk_max_index_8u_c1_kernel, extreme_index_kernel<uint8_t>, first_extreme<greatest>);
KIT_KERNEL(ruk_min_index_16s_c1_kernel, extreme_index_kernel<int16_t>, first_extreme<least>);
KIT_KERNEL(ruk_max_index_16s_c1_kernel, extreme_index_kernel<int16_t>, first_extreme<greatest>);

// The index of the first pixel with this value in the channel that `src` points to, or `len`. It is
// stored and returned.
template <class T>
using find_kernel = int32_t(const T* src, uint32_t len, T value, int32_t* index);

KIT_KERNEL(ruk_find_8u_c3_kernel, find_kernel<uint8_t>, find<c3>);
KIT_KERNEL(ruk_find_8u_c4_kernel, find_kernel<uint8_t>, find<c4>);
KIT_KERNEL(ruk_find_16s_c3_kernel, find_kernel<int16_t>, find<c3>);
KIT_KERNEL(ruk_find_16s_c4_kernel, find_kernel<int16_t>, find<c4>);

// The sums of the pixels, also where the name says mean.
template <class T>
using sum_kernel = void(const T* src, int srcStep, uint32_t width, uint32_t height, double* sum);

KIT_KERNEL(ruk_sum_8u_c1_kernel, sum_kernel<uint8_t>, sums<c1>);
KIT_KERNEL(ruk_sum_8u_c3_kernel, sum_kernel<uint8_t>, sums<c3>);
KIT_KERNEL(ruk_sum_8u_c4_kernel, sum_kernel<uint8_t>, sums<c4>);
KIT_KERNEL(ruk_sum_8u_ac4_kernel, sum_kernel<uint8_t>, sums<ac4>);
KIT_KERNEL(ruk_mean_16s_c1_kernel, sum_kernel<int16_t>, sums<c1>);
KIT_KERNEL(ruk_mean_16s_c3_kernel, sum_kernel<int16_t>, sums<c3>);
KIT_KERNEL(ruk_mean_16s_c4_kernel, sum_kernel<int16_t>, sums<c4>);
KIT_KERNEL(ruk_mean_16s_ac4_kernel, sum_kernel<int16_t>, sums<ac4>);

// The sum of the pixels, and that of their squares.
using sum_and_squares_kernel = void(const uint8_t* src, int srcStep, ruk_size roi, double* sum,
                                    double* sumSq);

KIT_KERNEL(ruk_mean_std_dev_8u_c1_kernel, sum_and_squares_kernel, sum_and_squares);

// The largest absolute difference of two images.
template <class T>
using largest_distance_kernel = void(const T* src1, int src1Step, const T* src2, int src2Step,
                                     int width, int height, int32_t* norm);

KIT_KERNEL(ruk_norm_diff_inf_8u_c1_kernel, largest_distance_kernel<uint8_t>, largest_distance);
KIT_KERNEL(ruk_norm_diff_inf_16u_c1_kernel, largest_distance_kernel<uint16_t>, largest_distance);

// Sums of vectors. They differ in the order of their arguments. That of 16u pixels holds for up to
// 32768 of them; a complex sum is stored as its two parts.
using sum_16u_kernel = void(const uint16_t* src, int len, int32_t* sum);
using sum_16s_kernel = void(const int16_t* src, double* sum, int len);
using sum_16sc_kernel = void(const ruk_complex<int16_t>* src, double* sum, int64_t len);

KIT_KERNEL(ruk_sum_16u_kernel, sum_16u_kernel, sum_16u);
KIT_KERNEL(ruk_sum_16s_kernel, sum_16s_kernel, sum_16s);
KIT_KERNEL(ruk_sum_16sc_kernel, sum_16sc_kernel, sum_16sc);

// Norms of a vector: the greatest magnitude (inf), the sum of the magnitudes (l1), which wraps
// modulo 2^32, and the sum of the squares (l2), without a root.
template <class Norm>
using norm_16s_kernel = void(const int16_t* src, uint32_t len, Norm* norm);

KIT_KERNEL(ruk_norm_inf_16s_kernel, norm_16s_kernel<int32_t>, norm<norm_inf>);
KIT_KERNEL(ruk_norm_l1_16s_kernel, norm_16s_kernel<uint32_t>, norm<norm_l1>);
KIT_KERNEL(ruk_norm_l2_16s_kernel, norm_16s_kernel<uint64_t>, norm<norm_l2>);

// The same of the difference of two vectors. None wraps.
using norm_diff_16s_kernel = void(const int16_t* src1, const int16_t* src2, uint32_t len,
                                  uint64_t* norm);

KIT_KERNEL(ruk_norm_diff_inf_16s_kernel, norm_diff_16s_kernel, norm_diff<norm_inf>);
KIT_KERNEL(ruk_norm_diff_l1_16s_kernel, norm_diff_16s_kernel, norm_diff<norm_l1>);
KIT_KERNEL(ruk_norm_diff_l2_16s_kernel, norm_diff_16s_kernel, norm_diff<norm_l2>);

// Counts the pixels from `lower` up to, not including, `upper` into bins of one width, in addition
// to what these hold. All but c1 images have an array of bins for each channel.
template <class T>
using histogram_c1_kernel = void(const T* src, int srcStep, uint32_t width, uint32_t height,
                                 uint32_t* hist, int32_t lower, int32_t upper, int32_t binWidth);
template <class T>
using histogram_kernel = void(const T* src, int srcStep, uint32_t width, uint32_t height,
                              uint32_t* const* hist, const int32_t* lower, const int32_t* upper,
                              const int32_t* binWidth);

KIT_KERNEL(ruk_histogram_16u_c1_kernel, histogram_c1_kernel<uint16_t>, histogram_c1);
KIT_KERNEL(ruk_histogram_16u_c3_kernel, histogram_kernel<uint16_t>, histogram<c3>);
KIT_KERNEL(ruk_histogram_16u_c4_kernel, histogram_kernel<uint16_t>, histogram<c4>);
KIT_KERNEL(ruk_histogram_16u_ac4_kernel, histogram_kernel<uint16_t>, histogram<ac4>);
KIT_KERNEL(ruk_histogram_16s_c1_kernel, histogram_c1_kernel<int16_t>, histogram_c1);
KIT_KERNEL(ruk_histogram_16s_c3_kernel, histogram_kernel<int16_t>, histogram<c3>);
KIT_KERNEL(ruk_histogram_16s_c4_kernel, histogram_kernel<int16_t>, histogram<c4>);
KIT_KERNEL(ruk_histogram_16s_ac4_kernel, histogram_kernel<int16_t>, histogram<ac4>);

// Kernels that sum vectors of floating-point and complex numbers. The order of the additions is
// part of the result, and often depends on the address of the (first) source. Lengths are at least
// 1, and count complex numbers as one.
#pragma once

#include <cstdint>

#include "kit/core/kernel.h"
#include "kit/core/types.h"

// Norms of a vector, in its own precision: the greatest magnitude (inf), the sum of the magnitudes
// (l1) and the sum of the squares (l2), without a root. Of the magnitudes that meet in one lane,
// one that is not a number counts only if it comes last.
template <class T>
using norm_kernel = void(const T* src, uint32_t len, T* norm);

KIT_KERNEL(ruk_norm_inf_32f_kernel, norm_kernel<float>, norm<norm_inf>);
KIT_KERNEL(ruk_norm_l1_32f_kernel, norm_kernel<float>, norm<norm_l1>);
KIT_KERNEL(ruk_norm_l2_32f_kernel, norm_kernel<float>, norm<norm_l2>);
KIT_KERNEL(ruk_norm_inf_64f_kernel, norm_kernel<double>, norm<norm_inf>);
KIT_KERNEL(ruk_norm_l1_64f_kernel, norm_kernel<double>, norm<norm_l1>);
KIT_KERNEL(ruk_norm_l2_64f_kernel, norm_kernel<double>, norm<norm_l2>);

// The same of the difference of two vectors.
template <class T>
using norm_diff_kernel = void(const T* src1, const T* src2, uint32_t len, T* norm);

KIT_KERNEL(ruk_norm_diff_inf_32f_kernel, norm_diff_kernel<float>, norm_diff<norm_inf>);
KIT_KERNEL(ruk_norm_diff_l1_32f_kernel, norm_diff_kernel<float>, norm_diff<norm_l1>);
KIT_KERNEL(ruk_norm_diff_l2_32f_kernel, norm_diff_kernel<float>, norm_diff<norm_l2>);
KIT_KERNEL(ruk_norm_diff_inf_64f_kernel, norm_diff_kernel<double>, norm_diff<norm_inf>);
KIT_KERNEL(ruk_norm_diff_l1_64f_kernel, norm_diff_kernel<double>, norm_diff<norm_l1>);
KIT_KERNEL(ruk_norm_diff_l2_64f_kernel, norm_diff_kernel<double>, norm_diff<norm_l2>);

// Sums in double precision; that of complex numbers is stored as its two parts. The fast one adds
// blocks in single precision.
template <class T>
using vector_sum_kernel = void(const T* src, int len, double* sum);
using long_sum_32fc_kernel = void(const ruk_complex<float>* src, int64_t len, double* sum);

KIT_KERNEL(ruk_sum_64f_kernel, vector_sum_kernel<double>, sum_64f);
KIT_KERNEL(ruk_sum_64fc_kernel, vector_sum_kernel<ruk_complex<double>>, sum_64fc);
KIT_KERNEL(ruk_sum_32fc_fast_kernel, vector_sum_kernel<ruk_complex<float>>, fast_sum_32fc);
KIT_KERNEL(ruk_sum_32fc_accurate_kernel, long_sum_32fc_kernel, accurate_sum_32fc);

// Such a sum times 2^-scale, rounded in the thread's mode and saturated. 2^-scale is 0 from 1023 on
// and infinity from -1024 down; what is not a number gives the lowest integer.
using sum_scale_kernel = int32_t(const double* src, int scale);
using sum_scale_complex_kernel = void(const double* src, int32_t* dst, int scale);

KIT_KERNEL(ruk_sum_scale_64f32s_kernel, sum_scale_kernel, scale_sum);
KIT_KERNEL(ruk_sum_scale_64fc32sc_kernel, sum_scale_complex_kernel, scale_complex_sum);

// Dot products. Nothing is conjugated. The types of a name are those of the first source, of the
// second and of the result; one that equals the type before it is mostly left out. Integers are
// exact.
template <class Types>
struct dot_types;
template <class A, class B, class Result>
struct dot_types<Result(A, B)> {
  using kernel = void(const A* src1, const B* src2, int len, Result* dotProd);
  using scaled_kernel = void(const A* src1, const B* src2, int len, Result* dotProd,
                             const double* scale);
};
template <class Types>
using dot_kernel = typename dot_types<Types>::kernel;
template <class Types>
using scaled_dot_kernel = typename dot_types<Types>::scaled_kernel;

KIT_KERNEL(ruk_dot_prod_32f64f_kernel, dot_kernel<double(float, float)>,
           dot<double, pairs_of_pairs>);
KIT_KERNEL(ruk_dot_prod_32f32fc_kernel, dot_kernel<ruk_complex<float>(float, ruk_complex<float>)>,
           dot<float, many_pairs>);
KIT_KERNEL(ruk_dot_prod_32f32fc64fc_kernel,
           dot_kernel<ruk_complex<double>(float, ruk_complex<float>)>, dot<double, taking_turns>);
KIT_KERNEL(ruk_dot_prod_32fc_kernel,
           dot_kernel<ruk_complex<float>(ruk_complex<float>, ruk_complex<float>)>,
           dot<float, pairs>);
KIT_KERNEL(ruk_dot_prod_32fc64fc_kernel,
           dot_kernel<ruk_complex<double>(ruk_complex<float>, ruk_complex<float>)>,
           dot<double, in_order>);
KIT_KERNEL(ruk_dot_prod_64f_kernel, dot_kernel<double(double, double)>, dot_64f);
KIT_KERNEL(ruk_dot_prod_64f64fc_kernel,
           dot_kernel<ruk_complex<double>(double, ruk_complex<double>)>, dot<double, four_turns>);
KIT_KERNEL(ruk_dot_prod_64fc_kernel,
           dot_kernel<ruk_complex<double>(ruk_complex<double>, ruk_complex<double>)>,
           dot<double, in_order>);
KIT_KERNEL(ruk_dot_prod_16s64s_kernel, dot_kernel<int64_t(int16_t, int16_t)>, dot_16s);
KIT_KERNEL(ruk_dot_prod_16s64s_unaligned_kernel, dot_kernel<int64_t(int16_t, int16_t)>, dot_16s);
KIT_KERNEL(ruk_dot_prod_16s16sc64sc_kernel,
           dot_kernel<ruk_complex<int64_t>(int16_t, ruk_complex<int16_t>)>, dot_16sc);
KIT_KERNEL(ruk_dot_prod_16sc64sc_kernel,
           dot_kernel<ruk_complex<int64_t>(ruk_complex<int16_t>, ruk_complex<int16_t>)>, dot_16sc);

// The same in double precision, times `scale`, rounded to the nearest integer with ties to even,
// whatever the thread's mode, and saturated.
KIT_KERNEL(ruk_dot_prod_16s32s32s_sfs_kernel, scaled_dot_kernel<int32_t(int16_t, int32_t)>,
           scaled_dot);
KIT_KERNEL(ruk_dot_prod_32s_sfs_kernel, scaled_dot_kernel<int32_t(int32_t, int32_t)>, scaled_dot);
KIT_KERNEL(ruk_dot_prod_32s32sc_sfs_kernel,
           scaled_dot_kernel<ruk_complex<int32_t>(int32_t, ruk_complex<int32_t>)>, scaled_dot);
KIT_KERNEL(ruk_dot_prod_32sc_sfs_kernel,
           scaled_dot_kernel<ruk_complex<int32_t>(ruk_complex<int32_t>, ruk_complex<int32_t>)>,
           scaled_dot);

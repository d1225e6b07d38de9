// Kernels of fixed-point arithmetic on vectors of integers. Each stores its exact result times
// 2^-scale, rounded to the nearest integer, ties to the even one, and saturated. Every scale is
// accepted. Addresses may be odd, and `dst` may be the address of a source.
#pragma once

#include <cstdint>

#include "kit/core/kernel.h"
#include "kit/core/types.h"

// dividend / divisor. A divisor of 0 gives the warning rukStsDivByZero and saturates the quotient,
// by the sign of the dividend; but 0 / 0 is 0, and so is any complex number / 0. Complex quotients
// are products with a rounded reciprocal, which miss some ties.
template <class T, class Dividend = T>
using divide_kernel = ruk_status(const T* divisor, const Dividend* dividend, T* dst, int len,
                                 int scale);
using divide_32s16s_kernel = divide_kernel<int16_t, int32_t>;

KIT_KERNEL(ruk_div_8u_sfs_kernel, divide_kernel<uint8_t>, divide);
KIT_KERNEL(ruk_div_16s_sfs_kernel, divide_kernel<int16_t>, divide);
KIT_KERNEL(ruk_div_32s_sfs_kernel, divide_kernel<int32_t>, divide);
KIT_KERNEL(ruk_div_32s16s_sfs_kernel, divide_32s16s_kernel, divide);
KIT_KERNEL(ruk_div_16sc_sfs_kernel, divide_kernel<ruk_complex<int16_t>>, divide);

// src / value, which must not be 0. All are products with a rounded reciprocal.
template <class T>
using divide_by_kernel = void(const T* src, T value, T* dst, int len, int scale);

KIT_KERNEL(ruk_div_c_8u_sfs_kernel, divide_by_kernel<uint8_t>, divide_by);
KIT_KERNEL(ruk_div_c_16s_sfs_kernel, divide_by_kernel<int16_t>, divide_by);
KIT_KERNEL(ruk_div_c_16sc_sfs_kernel, divide_by_kernel<ruk_complex<int16_t>>, divide_by);

// value / src, without a scale. A divisor of 0 always gives 65535, and the warning rukStsDivByZero.
using divide_value_kernel = ruk_status(const uint16_t* src, uint16_t value, uint16_t* dst, int len);

KIT_KERNEL(ruk_div_c_rev_16u_kernel, divide_value_kernel, divide_value);

// Square roots. A negative number gives 0, and the warning rukStsSqrtNegArg.
template <class T>
using scaled_root_kernel = ruk_status(const T* src, int16_t* dst, int len, int scale);

KIT_KERNEL(ruk_sqrt_16s16s_sfs_kernel, scaled_root_kernel<int16_t>, roots);
KIT_KERNEL(ruk_sqrt_32s16s_sfs_kernel, scaled_root_kernel<int32_t>, roots);
KIT_KERNEL(ruk_sqrt_64s16s_sfs_kernel, scaled_root_kernel<int64_t>, roots);

template <class T>
using scaled_kernel = void(const T* src, T* dst, int len, int scale);

KIT_KERNEL(ruk_sqr_8u_sfs_kernel, scaled_kernel<uint8_t>, squares);
KIT_KERNEL(ruk_sqr_16sc_sfs_kernel, scaled_kernel<ruk_complex<int16_t>>, squares);

// The root whose real part is not negative. The imaginary part has the sign of that of `src`, and
// counts 0 as positive. The two scaled kernels do the same.
KIT_KERNEL(ruk_sqrt_16sc_sfs_kernel, scaled_kernel<ruk_complex<int16_t>>, complex_roots);
KIT_KERNEL(ruk_sqrt_16sc_sfs_ratio_kernel, scaled_kernel<ruk_complex<int16_t>>, complex_roots);

using unscaled_root_kernel = void(const ruk_complex<int16_t>* src, ruk_complex<int16_t>* dst,
                                  int len);

KIT_KERNEL(ruk_sqrt_16sc_kernel, unscaled_root_kernel, unscaled_complex_roots);

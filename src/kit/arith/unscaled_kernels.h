// Arithmetic kernels that need no scale. Those of images take the height before the width.
// Addresses and steps may be odd, and the destination may be one of the sources.
#pragma once

#include <cstdint>

#include "kit/core/kernel.h"
#include "kit/core/types.h"

// srcDst += src, or its square. Here and in the next two, all is computed in floats and rounded
// after each operation, and the result is always rukStsNoErr.
template <class T>
using add_kernel = ruk_status(const T* src, int64_t srcStep, float* srcDst, int64_t srcDstStep,
                              int64_t height, int64_t width);

KIT_KERNEL(ruk_add_8u32f_c1_ip_kernel, add_kernel<uint8_t>, add);
KIT_KERNEL(ruk_add_8s32f_c1_ip_kernel, add_kernel<int8_t>, add);
KIT_KERNEL(ruk_add_16u32f_c1_ip_kernel, add_kernel<uint16_t>, add);
KIT_KERNEL(ruk_add_square_8u32f_c1_ip_kernel, add_kernel<uint8_t>, add_square);
KIT_KERNEL(ruk_add_square_8s32f_c1_ip_kernel, add_kernel<int8_t>, add_square);
KIT_KERNEL(ruk_add_square_16u32f_c1_ip_kernel, add_kernel<uint16_t>, add_square);
KIT_KERNEL(ruk_add_square_32f_c1_ip_kernel, add_kernel<float>, add_square);

// srcDst += src1 * src2
template <class T>
using add_product_kernel = ruk_status(const T* src1, int64_t src1Step, const T* src2,
                                      int64_t src2Step, float* srcDst, int64_t srcDstStep,
                                      int64_t height, int64_t width);

KIT_KERNEL(ruk_add_product_8u32f_c1_ip_kernel, add_product_kernel<uint8_t>, add_product);
KIT_KERNEL(ruk_add_product_8s32f_c1_ip_kernel, add_product_kernel<int8_t>, add_product);
KIT_KERNEL(ruk_add_product_16u32f_c1_ip_kernel, add_product_kernel<uint16_t>, add_product);

// srcDst += (src - srcDst) * alpha, a running average. An infinite one becomes NaN even at a weight
// of 0, and at a weight of 1 a source that is tiny beside the average is lost.
template <class T>
using add_weighted_kernel = ruk_status(const T* src, int64_t srcStep, float* srcDst,
                                       int64_t srcDstStep, int64_t height, int64_t width,
                                       const float* alpha);

KIT_KERNEL(ruk_add_weighted_8u32f_c1_ip_kernel, add_weighted_kernel<uint8_t>, add_weighted);
KIT_KERNEL(ruk_add_weighted_8s32f_c1_ip_kernel, add_weighted_kernel<int8_t>, add_weighted);
KIT_KERNEL(ruk_add_weighted_16u32f_c1_ip_kernel, add_weighted_kernel<uint16_t>, add_weighted);
KIT_KERNEL(ruk_add_weighted_32f_c1_ip_kernel, add_weighted_kernel<float>, add_weighted);

// |src1 - src2|. Its sign bit is never set, not even that of NaN. The forms _nt are the same.
template <class T>
using abs_diff_kernel = void(const T* src1, int64_t src1Step, const T* src2, int64_t src2Step,
                             T* dst, int64_t dstStep, int64_t height, int64_t width);

KIT_KERNEL(ruk_abs_diff_8u_c1_kernel, abs_diff_kernel<uint8_t>, abs_diff);
KIT_KERNEL(ruk_abs_diff_32f_c1_kernel, abs_diff_kernel<float>, abs_diff);
KIT_KERNEL(ruk_abs_diff_32f_c1_kernel_nt, abs_diff_kernel<float>, abs_diff);

// |src - value|. Of an integer `value` only the low byte counts.
template <class T, class Constant = const T*>
using abs_diff_c_kernel = void(const T* src, int64_t srcStep, T* dst, int64_t dstStep,
                               int64_t height, int64_t width, Constant value);
using abs_diff_c_8u_kernel = abs_diff_c_kernel<uint8_t, int64_t>;

KIT_KERNEL(ruk_abs_diff_c_8u_c1_kernel, abs_diff_c_8u_kernel, abs_diff_c);
KIT_KERNEL(ruk_abs_diff_c_32f_c1_kernel, abs_diff_c_kernel<float>, abs_diff_c);
KIT_KERNEL(ruk_abs_diff_c_32f_c1_kernel_nt, abs_diff_c_kernel<float>, abs_diff_c);

// The lesser or the greater of each two elements.
using every_kernel = void(const uint16_t* src, uint16_t* srcDst, uint32_t len);

KIT_KERNEL(ruk_min_every_16u_kernel, every_kernel, every<min<uint16_t>>);
KIT_KERNEL(ruk_max_every_16u_kernel, every_kernel, every<max<uint16_t>>);

template <class T>
using vector_kernel = void(const T* src, T* dst, int len);

// The absolute value. The lowest integer gives the highest; NaN loses its sign too.
KIT_KERNEL(ruk_abs_16s_kernel, vector_kernel<int16_t>, apply<magnitude<int16_t>>);
KIT_KERNEL(ruk_abs_32s_kernel, vector_kernel<int32_t>, apply<magnitude<int32_t>>);
KIT_KERNEL(ruk_abs_32f_kernel, vector_kernel<float>, apply<magnitude<float>>);
KIT_KERNEL(ruk_abs_64f_kernel, vector_kernel<double>, apply<magnitude<double>>);

// The square. Those of complex numbers differ in the real part, (a - b)(a + b) in the forms _pf and
// a^2 - b^2 in the others, which lose its last bits where a is close to b.
KIT_KERNEL(ruk_sqr_64f_kernel, vector_kernel<double>, apply<square>);
KIT_KERNEL(ruk_sqr_64f_kernel_pf, vector_kernel<double>, apply<square>);
KIT_KERNEL(ruk_sqr_32fc_kernel, vector_kernel<ruk_complex<float>>, apply<complex_square>);
KIT_KERNEL(ruk_sqr_64fc_kernel, vector_kernel<ruk_complex<double>>, apply<complex_square>);
KIT_KERNEL(ruk_sqr_32fc_kernel_pf, vector_kernel<ruk_complex<float>>, apply<factored_square>);
KIT_KERNEL(ruk_sqr_64fc_kernel_pf, vector_kernel<ruk_complex<double>>, apply<factored_square>);

// Kernels that fill a vector with a ramp.
#pragma once

#include <cstdint>

#include "kit/core/kernel.h"

// Element i is *offset + i * *slope. Integers are rounded in the thread's mode and saturated. The
// values are added up, and so are their rounding errors, which depend on the address of `dst`.
template <class T>
using slope_kernel = void(T* dst, int len, const float* offset, const float* slope);
template <class T>
using precise_slope_kernel = void(T* dst, int len, const double* offset, const double* slope);

KIT_KERNEL(ruk_vector_slope_8u_kernel, slope_kernel<uint8_t>, integer_ramp);
KIT_KERNEL(ruk_vector_slope_8s_kernel, slope_kernel<int8_t>, integer_ramp);
KIT_KERNEL(ruk_vector_slope_16u_kernel, slope_kernel<uint16_t>, integer_ramp);
KIT_KERNEL(ruk_vector_slope_16s_kernel, slope_kernel<int16_t>, integer_ramp);
KIT_KERNEL(ruk_vector_slope_32f_kernel, slope_kernel<float>, real_ramp);
KIT_KERNEL(ruk_vector_slope_64f_kernel, precise_slope_kernel<double>, real_ramp);
KIT_KERNEL(ruk_vector_slope_32u_kernel, precise_slope_kernel<uint32_t>, integer_ramp);
KIT_KERNEL(ruk_vector_slope_32s_kernel, precise_slope_kernel<int32_t>, integer_ramp);

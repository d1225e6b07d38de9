// Look-up table kernels. Addresses and steps may be odd. Each channel has a table of its own, one
// after the other, with an entry for every value that a sample can have, from the lowest up. The
// alpha of an ac4 image has none, and is not touched.
#pragma once

#include <cstdint>

#include "kit/core/kernel.h"

// `dst` may be `src`.
template <class T>
using lut_kernel = void(const T* src, int srcStep, T* dst, int dstStep, uint32_t width,
                        uint32_t height, const T* table);

KIT_KERNEL(ruk_lut_8u_c1_kernel, lut_kernel<uint8_t>, look_up<c1>);
KIT_KERNEL(ruk_lut_8u_c3_kernel, lut_kernel<uint8_t>, look_up<c3>);
KIT_KERNEL(ruk_lut_8u_c4_kernel, lut_kernel<uint8_t>, look_up<c4>);
KIT_KERNEL(ruk_lut_8u_ac4_kernel, lut_kernel<uint8_t>, look_up<ac4>);
KIT_KERNEL(ruk_lut_16u_c1_kernel, lut_kernel<uint16_t>, look_up<c1>);
KIT_KERNEL(ruk_lut_16u_c3_kernel, lut_kernel<uint16_t>, look_up<c3>);
KIT_KERNEL(ruk_lut_16u_c4_kernel, lut_kernel<uint16_t>, look_up<c4>);
KIT_KERNEL(ruk_lut_16u_ac4_kernel, lut_kernel<uint16_t>, look_up<ac4>);
KIT_KERNEL(ruk_lut_16s_c1_kernel, lut_kernel<int16_t>, look_up<c1>);
KIT_KERNEL(ruk_lut_16s_c3_kernel, lut_kernel<int16_t>, look_up<c3>);
KIT_KERNEL(ruk_lut_16s_c4_kernel, lut_kernel<int16_t>, look_up<c4>);
KIT_KERNEL(ruk_lut_16s_ac4_kernel, lut_kernel<int16_t>, look_up<ac4>);

template <class T>
using lut_ip_kernel = void(T* srcDst, int srcDstStep, uint32_t width, uint32_t height,
                           const T* table);

KIT_KERNEL(ruk_lut_16u_c1_ip_kernel, lut_ip_kernel<uint16_t>, look_up_in_place<c1>);
KIT_KERNEL(ruk_lut_16u_c3_ip_kernel, lut_ip_kernel<uint16_t>, look_up_in_place<c3>);
KIT_KERNEL(ruk_lut_16u_c4_ip_kernel, lut_ip_kernel<uint16_t>, look_up_in_place<c4>);
KIT_KERNEL(ruk_lut_16s_c1_ip_kernel, lut_ip_kernel<int16_t>, look_up_in_place<c1>);
KIT_KERNEL(ruk_lut_16s_c3_ip_kernel, lut_ip_kernel<int16_t>, look_up_in_place<c3>);
KIT_KERNEL(ruk_lut_16s_c4_ip_kernel, lut_ip_kernel<int16_t>, look_up_in_place<c4>);

// A vector of bytes. `dst` may be `src`.
using table_lookup_kernel = void(const uint8_t* src, uint8_t* dst, int len, const uint8_t* table);

KIT_KERNEL(ruk_table_lookup_8u_kernel, table_lookup_kernel, look_up_vector);

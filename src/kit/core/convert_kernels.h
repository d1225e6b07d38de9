// Conversion kernels: `len` elements at `src`, each into one at `dst`. These two addresses may be
// odd, but the elements must not overlap. Names with ac4 mean pixels of four elements, whose alpha
// is not touched; `len` counts it.
#pragma once

#include <cstdint>

#include "kit/core/kernel.h"

// The same value, rounded in the thread's mode and saturated where it does not fit. What is not a
// number becomes the highest integer.
template <class S>
struct convert_vector {
  template <class D>
  using to = void(const S* src, D* dst, int len);
};

KIT_KERNEL(ruk_convert_8s32f_kernel, convert_vector<int8_t>::to<float>, convert<c1>);
KIT_KERNEL(ruk_convert_8u32f_kernel, convert_vector<uint8_t>::to<float>, convert<c1>);
KIT_KERNEL(ruk_convert_16s32f_kernel, convert_vector<int16_t>::to<float>, convert<c1>);
KIT_KERNEL(ruk_convert_16u32f_kernel, convert_vector<uint16_t>::to<float>, convert<c1>);
KIT_KERNEL(ruk_convert_32s32f_kernel, convert_vector<int32_t>::to<float>, convert<c1>);
KIT_KERNEL(ruk_convert_16s32s_kernel, convert_vector<int16_t>::to<int32_t>, convert<c1>);
KIT_KERNEL(ruk_convert_32s16s_kernel, convert_vector<int32_t>::to<int16_t>, convert<c1>);

// The same for the rows of images. `nonTemporal` says whether stores past the caches would pay; no
// kernel heeds it.
template <class S>
struct convert_row {
  template <class D>
  using to = void(const S* src, D* dst, uint32_t len);
};
template <class S>
struct widen_row {
  template <class D>
  using to = void(const S* src, D* dst, uint32_t len, uint32_t nonTemporal);
};

KIT_KERNEL(ruk_convert_32s8s_c1_kernel, convert_row<int32_t>::to<int8_t>, convert<c1>);
KIT_KERNEL(ruk_convert_32s8s_ac4_kernel, convert_row<int32_t>::to<int8_t>, convert<ac4>);
KIT_KERNEL(ruk_convert_8s32s_c1_kernel, widen_row<int8_t>::to<int32_t>, convert<c1>);
KIT_KERNEL(ruk_convert_8s32s_ac4_kernel, convert_row<int8_t>::to<int32_t>, convert<ac4>);
KIT_KERNEL(ruk_convert_32s8u_c1_kernel, convert_row<int32_t>::to<uint8_t>, convert<c1>);
KIT_KERNEL(ruk_convert_32s8u_ac4_kernel, convert_row<int32_t>::to<uint8_t>, convert<ac4>);
KIT_KERNEL(ruk_convert_8u32s_c1_kernel, widen_row<uint8_t>::to<int32_t>, convert<c1>);
KIT_KERNEL(ruk_convert_8u32s_ac4_kernel, convert_row<uint8_t>::to<int32_t>, convert<ac4>);
KIT_KERNEL(ruk_convert_32f16u_c1_kernel, convert_row<float>::to<uint16_t>, convert<c1>);
KIT_KERNEL(ruk_convert_32f16u_ac4_kernel, convert_row<float>::to<uint16_t>, convert<ac4>);
KIT_KERNEL(ruk_convert_16u32f_c1_kernel, widen_row<uint16_t>::to<float>, convert<c1>);
KIT_KERNEL(ruk_convert_16u32f_ac4_kernel, convert_row<uint16_t>::to<float>, convert<ac4>);
KIT_KERNEL(ruk_convert_32f8s_c1_kernel, convert_row<float>::to<int8_t>, convert<c1>);
KIT_KERNEL(ruk_convert_32f8s_ac4_kernel, convert_row<float>::to<int8_t>, convert<ac4>);
KIT_KERNEL(ruk_convert_8s32f_c1_kernel, widen_row<int8_t>::to<float>, convert<c1>);
KIT_KERNEL(ruk_convert_8s32f_ac4_kernel, convert_row<int8_t>::to<float>, convert<ac4>);
KIT_KERNEL(ruk_convert_32f16s_c1_kernel, convert_row<float>::to<int16_t>, convert<c1>);
KIT_KERNEL(ruk_convert_32f16s_ac4_kernel, convert_row<float>::to<int16_t>, convert<ac4>);
KIT_KERNEL(ruk_convert_16s32f_c1_kernel, widen_row<int16_t>::to<float>, convert<c1>);
KIT_KERNEL(ruk_convert_16s32f_ac4_kernel, convert_row<int16_t>::to<float>, convert<ac4>);
KIT_KERNEL(ruk_convert_32f8u_c1_kernel, convert_row<float>::to<uint8_t>, convert<c1>);
KIT_KERNEL(ruk_convert_32f8u_ac4_kernel, convert_row<float>::to<uint8_t>, convert<ac4>);
KIT_KERNEL(ruk_convert_8u32f_c1_kernel, widen_row<uint8_t>::to<float>, convert<c1>);
KIT_KERNEL(ruk_convert_8u32f_ac4_kernel, convert_row<uint8_t>::to<float>, convert<ac4>);
KIT_KERNEL(ruk_convert_8u16s_c1_kernel, widen_row<uint8_t>::to<int16_t>, convert<c1>);
KIT_KERNEL(ruk_convert_16s8u_c1_kernel, convert_row<int16_t>::to<uint8_t>, convert<c1>);

// The value times 2^-scale, for a `scale` of -127 to 127, saturated. A `roundMode` of 0 cuts
// fractions off, every other one rounds to the nearest integer, ties to even. What is not a number
// becomes 0.
template <class D>
using round_scaled_kernel = void(const float* src, D* dst, int len, int roundMode, int scale);

KIT_KERNEL(ruk_convert_32f8s_sfs_kernel, round_scaled_kernel<int8_t>, round_scaled);
KIT_KERNEL(ruk_convert_32f8u_sfs_kernel, round_scaled_kernel<uint8_t>, round_scaled);
KIT_KERNEL(ruk_convert_32f16u_sfs_kernel, round_scaled_kernel<uint16_t>, round_scaled);

// The same to the nearest integer, ties away from zero. What is not a number becomes the highest
// value of 8 bits, but 0 in 16 bits. Integers take a `scale` of 1 to 63.
template <class D>
using round_away_kernel = void(const float* src, D* dst, int len, int scale);
using divide_away_kernel = void(const int64_t* src, int32_t* dst, int len, int scale);

KIT_KERNEL(ruk_convert_32f8s_sfs_away_kernel, round_away_kernel<int8_t>, round_away);
KIT_KERNEL(ruk_convert_32f8u_sfs_away_kernel, round_away_kernel<uint8_t>, round_away);
KIT_KERNEL(ruk_convert_32f16u_sfs_away_kernel, round_away_kernel<uint16_t>, round_away);
KIT_KERNEL(ruk_convert_64s32s_sfs_away_kernel, divide_away_kernel, divide_away);

// Numbers of half precision (16f), passed as their bits. A `roundMode` of 0 cuts fractions off;
// every other one rounds to the nearest half, ties to even, but to 16s in the thread's mode. Floats
// below 2^-14 are rounded twice: to a multiple of 2^-37, then to one of 2^-24. What is not a number
// becomes 0 in 16s.
template <class S>
using to_half_kernel = void(const S* src, uint16_t* dst, int len, int roundMode);
using half_to_32f_kernel = void(const uint16_t* src, float* dst, int len);
using half_to_16s_kernel = void(const uint16_t* src, int16_t* dst, int len, int roundMode,
                                int scale);

KIT_KERNEL(ruk_convert_16s16f_kernel, to_half_kernel<int16_t>, to_half);
KIT_KERNEL(ruk_convert_16f16s_sfs_kernel, half_to_16s_kernel, half_to_16s);
KIT_KERNEL(ruk_convert_16f32f_kernel, half_to_32f_kernel, half_to_32f);
KIT_KERNEL(ruk_convert_32f16f_kernel, to_half_kernel<float>, to_half);

// The whole range of an integer type onto 0 to 255: to the nearest value, or fast to one that may
// be too high by 1.
template <class S>
using scale_kernel = void(const S* src, uint8_t* dst, uint32_t len);

KIT_KERNEL(ruk_scale_32s8u_c1_fast_kernel, scale_kernel<int32_t>, scale_fast<c1>);
KIT_KERNEL(ruk_scale_32s8u_c1_accurate_kernel, scale_kernel<int32_t>, scale<c1>);
KIT_KERNEL(ruk_scale_16u8u_ac4_fast_kernel, scale_kernel<uint16_t>, scale_fast<ac4>);
KIT_KERNEL(ruk_scale_16s8u_ac4_fast_kernel, scale_kernel<int16_t>, scale_fast<ac4>);
KIT_KERNEL(ruk_scale_32s8u_ac4_fast_kernel, scale_kernel<int32_t>, scale_fast<ac4>);
KIT_KERNEL(ruk_scale_16u8u_ac4_accurate_kernel, scale_kernel<uint16_t>, scale<ac4>);
KIT_KERNEL(ruk_scale_16s8u_ac4_accurate_kernel, scale_kernel<int16_t>, scale<ac4>);
KIT_KERNEL(ruk_scale_32s8u_ac4_accurate_kernel, scale_kernel<int32_t>, scale<ac4>);

// A float is limited to `lo` and `hi`, multiplied by `factor` and raised by `bias`, then rounded in
// the thread's mode and saturated. What is not a number counts as `hi`.
struct ruk_scale_32f8u_params {
  float lo, hi, bias, factor;
};
using scale_float_kernel = void(const float* src, uint8_t* dst, uint32_t len,
                                const ruk_scale_32f8u_params* params);

KIT_KERNEL(ruk_scale_32f8u_c1_kernel, scale_float_kernel, scale_float<c1>);
KIT_KERNEL(ruk_scale_32f8u_ac4_kernel, scale_float_kernel, scale_float<ac4>);

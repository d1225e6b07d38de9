// Conversions between element types, and ramps.
#pragma once

#include "kit/core/entry.h"
#include "kit/core/types.h"

// Element i is offset + i * slope. Rounding errors may add up along the vector.
KIT_FUNCTION(ruk_status, ruk_vector_slope_32s, int32_t* dst, int len, double offset, double slope);
KIT_FUNCTION(ruk_status, ruk_vector_slope_32f, float* dst, int len, float offset, float slope);

KIT_FUNCTION(ruk_status, ruk_convert_32s64f, const int32_t* src, double* dst, int len);

// A `scale` of -31 to 31 multiplies by 2^-scale; then the value is rounded and saturated. What is
// not a number becomes the lowest integer, 0 or the highest; which one also differs by level.
KIT_FUNCTION(ruk_status, ruk_convert_64f32s_sfs, const double* src, int32_t* dst, int len,
             ruk_round_mode roundMode, int scale);
KIT_FUNCTION(ruk_status, ruk_convert_32f32s_sfs, const float* src, int32_t* dst, int len,
             ruk_round_mode roundMode, int scale);
KIT_FUNCTION(ruk_status, ruk_convert_32f16s_sfs, const float* src, int16_t* dst, int len,
             ruk_round_mode roundMode, int scale);
KIT_FUNCTION(ruk_status, ruk_convert_32f16s_c1_sfs, const float* src, int srcStep, int16_t* dst,
             int dstStep, ruk_size roi, ruk_round_mode roundMode, int scale);
KIT_FUNCTION(ruk_status, ruk_convert_32s16s_c1_sfs, const int32_t* src, int srcStep, int16_t* dst,
             int dstStep, ruk_size roi, ruk_round_mode roundMode, int scale);
KIT_FUNCTION(ruk_status, ruk_convert_32s16u_c1_sfs, const int32_t* src, int srcStep, uint16_t* dst,
             int dstStep, ruk_size roi, ruk_round_mode roundMode, int scale);

KIT_FUNCTION(ruk_status, ruk_convert_16s32f_c1, const int16_t* src, int srcStep, float* dst,
             int dstStep, ruk_size roi);
KIT_FUNCTION(ruk_status, ruk_convert_16u32f_c1, const uint16_t* src, int srcStep, float* dst,
             int dstStep, ruk_size roi);

KIT_FUNCTION(ruk_status, ruk_convert_8u16u_c1, const uint8_t* src, int srcStep, uint16_t* dst,
             int dstStep, ruk_size roi);
KIT_FUNCTION(ruk_status, ruk_convert_8u16s_c1, const uint8_t* src, int srcStep, int16_t* dst,
             int dstStep, ruk_size roi);
KIT_FUNCTION(ruk_status, ruk_convert_8s16s_c1, const int8_t* src, int srcStep, int16_t* dst,
             int dstStep, ruk_size roi);
KIT_FUNCTION(ruk_status, ruk_convert_16s32s_c1, const int16_t* src, int srcStep, int32_t* dst,
             int dstStep, ruk_size roi);
KIT_FUNCTION(ruk_status, ruk_convert_16u32s_c1, const uint16_t* src, int srcStep, int32_t* dst,
             int dstStep, ruk_size roi);

KIT_FUNCTION(ruk_status, ruk_convert_16u8u_c1, const uint16_t* src, int srcStep, uint8_t* dst,
             int dstStep, ruk_size roi);
KIT_FUNCTION(ruk_status, ruk_convert_16s8u_c1, const int16_t* src, int srcStep, uint8_t* dst,
             int dstStep, ruk_size roi);
KIT_FUNCTION(ruk_status, ruk_convert_16u8u_c3, const uint16_t* src, int srcStep, uint8_t* dst,
             int dstStep, ruk_size roi);

// The whole range of the source onto 0 to 255.
KIT_FUNCTION(ruk_status, ruk_scale_16u8u_c1, const uint16_t* src, int srcStep, uint8_t* dst,
             int dstStep, ruk_size roi, ruk_hint hint);
KIT_FUNCTION(ruk_status, ruk_scale_16s8u_c1, const int16_t* src, int srcStep, uint8_t* dst,
             int dstStep, ruk_size roi, ruk_hint hint);

// 2^-n. Beyond the range of floats it is infinity or 0.
static constexpr float ruk_pow2_32f(int n) {
  uint32_t bits = 0;
  if (n <= -128) {
    bits = 0x7F800000;
  } else if (n < 127) {
    bits = uint32_t(127 - n) << 23;
  } else if (n < 150) {
    bits = 1u << (149 - n);  // too small for a normal float
  }
  return __builtin_bit_cast(float, bits);
}

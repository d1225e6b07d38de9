// Fixed-point arithmetic on images, for threads that round to the nearest number. Each function
// stores its exact result times 2^-scale, rounded to the nearest integer, ties to the even one, and
// saturated. Every scale is accepted, and the destination may be one of the sources.
#pragma once

#include "kit/core/entry.h"
#include "kit/core/types.h"

// Sums, differences, products and quotients use any step as it is passed.
KIT_FUNCTION(ruk_status, ruk_add_16s_c1_sfs, const int16_t* src1, int src1Step, const int16_t* src2,
             int src2Step, int16_t* dst, int dstStep, ruk_size roi, int scale);
KIT_FUNCTION(ruk_status, ruk_add_16u_c1_sfs, const uint16_t* src1, int src1Step,
             const uint16_t* src2, int src2Step, uint16_t* dst, int dstStep, ruk_size roi,
             int scale);
KIT_FUNCTION(ruk_status, ruk_add_c_16s_c1_sfs, const int16_t* src, int srcStep, int16_t value,
             int16_t* dst, int dstStep, ruk_size roi, int scale);
KIT_FUNCTION(ruk_status, ruk_add_c_16u_c1_sfs, const uint16_t* src, int srcStep, uint16_t value,
             uint16_t* dst, int dstStep, ruk_size roi, int scale);
KIT_FUNCTION(ruk_status, ruk_add_c_16u_c3_sfs, const uint16_t* src, int srcStep,
             const uint16_t value[3], uint16_t* dst, int dstStep, ruk_size roi, int scale);

// src2 - src1: the subtrahend comes first.
KIT_FUNCTION(ruk_status, ruk_sub_8u_c1_sfs, const uint8_t* src1, int src1Step, const uint8_t* src2,
             int src2Step, uint8_t* dst, int dstStep, ruk_size roi, int scale);
KIT_FUNCTION(ruk_status, ruk_sub_16s_c1_sfs, const int16_t* src1, int src1Step, const int16_t* src2,
             int src2Step, int16_t* dst, int dstStep, ruk_size roi, int scale);
KIT_FUNCTION(ruk_status, ruk_sub_16u_c1_sfs, const uint16_t* src1, int src1Step,
             const uint16_t* src2, int src2Step, uint16_t* dst, int dstStep, ruk_size roi,
             int scale);
// src - value.
KIT_FUNCTION(ruk_status, ruk_sub_c_16s_c1_sfs, const int16_t* src, int srcStep, int16_t value,
             int16_t* dst, int dstStep, ruk_size roi, int scale);

KIT_FUNCTION(ruk_status, ruk_mul_8u_c1_sfs, const uint8_t* src1, int src1Step, const uint8_t* src2,
             int src2Step, uint8_t* dst, int dstStep, ruk_size roi, int scale);
KIT_FUNCTION(ruk_status, ruk_mul_16s_c1_sfs, const int16_t* src1, int src1Step, const int16_t* src2,
             int src2Step, int16_t* dst, int dstStep, ruk_size roi, int scale);
KIT_FUNCTION(ruk_status, ruk_mul_16u_c1_sfs, const uint16_t* src1, int src1Step,
             const uint16_t* src2, int src2Step, uint16_t* dst, int dstStep, ruk_size roi,
             int scale);
KIT_FUNCTION(ruk_status, ruk_mul_c_8u_c1_sfs, const uint8_t* src, int srcStep, uint8_t value,
             uint8_t* dst, int dstStep, ruk_size roi, int scale);
KIT_FUNCTION(ruk_status, ruk_mul_c_16s_c1_sfs, const int16_t* src, int srcStep, int16_t value,
             int16_t* dst, int dstStep, ruk_size roi, int scale);
KIT_FUNCTION(ruk_status, ruk_mul_c_16u_c1_sfs, const uint16_t* src, int srcStep, uint16_t value,
             uint16_t* dst, int dstStep, ruk_size roi, int scale);
KIT_FUNCTION(ruk_status, ruk_mul_c_32s_sfs, const int32_t* src, int32_t value, int32_t* dst,
             int len, int scale);

// src2 / src1: the divisor comes first. A divisor of 0 gives 65535, or 0 for a dividend of 0, and
// the warning rukStsDivByZero. Level sse2 takes a fraction within 2^-16 above a half for a tie.
KIT_FUNCTION(ruk_status, ruk_div_16u_c1_sfs, const uint16_t* src1, int src1Step,
             const uint16_t* src2, int src2Step, uint16_t* dst, int dstStep, ruk_size roi,
             int scale);

// Squares and roots need positive steps, and round odd ones down.
KIT_FUNCTION(ruk_status, ruk_sqr_16s_c1_sfs, const int16_t* src, int srcStep, int16_t* dst,
             int dstStep, ruk_size roi, int scale);
KIT_FUNCTION(ruk_status, ruk_sqr_16u_c1_sfs, const uint16_t* src, int srcStep, uint16_t* dst,
             int dstStep, ruk_size roi, int scale);
KIT_FUNCTION(ruk_status, ruk_sqrt_16u_c1_sfs, const uint16_t* src, int srcStep, uint16_t* dst,
             int dstStep, ruk_size roi, int scale);

// e^src in double precision. It alone rounds a tie up. Steps must be positive.
KIT_FUNCTION(ruk_status, ruk_exp_16s_c1_sfs, const int16_t* src, int srcStep, int16_t* dst,
             int dstStep, ruk_size roi, int scale);

// Arithmetic on vectors and images of floats. The destination may be one of the sources.
#pragma once

#include "kit/core/entry.h"
#include "kit/core/types.h"

// On vectors a constant that changes nothing copies the source bit for bit, and a factor of 0
// stores +0 whatever the source holds.
KIT_FUNCTION(ruk_status, ruk_add_c_32f, const float* src, float value, float* dst, int len);
KIT_FUNCTION(ruk_status, ruk_sub_c_32f, const float* src, float value, float* dst, int len);
KIT_FUNCTION(ruk_status, ruk_mul_c_32f, const float* src, float value, float* dst, int len);
// Multiplies by the rounded reciprocal. A `value` of 0 is an error.
KIT_FUNCTION(ruk_status, ruk_div_c_32f, const float* src, float value, float* dst, int len);

KIT_FUNCTION(ruk_status, ruk_add_32f, const float* src1, const float* src2, float* dst, int len);
KIT_FUNCTION(ruk_status, ruk_mul_32f, const float* src1, const float* src2, float* dst, int len);
KIT_FUNCTION(ruk_status, ruk_abs_32f, const float* src, float* dst, int len);
KIT_FUNCTION(ruk_status, ruk_sqr_32f, const float* src, float* dst, int len);

// On images every constant is computed with. These three use any step as it is passed.
KIT_FUNCTION(ruk_status, ruk_add_c_32f_c1, const float* src, int srcStep, float value, float* dst,
             int dstStep, ruk_size roi);
KIT_FUNCTION(ruk_status, ruk_mul_c_32f_c1, const float* src, int srcStep, float value, float* dst,
             int dstStep, ruk_size roi);
KIT_FUNCTION(ruk_status, ruk_mul_32f_c1, const float* src1, int src1Step, const float* src2,
             int src2Step, float* dst, int dstStep, ruk_size roi);

// Multiplies by the rounded reciprocal. Steps must be positive; a `value` of 0 is an error.
KIT_FUNCTION(ruk_status, ruk_div_c_32f_c1, const float* src, int srcStep, float value, float* dst,
             int dstStep, ruk_size roi);
// Steps must be positive. The levels below avx round them down to a multiple of 4.
KIT_FUNCTION(ruk_status, ruk_sqr_32f_c1, const float* src, int srcStep, float* dst, int dstStep,
             ruk_size roi);
// srcDst += src1 * src2, rounded once at level avx2. Steps must be multiples of 4 and cover a row.
KIT_FUNCTION(ruk_status, ruk_add_product_32f_c1_ip, const float* src1, int src1Step,
             const float* src2, int src2Step, float* srcDst, int srcDstStep, ruk_size roi);

// The last bits of quotients, roots and logarithms depend on the level, those of the first two also
// on the processor, the address of `dst` and the elements beside. A warning leaves every element
// written.

// src2 / src1: the divisor comes first. A divisor of 0 gives the warning rukStsDivByZero and an
// infinity of the dividend's sign, or NaN. Above level sse2 any other quotient near or beyond the
// largest float can become NaN, and a divisor that is infinite, denormal or at least 2^126 can give
// NaN or 0. Steps must be positive.
KIT_FUNCTION(ruk_status, ruk_div_32f, const float* src1, const float* src2, float* dst, int len);
KIT_FUNCTION(ruk_status, ruk_div_32f_c1, const float* src1, int src1Step, const float* src2,
             int src2Step, float* dst, int dstStep, ruk_size roi);

// A negative argument gives NaN and the warning rukStsSqrtNegArg.
KIT_FUNCTION(ruk_status, ruk_sqrt_32f, const float* src, float* dst, int len);

// The natural logarithm. 0 gives minus infinity and the warning rukStsLnZeroArg, a negative
// argument NaN and rukStsLnNegArg. Level sse2 reports the first such argument, the others the last.
KIT_FUNCTION(ruk_status, ruk_ln_32f, const float* src, float* dst, int len);

// Not stable. NaNs go to the end. Unlike all other vectors, this one must be aligned as a float is.
ruk_status ruk_sort_ascend_32f_ip(float* srcDst, int len);

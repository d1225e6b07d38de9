// Sums, means, dot products and Euclidean norms of float vectors. Their last bits depend on the
// level and, for most, on the address of the vector.
#pragma once

#include "kit/core/entry.h"
#include "kit/core/types.h"

// ruk_hint_fast sums blocks in single precision. Every other hint sums in double precision.
KIT_FUNCTION(ruk_status, ruk_sum_32f, const float* src, int len, float* sum, ruk_hint hint);

// Level sse2 heeds no hint, and alone does not round the sum before it divides it.
KIT_FUNCTION(ruk_status, ruk_mean_32f, const float* src, int len, float* mean, ruk_hint hint);

KIT_FUNCTION(ruk_status, ruk_dot_prod_32f, const float* src1, const float* src2, int len,
             float* dotProd);

// Only level sse2 works in double precision; at the others a square can overflow.
KIT_FUNCTION(ruk_status, ruk_norm_l2_32f, const float* src, int len, float* norm);
KIT_FUNCTION(ruk_status, ruk_norm_diff_l2_32f, const float* src1, const float* src2, int len,
             float* norm);

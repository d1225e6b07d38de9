// Convolutions of one-channel images with a kernel of the caller's, along rows, columns or both.
//
// The kernel is applied flipped: dst(x, y) is the sum of kernel(j, i) * src(x + ax - j, y + ay - i)
// for the anchor (ax, ay), which may lie anywhere. No border is made: `src` names the pixel under
// the first one of `dst`, and all that the taps reach around the region must be there. The images
// must not overlap.
//
// Integer results are the sum over `divisor`, rounded half to even and saturated. Floats may take
// part, and the levels may then round differently.
#pragma once

#include "kit/core/entry.h"
#include "kit/core/types.h"

// The sums have 32 bits and wrap.
KIT_FUNCTION(ruk_status, ruk_filter_row_8u_c1, const uint8_t* src, int srcStep, uint8_t* dst,
             int dstStep, ruk_size dstRoi, const int32_t* kernel, int kernelSize, int xAnchor,
             int divisor);
KIT_FUNCTION(ruk_status, ruk_filter_column_8u_c1, const uint8_t* src, int srcStep, uint8_t* dst,
             int dstStep, ruk_size dstRoi, const int32_t* kernel, int kernelSize, int yAnchor,
             int divisor);
KIT_FUNCTION(ruk_status, ruk_filter_8u_c1, const uint8_t* src, int srcStep, uint8_t* dst,
             int dstStep, ruk_size dstRoi, const int32_t* kernel, ruk_size kernelSize,
             ruk_point anchor, int divisor);

// The taps are divided first, and the sums are formed in single precision.
KIT_FUNCTION(ruk_status, ruk_filter_row_16s_c1, const int16_t* src, int srcStep, int16_t* dst,
             int dstStep, ruk_size dstRoi, const int32_t* kernel, int kernelSize, int xAnchor,
             int divisor);
KIT_FUNCTION(ruk_status, ruk_filter_column_16s_c1, const int16_t* src, int srcStep, int16_t* dst,
             int dstStep, ruk_size dstRoi, const int32_t* kernel, int kernelSize, int yAnchor,
             int divisor);

// The sums are exact.
KIT_FUNCTION(ruk_status, ruk_filter_16s_c1, const int16_t* src, int srcStep, int16_t* dst,
             int dstStep, ruk_size dstRoi, const int32_t* kernel, ruk_size kernelSize,
             ruk_point anchor, int divisor);

// The sums are formed in single precision, in an order that depends on the level. Levels avx and
// avx2 round them in the caller's mode, the others half to even.
KIT_FUNCTION(ruk_status, ruk_filter32f_16s_c1, const int16_t* src, int srcStep, int16_t* dst,
             int dstStep, ruk_size dstRoi, const float* kernel, ruk_size kernelSize,
             ruk_point anchor);

// `buffer` has at least the bytes that the query names at the same level, at any address. It may be
// null where that is 0. The steps should be whole pixels, multiples of 8: others are not refused,
// but the levels then disagree on where the rows lie.
KIT_FUNCTION(ruk_status, ruk_filter_get_buffer_size_64f_c1, ruk_size kernelSize, int roiWidth,
             int* bufferSize);
KIT_FUNCTION(ruk_status, ruk_filter_64f_c1, const double* src, int srcStep, double* dst,
             int dstStep, ruk_size dstRoi, const double* kernel, ruk_size kernelSize,
             ruk_point anchor, uint8_t* buffer);

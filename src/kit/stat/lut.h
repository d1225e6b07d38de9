// Look-up tables, given as `nLevels` levels that cut the pixel values into intervals. Interval k
// reaches from levels[k] up to, not including, levels[k + 1]: to take in white, the last level must
// be 256, or 65536 for 16u. Pixels in no interval are copied, and results saturate. The levels
// should not decrease, which is not checked. `dst` may be `src`.
#pragma once

#include "kit/core/entry.h"
#include "kit/core/types.h"

// Interval k becomes values[k]. The 16u function may allocate a table for a few hundred pixels, as
// that is faster. For more than a few thousand it must, and may answer rukStsMemAllocErr.
KIT_FUNCTION(ruk_status, ruk_lut_8u_c1, const uint8_t* src, int srcStep, uint8_t* dst, int dstStep,
             ruk_size roi, const int32_t* values, const int32_t* levels, int nLevels);
KIT_FUNCTION(ruk_status, ruk_lut_16u_c1, const uint16_t* src, int srcStep, uint16_t* dst,
             int dstStep, ruk_size roi, const int32_t* values, const int32_t* levels, int nLevels);

// Interval k becomes the line from values[k] towards values[k + 1], rounded to the nearest integer.
// One that holds a single pixel value becomes values[k], as white does where the levels end in 255
// and 256.
KIT_FUNCTION(ruk_status, ruk_lut_linear_8u_c1, const uint8_t* src, int srcStep, uint8_t* dst,
             int dstStep, ruk_size roi, const int32_t* values, const int32_t* levels, int nLevels);

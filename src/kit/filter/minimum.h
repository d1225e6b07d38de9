// The minimum filter: every pixel becomes the smallest of those under a rectangular mask.
#pragma once

#include "kit/core/entry.h"
#include "kit/core/types.h"

// `anchor` is the cell of the mask that lies over the pixel. All that the mask covers beyond the
// region must be in memory. `dst` may be `src`, with the same step. Steps are cut to whole pixels,
// except for a mask of one cell, which copies.
KIT_FUNCTION(ruk_status, ruk_filter_min_8u_c1, const uint8_t* src, int srcStep, uint8_t* dst,
             int dstStep, ruk_size roi, ruk_size maskSize, ruk_point anchor);
KIT_FUNCTION(ruk_status, ruk_filter_min_16u_c1, const uint16_t* src, int srcStep, uint16_t* dst,
             int dstStep, ruk_size roi, ruk_size maskSize, ruk_point anchor);

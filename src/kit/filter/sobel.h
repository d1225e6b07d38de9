// The Sobel filters: the slope at each pixel, over its three by three neighbourhood.
#pragma once

#include "kit/core/entry.h"
#include "kit/core/types.h"

// The pixels below less those above, or the pixels on the left less those on the right, where the
// nearest ones count twice. The source reaches one pixel beyond the region on every side, and the
// destination is another image. Level sse2 cuts the steps to whole pixels.
KIT_FUNCTION(ruk_status, ruk_sobel_horiz_16s_c1, const int16_t* src, int srcStep, int16_t* dst,
             int dstStep, ruk_size roi);
KIT_FUNCTION(ruk_status, ruk_sobel_vert_16s_c1, const int16_t* src, int srcStep, int16_t* dst,
             int dstStep, ruk_size roi);

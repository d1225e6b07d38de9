// The box filter: every pixel becomes the mean of the pixels under a rectangular mask.
#pragma once

#include "kit/core/entry.h"
#include "kit/core/types.h"

// The areas of a work buffer, in the order in which they follow each other.
struct ruk_box_buffer_plan {
  int64_t edgeStripBytes;
  int64_t columnSumBytes;
  int64_t borderedCopyBytes;
  int64_t rowPointerBytes;
};

// Checks nothing. The areas are the same for every data type.
void ruk_filter_box_border_buffer_plan(ruk_size roi, ruk_size maskSize, ruk_data_type dataType,
                                       int numChannels, ruk_box_buffer_plan* plan);

// The bytes of all four areas; rukStsSizeErr where an int cannot hold them.
ruk_status ruk_filter_box_border_get_buffer_size(ruk_size roi, ruk_size maskSize,
                                                 ruk_data_type dataType, int numChannels,
                                                 int* bufferSize);

// An odd mask is centred on its pixel; an even one reaches one further right and down. `dst` may be
// `src`, with the same step. Only a constant border needs `borderValue`. `buffer` has the size
// given above.
//
// The mean is the sum times the reciprocal of the mask's area, in single precision. Halves round
// away from zero. From level sse41 on, 8u images may follow the caller's rounding mode instead,
// which as a rule takes halves to even. Results may also differ by level where sums can pass 2^24:
// for masks of more than 256 pixels (16u), 512 pixels or 256 rows (16s) and 65793 pixels (8u).
//
// Out of place, rukStsBorderErr may come after the pixels that need no border were written.
KIT_FUNCTION(ruk_status, ruk_filter_box_border_8u_c1, const uint8_t* src, int srcStep, uint8_t* dst,
             int dstStep, ruk_size roi, ruk_size maskSize, int borderType,
             const uint8_t* borderValue, uint8_t* buffer);
KIT_FUNCTION(ruk_status, ruk_filter_box_border_16u_c1, const uint16_t* src, int srcStep,
             uint16_t* dst, int dstStep, ruk_size roi, ruk_size maskSize, int borderType,
             const uint16_t* borderValue, uint8_t* buffer);
KIT_FUNCTION(ruk_status, ruk_filter_box_border_16s_c1, const int16_t* src, int srcStep,
             int16_t* dst, int dstStep, ruk_size roi, ruk_size maskSize, int borderType,
             const int16_t* borderValue, uint8_t* buffer);

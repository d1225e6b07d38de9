// Copies, fills and borders: what moves pixels without changing them.
#pragma once

#include "kit/core/entry.h"
#include "kit/core/types.h"

KIT_FUNCTION(ruk_status, ruk_copy_8u, const uint8_t* src, uint8_t* dst, int len);
KIT_FUNCTION(ruk_status, ruk_copy_32s, const int32_t* src, int32_t* dst, int len);
KIT_FUNCTION(ruk_status, ruk_copy_32f, const float* src, float* dst, int len);

KIT_FUNCTION(ruk_status, ruk_set_8u, uint8_t value, uint8_t* dst, int len);
KIT_FUNCTION(ruk_status, ruk_set_32s, int32_t value, int32_t* dst, int len);
KIT_FUNCTION(ruk_status, ruk_set_32f, float value, float* dst, int len);
KIT_FUNCTION(ruk_status, ruk_set_64f, double value, double* dst, int len);

// Any step is used as it is passed: a region one pixel wide picks every second byte, for example.
KIT_FUNCTION(ruk_status, ruk_copy_8u_c1, const uint8_t* src, int srcStep, uint8_t* dst, int dstStep,
             ruk_size roi);
KIT_FUNCTION(ruk_status, ruk_copy_16u_c1, const uint16_t* src, int srcStep, uint16_t* dst,
             int dstStep, ruk_size roi);
KIT_FUNCTION(ruk_status, ruk_copy_32s_c1, const int32_t* src, int srcStep, int32_t* dst,
             int dstStep, ruk_size roi);
KIT_FUNCTION(ruk_status, ruk_copy_32f_c1, const float* src, int srcStep, float* dst, int dstStep,
             ruk_size roi);

// Three planes with one step into one image of three channels.
KIT_FUNCTION(ruk_status, ruk_copy_8u_p3c3, const uint8_t* const src[3], int srcStep, uint8_t* dst,
             int dstStep, ruk_size roi);
KIT_FUNCTION(ruk_status, ruk_copy_16s_p3c3, const int16_t* const src[3], int srcStep, int16_t* dst,
             int dstStep, ruk_size roi);

KIT_FUNCTION(ruk_status, ruk_set_8u_c1, uint8_t value, uint8_t* dst, int dstStep, ruk_size roi);
KIT_FUNCTION(ruk_status, ruk_set_16u_c1, uint16_t value, uint16_t* dst, int dstStep, ruk_size roi);
KIT_FUNCTION(ruk_status, ruk_set_16s_c1, int16_t value, int16_t* dst, int dstStep, ruk_size roi);
KIT_FUNCTION(ruk_status, ruk_set_32f_c1, float value, float* dst, int dstStep, ruk_size roi);
KIT_FUNCTION(ruk_status, ruk_set_16u_c3, const uint16_t value[3], uint16_t* dst, int dstStep,
             ruk_size roi);

// The source goes to row `topBorderHeight` and column `leftBorderWidth` of the destination; every
// other pixel takes the nearest one of the source. With `src` equal to `dst` both name the source's
// first pixel inside the destination, and only the border is written.
KIT_FUNCTION(ruk_status, ruk_copy_replicate_border_8u_c1, const uint8_t* src, int srcStep,
             ruk_size srcRoi, uint8_t* dst, int dstStep, ruk_size dstRoi, int topBorderHeight,
             int leftBorderWidth);
KIT_FUNCTION(ruk_status, ruk_copy_replicate_border_16u_c1, const uint16_t* src, int srcStep,
             ruk_size srcRoi, uint16_t* dst, int dstStep, ruk_size dstRoi, int topBorderHeight,
             int leftBorderWidth);
KIT_FUNCTION(ruk_status, ruk_copy_replicate_border_16s_c1, const int16_t* src, int srcStep,
             ruk_size srcRoi, int16_t* dst, int dstStep, ruk_size dstRoi, int topBorderHeight,
             int leftBorderWidth);

// The same with `value` around the source, but `dst` is always the destination's first pixel.
KIT_FUNCTION(ruk_status, ruk_copy_const_border_8u_c1, const uint8_t* src, int srcStep,
             ruk_size srcRoi, uint8_t* dst, int dstStep, ruk_size dstRoi, int topBorderHeight,
             int leftBorderWidth, uint8_t value);
KIT_FUNCTION(ruk_status, ruk_copy_const_border_16u_c1, const uint16_t* src, int srcStep,
             ruk_size srcRoi, uint16_t* dst, int dstStep, ruk_size dstRoi, int topBorderHeight,
             int leftBorderWidth, uint16_t value);
KIT_FUNCTION(ruk_status, ruk_copy_const_border_16s_c1, const int16_t* src, int srcStep,
             ruk_size srcRoi, int16_t* dst, int dstStep, ruk_size dstRoi, int topBorderHeight,
             int leftBorderWidth, int16_t value);

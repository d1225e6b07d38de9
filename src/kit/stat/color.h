// Conversions between the layouts and the models of colour.
#pragma once

#include "kit/core/entry.h"
#include "kit/core/types.h"

// Between a luma plane with a plane of chroma pairs (NV12) and packed Y0 Cb Y1 Cr. A row of chroma
// is repeated for, or taken from the first of, two rows. The region is at least 2 x 2, and an odd
// last row or column is left out. Any step is used as it is passed.
KIT_FUNCTION(ruk_status, ruk_ycbcr420_to_ycbcr422_8u_p2c2, const uint8_t* srcY, int srcYStep,
             const uint8_t* srcCbCr, int srcCbCrStep, uint8_t* dst, int dstStep, ruk_size roi);
KIT_FUNCTION(ruk_status, ruk_ycbcr422_to_ycbcr420_8u_c2p2, const uint8_t* src, int srcStep,
             uint8_t* dstY, int dstYStep, uint8_t* dstCbCr, int dstCbCrStep, ruk_size roi);

// Row k of the matrix makes plane k: three weights and an offset. The result saturates, and ties go
// to the even value whatever the caller's rounding mode. `dst` may be `src`.
KIT_FUNCTION(ruk_status, ruk_color_matrix32f_16s_p3, const int16_t* const src[3], int srcStep,
             int16_t* const dst[3], int dstStep, ruk_size roi, const float matrix[3][4]);

// Planes Y, U and V to planes R, G and B, rounded down; level sse2 rounds R and B to the nearest.
// With 128 taken off U and V, R is Y + 1.14 V, G is Y - 0.394 U - 0.581 V and B is Y + 2.032 U.
//
// The Cb and Cr of JPEG files and of video have other factors. Resize them to the size of Y, and
// call ruk_convert_8u16s_c1, ruk_color_matrix32f_16s_p3 and ruk_convert_16s8u_c1 in turn.
//
// An odd last row or column is left out, with rukStsDoubleSize. Any step is used as it is passed.
KIT_FUNCTION(ruk_status, ruk_yuv420_to_rgb_8u_p3, const uint8_t* const src[3], const int srcStep[3],
             uint8_t* const dst[3], int dstStep, ruk_size roi);

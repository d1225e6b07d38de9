// Kernels that move pixels.
#pragma once

#include <cstdint>

#include "kit/core/kernel.h"

// Copies the source into the destination, `topBorderHeight` rows down and `leftBorderWidth` pixels
// in, and puts the pixel at `value` all around it. Addresses and steps may be odd.
using border_kernel = void(const uint8_t* src, int srcStep, int srcWidth, int srcHeight,
                           uint8_t* dst, int dstStep, int dstWidth, int dstHeight,
                           int topBorderHeight, int leftBorderWidth, const uint8_t* value);

KIT_KERNEL(ruk_copy_const_border_8u_c3_kernel, border_kernel, const_border<3>);
KIT_KERNEL(ruk_copy_const_border_8u_c4_kernel, border_kernel, const_border<4>);

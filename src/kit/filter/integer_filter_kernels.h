// Kernels that convolve 8u images of several channels: the products of a source row and a row of
// the mask are added to a row of sums, one for each element. When all rows of the mask have been,
// the sums become pixels.
#pragma once

#include <cstdint>

#include "kit/core/kernel.h"

// `src` is the pixel under the first tap, and `count` the number of pixels, each of which has a sum
// for every channel. `taps` holds the taps in pairs, each four times over. They are not flipped.
// With `accumulate`, the products are added to what `sums` holds.
using madd_row = void(const uint8_t* src, int32_t* sums, int count, const int16_t* taps,
                      int tapCount, int accumulate);

KIT_KERNEL(ruk_filter_madd_row_8u_c3, madd_row, multiply_add_row<3>);
KIT_KERNEL(ruk_filter_madd_row_8u_c4, madd_row, multiply_add_row<4>);

// Divides by 2^shift, halves to even, or multiplies by `reciprocal` if `shift` is 0, in the
// thread's rounding mode. Here `count` is the number of elements, not of pixels. The first kernel
// serves any number of channels, the second leaves alpha alone.
using store_row = void(const int32_t* sums, int count, uint8_t* dst, const float* reciprocal,
                       int shift);

KIT_KERNEL(ruk_filter_store_32s8u_row, store_row, store_sums<c1>);
KIT_KERNEL(ruk_filter_store_32s8u_row_ac4, store_row, store_sums<ac4>);

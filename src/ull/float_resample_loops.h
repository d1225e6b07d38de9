// Weighted sums of two rows, which begin a longer sum or add to it.
#pragma once

#include <cstdint>

#include "base/pixel_loop.h"

PIXEL_LOOP(void, weigh_float_rows, const float* a, const float* b, const float* weights, bool adds,
           float* sums, int count);

// A byte counts as its 256th part.
PIXEL_LOOP(void, weigh_byte_rows, const uint8_t* a, const uint8_t* b, const float* weights,
           bool adds, float* sums, int count);

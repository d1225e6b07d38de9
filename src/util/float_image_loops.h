// The pixel loops of float_image.h: `count` bytes, or pairs of them, to floats and back.
#pragma once

#include "base/pixel_loop.h"

PIXEL_LOOP(void, row_to_floats, const uint8_t* bytes, float* floats, int count);
PIXEL_LOOP(void, row_from_floats, uint8_t* bytes, const float* floats, int count);
PIXEL_LOOP(void, pairs_to_floats, const uint8_t* pairs, float* u, float* v, int count);
PIXEL_LOOP(void, pairs_from_floats, uint8_t* pairs, const float* u, const float* v, int count);

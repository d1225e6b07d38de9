// The pixel loops of plane_ops.h.
#pragma once

#include "base/pixel_loop.h"

// Between `count` pairs of bytes and their first and second bytes.
PIXEL_LOOP(void, split_row, const uint8_t* pairs, uint8_t* first, uint8_t* second, int count);
PIXEL_LOOP(void, merge_row, const uint8_t* first, const uint8_t* second, uint8_t* pairs, int count);

// Pixel loops that serve many stages.
#pragma once

#include "base/pixel_loop.h"

// Between `count` pairs of bytes and their first and second bytes.
PIXEL_LOOP(void, split_row, const uint8_t* pairs, uint8_t* first, uint8_t* second, int count);
PIXEL_LOOP(void, merge_row, const uint8_t* first, const uint8_t* second, uint8_t* pairs, int count);

// Each byte becomes its entry of the table. `to` may be `from`.
PIXEL_LOOP(void, look_up_row, const uint8_t table[256], const uint8_t* from, uint8_t* to,
           int count);

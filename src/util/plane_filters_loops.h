// The pixel loops of plane_filters.h.
#pragma once

#include "util/plane_filters.h"

// `windows` begins with the window of the first pixel of `dst`.
PIXEL_LOOP(void, filter_rows_8u, plane<const uint8_t> windows, plane<uint8_t> dst,
           filter_kernel kernel);
PIXEL_LOOP(void, filter_rows_16u, plane<const uint16_t> windows, plane<uint16_t> dst,
           filter_kernel kernel);

PIXEL_LOOP(void, blend_row, const uint8_t* a, const uint8_t* b, const uint8_t* weight, uint8_t* dst,
           int count, int shift);

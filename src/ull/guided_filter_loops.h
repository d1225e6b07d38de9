// The pixel loops of guided_filter.h. Each runs over the size of the planes that it writes. Pixels
// are whole levels in planes of bytes, and eighths in planes of words.
#pragma once

#include "util/plane.h"

// The means of cells of `side` x `side` pixels, in 256ths of a level, and those of their squares.
PIXEL_LOOP(void, guided_filter_moments_8u, plane<const uint8_t> guide, int side,
           plane<uint16_t> squares, plane<uint16_t> means);
PIXEL_LOOP(void, guided_filter_moments_16u, plane<const uint16_t> guide, int side,
           plane<uint16_t> squares, plane<uint16_t> means);

// Turns means of squares into a, of 32768, and means into b, in 128ths.
PIXEL_LOOP(void, guided_filter_coefficients, plane<uint16_t> squares_to_a,
           plane<uint16_t> means_to_b, int epsilon);

// out = a * in + b
PIXEL_LOOP(void, guided_filter_apply_8u, plane<const uint8_t> in, plane<const uint16_t> a,
           plane<const uint16_t> b, plane<uint8_t> out);
PIXEL_LOOP(void, guided_filter_apply_8u16u, plane<const uint8_t> in, plane<const uint16_t> a,
           plane<const uint16_t> b, plane<uint16_t> out);
PIXEL_LOOP(void, guided_filter_apply_16u, plane<const uint16_t> in, plane<const uint16_t> a,
           plane<const uint16_t> b, plane<uint16_t> out);

// The share of a difference that is added back, of 256, by the size of that difference.
struct detail_ramp {
  int start;
  int slope;  // in sixteenths
  int cap;
};

PIXEL_LOOP(void, guided_filter_detail_rows, plane<const uint8_t> src, plane<uint8_t> filtered,
           detail_ramp ramp);

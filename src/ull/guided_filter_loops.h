// The pixel loops of guided_filter.h. Each runs over the size of the planes that it writes.
#pragma once

#include "util/plane.h"

// The samples of `guide` and their squares. `guide` may lie in the rows of `squares`.
PIXEL_LOOP(void, guided_filter_moments, plane<const uint8_t> guide, plane<uint16_t> squares,
           plane<uint16_t> samples);

// Turns means of squares into a, of 32768, and means into b.
PIXEL_LOOP(void, guided_filter_coefficients, plane<uint16_t> squares_to_a,
           plane<uint16_t> means_to_b, int half_epsilon);

// out = a * in + b
PIXEL_LOOP(void, guided_filter_apply, plane<const uint8_t> in, plane<const uint16_t> a,
           plane<const uint16_t> b, plane<uint8_t> out);

// The share of a difference that is added back, of 256, by the size of that difference.
struct detail_ramp {
  int start;
  int slope;  // in sixteenths
  int cap;
};

PIXEL_LOOP(void, guided_filter_detail_rows, plane<const uint8_t> src, plane<uint8_t> filtered,
           detail_ramp ramp);

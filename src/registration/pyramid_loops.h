// The pixel loops that reduce a level of a pyramid.
#pragma once

#include "util/plane.h"

// Rows `first` up to `last` of qz_lx_pyr_down_2x_8u.
PIXEL_LOOP(void, reduce_121_rows, plane<const uint8_t> src, plane<uint8_t> dst, int first,
           int last);

// The kernel outer, inner, centre, inner, outer, in sixteenths.
struct binomial_taps {
  uint8_t outer, inner, centre;
};

// The two passes of a Gaussian reduction. Each rounds to the nearest value, ties to the even one,
// and repeats the edges of its source.

// All columns of `src`, filtered down them at row y.
PIXEL_LOOP(void, smooth_down, plane<const uint8_t> src, int y, binomial_taps taps, uint8_t* to);
// A row of `width` samples, filtered along it at `count` columns: `first`, and every second after.
PIXEL_LOOP(void, smooth_and_halve, const uint8_t* from, int width, int first, binomial_taps taps,
           uint8_t* to, int count);

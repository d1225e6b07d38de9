// The pixel loops of multi-frame noise reduction.
#pragma once

#include "ull/mfnr_weights.h"

constexpr int difference_radius = 4;

// For each of the columns `centres`, what the 9 x 9 pixels around it in row y differ by: the
// rounded mean of (a - b)^2, where a square counts as at most 32767, and the sum of a - b, without
// its sign. The planes' edges are repeated. The last two have room for a row and the radius on both
// sides.
PIXEL_LOOP(void, compare_blocks, plane<const uint8_t> a, plane<const uint8_t> b, int y,
           const int32_t* centres, uint16_t* mean_squares, uint16_t* sums, int count,
           int32_t* column_squares, int16_t* column_sums);

// One plane of each frame, and its weights.
struct weighted_planes {
  int count;
  plane<const uint8_t> pixels[mfnr_most_frames];
  plane<const uint16_t> weights[mfnr_most_frames];
};

// Writes the rows from `first` up to `last` of the weighted sum; `dst` may be one of the planes. A
// weight lies at the centre of its 4 x 4 or 8 x 8 pixels. Between the centres it is interpolated
// and beyond them repeated. Each weight is rounded, and then the sum of the products.
PIXEL_LOOP(void, mfnr_blend_rows_x4, const weighted_planes& planes, plane<uint8_t> dst, int first,
           int last);
PIXEL_LOOP(void, mfnr_blend_rows_x8, const weighted_planes& planes, plane<uint8_t> dst, int first,
           int last);

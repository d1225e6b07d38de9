// The pixel loops of multi-frame noise reduction.
#pragma once

#include "ull/mfnr_weights.h"

constexpr int difference_radius = 4;

// For each of the luma's columns `centres`, what the 9 x 9 samples around it in row y differ by:
// the rounded mean of the squares in luma, where one counts as at most 32767, the sum in luma
// without its sign, and those of the two chroma planes together. The planes' edges are repeated.
// The last two have room for a row and the radius on both sides.
PIXEL_LOOP(void, compare_blocks, const yuv_planes<const uint8_t>& frame,
           const yuv_planes<const uint8_t>& base, int y, const int32_t* centres, int count,
           uint16_t* mean_squares, uint16_t* luma_sums, uint16_t* chroma_sums, int32_t* squares,
           int16_t* differences);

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

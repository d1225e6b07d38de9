// The filters of the reference target's ghost maps. `src` and `dst` lie apart; nothing can fail.
#pragma once

#include "util/plane.h"

// Means of the square around each pixel, with zeros beyond the edges, times a gain in sixteenths,
// saturated. The two planes have one size. Other means: util/plane_filters.h.
struct ghost_filters {
  using with_gain = void(plane<const uint8_t> src, plane<uint8_t> dst, int gain);

  with_gain* erode;                                              // 3 x 3, of the complement
  with_gain* dilate5;                                            // 5 x 5
  with_gain* dilate;                                             // 9 x 9
  void (*smooth)(plane<const uint8_t> src, plane<uint8_t> dst);  // 9 x 9
};

// Form 0 divides as the firmware does; any other, which only tests choose, rounds the mean as the
// kit's box filter does.
ghost_filters ghost_filters_of(int32_t form);

// Of a mask of 0 and 255: sets all within 5 columns and rows of a pixel that is set.
void dilate_mask(plane<const uint8_t> src, plane<uint8_t> dst);

// The rounded means of blocks of 2 x 2. Of an odd number of columns or rows the first is left out.
void downscale_8u_p1(plane<const uint8_t> src, plane<uint8_t> dst);

// Each sample goes to the top left of its block, and means go between them. `dst` has twice the
// sides of `src`, or one more; the last column and row are repeated.
void upscale_8u_p1(plane<const uint8_t> src, plane<uint8_t> dst);

// The layout of an image pyramid: the sizes of its levels, and a place to note their images.
//
// Each level is `rate` times smaller than the one before; the rate lies above 1 and at most at 10.
// Sizes are worked out in single precision, so sides must be below 16777184.
#pragma once

#include "kit/core/types.h"

// Each array has an entry for every level from 0, the full size, to `topLevel`.
struct ruk_pyramid {
  void** levelImages;  // null at first; the caller's to fill and to free
  ruk_size* levelRois;
  double* levelRates;   // the scale of the level against level 0
  int32_t* levelSteps;  // 0 at first; the caller's to fill
  void* reserved;
  int32_t topLevel;
};

// A record whose levels go from `roi` down to one pixel, or to level `maxLevel` if that comes
// first.
ruk_status ruk_pyramid_init(ruk_pyramid** pyramid, int maxLevel, ruk_size roi, float rate);

// Frees the record, or any other block of the kit's allocator, but no image.
ruk_status ruk_pyramid_free(ruk_pyramid* pyramid);

// The size of the next smaller level. Every side but one of 1 shrinks.
ruk_status ruk_pyramid_get_down_roi(ruk_size srcRoi, ruk_size* dstRoi, float rate);

// The smallest and the largest size whose next smaller level has the size `roi`.
ruk_status ruk_pyramid_get_up_roi(ruk_size roi, ruk_size* minSrc, ruk_size* maxSrc, float rate);

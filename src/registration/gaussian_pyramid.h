// Gaussian pyramids of 8-bit planes, as blends use them. The two builders round in different
// orders and do not give the same bytes.
#pragma once

#include "registration/pyramid_layout.h"
#include "registration/pyramid_loops.h"
#include "util/owned_plane.h"

// A pyramid that owns all its levels but level 0.
struct gaussian_pyramid : pyramid_levels<const uint8_t> {
  owned_plane<uint8_t> buffer;
};

// Makes `source` level 0 and adds `levels` more, in the layout `reaching`: where a level ended
// before an edge, a blend would light that edge differently. On failure the pyramid is left empty.
ruk_status qz_lx_build_gaussian_pyramid_sse(plane<const uint8_t> source, int levels,
                                            gaussian_pyramid& pyramid);

// Its reduction: the taps 1 4 6 4 1 down the columns, then along the rows.
void pyr_down_gauss_8u_sse(plane<const uint8_t> source, plane<uint8_t> destination);

// What a kernel size stands for: 2 and 3 for the taps 1 2 1, 4 and 5 for 1 4 6 4 1. Any other size
// has no levels beyond level 0.
struct pyramid_kernel {
  explicit pyramid_kernel(int size);

  // As levels_from, but those that the kernel does not have are null.
  template <class T>
  pyramid_levels<T> levels(plane<T> base, int depth) const {
    pyramid_levels<T> placed = levels_from(base, known ? depth : 1, layout);
    placed.depth = depth;
    return placed;
  }

  bool known;
  pyramid_layout layout;
  binomial_taps taps;
};

// Writes `depth` levels into a pyramid frame of the kernel's layout, level 0 a copy of the first
// plane of `source`. The depth is at most floor(log2(shorter side)) + extraDepth.
ruk_status qz_lx_build_gaussian_pyramid(const qz_frame& source, int depth, int kernelSize,
                                        int extraDepth, const qz_frame& pyramid);

// Its levels from 1 on, filtered along the rows and then down the columns. `source` takes the place
// of level 0, which is not touched.
ruk_status buildPyrI(plane<const uint8_t> source, const pyramid_levels<uint8_t>& levels,
                     const pyramid_kernel& kernel);

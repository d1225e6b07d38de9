// Planes filtered by a kernel of integers, and two planes blended by a third. Every division is by
// a power of two, and is rounded to the nearest integer, ties to the even one. Results saturate.
// Only tests filter; the deghosting blends.
//
// No mean of the square around each pixel is among them. The stages have their own, and pictures
// depend on what each does with the sum:
//
//   kit/filter/box.h            times 1 / area in floats, rounded        ULL at low resolutions
//   ull/single_frame_filter.h   the same, of 3 x 3 alone                 ULL's base frame
//   ull/float_plane.h           the same by rows and columns, unrounded  WFB
//   ull/sce_ref_filters.h       times a factor, shifted                  the model of a unit's SCE
//   hdr/deghost_ref_filters.h   shifted, times a factor, shifted         HDR's reference target
//   hdr/deghost_loops.h         divided, rounded                         HDR on the processor
#pragma once

#include <cstdint>

#include "base/status.h"
#include "util/plane.h"

// A weighted sum of the window around each pixel, over 2^shift. The taps are not mirrored.
struct filter_kernel {
  const int32_t* taps;  // row by row
  ruk_size size;
  ruk_point anchor;  // the tap that lies on the pixel
  int shift;
};

// Filters `src` into `dst`, which may be the same plane. Around `src` lie its nearest samples
// (ruk_border_repl) or `border_value` (ruk_border_const). The sums have 64 bits, as on the image
// processing unit; with `use_kit` they are those of the kit's filter.
qz_lx_algo_status qz_lx_filter_plane_bordered(plane<const uint8_t> src, plane<uint8_t> dst,
                                              const filter_kernel& kernel, ruk_border_type border,
                                              uint8_t border_value, bool use_kit);

// The same with sums of 64 bits for a region of a larger plane: all that the taps reach around
// `src` must be there. The planes do not overlap.
void qz_lx_filter_plane_16u(plane<const uint16_t> src, plane<uint16_t> dst,
                            const filter_kernel& kernel);

// dst = b + a * weight / 2^shift - b * weight / 2^shift, over the size of `dst`, which may be one
// of the other planes. So a weight of 0 gives `b`, and one of 2^shift gives `a`.
void qz_lx_blend_8u(plane<const uint8_t> a, plane<const uint8_t> b, plane<const uint8_t> weight,
                    plane<uint8_t> dst, int shift);

// The filters of the model of the unit's SCE, which only tests run. Each of its stages decimates a
// region, works on the small plane, and enlarges what it found.
//
// A step that is given a `room` writes to the top left of it, and returns that part.
#pragma once

#include "ull/guided_filter_params.h"
#include "ull/sce_ref.h"
#include "util/owned_plane.h"
#include "util/scalar_math.h"
#include "util/tiles.h"

// Luma, chroma, details and gains alike.
using sce_ref_plane = plane<int16_t>;

// Rooms for a region with its margin.
using filter_rooms = plane_stack<int16_t, 3>;

// A worker's memory for tiles of up to `size` with their border.
template <int Count>
struct sce_ref_scratch {
  explicit sce_ref_scratch(ruk_size size) : planes(size), filter(size) {}
  explicit operator bool() const { return planes && filter; }

  plane_stack<int16_t, Count> planes;
  filter_rooms filter;
};

// A value times a factor of so many fraction bits.
constexpr int times(int value, int factor, int bits) {
  return qz_lx_round_shift(value * factor, bits);
}

// A region at 1 / 2^shift of its resolution, with `margin` samples of that resolution around it.
// Nothing is averaged.
sce_ref_plane decimate(sce_ref_plane region, int shift, int margin, sce_ref_plane room);

// The way back, bilinear in sixteenths. `low` is `region` decimated by `shift`, with any margin
// that is left of it: at least one sample, unless `shift` is 0.
void enlarge(sce_ref_plane low, int shift, sce_ref_plane region);

// The mean of each window that lies within `src`, so the result is smaller by `radius` on every
// side. The radius is 1, 2 or 4; a multiplier and a shift stand in for the division. Other means:
// util/plane_filters.h.
sce_ref_plane box_filter_isp_16s(sce_ref_plane src, int radius, sce_ref_plane room);

struct sce_ref_statistics {
  sce_ref_plane mean;       // in room 1
  sce_ref_plane deviation;  // the mean of the distances from that, in room 2
};

// Those of a decimated region. Its two box filters use up 2 * radius of the margin.
sce_ref_statistics decimated_statistics(sce_ref_plane region, int shift, int margin, int radius,
                                        const filter_rooms& rooms);

constexpr qz_lx_guided_filter_params edge_aware_params(int scale_shift, int radius,
                                                       const sce_linear_words& words = {}) {
  return {.scale_shift = scale_shift,
          .radius = radius,
          .linear_g0 = words.g0,
          .linear_g1 = words.g1,
          .linear_thr0 = words.thr0,
          .linear_thr1 = words.thr1};
}

// The pixels that the filter below reads around a region.
constexpr int edge_aware_margin(int scale_shift, int radius) {
  return (2 * radius + (scale_shift != 0)) << scale_shift;
}

// Smooths `in`, around which lies that margin, into another plane: flat areas become their mean,
// and edges pass. Samples are 0 to 255.
void edge_aware_filter_roi(const qz_lx_guided_filter_params& params, sce_ref_plane in,
                           sce_ref_plane out, const filter_rooms& rooms);

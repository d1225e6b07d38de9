// The pixel loops of deghost.h. A map has one byte for each block of 2 x 2 pixels.
#pragma once

#include "hdr/deghost_params.h"
#include "util/plane.h"

// How surely a block of the other frame shows something else than the reference does, from 0 to
// 255.
template <class T>
struct ghost_maps {
  plane<T> luma, chroma;
  // Without data where they are not used.
  plane<T> reliability;  // 0 where the frames cannot tell, as if both are too bright; or `in_doubt`
  plane<T> has_colour;   // 0 where two channels of the reference are nearly full
};

// Beside a saturated channel another is darker than it could be. That has moved, or strong light
// has paled the reference.
constexpr uint8_t in_doubt = 1;

struct frame_pair {
  yuv_planes<const uint8_t> reference, other;
};

// What noise and lost colours of the reference explain, in levels of the other frame.
struct noise_levels {
  uint8_t luma[256];    // by its green: how much of a difference
  uint8_t colour[256];  // by the least of R, G and B: likewise
  uint8_t edge[256];    // by its green: how much of a step from one place to the next
};

class uneven_light;

// Compares a band of the frames, whose chroma starts at row `first`: the other frame with the
// reference as it would look at that frame's exposure and in its light.
PIXEL_LOOP(void, deghost_roi_match_row, const qz_lx_deghost_params& params,
           const noise_levels& noise, const uneven_light& light, int first,
           const frame_pair& frames, const ghost_maps<uint8_t>& raw);

// The filters of maps: the mean of a square, times a gain in sixteenths, saturated. An erosion does
// that to the complement. The squares have sides of 3, 5 and 9, in this order; `src` is larger than
// `dst` by their radius on every side. Other means: util/plane_filters.h.
PIXEL_LOOP(void, qz_lx_ghost_map_erode, plane<const uint8_t> src, plane<uint8_t> dst, int gain);
PIXEL_LOOP(void, qz_lx_ghost_map_dilate5, plane<const uint8_t> src, plane<uint8_t> dst, int gain);
PIXEL_LOOP(void, qz_lx_ghost_map_dilate, plane<const uint8_t> src, plane<uint8_t> dst, int gain);

class usual_colours;

// Writes such a band with that look of the reference mixed in. The maps have a column and a row
// more than the chroma. `usual` may be null.
PIXEL_LOOP(void, deghost_roi_blend_row, const qz_lx_deghost_params& params,
           const usual_colours* usual, const uneven_light& light, int first,
           const frame_pair& frames, const ghost_maps<const uint8_t>& smoothed,
           const yuv_planes<uint8_t>& dst);

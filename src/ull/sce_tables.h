// The tables of the image processing unit's SCE, for its firmware and for its model alike. Each has
// a point for every luma from 0 to 256.
#pragma once

#include "util/scalar_math.h"

// The largest gain and the largest reciprocal of the unit: they have 13 bits.
constexpr int sce_ref_largest_factor = 8191;

struct sce_ref_gce_luts {
  qz_lx_lut curve;
  qz_lx_lut gain;  // curve(i) / i, with 10 fraction bits
};

// The curve follows ln(p + i) from 0 up to `y_high`, and is the identity from there. A `p` below 1
// counts as 1.
sce_ref_gce_luts qz_lx_sce_ref_gce_luts(int32_t p, int32_t y_high);

// The fraction bits of the reciprocal of a luma.
constexpr int sce_ref_reciprocal_bits(int luma) { return luma < 128 ? 13 : 18; }

qz_lx_lut qz_lx_sce_ref_reciprocal_lut();

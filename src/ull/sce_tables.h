// The tables of the image processing unit's SCE, for its firmware and for its model alike. They are
// indexed by luma.
#pragma once

#include <array>
#include <cstdint>

// The largest gain and the largest reciprocal of the unit: they have 13 bits.
constexpr int sce_ref_largest_factor = 8191;

struct sce_ref_gce_luts {
  std::array<uint16_t, 256> curve;
  std::array<uint16_t, 256> gain;  // curve(i) / i, with 10 fraction bits
};

// The curve follows ln(p + i) from 0 up to `y_high`, and is the identity from there. A `p` below 1
// counts as 1.
sce_ref_gce_luts qz_lx_sce_ref_gce_luts(int32_t p, int32_t y_high);

// The fraction bits of the reciprocal of a luma.
constexpr int sce_ref_reciprocal_bits(int luma) { return luma < 128 ? 13 : 18; }

std::array<uint16_t, 256> qz_lx_sce_ref_reciprocal_lut();

// How the distortion correction of the image processing unit (GDC) reads a plane between its
// samples, in the fixed point of either version. Warping and scaling do it alike.
#pragma once

#include <array>

#include "lx.h"
#include "util/plane.h"

struct gdc_precision {
  int fraction_bits;  // of a position
  int weight_bits;    // of a bicubic weight

  constexpr int fractions() const { return 1 << fraction_bits; }
};
constexpr gdc_precision gdc_v1 = {6, 8};
constexpr gdc_precision gdc_v2 = {10, 12};

// Four arrays without gaps, with an entry for each fraction. Bicubic: array k holds the weights of
// tap 3 - k. Look-up: the low byte of entry v / 4 of array v % 4 takes the place of the sample v.
using qz_lx_gdc_coeff_table = std::array<int32_t, 4 * gdc_v2.fractions()>;

// In the fixed point of the sampler; never negative.
struct gdc_position {
  int64_t x, y;
};

struct gdc_sampler {
  gdc_precision precision;
  int32_t interpolation;               // nearest, look-up, bilinear or bicubic
  const qz_lx_gdc_coeff_table* table;  // only look-up and bicubic read it

  // The side of the window that is read. It always starts at the whole part of the position, so the
  // bicubic one interpolates a sample further right and down than the others.
  int taps() const {
    if (interpolation == qz_lx_scale_interp_bicubic) return 4;
    return interpolation == qz_lx_scale_interp_bilinear ? 2 : 1;
  }

  // The last column and row stand for those beyond them.
  uint8_t operator()(plane<const uint8_t> src, gdc_position at) const;
};

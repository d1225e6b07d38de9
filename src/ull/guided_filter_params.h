// The settings of the filters that smooth a plane and keep its edges.
#pragma once

#include <cstdint>

struct qz_lx_guided_filter_params {
  int32_t scale_shift = 0;  // the coefficients are found at 1 / 2^scale_shift of the resolution
  int32_t radius = 0;
  int32_t epsilon = 0;  // a variance well below it is noise, and one well above it an edge

  // Adds back what was removed: none of a difference of `detail_low`, and `detail_gain` times one
  // of `detail_high` or more. Below `detail_low` it removes more.
  int32_t detail_enable = 0;
  int32_t detail_low = 0;
  int32_t detail_high = 0;
  float detail_gain = 0;

  int32_t smooth_coefficients = 0;  // only in tests

  // For the filter of the image processing unit, in place of `epsilon`.
  int32_t linear_g0 = 0;
  int32_t linear_g1 = 0;
  int32_t linear_thr0 = 0;
  int32_t linear_thr1 = 0;

  // The pixels that the guided filter reads around a region.
  constexpr int margin() const {
    const int means = smooth_coefficients ? 2 : 1;
    return (means * radius + (scale_shift != 0)) << scale_shift;
  }
};

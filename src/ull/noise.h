// What the noise filters share: the sensor's noise, their strengths, and the map of what the merge
// has left.
#pragma once

#include <algorithm>

#include "ull/integer_matrix.h"
#include "util/plane.h"
#include "util/scalar_math.h"

// A sensor's noise: slope() * gain + offset(). In version 2 it is the deviation of a sample, of 1.
// In version 1, 256 times it is the variance that the filters take for noise.
struct noise_model {
  uint16_t noise_dev_slope;
  int16_t noise_dev_offset;

  float slope() const { return noise_dev_slope * 1.52588e-5f; }
  float offset() const { return noise_dev_offset * 3.05176e-5f; }
};

// Engines are given the total gain in 256ths.
inline float gain_of(uint32_t gain_in_256ths) { return gain_in_256ths / 256.0f; }

// The factor that a tuning byte stands for: from 1/8 over about 1 to 8.
inline float scale_of(uint8_t strength) {
  constexpr float least = 0.125f;  // which the logarithms miss by a hair
  return std::max(qz_lx_interp_log(0, 255, least, 8, strength), least);
}

// The words of a noise map are floats: the variance of the noise in each block of this side.
constexpr int qz_lx_wfb_get_downscale_ratio() { return 8; }

inline plane<float> variances_of(const qz_lx_matrix& noise_map) {
  return {reinterpret_cast<float*>(noise_map.data.get()), noise_map.stride * int(sizeof(float)),
          noise_map.cols, noise_map.rows};
}

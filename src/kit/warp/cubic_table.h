// The fixed-point weights of cubic interpolation, in one table for all levels.
#pragma once

#include <cstdint>

namespace warp {

// Positions between the first and the last of four taps, in steps of 1/512 pixel.
constexpr int cubic_steps_per_pixel = 512;
constexpr int cubic_last_step = 3 * cubic_steps_per_pixel;

// Lagrange's weights of the first two taps in units of 2^-14. Those of the fourth and the third are
// their mirror images.
struct cubic_table {
  int16_t weights[cubic_last_step + 1][2];
};
extern const cubic_table ruk_warp_cubic_weight_table;

}  // namespace warp

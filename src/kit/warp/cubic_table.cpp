// The weights of cubic interpolation, worked out by the compiler.
#include "kit/warp/cubic_table.h"

namespace warp {

constexpr cubic_table ruk_warp_cubic_weight_table = [] {
  const auto fixed = [](double weight) {
    return int16_t(weight * 16384 + (weight < 0 ? -0.5 : 0.5));
  };
  cubic_table table = {};
  for (int step = 0; step <= cubic_last_step; step++) {
    const double d = double(step) / cubic_steps_per_pixel;
    table.weights[step][0] = fixed(-(d - 1) * (d - 2) * (d - 3) / 6);
    table.weights[step][1] = fixed(d * (d - 2) * (d - 3) / 2);
  }
  return table;
}();

}  // namespace warp

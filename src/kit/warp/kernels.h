// Which map, sampler and clip rule make each warp at each level. The levels round differently, and
// their results may be one grey level apart.
#pragma once

#include <type_traits>

#include "kit/core/level.h"
#include "kit/warp/avx2.h"
#include "kit/warp/walk.h"

namespace LEVEL {
namespace {

using kernel = void(ruk_interpolation interpolation, source src, const destination& dst,
                    const transform& to_source);

// Where no other rule holds, the fixed-point cubic skips what lies more than a pixel off the image.
template <class Map>
void walk_cubic_fixed(source src, const destination& dst, const transform& to_source) {
  if (!src.clip.tests) src.clip = {true, {-1, -1, src.last.x + 1.0, src.last.y + 1.0}};
  walk<Map, cubic_fixed>(src, dst, to_source);
}

void affine_kernel(ruk_interpolation interpolation, source src, const destination& dst,
                   const transform& to_source) {
  using one_sum = affine_map<affine_sums{}>;
  if (interpolation == ruk_interp_nearest) {
    if constexpr (is_baseline) {
      walk<one_sum, nearest<nearest_rule::half_up>>(src, dst, to_source);
    } else {
      using half_ahead = affine_map<affine_sums{.fused = false, .bias = 0.5}>;
      walk<half_ahead, nearest<nearest_rule::truncate>>(src, dst, to_source);
    }
  } else if (interpolation == ruk_interp_linear) {
    if constexpr (cpu <= ruk_cpu_sse3) {
      using Real = std::conditional_t<is_baseline, double, float>;
      walk<one_sum, linear<Real>>(src, dst, to_source);
    } else {
      using in_lanes = affine_map<affine_sums{.lanes = has_wide_floats ? 4 : 2}>;
      walk<in_lanes, linear_in_float>(src, dst, to_source);
    }
  } else if constexpr (is_baseline) {
    walk<one_sum, cubic>(src, dst, to_source);
  } else {
    walk_cubic_fixed<one_sum>(src, dst, to_source);
  }
}

void perspective_kernel(ruk_interpolation interpolation, source src, const destination& dst,
                        const transform& to_source) {
  if constexpr (is_baseline) {
    if (interpolation == ruk_interp_nearest) {
      walk<perspective_map, nearest<nearest_rule::half_up>>(src, dst, to_source);
    } else if (interpolation == ruk_interp_linear) {
      walk<perspective_map, linear_by_differences>(src, dst, to_source);
    } else {
      walk<perspective_map, cubic>(src, dst, to_source);
    }
  } else if (interpolation == ruk_interp_nearest) {
    walk<paired_perspective_map, nearest<nearest_rule::half_even>>(src, dst, to_source);
  } else if (interpolation == ruk_interp_linear) {
    // These taps end with the window, unless that leaves no room for two.
    const box& window = src.clip.window;
    if (src.clip.tests) src.last = {max(int(window.right), 1), max(int(window.bottom), 1)};
    walk<paired_perspective_map, linear_fixed>(src, dst, to_source);
  } else {
    walk_cubic_fixed<paired_perspective_map>(src, dst, to_source);
  }
}

}  // namespace
}  // namespace LEVEL

// Samplers: the value of the source at a position between its pixels.
//
// A sampler works on one axis at a time: place(position, last) gives the first of its taps and
// their weights, and keeps all taps between 0 and `last` whatever the position is. blend() then
// makes one value of the square of taps.
#pragma once

#include <type_traits>

#include "kit/core/level.h"
#include "kit/core/rounding.h"
#include "kit/core/rows.h"
#include "kit/warp/cubic_table.h"
#include "kit/warp/outline.h"

namespace LEVEL {
namespace {

// A running sum that falls short of a pixel centre by less than this has reached it.
constexpr double position_tolerance = 1e-7;

// Fixed-point weights have 14 bits after the point. A row of taps is summed, cut to 6 such bits so
// that it fits 16 in all, and weighted again.
constexpr int weight_bits = 14;
constexpr int weight_one = 1 << weight_bits;
constexpr int row_sum_shift = 8;
constexpr int total_shift = 2 * weight_bits - row_sum_shift;

template <class Weights>
struct taps {
  int first;
  Weights weights;
};

// The source from the top left tap on.
using tap_rows = rows<const uint8_t>;

enum class nearest_rule { half_up, truncate, half_even };

template <nearest_rule Rule>
struct nearest {
  using position = std::conditional_t<Rule == nearest_rule::half_even, float, double>;
  struct no_weights {};

  static taps<no_weights> place(position at, int last) {
    if constexpr (Rule == nearest_rule::half_even) {
      return {clamp(int_by_mode(at), 0, last), {}};
    } else {
      return {clamp(int_toward_zero(Rule == nearest_rule::half_up ? at + 0.5 : at), 0, last), {}};
    }
  }

  static uint8_t blend(tap_rows p, no_weights, no_weights) { return p[0][0]; }
};

// Linear between positions in double, with fractions and sums in Real; halves round up.
template <class Real>
struct linear {
  using position = double;

  static taps<Real> place(double at, int last) {
    const int first = max(int_toward_zero(at + Real(position_tolerance)), 0);
    if (first >= last) return {last - 1, 1};
    return {first, Real(at) - Real(first)};
  }

  static uint8_t blend(tap_rows p, Real fx, Real fy) {
    const Real top = p[0][0] + (p[0][1] - p[0][0]) * fx;
    const Real bottom = p[1][0] + (p[1][1] - p[1][0]) * fx;
    return pixel_toward_zero_or_lowest<uint8_t>((Real(0.5) + top) + (bottom - top) * fy);
  }
};

// The same in double, summed from the differences between the taps.
struct linear_by_differences : linear<double> {
  static uint8_t blend(tap_rows p, double fx, double fy) {
    const int across = p[0][1] - p[0][0];
    const int down = p[1][0] - p[0][0];
    const int twist = (p[1][1] - p[1][0]) - across;
    return pixel_toward_zero_or_lowest<uint8_t>(fy * (fx * twist + down) + 0.5 + fx * across +
                                                p[0][0]);
  }
};

// Linear all in float; halves round up.
struct linear_in_float {
  using position = float;

  static taps<float> place(float at, int last) {
    const int first = clamp(int_toward_zero(at), 0, last - 1);
    return {first, at - float(first)};
  }

  static uint8_t blend(tap_rows p, float fx, float fy) {
    const auto between = [](float a, float b, float f) { return multiply_add(b - a, f, a); };
    const float top = between(p[0][0], p[0][1], fx);
    const float bottom = between(p[1][0], p[1][1], fx);
    return pixel_toward_zero_or_lowest<uint8_t>(between(top, bottom, fy) + 0.5f);
  }
};

// Linear with fixed-point weights. The result is rounded down.
struct linear_fixed {
  using position = float;
  struct weights {
    int first, second;
  };
  static constexpr int bias = 33;  // far less than a half: it only makes up for tiny losses

  static taps<weights> place(float at, int last) {
    const auto [first, fraction] = linear_in_float::place(at, last);
    const int second = int_by_mode(confine(fraction, -1.0f, 1.0f) * weight_one);
    return {first, {min<int>(weight_one - second, highest<int16_t>), second}};
  }

  static uint8_t blend(tap_rows p, weights wx, weights wy) {
    const int top = (p[0][0] * wx.first + p[0][1] * wx.second) >> row_sum_shift;
    const int bottom = (p[1][0] * wx.first + p[1][1] * wx.second) >> row_sum_shift;
    return saturate<uint8_t>((top * wy.first + bottom * wy.second + bias) >> total_shift);
  }
};

// The cubic samplers evaluate the polynomial through four taps. At the border of the image the taps
// move inward, and the position lies off their middle.
inline int first_cubic_tap(int pixel, int last) { return clamp(pixel, 1, last - 2) - 1; }

struct cubic {
  using position = double;
  struct weights {
    double of[4];
  };

  static taps<weights> place(double at, int last) {
    constexpr double sixth = 1.0 / 6;
    const int first = first_cubic_tap(int_toward_zero(at + position_tolerance), last);
    const float fraction = float((at - 1) - first);
    const double t = fraction;
    const double odd_part = t * t * t - t;
    return {first,
            {{((-sixth * t + 0.5) * t - 1.0 / 3) * t,
              0.5 * odd_part + (1 - double(fraction * fraction)), (-0.5 * t + 0.5) * t * t + t,
              odd_part * sixth}}};
  }

  static uint8_t blend(tap_rows p, const weights& wx, const weights& wy) {
    const auto row = [&](int y) {
      return wy.of[y] *
             (p[y][0] * wx.of[0] + p[y][1] * wx.of[1] + p[y][2] * wx.of[2] + p[y][3] * wx.of[3]);
    };
    return pixel_toward_zero_or_lowest<uint8_t>(row(3) + row(0) + row(1) + row(2) + 0.5);
  }
};

// Cubic with fixed-point weights from the table; halves round up.
struct cubic_fixed {
  using position = float;
  struct weights {
    int of[4];
  };

  static taps<weights> place(float at, int last) {
    const int first = first_cubic_tap(int_toward_zero(at), last);
    const float distance = (at - float(first)) * cubic_steps_per_pixel;
    const int step = clamp(int_by_mode(distance), 0, cubic_last_step);
    const int16_t* const near = ruk_warp_cubic_weight_table.weights[step];
    const int16_t* const far = ruk_warp_cubic_weight_table.weights[cubic_last_step - step];
    return {first, {{near[0], near[1], far[1], far[0]}}};
  }

  static uint8_t blend(tap_rows p, const weights& wx, const weights& wy) {
    int total = 1 << (total_shift - 1);
    for (int y = 0; y < 4; y++) {
      int row = 0;
      for (int x = 0; x < 4; x++) row += p[y][x] * wx.of[x];
      total += (row >> row_sum_shift) * wy.of[y];
    }
    return saturate<uint8_t>(total >> total_shift);
  }
};

}  // namespace
}  // namespace LEVEL

// Samplers: the value of the source at a position between its pixels.
//
// A sampler works on one axis at a time: place(position, last, first) sets the first of its taps
// and returns their weights. It keeps all taps between 0 and `last` whatever the position is.
// blend() then makes one value of the square of taps. Here are those with up to two taps an axis,
// in cubic.h those with four.
#pragma once

#include <type_traits>

#include "kit/core/level.h"
#include "kit/core/rounding.h"
#include "kit/warp/channel.h"
#include "kit/warp/packed.h"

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

// How a blended value becomes a pixel. Floating-point pixels take it as it is.
template <class T, class Real>
T cut_off(Real value) {
  if constexpr (std::is_floating_point_v<T>) {
    return T(value);
  } else {
    return saturate<T>(int_toward_zero(value));
  }
}
template <class T, class Real>
T to_nearest(Real value) {
  if constexpr (std::is_floating_point_v<T>) {
    return value;
  } else {
    return saturate<T>(int_by_mode(value));
  }
}
template <class T>
auto to_nearest(four_floats lanes) {
  if constexpr (std::is_floating_point_v<T>) {
    return lanes;
  } else {
    return saturate<T>(four_ints(_mm_cvtps_epi32(lanes)));
  }
}

// A number that holds the difference of two pixels.
template <class T>
using wide = std::conditional_t<std::is_integral_v<T>, int, double>;

// Where linear interpolation in double rounds halves up, which is for bytes alone, its sum starts
// with a half. Minus zero leaves a sum as it is.
template <class T>
constexpr double half_for_bytes = std::is_same_v<T, uint8_t> ? 0.5 : -0.0;

// The last pixel up to a position, between 0 and `last`. What is beyond an int, or not a number,
// becomes 0.
template <class Position>
int pixel_before(Position at, int last) {
  return min(int(at > 0 && at < Position(0x1p31) ? at : 0), last);
}

enum class nearest_rule { half_up, truncate, half_even };

template <nearest_rule Rule, class Position = double>
struct nearest {
  using position = Position;
  struct no_weights {};

  static no_weights place(Position at, int last, int& first) {
    if constexpr (Rule == nearest_rule::half_even) {
      first = clamp(int_by_mode(at), 0, last);
    } else {
      first = pixel_before(Rule == nearest_rule::half_up ? at + 0.5 : at, last);
    }
    return {};
  }

  template <class Square>
  static auto& blend(const Square& p, no_weights, no_weights) {
    return p[0][0];
  }
};

// Linear between positions in double, with fractions and sums in Real.
template <class T, class Real>
struct linear {
  using position = double;

  static Real place(double at, int last, int& first) {
    const int pixel = pixel_before(at + Real(position_tolerance), last);
    const bool is_last = pixel == last;
    first = pixel - is_last;
    return is_last ? 1 : Real(at) - Real(pixel);
  }

  template <class Square>
  static T blend(const Square& p, Real fx, Real fy) {
    const auto between = [](wide<T> a, wide<T> b, Real f) { return a + (b - a) * f; };
    const Real top = between(p[0][0], p[0][1], fx);
    const Real bottom = between(p[1][0], p[1][1], fx);
    return cut_off<T>((Real(half_for_bytes<T>) + top) + (bottom - top) * fy);
  }
};

// The same in double, summed from the differences between the taps.
template <class T>
struct linear_by_differences : linear<T, double> {
  template <class Square>
  static T blend(const Square& p, double fx, double fy) {
    const wide<T> origin = p[0][0];
    const wide<T> across = p[0][1] - origin;
    const wide<T> down = p[1][0] - origin;
    const wide<T> twist = (wide<T>(p[1][1]) - p[1][0]) - across;
    return cut_off<T>(fy * (fx * twist + down) + half_for_bytes<T> + fx * across + origin);
  }
};

// Sets the first of two taps and returns how far the position lies past it.
template <class Position>
Position place_between_two(Position at, int last, int& first) {
  first = pixel_before(at, last - 1);
  return at - Position(first);
}

// Linear all in float, for bytes; halves round up.
struct linear_in_float {
  using position = float;

  static float place(float at, int last, int& first) { return place_between_two(at, last, first); }

  template <class Square>
  static uint8_t blend(const Square& p, float fx, float fy) {
    const auto between = [](float a, float b, float f) { return multiply_add(b - a, f, a); };
    const float top = between(p[0][0], p[0][1], fx);
    const float bottom = between(p[1][0], p[1][1], fx);
    return cut_off<uint8_t>(between(top, bottom, fy) + 0.5f);
  }
};

// What is added to a result with fixed-point weights before it is cut off. To round down, that only
// makes up for tiny losses.
enum fixed_rounding { round_down = 33, round_half_up = 1 << (total_shift - 1) };

// Linear with fixed-point weights, for bytes.
template <class Position>
struct linear_in_integers {
  using position = Position;
  fixed_rounding rounding;

  // Returns the weights of both taps, the first in the low 16 bits.
  static int place(Position at, int last, int& first) {
    const Position fraction = place_between_two(max<Position>(-1, at), last, first);
    const int second = int_by_mode(min<Position>(fraction, 1) * weight_one);
    return min<int>(weight_one - second, highest<int16_t>) | second << 16;
  }

  template <class Square>
  auto blend(const Square& p, int wx, int wy) const {
    const auto weighted = [](four_ints pairs, int by) {
      return four_ints(_mm_madd_epi16(__m128i(pairs), _mm_set1_epi32(by)));
    };
    const four_ints top = weighted(tap_pair(p[0]), wx) >> row_sum_shift;
    const four_ints bottom = weighted(tap_pair(p[1]), wx) << (16 - row_sum_shift);
    // Both sums fit 16 bits, and so a lane.
    const auto pairs = __builtin_shuffle(eight_shorts(top), eight_shorts(bottom),
                                         eight_shorts{0, 9, 2, 11, 4, 13, 6, 15});
    const four_ints values = (weighted(four_ints(pairs), wy) + int(rounding)) >> total_shift;
    if constexpr (requires { p[0]->channel; }) {
      return saturate<uint8_t>(values);
    } else {
      return saturate<uint8_t>(values[0]);
    }
  }
};
using linear_fixed = linear_in_integers<float>;

// Linear for all other types, in the precision of their pixels; halves go to even.
template <class T, class Position>
struct linear_wide {
  using position = Position;
  using Real = std::conditional_t<std::is_same_v<T, double>, double, float>;
  channel of;

  static Real place(Position at, int last, int& first) {
    return place_between_two(at, last, first);
  }

  template <class Square>
  auto blend(const Square& p, Real fx, Real fy) const {
    const auto between = [this](auto a, auto b, Real f) {
      if constexpr (std::is_same_v<T, double>) {
        if (of.is_paired()) return multiply_add(b - a, f, a);
      }
      return (b - a) * f + a;
    };
    const auto row = [&](int y) { return between(tap<Real>(p[y], 0), tap<Real>(p[y], 1), fx); };
    return to_nearest<T>(between(row(0), row(1), fy));
  }
};

// The same for images of one channel, which weight both taps.
template <class T, class Position>
struct linear_weighted {
  using position = Position;
  bool columns_first;

  static float place(Position at, int last, int& first) {
    return place_between_two(at, last, first);
  }

  template <class Square>
  T blend(const Square& p, float fx, float fy) const {
    const auto between = [](float a, float b, float f) { return a * (1 - f) + b * f; };
    if (columns_first) {
      return to_nearest<T>(
          between(between(p[0][0], p[1][0], fy), between(p[0][1], p[1][1], fy), fx));
    }
    return to_nearest<T>(between(between(p[0][0], p[0][1], fx), between(p[1][0], p[1][1], fx), fy));
  }
};

}  // namespace
}  // namespace LEVEL

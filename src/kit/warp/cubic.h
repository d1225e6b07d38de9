// The cubic samplers evaluate the polynomial through four taps. At the border of the image the taps
// move inward, and the position lies off their middle.
#pragma once

#include <pmmintrin.h>

#include "kit/core/terms.h"
#include "kit/warp/cubic_table.h"
#include "kit/warp/samplers.h"

namespace LEVEL {
namespace {

inline int first_cubic_tap(int pixel, int last) { return clamp(pixel, 1, last - 2) - 1; }

template <class Real>
struct four_weights {
  Real of[4];
};

// Weighs a square of taps. across(terms, y) adds the terms of row y, and down(terms) the rows.
template <class Real, class Square, class Across, class Down>
auto sum_square(const Square& p, const four_weights<Real>& wx, const four_weights<Real>& wy,
                Across across, Down down) {
  using Sum = decltype(tap<Real>(p[0], 0));
  Sum row[4], sums[4], row_weights[4], weights[4];
  for (int x = 0; x < 4; x++) row_weights[x] = spread<Sum>(wx.of[x]);
  for (int y = 0; y < 4; y++) {
    for (int x = 0; x < 4; x++) row[x] = tap<Real>(p[y], x);
    sums[y] = across(terms<Sum>{row, row_weights}, y);
    weights[y] = spread<Sum>(wy.of[y]);
  }
  return down(terms<Sum>{sums, weights});
}

// The sum of the plain forms, which work in double whatever the pixels are.
template <class Square>
double sum_in_turn(const Square& p, const four_weights<double>& wx, const four_weights<double>& wy,
                   channel of) {
  return sum_square(
      p, wx, wy, [](auto t, int) { return t.chain(0, 1, 2, 3); },
      [=](auto t) { return of.is_plane() ? t.chain(0, 1, 2, 3) : t.chain(3, 0, 1, 2); });
}

// A value whose halves go up. What is not a number becomes 0.
template <class T>
T half_up(double value) {
  if constexpr (std::is_floating_point_v<T>) {
    return T(value);
  } else {
    return cut_off<T>(min<double>(value, highest<T>) + 0.5);
  }
}

// The sums of the forms in registers. Four terms are added in turn, in pairs of neighbours, or even
// and odd ones apart. A level that fuses does so in places only. `alone` is false for a pixel that
// is made together with its neighbour, which matters to floats.

// With a row of taps in a register.
template <class T, class Square>
double sum_by_rows(const Square& p, const four_weights<double>& wx, const four_weights<double>& wy,
                   bool) {
  const auto by_parity = [](auto t, auto...) { return t.chain(2, 0) + t.chain(3, 1); };
  return sum_square(p, wx, wy, by_parity, by_parity);
}

template <class T, class Square>
auto sum_by_rows(const Square& p, const four_weights<float>& wx, const four_weights<float>& wy,
                 bool alone) {
  const auto down = [=](auto t) {
    const bool fused = sizeof(T) < sizeof(float) || alone;
    return fused ? t.chain(2, 0) + t.chain(3, 1)
                 : t.template chain<false>(0, 2) + t.template chain<false>(1, 3);
  };
  if constexpr (std::is_same_v<Square, channel_rows<const T>>) {
    const auto row = [&](int y) {
      return __builtin_convertvector(load_lanes(p[y].first), four_floats) * load_lanes(wx.of);
    };
    const four_floats sums = _mm_hadd_ps(_mm_hadd_ps(row(0), row(1)), _mm_hadd_ps(row(2), row(3)));
    return down(terms<float, four_floats>{sums, load_lanes(wy.of)});
  } else {
    return sum_square(p, wx, wy, [](auto t, int) { return t.in_pairs(); }, down);
  }
}

// With the channels of a tap in a register, where they are interleaved, and else by rows.
template <class T, class Square>
double sum_in_registers(const Square& p, const four_weights<double>& wx,
                        const four_weights<double>& wy, channel of, bool alone) {
  if (!of.is_interleaved()) return sum_by_rows<T>(p, wx, wy, alone);
  const auto in_turn = [](auto t, bool fused) {
    return fused ? t.chain(1, 0, 2, 3) : t.template chain<false>(0, 1, 2, 3);
  };
  const bool fused_down = of.is_paired();
  const bool fused_across = fused_down || of.pixels.stride == 4;
  return sum_square(
      p, wx, wy, [=](auto t, int) { return in_turn(t, fused_across); },
      [=](auto t) { return in_turn(t, fused_down); });
}

template <class T, class Square>
auto sum_in_registers(const Square& p, const four_weights<float>& wx, const four_weights<float>& wy,
                      channel of, bool alone) {
  if (!of.is_interleaved()) return sum_by_rows<T>(p, wx, wy, alone);
  const auto in_pairs = [](auto t, auto...) { return t.chain(1, 0) + t.chain(3, 2); };
  if (!fuses) return sum_square(p, wx, wy, in_pairs, in_pairs);
  const bool is_lone_triple = sizeof(T) == sizeof(float) && alone && of.pixels.stride == 3;
  return sum_square(
      p, wx, wy,
      [=](auto t, int y) {
        return y == 2 || (y == 0 && !is_lone_triple) ? in_pairs(t) : t.chain(3, 2, 1, 0);
      },
      [=](auto t) { return is_lone_triple ? t.chain(3, 2, 0, 1) : in_pairs(t); });
}

// Cubic between positions in double.
template <class T>
struct cubic {
  using position = double;
  using Fraction = std::conditional_t<std::is_same_v<T, double>, double, float>;
  channel of;

  static four_weights<double> place(double at, int last, int& first) {
    constexpr double sixth = 1.0 / 6;
    first = first_cubic_tap(pixel_before(at + position_tolerance, last), last);
    const Fraction fraction = Fraction((at - 1) - first);
    const double t = fraction;
    const double odd_part = t * t * t - t;
    four_weights<double> w;
    w.of[0] = ((-sixth * t + 0.5) * t - 1.0 / 3) * t;
    w.of[1] = std::is_same_v<T, double> ? ((0.5 * t * t - t) - 0.5) * t + 1
                                        : 0.5 * odd_part + (1 - double(fraction * fraction));
    w.of[2] = (-0.5 * t + 0.5) * t * t + t;
    w.of[3] = odd_part * sixth;
    return w;
  }

  template <class Square>
  T blend(const Square& p, const four_weights<double>& wx, const four_weights<double>& wy) const {
    return half_up<T>(sum_in_turn(p, wx, wy, of));
  }
};

// Cubic with fixed-point weights from the table, for bytes; halves round up.
struct cubic_fixed {
  using position = float;

  // Returns the step whose weights the table has.
  static int place(float at, int last, int& first) {
    first = first_cubic_tap(pixel_before(at, last), last);
    const float distance = (at - float(first)) * cubic_steps_per_pixel;
    return clamp(int_by_mode(distance), 0, cubic_last_step);
  }

  static four_weights<int> weights_of(int step) {
    const int16_t* const near = ruk_warp_cubic_weight_table.weights[step];
    const int16_t* const far = ruk_warp_cubic_weight_table.weights[cubic_last_step - step];
    return {{near[0], near[1], far[1], far[0]}};
  }

  template <class Square>
  static auto blend(const Square& p, int x_step, int y_step) {
    const four_weights<int> wx = weights_of(x_step);
    const four_weights<int> wy = weights_of(y_step);
    using Sum = decltype(tap<int>(p[0], 0));
    Sum total = spread<Sum>(1 << (total_shift - 1));
    for (int y = 0; y < 4; y++) {
      Sum row = {};
      for (int x = 0; x < 4; x++) row += tap<int>(p[y], x) * wx.of[x];
      total += (row >> row_sum_shift) * wy.of[y];
    }
    return saturate<uint8_t>(total >> total_shift);
  }
};

// Cubic for all other types, in the precision of their pixels; halves go to even.
template <class T>
struct cubic_wide {
  using Real = std::conditional_t<std::is_same_v<T, double>, double, float>;
  using position = Real;
  static constexpr bool by_powers = std::is_same_v<T, float> || cpu == ruk_cpu_sse3;
  channel of;

  static four_weights<Real> place(Real at, int last, int& first) {
    first = first_cubic_tap(pixel_before(at, last), last);
    const Real t = (at - Real(first)) - 1;
    return by_powers ? powers(t) : factors(t);
  }

  template <class Square>
  auto blend(const Square& p, const four_weights<Real>& wx, const four_weights<Real>& wy) const {
    return to_nearest<T>(by_powers ? sum_by_rows<T>(p, wx, wy, false)
                                   : sum_in_registers<T>(p, wx, wy, of, false));
  }

 private:
  static constexpr Real half = Real(0.5);
  static constexpr Real third = Real(1.0 / 3);
  static constexpr Real sixth = Real(1.0 / 6);

  static four_weights<Real> powers(Real t) {
    const Real square = t * t;
    const Real cube = t * square;
    four_weights<Real> w;
    w.of[0] = (-sixth * cube + half * square) - third * t;
    w.of[1] = (half * cube - square) + (1 - half * t);
    w.of[2] = (-half * cube + half * square) + t;
    w.of[3] = sixth * cube - sixth * t;
    return w;
  }

  static four_weights<Real> factors(Real t) {
    const Real less_one = multiply_add(t, t, Real(-1));
    four_weights<Real> w;
    w.of[0] = fuses ? multiply_add(t, multiply_add(-sixth, t, half), -third) * t
                    : (half - sixth * t) * (t * t) - third * t;
    w.of[1] = multiply_add(half, t, Real(-1)) * less_one;
    w.of[2] = multiply_add(multiply_add(-t, t, t), half * t, t);
    w.of[3] = less_one * (sixth * t);
    return w;
  }
};

}  // namespace
}  // namespace LEVEL

// Catmull-Rom interpolation. Unlike the other samplers it repeats the edge of the image beyond it,
// tap by tap, and on most levels works out the interior of the image in another precision.
#pragma once

#include "kit/arith/float_bits.h"
#include "kit/warp/cubic.h"
#include "kit/warp/walk.h"

namespace LEVEL {
namespace {

// Whether the interior has a form of its own, in registers.
constexpr bool has_interior = cpu >= ruk_cpu_ssse3;

template <class T, class Position>
struct catmull_rom {
  using position = Position;
  using Real = std::conditional_t<std::is_same_v<T, double>, double, float>;
  channel of;

  // Wide registers take two pixels of an affine warp at a time, and leave both to the border's form
  // if one needs it.
  static constexpr bool in_pairs =
      has_wide_floats && std::is_same_v<T, float> && std::is_same_v<Position, double>;

  // Along one axis: the pixel before the position, and how far past it that lies.
  struct pixel_and_fraction {
    int pixel;
    Real fraction;

    bool is_inside(int last) const { return pixel > 0 && pixel < last - 1; }
  };

  static pixel_and_fraction place(Position at) {
    using Sum = std::conditional_t<has_interior, Position, double>;
    const Sum nudged = at + Sum(position_tolerance);
    const int pixel = int_toward_zero(nudged);
    const bool keeps_nudge = has_interior && sizeof(Real) < sizeof(Position);
    return {pixel, keeps_nudge ? Real(nudged) - Real(pixel) : Real(at - Position(pixel))};
  }
};

// The pixels around a position, with those at the edge in place of what lies beyond it.
template <class T>
void take_square(channel_rows<const T> src, ruk_point last, ptrdiff_t x, ptrdiff_t y,
                 T square[4][4]) {
  for (int row = 0; row < 4; row++) {
    const auto pixels = src[clamp<ptrdiff_t>(y - 1 + row, 0, last.y)];
    for (int column = 0; column < 4; column++) {
      square[row][column] = pixels[clamp<ptrdiff_t>(x - 1 + column, 0, last.x)];
    }
  }
}

template <class Real>
four_weights<Real> interior_weights(Real t) {
  const Real half = Real(0.5) * t;
  const Real less_one = t - 1;
  const Real three_squares = (t * t) * 3;
  four_weights<Real> w;
  w.of[0] = -(less_one * (less_one * half));
  w.of[1] = multiply_add(multiply_add(-t, Real(5), three_squares), half, Real(1));
  w.of[2] = half * (fuses ? multiply_add(-t, multiply_add(Real(3), t, Real(-4)), Real(1))
                          : (t * 4 - three_squares) + 1);
  w.of[3] = t * (less_one * half);
  return w;
}

template <class Real>
four_weights<double> border_weights(Real fraction) {
  const double t = fraction;
  four_weights<double> w;
  if (std::is_same_v<Real, double>) {
    w.of[0] = (multiply_add(-0.5 * t, t, t) - 0.5) * t;
  } else {
    const double square = fraction * fraction;  // of a float, in float
    w.of[0] = multiply_add(multiply_add(-0.5 * t, t, -0.5), t, square);
  }
  w.of[1] = multiply_add(multiply_add(1.5, t, -2.5) * t, t, 1.0);
  w.of[2] = (multiply_add(-1.5 * t, t, t + t) + 0.5) * t;
  w.of[3] = (multiply_add(t, t, -t) * t) * 0.5;
  return w;
}

// The border's form knows no floats that are smaller than normal.
template <class T>
T without_subnormals(double value) {
  if (std::is_same_v<T, float> && __builtin_fabs(value) < smallest_normal) return 0;
  return half_up<T>(value);
}

template <class T, class Position, class Source, class Destination>
void sample(catmull_rom<T, Position> sampler, const Source& src, const Destination& dst,
            const batch<Position>& positions) {
  each_channel(sampler, src, dst, positions, [&](auto sampler, auto from, auto to) {
    for (int i = 0; i < positions.count; i++) {
      const Position at_x = positions.x[i];
      const Position at_y = positions.y[i];
      if (src.clip.excludes(at_x, at_y)) continue;

      const auto x = sampler.place(at_x);
      const auto y = sampler.place(at_y);
      const auto is_inside = [&](int j) {
        return sampler.place(positions.x[j]).is_inside(src.last.x) &&
               sampler.place(positions.y[j]).is_inside(src.last.y);
      };
      const int neighbour = i ^ 1;
      const bool alone = !sampler.in_pairs || neighbour >= positions.count;
      T square[4][4];
      if (has_interior && is_inside(i) && (alone || is_inside(neighbour))) {
        take_square(from, src.last, x.pixel, y.pixel, square);
        to[i] = to_nearest<T>(sum_in_registers<T>(square, interior_weights(x.fraction),
                                                  interior_weights(y.fraction), sampler.of, alone));
      } else {
        // These taps lie around the position in double, which may be a pixel lower.
        take_square(from, src.last, int_toward_zero(at_x + position_tolerance),
                    int_toward_zero(at_y + position_tolerance), square);
        to[i] = without_subnormals<T>(sum_in_turn(square, border_weights(x.fraction),
                                                  border_weights(y.fraction), sampler.of));
      }
    }
  });
}

}  // namespace
}  // namespace LEVEL

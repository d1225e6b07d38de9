// Interpolation of tuning values, and the evaluation of curves.
#include "util/scalar_math.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace {

// The limit `high` wins where the two cross.
float at_least_then_at_most(float value, float low, float high) {
  return std::min(std::max(value, low), high);
}

uint16_t eval_searched(std::span<const curve_point> points, int value) {
  // Starts at the second point, so that there is one before it even for the smallest value.
  size_t next = 1;
  while (next < points.size() && value > points[next].x) next++;
  const auto [x0, y0] = points[next - 1];
  // Beyond the last point, or on a curve of one point.
  if (next >= points.size()) return y0;
  const auto [x1, y1] = points[next];
  // Avoids a division by zero where two points share a place.
  if (x1 == x0) return y1;
  const float slope = float(y1 - y0) / float(x1 - x0);
  return uint16_t(round_half_away(slope * float(value - x0) + float(y0)));
}

// In the segment from a point on, which is 2^shift long. The rise is rounded toward zero.
uint16_t eval_segment(const curve_point* from, int value, int shift) {
  // Also keeps from[1] from being read when the value lies on the last point.
  if (value == from->x) return from->y;
  const int64_t rise = from[1].y - from->y;
  // A division, because a right shift would round down: a rise of -3 halved is -1 here, not -2.
  return uint16_t(from->y + rise * (value - from->x) / (int64_t(1) << shift));
}

// Setting the lowest bit makes 0 give 0; 8 gives 3.
int floor_log2(int value) { return std::bit_width(unsigned(value) | 1) - 1; }

}  // namespace

int32_t round_half_away(double value) {
  return int32_t(value > 0 ? std::floor(value + 0.5) : std::ceil(value - 0.5));
}

float qz_lx_interp_linear(float x0, float x1, float y0, float y1, float x) {
  // `x0` and `x1` must differ, since their distance is the divisor.
  const float y = (y1 - y0) * (at_least_then_at_most(x, x0, x1) - x0) / (x1 - x0) + y0;
  return at_least_then_at_most(y, y0, y1);
}

float qz_lx_interp_log(float x0, float x1, float y0, float y1, float x) {
  // Both `y0` and `y1` must be positive. Halfway between 1 and 100 lies 10.
  return std::pow(10.0f, qz_lx_interp_linear(x0, x1, std::log10(y0), std::log10(y1), x));
}

float qz_lx_noise_model_factor(float a, float b, float k, float gain) {
  const float weighted = std::max(k, 0.0f) * a;
  gain = std::max(gain, 1.0f);
  const float whole = b + a * gain;
  // Keeps the sign but not a magnitude near zero, so the division stays finite for ordinary input.
  const float divisor = std::copysign(std::max(std::abs(whole), least_noise_deviation), whole);
  // With a = 1, b = 1, k = 0.5 and a gain of 3 this is (2 + 1.5 - 0.5) / 4 = 0.75.
  return ((a + b) + gain * weighted - weighted) / divisor;
}

uint16_t qz_lx_lut_eval(const qz_lx_lut& lut, uint16_t value) {
  const curve_point* const points = lut.points.data();
  switch (lut.mode) {
    case qz_lx_lut_searched:
      return eval_searched(lut.points, value);
    case qz_lx_lut_uniform: {
      // The first two points set the spacing for all. With points at 100, 116, 132 and so on the
      // shift is 4, and 135 falls in the segment from 132.
      const int shift = floor_log2(points[1].x - points[0].x);
      return eval_segment(points + ((value - points[0].x) >> shift), value, shift);
    }
    case qz_lx_lut_doubling:
      if (value == 0) return points[0].y;
      // A value of 5 has the logarithm 2, so it uses point 3, which lies at 4, and a segment 4
      // long.
      return eval_segment(points + floor_log2(value) + 1, value, floor_log2(value));
    case qz_lx_lut_direct:
      return points[value].y;
    default:
      return value;
  }
}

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

uint16_t eval_searched(const qz_lx_lut& lut, int value) {
  int i = 0;
  while (i + 1 < lut.count && value > lut.x[i + 1]) i++;
  if (i + 1 >= lut.count) return lut.y[i];
  if (lut.x[i + 1] == lut.x[i]) return lut.y[i + 1];
  const float slope = float(lut.y[i + 1] - lut.y[i]) / float(lut.x[i + 1] - lut.x[i]);
  return uint16_t(round_half_away(slope * float(value - lut.x[i]) + float(lut.y[i])));
}

// In the segment from point i on, which is 2^shift long. The rise is rounded toward zero.
uint16_t eval_segment(const qz_lx_lut& lut, int value, int i, int shift) {
  if (value == lut.x[i]) return lut.y[i];
  const int64_t rise = lut.y[i + 1] - lut.y[i];
  return uint16_t(lut.y[i] + rise * (value - lut.x[i]) / (int64_t(1) << shift));
}

int floor_log2(int value) { return std::bit_width(unsigned(value) | 1) - 1; }

}  // namespace

int32_t round_half_away(double value) {
  return int32_t(value > 0 ? std::floor(value + 0.5) : std::ceil(value - 0.5));
}

float qz_lx_interp_linear(float x0, float x1, float y0, float y1, float x) {
  const float y = (y1 - y0) * (at_least_then_at_most(x, x0, x1) - x0) / (x1 - x0) + y0;
  return at_least_then_at_most(y, y0, y1);
}

float qz_lx_interp_log(float x0, float x1, float y0, float y1, float x) {
  return std::pow(10.0f, qz_lx_interp_linear(x0, x1, std::log10(y0), std::log10(y1), x));
}

float qz_lx_noise_model_factor(float a, float b, float k, float gain) {
  const float weighted = std::max(k, 0.0f) * a;
  gain = std::max(gain, 1.0f);
  const float whole = b + a * gain;
  const float divisor = std::copysign(std::max(std::abs(whole), least_noise_deviation), whole);
  return ((a + b) + gain * weighted - weighted) / divisor;
}

uint16_t qz_lx_lut_eval(const qz_lx_lut& lut, uint16_t value) {
  switch (lut.mode) {
    case qz_lx_lut_searched:
      return eval_searched(lut, value);
    case qz_lx_lut_uniform: {
      const int shift = floor_log2(lut.x[1] - lut.x[0]);
      return eval_segment(lut, value, (value - lut.x[0]) >> shift, shift);
    }
    case qz_lx_lut_doubling:
      if (value == 0) return lut.y[0];
      return eval_segment(lut, value, floor_log2(value) + 1, floor_log2(value));
    case qz_lx_lut_direct:
      return lut.y[value];
    default:
      return value;
  }
}

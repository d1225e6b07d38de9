// The small functions of one number that the stages share. Their roundings and the order of their
// limits decide results.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "base/pixel_loop.h"

// value / 2^shift to the nearest integer, ties to the even one. `shift` is 0 to the bits of Wide
// less two. The kit has its own, round_half_even: its level sources share no inline function.
template <class Wide>
LX_INLINE constexpr Wide qz_lx_round_shift(Wide value, int shift) {
  if (shift == 0) return value;
  const Wide half = Wide(1) << (shift - 1);
  const Wide quotient = value >> shift;
  const Wide rest = value & (half - 1 + half);
  return quotient + (rest > half - (quotient & 1));
}

// `base` with weight / 2^shift of it replaced by as much of `other`. Each part is rounded by
// itself.
LX_INLINE constexpr int32_t blended_sample(int32_t base, int32_t other, int32_t weight, int shift) {
  return base + qz_lx_round_shift(other * weight, shift) - qz_lx_round_shift(base * weight, shift);
}

// a * b / 32768, rounded likewise, in steps that vector code makes in lanes of 16 bits.
LX_INLINE constexpr int16_t q15_product(int16_t a, int16_t b) {
  const int16_t high = a * b >> 16;
  const uint16_t low = uint32_t(uint16_t(a)) * uint16_t(b);
  const int16_t quotient = 2 * high + (low >> 15);
  return quotient + (int16_t(low & 0x7fff) > int16_t(0x4000 - (quotient & 1)));
}

// Limits a value to -highest - 1 ... highest.
LX_INLINE constexpr int32_t qz_lx_saturate(int32_t value, int32_t highest) {
  return value > highest ? highest : value < -highest - 1 ? -highest - 1 : value;
}

// To the nearest integer, halves away from zero: the rounding of tables while they are built.
int32_t round_half_away(double value);

// The line from (x0, y0) to (x1, y1), held at its ends. Where y0 > y1 the result is always y1.
float qz_lx_interp_linear(float x0, float x1, float y0, float y1, float x);

// The same between the logarithms of y0 and y1.
float qz_lx_interp_log(float x0, float x1, float y0, float y1, float x);

// A model of noise may pass through zero. Its deviation counts as no nearer to that than this.
constexpr float least_noise_deviation = 1e-5f;

// For noise of deviation a * gain + b: the part of it that is left when only the share k counts of
// what a gain above 1 adds.
float qz_lx_noise_model_factor(float a, float b, float k, float gain);

// How the points of a curve are spaced, and so how its value is found. Only the first has a caller
// beside the tests.
enum qz_lx_lut_mode : int32_t {
  qz_lx_lut_searched = 0,  // in any rising order
  qz_lx_lut_uniform = 1,   // a power of two apart
  qz_lx_lut_doubling = 2,  // point i + 1 lies at 2^i
  qz_lx_lut_direct = 3,    // point i lies at i
};

struct curve_point {
  uint16_t x, y;
};

// A curve through points, straight between them.
struct qz_lx_lut {
  std::span<const curve_point> points;
  int32_t mode;  // a qz_lx_lut_mode; with any other the curve is the identity
};

// A curve must span `value`; only a searched one keeps its last value beyond its last point.
uint16_t qz_lx_lut_eval(const qz_lx_lut& lut, uint16_t value);

// entry(0) ... entry(Count - 1)
template <int Count, class Entry>
std::array<uint16_t, Count> tabulate(const Entry& entry) {
  std::array<uint16_t, Count> table;
  for (int i = 0; i < Count; i++) table[i] = entry(i);
  return table;
}

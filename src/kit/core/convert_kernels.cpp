// The conversion kernels.
#include "kit/core/control.h"
#include "kit/core/convert.h"
#include "kit/core/convert_rules.h"
#include "kit/core/rounding.h"
#include "kit/core/rows.h"

namespace LEVEL {
namespace {

template <layout pixels = c1, class S, class D, class Rule>
void apply(const S* src, D* dst, ptrdiff_t len, Rule rule) {
  map_elements<pixels>(len, 1, rule, rows(dst, 0), rows(src, 0));
}

template <layout pixels, class S, class D, class Length, class... Hint>
void convert(const S* src, D* dst, Length len, Hint...) {
  apply<pixels>(src, dst, len, same_value<S, D>);
}

template <layout pixels, class S>
void scale(const S* src, uint8_t* dst, uint32_t len) {
  apply<pixels>(src, dst, len, to_8u_nearest<S>);
}

template <layout pixels, class S>
void scale_fast(const S* src, uint8_t* dst, uint32_t len) {
  apply<pixels>(src, dst, len, to_8u_fast<S>);
}

template <layout pixels, class Params>
void scale_float(const float* src, uint8_t* dst, uint32_t len, const Params* params) {
  apply<pixels>(src, dst, len, [given = *params](float x) {
    const float limited = max(given.lo, min(given.hi, x));
    return pixel_by_mode<uint8_t>(limited * given.factor + given.bias);
  });
}

template <class D>
void round_scaled(const float* src, D* dst, int len, int roundMode, int scale) {
  const float factor = ruk_pow2_32f(scale);
  const auto rule = [=](float x) { return x == x ? pixel_by_mode<D>(x * factor) : D(0); };
  const uint32_t toward_zero = roundMode == ruk_round_zero ? rounding_bits : 0;
  with_control({.set = toward_zero, .cleared = rounding_bits, .restored = invalid_flag},
               [=] { apply(src, dst, len, rule); });
}

template <class D>
void round_away(const float* src, D* dst, int len, int scale) {
  const float factor = ruk_pow2_32f(scale);
  const float least = hidden<float>(lowest<D>);
  const float most = hidden<float>(highest<D>);
  const auto rule = [=](float x) {
    const float scaled = sizeof(D) == 2 && x != x ? 0 : x * factor;
    return D(int_half_away_unchecked(max(least, min(most, scaled))));
  };
  with_control({.cleared = rounding_bits, .restored = invalid_flag},
               [=] { apply(src, dst, len, rule); });
}

void divide_away(const int64_t* src, int32_t* dst, int len, int scale) {
  apply(src, dst, len, [=](int64_t x) {
    return saturate<int32_t>(shift_right(x, scale, ruk_round_nearest_away));
  });
}

// The bits of a half are the upper ones of a float that is 2^112 times smaller.
float float_of(uint16_t half) {
  const uint32_t sign = half & 0x8000;
  const uint32_t magnitude = half & 0x7FFF;
  const uint32_t infinity = magnitude < 0x7C00 ? 0 : 0x7F800000;
  return __builtin_bit_cast(float, sign << 16 | magnitude << 13 | infinity) * 0x1p112f;
}

uint16_t half_of(float x, bool toward_zero) {
  const float magnitude = __builtin_fabsf(x);
  const bool is_finite = magnitude < __builtin_inff();
  // Too large a number becomes infinite or, where fractions are cut off, the largest half.
  const float most = toward_zero && is_finite ? 0x1.FFFFFEp15f : 0x1p16f;
  const uint32_t bits = __builtin_bit_cast(uint32_t, min(magnitude, most) * 0x1p-112f);
  const uint32_t half = toward_zero ? bits >> 13 & 0x7FFF : min(round_half_even(bits, 13), 0x7FFFu);
  return uint16_t(half | (__builtin_signbit(x) ? 0x8000 : 0));
}

template <class S>
void to_half(const S* src, uint16_t* dst, int len, int roundMode) {
  apply(src, dst, len, [=](S x) { return half_of(x, roundMode == ruk_round_zero); });
}

void half_to_32f(const uint16_t* src, float* dst, int len) { apply(src, dst, len, float_of); }

void half_to_16s(const uint16_t* src, int16_t* dst, int len, int roundMode, int scale) {
  // From these scales on nothing changes any more.
  const float factor = ruk_pow2_32f(clamp(scale, -100, 100));
  apply(src, dst, len, [=](uint16_t half) {
    const float value = float_of(half) * factor;
    if (value != value) return int16_t(0);
    return roundMode == ruk_round_zero ? saturate<int16_t>(value) : pixel_by_mode<int16_t>(value);
  });
}

}  // namespace
}  // namespace LEVEL

#include "kit/core/convert_kernels.h"

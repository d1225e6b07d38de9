// The conversion kernels.
#include "kit/core/control.h"
#include "kit/core/convert.h"
#include "kit/core/convert_rules.h"
#include "kit/core/rounding.h"
#include "kit/core/rows.h"

namespace LEVEL {
namespace {

// Each kernel here is a rule for one element, which apply runs over a single row with
// map_elements; that is why the row steps are 0. The header included at the end ties these
// templates to the kernel names. Rules that round by the thread's mode take it as they find it,
// except in round_scaled and round_away, which set it around the whole loop.
template <layout pixels = c1, class S, class D, class Rule>
void apply(const S* src, D* dst, ptrdiff_t len, Rule rule) {
  map_elements<pixels>(len, 1, rule, rows(dst, 0), rows(src, 0));
}

// Hint takes up the extra `nonTemporal` argument of the widening rows, so one template fits both
// signatures.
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
  // Cheaper than the rule in scale, but sometimes 1 too high: of 16 unsigned bits, 128 becomes 1
  // here and 0 there.
  apply<pixels>(src, dst, len, to_8u_fast<S>);
}

template <layout pixels, class Params>
void scale_float(const float* src, uint8_t* dst, uint32_t len, const Params* params) {
  // The parameters are captured by value, so bytes stored to `dst` cannot change them during the
  // loop.
  apply<pixels>(src, dst, len, [given = *params](float x) {
    const float limited = max(given.lo, min(given.hi, x));
    return pixel_by_mode<uint8_t>(limited * given.factor + given.bias);
  });
}

template <class D>
void round_scaled(const float* src, D* dst, int len, int roundMode, int scale) {
  const float factor = ruk_pow2_32f(scale);
  const float least = hidden<float>(lowest<D>);
  const float most = hidden<float>(highest<D>);
  const auto rule = [=](float x) {
    // Where D has no sign, the lower limit makes a 0 of what is not a number.
    const float scaled = std::is_signed_v<D> && x != x ? 0 : x * factor;
    // The limits come before the conversion, as a float beyond the range of int has no valid
    // result there.
    return D(int_by_mode(confine(scaled, least, most)));
  };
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
    // In 8 bits, what is not a number passes on to min, which yields `most`.
    const float scaled = sizeof(D) == 2 && x != x ? 0 : x * factor;
    return D(int_half_away_unchecked(max(least, min(most, scaled))));
  };
  with_control({.cleared = rounding_bits, .restored = invalid_flag},
               [=] { apply(src, dst, len, rule); });
}

void divide_away(const int64_t* src, int32_t* dst, int len, int scale) {
  apply(src, dst, len, [=](int64_t x) {
    // With a scale of 1, 5 becomes 3 and -5 becomes -3. Saturation comes last, on the shifted
    // 64-bit value.
    return saturate<int32_t>(shift_right(x, scale, ruk_round_nearest_away));
  });
}

// The bits of a half are the upper ones of a float that is 2^112 times smaller.
float float_of(uint16_t half) {
  // The shift brings copies of the sign, of which the mask keeps one.
  const uint32_t bits = int16_t(half) << 13 & 0x8FFFE000;
  const uint32_t infinity = (bits & 0x0F800000) == 0x0F800000 ? 0x7F800000 : 0;
  // 0x3C00 shifts to 0x07800000, which is 2^-112, and the product is 1. The multiplication also
  // makes normal floats of the smallest halves.
  return __builtin_bit_cast(float, bits | infinity) * 0x1p112f;
}

template <class S>
void to_half(const S* src, uint16_t* dst, int len, int roundMode) {
  const bool toward_zero = roundMode == ruk_round_zero;
  const float infinite = hidden(0x1p16f);
  apply(src, dst, len, [=](float x) {
    const float magnitude = __builtin_fabsf(x);
    // Limiting to 2^16 gives infinity the bits 0x0F800000, which shift to 0x7C00, the infinite
    // half.
    const uint32_t bits = __builtin_bit_cast(uint32_t, min(magnitude, infinite) * 0x1p-112f);
    const uint32_t odd = bits >> 13 & 1;
    // Adding 0x0FFF carries only above a tie of 0x1000; the odd bit lets a tie carry too, so it
    // ends on an even half.
    const int32_t half = toward_zero ? bits >> 13 & 0x7FFF : (bits + 0x0FFF + odd) >> 13;
    // Where fractions are cut off, too large a number becomes the largest half.
    const int32_t most = toward_zero && magnitude < __builtin_inff() ? 0x7BFF : 0x7FFF;
    const uint32_t sign = __builtin_bit_cast(uint32_t, x) >> 16 & 0x8000;
    return uint16_t(min(half, most) | sign);
  });
}

void half_to_32f(const uint16_t* src, float* dst, int len) { apply(src, dst, len, float_of); }

void half_to_16s(const uint16_t* src, int16_t* dst, int len, int roundMode, int scale) {
  // From these scales on nothing changes any more.
  const float factor = ruk_pow2_32f(clamp(scale, -100, 100));
  const float least = hidden<float>(lowest<int16_t>);
  const float most = hidden<float>(highest<int16_t>);
  apply(src, dst, len, [=](uint16_t half) {
    const float value = confine(float_of(half) * factor, least, most);
    const int rounded = roundMode == ruk_round_zero ? int(value) : int_by_mode(value);
    const bool is_number = (half & 0x7FFF) <= 0x7C00;
    return int16_t(is_number ? rounded : 0);
  });
}

}  // namespace
}  // namespace LEVEL

#include "kit/core/convert_kernels.h"

// The natural logarithm of floats: from the standard library at level sse2, from a table and a
// cubic at level sse3, and from one polynomial above it.
#include "kit/arith/float_bits.h"
#include "kit/arith/floats.h"
#include "kit/core/checks.h"
#include "kit/core/control.h"
#include "kit/core/level.h"
#include "kit/core/rows.h"

namespace LEVEL {
namespace {

constexpr int fraction_bits = 23;
constexpr uint32_t fraction_mask = (1 << fraction_bits) - 1;

// A positive normal number as significand * 2^exponent, the significand in [least, 2 * least).
struct reduced {
  float significand;
  float exponent;

  reduced(float x, float least) {
    const int32_t above = bits_of(x) - bits_of(least);
    significand = float_of((above & fraction_mask) + bits_of(least));
    exponent = above >> fraction_bits;
  }
};

// The logarithms and reciprocals of evenly spaced points from 1 to 2. A logarithm is high + low;
// `high` has so few bits that its product with an exponent is exact.
struct logarithm_table {
  static constexpr int intervals = 64;
  struct {
    float high, low, reciprocal;
  } at[intervals + 1];
};

constexpr logarithm_table table = [] {
  logarithm_table made = {};
  for (int k = 0; k <= made.intervals; k++) {
    const double point = 1 + double(k) / made.intervals;
    const long double logarithm = __builtin_logl(point);
    const float high = __builtin_roundl(logarithm * 0x1p16) * 0x1p-16;
    made.at[k] = {high, float(logarithm - high), float(1 / point)};
  }
  return made;
}();

// The logarithm of the nearest point, and a cubic for the rest.
float by_table(float x) {
  const auto [significand, exponent] = reduced(x, 1);
  const int k = (int((significand - 1) * (2 * table.intervals)) + 1) / 2;
  const auto& nearest = table.at[k];
  const auto& two = table.at[table.intervals];
  const float rest = (significand - (1 + float(k) / table.intervals)) * nearest.reciprocal;
  const float cubic = (0.33334362506866455f * rest - 0.5000114440917969f) * rest * rest;
  const float low = exponent * two.low + nearest.low;
  const float high = exponent * two.high + nearest.high;
  return cubic + low + rest + high;
}

// ln(1 + f) = f + f^2 * polynomial(f) for f within 1/3 of 0.
float by_polynomial(float x) {
  constexpr float ln_2 = 0.6931471824645996f;
  constexpr float coefficients[] = {-0.15177205204963684f,
                                    0.16964881122112274f,
                                    -0.16462457180023193f,
                                    0.19822503626346588f,
                                    -0.25004664063453674f,
                                    0.33336564898490906f,
                                    -0.5f};
  const auto [significand, exponent] = reduced(x, 2.f / 3);
  const float f = significand - 1;
  float polynomial = 0;
  for (float coefficient : coefficients) polynomial = multiply_add(polynomial, f, coefficient);
  return multiply_add(exponent, ln_2, multiply_add(polynomial * f, f, f));
}

// Of a positive number or a NaN.
float logarithm(float x) {
  if (is_baseline) {
    const bool quiet = (bits_of(x) & bits_of(quiet_nan)) == bits_of(quiet_nan);
    return quiet ? quiet_nan : __builtin_log(x);
  }
  if (is_positive_normal(x)) return cpu == ruk_cpu_sse3 ? by_table(x) : by_polynomial(x);
  if (!__builtin_isfinite(x)) return x * x;  // infinity stays, a NaN becomes quiet
  constexpr float ln_smallest_normal = -87.3365478515625f;
  if (cpu == ruk_cpu_sse3) return by_table(x / smallest_normal) + ln_smallest_normal;
  return __builtin_log(x);
}

ruk_status logarithm_row(ptrdiff_t length, element<float>* to, const element<float>* from) {
  ruk_status status = rukStsNoErr;
  for (ptrdiff_t x = 0; x < length; x++) {
    const float argument = from[x];
    if (argument <= 0) {
      const bool zero = argument == 0;
      if (!is_baseline || !status) status = zero ? rukStsLnZeroArg : rukStsLnNegArg;
      to[x] = zero ? -infinity : invalid_nan;
    } else {
      to[x] = logarithm(argument);
    }
  }
  return status;
}

}  // namespace

ruk_status ruk_ln_32f(const float* src, float* dst, int len) {
  if (ruk_status status = check_vectors(len, src, dst)) return status;
  const auto logarithms = [=] { return logarithm_row(len, dst, src); };
  if (is_baseline) return logarithms();
  // No flag of the call reaches the caller; one who masks all exceptions loses the old ones too.
  constexpr uint32_t error_flags = invalid_flag | zero_divide_flag | range_flags;
  if (exceptions_are_masked()) clear_flags(error_flags);
  __builtin_ia32_fnclex();  // the flags of the x87 unit
  return with_control({.set = exception_masks, .restored = error_flags | inexact_flag}, logarithms);
}

}  // namespace LEVEL

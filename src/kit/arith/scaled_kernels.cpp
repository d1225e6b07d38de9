// The kernels of fixed-point arithmetic on vectors. Each rule is so precise that no other result is
// taken for a tie.
#include "kit/core/control.h"
#include "kit/core/convert.h"
#include "kit/core/level.h"
#include "kit/core/rounding.h"
#include "kit/core/rows.h"

namespace LEVEL {
namespace {

using complex = ruk_complex<int16_t>;

// 2^-scale. Beyond these scales no result changes.
float factor_of(int scale) { return ruk_pow2_32f(clamp(scale, -64, 64)); }

// Stores rule(src...), rounded half to even.
template <class Rule, class T, class... S>
void map_vector(int len, Rule rule, T* dst, const S*... src) {
  using Part = std::conditional_t<std::is_class_v<T>, int16_t, T>;
  const double most = hidden<double>(highest<Part>);
  const auto rounded = [=]<class Real>(Real x) { return pixel_by_mode<Part>(x, Real(most)); };
  const auto rounded_rule = [=](S... x) {
    const auto result = rule(x...);
    if constexpr (std::is_class_v<T>) {
      return T{rounded(result.re), rounded(result.im)};
    } else {
      return rounded(result);
    }
  };
  with_control(as_integers, [=] { map(len, 1, rounded_rule, rows(dst, 0), rows(src, 0)...); });
}

// Whether a test holds for any element. Neither this loop with a bool nor one that also applied a
// rule would be vectorised.
template <class Test, class T>
bool any_of(int len, Test test, const T* src) {
  const element<T>* const from = src;
  uint8_t found = 0;
  for (ptrdiff_t x = 0; x < len; x++) found |= test(from[x]);
  return found;
}

constexpr auto is_zero = []<class T>(T x) {
  if constexpr (std::is_class_v<T>) {
    return (x.re | x.im) == 0;
  } else {
    return x == 0;
  }
};

// A quotient that rounds to the right T where numbers are rounded to nearest. The plain one may lie
// closer to a tie than its type can tell, unless that `tells_ties`.
template <class T, class Real>
Real quotient(Real dividend, Real divisor, bool tells_ties) {
  const Real estimate = dividend / divisor;
  if (tells_ties) return estimate;
  // Its upper half is taken off, and the rest rounded by itself. Sums with these numbers are
  // rounded to integers, and to multiples of the upper half's unit.
  constexpr Real to_integer = 1.5 / std::numeric_limits<Real>::epsilon();
  constexpr Real to_upper = to_integer * (1 << 4 * sizeof(T));
  const Real upper = estimate + to_upper - to_upper;
  const Real lower = (dividend - upper * divisor) / divisor;
  return upper + (lower + to_integer - to_integer);
}

template <class T, class Dividend>
ruk_status divide(const T* divisor, const Dividend* dividend, T* dst, int len, int scale) {
  using Real = std::conditional_t<sizeof(Dividend) == 4, double, float>;
  const Real factor = factor_of(scale);
  const Real instead_of_zero = factor * Real(0x1p-32);  // saturates the quotient
  // A type tells ties with twice the bits of T, or with two more than a scaled dividend has.
  constexpr int digits = std::numeric_limits<Real>::digits;
  const bool tells_ties =
      digits >= 16 * int(sizeof(T)) || scale >= 8 * int(sizeof(Dividend)) + 2 - digits;
  const auto rule = [=](Real a, Real b) {
    return quotient<T>(a * factor, b == 0 ? instead_of_zero : b, tells_ties);
  };
  const bool by_zero = any_of(len, is_zero, divisor);
  map_vector(len, rule, dst, dividend, divisor);
  return by_zero ? rukStsDivByZero : rukStsNoErr;
}

ruk_complex<double> complex_quotient(complex dividend, complex divisor, double factor) {
  const double re = divisor.re;
  const double im = divisor.im;
  const double reciprocal = factor / max(re * re + im * im, 1.0);
  return {(dividend.re * re + dividend.im * im) * reciprocal,
          (dividend.im * re - dividend.re * im) * reciprocal};
}

ruk_status divide(const complex* divisor, const complex* dividend, complex* dst, int len,
                  int scale) {
  const float factor = factor_of(scale);
  const auto rule = [=](complex a, complex b) { return complex_quotient(a, b, factor); };
  const bool by_zero = any_of(len, is_zero, divisor);
  map_vector(len, rule, dst, dividend, divisor);
  return by_zero ? rukStsDivByZero : rukStsNoErr;
}

template <class T>
void divide_by(const T* src, T value, T* dst, int len, int scale) {
  const float factor = factor_of(scale);
  // The loop divides once. Outside the rule, a value of 0 would raise an exception.
  const auto rule = [=](T x) { return x * (factor / value); };
  map_vector(len, rule, dst, src);
}

void divide_by(const complex* src, complex value, complex* dst, int len, int scale) {
  const float factor = factor_of(scale);
  const auto rule = [=](complex z) { return complex_quotient(z, value, factor); };
  map_vector(len, rule, dst, src);
}

ruk_status divide_value(const uint16_t* src, uint16_t value, uint16_t* dst, int len) {
  const auto rule = [=](float x) { return value / x; };  // by 0 infinity or NaN, which saturate
  const bool by_zero = any_of(len, is_zero, src);
  map_vector(len, rule, dst, src);
  return by_zero ? rukStsDivByZero : rukStsNoErr;
}

// The root of x divided by 2^scale, which is -16 to 33, to the nearest integer. No float tells all
// ties among such roots from their neighbours, so integers do. Next to a whole number the estimate
// may lie on its other side, which is as good.
float rounded_root(int64_t x, int scale) {
  const double estimate = __builtin_sqrt(x) * factor_of(scale);
  const int64_t whole = min<double>(estimate, highest<int16_t>);
  // Both times 4^(scale + 1) or, if the scale is negative, times 4.
  const __int128 square = __int128(x) << 2 * (1 - min(scale, 0));
  const __int128 square_of_tie = __int128((2 * whole + 1) * (2 * whole + 1)) << 2 * max(scale, 0);
  return whole + (square + whole % 2 > square_of_tie);
}

template <class T>
ruk_status roots(const T* src, int16_t* dst, int len, int scale) {
  const bool negative = any_of(len, [](T x) { return x < 0; }, src);
  if constexpr (sizeof(T) == 8) {
    const int least_or_most = clamp(scale, -16, 33);  // beyond these no result changes
    const auto rule = [=](T x) { return rounded_root(max<T>(x, 0), least_or_most); };
    map_vector(len, rule, dst, src);
  } else {
    const double factor = factor_of(scale);
    const auto rule = [=](T x) { return __builtin_sqrt(max<T>(x, 0)) * factor; };
    map_vector(len, rule, dst, src);
  }
  return negative ? rukStsSqrtNegArg : rukStsNoErr;
}

// The smaller part is a quotient: as the root of a difference it would lose its last digits.
ruk_complex<double> root(complex z, double factor) {
  const double re = z.re;
  const double im = z.im;
  const double size = __builtin_sqrt(re * re + im * im);
  const double greater = __builtin_sqrt((size + __builtin_fabs(re)) / 2);
  const double smaller = im / max(2 * greater, 1.0);
  if (re >= 0) return {greater * factor, smaller * factor};
  return {__builtin_fabs(smaller) * factor, __builtin_copysign(greater, im) * factor};
}

void complex_roots(const complex* src, complex* dst, int len, int scale) {
  const float factor = factor_of(scale);
  const auto rule = [=](complex z) { return root(z, factor); };
  map_vector(len, rule, dst, src);
}

void unscaled_complex_roots(const complex* src, complex* dst, int len) {
  complex_roots(src, dst, len, 0);
}

float square(uint8_t x, float factor) { return x * x * factor; }

ruk_complex<double> square(complex z, double factor) {
  const double re = z.re;
  const double im = z.im;
  return {(re * re - im * im) * factor, 2 * re * im * factor};
}

template <class T>
void squares(const T* src, T* dst, int len, int scale) {
  const float factor = factor_of(scale);
  const auto rule = [=](T x) { return square(x, factor); };
  map_vector(len, rule, dst, src);
}

}  // namespace
}  // namespace LEVEL

#include "kit/arith/scaled_kernels.h"

// The kernels of fixed-point arithmetic on vectors. Each rule computes in the type of its `factor`,
// which is wide enough to tell any other result from a tie.
#include "kit/core/convert.h"
#include "kit/core/level.h"
#include "kit/core/rounding.h"
#include "kit/core/rows.h"

namespace LEVEL {
namespace {

using complex = ruk_complex<int16_t>;

complex complex_half_even(double re, double im) {
  return {pixel_half_even<int16_t>(re), pixel_half_even<int16_t>(im)};
}

// 2^-scale. Beyond these scales no result changes.
float factor_of(int scale) { return ruk_pow2_32f(clamp(scale, -64, 64)); }

template <class Rule, class T, class... S>
void map_vector(int len, Rule rule, T* dst, const S*... src) {
  map(len, 1, rule, rows(dst, 0), rows(src, 0)...);
}

template <class T>
bool is_zero(T x) {
  return x == 0;
}
bool is_zero(complex z) { return (z.re | z.im) == 0; }

template <class T>
T quotient(int32_t dividend, int32_t divisor, long double factor) {
  return pixel_half_even<T>(divisor ? dividend * factor / divisor : dividend * 0x1p32L);
}

template <class T>
T quotient(complex dividend, complex divisor, double factor) {
  const double re = divisor.re;
  const double im = divisor.im;
  const double reciprocal = factor / max(re * re + im * im, 1.0);
  return complex_half_even((dividend.re * re + dividend.im * im) * reciprocal,
                           (dividend.im * re - dividend.re * im) * reciprocal);
}

template <class T, class Dividend>
ruk_status divide(const T* divisor, const Dividend* dividend, T* dst, int len, int scale) {
  const float factor = factor_of(scale);
  bool by_zero = false;
  const auto rule = [=, &by_zero](Dividend a, T b) {
    by_zero |= is_zero(b);
    return quotient<T>(a, b, factor);
  };
  map_vector(len, rule, dst, dividend, divisor);
  return by_zero ? rukStsDivByZero : rukStsNoErr;
}

template <class T>
void divide_by(const T* src, T value, T* dst, int len, int scale) {
  const float factor = factor_of(scale) / value;
  const auto rule = [=](T x) { return pixel_half_even<T>(x * factor); };
  map_vector(len, rule, dst, src);
}

void divide_by(const complex* src, complex value, complex* dst, int len, int scale) {
  const float factor = factor_of(scale);
  const auto rule = [=](complex z) { return quotient<complex>(z, value, factor); };
  map_vector(len, rule, dst, src);
}

ruk_status divide_value(const uint16_t* src, uint16_t value, uint16_t* dst, int len) {
  bool by_zero = false;
  const auto rule = [=, &by_zero](uint16_t x) {
    by_zero |= x == 0;
    return x ? pixel_half_even<uint16_t>(float(value) / x) : highest<uint16_t>;
  };
  map_vector(len, rule, dst, src);
  return by_zero ? rukStsDivByZero : rukStsNoErr;
}

template <class T>
ruk_status roots(const T* src, int16_t* dst, int len, int scale) {
  const long double factor = factor_of(scale);
  bool negative = false;
  const auto rule = [=, &negative](T x) {
    negative |= x < 0;
    return pixel_half_even<int16_t>(__builtin_sqrtl(max<T>(x, 0)) * factor);
  };
  map_vector(len, rule, dst, src);
  return negative ? rukStsSqrtNegArg : rukStsNoErr;
}

// The smaller part is a quotient: as the root of a difference it would lose its last digits.
complex root(complex z, double factor) {
  const double re = z.re;
  const double im = z.im;
  const double size = __builtin_sqrt(re * re + im * im);
  const double greater = __builtin_sqrt((size + __builtin_fabs(re)) / 2);
  const double smaller = im / max(2 * greater, 1.0);
  if (re >= 0) return complex_half_even(greater * factor, smaller * factor);
  return complex_half_even(__builtin_fabs(smaller) * factor,
                           __builtin_copysign(greater, im) * factor);
}

void complex_roots(const complex* src, complex* dst, int len, int scale) {
  const float factor = factor_of(scale);
  const auto rule = [=](complex z) { return root(z, factor); };
  map_vector(len, rule, dst, src);
}

void unscaled_complex_roots(const complex* src, complex* dst, int len) {
  complex_roots(src, dst, len, 0);
}

uint8_t square(uint8_t x, float factor) { return pixel_half_even<uint8_t>(x * x * factor); }

complex square(complex z, double factor) {
  const double re = z.re;
  const double im = z.im;
  return complex_half_even((re * re - im * im) * factor, 2 * re * im * factor);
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

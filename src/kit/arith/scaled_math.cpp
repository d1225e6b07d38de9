// The scaled functions whose exact result is no integer: quotient, square root and exponential.
#include "kit/arith/float_bits.h"
#include "kit/arith/scaled.h"
#include "kit/core/checks.h"
#include "kit/core/control.h"
#include "kit/core/level.h"
#include "kit/core/rows.h"

namespace LEVEL {
namespace {

// Added to every divisor: too small to change any but 0, whose quotients it saturates.
constexpr float instead_of_zero = 0x1p-90f;

// dividend / (divisor * weight), for a power of two as the weight. A quotient that is no tie lies
// further from one than double precision errs.
uint16_t plain_quotient(uint16_t dividend, uint16_t divisor, double weight) {
  double quotient = min(dividend / (divisor * weight + instead_of_zero), 65535.0);
  if (is_baseline) {
    // This level rounds what it has cut to 16 bits of fraction.
    const double whole = int32_t(quotient);
    quotient = whole + int32_t((quotient - whole) * 0x1p16) * 0x1p-16;
  }
  return __builtin_irint(quotient);
}

// The same in single precision: the even integer next to an estimate, plus the rounded quotient of
// the remainder, which a fused multiply-add gives exactly. The reciprocal is a little short, so
// that a tie stays at the even integer, but by less than any other quotient lies from a tie.
uint16_t fused_quotient(uint16_t dividend, uint16_t divisor, float weight) {
  // Sums with these numbers are rounded to integers and to even integers.
  constexpr float to_integer = 0x1p23f;
  constexpr float to_even = 0x1p24f;
  const float weighted = multiply_add<float>(divisor, weight, instead_of_zero);
  const float reciprocal = (1 - 0x1p-21f) / weighted;
  const float even = multiply_add<float>(dividend, reciprocal, to_even) - to_even;
  const float remainder = multiply_add<float>(-even, weighted, dividend);
  const float nearest = multiply_add(remainder, reciprocal, even + to_integer);
  return min(bits_of(nearest), bits_of(to_integer + UINT16_MAX));
}

// The root times a power of two.
uint16_t plain_root(uint16_t x, double factor) {
  return __builtin_irint(min(__builtin_sqrt(x) * factor, 65535.0));
}

// The same in single precision. The remainder tells whether the root is exact; if not, it becomes
// the odd one of the two floats around it, which cannot be taken for an integer or a tie.
uint16_t fused_root(uint16_t x, float factor) {
  const float root = __builtin_sqrtf(x);
  const float remainder = multiply_add<float>(-root, root, x);
  const float odd = from_bits((bits_of(root) - (remainder < 0)) | (remainder != 0));
  return __builtin_irintf(min(odd * factor, 65535.f));
}

// e^x * factor. What is no number, a product of 0 and infinity, saturates.
int16_t exponential(int x, double factor) {
  const double product = __builtin_exp(x) * factor;
  return product <= INT16_MAX ? int16_t(product + 0.5) : INT16_MAX;
}

}  // namespace

ruk_status ruk_div_16u_c1_sfs(const uint16_t* src1, int src1Step, const uint16_t* src2,
                              int src2Step, uint16_t* dst, int dstStep, ruk_size roi, int scale) {
  const rows divisors(src1, src1Step);
  const rows dividends(src2, src2Step);
  const rows quotients(dst, dstStep);
  if (ruk_status status = check_images<steps::any>(roi, divisors, dividends, quotients)) {
    return status;
  }
  // Beyond these scales no result changes.
  const float weight = __builtin_ldexpf(1, clamp(scale, -32, 17));
  ruk_status status = rukStsNoErr;
  const auto row = [&](ptrdiff_t length, element<uint16_t>* to, const element<uint16_t>* dividend,
                       const element<uint16_t>* divisor) {
    uint16_t least = UINT16_MAX;
#pragma GCC ivdep
    for (ptrdiff_t x = 0; x < length; x++) {
      least = min<uint16_t>(least, divisor[x]);
      to[x] = fuses ? fused_quotient(dividend[x], divisor[x], weight)
                    : plain_quotient(dividend[x], divisor[x], weight);
    }
    if (least == 0) status = rukStsDivByZero;
  };
  // To the caller this is arithmetic on integers.
  with_control(without_exceptions,
               [&] { each_row(roi.width, roi.height, row, quotients, dividends, divisors); });
  return status;
}

ruk_status ruk_sqrt_16u_c1_sfs(const uint16_t* src, int srcStep, uint16_t* dst, int dstStep,
                               ruk_size roi, int scale) {
  // Beyond these scales no result changes.
  const float factor = __builtin_ldexpf(1, -clamp(scale, -16, 9));
  const auto root = [=](uint16_t x) {
    return fuses ? fused_root(x, factor) : plain_root(x, factor);
  };
  return checked_map<steps::rounded_down>(roi, root, rows(dst, dstStep), rows(src, srcStep));
}

ruk_status ruk_exp_16s_c1_sfs(const int16_t* src, int srcStep, int16_t* dst, int dstStep,
                              ruk_size roi, int scale) {
  const rows from(src, srcStep);
  const rows to(dst, dstStep);
  const double factor = __builtin_ldexp(1, -max(scale, -INT32_MAX));
  if (scale < -16 || scale > 16) {
    const auto evaluate = [=](int16_t x) { return exponential(x, factor); };
    return checked_map<steps::positive>(roi, evaluate, to, from);
  }
  // At the usual scales the results go from 0 to saturation within a few arguments.
  constexpr int16_t first = -13;
  constexpr int16_t last = 22;
  int table[last - first + 1];  // no instruction gathers elements of 16 bits
  for (int x = first; x <= last; x++) table[x - first] = exponential(x, factor);
  const auto look_up = [&](int16_t x) { return table[clamp(x, first, last) - first]; };
  return checked_map<steps::positive>(roi, look_up, to, from);
}

}  // namespace LEVEL

// The kernels of quotients and roots that are the same at every level.
#include "kit/arith/quotient_rules.h"
#include "kit/arith/root_rules.h"
#include "kit/core/control.h"
#include "kit/core/rounding.h"

namespace LEVEL {
namespace {

ruk_status divide_constant(const float* source, const float* value, float* destination,
                           int length) {
  constexpr int block = register_lanes;
  float dividends[quotient_block];
  fill_row<float>(quotient_block, dividends, constant_at(value));
  const auto estimate = [&](floats divisor) {
    return estimated_quotient(divisor, floats_at(dividends));
  };
  bool by_zero = false;
  for (ptrdiff_t x = 0; x < length;) {
    const group next = next_quotients(length - x, destination + x, dividends, source + x);
    if (next.count < block) {
      by_zero |= divide_row(next.count, destination + x, dividends, source + x);
      x += next.count;
      continue;
    }
    // To ask before every block where it lies would take a fifth longer where there are many zeros.
    while (length - x >= block) {
      // A 0 in one part of a block leaves the others estimated.
      x += map_blocks_while<quotient_block>(is_plain_divisor, length - x, estimate, destination + x,
                                            source + x);
      x += map_blocks_while<block>(is_plain_divisor, length - x, estimate, destination + x,
                                   source + x);
      if (length - x < block) break;
      by_zero |= divide_mixed_block<block>(destination + x, dividends, source + x);
      x += block;
    }
  }
  return by_zero ? rukStsDivByZero : rukStsNoErr;
}

template <class T>
ruk_status divide_complex(const ruk_complex<T>* divisor, const ruk_complex<T>* dividend,
                          ruk_complex<T>* destination, int length) {
  // A division by 0 might trap. The compiler would divide before it chooses if it knew this NaN, or
  // if the choice and the division were one expression.
  const T nan = hidden(T(quiet_nan));
  int by_zero = 0;
#pragma GCC ivdep
  for (ptrdiff_t x = 0; x < length; x++) {
    const auto [re, im] = divisor[x];
    const auto [a, b] = dividend[x];
    const T square = re * re + im * im;
    const T magnitude = square == 0 ? nan : square;
    const T reciprocal = 1 / magnitude;
    by_zero |= square == 0;
    destination[x] = {(re * a + im * b) * reciprocal, (re * b - im * a) * reciprocal};
  }
  return by_zero ? rukStsDivByZero : rukStsNoErr;
}

ruk_status take_roots(const double* source, double* destination, int length) {
  return with_control({.restored = invalid_flag}, [=] {
    const element<double>* const from = source;
    element<double>* const to = destination;
    int negative = 0;
#pragma GCC ivdep
    for (ptrdiff_t x = 0; x < length; x++) {
      negative |= from[x] < 0;
      to[x] = __builtin_sqrt(from[x]);
    }
    return negative ? rukStsSqrtNegArg : rukStsNoErr;
  });
}

void take_complex_roots(const ruk_complex<double>* source, ruk_complex<double>* destination,
                        int length) {
  for (ptrdiff_t x = 0; x < length; x++) {
    destination[x] = complex_root(source[x], source[x].im < 0);
  }
}

}  // namespace
}  // namespace LEVEL

#include "kit/arith/float_kernels.h"

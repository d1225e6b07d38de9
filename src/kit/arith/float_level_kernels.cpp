// The kernels of quotients and roots whose results depend on the level.
#include "kit/arith/float_bits.h"
#include "kit/arith/float_kernels.h"
#include "kit/arith/root_rules.h"
#include "kit/core/rows.h"

namespace LEVEL {
namespace {

constexpr bool groups_neighbours = cpu == ruk_cpu_ssse3;

constexpr int block = 8;

// The quotients of a block that share a division. The first two divisors are multiplied, then the
// other two, then these products.
constexpr int groupings[][2][4] = {{{0, 4, 2, 6}, {1, 5, 3, 7}}, {{0, 1, 2, 3}, {4, 5, 6, 7}}};

// From the reciprocal of the divisor, and rounded to a multiple of four units of the last place.
double quotient_of(double dividend, double reciprocal) {
  const double quotient = dividend * reciprocal;
  if (groups_neighbours) return quotient;
  const uint64_t bits = __builtin_bit_cast(uint64_t, quotient);
  return __builtin_bit_cast(double, (bits + 2) & ~uint64_t(3));
}

// Returns false if a number on the way has left the normal range. Then the quotients may be wrong.
bool divide_block(double* quotients, const element<double>* dividend,
                  const element<double>* divisor) {
  double reciprocals[block];
  int others = 0;
  for (const auto& at : groupings[groups_neighbours]) {
    const double a = divisor[at[0]];
    const double b = divisor[at[1]];
    const double c = divisor[at[2]];
    const double d = divisor[at[3]];
    const double ab = a * b;
    const double cd = c * d;
    const double abcd = ab * cd;
    const double per_abcd = 1 / abcd;
    const double per_ab = cd * per_abcd;
    const double per_cd = ab * per_abcd;
    reciprocals[at[0]] = b * per_ab;
    reciprocals[at[1]] = a * per_ab;
    reciprocals[at[2]] = d * per_cd;
    reciprocals[at[3]] = c * per_cd;
    others |= !__builtin_isnormal(ab) | !__builtin_isnormal(cd) | !__builtin_isnormal(abcd);
  }
#pragma GCC unroll 1
  for (int i = 0; i < block; i++) others |= !__builtin_isnormal(reciprocals[i]);
  if (others) return false;
  for (int i = 0; i < block; i++) quotients[i] = quotient_of(dividend[i], reciprocals[i]);
  // Each of the two steps could turn a very large quotient into infinity, and the second a tiny one
  // into 0.
  for (int i = 0; i < block; i++) {
    if (!__builtin_isnormal(quotients[i])) quotients[i] = dividend[i] / divisor[i];
  }
  return true;
}

// Divides a block or less. Returns whether a divisor was 0.
bool divide_piece(int count, element<double>* to, const element<double>* dividend,
                  const element<double>* divisor) {
  double quotients[block];
  bool by_zero = false;
  if (count < block || !divide_block(quotients, dividend, divisor)) {
    for (int i = 0; i < count; i++) {
      by_zero |= divisor[i] == 0;
      quotients[i] = divisor[i] == 0 ? dividend[i] * infinity : dividend[i] / divisor[i];
    }
  }
  copy_row<double>(count, to, quotients);
  return by_zero;
}

}  // namespace

ruk_status ruk_div_64f_kernel(const double* divisor, const double* dividend, double* destination,
                              int length) {
  const bool has_head = !groups_neighbours && reinterpret_cast<uintptr_t>(destination) % 16 != 0;
  bool by_zero = false;
  for (ptrdiff_t x = 0; x < length;) {
    const int count = x == 0 && has_head ? 1 : min<ptrdiff_t>(length - x, block);
    by_zero |= divide_piece(count, destination + x, dividend + x, divisor + x);
    x += count;
  }
  return by_zero ? rukStsDivByZero : rukStsNoErr;
}

void ruk_sqrt_32fc_kernel(const ruk_complex<float>* source, ruk_complex<float>* destination,
                          int length) {
  for (ptrdiff_t x = 0; x < length; x++) {
    const ruk_complex<float> z = source[x];
    const bool on_lower_side = cpu < ruk_cpu_sse41 && z.re < 0 && __builtin_signbit(z.im);
    destination[x] = complex_root(z, z.im < 0 || on_lower_side);
  }
}

}  // namespace LEVEL

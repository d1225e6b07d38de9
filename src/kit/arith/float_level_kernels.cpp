// The kernels of quotients and roots whose results depend on the level.
#include "kit/arith/float_bits.h"
#include "kit/arith/float_kernels.h"
#include "kit/arith/root_rules.h"
#include "kit/core/rounding.h"
#include "kit/core/rows.h"

namespace LEVEL {
namespace {

constexpr bool groups_neighbours = cpu == ruk_cpu_ssse3;

constexpr int block = 8;

// The quotients of a block that share a division. The first two divisors are multiplied, then the
// other two, then these products.
constexpr int groupings[][2][4] = {{{0, 4, 2, 6}, {1, 5, 3, 7}}, {{0, 1, 2, 3}, {4, 5, 6, 7}}};

// A number of each of the two groups.
typedef double pair __attribute__((vector_size(16)));
typedef uint64_t pair_bits __attribute__((vector_size(16)));

auto is_normal(pair x) {
  const pair magnitude = pair(pair_bits(x) & INT64_MAX);
  return (magnitude >= 0x1p-1022) & (magnitude < infinity);
}

// Returns false if a number on the way has left the normal range. Then the quotients may be wrong.
bool divide_block(double* quotients, const element<double>* dividend,
                  const element<double>* divisor) {
  const auto& [first, second] = groupings[groups_neighbours];
  const auto at = [&](auto from, int i) { return pair{from[first[i]], from[second[i]]}; };
  const pair a = at(divisor, 0), b = at(divisor, 1), c = at(divisor, 2), d = at(divisor, 3);
  const pair ab = a * b;
  const pair cd = c * d;
  const pair abcd = ab * cd;
  auto normal = is_normal(ab) & is_normal(cd) & is_normal(abcd);
  if (!(normal[0] & normal[1])) return false;  // a division by 0 might trap
  const pair per_abcd = 1 / abcd;
  const pair per_ab = cd * per_abcd;
  const pair per_cd = ab * per_abcd;
  const pair reciprocals[] = {b * per_ab, a * per_ab, d * per_cd, c * per_cd};
  for (int i = 0; i < 4; i++) {
    normal &= is_normal(reciprocals[i]);
    pair quotient = at(dividend, i) * reciprocals[i];
    // Rounded to a multiple of four units of the last place.
    if (!groups_neighbours) quotient = pair((pair_bits(quotient) + 2) & ~3);
    quotients[first[i]] = quotient[0];
    quotients[second[i]] = quotient[1];
  }
  return normal[0] & normal[1];
}

// No step raises an exception for any dividend, whichever the compiler takes first.
double quotient_by_zero(double dividend) {
  return dividend == 0 ? invalid_nan : dividend + __builtin_copysign(infinity, dividend);
}

// Divides a block or less. Returns whether a divisor was 0.
bool divide_piece(int count, element<double>* to, const element<double>* dividend,
                  const element<double>* divisor) {
  double quotients[block];
  const bool divided = count == block && divide_block(quotients, dividend, divisor);
  bool by_zero = false;
  for (int i = 0; i < count; i++) {
    // What is no normal number is divided exactly. It is mostly 0, but a very large quotient may
    // have become infinite, and a tiny one 0 when it was rounded.
    if (divided && __builtin_isnormal(quotients[i])) {
      to[i] = quotients[i];
    } else {
      by_zero |= divisor[i] == 0;
      // Hidden, or the compiler might divide by 0 first and choose then.
      to[i] = divisor[i] == 0 ? quotient_by_zero(dividend[i]) : dividend[i] / hidden(divisor[i]);
    }
  }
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

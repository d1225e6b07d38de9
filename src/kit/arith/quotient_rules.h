// Quotients of floats, refined from the processor's estimate of 1/x.
//
// A level cuts a row into groups by the address of the destination, and computes each group as a
// whole either from estimates or exactly. The two ways differ in the last bit. Whole blocks go by
// registers, all other groups element by element.
#pragma once

#include "kit/arith/float_bits.h"
#include "kit/arith/float_register.h"
#include "kit/core/level.h"
#include "kit/core/rounding.h"
#include "kit/core/rows.h"

namespace LEVEL {
namespace {

// How many floats lie between the start of a vector of `lanes` and this address.
ptrdiff_t lane_of(const element<float>* address, int lanes) {
  return reinterpret_cast<uintptr_t>(address) / sizeof(float) % lanes;
}

// The size of the next group of `left` elements: a head up to the next vector, a block, or the
// tail.
ptrdiff_t next_group(const element<float>* to, ptrdiff_t left, int lanes, ptrdiff_t block) {
  const ptrdiff_t lane = lane_of(to, lanes);
  return min(left, lane != 0 ? lanes - lane : block);
}

template <class Test>
bool all_of(const element<float>* from, ptrdiff_t count, Test test) {
  bool passed = true;
  for (ptrdiff_t i = 0; i < count; i++) passed &= test(from[i]);
  return passed;
}

struct group {
  ptrdiff_t count;
  bool estimated;
};

// These levels estimate every group of quotients that has no divisor of 0.
constexpr bool divides_in_small_groups = cpu == ruk_cpu_sse3 || cpu == ruk_cpu_sse41;

constexpr int quotient_block = cpu == ruk_cpu_ssse3 ? 16 : 8;

// The divisors with which a block is estimated.
constexpr auto is_plain_divisor = [](auto x) {
  if constexpr (cpu == ruk_cpu_ssse3) {
    return !(max(x, -x) <= smallest_normal);
  } else {
    return x != 0;
  }
};

// The next group, which is no block of plain divisors.
group next_quotients(ptrdiff_t left, const element<float>* to, const element<float>* dividend,
                     const element<float>* divisor) {
  if (cpu == ruk_cpu_ssse3) return {next_group(to, left, 4, quotient_block), false};
  if (divides_in_small_groups) {
    // Powers of two that lead up to a vector, and down again at the end of the row.
    const bool misplaced =
        (uintptr_t(to) | uintptr_t(dividend) | uintptr_t(divisor)) % sizeof(float);
    constexpr int count_at_lane[] = {quotient_block, 1, 2, 1};
    ptrdiff_t count = misplaced ? 4 : count_at_lane[lane_of(to, 4)];
    while (count > left) count /= 2;
    return {count, count < quotient_block && all_of(divisor, count, is_plain_divisor)};
  }
  if (is_baseline) return {min<ptrdiff_t>(left, quotient_block), false};
  return {min<ptrdiff_t>(left, quotient_block), true};
}

// The first guess times 1 + error + error^2.
constexpr auto estimated_quotient = []<class Real>(Real divisor, Real dividend) {
  const Real reciprocal = reciprocal_estimate(divisor);
  const Real error = multiply_add(-reciprocal, divisor, Real{} + 1);
  const Real guess = dividend * reciprocal;
  return multiply_add(error, multiply_add(error, guess, guess), guess);
};

template <class Real>
Real quotient_by_zero(Real dividend) {
  constexpr float signalling_nan = from_bits(0x7FBFFFFF);
  constexpr float nan = is_baseline               ? invalid_nan
                        : divides_in_small_groups ? quiet_nan
                                                  : signalling_nan;
  return dividend > 0 ? infinity : dividend < 0 ? -infinity : nan;
}

// A whole block with any divisors, without a branch, which zeros among others would slow. Returns
// whether a divisor was 0.
template <int Block = quotient_block>
bool divide_mixed_block(element<float>* to, const element<float>* dividends,
                        const element<float>* divisors) {
  int zeros = 0;
  for (int i = 0; i < Block; i += register_lanes) {
    const floats dividend = floats_at(dividends + i);
    const floats divisor = floats_at(divisors + i);
    const auto by_zero = divisor == 0;
    const auto is_special = divides_in_small_groups ? by_zero | (divisor != divisor) : by_zero;
    const floats above = is_special ? floats{} : dividend;
    const floats below = hidden(is_special ? floats{} + 1 : divisor);
    const floats quotient = has_wide_floats ? estimated_quotient(below, above) : above / below;
    // Where only the divisor is no number, 0 / 0 gives the NaN.
    const floats special = quotient_by_zero(by_zero ? dividend : floats{});
    *reinterpret_cast<element<floats>*>(to + i) = is_special ? special : quotient;
    zeros |= KIT_FLOATS(movmskps)(floats(by_zero));
  }
  return zeros != 0;
}

// Returns whether a divisor was 0.
bool divide_row(ptrdiff_t length, element<float>* to, const element<float>* dividend,
                const element<float>* divisor) {
  bool by_zero = false;
  for (ptrdiff_t x = 0; x < length;) {
    // The wide levels estimate every quotient, so their blocks may start anywhere.
    if (has_wide_floats || (!is_baseline && lane_of(to + x, register_lanes) == 0)) {
      x += map_blocks_while<quotient_block>(is_plain_divisor, length - x, estimated_quotient,
                                            to + x, divisor + x, dividend + x);
    }
    const group next = next_quotients(length - x, to + x, dividend + x, divisor + x);
    if (next.count == quotient_block) {
      by_zero |= divide_mixed_block(to + x, dividend + x, divisor + x);
      x += quotient_block;
      continue;
    }
    for (const ptrdiff_t end = x + next.count; x < end; x++) {
      if (divisor[x] == 0) {
        by_zero = true;
        to[x] = quotient_by_zero(dividend[x]);
      } else if (next.estimated) {
        to[x] = estimated_quotient(divisor[x], dividend[x]);
      } else if (divides_in_small_groups && __builtin_isnan(divisor[x])) {
        to[x] = quiet_nan;
      } else {
        to[x] = dividend[x] / hidden(divisor[x]);
      }
    }
  }
  return by_zero;
}

}  // namespace
}  // namespace LEVEL

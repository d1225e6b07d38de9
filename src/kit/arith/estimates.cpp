// Float quotients and square roots, refined from the processor's estimates of 1/x and 1/sqrt(x).
//
// A level cuts a row into groups by the address of the destination, and computes each group as a
// whole either from estimates or exactly. The two ways differ in the last bit. Whole blocks
// that are estimated go by registers, all other groups element by element.
#include "kit/arith/float_bits.h"
#include "kit/arith/float_register.h"
#include "kit/arith/floats.h"
#include "kit/core/checks.h"
#include "kit/core/control.h"
#include "kit/core/level.h"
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
    return !((x <= smallest_normal) & (x >= -smallest_normal));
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
    return {count, all_of(divisor, count, is_plain_divisor)};
  }
  if (is_baseline) return {left, false};
  return {min<ptrdiff_t>(left, quotient_block), true};
}

// The first guess times 1 + error + error^2.
constexpr auto estimated_quotient = []<class Real>(Real divisor, Real dividend) {
  const Real reciprocal = reciprocal_estimate(divisor);
  const Real error = multiply_add(-reciprocal, divisor, Real{} + 1);
  const Real guess = dividend * reciprocal;
  return multiply_add(error, multiply_add(error, guess, guess), guess);
};

float quotient_by_zero(float dividend) {
  constexpr float signalling_nan = float_of(0x7FBFFFFF);
  constexpr float nan = is_baseline               ? invalid_nan
                        : divides_in_small_groups ? quiet_nan
                                                  : signalling_nan;
  return dividend > 0 ? infinity : dividend < 0 ? -infinity : nan;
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
    for (const ptrdiff_t end = x + next.count; x < end; x++) {
      if (divisor[x] == 0) {
        by_zero = true;
        to[x] = quotient_by_zero(dividend[x]);
      } else if (next.estimated) {
        to[x] = estimated_quotient(divisor[x], dividend[x]);
      } else if (divides_in_small_groups && __builtin_isnan(divisor[x])) {
        to[x] = quiet_nan;
      } else {
        to[x] = dividend[x] / divisor[x];
      }
    }
  }
  return by_zero;
}

constexpr int root_block = cpu == ruk_cpu_avx ? 32 : 16;

// The arguments with which a group is estimated.
constexpr auto is_plain_argument = [](auto x) { return (x >= smallest_normal) & (x < infinity); };

// The next group, which is no block of plain arguments. Only level avx2 estimates a head or a tail.
group next_roots(ptrdiff_t left, const element<float>* to, const element<float>* from) {
  const ptrdiff_t count = next_group(to, left, register_lanes, root_block);
  return {count,
          cpu == ruk_cpu_avx2 && count < root_block && all_of(from, count, is_plain_argument)};
}

// One step of Newton's method; at level avx2 a correction of the second order.
constexpr auto estimated_root = []<class Real>(Real x) {
  const Real reciprocal = reciprocal_root_estimate(x);
  const Real guess = x * reciprocal;
  if (!fuses) return (reciprocal * guess - 3) * (guess * -0.5f);
  const Real error = multiply_add(-guess, reciprocal, Real{} + 1);
  const Real series = multiply_add(Real{} + 0.375f, error, Real{} + 0.5f);
  return x * multiply_add(series, reciprocal * error, reciprocal);
};

// Returns whether an argument counted as negative.
bool root_row(ptrdiff_t length, element<float>* to, const element<float>* from) {
  bool negative = false;
  for (ptrdiff_t x = 0; x < length;) {
    if (!is_baseline && lane_of(to + x, register_lanes) == 0) {
      x += map_blocks_while<root_block>(is_plain_argument, length - x, estimated_root, to + x,
                                        from + x);
    }
    const group next = next_roots(length - x, to + x, from + x);
    const bool head = lane_of(to + x, register_lanes) != 0;
    for (const ptrdiff_t end = x + next.count; x < end; x++) {
      const float argument = from[x];
      if (next.estimated) {
        to[x] = estimated_root(argument);
      } else if (argument < 0 || (is_baseline && __builtin_isnan(argument))) {
        negative = true;
        to[x] = invalid_nan;
      } else {
        // Where level avx takes an element by itself, the sign of a NaN counts too.
        const bool single = head || (x == end - 1 && next.count % 2 != 0);
        if (cpu == ruk_cpu_avx && single) negative |= bits_of(argument) > bits_of(-0.f);
        to[x] = __builtin_sqrtf(argument);
      }
    }
  }
  return negative;
}

}  // namespace

ruk_status ruk_div_32f(const float* src1, const float* src2, float* dst, int len) {
  constexpr int any_step = sizeof(float);
  return ruk_div_32f_c1(src1, any_step, src2, any_step, dst, any_step, {len, 1});
}

ruk_status ruk_div_32f_c1(const float* src1, int src1Step, const float* src2, int src2Step,
                          float* dst, int dstStep, ruk_size roi) {
  const rows divisors(src1, src1Step);
  const rows dividends(src2, src2Step);
  const rows quotients(dst, dstStep);
  if (ruk_status status = check_images<steps::positive>(roi, divisors, dividends, quotients)) {
    return status;
  }
  constexpr uint32_t hidden_flags = cpu == ruk_cpu_ssse3 ? invalid_flag | zero_divide_flag : 0;
  return with_control({.restored = hidden_flags}, [=] {
    bool by_zero = false;
    // Row by row even without gaps between them: a group ends with its row.
    for (ptrdiff_t y = 0; y < roi.height; y++) {
      by_zero |= divide_row(roi.width, quotients[y], dividends[y], divisors[y]);
    }
    return by_zero ? rukStsDivByZero : rukStsNoErr;
  });
}

ruk_status ruk_sqrt_32f(const float* src, float* dst, int len) {
  if (ruk_status status = check_vectors(len, src, dst)) return status;
  const auto roots = [=] { return root_row(len, dst, src) ? rukStsSqrtNegArg : rukStsNoErr; };
  if (is_baseline) return roots();
  // No invalid operation traps or leaves its flag. A caller who traps loses old range flags.
  if (!exceptions_are_masked()) clear_flags(range_flags);
  return with_control({.set = exception_masks, .restored = invalid_flag | zero_divide_flag}, roots);
}

}  // namespace LEVEL

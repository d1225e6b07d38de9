// Float quotients and square roots, refined from the processor's estimates of 1/x and 1/sqrt(x).
// Roots are computed in groups, as quotients are.
#include "kit/arith/floats.h"
#include "kit/arith/quotient_rules.h"
#include "kit/core/checks.h"
#include "kit/core/control.h"
#include "kit/core/rounding.h"

namespace LEVEL {
namespace {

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

// A block by exact roots, without a branch, which a mixture of signs would slow. Returns whether an
// argument counted as negative.
bool root_mixed_block(element<float>* to, const element<float>* from) {
  int negative = 0;
  for (int i = 0; i < root_block; i += register_lanes) {
    const floats argument = floats_at(from + i);
    const auto is_negative = is_baseline ? ~(argument >= 0) : argument < 0;  // there NaN too
    const floats root_of = hidden(is_negative ? floats{} + invalid_nan : argument);
    *reinterpret_cast<element<floats>*>(to + i) = KIT_FLOATS(sqrtps)(root_of);
    negative |= KIT_FLOATS(movmskps)(floats(is_negative));
  }
  return negative != 0;
}

// Returns whether an argument counted as negative.
bool root_row(ptrdiff_t length, element<float>* to, const element<float>* from) {
  bool negative = false;
  for (ptrdiff_t x = 0; x < length;) {
    if (!is_baseline && lane_of(to + x, register_lanes) == 0) {
      x += map_blocks_while<root_block>(is_plain_argument, length - x, estimated_root, to + x,
                                        from + x);
    }
    const group next = next_roots(length - x, to + x, from + x);
    if (next.count == root_block) {
      negative |= root_mixed_block(to + x, from + x);
      x += root_block;
      continue;
    }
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
        to[x] = __builtin_sqrtf(hidden(argument));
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

// The natural logarithm of floats, to three accuracies. The two lowest levels reduce it by tables,
// the others by one polynomial each.
#include "kit/arith/float_bits.h"
#include "kit/arith/float_kernels.h"
#include "kit/arith/floats.h"
#include "kit/core/checks.h"
#include "kit/core/control.h"
#include "kit/core/level.h"
#include "kit/core/rows.h"
#include "platform/platform.h"

namespace LEVEL {
namespace {

constexpr bool has_tables = cpu <= ruk_cpu_sse3;

constexpr int fraction_bits = 23;
constexpr uint32_t fraction_mask = (1 << fraction_bits) - 1;

constexpr float ln_2 = 0.6931471824645996f;

// A positive normal number as significand * 2^exponent, the significand in [least, 2 * least).
struct reduced {
  float significand;
  float exponent;

  reduced(float x, float least) {
    const int32_t above = bits_of(x) - bits_of(least);
    significand = from_bits((above & fraction_mask) + bits_of(least));
    exponent = above >> fraction_bits;
  }
};

// The logarithms and reciprocals of evenly spaced points from 1 to 2. A logarithm is high + low;
// `high` has so few bits that its product with an exponent is exact.
struct logarithm_table {
  static constexpr int intervals = 64;
  struct entry {
    float high, low, reciprocal;
  } at[intervals + 1];

  template <class EntryOf>
  constexpr explicit logarithm_table(EntryOf entry_of) : at() {
    for (int k = 0; k <= intervals; k++) at[k] = entry_of(1 + double(k) / intervals);
  }
};

// The number of the point nearest to a significand.
int nearest_point(float significand) {
  return (int((significand - 1) * (2 * logarithm_table::intervals)) + 1) / 2;
}

constexpr logarithm_table table([](double point) -> logarithm_table::entry {
  const long double logarithm = __builtin_logl(point);
  const float high = __builtin_roundl(logarithm * 0x1p16) * 0x1p-16;
  return {high, float(logarithm - high), float(1 / point)};
});

// The logarithm of the nearest point, and a cubic for the rest.
float by_table(float x) {
  const auto [significand, exponent] = reduced(x, 1);
  const int k = nearest_point(significand);
  const auto& nearest = table.at[k];
  const auto& two = table.at[table.intervals];
  const float rest = (significand - (1 + float(k) / table.intervals)) * nearest.reciprocal;
  const float cubic = (0.33334362506866455f * rest - 0.5000114440917969f) * rest * rest;
  const float low = exponent * two.low + nearest.low;
  const float high = exponent * two.high + nearest.high;
  return cubic + low + rest + high;
}

// Reciprocals of 8 bits, whose products with the head of a significand are exact, and the
// logarithms that belong to them.
constexpr logarithm_table accurate_table([](double point) -> logarithm_table::entry {
  const float reciprocal = __builtin_round(256 / point) / 256;
  const long double logarithm = -__builtin_logl(reciprocal);
  const float high = __builtin_floorl(logarithm * 0x1p14) * 0x1p-14;
  return {high, float(logarithm - high), reciprocal};
});

// Of a denormal number too. A NaN passes as it is.
float by_accurate_table(float x) {
  if (!(x < infinity)) return x;
  const bool is_denormal = x < smallest_normal;
  auto [significand, exponent] = reduced(is_denormal ? x * 0x1p23f : x, 1);
  if (is_denormal) exponent -= 23;
  const auto& nearest = accurate_table.at[nearest_point(significand)];
  const auto& two = accurate_table.at[accurate_table.intervals];
  const float head = from_bits(bits_of(significand) & ~0x3FFF);
  const float rest_high = head * nearest.reciprocal - 1;
  const float rest_low = (significand - head) * nearest.reciprocal;
  const float rest = rest_high + rest_low;
  const float quartic = ((-0.25f * rest + 1 / 3.f) * rest - 0.5f) * rest * rest;
  const float low = exponent * two.low + nearest.low;
  const float high = exponent * two.high + nearest.high + rest_high;
  const bool is_near_1 = x > 1 - 1 / 128.f && x < 1 + 1 / 64.f;
  return is_near_1 ? (quartic + low) + (high + rest_low) : quartic + low + rest_low + high;
}

// The coefficient of the highest power comes first.
template <int Count>
float polynomial(float x, const float (&coefficients)[Count]) {
  float sum = 0;
#pragma GCC unroll 16
  for (float coefficient : coefficients) sum = multiply_add(sum, x, coefficient);
  return sum;
}

// ln(1 + f) = f * polynomial(f) for significands around 1.
float by_quintic(float x) {
  const auto [significand, exponent] = reduced(x, 0.70710677f);
  const float f = significand - 1;
  return polynomial(f, {0.17787075f, -0.27259192f, 0.33654147f, -0.49936652f, 0.99996203f}) * f +
         exponent * ln_2;
}

// ln(1 + f) = f + f^2 * polynomial(f) for f within 1/3 of 0. ln 2 is the sum of its parts.
template <int Count, int Parts>
float by_polynomial(float x, const float (&coefficients)[Count],
                    const float (&parts_of_ln_2)[Parts]) {
  const auto [significand, exponent] = reduced(x, 2.f / 3);
  const float f = significand - 1;
  float logarithm = multiply_add(polynomial(f, coefficients) * f, f, f);
  for (float part : parts_of_ln_2) logarithm = multiply_add(exponent, part, logarithm);
  return logarithm;
}

float by_usual_polynomial(float x) {
  return by_polynomial(x,
                       {-0.15177205204963684f, 0.16964881122112274f, -0.16462457180023193f,
                        0.19822503626346588f, -0.25004664063453674f, 0.33336564898490906f, -0.5f},
                       {ln_2});
}

float by_accurate_polynomial(float x) {
  return by_polynomial(x,
                       {-0.12891686f, 0.13984437f, -0.12184261f, 0.1400587f, -0.16680488f,
                        0.20010406f, -0.24999797f, 0.33333215f, -0.5f},
                       {1.4286068e-6f, 0.69314575f});
}

float by_fast_polynomial(float x) {
  return by_polynomial(x, {-0.26784694f, 0.35284567f, -0.5f}, {ln_2});
}

float by_library(float x) {
  const bool quiet = (bits_of(x) & bits_of(quiet_nan)) == bits_of(quiet_nan);
  return quiet ? quiet_nan : __builtin_log(x);
}

// Of a positive number or a NaN. Most methods are for positive normal numbers only.
template <float (*by_method)(float)>
float logarithm(float x) {
  constexpr bool takes_any = by_method == by_library || by_method == by_accurate_table;
  if (takes_any || is_positive_normal(x)) return by_method(x);
  if (!__builtin_isfinite(x)) return x * x;  // infinity stays, a NaN becomes quiet
  constexpr float ln_smallest_normal = -87.3365478515625f;
  if (has_tables) return by_method(x / smallest_normal) + ln_smallest_normal;
  return __builtin_log(x);
}

constexpr ptrdiff_t block = 64;

// For polynomials, over which the compiler vectorises the loop.
template <float (*by_polynomial)(float)>
[[gnu::flatten]] void take_block(element<float>* to, const element<float>* from) {
#pragma GCC ivdep
  for (ptrdiff_t x = 0; x < block; x++) to[x] = by_polynomial(from[x]);
}

// Takes the logarithm of all but zeros and negative numbers.
template <float (*by_method)(float)>
ruk_status logarithm_row(ptrdiff_t length, element<float>* to, const element<float>* from) {
  constexpr bool reports_first = by_method == by_library;
  constexpr float nan = by_method == by_accurate_table ? from_bits(0x7FFC0000) : invalid_nan;
  // What a zero or a negative number gives.
  const auto refusal = [](float argument) { return argument == 0 ? -infinity : nan; };
  ruk_status status = rukStsNoErr;
  const auto take = [&](ptrdiff_t x, float argument) {
    if (argument <= 0) {
      if (!reports_first || !status) status = argument == 0 ? rukStsSingularity : rukStsDomain;
      to[x] = refusal(argument);
    } else {
      to[x] = logarithm<by_method>(argument);
    }
  };
  ptrdiff_t x = 0;
  for (; !has_tables && length - x >= block; x += block) {
    int usual = 0;  // A polynomial is for positive normal numbers.
    for (ptrdiff_t i = x; i < x + block; i++) usual += is_positive_normal(from[i]);
    element<float> arguments[block];  // `to` may be `from`
    if (usual < block) copy_row<float>(block, arguments, from + x);
    if (usual > 0) take_block<by_method>(to + x, from + x);
    if (usual == block) continue;
    int refused = 0;  // zeros and negative numbers
    for (ptrdiff_t i = 0; i < block; i++) refused += arguments[i] <= 0;
    if (refused > 0) {
      // They may lie anywhere, so they are replaced without a branch. The last decides the status.
      for (ptrdiff_t i = 0; i < block; i++) {
        to[x + i] = arguments[i] <= 0 ? refusal(arguments[i]) : to[x + i];
      }
      ptrdiff_t last = block - 1;
      while (!(arguments[last] <= 0)) last--;
      take(x + last, arguments[last]);
    }
    for (ptrdiff_t i = 0, others = block - usual - refused; others > 0; i++) {
      if (arguments[i] <= 0 || is_positive_normal(arguments[i])) continue;
      take(x + i, arguments[i]);
      others--;
    }
  }
  for (; x < length; x++) take(x, from[x]);
  return status;
}

template <float (*by_method)(float)>
ruk_status take_logarithms(const float* source, float* destination, int length) {
  if (!has_tables && length < 1) return rukStsSizeErr;  // the others look at the pointers first
  if (ruk_status status = check_vectors(length, source, destination)) return status;
  const auto logarithms = [=] { return logarithm_row<by_method>(length, destination, source); };
  if (by_method == by_library) return logarithms();
  // No flag of the call reaches the caller; one who masks all exceptions loses the old ones too.
  constexpr uint32_t error_flags = invalid_flag | zero_divide_flag | range_flags;
  if (exceptions_are_masked()) clear_flags(error_flags);
  platform::clear_x87_exceptions();
  return with_control(without_exceptions, logarithms);
}

// The methods of this level.
constexpr auto usual = is_baseline ? by_library : has_tables ? by_table : by_usual_polynomial;
constexpr auto accurate = has_tables ? by_accurate_table : by_accurate_polynomial;
constexpr auto fast = has_tables ? by_quintic : by_fast_polynomial;

// In the order of ruk_cpu_column.
constexpr float costs[][3] = {
    {14.76f, 18.64f, 9.8f}, {14.76f, 18.64f, 9.8f}, {7.65f, 9.75f, 5}, {7.65f, 9.75f, 5},
    {7.06f, 9.48f, 4.51f},  {3.24f, 4.16f, 2.11f},  {1.5f, 1.81f, 1},
};

constexpr ruk_ln_32f_kernels kernels = {
    {take_logarithms<usual>, ruk_ln_32f_accurate_kernel, ruk_ln_32f_fast_kernel},
    {costs[cpu][0], costs[cpu][1], costs[cpu][2]},
};

}  // namespace

ruk_status ruk_ln_32f_accurate_kernel(const float* source, float* destination, int length) {
  return take_logarithms<accurate>(source, destination, length);
}

ruk_status ruk_ln_32f_fast_kernel(const float* source, float* destination, int length) {
  return take_logarithms<fast>(source, destination, length);
}

const ruk_ln_32f_kernels& ruk_ln_32f_kernel_set() { return kernels; }

ruk_status ruk_ln_32f(const float* src, float* dst, int len) {
  if (!src || !dst) return rukStsNullPtrErr;
  switch (const ruk_status status = take_logarithms<usual>(src, dst, len)) {
    case rukStsSingularity:
      return rukStsLnZeroArg;
    case rukStsDomain:
      return rukStsLnNegArg;
    default:
      return status;
  }
}

}  // namespace LEVEL

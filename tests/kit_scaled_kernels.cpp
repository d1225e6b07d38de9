// The kernels of fixed-point arithmetic on vectors.
#include <array>
#include <cfenv>
#include <cmath>
#include <complex>
#include <limits>

#include "kit/arith/scaled_kernels.h"
#include "kit_test.h"

namespace {

using complex = ruk_complex<int16_t>;

// Of any magnitude.
template <class T>
T any_value(dice& roll) {
  // A plain random integer is mostly near the limits of its type. Shifting it by a random number
  // of bits makes small values as common as large ones: 30000 >> 12 is 7. The sign survives, as
  // negative values shift down to -1 at the least.
  if constexpr (std::is_integral_v<T>) {
    return roll.any<T>() >> roll.between(0, 8 * sizeof(T) - 1);
  } else {
    // The parts are drawn apart, so a large one can meet a tiny one.
    return {any_value<int16_t>(roll), any_value<int16_t>(roll)};
  }
}

// Holds call(a, b, dst, len, scale) to rule(a, b, scale), with either source as `dst` and without,
// in any rounding mode.
template <class A, class B, class T>
void check(auto rule, auto call) {
  constexpr int modes[] = {FE_TONEAREST, FE_UPWARD, FE_DOWNWARD, FE_TOWARDZERO};
  dice roll;
  for (int i = 0; i < 300; i++) {
    // Lengths from 1 to 70 reach short vectors as well as long ones with a remainder.
    const int len = roll.between(1, 70);
    const int scale = roll.between(-20, 35);
    test_image<A> a(roll, len, 1);
    test_image<B> b(roll, len, 1);
    test_image<T> apart(roll, len, 1);
    a.fill(roll, any_value<A>);
    b.fill(roll, any_value<B>);
    // Copied before the call, because the kernel may overwrite the source that also serves as
    // `dst`.
    const test_image<A> first = a;
    const test_image<B> second = b;
    // The index i % 3 takes the places in turn: over the first source, over the second, apart from
    // both. The detour through void* is needed as the three element types may differ.
    void* const places[] = {a.data(), b.data(), apart.data()};
    T* const dst = static_cast<T*>(places[i % 3]);
    std::fesetround(modes[roll.between(0, 3)]);
    call(a.data(), b.data(), dst, len, scale);
    // The rule rounds with std::rint, which obeys the current mode. It has to run in the default
    // mode, whatever mode the kernel ran in.
    std::fesetround(FE_TONEAREST);
    for (int x = 0; x < len; x++) {
      const T expected = rule(first.at(x, 0), second.at(x, 0), scale);
      // Compares bytes, so one check serves integers and complex numbers alike.
      ASSERT_EQ(std::memcmp(dst + x, &expected, sizeof expected), 0) << x << ", scale " << scale;
    }
    ASSERT_TRUE(a.surroundings_are_untouched());
    ASSERT_TRUE(b.surroundings_are_untouched());
    ASSERT_TRUE(apart.surroundings_are_untouched());
  }
}

// The three overloads are told apart by the kernel's signature. This one is for two source
// vectors, and the status that the kernel returns is dropped.
template <class A, class B, class T>
void follows(auto rule, ruk_status (*kernel)(const A*, const B*, T*, int, int)) {
  check<A, B, T>(rule, kernel);
}

// For one source. The second image is still drawn but neither rule nor kernel reads it, so `dst`
// in its place is just one more separate destination. Result lets kernels with and without a
// status through.
template <class S, class T, class Result>
void follows(auto rule, Result (*kernel)(const S*, T*, int, int)) {
  check<S, S, T>(
      [=](S x, S, int scale) { return rule(x, scale); },
      [=](const S* src, const S*, T* dst, int len, int scale) { kernel(src, dst, len, scale); });
}

// For a constant, which goes to the rule as its first argument, the divisor. Callers name T
// explicitly, so that a literal such as 3 or a braced complex number converts to it.
template <class T>
void follows(auto rule, void (*kernel)(const T*, T, T*, int, int), T value) {
  check<T, T, T>([=](T x, T, int scale) { return rule(value, x, scale); },
                 [=](const T* src, const T*, T* dst, int len, int scale) {
                   kernel(src, value, dst, len, scale);
                 });
}

template <class T>
T scaled(long double value, int scale) {
  using range = std::numeric_limits<T>;
  // Divides by 2 to the power of scale and rounds ties to even, then saturates: 5 at scale 1 is
  // 2.5 and gives 2, while 300 at scale 0 gives 255 for uint8_t.
  const long double nearest = std::rint(std::ldexp(value, -scale));
  return std::clamp<long double>(nearest, range::min(), range::max());
}

// The divisor comes first, as in the kernels, and its type is that of the result. A zero divisor
// is replaced by 2^-70: even a dividend of 1 at scale 35 then becomes 2^35 and saturates by its
// sign, whereas 0 / 0 stays 0.
constexpr auto quotient = []<class T>(T divisor, auto dividend, int scale) {
  const long double nearly_0 = 0x1p-70;
  return scaled<T>(dividend / (divisor ? divisor : nearly_0), scale);
};
// Roots of negative numbers count as 0.
constexpr auto root = [](auto x, int scale) {
  return scaled<int16_t>(x > 0 ? std::sqrt((long double)x) : 0, scale);
};
constexpr auto square = [](uint8_t x, int scale) { return scaled<uint8_t>(x * x, scale); };

using parts = std::complex<double>;

complex scaled(parts z, int scale) {
  return {scaled<int16_t>(z.real(), scale), scaled<int16_t>(z.imag(), scale)};
}

// Multiplies by the reciprocal of the norm instead of dividing, since the two can round
// differently close to a tie. A zero divisor gives 0 here, unlike in the rule for real numbers.
constexpr auto complex_quotient = [](complex divisor, complex dividend, int scale) {
  const parts d(divisor.re, divisor.im);
  const parts n(dividend.re, dividend.im);
  return scaled(norm(d) ? n * conj(d) * (1 / norm(d)) : 0, scale);
};
constexpr auto complex_root = [](complex z, int scale) {
  return scaled(sqrt(parts(z.re, z.im)), scale);
};
// The parts of a product stay within 2^31, which double holds exactly, so rounding happens once,
// in scaled.
constexpr auto complex_square = [](complex z, int scale) {
  return scaled(parts(z.re, z.im) * parts(z.re, z.im), scale);
};

KERNEL_TEST(kit_scaled_kernels, follow_their_rules) {
  follows(quotient, ruk_div_8u_sfs_kernel);
  follows(quotient, ruk_div_16s_sfs_kernel);
  follows(quotient, ruk_div_32s_sfs_kernel);
  follows(quotient, ruk_div_32s16s_sfs_kernel);
  follows(complex_quotient, ruk_div_16sc_sfs_kernel);
  // The reciprocals of these constants miss no tie.
  follows<uint8_t>(quotient, ruk_div_c_8u_sfs_kernel, 3);
  follows<int16_t>(quotient, ruk_div_c_16s_sfs_kernel, -3);
  // The norm of this divisor is 2 * 32768 * 32768 = 2^31, a power of two, so its reciprocal is
  // exact.
  follows<complex>(complex_quotient, ruk_div_c_16sc_sfs_kernel, {-32768, -32768});
  follows(root, ruk_sqrt_16s16s_sfs_kernel);
  follows(root, ruk_sqrt_32s16s_sfs_kernel);
  follows(root, ruk_sqrt_64s16s_sfs_kernel);
  follows(complex_root, ruk_sqrt_16sc_sfs_kernel);
  follows(complex_root, ruk_sqrt_16sc_sfs_ratio_kernel);
  follows(square, ruk_sqr_8u_sfs_kernel);
  follows(complex_square, ruk_sqr_16sc_sfs_kernel);
}

KERNEL_TEST(kit_scaled_kernels, tell_ties_from_their_neighbours) {
  // The exact quotient lies about 1e-9 below a tie. Doubles of this size are 2^-27 apart, about
  // 7e-9, so a quotient in double precision would land on the tie and round to the even 39193646.
  const int32_t divisor = 460543955;
  const int32_t dividend = 67242967;
  int32_t quotient;
  ruk_div_32s_sfs_kernel(&divisor, &dividend, &quotient, 1, -28);
  EXPECT_EQ(quotient, 39193645);  // from 39193645.499999999

  const auto root_of = [](auto number, auto kernel, int scale) {
    int16_t root;
    kernel(&number, &root, 1, scale);
    return root;
  };
  // Floats of this size are 2^-10 apart, so single precision would see the tie 16383.5 and give
  // 16384.
  EXPECT_EQ(root_of(int16_t(16383), ruk_sqrt_16s16s_sfs_kernel, -7), 16383);  // from 16383.499992
  // The root of 2^30 is 2^15, which scale 16 turns into exactly 0.5, and that goes to the even 0.
  // One more under the root lifts it above the tie, so the next result is 1.
  EXPECT_EQ(root_of(1 << 30, ruk_sqrt_32s16s_sfs_kernel, 16), 0);
  EXPECT_EQ(root_of((1 << 30) + 1, ruk_sqrt_32s16s_sfs_kernel, 16), 1);
  EXPECT_EQ(root_of(int64_t{1} << 62, ruk_sqrt_64s16s_sfs_kernel, 32), 0);
  // 2^62 + 1 needs 63 bits and becomes 2^62 as a double, so a kernel that merely converts its
  // input would find a tie and give 0.
  EXPECT_EQ(root_of((int64_t{1} << 62) + 1, ruk_sqrt_64s16s_sfs_kernel, 32), 1);
  std::fesetround(FE_DOWNWARD);
  const int16_t rounded_down = root_of((int64_t{1} << 62) + 1, ruk_sqrt_64s16s_sfs_kernel, 32);
  // Restored before the expectation, so that a failure cannot leave the mode changed for later
  // code.
  std::fesetround(FE_TONEAREST);
  EXPECT_EQ(rounded_down, 1);
}

KERNEL_TEST(kit_scaled_kernels, miss_some_ties_by_a_rounded_reciprocal) {
  // 91 / 224 * 16 is exactly 6.5, whose even neighbour is 6. The expected 7 pins what multiplying
  // by the rounded reciprocal gives.
  const uint8_t number = 91;
  uint8_t quotient;
  ruk_div_c_8u_sfs_kernel(&number, 224, &quotient, 1, -4);
  EXPECT_EQ(quotient, 7);  // from 6.5

  // (10 + 11i)(7 - 7i) is 147 + 7i and the norm is 98, so the real part is 1.5. Division would
  // round it to the even 2.
  const complex divisor = {7, 7};
  const complex dividend = {10, 11};
  complex complex_quotient;
  ruk_div_16sc_sfs_kernel(&divisor, &dividend, &complex_quotient, 1, 0);
  EXPECT_EQ(+complex_quotient.re, 1);  // from 1.5
}

KERNEL_TEST(kit_scaled_kernels, take_any_scale) {
  const uint8_t numbers[] = {0, 1, 255};
  std::array<uint8_t, 3> squares;
  // INT32_MIN cannot be negated in 32 bits. As a scale it saturates all but zero, and INT32_MAX
  // below brings every square down to 0.
  ruk_sqr_8u_sfs_kernel(numbers, squares.data(), 3, INT32_MIN);
  EXPECT_EQ(squares, (std::array<uint8_t, 3>{0, 255, 255}));
  ruk_sqr_8u_sfs_kernel(numbers, squares.data(), 3, INT32_MAX);
  EXPECT_EQ(squares, (std::array<uint8_t, 3>{0, 0, 0}));
}

KERNEL_TEST(kit_scaled_kernels, warn_of_arguments_outside_their_domain) {
  // The length decides which elements a call sees. Division meets the zero at index 1 when it
  // takes four. The root takes two without a warning, since 0 is in its domain, and warns once -1
  // is among them.
  const int16_t numbers[] = {1, 0, -1, 1};
  int16_t results[4];
  EXPECT_EQ(ruk_div_16s_sfs_kernel(numbers, numbers, results, 1, 0), rukStsNoErr);
  EXPECT_EQ(ruk_div_16s_sfs_kernel(numbers, numbers, results, 4, 0), rukStsDivByZero);
  EXPECT_EQ(ruk_sqrt_16s16s_sfs_kernel(numbers, results, 2, 0), rukStsNoErr);
  EXPECT_EQ(ruk_sqrt_16s16s_sfs_kernel(numbers, results, 4, 0), rukStsSqrtNegArg);

  // A complex divisor is zero if both parts are: {0, 1} alone raises no warning.
  const complex divisors[] = {{0, 1}, {0, 0}, {1, 0}};
  complex quotients[3];
  EXPECT_EQ(ruk_div_16sc_sfs_kernel(divisors, divisors, quotients, 1, 0), rukStsNoErr);
  EXPECT_EQ(ruk_div_16sc_sfs_kernel(divisors, divisors, quotients, 3, 0), rukStsDivByZero);
}

KERNEL_TEST(kit_scaled_kernels, divide_a_constant_by_a_vector) {
  // 65535 / 2 is 32767.5 and goes to the even 32768. Division by zero gives 65535 even for the
  // dividend 0, unlike in the scaled kernels, where 0 / 0 is 0.
  const uint16_t divisors[] = {1, 2, 3, 65535, 0};
  std::array<uint16_t, 5> quotients;
  EXPECT_EQ(ruk_div_c_rev_16u_kernel(divisors, 65535, quotients.data(), 4), rukStsNoErr);
  EXPECT_EQ(ruk_div_c_rev_16u_kernel(divisors, 65535, quotients.data(), 5), rukStsDivByZero);
  EXPECT_EQ(quotients, (std::array<uint16_t, 5>{65535, 32768, 21845, 1, 65535}));
  ruk_div_c_rev_16u_kernel(divisors, 0, quotients.data(), 5);
  EXPECT_EQ(quotients, (std::array<uint16_t, 5>{0, 0, 0, 0, 65535}));
}

// Nor do they trap in a thread that asks for it.
TEST(kit_scaled_kernels, raise_no_floating_point_exceptions) {
  constexpr int len = 16;
  const std::vector<uint16_t> zeros(len), sevens(len, 7);
  const std::vector<int16_t> signed_zeros(len), negative(len, -7);
  std::vector<uint16_t> quotients(len);
  std::vector<int16_t> signed_quotients(len);
  at_every_level([&](ruk_cpu_column) {
    // Cleared first, so that the flags found at the end come from these calls. While the two
    // exceptions are enabled, raising one would end the process with SIGFPE instead of merely
    // failing the test.
    std::feclearexcept(FE_ALL_EXCEPT);
    feenableexcept(FE_INVALID | FE_DIVBYZERO);
    ruk_div_c_rev_16u_kernel(zeros.data(), 7, quotients.data(), len);
    ruk_div_c_16s_sfs_kernel(negative.data(), 0, signed_quotients.data(), len, 0);
    ruk_div_16s_sfs_kernel(signed_zeros.data(), negative.data(), signed_quotients.data(), len, 0);
    ruk_div_16u_c1_sfs(zeros.data(), 0, sevens.data(), 0, quotients.data(), 0, {len, 1}, 0);
    fedisableexcept(FE_ALL_EXCEPT);
    EXPECT_EQ(std::fetestexcept(FE_ALL_EXCEPT), 0);
  });
}

KERNEL_TEST(kit_scaled_kernels, take_complex_roots_without_a_scale) {
  // Pairs of a number and its rounded root. The root has a real part of at least 0, and its
  // imaginary part takes the sign of the input's. The last one is about 82.4 - 198.9i.
  const complex numbers[][2] = {
      {{0, 0}, {0, 0}}, {{-4, 0}, {0, 2}}, {{0, -2}, {1, -1}}, {{-32768, -32768}, {82, -199}}};
  for (const auto& [z, root] : numbers) {
    complex result;
    ruk_sqrt_16sc_kernel(&z, &result, 1);
    EXPECT_EQ(+result.re, +root.re);
    EXPECT_EQ(+result.im, +root.im);
  }
}

}  // namespace

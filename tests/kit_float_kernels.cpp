// The kernels of logarithms, quotients and roots.
#include <xmmintrin.h>

#include <array>
#include <bit>
#include <cfenv>
#include <cfloat>
#include <cmath>

#include "kit/arith/float_kernels.h"
#include "kit_test.h"

namespace {

uint32_t bits(float x) { return std::bit_cast<uint32_t>(x); }
float with_bits(uint32_t pattern) { return std::bit_cast<float>(pattern); }

template <class T, class Make>
test_image<T> vector_of(dice& roll, int length, Make make) {
  test_image<T> vector(roll, length, 1);
  vector.fill(roll, make);
  return vector;
}

// The gap between |x| and the next greater float grows with x: it is 2^-23 at 1 and 2^-22 at 3. At
// 0 it is the least denormal, so a logarithm of 0 has practically no room for error.
float unit_of_last_place(float x) { return std::nextafter(std::abs(x), INFINITY) - std::abs(x); }

// Holds a kernel to the true logarithms of numbers between these two.
template <class Tolerance>
void takes_logarithms(logarithm_kernel* kernel, float lowest, float highest, Tolerance tolerance) {
  dice roll;
  // Positive floats sort like their bit patterns, so a pattern drawn between those of the bounds
  // gives a number between the bounds. Drawing patterns rather than values reaches tiny exponents
  // and denormals too. Neither bound may be negative.
  const auto between = [=](dice& roll) {
    return with_bits(roll.between(bits(lowest), bits(highest)));
  };
  for (int i = 0; i < 100; i++) {
    const int length = roll.between(1, 70);
    test_image<float> vector = vector_of<float>(roll, length, between);
    // The kernel overwrites its input below, so the arguments have to be copied first.
    const test_image<float> source = vector;
    ASSERT_EQ(kernel(vector.data(), vector.data(), length), rukStsNoErr);
    for (int x = 0; x < length; x++) {
      const long double logarithm = std::log((long double)(source.at(x, 0)));
      ASSERT_LE(std::abs(vector.at(x, 0) - logarithm), tolerance(logarithm)) << source.at(x, 0);
    }
    ASSERT_TRUE(vector.surroundings_are_untouched());
  }
}

TEST(kit_float_kernels, logarithms_are_as_accurate_as_they_say) {
  at_every_level([](ruk_cpu_column cpu) {
    const auto accurate = ruk_ln_32f_accurate_kernel.variants[cpu];
    takes_logarithms(accurate, 0x1p-149f, 0x1p127f, unit_of_last_place);
    // Here the logarithm passes through 0, where a unit of the last place shrinks and an absolute
    // error weighs most.
    takes_logarithms(accurate, 0.5, 2, unit_of_last_place);
    // The fast kernel is held to a fixed distance instead of units: about 0.00003 up to
    // ruk_cpu_sse3 and about 0.00024 above it.
    const float tolerance = cpu <= ruk_cpu_sse3 ? 0x1p-15 : 0x1p-12;
    takes_logarithms(ruk_ln_32f_fast_kernel.variants[cpu], 0.5, 2,
                     [=](float) { return tolerance; });
  });
}

// The results of both kernels.
using logarithms = std::array<uint32_t, 2>;

// Of an argument before so many ordinary numbers that they make a whole block.
logarithms logarithms_of(float argument, ruk_status status) {
  constexpr int length = 300;
  std::vector<float> row(length, 3), accurate(length), fast(length);
  // The other 299 numbers are threes, whose logarithm is unremarkable, so the status comes from
  // this argument alone.
  row[0] = argument;
  EXPECT_EQ(ruk_ln_32f_accurate_kernel(row.data(), accurate.data(), length), status);
  EXPECT_EQ(ruk_ln_32f_fast_kernel(row.data(), fast.data(), length), status);
  // Returning patterns lets a NaN equal itself and makes its sign and payload count, as well as
  // the sign of a zero.
  return {bits(accurate[0]), bits(fast[0])};
}

TEST(kit_float_kernels, logarithms_of_special_values) {
  // The rows run through 1, whose logarithm is a positive zero, the largest float, the least
  // normal number and denormals. The greatest denormal shares its result with the least normal
  // number, since their logarithms differ by far less than one unit. Rows without a status expect
  // rukStsNoErr.
  const struct {
    float argument;
    uint32_t logarithm;
    ruk_status status = rukStsNoErr;
  } known[] = {
      {1, 0},
      {2, 0x3F317218},
      {0.5, 0xBF317218},
      {with_bits(0x7F7FFFFF), 0x42B17218},
      {with_bits(0x00800000), 0xC2AEAC50},
      {with_bits(0x007FFFFF), 0xC2AEAC50},
      {with_bits(0x00000001), 0xC2CE8ED0},
      {INFINITY, bits(INFINITY)},
      {0, bits(-INFINITY), rukStsSingularity},
      {-0.f, bits(-INFINITY), rukStsSingularity},
  };
  at_every_level([&](ruk_cpu_column cpu) {
    for (const auto& [argument, logarithm, status] : known) {
      EXPECT_EQ(logarithms_of(argument, status), (logarithms{logarithm, logarithm})) << argument;
    }
    const bool by_table = cpu <= ruk_cpu_sse3;
    EXPECT_EQ(logarithms_of(-INFINITY, rukStsDomain),
              (logarithms{by_table ? 0x7FFC0000 : 0xFFC00000, 0xFFC00000}));
    // A NaN argument is no error. The accurate kernel hands it back unchanged up to ruk_cpu_sse3;
    // elsewhere the quiet bit, 0x00400000, is added and the payload 0x123 kept.
    EXPECT_EQ(logarithms_of(with_bits(0xFF800123), rukStsNoErr),
              (logarithms{by_table ? 0xFF800123 : 0xFFC00123, 0xFFC00123}));
    // An ordinary argument, pinned to the bit, shows how the levels differ. The fast result is 532
    // units from the accurate one up to ruk_cpu_sse3, about 0.000016, and about 0.00019 above it,
    // both within the tolerances of the accuracy test.
    EXPECT_EQ(logarithms_of(171 / 256.f, rukStsNoErr),
              by_table              ? (logarithms{0xBECE995F, 0xBECE9B73})
              : cpu == ruk_cpu_avx2 ? (logarithms{0xBECE995F, 0xBECE8097})
                                    : (logarithms{0xBECE9960, 0xBECE8098}));
  });
}

TEST(kit_float_kernels, each_level_has_its_set_of_logarithms) {
  at_every_level([](ruk_cpu_column cpu) {
    const ruk_ln_32f_kernels& set = ruk_ln_32f_kernel_set();
    EXPECT_EQ(set.kernels[1], ruk_ln_32f_accurate_kernel.variants[cpu]);
    EXPECT_EQ(set.kernels[2], ruk_ln_32f_fast_kernel.variants[cpu]);
    const float vector[] = {0, -1, NAN};
    for (logarithm_kernel* kernel : set.kernels) {
      // The vector holds a singularity before a domain error. Most combinations report the domain
      // error wherever it stands, but the first kernel at ruk_cpu_sse2 reports the zero it meets
      // first.
      const bool reports_first = cpu == ruk_cpu_sse2 && kernel == set.kernels[0];
      float found[3];
      EXPECT_EQ(kernel(vector, found, 3), reports_first ? rukStsSingularity : rukStsDomain);
      // A null destination and a length of 0 are both wrong, so the status tells which one is
      // checked first.
      EXPECT_EQ(kernel(vector, nullptr, 0), cpu <= ruk_cpu_sse3 ? rukStsNullPtrErr : rukStsSizeErr);
    }
  });
}

TEST(kit_float_kernels, logarithms_do_not_depend_on_their_neighbours) {
  dice roll;
  const auto rarely_special = [](dice& roll) {
    // About one draw in 300 may be any pattern at all, so a row of 600 has a couple of them among
    // numbers from 1/1024 to 1024.
    return roll.between(0, 299) ? float(roll.between(1, 1 << 20)) / 1024 : roll.any<float>();
  };
  at_every_level([&](ruk_cpu_column) {
    const int length = 600;
    test_image<float> row = vector_of<float>(roll, length, rarely_special);
    for (logarithm_kernel* kernel : ruk_ln_32f_kernel_set().kernels) {
      float together[length];
      kernel(row.data(), together, length);
      for (int x = 0; x < length; x++) {
        float alone;
        // The same number goes through again as a row of its own, where it has no neighbours to
        // share a block with. Its bits must not change.
        kernel(row.data() + x, &alone, 1);
        ASSERT_EQ(bits(together[x]), bits(alone)) << row.at(x, 0);
      }
    }
  });
}

// A real or complex number, to compute with.
struct number {
  long double re, im = 0;

  number(long double real, long double imaginary = 0) : re(real), im(imaginary) {}
  template <class T>
  number(ruk_complex<T> z) : re(z.re), im(z.im) {}

  number operator*(number b) const { return {re * b.re - im * b.im, re * b.im + im * b.re}; }
  // The distance is relative to b, so for b = 0 nothing but an exact match will do. A NaN in
  // either number makes the comparison false, which divides() relies on.
  bool is_close_to(number b, double tolerance) const {
    return std::hypot(re - b.re, im - b.im) <= tolerance * std::hypot(b.re, b.im);
  }
};

template <class T>
T ordinary(dice& roll) {
  // Yields positive numbers from 2^-40 to 2^20 and no zero, so a divisor is zero just where a test
  // puts one.
  const auto real = [&] { return std::ldexp(roll.between(1, 1 << 20), roll.between(-40, 0)); };
  if constexpr (std::is_floating_point_v<T>) {
    return real();
  } else {
    // Differences of two draws give the parts either sign.
    return {decltype(T::re)(real() - real()), decltype(T::im)(real() - real())};
  }
}

template <class T>
void divides(ruk_status (*kernel)(const T*, const T*, T*, int), double tolerance) {
  dice roll;
  for (int i = 0; i < 300; i++) {
    const int length = roll.between(1, 100);
    const auto vector = [&] { return vector_of<T>(roll, length, ordinary<T>); };
    // The quotient goes over the divisors, over the dividends or into a third vector, as i % 3
    // says.
    test_image<T> vectors[] = {vector(), vector(), vector()};
    // With at most 100 numbers in a row, a position up to 200 often falls outside it, and the row
    // then has no zero divisor. Odd rounds make the dividend zero as well, to try 0 / 0.
    const int zero = roll.between(0, 200);
    if (zero < length) vectors[0].put(zero, 0, T{});
    if (zero < length && i % 2) vectors[1].put(zero, 0, T{});
    const test_image<T> divisor = vectors[0];
    const test_image<T> dividend = vectors[1];
    test_image<T>& quotient = vectors[i % 3];
    // Flags stay set until cleared, so those of earlier arithmetic would be blamed on the kernel.
    std::feclearexcept(FE_ALL_EXCEPT);
    const ruk_status by_zero =
        kernel(vectors[0].data(), vectors[1].data(), quotient.data(), length);
    ASSERT_FALSE(std::fetestexcept(FE_DIVBYZERO | FE_INVALID));  // would stop a host that traps it
    ASSERT_EQ(by_zero == rukStsDivByZero, zero < length);
    for (int x = 0; x < length; x++) {
      const number found = quotient.at(x, 0);
      const bool is_quotient = (found * divisor.at(x, 0)).is_close_to(dividend.at(x, 0), tolerance);
      // Multiplying back must give the dividend except at the zero, where infinity or NaN times 0
      // is NaN and close to nothing.
      ASSERT_EQ(is_quotient, x != zero);
    }
    ASSERT_TRUE(quotient.surroundings_are_untouched());
  }
}

template <class T, class Result>
void takes_roots(Result (*kernel)(const T*, T*, int), double tolerance) {
  dice roll;
  for (int i = 0; i < 300; i++) {
    const int length = roll.between(1, 20);
    const auto vector = [&] { return vector_of<T>(roll, length, ordinary<T>); };
    test_image<T> vectors[] = {vector(), vector()};
    const test_image<T> source = vectors[0];
    test_image<T>& root = vectors[i % 2];
    kernel(vectors[0].data(), root.data(), length);
    for (int x = 0; x < length; x++) {
      const number found = root.at(x, 0);
      // The negated root has the same square, so the sign needs a check of its own.
      ASSERT_GE(found.re, 0);
      ASSERT_TRUE((found * found).is_close_to(source.at(x, 0), tolerance));
    }
    ASSERT_TRUE(root.surroundings_are_untouched());
  }
}

// How far a product may be off.
constexpr double of_floats = 0x1p-20;
// Both limits are eight times the step from 1 to the next number, which is 2^-23 for floats and
// 2^-52 for doubles.
constexpr double of_doubles = 0x1p-49;

KERNEL_TEST(kit_float_kernels, quotients_and_roots_undo_products) {
  divides(ruk_div_32fc_kernel, of_floats);
  divides(ruk_div_64fc_kernel, of_doubles);
  takes_roots(ruk_sqrt_64f_kernel, of_doubles);
  takes_roots(ruk_sqrt_64fc_kernel, of_doubles);
}

TEST(kit_float_kernels, quotients_and_roots_of_each_level_undo_products) {
  at_every_level([](ruk_cpu_column cpu) {
    divides(ruk_div_64f_kernel.variants[cpu], of_doubles);
    takes_roots(ruk_sqrt_32fc_kernel.variants[cpu], of_floats);
  });
}

using doubles = std::vector<double>;

doubles quotients_of(const doubles& dividends, const doubles& divisors) {
  doubles quotients(divisors.size());
  const ruk_status by_zero =
      ruk_div_64f_kernel(divisors.data(), dividends.data(), quotients.data(), int(divisors.size()));
  // A divisor of -0 compares equal to 0 and so counts as a zero too.
  EXPECT_EQ(by_zero == rukStsDivByZero, std::count(divisors.begin(), divisors.end(), 0) != 0);
  return quotients;
}

TEST(kit_float_kernels, quotients_of_doubles_share_divisions_where_that_is_safe) {
  const doubles ones(8, 1);
  const double above_5 = std::nextafter(5, 6);
  const double third = 1 / 3.;
  const double below_third = std::nextafter(third, 0);
  const double all_bits = std::bit_cast<double>(~uint64_t(0));
  const doubles ends = {DBL_MAX, 0, 0x1p-1074, 0, 0, 0, 0, 0};
  at_every_level([&](ruk_cpu_column cpu) {
    const bool rounds = cpu != ruk_cpu_ssse3;
    // At ruk_cpu_ssse3 the last four quotients, such as 25 / 5, come out one unit above 5.
    const double last = rounds ? 5 : above_5;
    EXPECT_EQ(quotients_of({5, 10, 15, 20, 25, 30, 35, 40}, {1, 2, 3, 4, 5, 6, 7, 8}),
              (doubles{5, 5, 5, 5, last, last, last, last}));
    EXPECT_EQ(quotients_of(ones, doubles(8, 3)), doubles(8, rounds ? below_third : third));
    // Seven quotients are rounded correctly at each level, though eight of them come out a unit
    // low wherever `rounds` holds.
    EXPECT_EQ(quotients_of(doubles(7, 1), doubles(7, 3)), doubles(7, third));
    EXPECT_TRUE(std::isnan(quotients_of(doubles(8, all_bits), ones)[0]));
    // With these divisors 1 / 1 comes out too great where neighbours share a division.
    EXPECT_EQ(quotients_of(ends, {1, 7, 1, 11, 1, 1, 1, 1}), ends);
    // A product of two divisors leaves the range of doubles, then a reciprocal.
    for (const doubles& divisors : {doubles{1e-160, 1e-160, 1e120, 1e120, 1e-160, 1, 1e120, 1},
                                    doubles{1e-310, 1e100, 1, 1, 1e100, 1, 1, 1}}) {
      // 1e-160 * 1e-160 is 1e-320, a denormal with few digits left, and 1 / 1e-310 is beyond
      // DBL_MAX. The quotients themselves, 1e151 and 1e301, are in range and must survive.
      EXPECT_DOUBLE_EQ(quotients_of(doubles(8, 1e-9), divisors)[0], 1e-9 / divisors[0]);
    }
    // The sign of a zero divisor is ignored: 4 / -0 gives INFINITY, where plain division gives
    // -INFINITY.
    EXPECT_EQ(quotients_of({4, -4, INFINITY, 1, 1, 1, 1, 1}, {-0., 0, 0, INFINITY, 1, 3, 4, 5}),
              (doubles{INFINITY, -INFINITY, INFINITY, 0, 1, third, 0.25, 0.2}));
  });
}

KERNEL_TEST(kit_float_kernels, quotients_of_a_constant) {
  const float value = -1;
  dice roll;
  // A factor of 0 to 3 makes about a quarter of the divisors zero, so short rows come both with
  // and without one.
  const auto often_zero = [](dice& roll) { return ordinary<float>(roll) * roll.between(0, 3); };
  for (int length = 1; length < 40; length++) {
    test_image<float> vector = vector_of<float>(roll, length, often_zero);
    const test_image<float> divisor = vector;
    const ruk_status by_zero =
        ruk_div_c_rev_32f_kernel(vector.data(), &value, vector.data(), length);
    bool has_zero = false;
    for (int x = 0; x < length; x++) {
      has_zero |= divisor.at(x, 0) == 0;
      EXPECT_FLOAT_EQ(vector.at(x, 0), value / divisor.at(x, 0));
    }
    EXPECT_EQ(by_zero, has_zero ? rukStsDivByZero : rukStsNoErr);
    EXPECT_TRUE(vector.surroundings_are_untouched());
  }

  // The last four are divided exactly, because of the 0 among them.
  alignas(16) float vector[] = {INFINITY, 4, 4, 4, INFINITY, 4, -0.f, NAN};
  EXPECT_EQ(ruk_div_c_rev_32f_kernel(vector, &value, vector, 8), rukStsDivByZero);
  // -1 / INFINITY is NaN in this first group of four, yet 0 in the exactly divided second group.
  EXPECT_TRUE(std::isnan(vector[0]));
  EXPECT_EQ(vector[4], 0);
  EXPECT_EQ(vector[5], -0.25);
  // The divisor is -0, but its sign does not count, so the constant alone gives the infinity its
  // sign.
  EXPECT_EQ(vector[6], -INFINITY);
  EXPECT_TRUE(std::isnan(vector[7]));
}

using parts = std::array<double, 2>;

template <class T>
parts quotient_of(ruk_complex<T> dividend, ruk_complex<T> divisor, auto kernel) {
  const ruk_status by_zero = kernel(&divisor, &dividend, &dividend, 1);
  // The kernel has written over the dividend, which now holds the quotient. Both parts must be NaN
  // exactly when division by zero is reported.
  EXPECT_EQ(by_zero == rukStsDivByZero, std::isnan(dividend.re) && std::isnan(dividend.im));
  return {dividend.re, dividend.im};
}

template <class T>
parts root_of(ruk_complex<T> z, auto kernel) {
  kernel(&z, &z, 1);
  return {z.re, z.im};
}

using complex_32f = ruk_complex<float>;
using complex_64f = ruk_complex<double>;

KERNEL_TEST(kit_float_kernels, quotients_and_roots_of_complex_numbers) {
  EXPECT_EQ(quotient_of(complex_64f{3, 4}, complex_64f{0, 1}, ruk_div_64fc_kernel), (parts{4, -3}));
  EXPECT_EQ(quotient_of(complex_32f{1e19, 0}, complex_32f{1e19, 0}, ruk_div_32fc_kernel),
            (parts{1, 0}));
  EXPECT_TRUE(
      std::isnan(quotient_of(complex_32f{1, 0}, complex_32f{0, 0}, ruk_div_32fc_kernel)[0]));

  // The imaginary part is -0, yet the root is 2i and not -2i. The single-precision kernel differs
  // here by level, as the next test shows.
  EXPECT_EQ(root_of(complex_64f{-4, -0.}, ruk_sqrt_64fc_kernel), (parts{0, 2}));
  EXPECT_EQ(root_of(complex_64f{-3, -4}, ruk_sqrt_64fc_kernel), (parts{1, -2}));
  EXPECT_EQ(root_of(complex_64f{0, 0}, ruk_sqrt_64fc_kernel), (parts{0, 0}));
  // Squaring 1e300 on the way to the magnitude would overflow, and squaring 2e-300 in the next
  // check would vanish to 0.
  EXPECT_DOUBLE_EQ(root_of(complex_64f{1e300, 0}, ruk_sqrt_64fc_kernel)[0], 1e150);
  EXPECT_DOUBLE_EQ(root_of(complex_64f{0, 2e-300}, ruk_sqrt_64fc_kernel)[1], 1e-150);
}

TEST(kit_float_kernels, complex_roots_heed_the_sign_of_a_zero_as_each_level_does) {
  at_every_level([](ruk_cpu_column cpu) {
    const auto kernel = ruk_sqrt_32fc_kernel.variants[cpu];
    EXPECT_EQ(root_of(complex_32f{-4, -0.f}, kernel), (parts{0, cpu < ruk_cpu_sse41 ? -2. : 2.}));
    EXPECT_FALSE(std::signbit(root_of(complex_32f{4, -0.f}, kernel)[1]));
  });
}

KERNEL_TEST(kit_float_kernels, roots_of_doubles_leave_the_control_word_alone) {
  constexpr uint32_t word = _MM_MASK_MASK | 0x40;  // denormals are zero
  double roots[] = {-1, 4, -0., NAN};
  const uint32_t own = _mm_getcsr();
  _mm_setcsr(word);
  const ruk_status negative = ruk_sqrt_64f_kernel(roots, roots, 4);
  const uint32_t after = _mm_getcsr();
  // The test's own control word returns before the checks, so they run under the usual settings.
  // The root of -1 would raise the invalid flag, so `after` equals `word` only if the flags are
  // restored too.
  _mm_setcsr(own);
  EXPECT_EQ(after, word);
  EXPECT_EQ(negative, rukStsSqrtNegArg);
  EXPECT_TRUE(std::isnan(roots[0]));
  EXPECT_EQ(roots[1], 2);
  EXPECT_TRUE(std::signbit(roots[2]));
  // Without the -1 no error is left: neither -0 nor NaN counts as a negative argument.
  EXPECT_EQ(ruk_sqrt_64f_kernel(roots + 1, roots + 1, 3), rukStsNoErr);
}

}  // namespace

// The kernels of conversions and ramps.
#include <xmmintrin.h>

#include <cmath>
#include <limits>
#include <type_traits>

#include "kit/core/convert_kernels.h"
#include "kit/core/ramp_kernels.h"
#include "kit_test.h"

namespace {

// The rules are written in this type, which holds every element and every sum of them.
using real = long double;

// The clamp is made in `real`, so an infinity becomes a limit of T. What is not a number passes
// through the clamp, so a rule for an integer T has to replace it first. The rule also has to
// round: the cast just cuts, and 2.7 would become 2.
template <class T>
T saturated(real value) {
  using range = std::numeric_limits<T>;
  if constexpr (std::is_integral_v<T>) value = std::clamp<real>(value, range::min(), range::max());
  return T(value);
}

// Numbers of all magnitudes, ties among them and the float below a half. Of the integers, half are
// those between which a scaling to 8 bits goes up by one.
template <class T>
T any_value(dice& roll) {
  if constexpr (std::is_integral_v<T>) {
    if (roll.between(0, 1)) return roll.any<T>() >> roll.between(0, 8 * int(sizeof(T)) - 1);
    const uint64_t step = std::make_unsigned_t<T>(-1) / 255;
    // For uint16_t the step is 257: k * 257 + 128 scales to just below k + 0.5 and k * 257 + 129
    // to just above. The lowest value is added in unsigned arithmetic, where a wrap is defined,
    // and the cast brings back the sign.
    return T(roll.between(0, 254) * step + step / 2 + roll.between(0, 1) +
             uint64_t(std::numeric_limits<T>::min()));
  } else {
    constexpr float others[] = {NAN, -NAN, INFINITY, -INFINITY, 0x1.FFFFFEp-2f};
    if (roll.between(0, 9) == 0) return others[roll.between(0, 4)];
    // 16 bits times a power of two are exact in a float. The largest reach 2^45, past every 32-bit
    // range, and the negative powers leave fractions, halves among them.
    return std::ldexp(float(roll.any<int16_t>()), roll.between(-10, 30));
  }
}

// Holds kernel(src, dst, len, more...) to a rule for each element.
template <class S, class D, class Length, class... More>
void follows(auto rule, layout pixels, void (*kernel)(const S*, D*, Length, More...),
             std::type_identity_t<More>... more) {
  dice roll;
  for (int i = 0; i < 50; i++) {
    const int length = roll.between(0, 60) * pixels.stride;
    test_image<S> src(roll, length, 1);
    test_image<D> dst(roll, length, 1);
    const test_image<D> before = dst;
    src.fill(roll, any_value<S>);
    kernel(src.data(), dst.data(), length, more...);
    for (int x = 0; x < length; x++) {
      const bool is_alpha = x % pixels.stride >= pixels.channels;
      const D expected = is_alpha ? before.at(x, 0) : saturated<D>(rule(src.at(x, 0)));
      const D found = dst.at(x, 0);
      // Bytes are compared, not values, so a zero of the wrong sign fails where == would let it
      // pass.
      ASSERT_EQ(std::memcmp(&found, &expected, sizeof(D)), 0) << +found << " for " << +expected;
    }
    ASSERT_TRUE(dst.surroundings_are_untouched());
  }
}

KERNEL_TEST(kit_convert, kernels_keep_values) {
  // What is not a number becomes infinity here and then the largest D in `saturated`. Halves go to
  // even, so 2.5 becomes 2.
  const auto nearest = [](real x) { return x == x ? std::rint(x) : INFINITY; };
  follows(nearest, c1, ruk_convert_8s32f_kernel);
  follows(nearest, c1, ruk_convert_8u32f_kernel);
  follows(nearest, c1, ruk_convert_16s32f_kernel);
  follows(nearest, c1, ruk_convert_16u32f_kernel);
  follows(nearest, c1, ruk_convert_32s32f_kernel);
  follows(nearest, c1, ruk_convert_16s32s_kernel);
  follows(nearest, c1, ruk_convert_32s16s_kernel);
  follows(nearest, c1, ruk_convert_8u16s_c1_kernel, 1);
  follows(nearest, c1, ruk_convert_16s8u_c1_kernel);

  const auto both = [=](auto c1_kernel, auto ac4_kernel, auto... hint) {
    follows(nearest, c1, c1_kernel, hint...);
    follows(nearest, ac4, ac4_kernel);
  };
  both(ruk_convert_32s8s_c1_kernel, ruk_convert_32s8s_ac4_kernel);
  both(ruk_convert_32s8u_c1_kernel, ruk_convert_32s8u_ac4_kernel);
  both(ruk_convert_32f8s_c1_kernel, ruk_convert_32f8s_ac4_kernel);
  both(ruk_convert_32f8u_c1_kernel, ruk_convert_32f8u_ac4_kernel);
  both(ruk_convert_32f16s_c1_kernel, ruk_convert_32f16s_ac4_kernel);
  both(ruk_convert_32f16u_c1_kernel, ruk_convert_32f16u_ac4_kernel);
  both(ruk_convert_8s32s_c1_kernel, ruk_convert_8s32s_ac4_kernel, 0);
  both(ruk_convert_8u32s_c1_kernel, ruk_convert_8u32s_ac4_kernel, 1);
  both(ruk_convert_8s32f_c1_kernel, ruk_convert_8s32f_ac4_kernel, 0);
  both(ruk_convert_8u32f_c1_kernel, ruk_convert_8u32f_ac4_kernel, 1);
  both(ruk_convert_16s32f_c1_kernel, ruk_convert_16s32f_ac4_kernel, 0);
  both(ruk_convert_16u32f_c1_kernel, ruk_convert_16u32f_ac4_kernel, 1);
}

KERNEL_TEST(kit_convert, kernels_scale_and_round) {
  // A positive scale divides and a negative one multiplies: 7 turns 320 into 2.5, and -3 turns 3
  // into 24. At 140 even the largest finite float made by `any_value`, 2^45, ends up as zero.
  for (int scale : {-140, -3, 0, 1, 7, 32, 140}) {
    SCOPED_TRACE(scale);
    // What is not a number becomes `other`.
    const auto with = [=](real (*round)(real), real other) {
      return [=](real x) { return x == x ? round(std::ldexp(x, -scale)) : other; };
    };
    const auto cut = with(std::trunc, 0);
    const auto even = with(std::rint, 0);
    if (scale > -128) {  // or zero times the factor is not a number
      follows(cut, c1, ruk_convert_32f8s_sfs_kernel, 0, scale);
      follows(cut, c1, ruk_convert_32f8u_sfs_kernel, 0, scale);
      follows(cut, c1, ruk_convert_32f16u_sfs_kernel, 0, scale);
      // Modes 1, 2 and -1 all have to round halves to even, while 0 above cuts.
      follows(even, c1, ruk_convert_32f8s_sfs_kernel, 1, scale);
      follows(even, c1, ruk_convert_32f8u_sfs_kernel, 2, scale);
      follows(even, c1, ruk_convert_32f16u_sfs_kernel, -1, scale);
      follows(with(std::round, INFINITY), c1, ruk_convert_32f8s_sfs_away_kernel, scale);
      follows(with(std::round, INFINITY), c1, ruk_convert_32f8u_sfs_away_kernel, scale);
      follows(with(std::round, 0), c1, ruk_convert_32f16u_sfs_away_kernel, scale);
    }
    if (scale == 1 || scale == 7 || scale == 32) {
      follows(with(std::round, 0), c1, ruk_convert_64s32s_sfs_away_kernel, scale);
    }
    const auto of_half = [](auto rule) {
      // Half floats are widened by another kernel before the rule sees them, so these checks rest
      // on that of ruk_convert_16f32f_kernel in kernels_of_half_precision.
      return [=](uint16_t half) {
        float value;
        ruk_convert_16f32f_kernel(&half, &value, 1);
        return rule(value);
      };
    };
    follows(of_half(cut), c1, ruk_convert_16f16s_sfs_kernel, 0, scale);
    follows(of_half(even), c1, ruk_convert_16f16s_sfs_kernel, 1, scale);
  }
  // The sum of the largest number and a half would wrap.
  const int64_t largest = INT64_MAX;
  int32_t found;
  ruk_convert_64s32s_sfs_away_kernel(&largest, &found, 1, 32);
  EXPECT_EQ(found, INT32_MAX);
}

KERNEL_TEST(kit_convert, kernels_scale_to_8u) {
  const auto all = [](auto lowest, auto accurate, auto fast, layout pixels) {
    // The division leaves no remainder: 65535 / 255 is 257 and 4294967295 / 255 is 16843009. Both
    // are odd, so no whole x lies at a tie.
    constexpr real step = std::make_unsigned_t<decltype(lowest)>(-1) / 255;
    const auto nearest = [=](real x) { return std::rint((x - lowest) / step); };
    follows(nearest, pixels, accurate);
    // The fast form goes up too early for the lower half of the results.
    const auto early = [=](real x) { return nearest(x < lowest + 128 * step ? x + 1 : x); };
    // At a step of 257, an x of 128 above the lowest belongs to 0, as 128 / 257 is below a half,
    // but the fast form gives 1.
    follows(early, pixels, fast);
  };
  all(INT32_MIN, ruk_scale_32s8u_c1_accurate_kernel, ruk_scale_32s8u_c1_fast_kernel, c1);
  all(INT32_MIN, ruk_scale_32s8u_ac4_accurate_kernel, ruk_scale_32s8u_ac4_fast_kernel, ac4);
  // INT16_MIN is an int, and without the cast the step would be that of 32 bits.
  all(int16_t(INT16_MIN), ruk_scale_16s8u_ac4_accurate_kernel, ruk_scale_16s8u_ac4_fast_kernel,
      ac4);
  all(uint16_t(0), ruk_scale_16u8u_ac4_accurate_kernel, ruk_scale_16u8u_ac4_fast_kernel, ac4);

  constexpr ruk_scale_32f8u_params params = {.lo = -2.25, .hi = 30.5, .bias = 0.5, .factor = 16};
  const auto linear = [=](real x) {
    // What is not a number counts as the upper end, 30.5, which gives 488.5 and so saturates to
    // 255. Multiples of 1/16 within the bounds are ties: 1 gives 16.5 and becomes 16.
    return std::rint((x == x ? std::clamp<real>(x, -2.25, 30.5) : 30.5) * 16 + 0.5);
  };
  follows(linear, c1, ruk_scale_32f8u_c1_kernel, &params);
  follows(linear, ac4, ruk_scale_32f8u_ac4_kernel, &params);
}

KERNEL_TEST(kit_convert, kernels_of_half_precision) {
  const auto half_of = [](auto kernel, auto value, int mode) {
    uint16_t half;
    kernel(&value, &half, 1, mode);
    return half;
  };
  // From 2048 to 4096 half floats are 2 apart, so 2051 lies midway between 0x6801 and 0x6802:
  // cutting gives the lower, nearest the even one. 65520 is midway between the largest finite
  // half, 65504, and 65536, and goes to infinity.
  const struct {
    float value;
    uint16_t cut, nearest;
  } rows[] = {
      {0, 0, 0},
      {2049, 0x6800, 0x6800},
      {2051, 0x6801, 0x6802},
      {32767, 0x77FF, 0x7800},
      {-32768, 0xF800, 0xF800},
      {-0.0, 0x8000, 0x8000},
      {65504, 0x7BFF, 0x7BFF},
      {65519, 0x7BFF, 0x7BFF},
      {65520, 0x7BFF, 0x7C00},
      {-1e6, 0xFBFF, 0xFC00},
      {INFINITY, 0x7C00, 0x7C00},
      {NAN, 0x7E00, 0x7FFF},
      {0x0.8p-24, 0, 0},
      {0x0.Cp-24, 0, 1},
      {0x0.800001p-24, 0, 0},  // rounded twice
  };
  for (const auto& row : rows) {
    SCOPED_TRACE(row.value);
    EXPECT_EQ(half_of(ruk_convert_32f16f_kernel, row.value, 0), row.cut);
    EXPECT_EQ(half_of(ruk_convert_32f16f_kernel, row.value, 1), row.nearest);
  }
  // One counter serves as every int16_t and, cast to unsigned, as every half-precision pattern. It
  // is an int so that it can step past INT16_MAX and end the loop.
  for (int i = INT16_MIN; i <= INT16_MAX; i++) {
    for (int mode : {0, 1}) {
      ASSERT_EQ(half_of(ruk_convert_16s16f_kernel, int16_t(i), mode),
                half_of(ruk_convert_32f16f_kernel, float(i), mode));
    }
    const uint16_t half = uint16_t(i);
    float value;
    ruk_convert_16f32f_kernel(&half, &value, 1);
    const int exponent = half >> 10 & 31;
    const int fraction = half & 1023;
    if (exponent == 31 && fraction != 0) {
      ASSERT_TRUE(std::isnan(value));
    } else {
      // An exponent of 0 has no implicit leading bit. For 0x3C00 the exponent is 15 and the
      // fraction 0, so the value is 1024 * 2^-10 = 1.
      const float magnitude = exponent == 31  ? INFINITY
                              : exponent == 0 ? std::ldexp(fraction, -24)
                                              : std::ldexp(fraction + 1024, exponent - 25);
      // -0.0 equals 0.0 here; the way back to 0x8000 below is what checks the sign of zero.
      ASSERT_EQ(value, half < 0x8000 ? magnitude : -magnitude);
      ASSERT_EQ(half_of(ruk_convert_32f16f_kernel, value, 0), half);
      ASSERT_EQ(half_of(ruk_convert_32f16f_kernel, value, 1), half);
    }
  }
}

KERNEL_TEST(kit_convert, kernels_and_the_control_word) {
  const float reals[] = {3.5, NAN};
  // 2^24 + 3 needs 25 bits. Its neighbours among the floats are 2^24 + 2 and 2^24 + 4, and the
  // rounding mode decides which one comes out.
  const int32_t odd = (1 << 24) + 3;
  int8_t by_mode, nearest[2], away[2];
  float cut;
  const unsigned before = _mm_getcsr();
  // Both rounding bits set mean toward zero; the low six bits are the exception flags, cleared to
  // show what the kernels raise.
  const unsigned toward_zero = (before & ~0x3Fu) | 0x6000;
  _mm_setcsr(toward_zero);
  ruk_convert_32f8s_sfs_kernel(reals, nearest, 2, 1, 0);
  ruk_convert_32f8s_sfs_away_kernel(reals, away, 2, 0);
  const unsigned after = _mm_getcsr();
  ruk_convert_32f8s_c1_kernel(reals, &by_mode, 1);
  ruk_convert_32s32f_kernel(&odd, &cut, 1);
  _mm_setcsr(before);
  EXPECT_EQ(nearest[0], 4);
  EXPECT_EQ(away[0], 4);
  // 0x6001 picks the rounding bits and the invalid flag: the two sfs kernels have to leave the
  // mode as it was and convert NAN without raising that flag.
  EXPECT_EQ(after & 0x6001, toward_zero & 0x6001);
  EXPECT_EQ(by_mode, 3);
  EXPECT_EQ(cut, (1 << 24) + 2);
}

template <class T, class Real>
void rises(void (*kernel)(T*, int, const Real*, const Real*)) {
  // Sums of these are exact, and the ramps leave the range of every integer.
  const Real unit = sizeof(Real) == 8 ? 32768.5 : 0.5;
  dice roll;
  for (int i = 0; i < 300; i++) {
    const int length = roll.between(0, 70);
    // Integer division by 256 keeps about half the offsets within 546 units. The others reach
    // 140000 units, which is 70000 for floats and about 4.6 * 10^9 for doubles.
    const Real offset = roll.between(-140000, 140000) / (roll.between(0, 1) ? 1 : 256) * unit;
    const Real slope = roll.between(-300, 300) * unit;
    test_image<T> dst(roll, length, 1);
    kernel(dst.data(), length, &offset, &slope);
    for (int x = 0; x < length; x++) {
      const real value = offset + x * real(slope);
      ASSERT_EQ(dst.at(x, 0), saturated<T>(std::is_integral_v<T> ? std::rint(value) : value));
    }
    ASSERT_TRUE(dst.surroundings_are_untouched());
  }
}

KERNEL_TEST(kit_convert, ramp_kernels) {
  rises(ruk_vector_slope_8u_kernel);
  rises(ruk_vector_slope_8s_kernel);
  rises(ruk_vector_slope_16u_kernel);
  rises(ruk_vector_slope_16s_kernel);
  rises(ruk_vector_slope_32f_kernel);
  rises(ruk_vector_slope_64f_kernel);
  rises(ruk_vector_slope_32u_kernel);
  rises(ruk_vector_slope_32s_kernel);

  // Doubles are added up, if they lie at a multiple of 8.
  const double offset = 1, slope = 0.1;
  alignas(16) double room[5];
  for (int at : {0, 8, 4}) {
    char* const dst = reinterpret_cast<char*>(room) + at;
    ruk_vector_slope_64f_kernel(reinterpret_cast<double*>(dst), 3, &offset, &slope);
    double last;
    std::memcpy(&last, dst + 16, sizeof last);
    // Adding 0.1 twice gives 1.2000000000000002, while 1 + 2 * 0.1 gives 1.2, so the last bit
    // tells the two forms apart.
    EXPECT_EQ(last, at == 4 ? 1.2 : 1.1 + 0.1);
  }
}

}  // namespace

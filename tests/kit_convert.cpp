// Conversions between element types, and ramps.
#include <xmmintrin.h>

#include <cmath>
#include <limits>

#include "kit_test.h"

namespace {

// Holds the conversions to references kept apart from them. exactly() scales, rounds and saturates
// in long double, some_number() supplies ties and numbers of many sizes, and converts() runs one
// conversion on a random image and compares each element. converted() instead fills a whole array
// with one value and insists on one answer at every position, which lets tables list expected
// numbers, some of them level by level. The test that changes the control register saves it first
// and restores it on the way out.
constexpr ruk_round_mode modes[] = {ruk_round_zero, ruk_round_nearest_even, ruk_round_nearest_away,
                                    ruk_round_mode(-1)};

// value * 2^-scale, rounded and saturated, in arithmetic that holds every bit.
template <class D>
D exactly(long double value, ruk_round_mode mode, int scale) {
  value = std::ldexp(value, -scale);
  if (mode == ruk_round_zero) {
    value = std::trunc(value);
  } else if (mode == ruk_round_nearest_even) {
    value = std::rint(value);
  } else {
    // Any other mode value, such as the -1 in modes, lands here and rounds halves away from zero:
    // 5 at scale 1 is 2.5 and gives 3, where the branches above give 2.
    value = std::round(value);
  }
  if (value > std::numeric_limits<D>::max()) return std::numeric_limits<D>::max();
  if (value < std::numeric_limits<D>::min()) return std::numeric_limits<D>::min();
  return D(value);
}

// Numbers of all magnitudes, ties and limits among them.
template <class T>
T some_number(dice& roll) {
  if constexpr (std::is_integral_v<T>) {
    // Shifting by up to one bit less than the width spreads the values over all magnitudes; a
    // negative number ends at -1, not 0.
    return roll.any<T>() >> roll.between(0, 8 * int(sizeof(T)) - 1);
  } else {
    const T halves = T(roll.any<int32_t>() >> roll.between(0, 31)) / 2;
    // Three draws in four stay multiples of one half, so that ties are frequent; the rest are
    // scaled by up to 2^40 either way.
    return roll.between(0, 3) ? halves : std::ldexp(halves, roll.between(-40, 40));
  }
}

// Fills a source, converts it and compares every pixel with rule(source pixel).
template <class S, class D, class Function, class Rule>
void converts(dice& roll, Function convert, Rule rule, int channels = 1) {
  const ruk_size roi = {roll.between(1, 70), roll.between(1, 5)};
  test_image<S> src(roll, roi.width * channels, roi.height);
  test_image<D> dst(roll, roi.width * channels, roi.height);
  src.fill(roll, some_number<S>);
  ASSERT_EQ(convert(src.data(), src.step(), dst.data(), dst.step(), roi), rukStsNoErr);
  for (int y = 0; y < roi.height; y++) {
    for (int x = 0; x < roi.width * channels; x++) {
      ASSERT_EQ(dst.at(x, y), rule(src.at(x, y))) << "of " << +src.at(x, y);
    }
  }
  ASSERT_TRUE(dst.surroundings_are_untouched());
}

TEST(kit_convert, keeps_and_saturates_values) {
  const auto same = [](auto x) { return x; };
  const auto to_8u = [](int x) { return std::clamp(x, 0, 255); };
  at_every_level([&](ruk_cpu_column) {
    dice roll;
    for (int i = 0; i < 100; i++) {
      converts<uint8_t, uint16_t>(roll, ruk_convert_8u16u_c1, same);
      converts<uint8_t, int16_t>(roll, ruk_convert_8u16s_c1, same);
      converts<int8_t, int16_t>(roll, ruk_convert_8s16s_c1, same);
      converts<int16_t, int32_t>(roll, ruk_convert_16s32s_c1, same);
      converts<uint16_t, int32_t>(roll, ruk_convert_16u32s_c1, same);
      converts<int16_t, float>(roll, ruk_convert_16s32f_c1, same);
      converts<uint16_t, float>(roll, ruk_convert_16u32f_c1, same);
      converts<uint16_t, uint8_t>(roll, ruk_convert_16u8u_c1, to_8u);
      converts<int16_t, uint8_t>(roll, ruk_convert_16s8u_c1, to_8u);
      converts<uint16_t, uint8_t>(roll, ruk_convert_16u8u_c3, to_8u, 3);
    }
    const int32_t extremes[] = {INT32_MIN, 0, INT32_MAX};
    std::vector<double> widened(3);
    EXPECT_EQ(ruk_convert_32s64f(extremes, widened.data(), 3), rukStsNoErr);
    EXPECT_EQ(widened, std::vector<double>(extremes, extremes + 3));
  });
}

TEST(kit_convert, scales_and_rounds) {
  at_every_level([&](ruk_cpu_column) {
    dice roll;
    for (int i = 0; i < 1500; i++) {
      const ruk_round_mode mode = modes[roll.between(0, 3)];
      const int scale = roll.between(0, 3) ? roll.between(-35, 35) : roll.between(-126, 126);
      SCOPED_TRACE("mode " + std::to_string(mode) + ", scale " + std::to_string(scale));
      // Appends mode and scale to the arguments, since converts() calls each conversion with the
      // pointers, steps and region only.
      const auto with = [=](auto convert) {
        return [=](auto... arguments) { return convert(arguments..., mode, scale); };
      };
      // To 16s, ties to even, a scale above 31 counts as 31.
      const int scale_16s = mode == ruk_round_nearest_even ? std::min(scale, 31) : scale;
      converts<int32_t, int16_t>(roll, with(ruk_convert_32s16s_c1_sfs),
                                 [=](int32_t x) { return exactly<int16_t>(x, mode, scale_16s); });
      converts<int32_t, uint16_t>(roll, with(ruk_convert_32s16u_c1_sfs),
                                  [=](int32_t x) { return exactly<uint16_t>(x, mode, scale); });
      converts<float, int16_t>(roll, with(ruk_convert_32f16s_c1_sfs),
                               [=](float x) { return exactly<int16_t>(x, mode, scale); });
    }
    // 16777473 / 512 is just above 32768.5 and rounds to 32769. As a float the number would become
    // 16777472, an exact tie, and give the even 32768, so the integer must not pass through single
    // precision.
    const int32_t tie_as_a_float = (1 << 24) + (1 << 8) + 1;
    uint16_t found;
    ruk_convert_32s16u_c1_sfs(&tie_as_a_float, 4, &found, 2, {1, 1}, ruk_round_nearest_even, 9);
    EXPECT_EQ(found, 32769);
  });
}

TEST(kit_convert, maps_16_bits_onto_8) {
  std::vector<uint16_t> all(65536);
  for (int i = 0; i < 65536; i++) all[i] = uint16_t(i);
  std::vector<int16_t> all_signed(65536);
  // The signed values are the unsigned ones less 32768, so element i must map to the same byte in
  // both: 0 and -32768 to 0, 65535 and 32767 to 255.
  for (int i = 0; i < 65536; i++) all_signed[i] = int16_t(i - 32768);
  at_every_level([&](ruk_cpu_column) {
    for (ruk_hint hint : {ruk_hint_none, ruk_hint_fast, ruk_hint_accurate}) {
      std::vector<uint8_t> mapped(65536), mapped_signed(65536);
      constexpr ruk_size square = {256, 256};
      EXPECT_EQ(ruk_scale_16u8u_c1(all.data(), 512, mapped.data(), 256, square, hint), rukStsNoErr);
      EXPECT_EQ(ruk_scale_16s8u_c1(all_signed.data(), 512, mapped_signed.data(), 256, square, hint),
                rukStsNoErr);
      EXPECT_EQ(mapped, mapped_signed);
      for (int i = 0; i < 65536; i++) {
        // The fast form is one too high at 128 values.
        const bool off = hint != ruk_hint_accurate && i % 257 == 128 && i < 128 * 257;
        // Without a hint the result is that of the fast form. At i = 128 the quotient is 0.498,
        // which rounds to 0, and these two forms give 1.
        ASSERT_EQ(mapped[i], std::lround(i / 257.0) + off) << i;
      }
    }
  });
}

template <class S, class Function>
int32_t converted(Function convert, S value, int mode, int scale) {
  constexpr int length = 165;  // a block, some registers and a rest
  std::vector<S> src(length, value);
  std::vector<int32_t> dst(length);
  EXPECT_EQ(convert(src.data(), dst.data(), length, ruk_round_mode(mode), scale), rukStsNoErr);
  // The answer must not depend on where in the array an element lies, so dst[0] can stand for all.
  EXPECT_EQ(dst, std::vector<int32_t>(length, dst[0]));
  return dst[0];
}

TEST(kit_convert, floats_to_32s) {
  constexpr int32_t lowest = INT32_MIN, highest = INT32_MAX;
  constexpr double infinity = std::numeric_limits<double>::infinity();
  // The last three columns are the results by mode. 5 at scale 1 is 2.5 and gives 2, 2 and 3; 1.5
  // at scale -12 is 1.5 * 4096 = 6144. 8388609 plus a half, added in single precision, would
  // become 8388610, and 2147483520 is the largest float below 2^31.
  const struct {
    double value;
    int scale;
    int32_t zero, even, away;
  } rows[] = {
      {2.5, 0, 2, 2, 3},
      {-2.5, 0, -2, -2, -3},
      {3.5, 0, 3, 4, 4},
      {-0.5, 0, 0, 0, -1},
      {5, 1, 2, 2, 3},
      {1.5, -12, 6144, 6144, 6144},
      {8388609, 0, 8388609, 8388609, 8388609},
      {2147483520, 0, 2147483520, 2147483520, 2147483520},
      {2147483648, 0, highest, highest, highest},
      {1.5e9, -1, highest, highest, highest},
      {-3e9, 0, lowest, lowest, lowest},
      {infinity, 0, highest, highest, highest},
      {-infinity, 0, lowest, lowest, lowest},
      {1, 200, 0, 0, 0},
      {-1, -200, lowest, lowest, lowest},
  };
  at_every_level([&](ruk_cpu_column cpu) {
    for (const auto& row : rows) {
      SCOPED_TRACE(row.value);
      // Mode 3 is none of the named modes and must give the same results as away.
      const int32_t expected[] = {row.zero, row.even, row.away, row.away};
      for (int mode = 0; mode < 4; mode++) {
        EXPECT_EQ(converted(ruk_convert_64f32s_sfs, row.value, mode, row.scale), expected[mode]);
        EXPECT_EQ(converted(ruk_convert_32f32s_sfs, float(row.value), mode, row.scale),
                  expected[mode]);
      }
    }
    // The sum with a half rounds in double precision, not in single.
    EXPECT_EQ(converted(ruk_convert_64f32s_sfs, 0.49999999999999994, 2, 0), 1);
    // 0.49999997f + 0.5 stays below 1 in double precision and is cut to 0; in single precision the
    // sum would round up to 1.
    EXPECT_EQ(converted(ruk_convert_32f32s_sfs, 0.49999997f, 2, 0), 0);
    // The factor 2^-127 is subnormal, and some levels make it 0.
    const bool writes_exponent = cpu == ruk_cpu_ssse3 || cpu == ruk_cpu_avx2;
    EXPECT_EQ(converted(ruk_convert_32f32s_sfs, 0x1p127f, 0, 127), writes_exponent ? 0 : 1);
    EXPECT_EQ(converted(ruk_convert_64f32s_sfs, 1e300, 1, 200), cpu == ruk_cpu_ssse3 ? highest : 0);
  });
}

TEST(kit_convert, what_is_no_number_differs_between_levels) {
  constexpr int32_t low = INT32_MIN, high = INT32_MAX;
  constexpr double nan = std::numeric_limits<double>::quiet_NaN();
  const double short_nan = __builtin_nans("1");  // its payload lies in the lower half
  // Ties to even with the sign clear and set, then ties away from zero.
  struct results {
    int32_t even, even_negative, away, away_negative;
    bool operator==(const results&) const = default;
  };
  const auto of = [=](auto convert, auto value) {
    // Negating a NaN flips only its sign bit, so each mode is tried with both signs.
    return results{converted(convert, value, 1, 0), converted(convert, -value, 1, 0),
                   converted(convert, value, 2, 0), converted(convert, -value, 2, 0)};
  };
  // Widens the 16-bit results so that converted(), which expects a 32-bit destination, can run
  // this conversion as well.
  const auto to_16s = [](const float* src, int32_t* dst, int length, ruk_round_mode mode,
                         int scale) {
    std::vector<int16_t> narrow(length);
    const ruk_status status = ruk_convert_32f16s_sfs(src, narrow.data(), length, mode, scale);
    std::copy(narrow.begin(), narrow.end(), dst);
    return status;
  };
  // Indexed by the value of the level, so the rows must stay in the order of ruk_cpu_column.
  const struct {
    results from_64f, from_32f, to_16s;
  } expected[] = {
      {{low, low, low, low}, {low, low, low, low}, {0, 0, 0, 0}},
      {{0, 0, high, high}, {0, 0, high, low}, {0, 0, 32767, 32767}},
      {{0, low, high, high}, {0, low, high, low}, {0, -32768, 32767, 32767}},
      {},
      {{0, 0, high, high}, {0, 0, high, low}, {0, 0, 32767, 32767}},
      {{low, low, high, high}, {0, 0, high, low}, {0, 0, 32767, 32767}},
      {{low, low, high, high}, {high, low, high, low}, {-32768, -32768, -32768, -32768}},
  };
  at_every_level([&](ruk_cpu_column cpu) {
    EXPECT_TRUE(of(ruk_convert_64f32s_sfs, nan) == expected[cpu].from_64f);
    EXPECT_TRUE(of(ruk_convert_32f32s_sfs, float(nan)) == expected[cpu].from_32f);
    EXPECT_TRUE(of(to_16s, float(nan)) == expected[cpu].to_16s);
    const int32_t of_short_nan = converted(ruk_convert_64f32s_sfs, short_nan, 1, 0);
    EXPECT_EQ(of_short_nan, cpu == ruk_cpu_ssse3 ? high : expected[cpu].from_64f.even);
    // Zero times infinity, either of which may be the factor
    for (const auto& [value, scale] : {std::pair{0.0f, -200}, {INFINITY, 200}}) {
      // In single precision 2^200 overflows to infinity and 2^-200 becomes 0, so both products are
      // NaN.
      const int32_t of_product = converted(ruk_convert_32f32s_sfs, value, 1, scale);
      EXPECT_EQ(of_product, cpu == ruk_cpu_ssse3 ? high : low);
    }
    // Among numbers it is found wherever it lies.
    for (int x = 0; x < 128; x++) {
      std::vector<float> src(128, 2);
      std::vector<int32_t> dst(128), found(128, 2);
      src[x] = float(nan);
      // Only the element at x is NaN; its neighbours must still come out as 2.
      found[x] = expected[cpu].from_32f.even;
      ruk_convert_32f32s_sfs(src.data(), dst.data(), 128, ruk_round_nearest_even, 0);
      EXPECT_EQ(dst, found);
    }
  });
}

TEST(kit_convert, keeps_the_callers_rounding) {
  const unsigned before = _mm_getcsr();
  const float values[] = {3e9f, NAN};
  int32_t results[2];
  // Clears the rounding bits and the six sticky flags, then selects rounding up, so that a flag
  // raised later stands out.
  const unsigned upward = (before & ~0x603Fu) | 0x4000;
  at_every_level([&](ruk_cpu_column cpu) {
    // Integers are narrowed without a trace of the floats that may serve for it.
    const int32_t five = 5;
    int16_t half;
    _mm_setcsr(upward);
    ruk_convert_32s16s_c1_sfs(&five, 4, &half, 2, {1, 1}, ruk_round_nearest_even, 1);
    EXPECT_EQ(_mm_getcsr(), upward);
    _mm_setcsr(before);
    // 2.5 would give 3 under the caller's upward mode.
    EXPECT_EQ(half, 2);

    if (cpu == ruk_cpu_sse2) return;  // rounds and traps as the caller does and raises its flags
    // Unmasks the invalid-operation exception. A conversion of 3e9 or NAN that let it through
    // would now raise a signal instead of returning.
    const unsigned trapping = upward & ~0x80u;
    _mm_setcsr(trapping);
    for (const float offset : {0.3f, NAN}) ruk_vector_slope_32s(results, 2, offset, 0);
    const unsigned after_ramp = _mm_getcsr();
    ruk_convert_32f32s_sfs(values, results, 2, ruk_round_nearest_even, 0);
    const unsigned after = _mm_getcsr();
    // Restored before the expectations, whose own code would otherwise run with the trap armed.
    _mm_setcsr(before);
    EXPECT_EQ(after_ramp, trapping);
    // Only the rounding bits, the invalid mask and the invalid flag are compared; other flags,
    // such as inexact, may have been raised.
    EXPECT_EQ(after & 0x6081, trapping & 0x6081);
  });
}

TEST(kit_convert, ramps) {
  // Long enough to reach the limit at a slope of 100: element 21474836 is 2147483600, while the
  // next would be 2147483700 and is held at INT32_MAX. No float equals 2147483600, so single
  // precision would miss it.
  std::vector<int32_t> steep(21474838);
  at_every_level([&](ruk_cpu_column cpu) {
    for (int offset = 0; offset < 4; offset++) {  // of the destination from a 16-byte boundary
      alignas(16) int32_t numbers[300];
      alignas(16) float floats[300];
      int32_t* const first = numbers + offset;
      EXPECT_EQ(ruk_vector_slope_32s(first, 257, 0, 1), rukStsNoErr);
      EXPECT_EQ(ruk_vector_slope_32f(floats + offset, 257, 0, 1), rukStsNoErr);
      for (int i = 0; i < 257; i++) {
        ASSERT_EQ(first[i], i);
        ASSERT_EQ(floats[offset + i], float(i));
      }
      const auto ramp = [&](double start, double slope) {
        ruk_vector_slope_32s(first, 10, start, slope);
        return std::vector(first, first + 10);
      };
      constexpr int32_t lowest = INT32_MIN, highest = INT32_MAX;
      // With a slope of 0, halves round away from zero at each level; the rising ramp below gives
      // 0 and 2 for 0.5 and 2.5 at levels other than ruk_cpu_sse2.
      EXPECT_EQ(ramp(2.5, 0), std::vector<int32_t>(10, 3));
      EXPECT_EQ(ramp(-2.5, 0), std::vector<int32_t>(10, -3));
      EXPECT_EQ(ramp(3e9, 1), std::vector<int32_t>(10, highest));
      // NaN times the index 0 is NaN too, so even the first element is the lowest value.
      EXPECT_EQ(ramp(0, std::nan("")), std::vector<int32_t>(10, lowest));
      const std::vector<int32_t> halves = ramp(0.5, 1);
      EXPECT_EQ(halves[0], cpu == ruk_cpu_sse2 ? 1 : 0);
      EXPECT_EQ(halves[2], cpu == ruk_cpu_sse2 ? 3 : 2);
      // Element 6 is 2147483000 + 600, still in range; element 7 would be 2147483700 and
      // saturates.
      const std::vector<int32_t> end = ramp(highest - 647, 100);
      EXPECT_EQ(end[6], highest - 47);
      EXPECT_EQ(end[7], highest);
    }
    // Close to the limit, every element is its own sum.
    ruk_vector_slope_32s(steep.data(), int(steep.size()), 0, 100);
    EXPECT_EQ(steep[21474836], 2147483600);
    EXPECT_EQ(steep[21474837], INT32_MAX);
    EXPECT_EQ(ruk_vector_slope_32f(nullptr, 0, 0, 1), rukStsNullPtrErr);
    EXPECT_EQ(ruk_vector_slope_32s(steep.data(), 0, 0, 1), rukStsSizeErr);
  });
}

TEST(kit_convert, checks_its_arguments) {
  uint16_t src[4] = {};
  uint8_t dst[4] = {};
  at_every_level([&](ruk_cpu_column cpu) {
    constexpr ruk_size none = {0, 1}, one = {1, 1};
    EXPECT_EQ(ruk_convert_16u8u_c1(nullptr, 0, dst, 1, none), rukStsNullPtrErr);
    EXPECT_EQ(ruk_convert_16u8u_c1(src, 0, dst, 1, none), rukStsSizeErr);
    EXPECT_EQ(ruk_convert_16u8u_c1(src, 0, dst, 1, one), rukStsStepErr);
    // Both the pointer and the region are wrong here, and ruk_cpu_avx2 reports the region first.
    EXPECT_EQ(ruk_convert_16u8u_c3(nullptr, 6, dst, 3, none),
              cpu == ruk_cpu_avx2 ? rukStsSizeErr : rukStsNullPtrErr);
    EXPECT_EQ(ruk_scale_16u8u_c1(src, 2, dst, 0, one, ruk_hint_fast), rukStsStepErr);
    int32_t wide = 70000;
    uint16_t narrow = 0;
    // Unlike the conversions above, this one accepts steps of 0, and 70000 saturates to 65535.
    EXPECT_EQ(ruk_convert_32s16u_c1_sfs(&wide, 0, &narrow, 0, one, ruk_round_zero, 0), rukStsNoErr);
    EXPECT_EQ(narrow, 65535);
  });
}

}  // namespace

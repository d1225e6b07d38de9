// The integer functions, each against its rule in exact wide arithmetic.
#include <sys/mman.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <limits>

#include "kit_test.h"

namespace {

using wide = __int128;

// What a function stores for two operands at a scale, before it is saturated.
using rule = std::function<wide(wide a, wide b, int scale)>;

// numerator / denominator * 2^-scale to the nearest integer, ties to the even one.
wide nearest(wide numerator, wide denominator, int scale) {
  // Ties to even are symmetric about zero, so a negative number is rounded by its magnitude. The
  // division below would otherwise cut towards zero and leave a negative rest.
  if (numerator < 0) return -nearest(-numerator, denominator, scale);
  // A negative scale multiplies and a positive one divides. The scale is clamped before it is
  // negated, because INT32_MIN has no positive counterpart. The limits also keep the shifts within
  // 128 bits and change no stored result: by then it has saturated or become 0.
  numerator <<= -std::clamp(scale, -48, 0);
  denominator <<= std::clamp(scale, 0, 80);
  const wide below = numerator / denominator;
  const wide twice_the_rest = 2 * (numerator % denominator);
  // Rounds up past the half, and on a tie if the number below is odd. At scale 1, 5 has 2 below
  // and a doubled rest of 2, and 2 + 0 > 2 fails, so it stays 2. 7 has 3 below, and 2 + 1 > 2
  // makes it 4.
  return below + (twice_the_rest + below % 2 > denominator);
}

wide sum(wide a, wide b, int scale) { return nearest(a + b, 1, scale); }
wide first_less_second(wide a, wide b, int scale) { return nearest(a - b, 1, scale); }
wide second_less_first(wide a, wide b, int scale) { return nearest(b - a, 1, scale); }
wide product(wide a, wide b, int scale) { return nearest(a * b, 1, scale); }
wide square(wide a, wide, int scale) { return nearest(a * a, 1, scale); }

// The first operand is the divisor. A zero divisor gives 0 for 0 and saturates for anything else,
// since even 1 * 65535 is the largest result.
wide quotient(wide divisor, wide dividend, int scale) {
  if (divisor == 0) return dividend * 65535;
  // The rule depends on the level in force at the time of the call. At level sse2 the quotient is
  // first cut to 16 fractional bits and then rounded, so a value just above a tie can fall onto
  // it: 16385 / 32769 becomes exactly 0.5 and goes to 0, where the other levels give 1.
  if (ruk_dispatch_index != ruk_cpu_sse2) return nearest(dividend, divisor, scale);
  const wide fixed_point =
      (dividend << (16 - std::clamp(scale, -48, 0))) / (divisor << std::clamp(scale, 0, 80));
  return nearest(fixed_point, 1, 16);
}

wide root(wide a, wide, int scale) {
  // The root of a 16-bit number is below 256, so at scale 20 it has long been 0, and at -20
  // anything but 0 has saturated. Clamping there changes nothing. llrint rounds ties to even in
  // the default mode.
  return std::llrint(std::ldexp(std::sqrt((long double)a), -std::clamp(scale, -20, 20)));
}

wide exponential(wide a, wide, int scale) {
  // The scale becomes a double before it is negated, which INT32_MIN requires. For x = -32768 at
  // that scale this is 0 times infinity, which is no number; the comparison below is then false
  // and gives 32767.
  const double value = std::exp(double(a)) * std::pow(2, -double(scale));
  return value <= 32767 ? wide(value + 0.5) : 32767;
}

// Numbers of every size, extremes among them and many that end in zero bits and so make ties.
template <class T>
T operand(dice& roll) {
  constexpr int bits = 8 * sizeof(T);
  const int kind = roll.between(0, 7);
  if (kind == 0) return std::numeric_limits<T>::min() + roll.between(0, 1);
  if (kind == 1) return std::numeric_limits<T>::max() - roll.between(0, 1);
  const T number = roll.any<T>();
  if (kind < 4) return number;
  // Kinds 4 and 5 shift right for small magnitudes, and 6 and 7 then shift left again to leave
  // zero bits at the end. The conversion back to T drops what goes beyond it.
  return number >> roll.between(0, bits - 1) << (kind < 6 ? 0 : roll.between(0, bits - 1));
}

// The images of one call. A function takes its second operand from `second` or from `constant`.
template <class T>
struct operands {
  // References, because the destination may be the same image as one of the sources.
  test_image<T>& first;
  test_image<T>& second;
  test_image<T>& dst;
  ruk_size roi;
  T constant[3];
  int scale;
};

// How a function is called, and with what.
template <class T>
struct form {
  std::function<ruk_status(operands<T>&)> call;
  // The number of channels with a constant each, or 0 if the second operand comes from an image.
  int constants = 0;
  bool odd_steps = true;  // and addresses
};

// These overloads recognise a function by its signature and bring it to the one shape that
// check_call uses. This one is for two source images.
template <class T>
form<T> form_of(ruk_entry<ruk_status(const T*, int, const T*, int, T*, int, ruk_size, int)> f) {
  return {[=](operands<T>& o) {
    return f(o.first.data(), o.first.step(), o.second.data(), o.second.step(), o.dst.data(),
             o.dst.step(), o.roi, o.scale);
  }};
}

template <class T>
form<T> form_of(ruk_entry<ruk_status(const T*, int, T, T*, int, ruk_size, int)> f) {
  const auto call = [=](operands<T>& o) {
    return f(o.first.data(), o.first.step(), o.constant[0], o.dst.data(), o.dst.step(), o.roi,
             o.scale);
  };
  return {.call = call, .constants = 1};
}

template <class T>
form<T> form_of(ruk_entry<ruk_status(const T*, int, T*, int, ruk_size, int)> f) {
  const auto call = [=](operands<T>& o) {
    return f(o.first.data(), o.first.step(), o.dst.data(), o.dst.step(), o.roi, o.scale);
  };
  // With one source and no constant, the images get steps and addresses that are multiples of the
  // sample size. Several of these functions round an odd step down, as a later test shows, and the
  // rows would then not lie where the check looks for them.
  return {.call = call, .odd_steps = false};
}

template <class T>
test_image<T> image_of_operands(dice& roll, int width, int height, int grain) {
  test_image<T> image(roll, width, height, 0, grain);
  image.fill(roll, operand<T>);
  return image;
}

// One call on random images, into one of its sources or a third image.
template <class T>
void check_call(dice& roll, const form<T>& function, const rule& expected, ruk_size roi,
                int scale) {
  // A row has one sample per channel for each pixel, and the constants take turns along it. From
  // here on, width counts samples.
  const int channels = std::max(function.constants, 1);
  const int width = roi.width * channels;
  const int grain = function.odd_steps ? 1 : sizeof(T);
  const test_image<T> first = image_of_operands<T>(roll, width, roi.height, grain);
  const test_image<T> second = image_of_operands<T>(roll, width, roi.height, grain);
  // The call works on copies, so first and second still hold the operands when the result is
  // compared, even if the destination has overwritten one of them.
  test_image<T> images[] = {first, second, test_image<T>(roll, width, roi.height, 0, grain)};
  operands<T> o = {images[0], images[1], images[roll.between(0, 2)], roi, {}, scale};
  for (T& value : o.constant) value = operand<T>(roll);

  // Warnings are positive and errors negative. Random divisors contain zeros, so a warning has to
  // pass here.
  ASSERT_GE(function.call(o), rukStsNoErr);
  for (int y = 0; y < roi.height; y++) {
    for (int x = 0; x < width; x++) {
      const T a = first.at(x, y);
      const T b = function.constants ? o.constant[x % channels] : second.at(x, y);
      // Saturation takes place in the wide type. Narrowing first would wrap the very results that
      // this is meant to compare.
      const T result = std::clamp<wide>(expected(a, b, scale), std::numeric_limits<T>::min(),
                                        std::numeric_limits<T>::max());
      ASSERT_EQ(o.dst.at(x, y), result) << +a << " and " << +b << " at scale " << scale;
    }
  }
  ASSERT_TRUE(o.dst.surroundings_are_untouched());
}

// Holds one function to its rule at every level: 81 small images, one for each scale in the list,
// and then one long row. The widths from 1 to 70 leave remainders of many lengths after any vector
// loop.
template <class T>
void follows(const char* name, const form<T>& function, const rule& expected) {
  SCOPED_TRACE(name);
  // Zero is repeated to give the unscaled case more rounds. The numbers from 61 to 64 lie about
  // the width of a 64-bit shift, and the extremes would overflow if they were negated as an int.
  std::vector<int> scales = {INT32_MIN, -1000, 0, 0, 0, 0, 61, 62, 63, 64, 1000, INT32_MAX};
  for (int scale = -34; scale <= 34; scale++) scales.push_back(scale);
  dice roll;
  at_every_level([&](ruk_cpu_column) {
    for (int scale : scales) {
      const ruk_size roi = {roll.between(1, 70), roll.between(1, 3)};
      ASSERT_NO_FATAL_FAILURE(check_call(roll, function, expected, roi, scale));
    }
    check_call(roll, function, expected, {2100, 1},
               roll.between(0, 16));  // constants come in pieces
  });
}

// Here the sample type is deduced from the signature of the function. A lambda offers nothing to
// deduce it from, so the calls with one name the type themselves.
#define EXPECT_FOLLOWS(function, rule) follows(#function, form_of(function), rule)

TEST(kit_arith, sums_are_exact) {
  EXPECT_FOLLOWS(ruk_add_16s_c1_sfs, sum);
  EXPECT_FOLLOWS(ruk_add_16u_c1_sfs, sum);
  EXPECT_FOLLOWS(ruk_add_c_16s_c1_sfs, sum);
  EXPECT_FOLLOWS(ruk_add_c_16u_c1_sfs, sum);
  const auto by_channel = [](operands<uint16_t>& o) {
    return ruk_add_c_16u_c3_sfs(o.first.data(), o.first.step(), o.constant, o.dst.data(),
                                o.dst.step(), o.roi, o.scale);
  };
  follows<uint16_t>("three channels", {.call = by_channel, .constants = 3}, sum);
}

TEST(kit_arith, differences_are_exact) {
  // With two images the first is taken from the second. With a constant it is the constant that is
  // taken from the image, hence the other rule below.
  EXPECT_FOLLOWS(ruk_sub_8u_c1_sfs, second_less_first);
  EXPECT_FOLLOWS(ruk_sub_16s_c1_sfs, second_less_first);
  EXPECT_FOLLOWS(ruk_sub_16u_c1_sfs, second_less_first);
  EXPECT_FOLLOWS(ruk_sub_c_16s_c1_sfs, first_less_second);
}

TEST(kit_arith, products_are_exact) {
  EXPECT_FOLLOWS(ruk_mul_8u_c1_sfs, product);
  EXPECT_FOLLOWS(ruk_mul_16s_c1_sfs, product);
  EXPECT_FOLLOWS(ruk_mul_16u_c1_sfs, product);
  EXPECT_FOLLOWS(ruk_mul_c_8u_c1_sfs, product);
  EXPECT_FOLLOWS(ruk_mul_c_16s_c1_sfs, product);
  EXPECT_FOLLOWS(ruk_mul_c_16u_c1_sfs, product);
  EXPECT_FOLLOWS(ruk_sqr_16s_c1_sfs, square);
  EXPECT_FOLLOWS(ruk_sqr_16u_c1_sfs, square);
  // This function takes one vector and no size of an image, so the rows are passed one at a time.
  const auto by_rows = [](operands<int32_t>& o) {
    for (int y = 0; y < o.roi.height; y++) {
      ruk_mul_c_32s_sfs(o.first.row(y), o.constant[0], o.dst.row(y), o.roi.width, o.scale);
    }
    return rukStsNoErr;
  };
  follows<int32_t>("vectors of 32s", {.call = by_rows, .constants = 1}, product);
}

TEST(kit_arith, quotients_roots_and_exponentials_are_exact) {
  EXPECT_FOLLOWS(ruk_div_16u_c1_sfs, quotient);
  EXPECT_FOLLOWS(ruk_sqrt_16u_c1_sfs, root);
  EXPECT_FOLLOWS(ruk_exp_16s_c1_sfs, exponential);
}

// Single precision takes some of the longest roots for ties.
TEST(kit_arith, all_roots_of_16_bits_are_exact) {
  at_every_level([](ruk_cpu_column) {
    std::vector<uint16_t> found(65536);
    for (int x = 0; x < 65536; x++) found[x] = x;
    // The numbers lie as a square of 256 x 256 with rows of 512 bytes, and the roots replace them.
    // Scale -8 multiplies by 256, and the largest root, 255.998 * 256, still rounds to 65535, so
    // the expected value needs no saturation.
    ruk_sqrt_16u_c1_sfs(found.data(), 512, found.data(), 512, {256, 256}, -8);
    for (int x = 0; x < 65536; x++) ASSERT_EQ(found[x], int(root(x, 0, -8))) << x;
  });
}

// An estimate goes wrong first where a quotient is as close to a tie as its divisor allows.
TEST(kit_arith, quotients_next_to_a_tie_are_exact) {
  dice roll;
  for (int scale : {-16, -15, -13, -8, -1, 0, 1, 2}) {
    std::vector<uint16_t> divisors, dividends;
    while (divisors.size() < 300) {
      const int64_t divisor = roll.between(1, 65535);
      const int64_t dividend = roll.between(1, 65535);
      const double exact = std::ldexp(dividend, -scale) / divisor;
      // Keeps a pair if its scaled quotient lies within 1/2048 of a half and is no larger than
      // 65536. The pairs are drawn before the levels are visited, so all levels divide the same
      // ones.
      if (exact > 65536 || std::abs(exact - std::floor(exact) - 0.5) > 0x1p-11) continue;
      divisors.push_back(divisor);
      dividends.push_back(dividend);
    }
    at_every_level([&](ruk_cpu_column) {
      std::vector<uint16_t> found(divisors.size());
      ruk_div_16u_c1_sfs(divisors.data(), 0, dividends.data(), 0, found.data(), 0,
                         {int(found.size()), 1}, scale);
      for (size_t i = 0; i < found.size(); i++) {
        // Has to be worked out inside the loop over the levels, because quotient() follows a
        // different rule at sse2.
        const int expected = std::min<wide>(quotient(divisors[i], dividends[i], scale), 65535);
        ASSERT_EQ(found[i], expected) << dividends[i] << " / " << divisors[i];
      }
    });
  }
}

TEST(kit_arith, division_tells_level_sse2_apart_and_warns_of_zero) {
  const struct {
    uint16_t dividend, divisor;
    int scale;
    uint16_t at_sse2, above;
  } quotients[] = {
      {16385, 32769, 0, 0, 1},  {40001, 40000, 1, 0, 1}, {49153, 32769, 0, 1, 1},
      {5, 2, 0, 2, 2},          {1, 3, -13, 2731, 2731}, {1, 65535, -31, 32768, 32769},
      {7, 0, 17, 65535, 65535}, {0, 0, -32, 0, 0},
  };
  at_every_level([&](ruk_cpu_column cpu) {
    for (const auto& q : quotients) {
      // In the first of two rows, among harmless neighbours.
      std::vector<uint16_t> divisors(80, 1), image(80, q.dividend);
      // A row is 40 samples, or 80 bytes, of which 35 are divided. The special divisor is in the
      // first row and the second has none, so the warning has to survive a row without zeros.
      divisors[5] = q.divisor;
      EXPECT_EQ(ruk_div_16u_c1_sfs(divisors.data(), 80, image.data(), 80, image.data(), 80, {35, 2},
                                   q.scale),
                q.divisor == 0 ? rukStsDivByZero : rukStsNoErr);
      EXPECT_EQ(image[5], cpu == ruk_cpu_sse2 ? q.at_sse2 : q.above) << q.dividend;
    }
  });
}

TEST(kit_arith, exponential_has_its_known_values) {
  const struct {
    int16_t x;
    int scale;
    int16_t result;
  } powers[] = {{0, 1, 1},
                {10, 0, 22026},
                {-3, -13, 408},
                {0, -15, 32767},
                {-12, -16, 0},
                {-11, -16, 1},
                {21, 16, 20124},
                {22, 16, 32767},
                {22, 17, 27351},
                {-12, -17, 1},
                {-32768, INT32_MIN, 32767}};
  for (const auto& power : powers) {
    int16_t found;
    ruk_exp_16s_c1_sfs(&power.x, 2, &found, 2, {1, 1}, power.scale);
    EXPECT_EQ(found, power.result) << power.x << " at scale " << power.scale;
  }
}

TEST(kit_arith, absolute_values_and_differences) {
  // In the wide type -32768 becomes 32768, which check_call then saturates to 32767.
  const auto magnitude = [](wide a, wide, int) { return a < 0 ? -a : a; };
  const auto absolute = [](operands<int16_t>& o) {
    return ruk_abs_16s_c1(o.first.data(), o.first.step(), o.dst.data(), o.dst.step(), o.roi);
  };
  follows<int16_t>("absolute value", {.call = absolute, .odd_steps = false}, magnitude);

  const auto distance = [](wide a, wide b, int) { return a < b ? b - a : a - b; };
  // The scale, which runs far beyond the range of a pixel, serves as the constant.
  const auto to_scale = [=](wide a, wide, int value) {
    // A constant outside the range of a pixel counts as the nearest pixel value, so -1000 acts as
    // 0 and INT32_MAX as 65535.
    return distance(a, std::clamp(value, 0, 65535), 0);
  };
  const auto of_images = [](operands<uint16_t>& o) {
    return ruk_abs_diff_16u_c1(o.first.data(), o.first.step(), o.second.data(), o.second.step(),
                               o.dst.data(), o.dst.step(), o.roi);
  };
  const auto of_constant = [](operands<uint16_t>& o) {
    return ruk_abs_diff_c_16u_c1(o.first.data(), o.first.step(), o.dst.data(), o.dst.step(), o.roi,
                                 o.scale);
  };
  follows<uint16_t>("two images", {.call = of_images, .odd_steps = false}, distance);
  follows<uint16_t>("a constant", {.call = of_constant, .odd_steps = false}, to_scale);
  combines_every_pixel<uint8_t>(ruk_abs_diff_8u_c1, [](int a, int b) { return std::abs(a - b); });
}

TEST(kit_arith, extremes_of_bytes) {
  // The second source is the destination.
  const auto in_place = [](auto function) {
    const auto call = [=](operands<uint8_t>& o) {
      // The function overwrites its second operand, so it gets a copy, and the result is then
      // moved to the destination. Otherwise the form would fail whenever the destination is not
      // the second image.
      test_image<uint8_t> result = o.second;
      function(o.first.data(), o.first.step(), result.data(), result.step(), o.roi);
      return ruk_copy_8u_c1(result.data(), result.step(), o.dst.data(), o.dst.step(), o.roi);
    };
    return form<uint8_t>{call};
  };
  follows("minimum", in_place(ruk_min_every_8u_c1_ip),
          [](wide a, wide b, int) { return std::min(a, b); });
  follows("maximum", in_place(ruk_max_every_8u_c1_ip),
          [](wide a, wide b, int) { return std::max(a, b); });
}

TEST(kit_arith, steps_are_used_as_passed_or_rounded_down) {
  using column_of = std::array<int16_t, 2>;
  const int16_t src[] = {3, 2, 0};  // from its fourth byte on it reads as 0
  at_every_level([&](ruk_cpu_column) {
    column_of dst;
    // The first source runs backwards, 2 then 3, and the second stays at 3.
    ruk_add_16s_c1_sfs(src + 1, -2, src, 0, dst.data(), 2, {1, 2}, 0);
    EXPECT_EQ(dst, (column_of{5, 6}));
    // A step of 3 is used as it stands: the second row is read from the fourth byte, which gives
    // 0, and exp(0) is 1. Rounded down to 2 it would read the 2 and store 7.
    ruk_exp_16s_c1_sfs(src, 3, dst.data(), 2, {1, 2}, 0);
    EXPECT_EQ(dst, (column_of{20, 1}));
    // Here 3 is rounded down to 2, so the second row is the 2 and its square 4. In the next call a
    // step of 1 becomes 0, and both rows read the 3.
    ruk_sqr_16s_c1_sfs(src, 3, dst.data(), 3, {1, 2}, 0);
    EXPECT_EQ(dst, (column_of{9, 4}));
    ruk_abs_16s_c1(src, 1, dst.data(), 3, {1, 2});
    EXPECT_EQ(dst, (column_of{3, 3}));
    ruk_sqrt_16u_c1_sfs(reinterpret_cast<const uint16_t*>(src), 3,
                        reinterpret_cast<uint16_t*>(dst.data()), 3, {1, 2}, 0);
    EXPECT_EQ(dst, (column_of{2, 1}));
  });
}

TEST(kit_arith, rows_may_lie_further_apart_than_32_bits_reach) {
  // The third row starts at 2 * 2^30 = 2^31 bytes, one more than a 32-bit int can hold. An offset
  // worked out in that type would miss it.
  constexpr int step = 1 << 30;
  constexpr size_t size = size_t(3) * step;
  void* const memory = mmap(nullptr, size, PROT_READ | PROT_WRITE,
                            MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  ASSERT_NE(memory, MAP_FAILED);
  uint16_t* const image = static_cast<uint16_t*>(memory);
  uint16_t& last = image[size_t(2) * step / sizeof(uint16_t)];
  at_every_level([&](ruk_cpu_column) {
    // Set anew for each level, because both calls write in place: 5 + 2 = 7, and 7 * 7 = 49.
    last = 5;
    ruk_add_c_16u_c1_sfs(image, step, 2, image, step, {1, 3}, 0);
    ruk_mul_16u_c1_sfs(image, step, image, step, image, step, {1, 3}, 0);
    EXPECT_EQ(last, 49);
  });
  munmap(memory, size);
}

}  // namespace

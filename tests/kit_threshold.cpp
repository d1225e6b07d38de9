// Thresholds.
#include <algorithm>
#include <bit>
#include <cmath>

#include "kit_test.h"

namespace {

// Holds the threshold functions, at the levels the machine has, to plain rules for one pixel. Each
// rule test wraps a function so that `follows` can call it with five common arguments and a set of
// limits; `follows` makes random images, takes the thresholds from their pixels and compares the
// results. NaN pixels and, at the lowest level, odd steps are kept out of that comparison, because
// results there depend on the level; separate tests pin them with fixed data. The last test fixes
// which argument error wins.
template <class T>
struct limits {
  T low, low_value, high, high_value;
};

// `threshold` takes the five common arguments and the limits, `rule` a pixel and the limits.
template <class T, class Threshold, class Rule>
void follows(Threshold threshold, Rule rule) {
  at_every_level([&](ruk_cpu_column cpu) {
    dice roll;
    // The lowest level cuts an odd step to whole pixels, so there starts and gaps stay multiples
    // of the pixel size.
    const int grain = cpu == ruk_cpu_sse2 ? sizeof(T) : 1;
    for (int i = 0; i < 100; i++) {
      const ruk_size roi = {roll.between(1, 90), roll.between(1, 4)};
      test_image<T> src(roll, roi.width, roi.height, 0, grain);
      test_image<T> apart(roll, roi.width, roi.height, 0, grain);
      // Odd rounds work in place and overwrite src, so the rule reads its pixels from this copy.
      const test_image<T> before = src;
      test_image<T>& dst = i % 2 ? src : apart;
      // Pixels of the image, so that some are equal to a threshold.
      const T one = src.at(0, 0);
      const T other = src.at(roi.width - 1, 0);
      if (std::isnan(one) || std::isnan(other)) continue;
      // Reversed thresholds are refused with an error, hence min and max. An image one pixel wide
      // makes both equal. 7 and 9 differ, so a mix-up of the two values shows.
      const limits<T> l = {std::min(one, other), 7, std::max(one, other), 9};
      ASSERT_EQ(threshold(l, src.data(), src.step(), dst.data(), dst.step(), roi), rukStsNoErr);
      for (int y = 0; y < roi.height; y++) {
        for (int x = 0; x < roi.width; x++) {
          if (std::isnan(before.at(x, y))) continue;
          ASSERT_EQ(dst.at(x, y), rule(l, before.at(x, y)));
        }
      }
      ASSERT_TRUE(dst.surroundings_are_untouched());
    }
  });
}

TEST(kit_threshold, replaces_one_side) {
  const auto at_most = [](auto l, auto x) { return std::min(x, l.high); };
  follows<uint16_t>(
      [](auto l, auto... images) { return ruk_threshold_gt_16u_c1(images..., l.high); }, at_most);
  follows<int16_t>(
      [](auto l, auto... images) { return ruk_threshold_gt_16s_c1(images..., l.high); }, at_most);
  follows<int16_t>([](auto l, auto... images) { return ruk_threshold_lt_16s_c1(images..., l.low); },
                   [](auto l, auto x) { return std::max(x, l.low); });
  follows<uint16_t>(
      [](auto l, auto... images) {
        return ruk_threshold_gt_val_16u_c1(images..., l.high, l.high_value);
      },
      [](auto l, auto x) { return x > l.high ? l.high_value : x; });
  follows<uint16_t>(
      [](auto l, auto... images) {
        return ruk_threshold_lt_val_16u_c1(images..., l.low, l.low_value);
      },
      [](auto l, auto x) { return x < l.low ? l.low_value : x; });
}

template <class T, class Function>
void replaces_both_sides(Function function) {
  // With low <= high no pixel is beyond both thresholds, so the order of the rule's two
  // comparisons does not matter.
  follows<T>(
      [=](limits<T> l, auto... images) {
        return function(images..., l.low, l.low_value, l.high, l.high_value);
      },
      [](limits<T> l, T x) { return x > l.high  ? l.high_value
                                    : x < l.low ? l.low_value
                                                : x; });
}

TEST(kit_threshold, replaces_both_sides) {
  replaces_both_sides<uint16_t>(ruk_threshold_lt_val_gt_val_16u_c1);
  replaces_both_sides<int16_t>(ruk_threshold_lt_val_gt_val_16s_c1);
  replaces_both_sides<float>(ruk_threshold_lt_val_gt_val_32f_c1);
}

TEST(kit_threshold, sorts_zeros_infinities_and_what_is_no_number) {
  at_every_level([](ruk_cpu_column cpu) {
    const struct {
      float pixel, result;
    } cases[] = {
        {-3.5, -7},    {2, 7},          {0.0, 0.0}, {-0.0, -0.0},
        {INFINITY, 7}, {-INFINITY, -7}, {-NAN, -7}, {NAN, cpu == ruk_cpu_sse2 ? 7.0f : -7.0f}};
    for (const auto& c : cases) {
      std::vector<float> row(19, c.pixel);
      EXPECT_EQ(
          ruk_threshold_lt_val_gt_val_32f_c1(row.data(), 76, row.data(), 76, {19, 1}, 0, -7, 0, 7),
          rukStsNoErr);
      // Bits are compared because == takes -0.0 for 0.0 and never holds for NaN.
      for (float x : row)
        EXPECT_EQ(std::bit_cast<uint32_t>(x), std::bit_cast<uint32_t>(c.result)) << c.pixel;
    }
  });
}

TEST(kit_threshold, cuts_odd_steps_at_the_lowest_level) {
  at_every_level([](ruk_cpu_column cpu) {
    // The second row starts at byte 3, which holds 04 05, read as 0x0504. With the step cut to 2
    // it starts at byte 2 and reads 0x0403. The threshold 65535 leaves both as they are.
    const uint16_t src[] = {0x0201, 0x0403, 0x0605};
    uint16_t dst[2];
    EXPECT_EQ(ruk_threshold_gt_16u_c1(src, 3, dst, 2, {1, 2}, 65535), rukStsNoErr);
    EXPECT_EQ(dst[1], cpu == ruk_cpu_sse2 ? 0x0403 : 0x0504);
  });
}

TEST(kit_threshold, checks_its_arguments_in_order) {
  const uint16_t src = 9;
  uint16_t dst = 1;
  const auto reversed = [&](const uint16_t* from, int step, int width) {
    return ruk_threshold_lt_val_gt_val_16u_c1(from, step, &dst, 2, {width, 1}, 5, 0, 4, 0);
  };
  // Each call mends the mistake reported before it, so the next check shows: pointer, size, step,
  // then thresholds. A step of 1 passes although a pixel takes 2 bytes.
  EXPECT_EQ(reversed(nullptr, -2, 0), rukStsNullPtrErr);
  EXPECT_EQ(reversed(&src, -2, 0), rukStsSizeErr);
  EXPECT_EQ(reversed(&src, -2, 1), rukStsStepErr);
  EXPECT_EQ(reversed(&src, 1, 1), rukStsThresholdErr);
  EXPECT_EQ(ruk_threshold_gt_16u_c1(&src, 2, &dst, 0, {1, 1}, 5), rukStsStepErr);
  EXPECT_EQ(dst, 1);
}

}  // namespace

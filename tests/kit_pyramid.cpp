// The sizes of a pyramid's levels, and its record.
#include <cmath>

#include "kit_test.h"

namespace {

// Checks the sizes that a pyramid's levels get and the record that holds them. The fixed pyramids
// spell out every level, and random sizes then go down one level and back up, where the range of
// possible sources must include the size they came from. Refused calls must leave their outputs as
// they were. This constant is the longest side accepted there; one more is an error.
constexpr int longest_side = 16777183;

std::string text(ruk_size size) {
  return std::to_string(size.width) + "x" + std::to_string(size.height);
}

TEST(kit_pyramid, lays_out_the_levels) {
  // Sides are divided by the rate and rounded up, 135 / 2 becoming 68, but must shrink while above
  // 1: 2 / 1.1 would round up to 2 and gives 1. Levels end at 1x1 even if max_level allows more.
  const struct {
    ruk_size roi;
    float rate;
    int max_level;
    std::string levels;
  } pyramids[] = {
      {{1920, 1080}, 2, 4, "1920x1080 960x540 480x270 240x135 120x68"},
      {{7, 1}, 2, 50, "7x1 4x1 2x1 1x1"},
      {{1, 1}, 2, 3, "1x1"},
      {{2, 17}, 1.1f, 1, "2x17 1x16"},
      {{1000, 1000}, 10, INT32_MAX, "1000x1000 100x100 10x10 1x1"},
  };
  for (const auto& p : pyramids) {
    ruk_pyramid* pyramid = nullptr;
    ASSERT_EQ(ruk_pyramid_init(&pyramid, p.max_level, p.roi, p.rate), rukStsNoErr);
    std::string levels;
    for (int level = 0; level <= pyramid->topLevel; level++) {
      if (level > 0) levels += ' ';
      levels += text(pyramid->levelRois[level]);
      EXPECT_DOUBLE_EQ(pyramid->levelRates[level], std::pow(double(p.rate), -level));
      EXPECT_EQ(pyramid->levelImages[level], nullptr);
      EXPECT_EQ(pyramid->levelSteps[level], 0);
    }
    EXPECT_EQ(levels, p.levels);
    EXPECT_EQ(pyramid->reserved, nullptr);
    EXPECT_EQ(ruk_pyramid_free(pyramid), rukStsNoErr);
  }
}

TEST(kit_pyramid, finds_every_size_among_the_sources_of_the_next) {
  ruk_size next, smallest, largest;
  // 135 and 136 both give 68 when halved and rounded up, while 134 gives 67. A side of 1 comes
  // from 1 or 2.
  EXPECT_EQ(ruk_pyramid_get_up_roi({68, 1}, &smallest, &largest, 2), rukStsNoErr);
  EXPECT_EQ(text(smallest) + " " + text(largest), "135x1 136x2");

  dice roll;
  for (int i = 0; i < 2000; i++) {
    // Sides start at 2 because a side of 1 can't shrink, which the first check below demands.
    const ruk_size roi = {roll.between(2, 50), roll.between(2, longest_side)};
    // Even rounds use rates from 1.001 to 10, odd ones rates barely above 1, down to about
    // 1.000001, where rounding is most likely to go wrong.
    const float rate = 1 + float(roll.between(1, 9000)) / (i % 2 == 0 ? 1e3f : 1e6f);
    ASSERT_EQ(ruk_pyramid_get_down_roi(roi, &next, rate), rukStsNoErr);
    ASSERT_EQ(ruk_pyramid_get_up_roi(next, &smallest, &largest, rate), rukStsNoErr);
    for (auto side : {&ruk_size::width, &ruk_size::height}) {
      ASSERT_LT(next.*side, roi.*side);
      ASSERT_LE(smallest.*side, roi.*side);
      ASSERT_GE(largest.*side, roi.*side);
    }
  }
}

TEST(kit_pyramid, refuses_without_writing) {
  const struct {
    ruk_size roi;
    float rate;
    ruk_status status;
  } calls[] = {
      {{4, 0}, 1, rukStsSizeErr},     {{longest_side + 1, 4}, 2, rukStsSizeErr},
      {{4, 4}, 1, rukStsBadArgErr},   {{4, 4}, 10.001f, rukStsBadArgErr},
      {{4, 4}, NAN, rukStsBadArgErr},
  };
  ruk_pyramid* pyramid = nullptr;
  // These start values are compared at the end to show that no refused call wrote to them.
  ruk_size size = {0, 0};
  for (const auto& c : calls) {
    EXPECT_EQ(ruk_pyramid_init(&pyramid, 3, c.roi, c.rate), c.status);
    EXPECT_EQ(ruk_pyramid_get_down_roi(c.roi, &size, c.rate), c.status);
    EXPECT_EQ(ruk_pyramid_get_up_roi(c.roi, &size, &size, c.rate), c.status);
  }
  EXPECT_EQ(ruk_pyramid_init(nullptr, 3, {0, 0}, 2), rukStsNullPtrErr);
  EXPECT_EQ(ruk_pyramid_get_down_roi({0, 0}, nullptr, 2), rukStsNullPtrErr);
  EXPECT_EQ(ruk_pyramid_get_up_roi({0, 0}, &size, nullptr, 2), rukStsNullPtrErr);
  EXPECT_EQ(ruk_pyramid_free(nullptr), rukStsNullPtrErr);
  EXPECT_EQ(ruk_pyramid_init(&pyramid, 0, {1, 1}, 2), rukStsBadArgErr);
  EXPECT_EQ(ruk_pyramid_init(&pyramid, 3, {4, 1 << 28}, 2), rukStsMemAllocErr);
  const without_memory exhausted;
  EXPECT_EQ(ruk_pyramid_init(&pyramid, 3, {4, 4}, 2), rukStsMemAllocErr);
  EXPECT_EQ(pyramid, nullptr);
  EXPECT_EQ(text(size), "0x0");
}

}  // namespace

// The control and status words of the floating-point units.
#include "kit/core/float_environment.h"

#include <gtest/gtest.h>
#include <xmmintrin.h>

#include <limits>
#include <vector>

namespace {

TEST(kit_float_environment, translates_the_control_word_of_the_x87_unit) {
  ruk_get_clear_x87_status();  // or what an earlier test has raised would trap once unmasked
  const uint32_t before = ruk_get_x87_control();
  const struct {
    uint32_t own, portable;
  } words[] = {
      {0x37F, 0x8001F}, {0x77F, 0x8011F},  {0xB7F, 0x8021F}, {0xF7F, 0x8031F}, {0x27F, 0x9001F},
      {0x7F, 0xA001F},  {0x137F, 0xC001F}, {0x37E, 0x8000F}, {0x37D, 0x1F},    {0x37B, 0x80017},
      {0x377, 0x8001B}, {0x36F, 0x8001D},  {0x35F, 0x8001E},
  };
  for (const auto& word : words) {
    EXPECT_EQ(ruk_control_x87(word.portable, ~0u), word.portable);
    EXPECT_EQ(ruk_get_x87_control(), word.own);
    EXPECT_EQ(ruk_control_x87(0, 0), word.portable);
    EXPECT_EQ(ruk_get_x87_control(), word.own);
  }
  ruk_set_x87_control(0x17F);  // a reserved precision
  EXPECT_EQ(ruk_control_x87(ruk_fp_round_toward_zero, 0x300), 0x8031Fu);
  EXPECT_EQ(ruk_get_x87_control(), 0xF7Fu);

  EXPECT_EQ(ruk_set_x87_control_bits(0xFFFF, 0x1000), 0xF7Fu);
  EXPECT_EQ(ruk_set_x87_rounding(0x400, 0xC00), 0x1F7Fu);
  EXPECT_EQ(ruk_set_x87_rounding(0x400, 0xC00), 0x177Fu);
  ruk_set_x87_control(before);
}

TEST(kit_float_environment, reports_the_exceptions_of_the_x87_unit) {
  ruk_get_clear_x87_status();
  volatile long double number = 0;
  number = 1 / number;
  EXPECT_EQ(ruk_get_x87_status() & 0x3F, 4u);
  EXPECT_EQ(ruk_status_x87(), ruk_fp_zero_divide);
  number = number - number;
  EXPECT_EQ(ruk_clear_status_x87(), ruk_fp_zero_divide | ruk_fp_invalid);
  EXPECT_EQ(ruk_status_x87(), 0u);
}

TEST(kit_float_environment, sets_the_control_word_of_the_sse_unit) {
  const uint32_t before = ruk_get_mxcsr();
  ruk_set_mxcsr(0x9FC0);
  const std::vector<uint32_t> words = {
      ruk_set_rounding_mode(0x6000),
      ruk_set_mxcsr_bits(0x203F, 0xE040),
      ruk_set_rounding_mode(0x9FC0),  // as returned above: all its bits come back
      ruk_reset_mxcsr(),
      ruk_get_mxcsr(),
  };
  ruk_set_mxcsr(before);
  EXPECT_EQ(_mm_getcsr(), before);
  EXPECT_EQ(words, (std::vector<uint32_t>{0x9FC0, 0xFFC0, 0x3F80, 0x9FC0, 0x1F80}));
}

TEST(kit_float_environment, tells_numbers_from_others) {
  using range = std::numeric_limits<double>;
  for (double x : {range::quiet_NaN(), range::signaling_NaN(), -range::quiet_NaN()}) {
    EXPECT_TRUE(ruk_is_nan_64f(x) && !ruk_is_finite_64f(x));
  }
  for (double x : {range::infinity(), -range::infinity()}) {
    EXPECT_FALSE(ruk_is_nan_64f(x) || ruk_is_finite_64f(x));
  }
  for (double x : {-0.0, range::denorm_min(), range::max(), range::lowest()}) {
    EXPECT_TRUE(!ruk_is_nan_64f(x) && ruk_is_finite_64f(x));
  }
}

}  // namespace

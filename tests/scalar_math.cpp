// Roundings, interpolations and curves.
#include "util/scalar_math.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

TEST(scalar_math, a_shift_rounds_ties_to_even) {
  for (int shift = 0; shift < 6; shift++) {
    for (int value = -200; value < 200; value++) {
      // In the default mode nearbyint rounds ties to even: 5 shifted by 1 is 2.5 and gives 2, 7 is
      // 3.5 and gives 4.
      ASSERT_EQ(qz_lx_round_shift(value, shift), std::nearbyint(std::ldexp(value, -shift)));
    }
  }
  // The tie 1073741823.5 goes up to the even 1 << 30; adding a half before the shift would
  // overflow an int.
  EXPECT_EQ(qz_lx_round_shift(INT32_MAX, 1), 1 << 30);
  EXPECT_EQ(qz_lx_saturate(200, 127), 127);
  EXPECT_EQ(qz_lx_saturate(-200, 127), -128);
}

TEST(scalar_math, interpolations_are_held_at_their_ends) {
  EXPECT_EQ(qz_lx_interp_linear(8, 16, 0, 255, 4), 0);
  EXPECT_EQ(qz_lx_interp_linear(8, 16, 0, 255, 12), 127.5);
  EXPECT_EQ(qz_lx_interp_linear(8, 16, 0, 255, 20), 255);
  EXPECT_EQ(qz_lx_interp_linear(8, 16, 9, 3, 8), 3);
  EXPECT_FLOAT_EQ(qz_lx_interp_log(0, 2, 1, 100, 1), 10);
  EXPECT_EQ(qz_lx_noise_model_factor(3, 5, 0, 1), 1);
  EXPECT_EQ(qz_lx_noise_model_factor(2, 2, 0.5f, 7), 0.625f);
}

TEST(scalar_math, curves_are_straight_between_their_points) {
  const curve_point rising[] = {{0, 7}, {0, 0}, {4096, 65535}, {5000, 9}};
  const qz_lx_lut searched = {rising, qz_lx_lut_searched};
  // Of two points at the same place the later one counts.
  EXPECT_EQ(qz_lx_lut_eval(searched, 0), 0);
  EXPECT_EQ(qz_lx_lut_eval(searched, 2048), 32768);
  EXPECT_EQ(qz_lx_lut_eval(searched, 6000), 9);

  const curve_point spaced[] = {{0, 0}, {16, 10}, {32, 3}};
  qz_lx_lut even = {spaced, qz_lx_lut_uniform};
  EXPECT_EQ(qz_lx_lut_eval(even, 15), 9);
  // The fall from 10 is 7 * 15 / 16 = 6.5625 and counts as 6; rounding it would give 3.
  EXPECT_EQ(qz_lx_lut_eval(even, 31), 4);
  EXPECT_EQ(qz_lx_lut_eval(even, 32), 3);
  even.mode = qz_lx_lut_direct;
  // Here the input is the index of a point.
  EXPECT_EQ(qz_lx_lut_eval(even, 1), 10);
  even.mode = 7;
  // An unknown mode hands the input back.
  EXPECT_EQ(qz_lx_lut_eval(even, 500), 500);

  const curve_point octaves[] = {{0, 5}, {1, 6}, {2, 10}, {4, 20}, {8, 60}};
  const qz_lx_lut doubling = {octaves, qz_lx_lut_doubling};
  EXPECT_EQ(qz_lx_lut_eval(doubling, 0), 5);
  // 20 + 40 * 3 / 4, between the points at 4 and 8.
  EXPECT_EQ(qz_lx_lut_eval(doubling, 7), 50);
}

}  // namespace

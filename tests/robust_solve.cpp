// Weights, the robust scale, and a line fitted through outliers.
#include "registration/robust_solve.h"

#include <algorithm>
#include <cmath>

#include "library_test.h"

namespace {

TEST(robust_solve, weights_fall_with_the_residual) {
  // For the residuals 0.5, -4, 6 and -12 at a scale of 2 and a threshold of 6.
  const std::pair<const char*, std::array<float, 4>> cases[] = {
      {"linear", {.25, .25, .25, .25}},          {"Tukey", {.25, .25, .25, .25}},
      {"huber", {.25, .25, .25, .125}},          {"tukey", {.246540, .077160, 0, 0}},
      {"cauchy", {.248276, .173077, .125, .05}}, {"L1", {.25, .03125, .020833, .010417}},
  };
  for (const auto& [name, expected] : cases) {
    float values[] = {0.5, -4, 6, -12};
    // The weights replace the residuals in place, and 2 * 3 gives the threshold of 6. With 1 / (2
    // * 2) = .25 as the full weight, huber at -12 gives .25 * 6 / 12 = .125. The name is
    // case-sensitive: "Tukey" gets equal weights, not those of "tukey".
    qz_lx_weight_function(name)(std::span(values), 2, 3);
    for (int i = 0; i < 4; i++) EXPECT_NEAR(values[i], expected[i], 1e-6) << name << i;
  }
}

TEST(robust_solve, scale_is_that_of_the_median_deviation) {
  dice roll;
  for (int count = 1; count < 200; count++) {
    // Even counts crowd into -3 to 3, so that ties are common.
    const int range = count % 2 == 0 ? 3 : 1000;
    std::vector<float> values(count);
    for (float& x : values) x = roll.between(-range, range);

    std::vector<float> sorted = values;
    std::ranges::sort(sorted);
    // An even count takes the upper of its two middle values, not their mean: index 2 of 4. A
    // single value has no deviation, so its scale is 0.
    const float median = sorted[count / 2];
    for (float& x : sorted) x = std::abs(x - median);
    std::ranges::sort(sorted);
    EXPECT_FLOAT_EQ(qz_lx_robust_scale(values), 1.4826f * sorted[count / 2]) << count;
  }
}

TEST(robust_solve, fits_a_line_through_outliers) {
  dice roll;
  linear_system system(3000);
  for (const int count : {200, 3000}) {
    system.restart(2);
    for (int i = 0; i < count; i++) {
      const float x = roll.between(-100, 100);
      const float outlier = i % 10 == 0 ? 300 : 0;
      // The row {x, 1} makes line[0] the slope and line[1] the offset.
      system.add({{x, 1}, 0.03f * x - 5 + roll.between(-200, 200) / 100.f + outlier});
    }
    // The mean of the outliers is 30, and even the first pass is not pulled by it.
    EXPECT_NEAR(system.qz_lx_irls_solve(qz_lx_weights_tukey, 0, 1)[1], -5, 0.5);
    // Unlike tukey, the others leave far residuals some weight, so the offset gets a wider bound
    // here.
    for (const char* name : {"huber", "tukey", "cauchy", "L1"}) {
      const unknowns line = system.qz_lx_irls_solve(qz_lx_weight_function(name), 0, 10);
      EXPECT_NEAR(line[0], 0.03, 0.01) << name;
      EXPECT_NEAR(line[1], -5, 1) << name;
    }
  }
}

}  // namespace

// The settings of SCE, the engine that applies them, and its test for darkness.
#include "ull/sce_settings.h"

#include "library_test.h"
#include "ull/sce_engine.h"
#include "util/plane_ops.h"

namespace {

// Checks both ends of the range, with one strength for all three fields. More strength lowers
// gce_p and the chroma gains but raises the thresholds.
TEST(sce_settings, follow_the_strengths) {
  const struct {
    int32_t strength;
    float de_thr_high, de_max_gain, gce_p;
    int32_t de_linear_thr_high, chroma_linear_gain;
  } cases[] = {{0, 1, 2, 1, 1, 4096}, {255, 3.9f, 1, 0.1f, 20, 0}};
  for (const auto& expected : cases) {
    qz_lx_sce_settings settings;
    const qz_lx_sce_tuning tuning = {expected.strength, expected.strength, expected.strength};
    ASSERT_EQ(sce_tune(settings, &tuning), QZ_LX_ERR_NONE);
    EXPECT_FLOAT_EQ(settings.de_thr_high, expected.de_thr_high);
    EXPECT_FLOAT_EQ(settings.de_max_gain, expected.de_max_gain);
    EXPECT_FLOAT_EQ(settings.gce_p, expected.gce_p);
    EXPECT_EQ(settings.de_linear_thr_high, expected.de_linear_thr_high);
    EXPECT_EQ(settings.chroma_linear_g0, expected.chroma_linear_gain);
    EXPECT_EQ(settings.chroma_linear_g1, expected.chroma_linear_gain);
  }

  qz_lx_sce_settings settings;
  // 256 is one above the largest strength. A null tuning, in contrast, is accepted and leaves the
  // default value.
  const qz_lx_sce_tuning too_strong = {0, 256, 0};
  EXPECT_EQ(sce_tune(settings, &too_strong), QZ_LX_ERR_INTERNAL);
  EXPECT_EQ(sce_tune(settings, nullptr), QZ_LX_ERR_NONE);
  EXPECT_EQ(settings.gce_p, qz_lx_sce_default_settings.gce_p);
}

// The first row's -1 selects a ratio of 4, while 0 and 2 are taken as they are. The last two rows
// reach the same tiny gce_y_high by different routes: a large last field, or the first field set
// to 1.
TEST(sce_settings, flatten_the_curve_with_the_gain_until_it_is_off) {
  const struct {
    qz_lx_sce_runtime runtime;
    float gce_y_high;
    int32_t roi_ratio;
  } cases[] = {{{0, 1, 7, -1, 0}, 0.9094f, 4},
               {{0, 1, 7, 0, 1}, 0.9f, 0},
               {{0, 1, 7, 2, 97}, 0.004f, 2},
               {{1, 1, 7, 2, 1}, 0.004f, 2}};
  test_log log;
  for (const auto& expected : cases) {
    qz_lx_sce_settings settings;
    sce_runtime_settings(settings, &expected.runtime);
    EXPECT_NEAR(settings.gce_y_high, expected.gce_y_high, 0.0001);
    EXPECT_EQ(settings.roi_ratio, expected.roi_ratio);
    // Taking the log empties it, so each case counts its own 35 lines.
    const lines logged = log.take();
    ASSERT_EQ(logged.size(), 35u);
    EXPECT_EQ(logged[28], "[QZ_LX_SCE:log_sce_settings:]   .chroma_epsilon = 7");
  }
}

// The engine is created once with a pointer to the tuning, so each init sees the strength set just
// before it. 256 is refused, 100 changes the picture, and 0 reproduces the input byte for byte.
TEST(sce_engine, copies_without_enhancement_and_refuses_what_is_wrong) {
  dice roll;
  const test_frame input(roll, 32, 16, 32, qz_frame_format_yuv420);
  const test_frame output(roll, 32, 16, 32, qz_frame_format_yuv420);
  const yuv_planes<uint8_t> src = planes_of(input);
  yuv_planes<uint8_t> dst = planes_of(output);
  qz_lx_sce_tuning tuning = {0, 0, 256};
  const owned_engine engine = qz_lx_sce_create_cpu(&src, &dst, nullptr, &tuning);
  EXPECT_EQ(engine.init(), QZ_LX_ERR_INTERNAL);
  for (const int strength : {100, 0}) {
    tuning.enhancement_strength = strength;
    ASSERT_EQ(engine.init(), QZ_LX_ERR_NONE);
    EXPECT_EQ(engine.process(), QZ_LX_ERR_NONE);
    EXPECT_EQ(output.bytes == input.bytes, strength == 0);
  }
  // One byte less than the width of 32, so that rows would overlap. The planes are read through
  // their pointer too, hence the refusal comes from process without a new init.
  dst.y.step = 31;
  EXPECT_EQ(engine.process(), QZ_LX_ERR_BAD_ARGUMENT);
}

TEST(sce_settings, call_a_scene_dark_by_three_shares) {
  // Of 100 rows, so many are 10, 35 and 80; the others are one level brighter than the last.
  const struct {
    // The first case is dark with 6, 51 and 96 rows; each of the others takes one row from one
    // share and is no longer dark. The shares must thus exceed 5, 50 and 95 percent.
    int up_to_10, up_to_35, up_to_80;
    bool dark;
  } cases[] = {{6, 51, 96, true}, {5, 51, 96, false}, {6, 50, 96, false}, {6, 51, 95, false}};
  dice roll;
  const test_plane luma(roll, 8000, 100);
  for (const auto [up_to_10, up_to_35, up_to_80, dark] : cases) {
    fill_plane(luma.band(0, up_to_10), 10);
    // Levels 11, 36 and 81 lie just above the bounds, and a single row at exactly 35 or 80 tips
    // the count, so the test also pins that the bounds are inclusive.
    fill_plane(luma.band(up_to_10, up_to_35 - 1), 11);
    fill_plane(luma.band(up_to_35 - 1, up_to_35), 35);
    fill_plane(luma.band(up_to_35, up_to_80 - 1), 36);
    fill_plane(luma.band(up_to_80 - 1, up_to_80), 80);
    fill_plane(luma.band(up_to_80, 100), 81);
    EXPECT_EQ(qz_lx_sce_is_scene_dark(luma), dark);
  }
}

}  // namespace

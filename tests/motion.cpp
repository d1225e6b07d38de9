// The margins of a motion, and the descriptor of a warp.
#include "registration/motion.h"

#include <cmath>

#include "library_test.h"
#include "util/warp_descr.h"

namespace {

// Feeds known matrices to the motion and warp functions and compares their answers with numbers
// worked out by hand. A motion is nine numbers row by row, so m[2] and m[5] hold the translation
// that shift() fills in.
qz_lx_motion shift(double x, double y) { return {{1, 0, x, 0, 1, y, 0, 0, 1}}; }

TEST(motion, may_move_the_corners_within_a_band) {
  const struct {
    int height;
    qz_lx_motion motion;
    bool exceeds;
  } cases[] = {
      {77, {}, false},
      {76, {}, true},
      {1080, shift(74.8, -42.1), false},
      {1080, shift(-74.8, 39.1), false},
      {1080, shift(75, 0), true},
      {1080, shift(-75, 0), true},
      {1080, shift(0, -42.2), true},
      {1080, shift(0, 39.2), true},
      {1080, {{1, 0, 0, 0, 1, 0, 2e-5, 0, 1}}, true},
      {1080, {{1, 0, 0, -0.022, 1.03, 0, 0, 0, 1}}, true},
      {1080, shift(NAN, 0), false},
  };
  for (const auto& [height, motion, exceeds] : cases) {
    // Of the sheared case only the corner at the upper right goes too far: 1919 * -0.022 moves it
    // up by 42.2, just as much as the shift that is refused. A NaN doesn't count as exceeding.
    EXPECT_EQ(qz_lx_motion_exceeds_margins(1920, height, motion), exceeds)
        << motion.m[2] << ", " << motion.m[5];
  }
  EXPECT_TRUE(qz_lx_motion_is_identity({}));
  EXPECT_FALSE(qz_lx_motion_is_identity(shift(NAN, 0)));
}

TEST(motion, of_a_smaller_image_lands_on_the_same_spot) {
  const qz_lx_motion motion = {{1.01, 0.02, 5, -0.01, 0.99, -3, 1e-4, -2e-4, 1}};
  const position full = motion.map({100, 60});
  // Halving both images must leave x = 107.2 / 0.998 at 53.6 / 0.998. Scaling by a power of two
  // loses no bits, so the comparison can be exact.
  const position half = motion.scaled(0.5).map({50, 30});
  EXPECT_TRUE(full.x == 2 * half.x && full.y == 2 * half.y);
}

TEST(motion, margins_and_tables_cover_whole_blocks) {
  const auto [padded, margin] = qz_lx_warp_margins(1920, 1080);
  // 1080 + 2 * 64 is 1208, and 8 more rows fill it up to 19 * 64 = 1216.
  EXPECT_TRUE(padded.width == 2176 && padded.height == 1216 && margin.x == 128 && margin.y == 64);

  const qz_lx_context context = {};
  const owned_warp_descr descr = qz_lx_warp_descr_alloc(&context, 1920, 1080, 5);
  ASSERT_TRUE(descr);
  EXPECT_TRUE(descr->table_width == 31 && descr->table_height == 35);
  // 1080 is 16 * 64 + 56, so a 17th, lower block ends the picture, while 1920 is 15 * 128 exactly.
  EXPECT_TRUE(descr->last_block_width == 128 && descr->last_block_height == 56);
  std::memset(descr->y_coords, 0, 17920);
  const without_memory none;
  EXPECT_EQ(qz_lx_warp_descr_alloc(&context, 1920, 1080, 5), nullptr);

  qz_lx_acc_api acc = {};
  EXPECT_EQ(qz_lx_warp_fw_variant(&acc, 1), 0);
  acc.isp_model = 7731;
  EXPECT_EQ(qz_lx_warp_fw_variant(&acc, 1), 2);
  EXPECT_EQ(qz_lx_warp_fw_variant(&acc, 0), 0);
}

}  // namespace

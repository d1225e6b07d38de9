// Windows of planes, interleaved chroma and rows through a table.
#include "util/plane_ops.h"

#include "library_test.h"
#include "util/plane_loops.h"

namespace {

// Corners go far enough that a window may miss the source altogether: from -20, a window 15 wide
// ends at column -6 and shows nothing but column 0.
TEST(plane_ops, a_window_shows_the_nearest_sample) {
  dice roll;
  for (int i = 0; i < 300; i++) {
    const test_plane<uint16_t> src(roll, roll.between(1, 9), roll.between(1, 9));
    const test_plane<uint16_t> dst(roll, roll.between(1, 15), roll.between(1, 15));
    const ruk_point corner = {roll.between(-20, 12), roll.between(-20, 12)};
    copy_window(src, corner, dst);
    for (int y = 0; y < dst.height; y++) {
      for (int x = 0; x < dst.width; x++) {
        ASSERT_EQ(dst[y][x], src[std::clamp(corner.y + y, 0, src.height - 1)]
                                [std::clamp(corner.x + x, 0, src.width - 1)]);
      }
    }
  }
}

TEST(plane_ops, a_window_shows_a_mirrored_plane) {
  dice roll;
  const test_plane src(roll, 3, 3), dst(roll, 9, 9);
  copy_window(src, {-3, -3}, dst, mirrored_end());
  // Source columns for positions -3 to 5. The edge sample is repeated by the mirror: -1 shows 0
  // and 3 shows 2.
  constexpr int shown[] = {2, 1, 0, 0, 1, 2, 2, 1, 0};
  for (int y = 0; y < 9; y++) {
    for (int x = 0; x < 9; x++) EXPECT_EQ(dst[y][x], src[shown[y]][shown[x]]);
  }
}

TEST(plane_ops, chroma_is_split_and_merged) {
  with_both_builds([] {
    dice roll;
    for (int width = 1; width < 80; width++) {
      const test_plane pairs(roll, 2 * width, 2), again(roll, 2 * width, 2);
      const test_plane u(roll, width, 2), v(roll, width, 2);
      split_chroma(pairs, u, v);
      // Pins the order, U in the even bytes and V in the odd ones. The round trip below could not
      // tell, as swapping them in both directions would cancel out.
      EXPECT_TRUE(u[1][width - 1] == pairs[1][2 * width - 2] && v[0][0] == pairs[0][1]);
      merge_chroma(u, v, again);
      EXPECT_EQ(samples_of(again), samples_of(pairs));
    }
  });
}

// Widths of 15, 16 and 33 lie below, on and above multiples of 16, so that rows with and without a
// remainder occur.
TEST(plane_ops, a_row_goes_through_a_table) {
  with_both_builds([] {
    dice roll;
    const test_plane table(roll, 256, 1);
    for (int width : {1, 15, 16, 33, 3000}) {
      const test_plane from(roll, width, 1), to(roll, width, 1);
      look_up_row(table.data, from.data, to.data, width);
      for (int x = 0; x < width; x++) ASSERT_EQ(to[0][x], table[0][from[0][x]]);
    }
  });
}

}  // namespace

// Where the levels of a pyramid lie, and that a pyramid frame holds them.
#include "registration/pyramid_layout.h"

#include "library_test.h"

namespace {

using enum pyramid_layout;

// Level 1 lies below the base and level 2 to its right. With three taps sides are halved rounding
// down, with five and packed rounding up, and with reaching they become n / 2 + 1: 100, 51, 26,
// 14. The packed and reaching layouts put levels side by side without gaps, 51 + 26 = 77. The tap
// layouts leave gaps, so a width of 50 puts the next level at 64, and later levels go below: 75 +
// 18 = 93.
TEST(PyramidLayout, PlacesLevelsBelowAndBesideEachOther) {
  using rect = std::array<int, 4>;
  const struct {
    ruk_size base;
    pyramid_layout layout;
    std::vector<rect> places;  // from level 1 on
  } cases[] = {
      {{100, 80},
       three_taps,
       {{0, 80, 50, 40}, {64, 80, 25, 20}, {64, 100, 12, 10}, {64, 110, 6, 5}}},
      {{101, 75}, three_taps, {{0, 75, 50, 37}, {64, 75, 25, 18}, {64, 93, 12, 9}}},
      {{101, 75}, five_taps, {{0, 75, 51, 38}, {64, 75, 26, 19}, {96, 75, 13, 10}, {96, 85, 7, 5}}},
      {{101, 75}, packed, {{0, 75, 51, 38}, {51, 75, 26, 19}, {77, 75, 13, 10}}},
      {{100, 75}, reaching, {{0, 75, 51, 38}, {51, 75, 26, 20}, {77, 75, 14, 11}}},
  };
  for (const auto& [base, layout, places] : cases) {
    for (size_t level = 1; level <= places.size(); level++) {
      const auto [x, y, width, height] = pyramid_place(base, level, layout);
      EXPECT_EQ((rect{x, y, width, height}), places[level - 1]);
    }
  }
}

TEST(PyramidLayout, AFrameHoldsEveryLevelApartAndTellsItsBase) {
  for (const pyramid_layout layout : {three_taps, five_taps}) {
    for (const ruk_size base : {ruk_size{1, 1}, {2, 2}, {20, 9}, {64, 75}, {96, 8}, {258, 131}}) {
      const owned_frame frame = alloc_pyramid_frame(base, 8, layout, qz_frame_format_raw16);
      // The base must be recoverable from the width and height of the frame alone.
      const ruk_size told = pyramid_base_size(frame->width, frame->height);
      EXPECT_EQ(std::pair(told.width, told.height), std::pair(base.width, base.height));

      const auto levels = levels_from(pyramid_base<int16_t>(*frame, base), 8, layout);
      // One flag for each 16-bit sample of the frame. A sample claimed twice means that levels
      // overlap, and at() throws if one lies beyond the frame. Levels that have shrunk to nothing
      // claim none.
      std::vector<bool> taken(frame->size / 2);
      for (const plane<int16_t> level : levels.planes) {
        for (int y = 0; y < level.height; y++) {
          for (int x = 0; x < level.width; x++) {
            const size_t index = &level[y][x] - levels[0].data;
            ASSERT_FALSE(taken.at(index));
            taken[index] = true;
          }
        }
      }
    }
  }
}

}  // namespace

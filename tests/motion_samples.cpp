// The pieces of a step of the motion estimate: windows, points, the overlap and the composition.
#include "registration/motion_samples.h"

#include <cmath>

#include "library_test.h"
#include "registration/overlap.h"

namespace {

// Checks the steps of the estimate one by one on small planes with results known beforehand:
// windows read through a motion, points chosen in tiles or on a grid, the overlap of two images,
// and the composition of a step with the motion so far. Motions map a position in the frame to one
// in the reference, and shift() makes the plainest of them.
qz_lx_motion shift(double x, double y) { return {{1, 0, x, 0, 1, y, 0, 0, 1}}; }

std::array<int, 3> numbers_of(window_values seen) { return {seen.value, seen.dx, seen.dy}; }

TEST(motion_window, measures_a_ramp_in_128ths_rounded_down) {
  dice roll;
  const test_plane ramp(roll, 12, 12);
  for (int y = 0; y < 12; y++) {
    for (int x = 0; x < 12; x++) ramp[y][x] = 100 + 2 * x - y;
  }
  with_both_builds([&] {
    // The pixel is 100 + 2 * 5 - 4 = 106. The slope of 2 comes out as 255, not 256, as it is
    // rounded down.
    EXPECT_EQ(numbers_of(qz_lx_window_derivatives(ramp, {5, 4})),
              (std::array{106 * 128, 255, -128}));
    for (const window_reader& read : {qz_lx_window_projective, qz_lx_window_translated}) {
      window_values seen;
      ASSERT_TRUE(read(ramp, {5, 4}, shift(-1.5, 0.25), seen));
      // The window is centred on (3.5, 4.25), where the ramp is 102.75. The fraction is dropped
      // before the scaling, hence 102 * 128.
      EXPECT_EQ(numbers_of(seen), (std::array{102 * 128, 255, -128}));
    }
  });
}

TEST(motion_window, that_leaves_the_frame_or_is_nowhere_is_rejected) {
  const struct {
    double by;
    // The two readers differ only just past the far limit: from 5, a shift by 3.001 leads to
    // 8.001, which the translated one still takes. Both refuse 9, and anything below 2.
    bool projective, translated;
  } cases[] = {{-3, true, true},  {-3.001, false, false}, {3, true, true},    {3.001, false, true},
               {4, false, false}, {1e30, false, false},   {NAN, false, false}};
  dice roll;
  const test_plane frame(roll, 12, 12);
  with_both_builds([&] {
    for (const auto [by, projective, translated] : cases) {
      // The frame is square and the window on its diagonal, so either axis must give the same
      // answer.
      for (const qz_lx_motion& motion : {shift(by, 0), shift(0, by)}) {
        window_values seen;
        EXPECT_EQ(qz_lx_window_projective(frame, {5, 5}, motion, seen), projective) << by;
        EXPECT_EQ(qz_lx_window_translated(frame, {5, 5}, motion, seen), translated) << by;
      }
    }
  });
}

TEST(sparse_points, spread_over_their_tiles) {
  // Each pair of digits is the x and y of one place, in the order of choice. Small tiles list all
  // their pixels, larger ones stop at ten places.
  const std::pair<int, std::string> cases[] = {
      {1, "00 "},
      {2, "00 11 10 01 "},
      {3, "00 11 22 12 21 10 01 20 02 "},
      {4, "00 22 20 02 11 31 13 33 10 21 "},
      {5, "00 22 20 42 24 02 11 31 13 33 "},
      {8, "00 44 40 04 22 62 26 66 20 42 "},
  };
  for (const auto& [side, expected] : cases) {
    std::string places;
    for (const auto [x, y] : spread_over_tile(side)) places += {char('0' + x), char('0' + y), ' '};
    EXPECT_EQ(places, expected);
  }
}

TEST(sparse_points, are_taken_within_their_range_until_there_are_enough) {
  dice roll;
  const test_plane level(roll, 100, 100);
  EXPECT_EQ(choose_sparse_points(level, {}).size(), 32 * 32);
  const sparse_points points = choose_sparse_points(level, {.sample_low = 60, .sample_high = 120});
  EXPECT_EQ(points.size(), 800);
  // Both ends of the range belong to it.
  for (const auto [x, y] : points) EXPECT_TRUE(level[y][x] >= 60 && level[y][x] <= 120);
}

// Of a diagonal band, whose bounds are ten times as large as itself.
TEST(sample_grid, of_a_narrow_overlap_has_room_for_all_its_rows) {
  // A point (x, y) lands at 10 * (x - y), which is within 0 to 999 only where x - y is from 0 to
  // 99.9. That is the band.
  const qz_lx_motion narrowing = {{10, -10, 0, 0, 1, 0, 0, 0, 1}};
  point_list<most_grid_points> points;
  const sample_grid grid = grid_over_overlap({1000, 1000}, narrowing, 800);
  grid.for_each([&](ruk_point at) { points.add(at); });
  EXPECT_EQ(points.size(), grid.columns * grid.rows);
  // The last point must lie near the bottom edge, so rows may not be cut off to save room.
  EXPECT_GT(points.end()[-1].y, 980);
}

TEST(overlap, is_the_frame_clipped_to_the_reference) {
  // Expected are the area, then the least and greatest x and y. Sides are measured between pixel
  // centres, so 100 x 80 pixels span 99 * 79. The turned case leaves x + y <= 20, a triangle of
  // area 200. Without an overlap the least values are the size and the greatest 0.
  const std::pair<qz_lx_motion, std::array<double, 5>> cases[] = {
      {{}, {99 * 79, 0, 99, 0, 79}},
      {shift(10, 0), {89 * 79, 0, 89, 0, 79}},
      {shift(0, -5), {99 * 74, 0, 99, 5, 79}},
      {zoom_by(0.5), {99 * 79, 0, 99, 0, 79}},
      {{{1, 1, 79, -1, 1, 30, 0, 0, 1}}, {200, 0, 20, 0, 20}},
      {{{1, 0, -4, 0, 1, -2, 0.001, 0, 1}}, {7315, 4, 99, 2, 79}},
      {shift(100, 0), {0, 100, 0, 80, 0}},
      {zoom_by(0), {0, 100, 0, 80, 0}},
  };
  at_every_level([&](ruk_cpu_column) {
    for (const auto& [motion, expected] : cases) {
      const auto [area, min_x, max_x, min_y, max_y] = qz_lx_overlap_region({100, 80}, motion);
      EXPECT_EQ((std::array{area, 1. * min_x, 1. * max_x, 1. * min_y, 1. * max_y}), expected);
    }
  });
}

TEST(motion_step, follows_the_motion_unless_the_result_is_of_no_use) {
  for (const int model : {QZ_LX_ME_AFFINE, QZ_LX_ME_PROJECTIVE}) {
    qz_lx_motion motion = shift(1, 2);
    // The step is applied after the motion, so it doubles the translation too. The result is how
    // far the step moves the given point: (40, 30) goes to (80, 60), which is 50 away.
    EXPECT_EQ(qz_lx_motion_compose(motion_model_of(model), motion, zoom_by(2), {40, 30}), 50);
    EXPECT_EQ(motion, (qz_lx_motion{{2, 0, 2, 0, 2, 4, 0, 0, 1}}));
    for (const double broken : {NAN, INFINITY}) {
      motion = shift(1, 2);
      EXPECT_EQ(qz_lx_motion_compose(motion_model_of(model), motion, shift(broken, 0), {40, 30}),
                0);
      // A result of 0 goes with a motion set back to the identity, not left as it was.
      EXPECT_EQ(motion, qz_lx_motion());
    }
  }
  qz_lx_motion motion = shift(1, 2);
  // The divisor 1 - 0.05 * x reaches zero at x = 20, inside the extent of 40, so the picture would
  // fold over.
  const qz_lx_motion folding = {{1, 0, 0, 0, 1, 0, -0.05, 0, 1}};
  EXPECT_EQ(qz_lx_motion_compose(motion_model_of(QZ_LX_ME_PROJECTIVE), motion, folding, {40, 30}),
            0);
  EXPECT_EQ(motion, qz_lx_motion());
}

}  // namespace

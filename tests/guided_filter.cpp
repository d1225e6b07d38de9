// The guided filter of a whole plane: its arithmetic, its detail step and its failures.
#include "ull/guided_filter.h"

#include "plain_guided_filter.h"
#include "util/scalar_math.h"

namespace {

// Runs the library's guided filter on noisy planes and holds it against slower statements of the
// same arithmetic. filtered() makes the library's result in a fresh output and checks the status,
// while plainly_filtered() builds the formula's values tile by tile, so the two paths meet only in
// the comparison. The detail step is checked for exact bytes on top of a smooth result, and the
// last test makes allocations fail one after another.
std::vector<uint8_t> filtered(const qz_lx_guided_filter_params& params, plane<const uint8_t> src,
                              qz_lx_algo_status expected = QZ_LX_ALGO_OK) {
  dice roll;
  const test_plane dst(roll, src.width, src.height);
  EXPECT_EQ(qz_lx_guided_filter(params, src, dst), expected);
  return samples_of(dst);
}

reals plainly_filtered(const qz_lx_guided_filter_params& params, plane<const uint8_t> src) {
  const reals dst(src.size());
  // The formula goes by tiles, too. Each is worked out on a rectangle in multiples of 2 <<
  // scale_shift, 4 for a shift of 1, and just the tile's own part is kept.
  const tile_grid grid = {src.size(), {448, 448}};
  for (int i = 0; i < grid.count(); i++) {
    const ruk_rect enough = in_multiples(grid[i], 2 << params.scale_shift);
    const reals made = plain_guided_filter(params, bordered(src, enough, params.margin()));
    copy_top_left(made, dst.region(grid[i]));
  }
  return dst;
}

TEST(guided_filter, equals_its_formula) {
  const struct {
    ruk_size size;
    qz_lx_guided_filter_params params;
  } cases[] = {
      {{501, 103}, {0, 1, 120}},
      {{35, 519}, {1, 1, 7}},
      {{450, 33}, {1, 2, 655}},  // the last tile is too narrow to be enlarged
      {{91, 70}, {3, 5, 65}},
      {{67, 45}, {0, 2, 1}},
      {{67, 45}, {0, 0, 30}},
      {{130, 41}, {.radius = 10, .epsilon = 900, .smooth_coefficients = 1}},
      {{77, 66}, {.scale_shift = 1, .radius = 2, .epsilon = 40, .smooth_coefficients = 1}},
      {{1, 1}, {1, 1, 20}},
  };
  dice roll;
  for (const auto& [size, params] : cases) {
    const test_plane src = varied_plane(roll, size.width, size.height);
    const auto result =
        same_with_both_builds([&, &params = params] { return filtered(params, src); });
    // Rounding to a byte may cost 0.5 by itself, which leaves 0.1 for differences in the
    // arithmetic.
    EXPECT_LT(furthest(result, plainly_filtered(params, src)), 0.6) << size.width;
  }
  const test_plane src = varied_plane(roll, 1000, 20);
  is_the_same_for_any_workers([&] { return filtered({1, 1, 50, true, 0, 8, 2}, src); });
}

TEST(guided_filter, adds_detail_back_along_a_ramp) {
  dice roll;
  const test_plane src = varied_plane(roll, 131, 40);
  const std::vector<uint8_t> sharp = samples_of(src), smooth = filtered({1, 1, 3000}, src);
  const struct {
    int low, high;
    float gain;
    int slope, cap;
  } ramps[] = {{0, 8, 2, 1020, 510}, {3, 40, 1.5f, 165, 382}};
  for (const auto& ramp : ramps) {
    std::vector<uint8_t> expected;
    for (size_t i = 0; i < sharp.size(); i++) {
      const int detail = sharp[i] - smooth[i];
      const int rise = qz_lx_round_shift((std::abs(detail) - ramp.low) * ramp.slope, 4);
      // With the first ramp a detail of 8 rises to 8 * 1020 / 16 = 510, the cap, and adds 510 * 8
      // / 256, or 16. Below `low` the rise is negative, but its product with so small a detail
      // rounds to 0.
      const int added = qz_lx_round_shift(std::min(rise, ramp.cap) * detail, 8);
      expected.push_back(std::clamp(smooth[i] + added, 0, 255));
    }
    with_both_builds([&] {
      EXPECT_TRUE(filtered({1, 1, 3000, true, ramp.low, ramp.high, ramp.gain}, src) == expected);
    });
  }
  // A ramp without width and a gain of 16 are refused, yet the output still gets the smoothed
  // plane.
  EXPECT_TRUE(filtered({1, 1, 3000, true, 8, 8, 2}, src, QZ_LX_ALGO_BAD_ARGUMENT) == smooth);
  EXPECT_TRUE(filtered({1, 1, 3000, true, 0, 8, 16}, src, QZ_LX_ALGO_BAD_ARGUMENT) == smooth);
}

TEST(guided_filter, copies_a_tile_that_finds_no_memory) {
  dice roll;
  const test_plane src = varied_plane(roll, 40, 30);
  const test_plane dst(roll, 40, 30);
  test_log log;
  for (int index = 0;; index++) {
    const failing_allocation failure(index);
    const qz_lx_algo_status status = qz_lx_guided_filter({1, 1, 99, true, 0, 8, 2}, src, dst);
    // A round in which nothing failed means that there are no more allocations to try.
    if (!failure.happened()) break;
    EXPECT_EQ(status, index < 2 ? QZ_LX_ALGO_NO_MEMORY : QZ_LX_ALGO_FAILED);
    EXPECT_EQ(log.take().size(), index < 2 ? 2 : 1);
    EXPECT_TRUE(samples_of(dst) == samples_of(src));
    // Without this a later round could pass on the copy that an earlier one left.
    fill_plane(dst, 0);
  }
}

}  // namespace

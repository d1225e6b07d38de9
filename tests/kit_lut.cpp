// Look-up tables.
#include <algorithm>

#include "kit_test.h"

namespace {

using points = std::vector<int32_t>;

// From the last level on nothing changes; before it the last interval that holds a pixel decides.
template <class T>
T stepped(const points& levels, const points& values, T x) {
  // A pixel that no interval holds keeps its value.
  T result = x;
  // The loop goes on after a match because levels need not rise. With 50, 240, 20, 130 the pixel
  // 100 lies in [50, 240) and in [20, 130), and the later one decides; [240, 20) holds nothing.
  for (size_t k = 0; k + 1 < levels.size() && x < levels.back(); k++) {
    // T(~0) is the largest pixel, so with 8 bits the value 300 becomes 255 and -5 becomes 0.
    if (levels[k] <= x && x < levels[k + 1]) result = std::clamp<int>(values[k], 0, T(~0));
  }
  return result;
}

template <class T, class Function>
void follows_steps(Function lut, const points& levels, ruk_size least = {1, 1}) {
  const points all_values = {300, -5, 17, 70000, 255, 4};
  // A list of n levels bounds n - 1 intervals and takes as many values. Six values are at hand,
  // enough for the longest list below, which has seven levels.
  const points values(all_values.begin(), all_values.begin() + levels.size() - 1);
  maps_every_pixel<T>(
      [&](auto... images) { return lut(images..., values.data(), levels.data(), levels.size()); },
      [&](T x) { return stepped(levels, values, x); }, least);
}

TEST(kit_lut, maps_intervals_to_values) {
  for (const points& levels :
       {points{10, 200}, {-9, 3, 3, 90, 91, 180, 999}, {-9, -2}, {256, 300}, {50, 240, 20, 130}}) {
    follows_steps<uint8_t>(ruk_lut_8u_c1, levels);
  }
  // 81 * 80 is 6480 pixels, above both limits, 6400 and 4096, that the next test expects for the
  // search.
  constexpr ruk_size too_large_to_search = {81, 80};
  for (const points& levels :
       {points{900, 9000, 9000, 20000, 31000, 50000}, {INT32_MIN, 40000, INT32_MAX}, {-9, 0}}) {
    follows_steps<uint16_t>(ruk_lut_16u_c1, levels);
    follows_steps<uint16_t>(ruk_lut_16u_c1, levels, too_large_to_search);
  }
}

TEST(kit_lut, searches_small_images_and_allocates_for_large_ones) {
  at_every_level([](ruk_cpu_column cpu) {
    const int most_searched = cpu == ruk_cpu_sse2 ? 6400 : 4096;
    // These levels do not rise, which makes the two methods tell themselves apart: 75 lies in [0,
    // 100) with the value 1 and in [50, 200) with the value 3. The table gives 3, the search 1.
    const int32_t levels[] = {0, 100, 50, 200};
    const int32_t rising_levels[] = {0, 50, 100, 200};  // for which a table is as good, and faster
    const int32_t values[] = {1, 2, 3};
    std::vector<uint16_t> src(most_searched + 1, 75), dst(src.size());
    src[1] = 199;
    src[2] = 200;
    const auto look_up = [&](int width, const int32_t* levels) {
      return ruk_lut_16u_c1(src.data(), 2, dst.data(), 2, {width, 1}, values, levels, 4);
    };
    EXPECT_EQ(look_up(most_searched + 1, levels), rukStsNoErr);
    EXPECT_EQ(std::tuple(dst[0], dst[1], dst[2]), std::tuple(3, 3, 200));
    // Declared after the vectors have their memory and after the large look-up that needs a table.
    // From here on that size must fail, while one pixel fewer must do without memory.
    const without_memory no_table;
    EXPECT_EQ(look_up(most_searched, levels), rukStsNoErr);
    EXPECT_EQ(look_up(most_searched + 1, levels), rukStsMemAllocErr);
    // The 1 comes from the search in the call before the failed one, so the failure must not have
    // changed these pixels.
    EXPECT_EQ(std::tuple(dst[0], dst[1], dst[2]), std::tuple(1, 3, 200));
    EXPECT_EQ(look_up(most_searched, rising_levels), rukStsNoErr);
    EXPECT_EQ(std::tuple(dst[0], dst[1], dst[2]), std::tuple(2, 3, 200));
  });
}

TEST(kit_lut, interpolates_inside_intervals) {
  at_every_level([](ruk_cpu_column cpu) {
    // Inside an interval the value moves in proportion: 19 in [10, 20) from 0 to 100 gives 90, and
    // 21 in [20, 30) from 200 to 100 gives 190. Pixels below the first level or from the last on
    // stay, as 9 and 30 do. The final case is exactly 10 - 7.5 = 2.5, a tie, so the rounding of
    // the product decides between 2 and 3.
    const struct {
      points levels, values;
      uint8_t pixel;
      int result;
    } cases[] = {
        {{0, 256}, {0, 255}, 128, 128},
        {{0, 256}, {0, 255}, 255, 254},
        {{10, 20, 20, 30}, {0, 100, 200, 100}, 9, 9},
        {{10, 20, 20, 30}, {0, 100, 200, 100}, 19, 90},
        {{10, 20, 20, 30}, {0, 100, 200, 100}, 21, 190},
        {{10, 20, 20, 30}, {0, 100, 200, 100}, 30, 30},
        {{-100, 100}, {0, 200}, 1, 101},
        {{-100, 1}, {7, 200}, 0, 7},  // a single entry is not interpolated
        {{0, 10}, {INT32_MIN, INT32_MAX}, 1, 0},
        {{0, 10}, {INT32_MIN, INT32_MAX}, 9, 255},
        {{0, 12}, {10, 0}, 9, cpu == ruk_cpu_avx2 ? 2 : 3},  // fused
    };
    for (const auto& c : cases) {
      uint8_t x = c.pixel;
      EXPECT_EQ(ruk_lut_linear_8u_c1(&x, 1, &x, 1, {1, 1}, c.values.data(), c.levels.data(),
                                     c.levels.size()),
                rukStsNoErr);
      EXPECT_EQ(x, c.result) << "case " << &c - cases;
    }
  });
}

// Each call has several wrong arguments, and the status must name the one checked first: pointers,
// then size, step and number of levels. The single level, which bounds no interval, is wrong
// throughout and is reported last.
TEST(kit_lut, checks_its_arguments_in_order) {
  uint8_t x = 0;
  const int32_t one = 1;
  EXPECT_EQ(ruk_lut_8u_c1(&x, 0, &x, 1, {0, 1}, nullptr, &one, 1), rukStsNullPtrErr);
  EXPECT_EQ(ruk_lut_8u_c1(&x, 0, &x, 1, {0, 1}, &one, nullptr, 1), rukStsNullPtrErr);
  EXPECT_EQ(ruk_lut_8u_c1(&x, 0, &x, 1, {0, 1}, &one, &one, 1), rukStsSizeErr);
  EXPECT_EQ(ruk_lut_8u_c1(&x, 0, &x, 1, {1, 1}, &one, &one, 1), rukStsStepErr);
  EXPECT_EQ(ruk_lut_8u_c1(&x, 1, &x, 1, {1, 1}, &one, &one, 1), rukStsLUTNofLevelsErr);
}

}  // namespace

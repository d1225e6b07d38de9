// The irradiance map of gray frames under a straight tone curve, whose light is known.
#include "hdr/irradiance.h"

#include "library_test.h"
#include "util/plane_ops.h"

static void PrintTo(chroma_mode mode, std::ostream* out) {
  *out << (mode == chroma_mode::firmware ? "firmware" : "processor");
}

namespace {

constexpr int width = 253;
constexpr qz_lx_chroma_stage stages[] = {{230, 250, 255, 50}, {80, 120, 255, 0}};

class irradiance : public testing::TestWithParam<chroma_mode> {
 protected:
  dice roll;
  std::vector<test_frame> frames;
  // Three planes of two rows, filled with 7 so that a map that was not written can be told from a
  // result.
  std::vector<uint16_t> map = std::vector<uint16_t>(width * 2 * 3, 7);

  // A frame with the code(x) in column x.
  template <class Code>
  void add(Code code) {
    // The frame is larger than the 253 x 2 that create() passes as the size of the map. Chroma is
    // a neutral 128, and codes past 255 saturate as in a camera.
    test_frame& frame = frames.emplace_back(roll, width + 3, 6, 260, qz_frame_format_yuv420);
    std::ranges::fill(frame.bytes, 128);
    for (int y = 0; y < 2; y++) {
      for (int x = 0; x < width; x++) luma_of(frame)[y][x] = std::min(code(x), 255);
    }
  }

  ruk_status create(ruk_size size = {width, 2}) {
    // Code v stands for light 4 * v, at most 1020, so the expected light can be worked out by
    // hand.
    const inverse_lut straight = tabulate<256>([](int v) { return 4 * v; });
    const qz_frame out = {map.data(),     0, size.width, size.height, qz_frame_format_planar16,
                          2 * size.width, 0};
    const std::vector<qz_frame> inputs(frames.begin(), frames.end());
    return qz_lx_irradiance_map_creation(inputs, out, stages, straight, GetParam());
  }

  // Of the last row of blue.
  int light(int x) const { return map[5 * width + x]; }
};

TEST_P(irradiance, goes_on_where_the_brighter_frames_saturate) {
  for (int gain : {1, 2, 4}) add([=](int x) { return gain * x; });
  ASSERT_EQ(create(), rukStsNoErr);
  // The frames have only every fourth linear level, which makes each ratio a little low.
  for (int x = 0; x < 115; x++) EXPECT_NEAR(light(x), 16 * x, 0.025 * 16 * x) << x;
  // The second frame keeps a share of 50 in its saturated pixels, the third none.
  for (int x : {130, width - 1}) {
    // At x = 130 the second frame is saturated. The first one, scaled by 2, gives 8 * 130 = 1040
    // with a share of 206 of 256, and the second its 1020 with a share of 50. Doubled for the
    // third frame, that makes 2072.
    EXPECT_NEAR(light(x), 2 * (8 * x * 206 + 1020 * 50) / 256, 0.025 * 16 * x) << x;
  }
}

TEST_P(irradiance, ratio_lies_between_1_and_7) {
  const struct {
    int first, second, light;  // divisor of the first frame's codes, factor of the second's
  } cases[] = {
      {1, 1, 1008},
      {16, 2, (7 * 60 * 206 + 1020 * 50 + 128) / 256},
      {1, 0, 1008 / 256 + 1},
  };
  for (const auto [first, second, expected] : cases) {
    frames.clear();
    add([=](int x) { return x / first; });
    add([=](int x) { return x * second; });
    ASSERT_EQ(create(), rukStsNoErr);
    EXPECT_NEAR(light(width - 1), expected, 1) << first << " " << second;
  }
}

TEST_P(irradiance, ratio_is_1_where_no_level_is_left_to_compare) {
  add([](int x) { return x < width - 1 ? 0 : 100; });
  add([](int) { return 255; });
  ASSERT_EQ(create(), rukStsNoErr);
  // At ratio 1 the light is (400 * 206 + 1020 * 50) / 256 = 521: 400, plus 199 from the second
  // frame, less 78 that the first one gives up.
  EXPECT_EQ(light(width - 1), 400 + 199 - 78);
}

TEST_P(irradiance, ramp_is_shortened_only_for_the_firmware) {
  add([](int) { return 0; });
  add([](int x) { return x == 0 ? 246 : 255; });
  ASSERT_EQ(create(), rukStsNoErr);
  // The light of code 246 is 984. The share falls from 256 at code 230 to 50 at code 250, so at
  // 246 it is 256 - 206 * 16 / 20 = 91. The firmware is already at 50 there.
  EXPECT_EQ(light(0), GetParam() == chroma_mode::processor ? 350 : 192);  // 91 or 50 of 256
}

TEST_P(irradiance, has_colour_in_an_odd_last_row_and_column) {
  add([](int) { return 100; });
  fill_plane(luma_of(frames[0]), 100);
  fill_plane(planes_of(frames[0]).u.region(2, 1, 1, 1), 138);  // adds 18 to blue
  frames.push_back(test_frame(frames[0]));
  ASSERT_EQ(create({7, 5}), rukStsNoErr);
  for (int y = 0; y < 5; y++) {
    // Blue starts after two planes of 5 rows. Column 6 and row 4 have no whole chroma sample
    // inside the picture and take that of their neighbours: 4 * (100 + 18) = 472.
    for (int x = 0; x < 7; x++) EXPECT_EQ(map[(10 + y) * 7 + x], x >= 4 && y >= 2 ? 472 : 400);
  }
}

TEST_P(irradiance, is_not_written_from_one_frame_or_on_a_failure) {
  test_log log;
  add([](int x) { return x; });
  EXPECT_EQ(create(), rukStsNoErr);
  add([](int x) { return x; });
  const without_memory none;
  EXPECT_EQ(create(), rukStsMemAllocErr);
  frames[1].format = qz_frame_format_nv12;
  // Memory is still withheld, so the status shows that the format is refused before the allocation
  // is tried.
  EXPECT_EQ(create(), -1);
  EXPECT_EQ(light(9), 7);
  const std::string prefix = "[QZ_LX_CHROMA:qz_lx_irradiance_map_creation:] ";
  EXPECT_EQ(log.take(),
            (lines{prefix + "Allocation failed.", prefix + "Extraction of planes failed."}));
}

INSTANTIATE_TEST_SUITE_P(, irradiance,
                         testing::Values(chroma_mode::firmware, chroma_mode::processor));

}  // namespace

// The border of a warped frame, against its rules pixel by pixel.
#include "registration/frame_border.h"

#include <cmath>

#include "library_test.h"

namespace {

constexpr ruk_size sizes[] = {{2, 2}, {3, 7}, {31, 25}, {130, 40}, {331, 171}, {448, 160}};

int up(int value, int multiple) { return (value + multiple - 1) / multiple * multiple; }

template <class Body>
void each_pixel(ruk_size size, const Body& body) {
  for (int y = 0; y < size.height; y++) {
    for (int x = 0; x < size.width; x++) body(x, y);
  }
}

TEST(frame_border, tells_black_from_uncovered_within_the_margins) {
  dice roll;
  for (const ruk_size size : sizes) {
    for (const ruk_point margin : {ruk_point{0, 0}, {40, 20}, {128, 64}}) {
      const int w = size.width, h = size.height;
      test_frame frame(roll, w, h, up(w, 2) + 6, qz_frame_format_yuv420);
      // Leaves only 0, 1 and 2, so black is frequent and stands beside the 1 that it is raised to.
      for (uint8_t& byte : frame.bytes) byte %= 3;
      const test_frame prepared = frame;
      const test_plane mask(roll, w, h);
      ASSERT_EQ(qz_lx_preproc_frame_border(prepared, margin), rukStsNoErr);
      // Reads the unprepared frame, so it has to run before the loop below raises black luma in
      // that same frame.
      qz_lx_border_create_mask(luma_of(frame), mask, margin);

      std::vector<uint8_t> expected_mask;
      each_pixel(size, [&](int x, int y) {
        const auto in_band = [&](int columns, int rows) {
          // The far bands also take what is left over from whole blocks: with w = 331 and 64
          // columns the right one starts at 331 - 11 - 64 = 256. Even a margin of 0 keeps those
          // leftovers in the band.
          return y < rows || y >= h - rows - h % 32 || x < columns || x >= w - w % 64 - columns;
        };
        uint8_t& luma = luma_of(frame)[y][x];
        const bool outermost = x < 2 || y < 2 || x >= w - 2 || y >= h - 2;
        const bool uncovered = luma == 0 && in_band(up(margin.x, 64), up(margin.y, 32));
        expected_mask.push_back(outermost || uncovered ? 255 : 0);
        // Black is raised in a band 64 columns wider than the one the mask covers; uncovered was
        // settled before, from the old luma.
        if (luma == 0 && in_band(up(margin.x, 64) + 64, up(margin.y, 32))) luma = 1;
      });
      EXPECT_TRUE(samples_of(mask) == expected_mask) << w << " x " << h;
      EXPECT_TRUE(prepared.bytes == frame.bytes) << w << " x " << h;
    }
  }
}

// With a radius of 8, over the pixels for which in_band(x, y) holds.
template <class InBand>
void plain_spread(plane<uint8_t> mask, ruk_point along, const InBand& in_band) {
  // The taps need the values from before this pass, as the mask is overwritten on the way.
  const std::vector<uint8_t> before = samples_of(mask);
  each_pixel(mask.size(), [&](int x, int y) {
    if (!in_band(x, y)) return;
    int sum = 0;
    for (int tap = -8; tap <= 8; tap++) {
      const int i = x + tap * along.x, j = y + tap * along.y;
      const bool inside = i >= 0 && i < mask.width && j >= 0 && j < mask.height;
      sum += inside ? before[j * mask.width + i] : 255;
    }
    // A single 255 among the 17 taps gives 16 after the first rounding, then 54.5, which goes to
    // the even 54. Four give 218 and five already reach the limit of 255.
    mask[y][x] = uint8_t(std::min(std::rint(std::rint(sum / 16.0) * 218 / 64), 255.0));
  });
}

void plain_border(const qz_frame& warped, const qz_frame& source, plane<uint8_t> mask,
                  border_depths d) {
  // Each pass reads what the one before wrote, so corners are spread down first and across second;
  // another order could give other values there.
  plain_spread(mask, {0, 1}, [&](int, int y) { return y < d.top; });
  plain_spread(mask, {0, 1}, [&](int, int y) { return y >= mask.height - d.bottom; });
  plain_spread(mask, {1, 0}, [&](int x, int) { return x < d.left; });
  plain_spread(mask, {1, 0}, [&](int x, int) { return x >= mask.width - d.right; });
  for (int channel = 0; channel < 3; channel++) {
    const plane<uint8_t> to = planes_of(warped)[channel];
    const int n = channel == 0 ? 1 : 2;
    each_pixel(to.size(), [&](int x, int y) {
      // Columns are blended in whole blocks of 64 plus the leftover, rows just to their depth.
      // With a luma width of 130 and d.right = 10 this is 130 - 66 = 64, and 65 - 33 = 32 in
      // chroma.
      const int right = to.width - (up(d.right, 64) + n * to.width % 64) / n;
      const bool in_rows = y < d.top / n || y >= to.height - d.bottom / n;
      if (!in_rows && x >= up(d.left, 64) / n && x < right) return;
      const int m = mask[n * y][n * x];
      // The weights add up to 255 but the divisor is 256, so white over white becomes 254, also
      // where m is 0.
      const int sum = planes_of(source)[channel][y][x] * m + to[y][x] * (255 - m);
      to[y][x] = uint8_t(std::rint(sum / 256.0));
    });
  }
}

TEST(frame_border, is_blended_by_the_spread_mask) {
  dice roll;
  for (const ruk_size size : sizes) {
    for (const border_depths extents : {border_depths{10, 10, 10, 10}, {14, 32, 70, 26}}) {
      const auto [w, h] = size;
      const test_frame source(roll, w, h, up(w, 2), qz_frame_format_yuv420);
      const test_frame warped(roll, w, h, up(w, 2) + 10, qz_frame_format_yuv420);
      const test_plane mask(roll, w, h);
      each_pixel(size, [&](int x, int y) { mask[y][x] = mask[y][x] < 12 ? 255 : 0; });
      // The call under test changes warped and mask in place, so both expectations are made from
      // copies first.
      const test_frame expected = warped;
      std::vector<uint8_t> expected_mask = samples_of(mask);
      plain_border(expected, source, {expected_mask.data(), w, w, h}, extents);

      ASSERT_EQ(qz_lx_border_process(planes_of(warped), planes_of(source), mask, extents, 8),
                rukStsNoErr);
      EXPECT_TRUE(samples_of(mask) == expected_mask) << w << " x " << h;
      EXPECT_TRUE(warped.bytes == expected.bytes) << w << " x " << h;
    }
  }
}

TEST(frame_border, refuses_another_format_and_a_small_radius) {
  dice roll;
  test_log log;
  EXPECT_EQ(qz_lx_preproc_frame_border(test_frame(roll, 8, 8, 8), {64, 32}), rukStsBadArgErr);
  const test_frame source(roll, 64, 32, 64, qz_frame_format_yuv420);
  const test_frame warped = source;
  EXPECT_EQ(qz_lx_border_process(planes_of(warped), planes_of(source), test_plane(roll, 64, 32),
                                 {10, 10, 10, 10}, 3),
            rukStsErr);
  // The radius of 3 fails in the mask filter, before any blending, so the pixels must be
  // unchanged.
  EXPECT_TRUE(warped.bytes == source.bytes);
  EXPECT_EQ(log.take(),
            (lines{"[QZ_LX_LOGGER:qz_lx_preproc_frame_border:] Invalid frame format.",
                   "[QZ_LX_LOGGER:qz_lx_border_filter_mask_1d:] Filter region 1d failed.",
                   "[QZ_LX_LOGGER:qz_lx_border_process:] Border filer mask failed."}));
}

}  // namespace

// The fixed-point colour conversions, held to the same steps done plane by plane with the kit.
#include "util/color_planes.h"

#include <cmath>

#include "library_test.h"
#include "util/owned_plane.h"
#include "util/plane_ops.h"
#include "util/resize_plane.h"

namespace {

template <class T = uint8_t>
struct three_planes {
  // The dice fill all three planes. Results and expectations are drawn separately, so pixels that
  // a conversion leaves out differ between the two instead of agreeing by chance.
  test_plane<T> first, second, third;

  three_planes(dice& roll, ruk_size size, ruk_size others)
      : first(roll, size.width, size.height),
        second(roll, others.width, others.height),
        third(roll, others.width, others.height) {}
  three_planes(dice& roll, ruk_size size) : three_planes(roll, size, size) {}

  rgb_planes<T> rgb() const { return {first, second, third}; }
  yuv_planes<T> yuv() const { return {first, second, third}; }
  auto samples() const {
    return std::array{samples_of(first), samples_of(second), samples_of(third)};
  }
};

// The size is that of the target, so a larger source is cut. to_rgb_by_the_kit needs this for odd
// sides, where its doubled chroma is one pixel too wide or too high.
void widen(plane<uint8_t> from, plane<int16_t> to) {
  ruk_convert_8u16s_c1(from.data, from.step, to.data, to.step, to.size());
}
void narrow(plane<int16_t> from, plane<uint8_t> to) {
  ruk_convert_16s8u_c1(from.data, from.step, to.data, to.step, from.size());
}
void add(plane<int16_t> to, int16_t value) {
  ruk_add_c_16s_c1_sfs(to.data, to.step, value, to.data, to.step, to.size(), 0);
}

void to_rgb_by_the_kit(yuv_planes<uint8_t> src, rgb_planes<uint8_t> dst) {
  const owned_rgb_planes<int16_t> wide(src.y.size());
  widen(src.y, wide[0]);
  for (int channel : {1, 2}) {
    // Chroma of 2 x 2 for a picture of 3 x 3 becomes 4 x 4 here, of which widen takes the first 3
    // x 3.
    const owned_plane<uint8_t> full(2 * src.u.width, 2 * src.u.height);
    qz_lx_resize_plane_8u(src[channel], full, ruk_interp_nearest, ruk_border_repl);
    widen(full, wide[channel]);
    // Chroma is stored around 128, while the matrix expects it around zero.
    add(wide[channel], -128);
  }
  qz_lx_color_matrix_16s(wide, wide, yuv_to_rgb_matrix);
  for (int channel : {0, 1, 2}) narrow(wide[channel], dst[channel]);
}

void to_yuv_by_the_kit(rgb_planes<uint8_t> src, yuv_planes<uint8_t> dst) {
  const ruk_size size = src.r.size();
  const owned_rgb_planes<int16_t> wide(size);
  for (int channel : {0, 1, 2}) widen(src[channel], wide[channel]);
  qz_lx_color_matrix_16s(wide, wide, rgb_to_yuv_matrix);
  narrow(wide[0], dst.y);
  for (int channel : {1, 2}) {
    const plane<int16_t> chroma = wide[channel];
    // The offset goes on while the samples still have 16 bits, so that a U of 256 enters the mean
    // below as 256 and not as 255.
    add(chroma, 128);
    const owned_plane<int16_t> bordered(size.width + 2, size.height + 2);
    // The window starts one pixel up and to the left and is two larger each way. This gives the
    // filter neighbours at the edges, and leaves chroma free to receive the result.
    copy_window<int16_t>(chroma, {-1, -1}, bordered);
    // Four ones over a divisor of 4 make the mean of a 2 x 2 group that includes the pixel itself.
    // The pointer below skips the border, so that the 3 x 3 window stays inside the copy.
    const int32_t kernel[] = {1, 1, 0, 1, 1, 0, 0, 0, 0};
    ruk_filter_16s_c1(bordered[1] + 1, bordered.step, chroma.data, chroma.step, size, kernel,
                      {3, 3}, {1, 1}, 4);
    const owned_plane<uint8_t> full(size);
    // Saturation comes after the mean; the nearest pixel of each group then gives the chroma at
    // half size.
    narrow(chroma, full);
    qz_lx_resize_plane_8u(full, dst[channel], ruk_interp_nearest, ruk_border_repl);
  }
}

// No side is below 2, because halving 1 would leave no chroma, which the conversions refuse.
constexpr ruk_size sizes[] = {{2, 2}, {3, 3}, {5, 4}, {6, 7}, {131, 33}, {256, 40}, {4097, 3}};

TEST(color_planes, yuv420_to_rgb_equals_its_steps) {
  dice roll;
  at_every_level([&](ruk_cpu_column) {
    for (const ruk_size size : sizes) {
      // Chroma is rounded up here, so that the last column and row of an odd picture have samples
      // of their own: 5 columns get 3.
      const three_planes src(roll, size, {(size.width + 1) / 2, (size.height + 1) / 2});
      const three_planes made(roll, size), expected(roll, size);
      EXPECT_EQ(qz_lx_yuv420_to_rgb(src.yuv(), made.rgb()), QZ_LX_ALGO_OK);
      to_rgb_by_the_kit(src.yuv(), expected.rgb());
      EXPECT_TRUE(made.samples() == expected.samples()) << size.width << " x " << size.height;
    }
  });
}

TEST(color_planes, rgb_to_yuv420_equals_its_steps) {
  dice roll;
  at_every_level([&](ruk_cpu_column) {
    for (const ruk_size size : sizes) {
      // In this direction chroma is rounded down: 5 columns get 2, and the last one has none.
      const ruk_size half = {size.width / 2, size.height / 2};
      const three_planes src(roll, size), made(roll, size, half), expected(roll, size, half);
      // Pure blue, whose U is 256 before it saturates.
      for (int channel : {0, 1, 2}) {
        // The integer division makes the value 0, 0 and 255 for red, green and blue. The rest of
        // the picture keeps its noise.
        fill_plane(src.rgb()[channel].region(0, 0, half.width, half.height), channel / 2 * 255);
      }
      EXPECT_EQ(qz_lx_rgb_to_yuv420(src.rgb(), made.yuv()), QZ_LX_ALGO_OK);
      to_yuv_by_the_kit(src.rgb(), expected.yuv());
      EXPECT_TRUE(made.samples() == expected.samples()) << size.width << " x " << size.height;
    }
  });
}

TEST(color_planes, a_colour_comes_back_also_where_odd_sides_have_no_chroma) {
  dice roll;
  const three_planes rgb(roll, {3, 3}), yuv(roll, {3, 3}, {1, 1});
  // Y is 0.299 * 200 + 0.587 * 100 + 0.114 * 50 = 124.2, and U and V come to 86.1 and 182.1 with
  // their offset of 128.
  const uint8_t colour[] = {200, 100, 50}, as_yuv[] = {124, 86, 182};
  for (int channel : {0, 1, 2}) fill_plane(rgb.rgb()[channel], colour[channel]);
  qz_lx_rgb_to_yuv420(rgb.rgb(), yuv.yuv());
  for (int channel : {0, 1, 2}) EXPECT_EQ(yuv.yuv()[channel][0][0], as_yuv[channel]);
  const three_planes back(roll, {3, 3});
  qz_lx_yuv420_to_rgb(yuv.yuv(), back.rgb());
  // The single chroma sample has to serve all nine pixels, including the third column and row that
  // lie beyond its 2 x 2 group.
  EXPECT_EQ(back.samples(), rgb.samples());
}

TEST(color_planes, bands_may_begin_on_any_row) {
  dice roll;
  const three_planes src(roll, {1501, 701});
  is_the_same_for_any_workers([&] {
    const owned_rgb_planes<uint8_t> work(src.first.size());
    // The work planes all have the full size; region() cuts the two for chroma down to half of it.
    const auto yuv = yuv_planes{work.r, work.g, work.b}.region({0, 0, 1501, 701});
    const owned_rgb_planes<uint8_t> back(src.first.size());
    qz_lx_rgb_to_yuv420(src.rgb(), yuv);
    qz_lx_yuv420_to_rgb(yuv, back);
    // Green is enough to compare, as it depends on Y, U and V together.
    return samples_of(back.g);
  });
}

TEST(color_planes, missing_planes_are_refused) {
  dice roll;
  test_log log;
  const three_planes any(roll, {1, 4});
  EXPECT_EQ(qz_lx_yuv420_to_rgb(any.yuv(), {any.first, any.second, {}}), QZ_LX_ALGO_BAD_ARGUMENT);
  EXPECT_EQ(log.take(),
            lines{"[QZ_LX_LOGGER:qz_lx_yuv420_to_rgb:] NULL pointer passed as an argument"});
  // Half of a width of 1 is 0, so the chroma planes have addresses but no columns. That fails with
  // another status than a null plane does.
  const yuv_planes<uint8_t> without_chroma = any.yuv().region({0, 0, 1, 4});
  EXPECT_EQ(qz_lx_yuv420_to_rgb(without_chroma, any.rgb()), QZ_LX_ALGO_FAILED);
  EXPECT_EQ(qz_lx_rgb_to_yuv420(any.rgb(), without_chroma), QZ_LX_ALGO_FAILED);
}

TEST(color_planes, matrix_rounds_to_even_and_saturates) {
  const struct {
    color_matrix matrix;
    // Set where the first coefficient of each row equals 1 << shift. The first input then counts
    // exactly once and is added after the rounding, which changes ties: with shift 1 and inputs 1,
    // 1, 0, the row {2, 1, 0} gives 1 + rint(0.5) = 1, whereas rint(1.5) would be 2.
    bool adds_first;
  } cases[] = {
      {rgb_to_yuv_matrix, false},
      {yuv_to_rgb_matrix, true},
      {{{{2, 1, 0}, {2, -1, 3}, {2, 0, 1}}, 1}, true},
      {{{{2, 1, 0}, {2, -1, 3}, {1, 0, 1}}, 1}, false},
      {{{{1, 5, 0}, {1, -1, 3}, {1, 0, 0}}, 0}, true},
  };
  dice roll;
  with_both_builds([&] {
    for (const auto& [matrix, adds_first] : cases) {
      const three_planes<int16_t> src(roll, {75, 3}), dst(roll, {75, 3});
      qz_lx_color_matrix_16s(src.rgb(), dst.rgb(), matrix);
      const auto [a, b, c] = src.samples();
      const auto made = dst.samples();
      for (int output : {0, 1, 2}) {
        const int16_t* const row = matrix.rows[output];
        for (size_t i = 0; i < a.size(); i++) {
          const double sum = (adds_first ? 0 : row[0] * a[i]) + row[1] * b[i] + row[2] * c[i];
          // std::rint takes ties to the even number in the default rounding mode, and halves are
          // exact in a double, so the expected value has no error of its own.
          const double exact = (adds_first ? a[i] : 0) + std::rint(sum / (1 << matrix.shift));
          ASSERT_EQ(made[output][i], std::clamp(exact, -32768., 32767.));
        }
      }
    }
  });
}

}  // namespace

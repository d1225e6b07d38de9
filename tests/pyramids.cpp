// The pyramids against their plain formulas, or against the same steps done with the kit.
#include <cmath>

#include "library_test.h"
#include "registration/gaussian_pyramid.h"
#include "registration/laplacian_pyramid.h"
#include "registration/multires_pyramid.h"
#include "util/histogram.h"
#include "util/plane_ops.h"
#include "util/resize_plane.h"

namespace {

using bytes = std::vector<uint8_t>;
using enum pyramid_layout;

// Sides of one pixel, odd and even sides, and a very long row.
constexpr ruk_size sizes[] = {{1, 1},  {2, 2},   {3, 1},   {1, 6},    {4, 3},   {5, 5},
                              {20, 9}, {64, 48}, {67, 10}, {101, 75}, {258, 7}, {8203, 3}};

testing::Message name_of(ruk_size size) {
  return testing::Message() << size.width << " x " << size.height;
}

// The frame only points at the plane's samples, so the plane must outlive it. Writing to the frame
// writes to the plane.
qz_frame frame_over(plane<uint8_t> luma, int format = qz_frame_format_raw) {
  return {luma.data, 0, luma.width, luma.height, format, luma.step, 0};
}

template <class Sample>
bytes drawn(ruk_size size, Sample sample) {
  bytes samples;
  for (int y = 0; y < size.height; y++) {
    for (int x = 0; x < size.width; x++) samples.push_back(sample(x, y));
  }
  return samples;
}

// Each row is averaged first and the column of those means second, with both steps rounding down:
// 1, 2, 2 gives 7 >> 2 = 1. At an end the two samples there are averaged, and a single one is
// kept. The return type is spelled out because at(0) may be a byte while the other branches are
// int.
bytes plain_121(plane<const uint8_t> src, ruk_size size) {
  const auto mean = [](int i, int length, auto at) -> int {
    if (length == 1) return at(0);
    if (i == 0) return (at(0) + at(1)) >> 1;
    if (i == length - 1) return (at(i - 1) + at(i)) >> 1;
    return (at(i - 1) + 2 * at(i) + at(i + 1)) >> 2;
  };
  return drawn(size, [&](int x, int y) {
    return mean(2 * y, src.height, [&](int row) {
      return mean(2 * x, src.width, [&](int column) { return src[row][column]; });
    });
  });
}

// Here the columns come first, and each step rounds to the nearest value, halves to even. A side
// of n gives n / 2 + 1 samples, so with n = 4 the last centre is 4, beyond the plane. Clamping
// makes its taps read samples 2, 3, 3, 3, 3.
bytes plain_14641(plane<const uint8_t> src) {
  const auto mean = [](int i, int length, auto at) {
    const auto tap = [&](int offset) { return at(std::clamp(i + offset, 0, length - 1)); };
    return std::lrint((tap(-2) + 4 * tap(-1) + 6 * tap(0) + 4 * tap(1) + tap(2)) / 16.0);
  };
  return drawn({src.width / 2 + 1, src.height / 2 + 1}, [&](int x, int y) {
    return mean(2 * x, src.width, [&](int column) {
      return mean(2 * y, src.height, [&](int row) { return src[row][column]; });
    });
  });
}

// Along the rows and then down the columns of a plane that has the kernel's reach as its border.
template <class T, class Filter>
owned_plane<T> filtered(plane<T> src, ruk_size size, int taps, int divisor, Filter along,
                        Filter down) {
  static constexpr int32_t three[] = {1, 2, 1}, five[] = {1, 4, 6, 4, 1};
  const int32_t* const kernel = taps == 3 ? three : five;
  // The first pass also makes the `reach` rows above and below, which the second pass needs as
  // neighbours. That is why it starts at row 0 of the source but past the left border, and why the
  // second starts at row `reach`.
  const int reach = taps / 2;
  owned_plane<T> rows(size.width, size.height + 2 * reach), both(size);
  along(src[0] + reach, src.step, rows.data, rows.step, rows.size(), kernel, taps, reach, divisor);
  down(rows[reach], rows.step, both.data, both.step, size, kernel, taps, reach, divisor);
  return both;
}

// Smooths at full size over a replicated border and thins the result out afterwards. The divisors
// 4 and 16 are the sums of the kernels 1 2 1 and 1 4 6 4 1, so a flat plane keeps its value.
bytes reduced_by_kit(plane<const uint8_t> src, ruk_size size, int taps) {
  const owned_plane<uint8_t> bordered(src.width + taps - 1, src.height + taps - 1), small(size);
  copy_window(src, {-(taps / 2), -(taps / 2)}, bordered);
  const auto smooth = filtered(bordered, src.size(), taps, taps == 3 ? 4 : 16, ruk_filter_row_8u_c1,
                               ruk_filter_column_8u_c1);
  EXPECT_EQ(qz_lx_resize_plane_8u(smooth, small, ruk_interp_nearest, ruk_border_repl), 0);
  return samples_of(small);
}

template <class T>
owned_plane<int16_t> expanded_by_kit(plane<T> src, ruk_size size, int taps) {
  // Every second row and column stays zero, so only half of a kernel's weight meets samples in
  // each direction. Hence the callers' kernels are divided by 2 or 8 rather than 4 or 16. Samples
  // go in times 4, and the result keeps that scale.
  const owned_plane<int16_t> scattered(2 * src.width + 4, 2 * src.height + 4);
  fill_plane(scattered, 0);
  // Going one sample beyond each end repeats the edge, so that the filter finds a neighbour there.
  // Sample x lands on column 2x + 2. After the filter has skipped its reach, that is output column
  // 2x with five taps and 2x + 1 with three.
  for (int y = -1; y <= src.height; y++) {
    for (int x = -1; x <= src.width; x++) {
      scattered[2 * y + 2][2 * x + 2] =
          4 * src[std::clamp(y, 0, src.height - 1)][std::clamp(x, 0, src.width - 1)];
    }
  }
  return filtered(scattered, size, taps, taps == 3 ? 2 : 8, ruk_filter_row_16s_c1,
                  ruk_filter_column_16s_c1);
}

// A pyramid frame and its levels.
template <class T>
struct framed_pyramid : pyramid_levels<T> {
  framed_pyramid(ruk_size base, int depth, pyramid_layout layout)
      : frame(alloc_pyramid_frame(base, depth, layout,
                                  sizeof(T) == 1 ? qz_frame_format_raw : qz_frame_format_raw16)) {
    // The base class is constructed before the frame exists, so the levels can be set only here.
    // They point into the frame's memory, which this object has to keep alive.
    pyramid_levels<T>::operator=(levels_from(pyramid_base<T>(*frame, base), depth, layout));
  }
  owned_frame frame;
};

// Runs body(source, taps, depth) for both kernels; with three taps no level may be empty.
template <class Body>
void for_every_size_and_kernel(Body body) {
  dice roll;
  for (const ruk_size size : sizes) {
    const test_plane source(roll, size.width, size.height);
    SCOPED_TRACE(name_of(size));
    // Three taps round down, so the shorter side limits the depth: 9 gives 9, 4, 2, 1, which is
    // ilogb(9) + 1 = 4 levels. Five taps round up and never reach zero, so 8 levels fit any size.
    body(source, 3, std::ilogb(std::min(size.width, size.height)) + 1);
    body(source, 5, 8);
  }
}

// Each string is a function's name, a space and its message. The text is cut at the first space,
// which stays in front of the message.
lines said(std::initializer_list<std::string> functions_and_messages) {
  lines all;
  for (const std::string& line : functions_and_messages) {
    const size_t gap = line.find(' ');
    all.push_back("[QZ_LX_PYRAMID_ENGINE_CPU:" + line.substr(0, gap) + ":]" + line.substr(gap));
  }
  return all;
}

TEST(Pyramids, ReductionsEqualTheirFormulasAndWriteOnlyTheirLevel) {
  with_both_builds([] {
    dice roll;
    for (const auto [width, height] : sizes) {
      SCOPED_TRACE(name_of({width, height}));
      const test_plane src(roll, width, height);
      const auto reduced = [&](auto reduce, ruk_size size) {
        test_image<uint8_t> image(roll, size.width, size.height);
        const plane<uint8_t> dst = {image.data(), image.step(), size.width, size.height};
        reduce(src, dst);
        EXPECT_TRUE(image.surroundings_are_untouched());
        return samples_of(dst);
      };
      // For even sides `down` and `up` are equal. For odd ones `up` has one more sample, centred
      // on the last one of the source. A side of 1 makes `down` empty, and then nothing may be
      // written.
      const ruk_size down = {width / 2, height / 2}, up = {(width + 1) / 2, (height + 1) / 2};
      const ruk_size beyond = {width / 2 + 1, height / 2 + 1};
      EXPECT_EQ(reduced(qz_lx_pyr_down_2x_8u, down), plain_121(src, down));
      EXPECT_EQ(reduced(qz_lx_pyr_down_2x_8u, up), plain_121(src, up));
      EXPECT_EQ(reduced(pyr_down_gauss_8u_sse, beyond), plain_14641(src));
    }
  });
}

TEST(Pyramids, AMultiresFrameHoldsTheMappedLumaAndItsReductions) {
  qz_lx_hist256 inverting = {};
  for (int i = 0; i <= 256; i++) inverting.levels[i] = i;
  // Leaves the range of a byte at both ends: 0 maps to 300 and 255 to -210, which must become 255
  // and 0.
  for (int i = 0; i < 256; i++) inverting.lut[i] = 300 - 2 * i;
  dice roll;
  for (const ruk_size size : {ruk_size{1, 1}, {20, 9}, {101, 75}, {1031, 1029}}) {
    const test_plane luma(roll, size.width, size.height);
    const qz_frame source = frame_over(luma);
    for (const bool maps : {false, true}) {
      // 16 levels are more than any of these sizes fills: a side of 1031 is down to 1 at level 10
      // and empty from 11 on. Building must get through the empty levels as well.
      const framed_pyramid<uint8_t> pyramid(size, 16, three_taps);
      ASSERT_EQ(qz_lx_build_multires_pyramid(&source, maps ? &inverting : nullptr, 16,
                                             pyramid.frame.get()),
                0);
      EXPECT_EQ(samples_of(pyramid[0]), drawn(size, [&](int x, int y) {
                  return maps ? std::clamp(300 - 2 * luma[y][x], 0, 255) : luma[y][x];
                }));
      for (int k = 1; k < 16; k++) {
        EXPECT_EQ(samples_of(pyramid[k]), plain_121(pyramid[k - 1], pyramid[k].size())) << k;
      }
    }
  }
}

TEST(Pyramids, ThoseOverAPlaneHoldItsReductions) {
  dice roll;
  for (const ruk_size size : sizes) {
    SCOPED_TRACE(name_of(size));
    const test_plane luma(roll, size.width, size.height);
    // The two count differently: 5 is a number of levels, while the 4 given to the other builder
    // is a number of reductions and makes 5 levels. In both, level 0 is the luma itself and not a
    // copy, so the luma must outlive them.
    const multires_pyramid multires(luma, 5);
    gaussian_pyramid gaussian;
    ASSERT_EQ(qz_lx_build_gaussian_pyramid_sse(luma, 4, gaussian), 0);
    EXPECT_TRUE(multires[0].data == luma.data && gaussian[0].data == luma.data);
    // The first kind ends at one pixel.
    EXPECT_EQ(multires.depth,
              std::min(5, int(std::ceil(std::log2(std::max(size.width, size.height)))) + 1));
    for (int k = 1; k < multires.depth; k++) {
      const auto [width, height] = multires[k - 1].size();
      EXPECT_EQ(samples_of(multires[k]),
                plain_121(multires[k - 1], {(width + 1) / 2, (height + 1) / 2}));
    }
    ASSERT_EQ(gaussian.depth, 5);
    // Here a side becomes n / 2 + 1, so 1 stays 1 and 2 stays 2, and the depth never falls short.
    for (int k = 1; k < 5; k++) EXPECT_EQ(samples_of(gaussian[k]), plain_14641(gaussian[k - 1]));
  }
}

TEST(Pyramids, GaussianAndLaplacianLevelsEqualTheKitsFilters) {
  with_both_builds([] {
    for_every_size_and_kernel([](plane<uint8_t> source, int taps, int depth) {
      const framed_pyramid<uint8_t> gaussian(source.size(), depth, pyramid_kernel(taps).layout);
      const framed_pyramid<int16_t> details(source.size(), depth, pyramid_kernel(taps).layout);
      ASSERT_EQ(qz_lx_build_gaussian_pyramid(frame_over(source), depth, taps, 8, *gaussian.frame),
                0);
      ASSERT_EQ(qz_lx_build_laplacian_pyramid(frame_over(source), depth, taps, *details.frame), 0);
      EXPECT_EQ(samples_of(gaussian[0]), samples_of(source));
      for (int k = 1; k < depth; k++) {
        const plane<uint8_t> fine = gaussian[k - 1];
        EXPECT_EQ(samples_of(gaussian[k]), reduced_by_kit(fine, gaussian[k].size(), taps));
        // A detail level is four times the finer level minus the enlarged coarser one, which
        // already carries that factor. The difference replaces the enlarged plane in place. It
        // stays within -1020 to 1020 and so fits 16 bits.
        const auto detail = expanded_by_kit(gaussian[k], fine.size(), taps);
        for (int y = 0; y < fine.height; y++) {
          for (int x = 0; x < fine.width; x++) detail[y][x] = 4 * fine[y][x] - detail[y][x];
        }
        EXPECT_EQ(samples_of(details[k - 1]), samples_of(detail)) << taps << " taps, level " << k;
      }
    });
  });
}

// The source comes back exactly even though the reductions round: what was subtracted while
// building is made again from the same coarser level and added, so its errors cancel out.
TEST(Pyramids, ALaplacianPyramidGivesItsSourceBack) {
  for_every_size_and_kernel([](plane<uint8_t> source, int taps, int depth) {
    dice roll;
    const test_plane output(roll, source.width, source.height);
    const framed_pyramid<int16_t> details(source.size(), depth, pyramid_kernel(taps).layout);
    ASSERT_EQ(qz_lx_build_laplacian_pyramid(frame_over(source), depth, taps, *details.frame), 0);
    ASSERT_EQ(qz_lx_reconstruct_laplacian_pyramid(*details.frame, depth, taps, frame_over(output)),
              0);
    EXPECT_EQ(samples_of(output), samples_of(source));
  });
}

TEST(Pyramids, ReconstructionRoundsToEvenAndClampsEveryLevelButTheTop) {
  // Planes are flat, so enlarging keeps their value. Each step adds the level to four times the
  // coarser result and divides by 4. {2, 2, 402}: 100.5 gives 100, then 402 gives 100 twice.
  // {-400, 800, 800}: 200, then 1600 / 4 is clamped to 255, then (1020 - 400) / 4 = 155. {0,
  // -1600, 2000}: the top stays 500, and (2000 - 1600) / 4 = 100; clamped to 255 it would have
  // ended at 0. The last case needs sums beyond 16 bits.
  const struct {
    std::array<int16_t, 3> levels;
    uint8_t result;
  } cases[] = {{{2, 2, 402}, 100},    {{0, 0, 406}, 102},      {{-400, 800, 800}, 155},
               {{40, -800, 400}, 10}, {{0, -1600, 2000}, 100}, {{32767, 0, 1020}, 255}};
  for (const auto& [levels, result] : cases) {
    const framed_pyramid<int16_t> details({9, 7}, 3, five_taps);
    for (int k = 0; k < 3; k++) fill_plane(details[k], levels[k]);
    const owned_plane<uint8_t> output(9, 7);
    ASSERT_EQ(qz_lx_reconstruct_laplacian_pyramid(*details.frame, 3, 5, frame_over(output)), 0);
    EXPECT_EQ(samples_of(output), bytes(9 * 7, result));
  }
}

TEST(Pyramids, ReconstructionDumpsTheBandBelowLevelZero) {
  const test_folder folder;
  const test_log log(dumping_into(folder, 3));
  const framed_pyramid<int16_t> details({4, 2}, 2, five_taps);
  for (int k = 0; k < 2; k++) fill_plane(details[k], 4 * 'a');
  const owned_plane<uint8_t> output(4, 2);
  ASSERT_EQ(qz_lx_reconstruct_laplacian_pyramid(*details.frame, 2, 5, frame_over(output)), 0);
  const std::string name = dump_prefix() + "reconstructed_pyramid_4x1.pgm";
  // The band is 4 wide, but level 1 is 2 x 1: its two samples, 4 * 'a' divided by 4, are followed
  // by zeros. The explicit length keeps those zeros in the expected string.
  EXPECT_TRUE(content_of(folder.file(name)).ends_with(std::string("aa\0\0", 4)));
}

TEST(Pyramids, SharpeningScalesTheFinestLevelsButNeverTheTop) {
  // Values grow by half: 100 becomes 150, 3 becomes 4 from 4.5, and -30000 stops at the lowest
  // 16-bit value instead of reaching -45000. There is no fourth scaled value, since the top keeps
  // its own even when the count is 4.
  constexpr int16_t before[] = {3, -30000, 100, 100}, scaled[] = {4, -32768, 150};
  for (const int count : {0, 2, 4}) {
    const framed_pyramid<int16_t> details({21, 15}, 4, five_taps);
    for (int k = 0; k < 4; k++) fill_plane(details[k], before[k]);
    ASSERT_EQ(qz_lx_sharpening_apply(*details.frame, 4, 5, count, 8), 0);
    for (int k = 0; k < 4; k++) {
      const std::vector<int16_t> level = samples_of(details[k]);
      EXPECT_EQ(level, std::vector(level.size(), k < std::min(count, 3) ? scaled[k] : before[k]));
    }
  }
}

TEST(Pyramids, AreTheSameForAnyWorkers) {
  dice roll;
  const test_plane luma(roll, 2051, 1027);
  is_the_same_for_any_workers([&] {
    gaussian_pyramid gaussian;
    qz_lx_build_gaussian_pyramid_sse(luma, 1, gaussian);
    const framed_pyramid<int16_t> details(luma.size(), 2, five_taps);
    qz_lx_build_laplacian_pyramid(frame_over(luma), 2, 5, *details.frame);
    // The samples are copied out because the pyramids end with this call.
    return std::tuple(samples_of(multires_pyramid(luma, 2)[1]), samples_of(gaussian[1]),
                      samples_of(details[0]));
  });
}

TEST(Pyramids, RefusalsSayWhy) {
  dice roll;
  const test_plane luma(roll, 64, 48);
  const qz_frame source = frame_over(luma), rgba = frame_over(luma, qz_frame_format_rgba32);
  const framed_pyramid<int16_t> storage(luma.size(), 8, five_taps);
  qz_frame& frame = *storage.frame;
  gaussian_pyramid gaussian;
  test_log log;
  // Taking the log empties it, so each call is held to its own messages. An empty list demands
  // silence, as for the calls below that succeed.
  const auto refused = [&](ruk_status status, int expected,
                           std::initializer_list<std::string> why) {
    EXPECT_EQ(status, expected);
    EXPECT_EQ(log.take(), said(why));
  };
  // The depth of 0 is invalid as well, so this also shows that the missing input is reported
  // first.
  refused(qz_lx_build_multires_pyramid(nullptr, nullptr, 0, &frame), -5,
          {"qz_lx_build_multires_pyramid Input data is NULL."});
  for (const int depth : {0, 17}) {
    refused(qz_lx_build_multires_pyramid(&source, nullptr, depth, &frame), -5,
            {"qz_lx_build_multires_pyramid Invalid argument - 'depth'."});
  }
  const std::string failure = " RUK call failure ";
  const std::string bad_argument = failure + ruk_get_status_string(rukStsBadArgErr);
  refused(qz_lx_build_gaussian_pyramid_sse({}, 1, gaussian), -5,
          {"qz_lx_build_gaussian_pyramid_sse Bad argument."});
  refused(qz_lx_build_gaussian_pyramid_sse(luma, 0, gaussian), -5,
          {"qz_lx_build_gaussian_pyramid_sse Bad argument."});
  refused(qz_lx_build_gaussian_pyramid(source, 6, 5, 1, frame), 0, {});
  refused(qz_lx_build_gaussian_pyramid(source, 6, 5, 0, frame), -5,
          {"qz_lx_build_gaussian_pyramid Invalid input argument - 'depth'."});
  // One level needs no reduction, so the unusable 7 taps go unnoticed. With two levels, as in the
  // next call, they are refused, and each function on the way out adds its line, the innermost
  // first.
  refused(qz_lx_build_gaussian_pyramid(source, 1, 7, 0, frame), 0, {});
  refused(qz_lx_build_laplacian_pyramid(source, 2, 7, frame), -5,
          {"my_pyr_down_gauss_8u Bad arguments error", "buildPyrI" + bad_argument,
           "buildLPyrI Building of pyramids failed"});
  // Three taps take the height of 48 through 24, 12, 6, 3 and 1 to 0, so the seventh level would
  // be empty.
  refused(qz_lx_build_gaussian_pyramid(source, 7, 3, 2, frame), -2,
          {"buildPyrI" + failure + ruk_get_status_string(rukStsErr)});
  // The source passed as output has 8-bit samples, and it is the output's format that gets
  // reported.
  refused(qz_lx_build_laplacian_pyramid(rgba, 2, 5, source), -5,
          {"qz_lx_build_laplacian_pyramid Only 16 bit raw frame format supported for out frame."});
  refused(
      qz_lx_reconstruct_laplacian_pyramid(frame, 2, 5, rgba), -5,
      {"qz_lx_reconstruct_laplacian_pyramid RGBA32 frame format is not supported for out frame."});

  // One level is the plane itself and needs no buffer. The pyramid then counts as false without
  // lacking memory, so callers must ask lacks_buffer() to tell this from a failed allocation.
  const multires_pyramid single(luma, 1);
  EXPECT_TRUE(!single && !single.lacks_buffer());
  // Lasts to the end of the test, so whatever needs memory has to come before it.
  const without_memory none;
  EXPECT_TRUE(multires_pyramid(luma, 4).lacks_buffer());
  refused(qz_lx_build_laplacian_pyramid(source, 2, 5, frame), -9,
          {"buildPyrI Allocation failed.", "buildLPyrI Building of pyramids failed"});
  refused(qz_lx_reconstruct_laplacian_pyramid(frame, 2, 5, source), -9,
          {"reconLPyrI Allocation failed."});
}

}  // namespace

// Colour histograms of frames, and the tables and bounds that the deghosting takes from them.
#include "hdr/deghost_params.h"

#include <numeric>

#include "library_test.h"
#include "util/color_planes.h"
#include "util/owned_plane.h"
#include "util/planar_image.h"
#include "util/plane_ops.h"

namespace {

using numbers = std::vector<int>;

// Copies the whole record, bins and tables alike, into plain numbers that the test macros can
// compare and print.
numbers words_of(const rgb_histograms& histograms) {
  numbers words(sizeof histograms / sizeof(int));
  std::memcpy(words.data(), &histograms, sizeof histograms);
  return words;
}

// Of the whole picture in one piece.
rgb_histograms plain_histograms(yuv_planes<uint8_t> from) {
  // An odd last column or row is left out, as it has no complete chroma: 37 x 21 counts as 36 x
  // 20.
  const owned_rgb_planes<uint8_t> rgb({from.y.width & ~1, from.y.height & ~1});
  qz_lx_yuv420_to_rgb_sse(from, rgb);
  rgb_histograms histograms;
  for (int c = 0; c < 3; c++) {
    qz_lx_compute_histogram(rgb[c], histograms[c]);
    qz_lx_hist256_cdf_lut_bits(histograms[c], 28);
  }
  return histograms;
}

TEST(deghost_histograms, are_those_of_the_whole_picture_in_any_layout) {
  dice roll;
  for (const auto [width, height] : {ruk_size{2, 2}, {37, 21}, {500, 270}}) {
    // The rows are longer than the picture in both layouts, so counting the padding would show in
    // the sums.
    const test_frame nv12(roll, width, height, width + 3);
    const test_frame planar(roll, width, height, (width + 7) & ~3, qz_frame_format_yuv420);
    const yuv_planes<uint8_t> planes = planes_of(planar);
    // The noise of the planar frame replaces that of the other, so that both layouts hold one
    // picture and share the expected numbers.
    copy_plane(planes.y, luma_of(nv12));
    merge_chroma(planes.u, planes.v, chroma_pairs_of(nv12));
    const numbers expected = words_of(plain_histograms(planes));

    rgb_histograms counted;
    is_the_same_for_any_workers([&] {
      for (const qz_frame& frame : {qz_frame(planar), qz_frame(nv12)}) {
        EXPECT_EQ(qz_lx_calc_deghost_rgb_cdf_qz(frame, counted), rukStsNoErr);
        EXPECT_EQ(words_of(counted), expected);
      }
      return words_of(counted);
    });
    // It is rare that two workers add at one moment.
    for (int call = 0; call < 100; call++) {
      EXPECT_EQ(qz_lx_calc_deghost_rgb_cdf_qz(nv12, counted), rukStsNoErr);
      ASSERT_EQ(words_of(counted), expected);
    }
    const qz_lx_planar_image view = *qz_lx_planar_image_from_frame(nv12);
    for (const qz_lx_planar_type type : {qz_lx_planar_nv12, qz_lx_planar_yuv420}) {
      // An odd width is reported as a failure here, yet the histograms are filled in all the same,
      // as the next check shows.
      EXPECT_EQ(qz_lx_calc_deghost_rgb_cdf(*qz_lx_planar_image_clone(view, type), counted),
                width % 2 ? QZ_LX_ALGO_FAILED : QZ_LX_ALGO_OK);
      EXPECT_EQ(words_of(counted), expected);
    }

    // Dividing by 4 and then doubling keeps the corner even, as halved chroma requires: 37 x 21
    // starts at 18, 10 and leaves a part of 19 x 11.
    const ruk_point corner = {width / 4 * 2, height / 4 * 2};
    const ruk_rect part = {corner.x, corner.y, width - corner.x, height - corner.y};
    for (const qz_frame& frame : {qz_frame(planar), qz_frame(nv12)}) {
      EXPECT_EQ(qz_lx_calc_deghost_rgb_cdf_qz(frame, part, counted), rukStsNoErr);
      EXPECT_EQ(words_of(counted), words_of(plain_histograms(planes.region(part))));
    }
  }
}

TEST(deghost_histograms, need_4_2_0_and_memory) {
  test_log log;
  dice roll;
  const test_frame nv12(roll, 8, 8, 8), gray(roll, 8, 8, 8, qz_frame_format_raw);
  rgb_histograms out;
  // Memory runs out from here to the end of the test, so the frames have to be drawn before.
  const without_memory none;
  // The wrong format is found before any memory is asked for, and without a line in the log, which
  // holds just the two memory errors.
  EXPECT_EQ(qz_lx_calc_deghost_rgb_cdf_qz(gray, out), rukStsBadArgErr);
  EXPECT_EQ(qz_lx_calc_deghost_rgb_cdf_qz(nv12, out), rukStsNoMemErr);
  EXPECT_EQ(qz_lx_calc_deghost_rgb_cdf(*qz_lx_planar_image_from_frame(gray), out), 3);
  EXPECT_EQ(qz_lx_calc_deghost_rgb_cdf(*qz_lx_planar_image_from_frame(nv12), out), 2);
  EXPECT_EQ(log.take(),
            (lines{"[QZ_LX_DEGHOST:qz_lx_calc_deghost_rgb_cdf_qz:] Out of memory!",
                   "[QZ_LX_DEGHOST:qz_lx_calc_deghost_rgb_cdf:] Memory allocation error"}));
}

// A scene with every level once, in an exposure that shows level v of channel c as seen(v, c).
template <class Seen>
rgb_histograms exposure(Seen seen) {
  rgb_histograms histograms = {};
  for (int c = 0; c < 3; c++) {
    // Levels beyond the range pile up at its ends: with v * 2, the levels from 128 on all land in
    // bin 255.
    for (int v = 0; v < 256; v++) histograms[c].bins[std::clamp(seen(v, c), 0, 255)]++;
    // The table counts the levels up to and including each one, so it ends at 256 for every
    // exposure.
    std::partial_sum(histograms[c].bins, histograms[c].bins + 256, histograms[c].lut);
  }
  return histograms;
}

// Each level is seen as itself, so entry v of the table is v + 1.
const rgb_histograms reference = exposure([](int v, int) { return v; });

numbers bounds_of(const qz_lx_deghost_params& p) {
  return {p.ref_bounds[1].low, p.ref_bounds[1].high, p.other_bounds[1].low, p.other_bounds[1].high};
}

// By candlelight there is a tenth as much blue as red. The second exposure is half as bright.
TEST(deghost_params, match_the_levels_of_a_warm_scene) {
  dice roll;
  rgb_histograms seen[2];
  for (const int exposure : {0, 1}) {
    const test_frame frame(roll, 512, 2, 512, qz_frame_format_yuv420);
    const auto [y, u, v] = planes_of(frame);
    for (int x = 0; x < 512; x++) {
      // The reddest pixel has a red of about 255 in the first exposure, and its blue is 0.604 -
      // 1.772 * 0.284 = 0.1 of that, about 26.
      const double red = 0.5 * x / (1 + exposure);
      y[0][x] = y[1][x] = std::lrint(0.604 * red);
      u[0][x / 2] = std::lrint(128 - 0.284 * red);
      v[0][x / 2] = std::lrint(128 + 0.282 * red);
    }
    ASSERT_EQ(qz_lx_calc_deghost_rgb_cdf_qz(frame, seen[exposure]), rukStsNoErr);
  }
  const auto params = qz_lx_init_deghost_params(qz_lx_deghost_default_config(2), seen[0], seen[1]);
  // Blue ends near 26 in one exposure and near 13 in the other, so 24 should lead to about 12. The
  // tolerance is for levels rounded to whole numbers.
  EXPECT_NEAR(params.luts[2][24], 12, 1);
}

TEST(deghost_params, match_levels_and_bound_what_both_frames_show) {
  qz_lx_deghost_config config = qz_lx_deghost_default_config(2);
  config.channel_margins[1] = 4;
  const auto against = [&](auto seen) {
    return qz_lx_init_deghost_params(config, reference, exposure(seen));
  };
  const auto darker = against([](int v, int) { return v / 2; });
  const auto brighter = against([](int v, int) { return v * 2; });
  for (int v = 1; v < 127; v++) {
    // Levels match where the running counts agree. Up to level 11 the reference counts 12, and the
    // darker exposure, which shows 10 and 11 both as 5, also counts 12 up to 5.
    EXPECT_EQ(darker.luts[0][2 * v + 1], v);
    // Here the reference counts 6 up to level 5, and so does the brighter exposure up to 10.
    EXPECT_EQ(brighter.luts[2][v], 2 * v);
  }
  EXPECT_EQ(bounds_of(darker), (numbers{3, 122, 3, 118}));
  EXPECT_EQ(bounds_of(brighter), (numbers{6, 241, 6, 245}));
  // The search for the low bound leaves nothing for that of the high one.
  EXPECT_EQ(bounds_of(against([](int, int) { return 255; }))[3], 245);
}

TEST(deghost_params, a_table_that_ends_a_little_lower_keeps_its_top_level) {
  rgb_histograms darker = exposure([](int v, int) { return v / 2; });
  // The running count now ends at 255, so the 256 of the reference is never reached; the search
  // must still stop at 127, the brightest level in use.
  for (int v = 127; v < 256; v++) darker[0].lut[v]--;
  const auto params = qz_lx_init_deghost_params(qz_lx_deghost_default_config(2), reference, darker);
  EXPECT_EQ(params.luts[0][255], 127);
}

TEST(deghost_params, lead_the_highlights_to_one_level) {
  const rgb_histograms tinted = exposure([](int v, int c) { return v - numbers{10, 0, 5}[c]; });
  qz_lx_deghost_config config = qz_lx_deghost_default_config(-2);
  // The configuration is captured by reference, so the change of the ramp below takes effect in
  // the second call.
  const auto top_of_red = [&] {
    const auto params = qz_lx_init_deghost_params(config, reference, tinted);
    return numbers(params.luts[0] + 250, params.luts[0] + 256);
  };
  // The tint alone would turn 250 to 255 into 240 to 245. With the default ramp the steps double
  // and end at 250; with a ramp of 2 the plain levels remain.
  EXPECT_EQ(top_of_red(), (numbers{240, 242, 244, 246, 248, 250}));
  config.highlight_ramp = 2;
  EXPECT_EQ(top_of_red(), (numbers{240, 241, 242, 243, 244, 245}));
}

TEST(deghost_params, ramps_rise_to_255) {
  qz_lx_deghost_config config = qz_lx_deghost_default_config(2);
  for (const auto& [high, gain] :
       {std::pair{12, 4662}, {17, 2720}, {10, 6528}, {6, 8191}, {5, 0}}) {
    config.luma_high = high;
    EXPECT_EQ(qz_lx_init_deghost_params(config, reference, reference).luma_ramp.gain, gain);
  }
}

}  // namespace

// The spatial noise reduction of luma, against its arithmetic pixel by pixel, and its engine.
#include <numeric>

#include "plain_floats.h"
#include "ull/float_plane.h"
#include "ull/float_resample.h"
#include "ull/noise.h"
#include "ull/sfnr_luma_engine.h"

namespace {

using settings = qz_lx_sfnr_luma_settings;
using samples = std::vector<float>;

// The tuning adjusts settings that already hold their defaults, so the order of the two calls
// matters.
settings tuned(uint8_t strength) {
  settings s;
  const qz_lx_sfnr_luma_tuning tuning = {strength, 0};
  qz_lx_init_sfnr_luma_settings(s);
  qz_lx_tune_sfnr_luma(&tuning, s);
  return s;
}

float mean_of(const samples& set) {
  return std::accumulate(set.begin(), set.end(), 0.0f) / float(set.size());
}

// For norm 1 this is the mean absolute distance from m; otherwise it is the mean square less m *
// m. The latter is a variance if m is the mean of the set. With the centre pixel as m it can be
// negative.
float deviation_of(samples set, float m, int lnorm) {
  for (float& sample : set) sample = lnorm == 1 ? std::abs(sample - m) : sample * sample;
  return lnorm == 1 ? mean_of(set) : mean_of(set) - m * m;
}

// Straight lines between the listed points, and 1 beyond the last. At g = 0.02, a third of the way
// from 0.01 to 0.04, it gives 1024 - 882 / 3 = 730.
float slope_at(float g) {
  const float x[] = {0, 0.01f, 0.04f, 0.08f, 0.4f, 1}, y[] = {1024, 1024, 142, 27, 4, 1};
  for (int i = 0; i < 5; i++) {
    if (g <= x[i + 1]) return y[i] + (g - x[i]) / (x[i + 1] - x[i]) * (y[i + 1] - y[i]);
  }
  return 1;
}

// at(dx, dy) is a sample near the pixel, and n the noise there.
template <class At>
float plain_pixel(const settings& s, At at, float n) {
  // Compares the whole window with the flattest line through the pixel, then mixes the pixel with
  // the means of both. Near edges the line wins, so smoothing runs along them and not across.
  samples box;
  std::vector<samples> lines(s.use_aux_dirs ? 8 : 4);
  for (int k = -s.radius; k <= s.radius; k++) {
    for (int dx = -s.radius; dx <= s.radius; dx++) box.push_back(at(dx, k));
    const float on[] = {at(k, 0),     at(0, k),      at(k, k),     at(-k, k),
                        at(k / 2, k), at(k / 2, -k), at(k, k / 2), at(k, -k / 2)};
    // The four lines at half slope take every second step. For a radius of 2 these are -2, 0 and
    // 2, whose halves are whole; for odd radii the halves are cut towards 0.
    const size_t count = (k + s.radius) % 2 == 0 ? lines.size() : 4;
    for (size_t i = 0; i < count; i++) lines[i].push_back(on[i]);
  }
  const auto spread = [&](const samples& set) { return deviation_of(set, mean_of(set), s.lnorm); };
  // Of equally flat lines the first one is taken, so the order of the directions is part of the
  // result.
  const samples& flattest = *std::ranges::min_element(lines, {}, spread);

  const float g = n * s.nr_boost;
  // The share of the original pixel to keep, from how far the deviation exceeds the noise. For a
  // deviation of 0.03, g = 0.01 and an offset of 1, f is 0.02 and the share 0.02 / 0.03.
  const auto keep = [&](float deviation, float low, float high) {
    const float f = deviation - s.var_coeff_offset * g;
    const float weight = s.lnorm == 1 ? f * slope_at(g) : f / (g + f);
    // Without noise and deviation the quotient is 0 / 0. std::clamp would pass the NaN on, so it
    // is caught first.
    return std::isnan(weight) ? low : std::clamp(weight, low, high);
  };
  // The spread around the window's mean and the one around the pixel itself. Their distance,
  // scaled to 0 to 1, decides which of the two counts as the activity.
  const float tb = spread(box), tc = deviation_of(box, at(0, 0), s.lnorm);
  const double detail = (double(std::abs(tb - tc)) + s.detail_level_offset) / s.detail_thr;
  const float q = float(std::clamp(detail, 0.0, 1.0));
  // The weight of the direction: 0 where the activity does not exceed the noise, so flat areas use
  // the whole window, and soon 1 above it because gain_dir is large.
  const float e = std::clamp((tb * (1 - q) + tc * q - g) * s.gain_dir, 0.0f, 1.0f);
  const float wd = keep(spread(flattest), s.var_thr_min_dir, s.var_thr_max_dir) * e;
  const float wa = keep(tb, s.var_thr_min_avg, s.var_thr_max_avg) * (1 - e);
  return (wd + wa) * at(0, 0) + (1 - wd - wa) * (e * mean_of(flattest) + (1 - e) * mean_of(box));
}

// By how much a pixel is raised before it is rounded: the orders of a Bayer matrix of 8 x 8.
float dither(int x, int y) {
  int order = 0;
  for (int bit = 0; bit < 3; bit++) {
    // The lowest bit of the coordinates gets the highest place, so neighbours differ most: (0, 0)
    // has order 0 and (1, 0) has order 32. The offsets stay within 31.5 / 64, less than half a
    // level, so an exact level is not moved.
    order = 4 * order + 2 * ((x ^ y) >> bit & 1) + (y >> bit & 1);
  }
  return (float(order) - 31.5f) / 64;
}

std::vector<uint8_t> plain_filter(const settings& s, plane<uint8_t> src, plane<float> noise_map) {
  const owned_plane<float> map(noise_map.size()), noise(src.size());
  // Norm 1 works with deviations in the unit of the samples, so it needs the root of the variance.
  s.lnorm == 1 ? qz_lx_float_sqrt(noise_map, map) : qz_lx_float_plane_copy(noise_map, map);
  qz_lx_float_resample(map, noise, {s.noise_map_ratio, true});
  std::vector<uint8_t> result;
  for (int y = 0; y < src.height; y++) {
    for (int x = 0; x < src.width; x++) {
      const auto at = [&](int dx, int dy) {
        return src[std::clamp(y + dy, 0, src.height - 1)][std::clamp(x + dx, 0, src.width - 1)] /
               256.0f;
      };
      const float pixel = plain_pixel(s, at, noise[y][x]) + dither(x, y) / 256;
      result.push_back(uint8_t(qz_lx_float_quantize(8, 8, pixel) * 256));
    }
  }
  return result;
}

// Rings of two levels, whose edges run in all directions, under noise that is none at the top.
void draw_rings(dice& roll, plane<uint8_t> luma) {
  for (int y = 0; y < luma.height; y++) {
    for (int x = 0; x < luma.width; x++) {
      // The first ten rows have no noise; below them it grows by one level a row.
      const int noise = std::max(y - 9, 0);
      const int level = int(std::hypot(x - 20, y - 25)) / 13 % 2 ? 247 : 60;
      luma[y][x] = uint8_t(std::clamp(level + roll.between(-noise, noise), 0, 255));
    }
  }
}

// Variances of every magnitude, and none in the top left corner.
qz_lx_matrix random_noise_map(dice& roll, int cols, int rows) {
  qz_lx_matrix map = *qz_lx_matrix_alloc(cols, rows);
  for (int y = 0; y < rows; y++) {
    for (int x = 0; x < cols; x++) {
      // Powers of two from 2 to the -18 up to 2, in half steps. The zeros meet the noiseless rows
      // of the rings and so exercise the 0 / 0 case of plain_pixel.
      variances_of(map)[y][x] = x < 2 && y < 2 ? 0 : std::exp2(roll.between(-36, 2) / 2.0f);
    }
  }
  return map;
}

TEST(sfnr_luma, is_its_arithmetic) {
  const struct {
    ruk_size size;
    uint8_t strength;
    // Defaults to a change that does nothing, so that a case may list just its size and strength.
    void (*change)(settings&) = [](settings&) {};
  } cases[] = {
      {{67, 53}, 128},
      {{40, 33}, 255},
      {{1, 1}, 128},
      {{3, 35}, 0},
      {{41, 37}, 128, [](settings& s) { s.use_aux_dirs = 0, s.noise_map_ratio = 3; }},
      {{41, 37}, 128, [](settings& s) { s.radius = 3, s.detail_level_offset = 0.01f; }},
      {{41, 37}, 90, [](settings& s) { s.var_coeff_offset = 0.5f, s.var_thr_min_dir = 0.1f; }},
      {{25, 20}, 128, [](settings& s) { s.radius = 7, s.var_thr_min_avg = 0.2f; }},
      {{9, 17}, 128, [](settings& s) { s.radius = 0; }},
      {{41, 37}, 160, [](settings& s) { s.lnorm = 1; }},
      {{19, 17}, 128, [](settings& s) { s.lnorm = 1, s.radius = 9; }}};
  dice roll;
  for (int number = 0; const auto& [size, strength, change] : cases) {
    SCOPED_TRACE(testing::Message() << "case " << number++);
    settings s = tuned(strength);
    change(s);
    const test_plane src(roll, size.width, size.height);
    draw_rings(roll, src);
    const qz_lx_matrix map = random_noise_map(roll, (size.width + 7) / 8, (size.height + 7) / 8);
    const auto filtered = [&] {
      // Filled with new random samples on each call, so a pixel left unwritten differs from the
      // expected one.
      const test_plane dst(roll, size.width, size.height);
      EXPECT_EQ(qz_lx_sfnr_luma_run(s, src, variances_of(map), dst), QZ_LX_ALGO_OK);
      return samples_of(dst);
    };
    const std::vector<uint8_t> expected = plain_filter(s, src, variances_of(map));
    with_both_builds([&] { EXPECT_EQ(filtered(), expected); });
    is_the_same_for_any_workers(filtered);
    // Comes last because it overwrites the source that the runs before it read.
    qz_lx_sfnr_luma_run(s, src, variances_of(map), src);
    EXPECT_EQ(samples_of(src), expected) << "in place";
  }
}

// All means equal the level here, so nothing but the dither could change a pixel, and it must
// round away at each of the 256 levels.
TEST(sfnr_luma, leaves_a_flat_picture_alone_with_and_without_noise) {
  dice roll;
  const test_plane src(roll, 9, 3), dst(roll, 9, 3);
  for (float variance : {0.0f, 1e-4f}) {
    for (int level = 0; level < 256; level++) {
      fill_plane(src, uint8_t(level));
      qz_lx_sfnr_luma_run(tuned(128), src, qz_lx_float_plane_alloc({2, 1}, variance), dst);
      ASSERT_EQ(samples_of(dst), samples_of(src)) << variance;
    }
  }
}

TEST(sfnr_luma, settings_follow_the_strength) {
  test_log log;
  const settings weakest = tuned(0);
  const lines logged = log.take();
  ASSERT_EQ(logged.size(), 13u);
  EXPECT_EQ(logged[9], "[QZ_LX_SFNR_LUMA:log_sfnr_luma_settings:]   .gain_dir = 64");
  EXPECT_FLOAT_EQ(weakest.nr_boost, 0.0625f);
  EXPECT_NEAR(weakest.detail_thr, 0.354, 0.0005);

  // Over the range of strengths the boost grows 64 times, from 1/16 to 4, and so does gain_dir,
  // while the detail threshold falls to an eighth.
  const settings strongest = tuned(255);
  EXPECT_EQ(strongest.gain_dir, 4096);
  EXPECT_FLOAT_EQ(strongest.nr_boost, 4);
  EXPECT_NEAR(strongest.detail_thr, 0.0442, 0.00005);
}

constexpr int nv12 = qz_frame_format_nv12, raw = qz_frame_format_raw;
constexpr qz_lx_sfnr_luma_tuning tuning = {200, 0};

TEST(sfnr_luma_engine, filters_the_luma_and_passes_the_chroma_on) {
  dice roll;
  const qz_lx_matrix map = random_noise_map(roll, 3, 3);
  for (const auto& [from, to] : {std::pair{nv12, nv12}, {nv12, raw}, {raw, nv12}, {raw, raw}}) {
    // Both strides exceed the width of 21 and differ from each other. The expected frame starts as
    // a copy of the output, so the comparison also covers the bytes between rows.
    const test_frame input(roll, 21, 19, 23, from), output(roll, 21, 19, 40, to);
    const test_frame expected = output;
    qz_lx_sfnr_luma_run(tuned(200), luma_of(input), variances_of(map), luma_of(expected));
    // An nv12 output gets zeros when the input is raw and has no chroma to pass on; the next line
    // replaces them where it has.
    if (to == nv12) fill_plane(chroma_pairs_of(expected), 0);
    if (to == nv12 && from == nv12) copy_plane(chroma_pairs_of(input), chroma_pairs_of(expected));

    const owned_engine engine = qz_lx_sfnr_luma_create_cpu(&input, &map, &output, &tuning);
    // The second round repeats init and process on the same engine, which must give the same bytes
    // again.
    for (int run = 0; run < 2; run++) {
      ASSERT_EQ(engine.init(), QZ_LX_ERR_NONE);
      EXPECT_EQ(engine.process(), QZ_LX_ERR_NONE);
      EXPECT_EQ(output.bytes, expected.bytes);
    }
  }
}

TEST(sfnr_luma_engine, says_what_it_refuses) {
  dice roll;
  const qz_lx_matrix map = random_noise_map(roll, 1, 1);
  const test_frame good(roll, 8, 8, 8), low(roll, 8, 1, 8);
  const test_frame planar(roll, 8, 8, 8, qz_frame_format_yuv420);
  const struct {
    const qz_frame *input, *output;
    std::string text;
  } cases[] = {{&planar, &good, "LUMA SFNR requires input frame in raw or nv12 format."},
               {&good, &planar, "LUMA SFNR requires output frame in raw or nv12 format."},
               {&good, &low, "Output and input frames should be of the same dimensions."},
               {&low, &low, "Failed to convert qz_frame to ovz_yuv_image."},
               {&good, &good, "Failed to run SFNR-Y algorihm."}};  // for want of an init
  test_log log;
  const std::string module = "[QZ_LX_SFNR_LUMA_ENGINE_REF:";
  // The engines are processed without init, so a frame fault has to be found before the missing
  // settings are. The last case has sound frames and gets as far as the filter.
  for (const auto& [input, output, text] : cases) {
    EXPECT_EQ(qz_lx_sfnr_luma_create_cpu(input, &map, output, &tuning).process(),
              QZ_LX_ERR_BAD_ARGUMENT);
    EXPECT_EQ(log.take(), (lines{module + "process_start:] " + text,
                                 module + "process:] Failed to start SFNR-Y processing"}));
  }
  EXPECT_EQ(qz_lx_sfnr_luma_create_cpu(&good, &map, &good, nullptr).init(), QZ_LX_ERR_BAD_ARGUMENT);
  EXPECT_EQ(log.take().back(), module + "init:] Error in SFNR-Y tuning.");

  // Checked on the filter itself, since the tuning offers no way to set the norm.
  settings unknown_norm = tuned(128);
  unknown_norm.lnorm = 3;
  EXPECT_EQ(qz_lx_sfnr_luma_run(unknown_norm, luma_of(good), variances_of(map), luma_of(good)),
            QZ_LX_ALGO_BAD_ARGUMENT);
}

TEST(sfnr_luma_engine, writes_nothing_without_memory) {
  dice roll;
  const qz_lx_matrix map = random_noise_map(roll, 2, 5);
  const test_frame input(roll, 16, 40, 16), output(roll, 16, 40, 16);
  const owned_engine engine = qz_lx_sfnr_luma_create_cpu(&input, &map, &output, &tuning);
  // Done before the allocations are made to fail, so that the failures fall into process.
  engine.init();
  fails_cleanly_without_memory(output, [&] { return engine.process(); });
}

}  // namespace

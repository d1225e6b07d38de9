// SCE against its formula in real numbers, its dumps and its failures.
#include "ull/sce.h"

#include <cmath>
#include <map>

#include "plain_guided_filter.h"
#include "ull/guided_filter.h"
#include "ull/sce_steps.h"

namespace {

using settings = qz_lx_sce_settings;

struct picture {
  picture(dice& roll, int width, int height)
      : y(varied_plane(roll, width, height)),
        u(varied_plane(roll, width / 2, height / 2)),
        v(roll, width / 2, height / 2) {}

  // Gives views, not copies: enhanced has its result written into dst through them, so the picture
  // must outlive them.
  yuv_planes<uint8_t> planes() const { return {y, u, v}; }
  auto samples() const { return std::array{samples_of(y), samples_of(u), samples_of(v)}; }

  test_plane<> y, u, v;
};

picture enhanced(const settings& given, const picture& src) {
  dice roll;
  picture dst(roll, src.y.width, src.y.height);
  // A luma sample left unwritten would show up as 77.
  fill_plane(dst.y, 77);
  EXPECT_EQ(qz_lx_sce(given, src.planes(), dst.planes()), rukStsNoErr);
  return dst;
}

// What becomes of a level of the global background.
float plainly_lifted(const settings& s, float level) {
  // The curve meets the unchanged levels where it ends: for a high of 0.6 both 255 * 0.6 and
  // int(256 * 0.6) are 153. A smaller p lifts the shadows more.
  const float high = s.gce_y_high, p = s.gce_p;
  if (level >= int(256 * high)) return level;
  return 255 * high * std::log1p(level / (255 * p)) / std::log1p(high / p);
}

// A sample for each cell, `margin` cells around the plane included.
reals decimated(reals a, int side, int margin) {
  // A negative shrink widens the view into samples that must already lie around the plane.
  const reals around = a.shrunk(-side * margin);
  return drawn({around.width / side, around.height / side},
               [=](int x, int y) { return around[y * side + side / 2][x * side + side / 2]; });
}

// Each stage uses up part of the margin of mde_box_radius + erosion + 1 cells: the search for
// highlights takes erosion cells, the box means take the radius, and shrunk(1) takes off the last
// one.
reals plain_middle_gain(const settings& s, reals lifted) {
  const int erosion = s.mde_erosion, side = 2 * erosion + 1;
  const reals levels = decimated(lifted, s.mde_downscale, s.mde_box_radius + erosion + 1);
  const auto gain = [&](int x, int y) {
    const plane<float> around = levels.region(x, y, side, side);
    const float level = around[erosion][erosion];
    // One level above highlights_thr in the window turns the gain off. Elsewhere it is 1 at levels
    // 0 and 255 and almost 2 halfway: 1 + 128 * 127 / 16384 = 1.992.
    const bool is_near_highlight = std::ranges::max(samples_of(around)) > s.highlights_thr;
    return is_near_highlight ? 1 : 1 + level * (255 - level) / 16384;
  };
  const reals gains = drawn({levels.width - 2 * erosion, levels.height - 2 * erosion}, gain);
  return enlarged(box_means(gains, s.mde_box_radius).shrunk(1), s.mde_downscale);
}

reals plain_detail_gain(const settings& s, reals details, reals lift) {
  const int side = s.de_downscale, radius = s.de_radius;
  const reals around = details.shrunk(-side * (radius + 1));
  const reals lifts = decimated(lift, side, radius + 1);
  // The lift is taken as constant within a cell, so it scales the mean, and its square scales the
  // mean square. This gives the spread of the lifted details without lifting each sample.
  const reals mean = combined(std::multiplies(), cell_means(around, side), lifts);
  const reals mean_square =
      combined(std::multiplies(), cell_means(squares_of(around), side), squares_of(lifts));
  const auto gain = [&](float mean, float mean_square) {
    // Rounding can put the difference just below 0, and its root would be NaN.
    const float deviation = std::sqrt(std::max(mean_square - mean * mean, 0.0f));
    return std::min(deviation / s.de_thr_high, 1.0f) * s.de_max_gain;
  };
  const reals gains = combined(gain, box_means(mean, radius), box_means(mean_square, radius));
  return enlarged(gains.shrunk(1), side);
}

reals plus_details(reals base, reals details, reals gain) {
  const auto sum = [](float base, float details, float gain) {
    // The clamp acts at both uses, so the first level is already within 0 to 255 before the local
    // details are added.
    return std::clamp(base + details * gain, 0.0f, 255.0f);
  };
  return combined(sum, base, details, gain);
}

// The plane that each step makes, by the name of its dump.
std::map<std::string, reals> plain_tile(const settings& s, plane<const uint8_t> luma,
                                        ruk_rect tile) {
  const qz_lx_guided_filter_params fine = {s.local_scale, s.local_radius, s.local_epsilon};
  const qz_lx_guided_filter_params coarse = {s.global_scale, s.global_radius, s.global_epsilon};
  // The margin, in luma samples, that the gains read around the tile. For the settings in other it
  // is max(4 * (2 + 0 + 1), 8 * (3 + 1)) = 32.
  const int m = std::max(s.mde_downscale * (s.mde_box_radius + s.mde_erosion + 1),
                         s.de_downscale * (s.de_radius + 1));
  const reals source = bordered(luma, tile, fine.margin() + coarse.margin() + m).shrunk(-m);
  // The coarse filter reads coarse.margin() samples around its input, so the local background is
  // made that much wider; shrunk then hides those samples but keeps them in memory.
  const reals local =
      plain_guided_filter(fine, source.shrunk(-coarse.margin())).shrunk(coarse.margin());
  const reals global = plain_guided_filter(coarse, local);
  const reals global_details = combined(std::minus(), local, global).shrunk(m);
  const reals local_details = combined(std::minus(), source, local).shrunk(m);
  const reals lifted = combined([&](float level) { return plainly_lifted(s, level); }, global);
  const auto lift_of = [&](float level) {
    // Keeps the division below from being 0 / 0 at black.
    const float least = std::max(level, 0.125f);
    return plainly_lifted(s, least) / least;
  };
  const reals lift = combined(lift_of, global).shrunk(m);
  const reals middle_gain = plain_middle_gain(s, lifted.shrunk(m));
  const reals first_level = plus_details(
      lifted.shrunk(m), combined(std::multiplies(), global_details, lift), middle_gain);
  const reals details = combined(std::multiplies(), local_details, lift);
  // Takes the details before their lift, as plain_detail_gain applies the lift itself.
  const reals detail_gain = plain_detail_gain(s, local_details, lift);
  return {{"local-background", local.shrunk(m)},
          {"local-details", local_details},
          {"global-details", global_details},
          {"global-background", global.shrunk(m)},
          {"global-background-gce", lifted.shrunk(m)},
          {"gce-gain", lift},
          {"middle-details-gain", middle_gain},
          {"first-level-recon", first_level},
          {"local-details-gce", details},
          {"detail-gain", detail_gain},
          {"output", plus_details(first_level, details, detail_gain)}};
}

reals plain_luma(const settings& s, plane<const uint8_t> src, ruk_size tile) {
  const reals dst(src.size());
  const tile_grid grid = {src.size(), tile};
  for (int i = 0; i < grid.count(); i++) {
    // The steps need whole cells, so a tile is widened first, 43 x 33 to 48 x 48 in multiples of
    // 16, and only its own part is copied back.
    const ruk_rect enough = in_multiples(grid[i], 2 * std::max(s.mde_downscale, s.de_downscale));
    copy_top_left(plain_tile(s, src, enough).at("output"), dst.region(grid[i]));
  }
  return dst;
}

std::vector<uint8_t> plain_chroma(const settings& s, plane<const uint8_t> src,
                                  const picture& before, const picture& after) {
  const owned_plane<uint8_t> dst(src.size());
  copy_plane(src, dst);
  if (s.chroma_denoise) qz_lx_guided_filter({0, s.chroma_radius, s.chroma_epsilon}, src, dst);
  // In units of 1/4096, a * (ratio + b) is sat * ratio + 1 - sat, so an unchanged luma leaves the
  // chroma nearly as it is: a chroma_sat of 1.2 gives a = 4915, b = -682 and a gain of 4097.
  const int a = int(4096 * s.chroma_sat), b = int(4096 * ((1 - s.chroma_sat) / s.chroma_sat));
  for (int y = 0; y < dst.height; y++) {
    for (int x = 0; x < dst.width; x++) {
      // The top left luma sample of each 2 x 2 block stands for it; black counts as 1 to keep the
      // division defined.
      const float ratio = float(after.y[2 * y][2 * x]) / std::max<int>(before.y[2 * y][2 * x], 1);
      const uint16_t w = int(std::min(std::rint(4096 * ratio), 65535.0f)) + b;
      const double gain = std::min(std::rint(w * a / 4096.0), 65535.0);
      dst[y][x] = std::clamp(std::rint((dst[y][x] - 128) * gain / 4096), -128.0, 127.0) + 128;
    }
  }
  return samples_of(dst);
}

// With small margins, of which that of the local details is the wider.
constexpr settings other = {.local_scale = 0,
                            .local_radius = 1,
                            .global_scale = 2,
                            .global_radius = 2,
                            .global_epsilon = 900,
                            .gce_y_high = 0.6f,
                            .highlights_thr = 150,
                            .mde_downscale = 4,
                            .mde_box_radius = 2,
                            .mde_erosion = 0,
                            .de_downscale = 8,
                            .de_radius = 3,
                            .de_thr_high = 15.9f,
                            .de_max_gain = 1.7f,
                            .chroma_denoise = 0,
                            .chroma_sat = 1.2f,
                            .roi_ratio = 3};

TEST(sce, equals_its_formula) {
  // The tile must be what roi_ratio makes of the size: 131 x 101 by 3 is 43 x 33, a ratio of 0
  // leaves the picture whole, and one of 1000 still gives tiles of 1 x 1.
  const struct {
    ruk_size size, tile;
    settings given;
  } cases[] = {
      {{540, 90}, {270, 45}, {.roi_ratio = 2}},
      {{64, 48}, {64, 48}, {.mde_erosion = 2, .de_thr_high = 9, .roi_ratio = 0}},
      {{131, 101}, {43, 33}, other},  // leaves tiles of 2 columns and of 2 rows
      {{3, 1}, {1, 1}, {.gce_y_high = gce_y_high_off, .roi_ratio = 1000}},
  };
  dice roll;
  for (const auto& it : cases) {
    const picture src(roll, it.size.width, it.size.height);
    settings used = it.given;
    // qz_lx_sce changes p by itself for a dark scene, so the formula has to follow.
    if (qz_lx_sce_is_scene_dark(src.y)) used.gce_p = 0.1f;
    same_with_both_builds([&] { return enhanced(it.given, src).samples(); });
    const picture result = enhanced(it.given, src);
    // The luma formula does not round, hence a tolerance. The chroma formula repeats the integer
    // steps and starts from the luma really made, so it must match exactly.
    const float off = furthest(samples_of(result.y), plain_luma(used, src.y, it.tile));
    EXPECT_LT(off, 1) << it.size.width;
    EXPECT_EQ(plain_chroma(used, src.u, src, result), samples_of(result.u));
    EXPECT_EQ(plain_chroma(used, src.v, src, result), samples_of(result.v));
  }
  const picture src(roll, 131, 101);
  is_the_same_for_any_workers([&] { return enhanced(other, src).samples(); });
}

TEST(sce, lifts_shadows_and_more_so_in_the_dark) {
  const tone_curve curve = *global_contrast_enhancement({});
  // The curve is indexed and valued in eighths of a level, with gains in 1/4096: 128 * 5209 / 4096
  // = 162.8, shown as 163.
  for (auto [level, lifted] : {std::pair{1, 2}, {10, 20}, {64, 101}, {128, 163}, {229, 229}}) {
    EXPECT_EQ(std::lrint(curve.of[8 * level].lifted / 8.0), lifted);
  }
  EXPECT_EQ(curve.of[8 * 128].gain, 5209);
  EXPECT_EQ(curve.of[8 * 230].gain, 4096);

  // Uniform pictures stay uniform, to the last narrow tile.
  dice roll;
  const picture src(roll, 42, 38);
  // Level 10 gives 33 here, not 20 as above: a picture this dark gets a p of 0.1.
  for (auto [level, lifted] : {std::pair{10, 33}, {64, 101}, {255, 255}}) {
    fill_plane(src.y, level);
    EXPECT_EQ(samples_of(enhanced({.global_radius = 1}, src).y),
              std::vector<uint8_t>(42 * 38, lifted));
  }
}

TEST(sce, shows_thin_lines_alike_wherever_they_stand) {
  dice roll;
  const picture src(roll, 512, 128);
  const auto is_alike = [](int a, int b) { return std::abs(a - b) <= 1; };
  std::vector<uint8_t> first;
  for (int pan = 0; pan < 8; pan++) {
    generate_plane(src.y, [=](int x, int) { return (x + pan) % 50 < 2 ? 56 : 40; });
    // The window moves against the pan, so it holds the same lines each time: column 128 - pan has
    // the pattern of 128 % 50. Only their place within the cells changes.
    const std::vector shown = samples_of(enhanced({}, src).y.region(128 - pan, 32, 256, 64));
    if (pan == 0) first = shown;
    EXPECT_TRUE(std::ranges::equal(shown, first, is_alike)) << pan;
  }
}

TEST(sce, dumps_the_steps_of_a_tile) {
  const test_folder folder;
  const test_log log(dumping_into(folder, 2));
  dice roll;
  const picture src(roll, 70, 40);
  // A ratio of 1 makes one tile of the picture, which a single plain_tile can match.
  enhanced({.roi_ratio = 1}, src);
  for (const auto& [name, step] : plain_tile({}, src.y, in_multiples({0, 0, 70, 40}, 16))) {
    const auto shown = [&, &name = name, &step = step](int x, int y) {
      const float value = step[y][x];
      // Must come before the test for names that end in gain, as this one does too. Its dump has
      // no offset, while the others store 0 as 32768.
      if (name == "gce-gain") return value * 4096 / 65535 * 255;
      if (name.ends_with("gain")) return (value * 8192 + 32768) / 65535 * 255;
      return std::min(std::abs(value), 255.0f);
    };
    const std::string file = content_of(folder.file(dump_prefix() + name + "_70x40_P400.yuv"));
    EXPECT_LT(furthest({file.begin(), file.begin() + 70 * 40}, drawn(src.y.size(), shown)), 1)
        << name;
  }
}

TEST(sce, copies_the_luma_that_it_cannot_enhance) {
  dice roll;
  const picture src(roll, 40, 30), dst(roll, 40, 30);
  const std::string luma_failed = "[QZ_LX_SCE::] SCE failed.";
  test_log log;
  EXPECT_EQ(samples_of(enhanced({.gce_y_high = -1}, src).y), samples_of(src.y));
  EXPECT_EQ(log.take().back(), luma_failed);

  int failed_calls = 0, failed_lumas = 0;
  for (int index = 0;; index++) {
    // Clears the copy left by the round before, which would otherwise pass for a new one.
    fill_plane(dst.y, 0);
    const failing_allocation failure(index);
    const ruk_status status =
        qz_lx_sce({.global_radius = 1, .roi_ratio = 2}, src.planes(), dst.planes());
    // Each round fails a later allocation, until one ends without reaching it. This stands before
    // the log is read, as there may then be no last line.
    if (!failure.happened()) break;
    const std::string last_line = log.take().back();
    if (status != rukStsNoErr) {
      failed_calls++;
      EXPECT_EQ(status, rukStsErr);
      EXPECT_EQ(last_line, "[QZ_LX_SCE:qz_lx_sce:] Chroma denoising failed.");
    } else if (last_line == luma_failed) {
      failed_lumas++;
      EXPECT_EQ(samples_of(dst.y), samples_of(src.y));
    } else {
      // A failed histogram does not stop the call.
      EXPECT_TRUE(last_line.ends_with("Histogram calculation failed.")) << last_line;
    }
  }
  EXPECT_GT(failed_calls, 0);
  EXPECT_GT(failed_lumas, 0);
  EXPECT_EQ(qz_lx_sce({}, {}, {}), rukStsSizeErr);
}

}  // namespace

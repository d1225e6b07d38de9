// SCE against a chain of the kit's functions over whole planes, its dumps and its failures.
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

  yuv_planes<uint8_t> planes() const { return {y, u, v}; }
  auto samples() const { return std::array{samples_of(y), samples_of(u), samples_of(v)}; }

  test_plane<> y, u, v;
};

picture enhanced(const settings& given, const picture& src) {
  dice roll;
  picture dst(roll, src.y.width, src.y.height);
  fill_plane(dst.y, 77);
  EXPECT_EQ(qz_lx_sce(given, src.planes(), dst.planes()), rukStsNoErr);
  return dst;
}

// The lifted background and its gain.
std::pair<words, words> plain_contrast(const settings& s, words background) {
  const int n = int(256 * s.gce_y_high);
  const double p = s.gce_p;
  alignas(64) float x[257], ramp[257];
  int32_t levels[257], values[257];
  ruk_vector_slope_32s(levels, 257, 0, 1);
  ruk_vector_slope_32s(values, 257, 0, 1);
  ruk_vector_slope_32f(x, 257, 0, 1);
  ruk_vector_slope_32f(ramp, 257, 0, 1);
  ruk_mul_c_32f(x, 1.0f / 255, x, n);
  ruk_add_c_32f(x, s.gce_p, x, n);
  ruk_ln_32f(x, x, n);
  ruk_sub_c_32f(x, std::log(p), x, n);
  ruk_div_c_32f(x, std::log(double(s.gce_p + s.gce_y_high)) - std::log(p), x, n);
  ruk_mul_c_32f(x, 255 * s.gce_y_high, x, n);
  ruk_convert_32f32s_sfs(x, values, n, ruk_round_nearest_away, 0);
  const words lifted = kit(ruk_lut_16u_c1, background, values, levels, 257);
  ruk_div_32f(ramp, x, x, 257);
  ruk_convert_32f32s_sfs(x, values, 257, ruk_round_nearest_away, -12);
  values[0] = 32767;
  return {lifted, kit(ruk_lut_16u_c1, background, values, levels, 257)};
}

words decimated(words tile, int factor, int margin) {
  const words around = tile.shrunk(-factor * margin);
  return resized(around, {around.width / factor, around.height / factor}, ruk_interp_nearest);
}

words plain_middle_gain(const settings& s, words lifted) {
  const int b = s.mde_erosion, h = s.highlights_thr;
  const words low = decimated(lifted, s.mde_downscale, s.mde_box_radius + b + 1);
  words mask = kit(ruk_threshold_lt_val_gt_val_16u_c1, low, h, 1, h, 0);
  mask = kit(ruk_threshold_gt_val_16u_c1, mask, h - 1, 1);
  mask =
      kit(ruk_filter_min_16u_c1, mask.shrunk(b), ruk_size{2 * b + 1, 2 * b + 1}, ruk_point{b, b});
  const words level = low.shrunk(b);
  words gain = kit(ruk_mul_16u_c1_sfs, level, kit(ruk_abs_diff_c_16u_c1, level, 255), 1);
  gain = kit_with_constant(ruk_add_c_16u_c1_sfs, kit(ruk_mul_16u_c1_sfs, gain, mask, 0), 8192, 0);
  gain = box(ruk_filter_box_border_16u_c1, gain, s.mde_box_radius);
  return resized(gain.shrunk(1), lifted.size(), ruk_interp_linear);
}

words plain_detail_gain(const settings& s, words details) {
  const int r = s.de_radius;
  const words low = decimated(details, s.de_downscale, r + 1);
  const words k = kit(ruk_sqr_16s_c1_sfs, box(ruk_filter_box_border_16s_c1, low, r), 0);
  words v = box(ruk_filter_box_border_16u_c1, kit(ruk_sqr_16s_c1_sfs, low, 0), r);
  ruk_abs_diff_16u_c1(v.data, v.step, k.data, k.step, v.data, v.step, v.size());
  v = kit(ruk_threshold_gt_16u_c1, v, std::lround(s.de_thr_high * s.de_thr_high));
  v = kit_with_constant(ruk_mul_c_16u_c1_sfs, kit(ruk_sqrt_16u_c1_sfs, v, -12),
                        int32_t(s.de_max_gain / s.de_thr_high * 16384), 13);
  return resized(v.shrunk(1), details.size(), ruk_interp_linear);
}

words plus_details(words base, words details, words gain) {
  const words sum = kit(ruk_add_16s_c1_sfs, base, kit(ruk_mul_16s_c1_sfs, details, gain, 13), 0);
  return kit(ruk_threshold_lt_val_gt_val_16s_c1, sum, 0, 0, 255, 255);
}

// The plane that each step makes, by the name of its dump.
std::map<std::string, words> plain_tile(const settings& s, plane<const uint8_t> luma,
                                        ruk_rect tile) {
  const qz_lx_guided_filter_params fine = {s.local_scale, s.local_radius, s.local_epsilon};
  const qz_lx_guided_filter_params coarse = {s.global_scale, s.global_radius, s.global_epsilon};
  const int m = std::max(s.mde_downscale * (s.mde_box_radius + s.mde_erosion + 1),
                         s.de_downscale * (s.de_radius + 1));
  const words source = bordered(luma, tile, fine.margin() + coarse.margin() + m).shrunk(-m);
  const words local =
      plain_guided_filter(fine, source.shrunk(-coarse.margin())).shrunk(coarse.margin());
  const words global = plain_guided_filter(coarse, local);
  const words global_details = kit(ruk_sub_16s_c1_sfs, global, local, 0);
  const words local_details = kit(ruk_sub_16s_c1_sfs, local, source, 0);
  const auto [lifted, gain] = plain_contrast(s, global);
  const words middle_gain = plain_middle_gain(s, lifted.shrunk(m));
  const words first_level = plus_details(
      lifted.shrunk(m), kit(ruk_mul_16s_c1_sfs, global_details, gain, 12).shrunk(m), middle_gain);
  const words details = kit(ruk_mul_16s_c1_sfs, local_details, gain, 12).shrunk(m);
  const words detail_gain = plain_detail_gain(s, details);
  return {{"local-background", local.shrunk(m)},
          {"local-details", local_details.shrunk(m)},
          {"global-details", global_details.shrunk(m)},
          {"global-background", global.shrunk(m)},
          {"global-background-gce", lifted.shrunk(m)},
          {"gce-gain", gain.shrunk(m)},
          {"middle-details-gain", middle_gain},
          {"first-level-recon", first_level},
          {"local-details-gce", details},
          {"detail-gain", detail_gain},
          {"output", plus_details(first_level, details, detail_gain)}};
}

void plain_chroma(const settings& s, plane<const uint8_t> src, const picture& before,
                  const picture& after, plane<uint8_t> dst) {
  copy_plane(src, dst);
  if (s.chroma_denoise) qz_lx_guided_filter({0, s.chroma_radius, s.chroma_epsilon}, src, dst);
  const int a = int(4096 * s.chroma_sat), b = int(4096 * ((1 - s.chroma_sat) / s.chroma_sat));
  for (int y = 0; y < dst.height; y++) {
    for (int x = 0; x < dst.width; x++) {
      const float ratio = float(after.y[2 * y][2 * x]) / std::max<int>(before.y[2 * y][2 * x], 1);
      const uint16_t w = int(std::min(std::rint(4096 * ratio), 65535.0f)) + b;
      const double gain = std::min(std::rint(w * a / 4096.0), 65535.0);
      dst[y][x] = std::clamp(std::rint((dst[y][x] - 128) * gain / 4096), -128.0, 127.0) + 128;
    }
  }
}

picture plainly_enhanced(const settings& s, const picture& src, ruk_size tile) {
  dice roll;
  picture dst(roll, src.y.width, src.y.height);
  const tile_grid grid = {src.y.size(), tile};
  for (int i = 0; i < grid.count(); i++) {
    const ruk_rect enough = at_least(grid[i], 2 * std::max(s.mde_downscale, s.de_downscale));
    copy_window(plain_tile(s, src.y, enough).at("output"), {0, 0}, dst.y.region(grid[i]));
  }
  plain_chroma(s, src.u, src, dst, dst.u);
  plain_chroma(s, src.v, src, dst, dst.v);
  return dst;
}

// With small margins, of which that of the local details is the wider.
constexpr settings other = {.local_scale = 0,
                            .local_radius = 1,
                            .global_scale = 2,
                            .global_radius = 2,
                            .global_epsilon = 900,
                            .gce_y_high = 0.6f,
                            .highlights_thr = 150,
                            .mde_downscale = 3,
                            .mde_box_radius = 2,
                            .mde_erosion = 0,
                            .de_downscale = 4,
                            .de_radius = 3,
                            .de_thr_high = 15.9f,
                            .de_max_gain = 1.7f,
                            .chroma_denoise = 0,
                            .chroma_sat = 1.2f,
                            .roi_ratio = 3};

TEST(sce, equals_the_chain_of_kit_calls) {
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
    if (qz_lx_sce_is_scene_dark(src.y)) used.gce_p = 0.1f;
    with_both_builds([&] {
      EXPECT_TRUE(enhanced(it.given, src).samples() ==
                  plainly_enhanced(used, src, it.tile).samples())
          << it.size.width;
    });
  }
  const picture src(roll, 131, 101);
  is_the_same_for_any_workers([&] { return enhanced(other, src).samples(); });
}

TEST(sce, lifts_shadows_and_more_so_in_the_dark) {
  const tone_curve curve = *global_contrast_enhancement({});
  for (auto [level, lifted] : {std::pair{1, 2}, {10, 20}, {64, 101}, {128, 163}, {229, 229}}) {
    EXPECT_EQ(curve.of[level].lifted, lifted);
  }
  EXPECT_EQ(curve.of[128].gain, 5209);
  EXPECT_EQ(curve.of[230].gain, 4096);

  // Uniform pictures stay uniform, to the last narrow tile.
  dice roll;
  const picture src(roll, 42, 38);
  for (auto [level, lifted] : {std::pair{10, 33}, {64, 101}, {255, 255}}) {
    fill_plane(src.y, level);
    EXPECT_EQ(samples_of(enhanced({.global_radius = 1}, src).y),
              std::vector<uint8_t>(42 * 38, lifted));
  }
}

TEST(sce, dumps_the_steps_of_a_tile) {
  const test_folder folder;
  const test_log log(dumping_into(folder, 2));
  dice roll;
  const picture src(roll, 70, 40);
  enhanced({.roi_ratio = 1}, src);
  for (const auto& [name, step] : plain_tile({}, src.y, {0, 0, 70, 40})) {
    const owned_plane<uint8_t> shown(step.size());
    const auto scale = [&, &step = step](const auto& function) {
      function(step.first(), step.step, shown.data, shown.step, shown.size(), ruk_hint_accurate);
    };
    transform_plane(shown, [](int16_t value) { return std::min(std::abs(value), 255); }, step);
    if (name.ends_with("gain")) scale(ruk_scale_16s8u_c1);
    if (name == "gce-gain") scale(ruk_scale_16u8u_c1);
    const std::string file = content_of(folder.file(dump_prefix() + name + "_70x40_P400.yuv"));
    const std::vector<uint8_t> expected = samples_of(shown);
    EXPECT_TRUE(file.starts_with(std::string(expected.begin(), expected.end()))) << name;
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
    fill_plane(dst.y, 0);
    const failing_allocation failure(index);
    const ruk_status status =
        qz_lx_sce({.global_radius = 1, .roi_ratio = 2}, src.planes(), dst.planes());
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
      EXPECT_TRUE(last_line.ends_with("Histogram calculation failed.")) << last_line;
    }
  }
  EXPECT_GT(failed_calls, 0);
  EXPECT_GT(failed_lumas, 0);
  EXPECT_EQ(qz_lx_sce({}, {}, {}), rukStsSizeErr);
}

}  // namespace

// Curves and gains are functions of a few samples, so only the samples that decimation takes are
// ever lifted here.
#include "ull/sce_steps.h"

#include <cmath>
#include <numeric>

#include "base/status.h"
#include "kit/kit.h"
#include "util/tiles.h"

namespace {

ruk_size downscaled(ruk_size size, int factor) {
  return {size.width / factor, size.height / factor};
}

int16_t square(int value) { return int16_t(std::min(value * value, INT16_MAX)); }

}  // namespace

std::optional<tone_curve> global_contrast_enhancement(const qz_lx_sce_settings& settings) {
  const float high = settings.gce_y_high, p = settings.gce_p;
  const int knee = std::min(int(256 * high), 256);
  // The kit's quotients depend on where they lie.
  alignas(64) float levels[257], lifted[257], gains[257];
  std::iota(levels, levels + 257, 0);
  std::iota(lifted, lifted + 257, 0);
  const float origin = float(std::log(double(p)));
  const float range = float(std::log(double(p + high)) - std::log(double(p)));
  for (int i = 0; i < knee; i++) lifted[i] = i * (1.0f / 255) + p;
  // The kit's steps, in turn: their last bits are part of the result.
  for (const ruk_status status :
       {ruk_ln_32f(lifted, lifted, knee), ruk_sub_c_32f(lifted, origin, lifted, knee),
        ruk_div_c_32f(lifted, range, lifted, knee), ruk_mul_c_32f(lifted, 255 * high, lifted, knee),
        ruk_div_32f(levels, lifted, gains, 257)}) {
    if (status >= 0) continue;
    LX_LOG_KIT(status, QZ_LX_SCE);
    return std::nullopt;
  }

  tone_curve curve;
  for (int i = 0; i < 256; i++) {
    const int gain = i == 0 ? INT16_MAX : std::min(round_half_away(4096 * gains[i]), INT16_MAX);
    curve.of[i] = {int16_t(round_half_away(lifted[i])), int16_t(gain)};
  }
  return curve;
}

ruk_status middle_detail_enchancement(const qz_lx_sce_settings& settings, const tone_curve& curve,
                                      plane<const uint8_t> background, gain_map& gains) {
  auto& [planes, enlarged] = gains;
  const int erosion = settings.mde_erosion, radius = settings.mde_box_radius;
  const plane<const uint8_t> around = qz_lx_roi_shrink(background, -middle_detail_margin(settings));
  const ruk_status room =
      planes.reserve(3, downscaled(around.size(), settings.mde_downscale), radius);
  LX_CHECK(room != rukStsMemAllocErr, room, QZ_LX_SCE, "Memory allocation failed in MDE.");
  LX_CHECK_KIT(room, QZ_LX_SCE);
  const plane<uint8_t> levels = planes.at<uint8_t>(0);
  const plane<uint8_t> mask = planes.at<uint8_t>(1);
  const plane<uint16_t> gain = planes.at<uint16_t>(2);
  LX_CHECK(decimate(around, levels) == rukStsNoErr, rukStsErr, QZ_LX_SCE,
           "Decimation failed in middle detail enhancement.");

  const auto is_no_highlight = [&](int i) { return curve.of[i].lifted <= settings.highlights_thr; };
  transform_plane(mask, is_no_highlight, levels);
  const plane<uint8_t> eroded = qz_lx_roi_shrink(mask, erosion);
  LX_CHECK_KIT(ruk_filter_min_8u_c1(eroded.data, eroded.step, eroded.data, eroded.step,
                                    eroded.size(), square_mask(erosion), {erosion, erosion}),
               QZ_LX_SCE);

  const auto parabola = [&](int i, int allowed) {
    const int level = curve.of[i].lifted;
    return unit_detail_gain + allowed * (level * std::abs(255 - level) / 2);
  };
  transform_plane(gain, parabola, levels, mask);
  const plane<uint16_t> smooth = qz_lx_roi_shrink(gain, erosion + radius);
  LX_CHECK_KIT(planes.box_mean(smooth, radius), QZ_LX_SCE);
  LX_CHECK(enlarged.plan(qz_lx_roi_shrink(smooth, 1), background.size()) == rukStsNoErr, rukStsErr,
           QZ_LX_SCE, "Upscale failed in middle detail enhancement.");
  return rukStsNoErr;
}

ruk_status detail_enhancement(const qz_lx_sce_settings& settings, const tone_curve& curve,
                              const sce_layers& layers, gain_map& gains) {
  auto& [planes, enlarged] = gains;
  const int radius = settings.de_radius;
  const auto around = [&](auto layer) { return qz_lx_roi_shrink(layer, -detail_margin(settings)); };
  const ruk_status room =
      planes.reserve(4, downscaled(around(layers.source).size(), settings.de_downscale), radius);
  LX_CHECK(room != rukStsMemAllocErr, room, QZ_LX_SCE, "Memory allocation failed.");
  LX_CHECK_KIT(room, QZ_LX_SCE);
  const plane<uint8_t> source = planes.at<uint8_t>(1);
  const plane<uint8_t> local = planes.at<uint8_t>(2);
  const plane<uint8_t> global = planes.at<uint8_t>(3);
  LX_CHECK(decimate(around(layers.source), source) == rukStsNoErr &&
               decimate(around(layers.local_background), local) == rukStsNoErr &&
               decimate(around(layers.global_background), global) == rukStsNoErr,
           rukStsErr, QZ_LX_SCE, "Decimation failed in detail enhancement.");

  const auto local_details = [&](int source, int local, int global) {
    return lifted_details(source - local, curve.of[global]);
  };
  transform_plane(planes.at<int16_t>(0), local_details, source, local, global);
  transform_plane(planes.at<uint16_t>(1), square, planes.at<int16_t>(0));
  const plane<int16_t> means = qz_lx_roi_shrink(planes.at<int16_t>(0), radius);
  const plane<uint16_t> squares = qz_lx_roi_shrink(planes.at<uint16_t>(1), radius);
  LX_CHECK_KIT(planes.box_mean(means, radius), QZ_LX_SCE);
  LX_CHECK_KIT(planes.box_mean(squares, radius), QZ_LX_SCE);

  const plane<uint16_t> gain = qz_lx_roi_shrink(planes.at<uint16_t>(2), radius);
  const int most_variance = round_half_away(settings.de_thr_high * settings.de_thr_high);
  const uint16_t slope = int32_t(settings.de_max_gain / settings.de_thr_high * 16384);
  const auto variance = [&](int mean, int mean_square) {
    return std::min(std::abs(mean_square - square(mean)), most_variance);
  };
  transform_plane(gain, variance, means, squares);
  // The deviation is of 4096, and so ends at 16.
  LX_CHECK_KIT(ruk_sqrt_16u_c1_sfs(gain.data, gain.step, gain.data, gain.step, gain.size(), -12),
               QZ_LX_SCE);
  LX_CHECK_KIT(
      ruk_mul_c_16u_c1_sfs(gain.data, gain.step, slope, gain.data, gain.step, gain.size(), 13),
      QZ_LX_SCE);
  LX_CHECK(enlarged.plan(qz_lx_roi_shrink(gain, 1), layers.source.size()) == rukStsNoErr, rukStsErr,
           QZ_LX_SCE, "Upscale failed in detail enhancement.");
  return rukStsNoErr;
}

// Gains change slowly over the picture, so they are found for cells of pixels.
#include "ull/sce_steps.h"

#include <cmath>

#include "base/status.h"
#include "kit/kit.h"
#include "util/tiles.h"

namespace {

// Builds the tone curve, then uses it to find a coarse map of gains for each layer of details.
// Both map steps read a margin around their tile, reduce it to cells, average over a box and plan
// the enlargement back to the tile's size. Each averaging uses up a ring of cells, and the margins
// are sized so that one ring is left for the enlargement. The curve must come first, since both
// maps depend on it. The division here drops cells that are not whole.
ruk_size downscaled(ruk_size size, int factor) {
  return {size.width / factor, size.height / factor};
}

}  // namespace

// Entries are an eighth of a level apart. Below the knee, level x becomes 255 * high * ln((x / 255
// + p) / p) / ln((p + high) / p). With p = 0.3 and high = 0.9, level 51 rises to about 84.6. `p`
// must be above 0 for the logarithms.
std::optional<tone_curve> global_contrast_enhancement(const qz_lx_sce_settings& settings) {
  const float high = settings.gce_y_high, p = settings.gce_p;
  // Truncated to a whole level: 0.9 gives 230 levels, or 1840 entries. The logarithm meets the
  // identity at 0.9 * 255 = 229.5, so the two parts join almost without a step.
  const int knee = 8 * std::min(int(256 * high), 256);
  tone_curve curve;
  constexpr int count = std::size(curve.of);
  float lifted[count];
  for (int i = 0; i < count; i++) lifted[i] = i / 8.0f;
  const float origin = float(std::log(double(p)));
  const float range = float(std::log(double(p + high)) - std::log(double(p)));
  for (int i = 0; i < knee; i++) lifted[i] = lifted[i] * (1.0f / 255) + p;
  // The kit's steps, in turn: their last bits are part of the result. Those of logarithms differ
  // between levels, so every processor takes the lowest one's.
  for (const ruk_status status :
       {sse2::ruk_ln_32f(lifted, lifted, knee), ruk_sub_c_32f(lifted, origin, lifted, knee),
        ruk_div_c_32f(lifted, range, lifted, knee),
        ruk_mul_c_32f(lifted, 255 * high, lifted, knee)}) {
    // The list is complete before the loop starts, so all four steps have run by the first check.
    // Only negative statuses count as failures.
    if (status >= 0) continue;
    LX_LOG_KIT(status, QZ_LX_SCE);
    return std::nullopt;
  }

  for (int i = 0; i < count; i++) {
    const int lit = std::max(i, 1);                            // level 0 has the gain of level 1
    const float gain = std::min(8 * lifted[lit] / lit, 4.0f);  // or details overflow
    // Levels are stored in eighths and gains with 12 fraction bits. Level 51 from the example is
    // entry 408: it stores 677, and a gain of about 1.66 as 6792. The cap of 4 becomes 16384,
    // which still fits int16_t.
    curve.of[i] = {int16_t(round_half_away(8 * lifted[i])), int16_t(round_half_away(4096 * gain))};
  }
  return curve;
}

ruk_status middle_detail_enchancement(const qz_lx_sce_settings& settings, const tone_curve& curve,
                                      plane<const uint16_t> background, gain_map& gains) {
  auto& [planes, enlarged] = gains;
  const int side = settings.mde_downscale;
  const int erosion = settings.mde_erosion, radius = settings.mde_box_radius;
  // The pixels of the margin must exist around `background`. By default it is 24 wide: a tile of
  // 64 becomes 112 pixels or 14 cells, of which erosion and box leave 10, the 8 of the tile and a
  // ring.
  const plane<const uint16_t> around =
      qz_lx_roi_shrink(background, -middle_detail_margin(settings));
  const ruk_status room = planes.reserve(3, downscaled(around.size(), side), radius);
  LX_CHECK(room != rukStsMemAllocErr, room, QZ_LX_SCE, "Memory allocation failed in MDE.");
  LX_CHECK_KIT(room, QZ_LX_SCE);
  const plane<uint16_t> levels = planes.at<uint16_t>(0);
  const plane<uint8_t> mask = planes.at<uint8_t>(1);
  const plane<uint16_t> gain = planes.at<uint16_t>(2);

  // The background is smooth: the pixel in the middle of a cell stands for all.
  generate_plane(levels,
                 [&](int x, int y) { return around[y * side + side / 2][x * side + side / 2]; });
  const auto is_no_highlight = [&](int i) {
    // Compares the level after the curve, not before it. Both sides are in eighths, so 204 means
    // 1632.
    return curve.of[i].lifted <= 8 * settings.highlights_thr;
  };
  transform_plane(mask, is_no_highlight, levels);
  // The minimum spreads each 0 of the mask to its neighbours, so cells next to a highlight lose
  // their extra gain too. The outer ring stays uneroded, for want of neighbours.
  const plane<uint8_t> eroded = qz_lx_roi_shrink(mask, erosion);
  LX_CHECK_KIT(ruk_filter_min_8u_c1(eroded.data, eroded.step, eroded.data, eroded.step,
                                    eroded.size(), square_mask(erosion), {erosion, erosion}),
               QZ_LX_SCE);

  const auto parabola = [&](int i, int allowed) {
    const int level = curve.of[i].lifted;
    // The extra is 0 at levels 0 and 255, and peaks at 1020 * 1020 / 128 = 8128 halfway between.
    return unit_detail_gain + allowed * (level * (8 * 255 - level) / 128);
  };
  transform_plane(gain, parabola, levels, mask);
  // Shrunk by both radii, so that no window of the box reaches the uneroded ring.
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
      planes.reserve(2, downscaled(around(layers.source).size(), settings.de_downscale), radius);
  LX_CHECK(room != rukStsMemAllocErr, room, QZ_LX_SCE, "Memory allocation failed.");
  LX_CHECK_KIT(room, QZ_LX_SCE);
  // Fills plane 0 with means and plane 1 with mean squares of the details, one of each per cell.
  sce_measure_details(
      {around(layers.source), around(layers.local_background), around(layers.global_background)},
      curve, settings.de_downscale, planes.at<int16_t>(0), planes.at<uint16_t>(1));
  const plane<int16_t> means = qz_lx_roi_shrink(planes.at<int16_t>(0), radius);
  const plane<uint16_t> squares_to_gain = qz_lx_roi_shrink(planes.at<uint16_t>(1), radius);
  // Both planes need the same windows, or the difference below would not be a variance. The
  // squares are averaged before their plane is reused for the gains.
  LX_CHECK_KIT(planes.box_mean(means, radius), QZ_LX_SCE);
  LX_CHECK_KIT(planes.box_mean(squares_to_gain, radius), QZ_LX_SCE);

  const float slope = unit_detail_gain * settings.de_max_gain / settings.de_thr_high;
  const auto gain = [&](int mean, int mean_square) {
    // The mean counts in 1/32 and the mean square in 1/16. A mean of 32 and a mean square of 80
    // stand for 1 and 5, so the variance is 4 and the deviation 2. Rounding can push the
    // difference below 0, where the square root would give NaN.
    const float variance = mean_square / 16.0f - mean * mean / 1024.0f;
    // The gain grows in proportion up to `de_thr_high` and stays at `de_max_gain` beyond. With
    // both at 2, a deviation of 1 earns exactly `unit_detail_gain`.
    return std::lrint(slope * std::min(std::sqrt(std::max(variance, 0.0f)), settings.de_thr_high));
  };
  transform_plane(squares_to_gain, gain, means, squares_to_gain);
  LX_CHECK(enlarged.plan(qz_lx_roi_shrink(squares_to_gain, 1), layers.source.size()) == rukStsNoErr,
           rukStsErr, QZ_LX_SCE, "Upscale failed in detail enhancement.");
  return rukStsNoErr;
}

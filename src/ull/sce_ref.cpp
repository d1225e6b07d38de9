// The model of the unit's SCE on a whole picture: the luma is enhanced, and the chroma is denoised
// and follows the luma's gain.
#include "ull/sce_ref.h"

#include "base/status.h"
#include "ull/sce_ref_filters.h"
#include "ull/sce_ref_luma.h"
#include "ull/sce_tables.h"

namespace {

// Denoises a plane of chroma. False without memory.
bool ref_guided_filter(const sce_linear_words& words, plane<const uint8_t> src,
                       plane<uint8_t> dst) {
  const qz_lx_guided_filter_params filter = edge_aware_params(1, 1, words);
  // The filter reads this far beyond a tile, so each tile is fetched with its surroundings and
  // only its inner part is written back.
  const tile_border border = {edge_aware_margin(filter.scale_shift, filter.radius)};
  const tile_grid grid = {src.size(),
                          qz_lx_roi_tile_size(src.size(), 1, border.width, 0x40000, 64)};
  // Each scratch is sized for a whole tile with its border, so the same one can serve any tile of
  // the grid.
  const auto make = [&] { return sce_ref_scratch<2>(border.around(grid.tile)); };
  const auto denoise = [&](const sce_ref_scratch<2>& scratch, int index) {
    const ruk_rect tile = grid[index];
    const sce_ref_plane noisy = qz_lx_get_convert_roi(src, tile, border, scratch.planes[0]);
    // The output needs a plane apart from `noisy`: the filter keeps its slopes in it while it
    // still has to read the input.
    const sce_ref_plane clean = scratch.planes[1].region(0, 0, tile.width, tile.height);
    edge_aware_filter_roi(filter, noisy, clean, scratch.filter);
    copy_window(clean, {0, 0}, dst.region(tile));
  };
  if (platform::all_or_none(grid.count(), make, denoise)) return true;
  LX_LOG(ERROR, SCE.as("edge_aware_filter_roi"), "ERROR: status = rukStsMemAllocErr!");
  LX_LOG_KIT(rukStsMemAllocErr, SCE.as("edge_aware_filter_roi"));
  LX_LOG(ERROR, SCE, "Chroma denoising failed.");
  return false;
}

// About chroma_sat * after / before + 1 - chroma_sat, with 10 fraction bits.
int chroma_gain(const sce_ref_params& params, int before, int after) {
  // The table of reciprocals replaces a division, and the shift leaves 10 fraction bits. If luma
  // doubles from 50 to 100, the luma gain is about 2048; with chroma_sat 512 and an offset of 1024
  // the result is 512 * 3072 / 1024 = 1536, or 1.5.
  const int luma_gain =
      qz_lx_round_shift(after * params.reciprocal[before], sce_ref_reciprocal_bits(before) - 10);
  const int gain = qz_lx_round_shift(params.chroma_sat * (luma_gain + params.chroma_offset), 10);
  // The cap comes before the gain is used as a factor in times().
  return std::min(gain, sce_ref_largest_factor);
}

// Each sample of chroma follows the first of its four pixels.
void scale_chroma(const sce_ref_params& params, plane<const uint8_t> before,
                  plane<const uint8_t> after, plane<uint8_t> chroma) {
  // Works in place: each sample depends on its own old value and on the luma, not on its
  // neighbours, so the order of the samples does not matter.
  generate_plane(chroma, [&](int x, int y) {
    const int gain = chroma_gain(params, before[2 * y][2 * x], after[2 * y][2 * x]);
    return std::clamp(128 + times(chroma[y][x] - 128, gain, 10), 0, 255);
  });
}

}  // namespace

// Turns the fractions into fixed point, cutting off what is left over: a `gce_p` of 0.5 becomes
// 127. `chroma_sat` and `de_linear_thr_high` are divisors and must not be 0.
sce_ref_params sce_ref_params_of(const qz_lx_sce_settings& settings) {
  const sce_ref_gce_luts gce =
      qz_lx_sce_ref_gce_luts(int32_t(255 * settings.gce_p), int32_t(255 * settings.gce_y_high));
  return {
      .local = {settings.local_linear_g0, settings.local_linear_g1, settings.local_linear_thr0,
                settings.local_linear_thr1},
      .global = {settings.global_linear_g0, settings.global_linear_g1, settings.global_linear_thr0,
                 settings.global_linear_thr1},
      .chroma = {settings.chroma_linear_g0, settings.chroma_linear_g1, settings.chroma_linear_thr0,
                 settings.chroma_linear_thr1},
      .highlights_thr = settings.highlights_thr,
      .de_linear_thr_high = settings.de_linear_thr_high,
      .de_max_gain = int32_t(2048 * settings.de_max_gain),
      .de_gain_slope = int32_t(2048 * settings.de_max_gain / float(settings.de_linear_thr_high)),
      .chroma_sat = int32_t(1024 * settings.chroma_sat),
      .chroma_offset = int32_t(1024 * (1 - settings.chroma_sat) / settings.chroma_sat),
      .gce_curve = gce.curve,
      .gce_gain = gce.gain,
      .reciprocal = qz_lx_sce_ref_reciprocal_lut(),
      .roi_ratio = settings.roi_ratio,
  };
}

// Luma goes first because the chroma's gain is read from the finished `dst.y`. Both chroma planes
// are denoised before either is scaled, and whatever the settings say about `chroma_denoise`,
// which has no counterpart in `params`. On failure the new luma is already in `dst`.
ruk_status run_sce_ref(const sce_ref_params& params, yuv_planes<const uint8_t> src,
                       yuv_planes<uint8_t> dst) {
  sce_ref_luma(params, src.y, dst.y);
  LX_CHECK(ref_guided_filter(params.chroma, src.u, dst.u) &&
               ref_guided_filter(params.chroma, src.v, dst.v),
           rukStsErr, SCE.as("qz_lx_sce_qve_ref"), "Chroma denoising failed.");
  scale_chroma(params, src.y, dst.y, dst.u);
  scale_chroma(params, src.y, dst.y, dst.v);
  return rukStsNoErr;
}

ruk_status qz_lx_sce_qve_ref(const qz_lx_sce_settings& settings, yuv_planes<const uint8_t> src,
                             yuv_planes<uint8_t> dst) {
  return run_sce_ref(sce_ref_params_of(settings), src, dst);
}

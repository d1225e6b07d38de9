// The maps from tuning bytes and from the gain to the settings of SCE, and its test for darkness.
#include "ull/sce_settings.h"

#include <algorithm>
#include <atomic>
#include <numeric>

#include "util/histogram.h"
#include "util/plane_ops.h"

namespace {

// Turns tuning strengths and runtime inputs into fields of the settings, and judges from a luma
// histogram whether a scene is dark. Tuning writes the thresholds and gains of detail enhancement,
// the linear chroma gains and the curve's `gce_p`. The runtime step writes the tile ratio, the
// other chroma fields and `gce_y_high`, so the two never overwrite each other. Only the runtime
// step logs the whole struct, so tuned values show there only if tuning ran first. The darkness
// test touches no settings.
void log_sce_settings(const qz_lx_sce_settings& settings) {
  LX_LOG(INFO, QZ_LX_SCE, "  .local_scale = %d", settings.local_scale);
  LX_LOG(INFO, QZ_LX_SCE, "  .local_radius = %d", settings.local_radius);
  LX_LOG(INFO, QZ_LX_SCE, "  .local_epsilon = %d", settings.local_epsilon);
  LX_LOG(INFO, QZ_LX_SCE, "  .local_linear_g0 = %d", settings.local_linear_g0);
  LX_LOG(INFO, QZ_LX_SCE, "  .local_linear_g1 = %d", settings.local_linear_g1);
  LX_LOG(INFO, QZ_LX_SCE, "  .local_linear_thr0 = %d", settings.local_linear_thr0);
  LX_LOG(INFO, QZ_LX_SCE, "  .local_linear_thr1 = %d", settings.local_linear_thr1);
  LX_LOG(INFO, QZ_LX_SCE, "  .global_scale = %d", settings.global_scale);
  LX_LOG(INFO, QZ_LX_SCE, "  .global_radius = %d", settings.global_radius);
  LX_LOG(INFO, QZ_LX_SCE, "  .global_epsilon = %d", settings.global_epsilon);
  LX_LOG(INFO, QZ_LX_SCE, "  .global_linear_g0 = %d", settings.global_linear_g0);
  LX_LOG(INFO, QZ_LX_SCE, "  .global_linear_g1 = %d", settings.global_linear_g1);
  LX_LOG(INFO, QZ_LX_SCE, "  .global_linear_thr0 = %d", settings.global_linear_thr0);
  LX_LOG(INFO, QZ_LX_SCE, "  .global_linear_thr1 = %d", settings.global_linear_thr1);
  LX_LOG(INFO, QZ_LX_SCE, "  .gce_y_high = %f", settings.gce_y_high);
  LX_LOG(INFO, QZ_LX_SCE, "  .gce_p = %f", settings.gce_p);
  LX_LOG(INFO, QZ_LX_SCE, "  .highlights_thr = %d", settings.highlights_thr);
  LX_LOG(INFO, QZ_LX_SCE, "  .mde_downscale = %d", settings.mde_downscale);
  LX_LOG(INFO, QZ_LX_SCE, "  .mde_box_radius = %d", settings.mde_box_radius);
  LX_LOG(INFO, QZ_LX_SCE, "  .mde_erosion = %d", settings.mde_erosion);
  LX_LOG(INFO, QZ_LX_SCE, "  .de_downscale = %d", settings.de_downscale);
  LX_LOG(INFO, QZ_LX_SCE, "  .de_radius = %d", settings.de_radius);
  LX_LOG(INFO, QZ_LX_SCE, "  .de_thr_high = %f", settings.de_thr_high);
  LX_LOG(INFO, QZ_LX_SCE, "  .de_linear_thr_high = %d", settings.de_linear_thr_high);
  LX_LOG(INFO, QZ_LX_SCE, "  .de_max_gain = %f", settings.de_max_gain);
  LX_LOG(INFO, QZ_LX_SCE, "  .chroma_denoise = %d", settings.chroma_denoise);
  LX_LOG(INFO, QZ_LX_SCE, "  .chroma_scale = %d", settings.chroma_scale);
  LX_LOG(INFO, QZ_LX_SCE, "  .chroma_radius = %d", settings.chroma_radius);
  LX_LOG(INFO, QZ_LX_SCE, "  .chroma_epsilon = %d", settings.chroma_epsilon);
  LX_LOG(INFO, QZ_LX_SCE, "  .chroma_linear_g0 = %d", settings.chroma_linear_g0);
  LX_LOG(INFO, QZ_LX_SCE, "  .chroma_linear_g1 = %d", settings.chroma_linear_g1);
  LX_LOG(INFO, QZ_LX_SCE, "  .chroma_linear_thr0 = %d", settings.chroma_linear_thr0);
  LX_LOG(INFO, QZ_LX_SCE, "  .chroma_linear_thr1 = %d", settings.chroma_linear_thr1);
  LX_LOG(INFO, QZ_LX_SCE, "  .chroma_sat = %f", settings.chroma_sat);
  LX_LOG(INFO, QZ_LX_SCE, "  .roi_ratio = %d", settings.roi_ratio);
}

bool is_byte(int32_t value) { return value >= 0 && value <= 255; }

}  // namespace

// Every map is linear in its strength and expects 0 to 255. That range keeps `de_thr_high` at 1 or
// more, which matters because detail enhancement divides by it.
void apply_strengths(const qz_lx_sce_tuning& tuning, float de_thr_range,
                     qz_lx_sce_settings& settings) {
  const float luma = tuning.luma_nr_strength;
  const float chroma = tuning.chroma_nr_strength;
  const float enhancement = tuning.enhancement_strength;
  settings.de_thr_high = luma * de_thr_range / 255 + 1;
  // The cast drops the fraction: a strength of 128 gives 10.5, stored as 10. The ends are 1 and
  // 20.
  settings.de_linear_thr_high = int32_t(luma * 19 / 255 + 1);
  settings.de_max_gain = -luma / 255 + 2;
  // Falls from 4096 at strength 0 to 0 at 255. Both gains get the same value, truncated: 128 gives
  // 2039.
  settings.chroma_linear_g0 = settings.chroma_linear_g1 = int32_t(chroma * -4096 / 255 + 4096);
  // Runs from 1 down to about 0.1. A strength of 284 would make it negative, and the curve takes
  // its logarithm.
  settings.gce_p = enhancement * -0.9f / 255 + 1;
}

qz_lx_err sce_tune(qz_lx_sce_settings& settings, const qz_lx_sce_tuning* tuning) {
  // Missing tuning counts as success, so the caller goes on with the settings it had.
  LX_CHECK(tuning, QZ_LX_ERR_NONE, QZ_LX_SCE, "SCE tuning parameter mapping skipped.");
  // All three strengths are checked before anything is written, so a refused tuning leaves no
  // half-changed settings.
  LX_CHECK(is_byte(tuning->enhancement_strength) && is_byte(tuning->luma_nr_strength) &&
               is_byte(tuning->chroma_nr_strength),
           QZ_LX_ERR_INTERNAL, QZ_LX_SCE, "High level parameters are in the range [0, 255]");
  apply_strengths(*tuning, 2.9f, settings);
  return QZ_LX_ERR_NONE;
}

void sce_runtime_settings(qz_lx_sce_settings& settings, const qz_lx_sce_runtime* runtime) {
  LX_CHECK(runtime, , QZ_LX_SCE, "SCE runtime parameter mapping skipped.");
  // Zero is taken over like a positive ratio; only negative values keep the old one.
  if (runtime->roi_ratio >= 0) settings.roi_ratio = runtime->roi_ratio;
  settings.chroma_denoise = runtime->chroma_denoise;
  settings.chroma_epsilon = runtime->chroma_epsilon;
  // The gain is promoted to int before the subtraction, so 0 gives about 0.909 and does not wrap.
  // A gain of 1 gives 0.9, 48 about 0.457, and 255 about -1.5, which the next line raises to the
  // floor.
  const float by_gain = float(runtime->gain - 1) * -0.896f / 95 + 0.9f;  // off from a gain of 96
  // The floor leaves the logarithmic part of the curve one whole level, as 256 * 0.004 truncates
  // to 1. At 0 that part would have no entries.
  settings.gce_y_high = runtime->sce_fallback ? gce_y_high_off : std::max(by_gain, gce_y_high_off);
  log_sce_settings(settings);
}

bool qz_lx_sce_is_scene_dark(plane<const uint8_t> luma) {
  std::atomic<int64_t> up_to_10 = 0, up_to_35 = 0, up_to_80 = 0;
  shared_status status;
  // Each band counts into arrays of its own and adds to the shared totals just once per limit, so
  // the atomics cost little.
  parallel_bands(luma.size(), [&](int first, int last) {
    int32_t bins[256] = {}, levels[257];
    status.report(compute_histogram(luma.band(first, last), 0, 256, bins, levels));
    // Makes the counts cumulative in place: bins[10] then holds the pixels of levels 0 to 10.
    std::partial_sum(bins, bins + 256, bins);
    up_to_10 += bins[10];
    up_to_35 += bins[35];
    up_to_80 += bins[80];
  });
  LX_CHECK(status.get() == rukStsNoErr, false, QZ_LX_SCE, "Histogram calculation failed.");
  // Widened before multiplying, so a large plane cannot overflow int.
  const double all = double(luma.width) * luma.height;
  // All three must hold: an even grey of 30 fails the first. In 1920 x 1080 pixels, more than
  // 103680 must be at most 10, 1036800 at most 35 and 1969920 at most 80. The comparisons are
  // strict, so an empty plane is not dark.
  return up_to_10 > 0.05 * all && up_to_35 > 0.5 * all && up_to_80 > 0.95 * all;
}

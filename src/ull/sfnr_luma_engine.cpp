// The settings of SFNR-Y and the operations of its engine.
#include "ull/sfnr_luma_engine.h"

#include <cmath>

#include "ull/noise.h"
#include "util/frame.h"
#include "util/plane_ops.h"

namespace {

// Fits the luma filter into the engine interface. The init fills in the defaults and scales them
// by the strength from the tuning. Each start checks the frames, filters the luma with those
// settings and the noise map, and then sees to the chroma, which the filter doesn't touch. The
// settings are shared by all runs and no run changes them, so the strength is applied once per
// init.
void log_sfnr_luma_settings(const qz_lx_sfnr_luma_settings& settings) {
  LX_LOG(INFO, QZ_LX_SFNR_LUMA, "  .radius = %d", settings.radius);
  LX_LOG(INFO, QZ_LX_SFNR_LUMA, "  .num_pyr_lvl = %d", settings.num_pyr_lvl);
  LX_LOG(INFO, QZ_LX_SFNR_LUMA, "  .nr_boost = %f", settings.nr_boost);
  LX_LOG(INFO, QZ_LX_SFNR_LUMA, "  .lnorm = %d", settings.lnorm);
  LX_LOG(INFO, QZ_LX_SFNR_LUMA, "  .var_coeff_offset = %f", settings.var_coeff_offset);
  LX_LOG(INFO, QZ_LX_SFNR_LUMA, "  .var_thr_min_dir = %f", settings.var_thr_min_dir);
  LX_LOG(INFO, QZ_LX_SFNR_LUMA, "  .var_thr_max_dir = %f", settings.var_thr_max_dir);
  LX_LOG(INFO, QZ_LX_SFNR_LUMA, "  .var_thr_min_avg = %f", settings.var_thr_min_avg);
  LX_LOG(INFO, QZ_LX_SFNR_LUMA, "  .var_thr_max_avg = %f", settings.var_thr_max_avg);
  LX_LOG(INFO, QZ_LX_SFNR_LUMA, "  .gain_dir = %d", settings.gain_dir);
  LX_LOG(INFO, QZ_LX_SFNR_LUMA, "  .detail_thr = %f", settings.detail_thr);
  LX_LOG(INFO, QZ_LX_SFNR_LUMA, "  .detail_level_offset = %f", settings.detail_level_offset);
  LX_LOG(INFO, QZ_LX_SFNR_LUMA, "  .use_aux_dirs = %d", settings.use_aux_dirs);
}

struct qz_lx_sfnr_luma_engine : qz_lx_engine {
  static constexpr engine_texts texts = {QZ_LX_SFNR_LUMA_ENGINE_REF,
                                         "Failed to start SFNR-Y processing",
                                         "Failed while waiting SFNR-Y processing"};
  const qz_lx_sfnr_luma_tuning* tuning;
  // What gives the zeros away is a noise_map_ratio below 2 and an lnorm that is neither 1 nor 2:
  // qz_lx_sfnr_luma_run returns a bad argument for either.
  qz_lx_sfnr_luma_settings settings;  // zeros until the init, which a run refuses
  const qz_frame* input;
  const qz_frame* output;
  const qz_lx_matrix* noise_map;
};

constexpr qz_lx_err refused = QZ_LX_ERR_BAD_ARGUMENT;

qz_lx_err init(qz_lx_sfnr_luma_engine* engine) {
  LX_CHECK(engine, refused, QZ_LX_SFNR_LUMA_ENGINE_REF, "Pointer to engine instance is not set");
  // The defaults are written anew each time, because the tuning multiplies in place: a second init
  // would otherwise scale values that are scaled already.
  qz_lx_init_sfnr_luma_settings(engine->settings);
  const qz_lx_err status = qz_lx_tune_sfnr_luma(engine->tuning, engine->settings);
  LX_CHECK(status == QZ_LX_ERR_NONE, status, QZ_LX_SFNR_LUMA_ENGINE_REF, "Error in SFNR-Y tuning.");
  return QZ_LX_ERR_NONE;
}

// False for a null frame too, so the two checks at the start also cover missing pointers and have
// to come before the references to the frames.
bool is_raw_or_nv12(const qz_frame* frame) {
  return frame && (frame->format == qz_frame_format_raw || frame->format == qz_frame_format_nv12);
}

void pass_chroma(const qz_frame& input, const qz_frame& output) {
  // A raw output has luma alone, so there is nothing to pass on, whatever the input holds.
  if (output.format == qz_frame_format_raw) return;
  if (input.format == qz_frame_format_raw) return fill_plane(chroma_pairs_of(output), 0);
  copy_plane(chroma_pairs_of(input), chroma_pairs_of(output));
}

qz_lx_err process_start(qz_lx_sfnr_luma_engine* engine) {
  LX_CHECK(engine, refused, QZ_LX_SFNR_LUMA_ENGINE_REF, "Pointer to engine is NULL.");
  LX_CHECK(is_raw_or_nv12(engine->input), refused, QZ_LX_SFNR_LUMA_ENGINE_REF,
           "LUMA SFNR requires input frame in raw or nv12 format.");
  LX_CHECK(is_raw_or_nv12(engine->output), refused, QZ_LX_SFNR_LUMA_ENGINE_REF,
           "LUMA SFNR requires output frame in raw or nv12 format.");
  const qz_frame& input = *engine->input;
  const qz_frame& output = *engine->output;
  LX_CHECK(have_one_size(input, output), refused, QZ_LX_SFNR_LUMA_ENGINE_REF,
           "Output and input frames should be of the same dimensions.");
  LX_CHECK(input.width >= 2 && input.height >= 2, refused, QZ_LX_SFNR_LUMA_ENGINE_REF,
           "Failed to convert qz_frame to ovz_yuv_image.");

  // The map is optional as a pointer but not for the filter: a missing one becomes an empty plane,
  // which the run refuses as a bad argument, and nothing is read through the null.
  const plane<float> noise_map =
      engine->noise_map ? variances_of(*engine->noise_map) : plane<float>{};
  // Input and output may share their luma: the run then filters from a copy of it.
  const qz_lx_err status = qz_lx_ovz_status_to_error(
      qz_lx_sfnr_luma_run(engine->settings, luma_of(input), noise_map, luma_of(output)));
  LX_CHECK(status == QZ_LX_ERR_NONE, status, QZ_LX_SFNR_LUMA_ENGINE_REF,
           "Failed to run SFNR-Y algorihm.");
  // Only after the luma has succeeded, so that a failed run leaves the chroma of the output as it
  // was.
  pass_chroma(input, output);
  return QZ_LX_ERR_NONE;
}

}  // namespace

// Sets each field, so nothing of earlier settings survives. A radius of 4 means a box of 9x9
// pixels and main lines of 9 samples. The auxiliary lines, which are on, take every other sample
// and so have 2 * 4 / 2 + 1 = 5.
void qz_lx_init_sfnr_luma_settings(qz_lx_sfnr_luma_settings& settings) {
  settings = {.radius = 4,
              .num_pyr_lvl = 1,
              .nr_boost = 0.5f,
              .lnorm = 2,
              .var_coeff_offset = 1,
              .var_thr_min_dir = 0,
              .var_thr_max_dir = 0.8f,
              .var_thr_min_avg = 0,
              .var_thr_max_avg = 0.9f,
              .gain_dir = 512,
              .detail_thr = 0.125f,
              .detail_level_offset = 0,
              .use_aux_dirs = 1,
              .noise_map_ratio = qz_lx_wfb_get_downscale_ratio()};
}

// Scales the settings in place, so it expects fresh defaults. With a scale of 4, nr_boost goes
// from 0.5 to 2, detail_thr from 0.125 to 0.0625 and gain_dir from 512 to 2048. A missing tuning
// is refused before anything is changed.
qz_lx_err qz_lx_tune_sfnr_luma(const qz_lx_sfnr_luma_tuning* tuning,
                               qz_lx_sfnr_luma_settings& settings) {
  LX_CHECK(tuning, refused, QZ_LX_SFNR_LUMA, "SFNR-Y tuning failed, tuning pointer is NULL.");
  const float scale = scale_of(tuning->luma_nr_strength);
  settings.nr_boost *= scale;
  // The threshold moves against the strength, and only by its square root. The root is taken in
  // double and the result cut back to float.
  settings.detail_thr = float(settings.detail_thr / std::sqrt(double(scale)));
  // The fraction is dropped, not rounded: a scale of 0.3 turns 512 into 153.6 and then 153.
  settings.gain_dir = int32_t(float(settings.gain_dir) * scale);
  log_sfnr_luma_settings(settings);
  return QZ_LX_ERR_NONE;
}

owned_engine qz_lx_sfnr_luma_create_cpu(const qz_frame* input, const qz_lx_matrix* noise_map,
                                        const qz_frame* output,
                                        const qz_lx_sfnr_luma_tuning* tuning) {
  // The values follow the order of the engine's fields, not that of the parameters above: the
  // tuning and the zeroed settings come before the frames, the noise map last. There is no uninit
  // slot, as this engine keeps no flag to clear.
  return create_engine<qz_lx_sfnr_luma_engine>(
      __func__, {.init = slot<init>, .process_start = slot<process_start>}, tuning,
      qz_lx_sfnr_luma_settings{}, input, output, noise_map);
}

// The settings of WFB and the operations of its engine.
#include "ull/wfb_engine.h"

#include <algorithm>

namespace {

// The values printed are those that the merge is about to use, with the gain already worked in.
// `radial_noise_gain` and `luma_noise_lut` are left out, so a change to them does not show in the
// log.
void log_wfb_settings(const qz_lx_wfb_settings& settings) {
  LX_LOG(INFO, QZ_LX_WFB, "  .base_frame = %d", settings.base_frame);
  LX_LOG(INFO, QZ_LX_WFB, "  .downscale_ratio = %d", settings.downscale_ratio);
  LX_LOG(INFO, QZ_LX_WFB, "  .noise_threshold = %f", settings.noise_threshold);
  LX_LOG(INFO, QZ_LX_WFB, "  .shift_threshold = %f", settings.shift_threshold);
  LX_LOG(INFO, QZ_LX_WFB, "  .shift_threshold_width = %d", settings.shift_threshold_width);
  LX_LOG(INFO, QZ_LX_WFB, "  .median_width = %d", settings.median_width);
  LX_LOG(INFO, QZ_LX_WFB, "  .min_width = %d", settings.min_width);
  LX_LOG(INFO, QZ_LX_WFB, "  .max_width = %d", settings.max_width);
  LX_LOG(INFO, QZ_LX_WFB, "  .box_width = %d", settings.box_width);
  LX_LOG(INFO, QZ_LX_WFB, "  .noise_variance = %f", settings.noise_variance);
  LX_LOG(INFO, QZ_LX_WFB, "  .temporal_nr_strength = %f", settings.temporal_nr_strength);
}

struct qz_lx_wfb_engine : qz_lx_engine {
  static constexpr engine_texts texts = {QZ_LX_WFB_ENGINE_REF, "Failed to start WFB processing",
                                         "Failed while waiting for WFB processing"};
  const std::span<const qz_frame>* inputs;
  const qz_frame* output;
  qz_lx_matrix* noise_map;
  const qz_lx_wfb_tuning* tuning;
  const uint32_t* runtime;           // the gain in 256ths
  qz_lx_wfb_settings settings = {};  // as tuned: a run scales a copy
  // Set by init and cleared by uninit. Without it process_start refuses to run.
  bool initialized = false;
};

constexpr qz_lx_err refused = QZ_LX_ERR_BAD_ARGUMENT;

qz_lx_err init(qz_lx_wfb_engine* engine) {
  LX_CHECK(engine, refused, QZ_LX_WFB_ENGINE_REF, "Pointer to engine instance is not set");
  // The pointers are checked here alone: process_start follows them without another look, so they
  // must stay valid until the last run.
  LX_CHECK(
      engine->inputs && engine->output && engine->noise_map && engine->tuning && engine->runtime,
      refused, QZ_LX_WFB_ENGINE_REF, "Engine argument(s) not properly set");
  // Starting again from the defaults keeps a second init from dividing thresholds that are already
  // divided.
  engine->settings = qz_lx_init_wfb_settings();
  qz_lx_tune_wfb(*engine->tuning, engine->settings);
  engine->initialized = true;
  return QZ_LX_ERR_NONE;
}

qz_lx_err uninit(qz_lx_wfb_engine* engine) {
  LX_CHECK(engine, refused, QZ_LX_WFB_ENGINE_REF, "Pointer to engine instance is not set");
  engine->initialized = false;
  return QZ_LX_ERR_NONE;
}

qz_lx_err process_start(qz_lx_wfb_engine* engine) {
  LX_CHECK(engine, refused, QZ_LX_WFB_ENGINE_REF, "Pointer to engine instance is not set");
  LX_CHECK(engine->initialized, QZ_LX_ERR_PROCESSING, QZ_LX_WFB_ENGINE_REF,
           "Engine not initialized.");
  const std::span<const qz_frame> inputs = *engine->inputs;
  const qz_frame& output = *engine->output;
  // This has to come before the checks of the output, which read `inputs[0]`.
  LX_CHECK(!inputs.empty(), refused, QZ_LX_WFB_ENGINE_REF, "Engine argument(s) not properly set");
  for (const qz_frame& input : inputs) {
    LX_CHECK(input.format == qz_frame_format_nv12, refused, QZ_LX_WFB_ENGINE_REF,
             "WFB requires input frames in nv12 format.");
    LX_CHECK(have_one_size(input, inputs[0]), refused, QZ_LX_WFB_ENGINE_REF,
             "All input frames should be of equal dimensions");
  }
  LX_CHECK(output.format == qz_frame_format_nv12, refused, QZ_LX_WFB_ENGINE_REF,
           "WFB requires output frame in nv12 format.");
  LX_CHECK(have_one_size(output, inputs[0]), refused, QZ_LX_WFB_ENGINE_REF,
           "Output and input frames should be of the same dimensions.");

  // The call below multiplies `noise_threshold` in place. On the engine's own settings the factors
  // would pile up from run to run.
  qz_lx_wfb_settings settings = engine->settings;
  qz_lx_wfb_apply_runtime_settings(*engine->tuning, *engine->runtime, settings);
  // A noise map without data gets only its size here: the run still succeeds, but the output is
  // not written.
  const qz_lx_algo_status status = qz_lx_wfb_run(settings, inputs, output, *engine->noise_map);
  LX_CHECK(status == QZ_LX_ALGO_OK, qz_lx_ovz_status_to_error(status), QZ_LX_WFB_ENGINE_REF,
           "Failed to run WFB algorihm.");
  return QZ_LX_ERR_NONE;
}

}  // namespace

// Both thresholds shrink together because the merge adds up what they allow: a squared difference
// passes as rest up to the noise limit plus `shift_threshold` times the texture's variance. A
// scale of 2 takes 8 to 4 and 0.5 to 0.25, which halves that sum.
void qz_lx_tune_wfb(const qz_lx_wfb_tuning& tuning, qz_lx_wfb_settings& settings) {
  const float scale = scale_of(tuning.deghost_strength);
  settings.noise_threshold /= scale;
  settings.shift_threshold /= scale;
}

void qz_lx_wfb_apply_runtime_settings(const qz_lx_wfb_tuning& tuning, uint32_t gain_in_256ths,
                                      qz_lx_wfb_settings& settings) {
  constexpr float counted_share = 0.211f;  // of the noise that the gain adds
  const float slope = tuning.noise.slope(), offset = tuning.noise.offset();
  const float gain = gain_of(gain_in_256ths);
  // The deviation follows a straight line over the gain. Where the line falls below zero its size
  // counts, and the floor keeps the variance from vanishing near the crossing.
  const float deviation = std::max(std::abs(offset + slope * gain), least_noise_deviation);
  const double factor = qz_lx_noise_model_factor(slope, offset, counted_share, gain);
  const double ratio = settings.downscale_ratio;
  // This variance serves twice in the merge: in the limit for motion, and as the starting point of
  // the noise map.
  settings.noise_variance = deviation * deviation;
  // With a threshold of 8, a factor of 1 and a ratio of 4 this gives 8 * 16 = 128, from which the
  // merge gets a limit of 128 * 2 / 16 = 16 variances. A ratio of 8 gives 512 * 2 / 64, again 16.
  // The product is formed in double and rounded to float once.
  settings.noise_threshold = float(settings.noise_threshold * (ratio * ratio) * (factor * factor));
  log_wfb_settings(settings);
}

owned_engine qz_lx_wfb_create_cpu(const std::span<const qz_frame>* inputs, const qz_frame* output,
                                  qz_lx_matrix* noise_map, const qz_lx_wfb_tuning* tuning,
                                  const uint32_t* gain_in_256ths) {
  constexpr qz_lx_engine_ops ops = {
      .init = slot<init>, .uninit = slot<uninit>, .process_start = slot<process_start>};
  // The arguments stand in the order in which the engine declares its pointers.
  return create_engine<qz_lx_wfb_engine>(__func__, ops, inputs, output, noise_map, tuning,
                                         gain_in_256ths);
}

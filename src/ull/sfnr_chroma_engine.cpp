// The settings of SFNR-UV and the operations of its engine.
#include "ull/sfnr_chroma_engine.h"

#include <cmath>

namespace {

// Fits the chroma filter into the engine interface. The init turns the two strengths into base
// settings, once. Each start then copies these, widens the copy by the noise at the current gain,
// and runs the filter on the frames and the noise map that the engine points to. A start is
// refused before an init and after an uninit. Because only the copy is widened, repeated runs
// don't add up their factors.
void log_sfnr_chroma_settings(const qz_lx_sfnr_chroma_settings& settings) {
  LX_LOG(INFO, QZ_LX_SFNR_CHROMA, "  .ds_ratio = %d", settings.ds_ratio);
  LX_LOG(INFO, QZ_LX_SFNR_CHROMA, "  .var_ds_ratio = %d", settings.var_ds_ratio);
  LX_LOG(INFO, QZ_LX_SFNR_CHROMA, "  .filter_radius = %d", settings.filter_radius);
  LX_LOG(INFO, QZ_LX_SFNR_CHROMA, "  .sigma_d = %f", settings.sigma_d);
  LX_LOG(INFO, QZ_LX_SFNR_CHROMA, "  .sigma_y = %f", settings.sigma_y);
  LX_LOG(INFO, QZ_LX_SFNR_CHROMA, "  .sigma_uv = %f", settings.sigma_uv);
  LX_LOG(INFO, QZ_LX_SFNR_CHROMA, "  .edge_enhancement = %f", settings.edge_enhancement);
}

// One factor for all three keeps the balance between distance, luma and chroma; the edge settings
// stay as they are. The filter squares these widths and multiplies them by the variance, so a
// factor of 2 acts like four times the variance.
void widen(qz_lx_sfnr_chroma_settings& settings, float factor) {
  settings.sigma_d *= factor;
  settings.sigma_y *= factor;
  settings.sigma_uv *= factor;
}

struct qz_lx_sfnr_chroma_engine : qz_lx_engine {
  static constexpr engine_texts texts = {QZ_LX_SFNR_CHROMA_ENGINE_REF,
                                         "Failed to start SFNR CHROMA processing",
                                         "Failed while waiting for SFNR CHROMA processing"};
  const qz_frame* input;
  const qz_lx_matrix* noise_map;
  const qz_frame* output;
  const qz_lx_sfnr_chroma_tuning* tuning;
  const uint32_t* runtime;                   // the gain in 256ths
  qz_lx_sfnr_chroma_settings settings = {};  // as tuned: a run scales a copy
  bool initialized = false;
};

constexpr qz_lx_err refused = QZ_LX_ERR_BAD_ARGUMENT;

qz_lx_err init(qz_lx_sfnr_chroma_engine* engine) {
  LX_CHECK(engine, refused, QZ_LX_SFNR_CHROMA_ENGINE_REF, "Pointer to engine instance is not set");
  // The only test of these five pointers: a start relies on it and follows them without another.
  LX_CHECK(
      engine->input && engine->output && engine->noise_map && engine->tuning && engine->runtime,
      refused, QZ_LX_SFNR_CHROMA_ENGINE_REF, "Engine argument(s) not properly set");
  // Tuning multiplies what it finds, so it has to begin from the defaults. Otherwise a second init
  // would apply the strengths twice.
  engine->settings = qz_lx_init_sfnr_chroma_settings();
  qz_lx_tune_sfnr_chroma(*engine->tuning, engine->settings);
  engine->initialized = true;
  return QZ_LX_ERR_NONE;
}

// Frees nothing and keeps the settings, but a start is refused until the next init.
qz_lx_err uninit(qz_lx_sfnr_chroma_engine* engine) {
  LX_CHECK(engine, refused, QZ_LX_SFNR_CHROMA_ENGINE_REF, "Pointer to engine instance is not set");
  engine->initialized = false;
  return QZ_LX_ERR_NONE;
}

qz_lx_err process_start(qz_lx_sfnr_chroma_engine* engine) {
  LX_CHECK(engine, refused, QZ_LX_SFNR_CHROMA_ENGINE_REF, "Pointer to engine instance is not set");
  // Has to precede the references below, since only an init has checked the pointers behind them.
  LX_CHECK(engine->initialized, QZ_LX_ERR_PROCESSING, QZ_LX_SFNR_CHROMA_ENGINE_REF,
           "Engine not initialized.");
  const qz_frame &input = *engine->input, &output = *engine->output;
  LX_CHECK(input.format == qz_frame_format_nv12, refused, QZ_LX_SFNR_CHROMA_ENGINE_REF,
           "CHROMA SFNR requires input frame in nv12 format.");
  LX_CHECK(output.format == qz_frame_format_yuv420, refused, QZ_LX_SFNR_CHROMA_ENGINE_REF,
           "CHROMA SFNR requires output frame in yuv420 format.");
  LX_CHECK(have_one_size(input, output), refused, QZ_LX_SFNR_CHROMA_ENGINE_REF,
           "Output and input frames should be of the same dimensions.");

  // The gain may differ at each run, and its factor must apply to the tuned settings, not to those
  // of the run before.
  qz_lx_sfnr_chroma_settings settings = engine->settings;
  qz_lx_sfnr_chroma_apply_runtime_settings(*engine->tuning, *engine->runtime, settings);
  const qz_lx_algo_status status =
      qz_lx_sfnr_chroma_run(settings, input, variances_of(*engine->noise_map), output);
  LX_CHECK(status == QZ_LX_ALGO_OK, qz_lx_ovz_status_to_error(status), QZ_LX_SFNR_CHROMA_ENGINE_REF,
           "Failed to run SFNR-UV algorihm.");
  return QZ_LX_ERR_NONE;
}

}  // namespace

// The strength of the noise reduction acts on the widths in full, that of the enhancement on its
// weight by the square root: a scale of 4 makes the widths 4 times as large, but the weight only
// twice.
void qz_lx_tune_sfnr_chroma(const qz_lx_sfnr_chroma_tuning& tuning,
                            qz_lx_sfnr_chroma_settings& settings) {
  widen(settings, scale_of(tuning.chroma_nr_strength));
  settings.edge_enhancement *= std::sqrt(double(scale_of(tuning.enhancement_strength)));
}

void qz_lx_sfnr_chroma_apply_runtime_settings(const qz_lx_sfnr_chroma_tuning& tuning,
                                              uint32_t gain_in_256ths,
                                              qz_lx_sfnr_chroma_settings& settings) {
  constexpr float counted_share = 0.3692f;  // of the noise that the gain adds
  const noise_model noise = tuning.noise;
  const float factor = qz_lx_noise_model_factor(noise.slope(), noise.offset(), counted_share,
                                                gain_of(gain_in_256ths));
  // Balances the division by 4 * ds_ratio^2 that sfnr_chroma_row applies to the variance. With a
  // ds_ratio of 2 the widths grow by 4 and their squares by 16, while the variance is divided by
  // 16. What remains is `factor`.
  widen(settings, factor * float(2 * settings.ds_ratio));
  log_sfnr_chroma_settings(settings);
}

owned_engine qz_lx_sfnr_chroma_create_cpu(const qz_frame* input, const qz_lx_matrix* noise_map,
                                          const qz_frame* output,
                                          const qz_lx_sfnr_chroma_tuning* tuning,
                                          const uint32_t* gain_in_256ths) {
  constexpr qz_lx_engine_ops ops = {
      .init = slot<init>, .uninit = slot<uninit>, .process_start = slot<process_start>};
  // The arguments after `ops` stand in the order of the engine's fields. Input and output share a
  // type, so the compiler would not notice if they were swapped.
  return create_engine<qz_lx_sfnr_chroma_engine>(__func__, ops, input, noise_map, output, tuning,
                                                 gain_in_256ths);
}

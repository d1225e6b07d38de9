// From tuning bytes and gains to the settings of the algorithms.
#include "ull/config.h"

#include <algorithm>
#include <limits>

namespace {

// Turns tuning bytes and gains into settings in two stages. qz_lx_config_ull_v1 stores what the
// tuning record and the runtime parameters give, including offsets that map a byte from 0 to 255
// linearly to -50 to 50. qz_lx_set_algo_params then works on a copy of the stored algorithms and
// derives the epsilons from the noise at the total gain.
float offset_of(uint8_t denoising) { return denoising * 100.0f / 255 - 50; }

// Clamps first, since converting a double outside the range of int32_t is undefined.
int32_t epsilon_of(double level) {
  return int32_t(std::clamp<double>(level, INT32_MIN, INT32_MAX));
}

}  // namespace

qz_lx_err qz_lx_ull_v1_init_config(qz_lx_ull_config* config) {
  LX_CHECK(config, QZ_LX_ERR_BAD_ARGUMENT, QZ_LX_ULL_V1, "NULL pointer passed as an argument");
  *config = {};
  return QZ_LX_ERR_NONE;
}

qz_lx_err qz_lx_ull_v1_release_config(qz_lx_ull_config* config) {
  return config ? QZ_LX_ERR_NONE : QZ_LX_ERR_BAD_ARGUMENT;
}

qz_lx_err qz_lx_config_ull_v1(const qz_lx_ull_data& data, const qz_lx_runtime_params& params,
                              qz_lx_ull_config& config) {
  config.frames_to_ignore = params.frames_to_ignore;
  config.runtime_copy = params;
  config.noise = data.noise;
  config.total_gain = params.gain_a * params.gain_b;
  // Negated so that NaN, which fails every comparison, is refused too.
  if (!(config.total_gain >= 0)) return QZ_LX_ERR_BAD_ARGUMENT;

  // Byte 0 gives 1.7 and byte 255 gives 1.0, so more strength means a smaller factor.
  config.algorithms.deghost_params.deghost_factor = data.deghost_strength * -0.7f / 255 + 1.7f;
  apply_strengths({data.luma_denoising, data.chroma_denoising, data.enhancement_strength}, 14.9f,
                  config.algorithms.sce);
  config.luma_offset = offset_of(data.luma_denoising);
  config.chroma_offset = offset_of(data.chroma_denoising);
  return QZ_LX_ERR_NONE;
}

ull_algo_params qz_lx_set_algo_params(const qz_lx_ull_config& config, int frame_count) {
  ull_algo_params params = config.algorithms;
  if (config.runtime_copy.gain_b >= 3 || frame_count == 1) {
    LX_LOG(INFO, QZ_LX_ULL_V1, "SCE fallback");
    params.sce.gce_y_high = gce_y_high_off;
  }

  // An infinite gain passes the earlier check. Capped, it cannot become NaN when multiplied by a
  // slope of 0.
  const double gain = std::min(config.total_gain, std::numeric_limits<float>::max());
  const double noise = config.noise.slope() * gain + config.noise.offset();
  std::fill_n(params.luma_noise_levels.level.begin(), frame_count, noise * 256);

  const double level = params.luma_noise_levels.level[0];
  params.mfnr_luma_filter.epsilon = params.mfnr_chroma_filter.epsilon = epsilon_of(level);
  // With a level of 40 and an offset of -50 the sum is -10, and the epsilon becomes 2.
  params.pf_luma_filter.epsilon = std::max(epsilon_of(config.luma_offset + level), 2);
  params.pf_chroma_filter.epsilon = std::max(epsilon_of(config.chroma_offset + level), 2);
  params.sce.chroma_epsilon = params.pf_chroma_filter.epsilon;
  return params;
}

// The defaults of the HDR configuration, and what each tuning byte does to it.
#include "hdr/config.h"

namespace {

// From `lowest` at 0 to `highest` at 255.
float spread(uint8_t byte, float lowest, float highest) {
  return qz_lx_interp_linear(0, 255, lowest, highest, byte);
}

}  // namespace

// Resets everything first, so a gamma table set earlier is dropped too. The chroma defaults cannot
// fail here, since two stages make three frames, which is in range.
qz_lx_err qz_lx_hdr_init_config_v2(qz_lx_hdr_config* config) {
  if (!config) return QZ_LX_ERR_BAD_ARGUMENT;
  *config = {};
  // Only the signs count.
  config->deghost_configs = {qz_lx_deghost_default_config(-2), qz_lx_deghost_default_config(2)};
  (void)qz_lx_chroma_blend_default_config(config->chroma_stages);
  return QZ_LX_ERR_NONE;
}

qz_lx_err qz_lx_hdr_uninit_config_v2(qz_lx_hdr_config* config) {
  return config ? QZ_LX_ERR_NONE : QZ_LX_ERR_BAD_ARGUMENT;
}

// Needs a config that already holds its defaults, because the width of the chroma ramp is counted
// back from the stored `ramp_end`. Only the first chroma stage is tuned.
void qz_lx_hdr_tune(const qz_lx_hdr_data& data, qz_lx_hdr_config& config) {
  qz_lx_deghost_tune_luma(data.dg_luma_thr, config.deghost_configs);
  qz_lx_deghost_tune_chroma(data.dg_chroma_thr, config.deghost_configs);
  config.luma.highlights_weight = spread(data.luma_highlights, 0, 1);
  // One byte moves both knees. The low one ends at 192 and the high one starts at 208, so they
  // cannot cross.
  config.luma.mid_tones_knee_low = int32_t(spread(data.luma_mid_tones, 152, 192));
  config.luma.mid_tones_knee_high = int32_t(spread(data.luma_mid_tones, 208, 288));
  config.luma.shadows_weight = spread(data.luma_shadows, 0, 1);
  // The cast truncates, so only a byte of 255 reaches 32.
  config.sharpness = int32_t(spread(data.luma_sharpness, 0, 32));
  qz_lx_chroma_tune_highlights_sat(data.chroma_highlights_sat, config.chroma_stages[0]);
  qz_lx_chroma_tune_transient_width(data.chroma_transient_width, config.chroma_stages[0]);
}

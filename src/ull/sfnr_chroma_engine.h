// The engine that runs SFNR-UV, and the way from its tuning and the gain to its settings.
#pragma once

#include "base/engine.h"
#include "ull/sfnr_chroma.h"

struct qz_lx_sfnr_chroma_tuning {
  uint8_t chroma_nr_strength;
  uint8_t enhancement_strength;
  noise_model noise;
};

constexpr qz_lx_sfnr_chroma_settings qz_lx_init_sfnr_chroma_settings() { return {}; }

// Both scale what they find in the settings. The second also makes up for the averaging by which
// the grid lowers the noise, and logs the result.
void qz_lx_tune_sfnr_chroma(const qz_lx_sfnr_chroma_tuning& tuning,
                            qz_lx_sfnr_chroma_settings& settings);
void qz_lx_sfnr_chroma_apply_runtime_settings(const qz_lx_sfnr_chroma_tuning& tuning,
                                              uint32_t gain_in_256ths,
                                              qz_lx_sfnr_chroma_settings& settings);

// From NV12 to yuv420, by the noise map of WFB. All five stay the caller's. Every run reads them
// anew, but for the two strengths, which init reads.
owned_engine qz_lx_sfnr_chroma_create_cpu(const qz_frame* input, const qz_lx_matrix* noise_map,
                                          const qz_frame* output,
                                          const qz_lx_sfnr_chroma_tuning* tuning,
                                          const uint32_t* gain_in_256ths);

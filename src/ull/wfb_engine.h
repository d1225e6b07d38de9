// The engine that runs WFB, and the way from its tuning and the gain to its settings.
#pragma once

#include "base/engine.h"
#include "ull/wfb.h"

struct qz_lx_wfb_tuning {
  uint8_t deghost_strength;  // the higher, the more counts as motion
  noise_model noise;
};

constexpr qz_lx_wfb_settings qz_lx_init_wfb_settings() { return {}; }

// The first scales the thresholds. The second sets the variance, and logs the result. It multiplies
// `noise_threshold` by the blocks' number of pixels, which the merge divides it by, and by the
// square of the model's factor. With the built-in noise that is 0 near a gain of 8, where nothing
// is merged.
void qz_lx_tune_wfb(const qz_lx_wfb_tuning& tuning, qz_lx_wfb_settings& settings);
void qz_lx_wfb_apply_runtime_settings(const qz_lx_wfb_tuning& tuning, uint32_t gain_in_256ths,
                                      qz_lx_wfb_settings& settings);

// The frames are NV12. The noise map has a variance for each block of the grid, whole or not. All
// five stay the caller's. Every run reads them anew, but for the strength, which init reads.
owned_engine qz_lx_wfb_create_cpu(const std::span<const qz_frame>* inputs, const qz_frame* output,
                                  qz_lx_matrix* noise_map, const qz_lx_wfb_tuning* tuning,
                                  const uint32_t* gain_in_256ths);

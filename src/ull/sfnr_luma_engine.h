// SFNR-Y as an engine, and the way from its tuning to its settings.
#pragma once

#include "base/engine.h"
#include "ull/integer_matrix.h"
#include "ull/sfnr_luma.h"

struct qz_lx_sfnr_luma_tuning {
  uint8_t luma_nr_strength;
  uint8_t enhancement_strength;  // has no effect here
};

void qz_lx_init_sfnr_luma_settings(qz_lx_sfnr_luma_settings& settings);

// Scales the settings by the strength, and logs them.
qz_lx_err qz_lx_tune_sfnr_luma(const qz_lx_sfnr_luma_tuning* tuning,
                               qz_lx_sfnr_luma_settings& settings);

// Between nv12 or raw frames of one size. The chroma is copied; that of a raw input is zero. The
// engine keeps the pointers, and reads the tuning in its init.
owned_engine qz_lx_sfnr_luma_create_cpu(const qz_frame* input, const qz_lx_matrix* noise_map,
                                        const qz_frame* output,
                                        const qz_lx_sfnr_luma_tuning* tuning);

// What steers an HDR composition on any target, and the tuning record that adjusts it.
#pragma once

#include <array>

#include "hdr/chroma_stage.h"
#include "hdr/deghost_config.h"
#include "hdr/luma_weights.h"
#include "lx.h"

// The payload of tuning record 708, with the values that hold where there is none.
struct qz_lx_hdr_data {
  uint16_t hdr_level = 1;  // 0: the middle frame is copied, and nothing composed
  uint8_t dg_luma_thr = 145;
  uint8_t dg_chroma_thr = 145;
  uint8_t luma_highlights = 255;
  uint8_t luma_mid_tones = 153;
  uint8_t luma_shadows = 153;
  uint8_t luma_sharpness = 0;
  uint8_t chroma_highlights_sat = 195;
  uint8_t chroma_transient_width = 95;
};
static_assert(sizeof(qz_lx_hdr_data) == 10);

constexpr int hdr_frame_count = 3;
constexpr int hdr_pair_count = 2;  // the dark frame and the bright one, each with the middle one

// A plain value, complete after qz_lx_hdr_init_config_v2.
struct qz_lx_hdr_config {
  std::array<qz_lx_deghost_config, hdr_pair_count> deghost_configs;
  qz_lx_luma_config luma;
  std::array<qz_lx_chroma_stage, hdr_pair_count> chroma_stages;
  int32_t sharpness = 0;          // 0 to 32: sharpened levels are taken (16 + sharpness) / 16 times
  int32_t sharpening_levels = 4;  // the finest of the pyramid

  // The host's, for the compose call that runs.
  uint32_t gamma_count = 0;
  const uint16_t* gamma_table = nullptr;
};

// Operations of the versions' tables; QZ_LX_ERR_BAD_ARGUMENT for null. The first writes the
// defaults, and the second finds nothing to release.
qz_lx_err qz_lx_hdr_init_config_v2(qz_lx_hdr_config* config);
qz_lx_err qz_lx_hdr_uninit_config_v2(qz_lx_hdr_config* config);

void qz_lx_hdr_tune(const qz_lx_hdr_data& data, qz_lx_hdr_config& config);

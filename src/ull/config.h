// The tuning record of ULL, and what steers one call of its version 1 on any target.
#pragma once

#include "ull/mfnr.h"
#include "ull/noise.h"
#include "ull/sce_settings.h"

constexpr uint16_t ull_record = 707;

// The payload of that tuning record. Each version has its own values for where there is none.
struct qz_lx_ull_data {
  uint16_t ULL_Level;  // 0: the first frame is copied, and nothing composed
  uint8_t deghost_strength;
  uint8_t luma_denoising;
  uint8_t chroma_denoising;
  uint8_t enhancement_strength;
  noise_model noise;
};
static_assert(sizeof(qz_lx_ull_data) == 10);

// What follows the merge: contrast enhancement, unless a test chooses another. With any other value
// the picture is copied.
enum ull_post_mode : int32_t {
  ull_post_pf = 1,       // the guided filter
  ull_post_sce = 2,      // contrast enhancement
  ull_post_sce_qve = 3,  // the same as the image processing unit computes it
  ull_post_dhz = 4,      // nothing, not even the copy
};

// A composition sets these epsilons anew, too.
struct ull_algo_params : mfnr_params {
  qz_lx_guided_filter_params pf_luma_filter = {.scale_shift = 1,
                                               .radius = 1,
                                               .epsilon = 40,
                                               .detail_enable = 1,
                                               .detail_high = 8,
                                               .detail_gain = 2};
  qz_lx_guided_filter_params pf_chroma_filter = {.scale_shift = 1, .radius = 1, .epsilon = 120};
  qz_lx_sce_settings sce = qz_lx_sce_default_settings;
};

struct qz_lx_ull_config {
  const int32_t* frames_to_ignore = nullptr;
  int32_t post_mode = ull_post_sce;
  ull_algo_params algorithms;  // before the noise of the burst is known
  float total_gain = 0;
  qz_lx_runtime_params runtime_copy = {};
  // Of epsilons from the noise level. The first changes only ull_post_pf, the second also the
  // contrast enhancement.
  float luma_offset = 0;
  float chroma_offset = 0;
  noise_model noise = {};
};

// Operations of the targets' tables; QZ_LX_ERR_BAD_ARGUMENT for null. The first writes the
// defaults, and the second finds nothing to release.
qz_lx_err qz_lx_ull_v1_init_config(qz_lx_ull_config* config);
qz_lx_err qz_lx_ull_v1_release_config(qz_lx_ull_config* config);

// QZ_LX_ERR_BAD_ARGUMENT for a total gain that is negative or no number.
qz_lx_err qz_lx_config_ull_v1(const qz_lx_ull_data& data, const qz_lx_runtime_params& params,
                              qz_lx_ull_config& config);

// For a merge of so many frames.
ull_algo_params qz_lx_set_algo_params(const qz_lx_ull_config& config, int frame_count);

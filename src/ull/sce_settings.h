// What steers SCE, the enhancement of contrast: its settings, and how tuning and the sensor's gain
// adjust them.
#pragma once

#include <cstdint>

#include "lx.h"
#include "util/plane.h"

// A scale is a shift: 1 filters at half the resolution. The processor's filters read the epsilons
// and `de_thr_high`; those of the image processing unit read the fields named `linear` instead.
// Those marked "tuned" are set anew for every composition, which never reads their values here.
struct qz_lx_sce_settings {
  // The filter that parts the picture into local details and a local background.
  int32_t local_scale = 1;
  int32_t local_radius = 2;
  int32_t local_epsilon = 655;
  int32_t local_linear_g0 = 157;
  int32_t local_linear_g1 = 157;
  int32_t local_linear_thr0 = 0;
  int32_t local_linear_thr1 = 4096;

  // The filter that parts this into global details and a global background.
  int32_t global_scale = 3;
  int32_t global_radius = 5;
  int32_t global_epsilon = 65;
  int32_t global_linear_g0 = 300;
  int32_t global_linear_g1 = 300;
  int32_t global_linear_thr0 = 0;
  int32_t global_linear_thr1 = 4096;

  // Global contrast enhancement: a logarithmic curve for the background.
  float gce_y_high = 0.9f;  // where it joins the identity, of 1
  float gce_p = 0.3f;       // tuned: the smaller, the more it lifts the shadows

  // Middle detail enhancement: a gain for the global details, which spares highlights.
  int32_t highlights_thr = 204;
  int32_t mde_downscale = 8;
  int32_t mde_box_radius = 1;
  int32_t mde_erosion = 1;

  // Detail enhancement: a gain for the local details, which grows with their deviation.
  int32_t de_downscale = 8;
  int32_t de_radius = 2;
  float de_thr_high = 2;            // tuned: the deviation that earns the full gain
  int32_t de_linear_thr_high = 20;  // tuned
  float de_max_gain = 2;            // tuned

  int32_t chroma_denoise = 1;
  int32_t chroma_scale = 1;  // only logged
  int32_t chroma_radius = 1;
  int32_t chroma_epsilon = 120;    // tuned
  int32_t chroma_linear_g0 = 512;  // tuned
  int32_t chroma_linear_g1 = 512;  // tuned
  int32_t chroma_linear_thr0 = 0;
  int32_t chroma_linear_thr1 = 4096;
  float chroma_sat = 0.58f;  // the share of the luma's gain that the chroma follows

  int32_t roi_ratio = 4;  // tiles along a side of the picture; a remainder makes one more
};

inline constexpr qz_lx_sce_settings qz_lx_sce_default_settings = {};

// The `gce_y_high` of a curve that lifts nothing.
constexpr float gce_y_high_off = 0.004f;

// Each 0 to 255.
struct qz_lx_sce_tuning {
  int32_t luma_nr_strength;
  int32_t chroma_nr_strength;
  int32_t enhancement_strength;
};

struct qz_lx_sce_runtime {
  int32_t sce_fallback;  // switches the curve off
  int32_t chroma_denoise;
  int32_t chroma_epsilon;
  int32_t roi_ratio;  // negative: as it was
  uint8_t gain;       // the sensor's: the higher, the less the curve lifts
};

// The strongest denoising raises `de_thr_high` from 1 by `de_thr_range`.
void apply_strengths(const qz_lx_sce_tuning& tuning, float de_thr_range,
                     qz_lx_sce_settings& settings);

// The steps from tuning and gain to the engine's settings. A null pointer leaves them alone, and is
// logged as an error. So is a strength out of range, which is QZ_LX_ERR_INTERNAL.
qz_lx_err sce_tune(qz_lx_sce_settings& settings, const qz_lx_sce_tuning* tuning);
void sce_runtime_settings(qz_lx_sce_settings& settings, const qz_lx_sce_runtime* runtime);

// Whether more than 5% of the luma is at most 10, more than half at most 35, and more than 95% at
// most 80. False if it cannot be counted.
bool qz_lx_sce_is_scene_dark(plane<const uint8_t> luma);

// The `gce_p` of such a scene.
constexpr float gce_p_of_dark_scenes = 0.1f;

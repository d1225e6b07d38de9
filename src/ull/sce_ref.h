// A model of the contrast enhancement that the image processing unit runs, in its integers. Only
// tests run it; the unit's arguments take its parameters.
#pragma once

#include <array>

#include "kit/core/status.h"
#include "ull/sce_settings.h"
#include "util/plane.h"

// How much of a sample's difference from the local mean a filter keeps, of 4096: the local
// deviation times min(g0 + (g1 - g0) * mean, 4096), held to thr0 ... thr1. Each is 0 to 32767.
struct sce_linear_words {
  int32_t g0, g1, thr0, thr1;
};

// What the unit's firmware is told. Its scales and radii are fixed, whatever the settings say.
struct sce_ref_params {
  sce_linear_words local, global, chroma;
  int32_t highlights_thr;
  int32_t de_linear_thr_high;
  int32_t de_max_gain;    // with 11 fraction bits
  int32_t de_gain_slope;  // de_max_gain / de_linear_thr_high, likewise
  int32_t chroma_sat;     // with 10 fraction bits
  int32_t chroma_offset;  // (1 - chroma_sat) / chroma_sat, likewise
  std::array<uint16_t, 256> gce_curve, gce_gain, reciprocal;  // by luma: see sce_tables.h

  // The model's own: tiles along a side of the luma. They bound its memory and change no result.
  int32_t roi_ratio = 4;
};

sce_ref_params sce_ref_params_of(const qz_lx_sce_settings& settings);

// Enhances a 4:2:0 picture of any size into another one. Without memory for the luma, that is
// copied as it is; without memory for the chroma, the status is rukStsErr.
ruk_status run_sce_ref(const sce_ref_params& params, yuv_planes<const uint8_t> src,
                       yuv_planes<uint8_t> dst);

// The same from the settings.
ruk_status qz_lx_sce_qve_ref(const qz_lx_sce_settings& settings, yuv_planes<const uint8_t> src,
                             yuv_planes<uint8_t> dst);

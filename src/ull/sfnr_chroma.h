// SFNR-UV, the spatial noise reduction of the chroma: a bilateral filter on a coarser grid, guided
// by luma and chroma together.
#pragma once

#include "base/status.h"
#include "ull/noise.h"

struct qz_lx_sfnr_chroma_settings {
  int32_t ds_ratio = 2;                                    // from chroma to grid; at least 2
  int32_t var_ds_ratio = qz_lx_wfb_get_downscale_ratio();  // at least 4 * ds_ratio
  int32_t filter_radius = 3;

  // How far a neighbour may be in place, luma and chroma: in deviations of the noise there.
  float sigma_d = 500;
  float sigma_y = 5;
  float sigma_uv = 2.5f;

  // The negative weight of a neighbour that differs. It fades within these widths of black.
  float edge_enhancement = 0.1f;
  float edge_sigma_y = 1;
  float edge_sigma_uv = 0.2f;
};

// From an NV12 frame to a yuv420 frame of its size, whose sides are even; the luma is copied. A
// failure writes nothing.
qz_lx_algo_status qz_lx_sfnr_chroma_run(const qz_lx_sfnr_chroma_settings& settings,
                                        const qz_frame& input, plane<const float> noise_map,
                                        const qz_frame& output);

// WFB, the merge of a registered burst: each frame is averaged into the base frame where a coarse
// grid shows no motion between the two.
#pragma once

#include <array>
#include <span>

#include "base/status.h"
#include "ull/noise.h"

struct qz_lx_wfb_settings {
  int32_t base_frame = 0;
  int32_t downscale_ratio = qz_lx_wfb_get_downscale_ratio();  // of the grid; at least 4

  // How much of a difference is put down to noise, and how much to texture within a small box.
  float noise_threshold = 8;
  float shift_threshold = 0.5f;
  int32_t shift_threshold_width = 3;

  // The windows that clean a mask: its majority, erosion and dilation (both odd), and softening.
  int32_t median_width = 3;
  int32_t min_width = 9;
  int32_t max_width = 7;
  int32_t box_width = 3;

  float noise_variance = 0.0001f;  // of a sample of one frame

  // These change only the noise map.
  float temporal_nr_strength = 0.15f;  // at 0 the mean of n frames is said to keep 1 / n of it
  float radial_noise_gain = 0;         // only tests change this and the next
  std::array<float, 17> luma_noise_lut = {1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1};
};

// Merges 1 to 255 NV12 frames into another; all have one size, whose sides are even. The noise map
// is given the size of the grid, and without data nothing more is done. Otherwise it has room for
// that size, and receives the variance of the noise that is left. A failure writes neither samples
// nor variances.
qz_lx_algo_status qz_lx_wfb_run(const qz_lx_wfb_settings& settings,
                                std::span<const qz_frame> frames, const qz_frame& output,
                                qz_lx_matrix& noise_map);

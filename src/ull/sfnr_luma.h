// SFNR-Y, the spatial noise reduction of luma. Each pixel becomes a mix of itself, of the mean
// along the flattest line through it and of the mean of the box around it, as their deviations
// compare with the noise there.
#pragma once

#include "base/status.h"
#include "util/plane.h"

// Deviations and noise are those of samples from 0 to 1.
struct qz_lx_sfnr_luma_settings {
  int32_t radius;       // of the box and of the lines
  int32_t num_pyr_lvl;  // only logged
  float nr_boost;       // a factor of the noise
  int32_t lnorm;        // deviations are 2: variances, 1 (only in tests): mean distances
  // The share of the noise that is taken from a deviation, and the limits of what a pixel keeps of
  // itself against the line and against the box.
  float var_coeff_offset;
  float var_thr_min_dir, var_thr_max_dir;
  float var_thr_min_avg, var_thr_max_avg;
  int32_t gain_dir;  // the slope from the box to the line
  // The scale and the offset of the test for a pixel that stands out from its box.
  float detail_thr, detail_level_offset;
  int32_t use_aux_dirs;     // eight lines in place of four
  int32_t noise_map_ratio;  // pixels along a block of the noise map
};

// `noise_map` holds a variance for each block. `dst` is of the size of `src`, and is the same
// pixels or does not overlap them. After a failure it is unwritten.
qz_lx_algo_status qz_lx_sfnr_luma_run(const qz_lx_sfnr_luma_settings& settings,
                                      plane<const uint8_t> src, plane<const float> noise_map,
                                      plane<uint8_t> dst);

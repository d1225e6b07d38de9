// What the deghosting knows of a pair of frames before it looks at their pixels: how the levels of
// the reference appear in the other exposure, and where either can be trusted.
#pragma once

#include <array>

#include "hdr/deghost_config.h"
#include "util/histogram.h"

// Of R, G and B, with cumulative tables of 28 bits.
using rgb_histograms = std::array<qz_lx_hist256, 3>;

// Of an nv12 or yuv420 frame, without an odd last row or column; any other format is
// rukStsBadArgErr.
ruk_status qz_lx_calc_deghost_rgb_cdf_qz(const qz_frame& frame, rgb_histograms& out);
// The same of a part alone, which starts at an even column and row.
ruk_status qz_lx_calc_deghost_rgb_cdf_qz(const qz_frame& frame, ruk_rect part, rgb_histograms& out);

// The same for an image of these two types, whose sides must be even. Only tests call it.
qz_lx_algo_status qz_lx_calc_deghost_rgb_cdf(const qz_lx_planar_image& image, rgb_histograms& out);

// From a difference to a ghost value: 0 at `low`, rising by gain / 2^shift to 255 at `high`.
struct ghost_ramp {
  int32_t low;
  int32_t high;
  int32_t gain;  // at most 8191
  int32_t shift;
};

constexpr int full_from = 250;    // compression blurs that a little
constexpr int nearly_full = 240;  // from here on a tone curve may be so flat that colours are lost

// The configuration, and what follows from it for a pair of frames.
struct qz_lx_deghost_params : qz_lx_deghost_config {
  uint8_t luts[3][256];  // R, G, B: from a level of the reference to the other frame's
  ghost_ramp luma_ramp;
  ghost_ramp chroma_ramp;
  level_range ref_bounds[3];    // well exposed in the reference, once that is matched
  level_range other_bounds[3];  // and in the other frame
  int32_t form;  // of the ghost maps' arithmetic on the reference target: 0 is the firmware's
};

qz_lx_deghost_params qz_lx_init_deghost_params(const qz_lx_deghost_config& config,
                                               const rgb_histograms& reference,
                                               const rgb_histograms& other, int32_t form = 0);

// Ends the bounds of a channel in both frames: at the end of its range, or at what that level of
// the reference becomes when matched, if that is lower.
void bound_highlights(qz_lx_deghost_params& params, int channel, int matched);

// Leads the last `count` entries of the three tables to `top`, so that white takes no tint.
void lead_to_grey(uint8_t (&luts)[3][256], int count, int top);

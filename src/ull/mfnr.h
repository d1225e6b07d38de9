// MFNR, multi-frame noise reduction: the weighted mean of a registered burst, and where things have
// moved the base frame, denoised by itself.
#pragma once

#include <array>
#include <span>

#include "base/status.h"
#include "ull/guided_filter_params.h"
#include "util/plane.h"

constexpr int mfnr_most_frames = 8;

struct qz_lx_noise_levels {
  std::array<double, mfnr_most_frames> level = {};  // of each frame
  float weight_scale = 0;  // how fast a frame's weight falls with its difference to the base frame
};

struct qz_lx_ghost_map_params {
  // Where the base frame weighs more than half of it lies a ghost. This acts in steps, since frames
  // weigh whole powers of e against the base frame: with two, all strengths from 87 on are alike.
  // What counts as a difference is up to tolerated_sums().
  double deghost_factor = 1.398;
  int32_t min_radius = 3;  // by which ghosts are widened, in blocks of 8 x 8 pixels
  int32_t box_radius = 2;  // and then softened
};

// A composition always sets the noise levels, the `deghost_factor` and the epsilons anew.
struct mfnr_params {
  qz_lx_noise_levels luma_noise_levels = {.weight_scale = 60};
  qz_lx_ghost_map_params deghost_params;
  qz_lx_guided_filter_params mfnr_luma_filter = {.scale_shift = 1, .radius = 1, .epsilon = 40};
  qz_lx_guided_filter_params mfnr_chroma_filter = {.scale_shift = 1, .radius = 1, .epsilon = 120};
};

// Merges 4:2:0 pictures of one size, the base frame first, into the second of them. The others are
// only read. Fewer than two are left as they are.
qz_lx_algo_status qz_lx_mfnr(const mfnr_params& params,
                             std::span<const yuv_planes<uint8_t>> frames);

// The weights with which the lumas of the three exposures are fused.
#pragma once

#include <span>

#include "base/status.h"
#include "util/scalar_math.h"

constexpr int luma_weight_bits = 13;  // of fraction
constexpr int32_t full_luma_weight = (1 << luma_weight_bits) - 1;

struct qz_lx_luma_config {
  float shadows_weight = 0.6f;       // the bright frame's share in the shadows
  float highlights_weight = 1.0f;    // the dark frame's in the highlights
  int32_t shadows_knee_low = 48;     // lumas of the middle frame between which the bright one
  int32_t shadows_knee_high = 96;    // fades out
  int32_t mid_tones_knee_low = 176;  // twice the lumas of the dark frame between which it fades in
  int32_t mid_tones_knee_high = 256;
};

// Indexed by luma, through y. tables[0] gives the weight of the dark frame at its own luma, and
// tables[1] the raw weight of the middle frame at that frame's.
struct qz_lx_luma_weights {
  qz_lx_lut tables[2];
};

// The other two weights of a pixel. The three are not normalised.
LX_INLINE constexpr int32_t middle_weight(int32_t dark, int32_t raw) {
  return qz_lx_round_shift(raw * (full_luma_weight - dark), luma_weight_bits);
}
LX_INLINE constexpr int32_t bright_weight(int32_t raw) { return full_luma_weight - raw; }

// QZ_LX_ALGO_BAD_ARGUMENT for any number of frames but 3.
qz_lx_algo_status qz_lx_weights_init(qz_lx_luma_weights& out, int frame_count,
                                     const qz_lx_luma_config& config);

// Looks the first plane of an 8-bit frame up in one of the tables, into a raw16 frame of its size.
ruk_status single_weight_compute(const qz_frame& in, const qz_lx_lut& table, const qz_frame& out);

// Builds the Gaussian pyramid of each input, and the weight of each of their samples in raw16
// frames of the same size. All six are pyramid frames for that depth and kernel. The result holds
// the bits of all failures.
ruk_status qz_lx_weights_compute(std::span<const qz_frame, 3> inputs, int levels, int kernel_size,
                                 std::span<const qz_frame, 3> pyramids,
                                 std::span<const qz_frame, 3> weights,
                                 const qz_lx_luma_weights& tables);

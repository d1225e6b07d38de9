// The weights with which the lumas of the three exposures are fused.
#pragma once

#include <array>

#include "base/status.h"
#include "util/plane.h"
#include "util/scalar_math.h"

constexpr int luma_weight_bits = 13;  // of fraction
constexpr int32_t full_luma_weight = (1 << luma_weight_bits) - 1;

// Tuning always sets all but the knees of the shadows, without a record to the values given here.
struct qz_lx_luma_config {
  float shadows_weight = 0.6f;       // the bright frame's share in the shadows
  float highlights_weight = 1.0f;    // the dark frame's in the highlights, and the room they get
  int32_t shadows_knee_low = 48;     // lumas of the middle frame between which the bright one
  int32_t shadows_knee_high = 96;    // fades out
  int32_t mid_tones_knee_low = 176;  // twice the lumas of the dark frame between which it fades in
  int32_t mid_tones_knee_high = 256;
};

// Indexed by luma: tables[0] gives the weight of the dark frame at its own, and tables[1] the raw
// weight of the middle frame at that frame's.
struct qz_lx_luma_weights {
  std::array<uint16_t, 256> tables[2];
};

// The other two weights of a pixel. The three are not normalised.
LX_INLINE constexpr int32_t middle_weight(int32_t dark, int32_t raw) {
  return qz_lx_round_shift(raw * (full_luma_weight - dark), luma_weight_bits);
}
LX_INLINE constexpr int32_t bright_weight(int32_t raw) { return full_luma_weight - raw; }

// QZ_LX_ALGO_BAD_ARGUMENT for any number of frames but 3.
qz_lx_algo_status qz_lx_weights_init(qz_lx_luma_weights& out, int frame_count,
                                     const qz_lx_luma_config& config);

// The weights of the three frames, at their top left, for all samples of the first two.
void qz_lx_weights_compute(plane<const uint8_t> dark, plane<const uint8_t> middle,
                           const qz_lx_luma_weights& tables,
                           const std::array<plane<uint16_t>, 3>& weights);

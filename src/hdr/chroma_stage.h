// The colours of the exposures are blended one after another. How much of a later one enters the
// running result follows a ramp over its brightness, the largest of a pixel's R, G and B.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "base/status.h"
#include "util/plane.h"

// Whose arithmetic converts, weighs and scales the colours.
enum class chroma_mode {
  firmware = 0,   // fixed point
  processor = 1,  // single precision
};

// Stage k is the ramp of frame k + 1. Weights are that frame's share, of 256.
struct qz_lx_chroma_stage {
  int32_t ramp_start;
  int32_t ramp_end;  // above the start
  int32_t weight_below;
  int32_t weight_above;
};

// The stages of a burst of one frame more: QZ_LX_ALGO_FAILED unless that makes 2 to 5.
// Tuning always sets the `ramp_start` and the `weight_above` of the first.
qz_lx_algo_status qz_lx_chroma_blend_default_config(std::span<qz_lx_chroma_stage> stages);

// The higher the byte, the less of a frame's highlights is taken, and the sooner its ramp starts.
void qz_lx_chroma_tune_highlights_sat(uint8_t value, qz_lx_chroma_stage& stage);
void qz_lx_chroma_tune_transient_width(uint8_t value, qz_lx_chroma_stage& stage);

// A stage with its ramp shortened to a power of two, so that a shift divides by its width.
struct qz_lx_chroma_segment {
  int32_t start;
  int32_t weight_below;
  int32_t weight_above;
  int32_t end;    // start + 2^shift
  int32_t slope;  // over the whole ramp
  int32_t shift;
};

// A segment for each stage.
void qz_lx_chroma_stages_to_segments(std::span<const qz_lx_chroma_stage> stages,
                                     qz_lx_chroma_segment* segments);

// The weight of each brightness.
using weight_table = std::array<uint8_t, 256>;

// In the firmware's arithmetic.
weight_table ramp_weights(const qz_lx_chroma_segment& segment);

// The weight of each pixel, over the size of `weights`.
void weigh(rgb_planes<const uint8_t> codes, const weight_table& table, plane<uint8_t> weights);

// Gives `fresh` its share of the running result, over the size of `dst`, which may be either.
void qz_lx_chroma_alpha_blend(plane<const uint16_t> fresh, plane<const uint16_t> running,
                              plane<const uint8_t> weights, plane<uint16_t> dst);

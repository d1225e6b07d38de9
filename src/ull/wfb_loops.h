// The pixel loops of wfb.h: the weighted mean of a row of all frames.
#pragma once

#include <cstdint>

#include "base/pixel_loop.h"

// After each step a sum is what a word of 16 bits would hold.
struct wfb_sums {
  float* values;
  int positions;
  int channels;  // 1 or 2 interleaved samples, which share the weight of their position
  int fraction_bits;
};

PIXEL_LOOP(void, wfb_begin_row, const wfb_sums& sums, const uint8_t* base);
PIXEL_LOOP(void, wfb_add_row, const wfb_sums& sums, const uint8_t* samples, const float* weights);
PIXEL_LOOP(void, wfb_finish_row, const wfb_sums& sums, const float* weight_sums, uint8_t* means);

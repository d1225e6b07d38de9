// The pixel loop of chroma_blend.h.
#pragma once

#include "util/plane.h"

struct chroma_blend_job {
  static constexpr int most_frames = 10;

  int frame_count;
  yuv_planes<const uint8_t> frames[most_frames];
  // Of each later frame, out of 256, by its brightest channel.
  uint8_t shares[most_frames - 1][256];
  plane<const uint8_t> luma;  // may be that of the output
  yuv_planes<uint8_t> output;
  const uint16_t* to_linear;  // 256 values that rise to at most 1023
  const uint16_t* to_code;    // 1024 values, of which the low byte counts
};

// Makes the chroma rows from `first` up to `last`, and their luma.
PIXEL_LOOP(void, qz_lx_chroma_blend_host_row, const chroma_blend_job& job, int first, int last);

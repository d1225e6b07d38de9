// Fuses the lumas of three exposures, detail by detail on their pyramids, so that no seam shows
// where one takes over from another. What the dark frame alone shows, such as the view from a
// window, gets room below white.
#pragma once

#include <array>

#include "hdr/luma_weights.h"
#include "util/plane.h"

struct qz_lx_lumaproc_params {
  int32_t levels;             // below the full size; at least 1
  int32_t sharpening_levels;  // so many of the finest are taken (16 + sharpness) / 16 times
  int32_t sharpness;
  uint8_t shadows = 0;  // up to 4/5 of this luma, none becomes darker than in the middle frame
};

// All four planes have one size, and `fused` is none of the frames.
ruk_status qz_lx_luma_processing_host(const std::array<plane<const uint8_t>, 3>& frames,
                                      plane<uint8_t> fused, const qz_lx_lumaproc_params& params,
                                      const qz_lx_luma_weights& weights);

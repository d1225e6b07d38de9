// The pixel loop of luma_blend.h.
#pragma once

#include "util/plane.h"

// The luma where highlights should end, by that of the dark frame: less turns skies grey, more
// turns pale walls white. What is bright even there has more room, lest the glow of a lamp be a
// flat disc. Were it given from less than 192 on, skies would turn white, too.
template <class Luma>
LX_INLINE Luma nearly_white(Luma dark) {
  const Luma glow = (dark - 192) >> 2;
  return 235 + (glow > 0 ? glow : 0);
}

// One level of the fusion.
struct fusion_level {
  plane<const uint8_t> frames[3];   // this level of their Gaussian pyramids
  plane<const uint8_t> coarser[3];  // the next one
  plane<const uint8_t> fused_coarser;
  plane<const uint8_t> highlights;  // of frame 0, as coarse; or null, and each pixel is its own
  plane<uint8_t> fused;
  const uint16_t* dark_weights;  // by the luma of frame 0, out of 8192
  const uint16_t* middle_weights;
  int detail_gain;  // in sixteenths
  uint8_t shadows;  // up to this luma, none becomes darker than in frame 1
};

// Makes the rows from `first` up to `last`.
PIXEL_LOOP(void, luma_blend_gauss_level_sse, const fusion_level& level, int first, int last);

// Gives the fused luma its colours, each pixel those of the exposures that show it well.
#pragma once

#include <span>

#include "hdr/chroma_stage.h"
#include "hdr/tone_lut.h"
#include "util/plane.h"

// Writes all three planes of `output` from 1 to 10 yuv420 frames and `luma`, which may be the
// output's own; all have one size. There is a segment for each frame after the first. An odd last
// row or column is not written. 0, or -1 for a frame that has no planes.
int qz_lx_chroma_blend_host(std::span<const qz_frame> frames, plane<const uint8_t> luma,
                            const qz_frame& output, const qz_lx_chroma_segment* segments,
                            const forward_lut& curve);

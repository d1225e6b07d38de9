// Gives the fused luma its colours as the reference target does, in the firmware's integers.
#pragma once

#include <span>

#include "hdr/chroma_stage.h"
#include "hdr/tone_lut.h"

// Writes all three planes of `output` from 1 to 10 yuv420 frames and `luma`, which may be the
// output's own; all have one size, of at least 2 x 2. There is a segment for each frame after the
// first. A failure, which is negative, leaves the output untouched.
//
// The processor's arithmetic, which only tests ask for, is that of qz_lx_chroma_blend_host. It
// leaves no dumps; an odd last row or column then gets `luma` as it is.
int qz_lx_chroma_blend(std::span<const qz_frame> frames, plane<const uint8_t> luma,
                       const qz_frame& output, const qz_lx_chroma_segment* segments,
                       const tone_luts& tone, chroma_mode mode = chroma_mode::firmware);

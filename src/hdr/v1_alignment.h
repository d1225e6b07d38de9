// Alignment in version 1: pyramids and their motions, and the warps onto the reference.
#pragma once

#include "hdr/exposure_pairs.h"

// Writes the motions of the pairs. A frame whose motion is not found is left out; whether one has
// moved too far is up to the composition.
ruk_status estimate_motions(const hdr_frames& frames, exposure_pairs& pairs);

// Warps a 4:2:0 picture, mirrored beyond its sides. Deghosting covers the mirrored part with the
// reference, but cannot where that is white.
ruk_status warp_onto_reference(yuv_planes<const uint8_t> picture, const qz_lx_motion& motion,
                               yuv_planes<uint8_t> aligned);

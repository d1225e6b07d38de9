// The motion of one frame against a reference, found from coarse to fine.
#pragma once

#include "registration/global_motion.h"

// 0, or 1 for a configuration that is out of range or asks for more levels than there are, where no
// point is left to sample, or without memory. A search that has begun leaves `motion` as far as it
// got, in the pixels of that level. The motion is always finite.
int qz_lx_estimate_frame_motion(const pyramid_levels<const uint8_t>& reference,
                                const pyramid_levels<const uint8_t>& frame,
                                const qz_lx_me_config& config, qz_lx_motion& motion);

// The motion of one frame against a reference, found from coarse to fine.
#pragma once

#include "registration/global_motion.h"

// Without a motion, `motion` is as far as the search got, but finite.
qz_lx_me_result qz_lx_estimate_frame_motion(const pyramid_levels<const uint8_t>& reference,
                                            const pyramid_levels<const uint8_t>& frame,
                                            const qz_lx_me_config& config, qz_lx_motion& motion);

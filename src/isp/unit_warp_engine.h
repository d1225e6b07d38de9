// The engine that has a frame warped by firmware, while its driver goes on.
#pragma once

#include "base/engine.h"
#include "isp/unit_memory.h"
#include "registration/motion.h"

// Init reads the size of `input`; each run reads the frame, which is mapped then, and `motion`, and
// warps the frame in its place. The identity runs no firmware. `output` is mapped work memory with
// the margins of a warp, or null for the engine to make its own.
owned_engine qz_lx_warp_create_qve(const qz_lx_context* ctx, const device_frame* input,
                                   const device_frame* output, const qz_lx_motion* motion);

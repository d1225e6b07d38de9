// The engine that warps a frame on the processor in place of the unit's firmware. It also
// computes nodes, in 1/16 pixel, and refuses a motion that has none.
#pragma once

#include "base/context.h"
#include "base/engine.h"
#include "registration/motion.h"

// What has no source is blended in from the frame as it was. With any other border mode, which only
// tests choose, the unit's first distortion correction is emulated, and the nearest pixel repeated.
constexpr int32_t warp_border_blended = 2;

struct qz_lx_warp_config {
  int32_t border_mode;
  int32_t warp_model;    // a qz_lx_me_model, for blended borders
  int32_t variant_mode;  // as qz_lx_warp_fw_variant takes it
};

// Input and output are NV12 frames of one size, and may be the same. Init reads that size; each
// start reads the frames and the motion anew. A start that fails leaves the output as it was.
owned_engine qz_lx_warp_create_ref(const qz_lx_context* ctx, const qz_frame* input,
                                   const qz_frame* output, const qz_lx_motion* motion,
                                   qz_lx_warp_config config);

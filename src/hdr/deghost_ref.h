// Deghosting on the reference target: what deghost.h does, in the integers of the firmware.
#pragma once

#include "base/status.h"
#include "hdr/deghost_params.h"
#include "util/plane.h"

// Writes `other` to `dst`, with the reference at that exposure in the place of its ghosts. With a
// selection mode of 1, the reference as it is takes the place of those that hide its highlights.
//
// All three are 4:2:0 pictures of one size, at least 2 x 2, and `dst` lies apart from the other
// two. QZ_LX_ALGO_NO_MEMORY means that nothing was begun, QZ_LX_ALGO_FAILED that a later step
// failed, as the selection does for a side below 256.
qz_lx_algo_status qz_lx_deghost_selection_blend(yuv_planes<const uint8_t> reference,
                                                yuv_planes<const uint8_t> other,
                                                yuv_planes<uint8_t> dst,
                                                const qz_lx_deghost_params& params);

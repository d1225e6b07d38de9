// Where a frame shows something else than the reference, as the reference target finds it.
#pragma once

#include "base/status.h"
#include "hdr/deghost_params.h"
#include "util/plane.h"

// Compares a frame with the reference at that frame's exposure. The maps run from 0 to 254 for a
// sure ghost: `luma_map` has the size of the frames, `chroma_map` half of it, rounded down.
// Fails only with QZ_LX_ALGO_NO_MEMORY, and has then written nothing.
qz_lx_algo_status qz_lx_deghost_maps(rgb_planes<const uint8_t> other,
                                     rgb_planes<const uint8_t> matched, plane<uint8_t> luma_map,
                                     plane<uint8_t> chroma_map, const qz_lx_deghost_params& params);

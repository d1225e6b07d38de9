// Multi-frame noise reduction of one plane, once the weights and the ghost map are known.
#pragma once

#include "ull/mfnr_weights.h"
#include "util/dumps.h"

// Merges plane `channel` (0 Y, 1 U, 2 V) of the frames into that of the second. Settings that the
// single-frame filter refuses give its code, rukStsBadArgErr. A failure writes nothing.
qz_lx_algo_status qz_lx_mfnr_core(const qz_lx_guided_filter_params& filter,
                                  std::span<const yuv_planes<uint8_t>> frames, int channel,
                                  const block_planes& weights, plane<const uint8_t> ghosts);

// Dumps a plane as the luma of a grey 4:2:0 picture, at level 1.
void log_plane(const dump_name& name, plane<const uint8_t> pixels);

// How much each frame of a burst counts, block by block, and where the base frame stands alone.
#pragma once

#include "ull/mfnr.h"
#include "util/owned_plane.h"

constexpr int mfnr_block_size = 8;  // the luma pixels along a side of a weight's block
constexpr int mfnr_weight_bits = 13;

// A plane for each frame, with a value for each block.
using block_planes = plane_stack<uint16_t>;

// A frame's weight falls exponentially with what it and the first frame differ by: with the mean
// square in luma, measured against the noise of the two, or with the square of the mean in luma or
// in chroma, measured against that of most blocks, whichever is worst. The weights of a block add
// up to 2^13, but for their rounding.
qz_lx_algo_status calculate_weights(const qz_lx_noise_levels& levels,
                                    std::span<const yuv_planes<uint8_t>> frames,
                                    const block_planes& weights);

// A ghost map is 2^7 where the frames agree and 0 where they do not.
constexpr int ghost_map_bits = 7;
constexpr uint8_t no_ghost = 1 << ghost_map_bits;

// Fails for a plane of weights that has only one row or column, which the kit does not enlarge.
qz_lx_algo_status qz_lx_ghost_map_weights(const qz_lx_ghost_map_params& params,
                                          plane<const uint16_t> base_weight, plane<uint8_t> ghosts);

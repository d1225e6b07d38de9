// How the motions of the exposures are estimated, and which pyramids that needs.
//
// Only tests hold the pyramids in slots; a composition keeps those of each pair by themselves (see
// exposure_pairs.h). First comes one for the reference and each enabled frame, in their order, then
// further ones of the reference. A frame that is sampled sparsely needs such a one to itself, since
// both histograms are clipped for it.
#pragma once

#include <optional>
#include <span>

#include "registration/global_motion.h"

// Writes a record for each frame of that size; frame 1 is the reference. Of three frames, frame 0
// is aligned to pyramid 1 and frame 2 to pyramid 3.
void qz_lx_hdr_alignment_config(int32_t width, int32_t height, std::span<qz_lx_me_config> configs);

struct reference_pyramids {
  int32_t ref_slot;       // of the reference's own
  int32_t pyramid_count;  // that and the further ones
};

// Writes each `ref_pyramid`. None unless exactly one frame is the reference.
std::optional<reference_pyramids> qz_lx_alignment_pyramid_indices(
    std::span<qz_lx_me_config> configs);

// Writes the levels of each slot's pyramid: 0, or 1 for more than 10 frames or for one that is
// searched on more levels than it has.
int qz_lx_alignment_pyramid_depths(std::span<const qz_lx_me_config> configs,
                                   std::span<int32_t> depths);

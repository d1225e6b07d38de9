// The first half of HDR on the processor: how the exposures lie against the reference, and their
// warps onto it.
#pragma once

#include "hdr/instance.h"
#include "registration/global_motion.h"
#include "util/histogram.h"

// Each other exposure is paired with the reference, and each side of a pair has a slot: the dark
// frame, the reference, the bright frame, the reference again.
struct exposure_pairs {
  static constexpr int slot_count = 2 * (hdr_frame_count - 1);

  // Of the post-views. Through its table a frame loses its exposure, and looks like its partner.
  std::array<qz_lx_hist256, slot_count> histograms;
  std::array<qz_lx_me_config, slot_count> configs;
  std::array<int32_t, slot_count> depths;
  std::array<qz_lx_motion, slot_count> motions;
};

// Writes the histograms of the three exposures: false on failure.
bool measure_exposures(const hdr_frames& post_views, exposure_pairs& pairs);

// Writes the configurations and depths for frames of the size, and fits the histograms to them.
bool configure_alignment(ruk_size size, exposure_pairs& pairs);

// Writes the motions of both pairs.
ruk_status estimate_motions(const hdr_frames& frames, exposure_pairs& pairs);

// Warps a 4:2:0 picture that goes on beyond its sides as in a mirror. That part shows where the
// reference is white, and so cannot tell what belongs there.
ruk_status warp_onto_reference(yuv_planes<const uint8_t> picture, const qz_lx_motion& motion,
                               yuv_planes<uint8_t> aligned);

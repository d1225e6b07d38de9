// How the other exposures lie against the reference: settings and estimates that both versions
// share.
#pragma once

#include "hdr/instance.h"
#include "registration/global_motion.h"
#include "util/histogram.h"

using exposure_histograms = std::array<qz_lx_hist256, hdr_frame_count>;

// The dark or the bright frame, with the reference as its partner.
struct exposure_pair {
  // Of the post-views, the reference's last. Through its table a frame loses its exposure, and
  // looks like its partner.
  qz_lx_hist256 histograms[2];
  qz_lx_me_config config;  // both pyramids have its search_levels, which are the same for each pair
  qz_lx_motion motion;     // the identity until it is found
  int32_t left_out;        // whether the reference stands in for the frame
};

using exposure_pairs = std::array<exposure_pair, hdr_pair_count>;

// The part of the post-views without the widest black edge. Programs leave such edges that align
// frames: they are black where a darker exposure is not, as no scene is.
ruk_rect inside_black_edges(const hdr_frames& post_views);

// Measures a part of the post-views. False on failure.
bool measure_exposures(const hdr_frames& post_views, ruk_rect part,
                       exposure_histograms& histograms);

// Makes the pairs for frames of the size. An exposure that shows nothing is left out, and one that
// lies on the wrong side of the reference.
void pair_exposures(ruk_size size, const exposure_histograms& histograms, exposure_pairs& pairs);

// Finds the motion of a pair on the pyramids of its two frames, or leaves its frame out.
qz_lx_me_result estimate_motion(const qz_frame& other, const qz_frame& reference,
                                exposure_pair& pair);

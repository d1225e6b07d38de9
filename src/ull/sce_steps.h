// The three weightings of SCE: a curve for the background, and a map of gains for each layer of
// details. What fails is logged under these names, the misspelt one included.
#pragma once

#include <optional>

#include "ull/coarse_planes.h"
#include "ull/sce_loops.h"
#include "ull/sce_settings.h"
#include "util/resize_plane.h"

// A logarithm up to `gce_y_high`, and the identity from there on.
std::optional<tone_curve> global_contrast_enhancement(const qz_lx_sce_settings& settings);

// Gains for a tile. They are found at a low resolution, and enlarged as they are used.
struct gain_map {
  coarse_planes planes;
  banded_enlargement enlarged;
};

// The pixels that the two steps below read around their tile.
inline int middle_detail_margin(const qz_lx_sce_settings& settings) {
  return settings.mde_downscale * (settings.mde_box_radius + settings.mde_erosion + 1);
}
inline int detail_margin(const qz_lx_sce_settings& settings) {
  return settings.de_downscale * (settings.de_radius + 1);
}

// For the global details: about 2 in the mid-tones, and 1 in black and around highlights.
ruk_status middle_detail_enchancement(const qz_lx_sce_settings& settings, const tone_curve& curve,
                                      plane<const uint16_t> background, gain_map& gains);

// For the local details: from 0 where they are mere noise to `de_max_gain`, by their deviation.
ruk_status detail_enhancement(const qz_lx_sce_settings& settings, const tone_curve& curve,
                              const sce_layers& layers, gain_map& gains);

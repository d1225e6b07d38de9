// The luma of SCE, one tile at a time.
#pragma once

#include "ull/guided_filter.h"
#include "ull/sce_steps.h"
#include "util/owned_plane.h"
#include "util/tiles.h"

// What a worker needs for the tiles of one picture.
class tile_enhancer {
 public:
  tile_enhancer(const qz_lx_sce_settings& settings, const tone_curve& curve, ruk_rect largest);
  explicit operator bool() const { return bool(layer_planes); }

  // Writes one tile of `dst`, or logs why not and leaves it alone.
  bool qz_lx_sce_roi(plane<const uint8_t> src, ruk_rect tile, plane<uint8_t> dst);

 private:
  std::optional<sce_layers> image_decomposition(plane<const uint8_t> src, ruk_rect tile);

  const qz_lx_sce_settings& settings;
  const tone_curve& curve;
  const qz_lx_guided_filter_params local_filter, global_filter;
  const int gain_margin;  // what the maps of gains read around a tile
  const tile_border border;
  const int grain;  // of the sides of a tile, as in guided_filter.h, but for all steps

  plane_stack<uint8_t, 5> layer_planes;  // a background takes two
  guided_filter_scratch filter_scratch;
  gain_map middle_gains, detail_gains;
};

// The luma is parted into a background and two layers of details, and put together again as
//
//   curve(background) + (local details * their gain + global details * theirs) * the curve's gain
#include "ull/sce_ref_luma.h"

#include <functional>

#include "base/log.h"
#include "ull/sce_ref_filters.h"

namespace {

constexpr int local_scale = 1, local_radius = 2;
constexpr int global_scale = 3, global_radius = 4;

// The gains of the details are found from one sample of each block, and have 11 fraction bits.
constexpr int block_shift = 3;
constexpr int block = 1 << block_shift;
constexpr int de_radius = 2;

// The blocks that their steps read around a tile: an erosion and a box filter, or two box filters,
// and one more to enlarge.
constexpr int mde_margin = 1 + 1 + 1;
constexpr int de_margin = 2 * de_radius + 1;

// The pixels around a tile for which the layers, the local background and the source are needed.
constexpr int layer_margin = block * std::max(mde_margin, de_margin);
constexpr int local_margin = layer_margin + edge_aware_margin(global_scale, global_radius);
constexpr tile_border border = {local_margin + edge_aware_margin(local_scale, local_radius)};

using tile_scratch = sce_ref_scratch<6>;

// The planes of a tile, each with room for the border around it.
struct tile_layers {
  sce_ref_plane local_details;   // at first the source
  sce_ref_plane global_details;  // at first the local background
  sce_ref_plane background;
  sce_ref_plane gce_gain;  // with 10 fraction bits
  sce_ref_plane middle_gain;
  sce_ref_plane detail_gain;
};

sce_ref_plane grown(sce_ref_plane tile, int margin = layer_margin) {
  return qz_lx_roi_shrink(tile, -margin);
}

template <class Rule, class... Source>
void transform_layer(sce_ref_plane dst, const Rule& rule, Source... sources) {
  transform_plane(grown(dst), rule, grown(sources)...);
}

void image_decomposition(const sce_ref_params& params, const tile_layers& tile,
                         const filter_rooms& rooms) {
  const sce_ref_plane source = tile.local_details, local_background = tile.global_details;
  edge_aware_filter_roi(edge_aware_params(local_scale, local_radius, params.local),
                        grown(source, local_margin), grown(local_background, local_margin), rooms);
  edge_aware_filter_roi(edge_aware_params(global_scale, global_radius, params.global),
                        grown(local_background), grown(tile.background), rooms);
  transform_layer(tile.local_details, std::minus(), source, local_background);
  transform_layer(tile.global_details, std::minus(), local_background, tile.background);
}

void global_contrast_enhancement(const sce_ref_params& params, const tile_layers& tile) {
  const auto gain = [&](int luma) { return params.gce_gain[luma]; };
  const auto curve = [&](int luma) { return params.gce_curve[luma]; };
  transform_layer(tile.gce_gain, gain, tile.background);
  transform_layer(tile.background, curve, tile.background);
}

// A gain of up to 2 in the middle tones, and of 1 at highlights and next to them.
void middle_detail_enhancement(const sce_ref_params& params, const tile_layers& tile,
                               const filter_rooms& rooms) {
  const sce_ref_plane low = decimate(tile.background, block_shift, mde_margin, rooms[0]);
  const sce_ref_plane luma = qz_lx_roi_shrink(low, 1);
  const sce_ref_plane gain = rooms[1].region(0, 0, luma.width, luma.height);
  generate_plane(gain, [&](int x, int y) {
    const auto brightest = [&](const int16_t* row) {
      return *std::max_element(row + x - 1, row + x + 2);
    };
    const int peak = std::max({brightest(luma[y - 1]), brightest(luma[y]), brightest(luma[y + 1])});
    return 2048 + (peak > params.highlights_thr ? 0 : times(luma[y][x], 255 - luma[y][x], 3));
  });
  enlarge(box_filter_isp_16s(gain, 1, rooms[2]), block_shift, tile.middle_gain);
}

// A gain that grows from 0 with the deviation that the local details will have under the curve:
// faint ones are noise.
void detail_enhancement(const sce_ref_params& params, const tile_layers& tile,
                        const filter_rooms& rooms) {
  const auto weigh = [](int detail, int gce_gain) { return times(detail, gce_gain, 10); };
  const auto gain = [&](int deviation) {
    const int rising = std::min(deviation, params.de_linear_thr_high) * params.de_gain_slope;
    return std::min(rising, params.de_max_gain);
  };
  const sce_ref_plane weighted = tile.detail_gain;
  transform_layer(weighted, weigh, tile.local_details, tile.gce_gain);
  const sce_ref_plane low =
      decimated_statistics(weighted, block_shift, de_margin, de_radius, rooms).deviation;
  transform_plane(low, gain, low);
  enlarge(low, block_shift, tile.detail_gain);
}

void output_recon(const tile_layers& tile, plane<uint8_t> dst) {
  generate_plane(dst, [&](int x, int y) {
    const int details = times(tile.local_details[y][x], tile.detail_gain[y][x], 11) +
                        times(tile.global_details[y][x], tile.middle_gain[y][x], 11);
    return std::clamp(tile.background[y][x] + times(details, tile.gce_gain[y][x], 10), 0, 255);
  });
}

ruk_size in_whole_blocks(ruk_size size) {
  return {int(round_up(size.width, block)), int(round_up(size.height, block))};
}

// Enhances the part of `src` from `corner` that is as large as `dst`.
void sce_roi(const sce_ref_params& params, plane<const uint8_t> src, ruk_point corner,
             plane<uint8_t> dst, const tile_scratch& scratch) {
  const auto [width, height] = in_whole_blocks(dst.size());
  const auto layer = [&](int index) {
    return scratch.planes[index].region(border.width, border.width, width, height);
  };
  const tile_layers tile = {layer(0), layer(1), layer(2), layer(3), layer(4), layer(5)};
  qz_lx_get_convert_roi(src, {corner.x, corner.y, width, height}, border, scratch.planes[0]);

  image_decomposition(params, tile, scratch.filter);
  global_contrast_enhancement(params, tile);
  middle_detail_enhancement(params, tile, scratch.filter);
  detail_enhancement(params, tile, scratch.filter);
  output_recon(tile, dst);
}

// Where tiles would be narrower than their border, one covers the plane.
ruk_size tile_size(ruk_size image, int roi_ratio) {
  const int ratio = std::max(roi_ratio, 1);
  const ruk_size tile = in_whole_blocks({image.width / ratio, image.height / ratio});
  return std::min(tile.width, tile.height) < border.width ? in_whole_blocks(image) : tile;
}

}  // namespace

void sce_ref_luma(const sce_ref_params& params, plane<const uint8_t> src, plane<uint8_t> dst) {
  const tile_grid grid = {src.size(), tile_size(src.size(), params.roi_ratio)};
  const auto make = [&] { return tile_scratch(border.around(grid.tile)); };
  const auto enhance = [&](const tile_scratch& scratch, int index) {
    const ruk_rect tile = grid[index];
    sce_roi(params, src, {tile.x, tile.y}, dst.region(tile), scratch);
  };
  if (platform::all_or_none(grid.count(), make, enhance)) return;
  LX_LOG(ERROR, SCE.as("sce_roi"), "Memory allocation failed.");
  LX_LOG(ERROR, SCE.as("qz_lx_sce_qve_ref"), "SCE failed.");
  copy_plane(src, dst);
}

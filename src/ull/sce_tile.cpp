// Two guided filters part a tile into a background and two layers of details. Only the tile and its
// two smoothed forms are kept whole: differences, curve and gains meet in one pass.
#include "ull/sce_tile.h"

#include "ull/sce_tile_dumps.h"

// Enhances the luma of a picture tile by tile. The constructor works out the border and the grain
// from the settings and sizes the planes for the largest tile. For each tile, qz_lx_sce_roi has a
// bordered copy smoothed twice, the second time from the first result, then builds two maps of
// gains and joins everything into the output. Planes, scratch and maps are overwritten by the next
// tile, so one object serves one tile at a time.
tile_enhancer::tile_enhancer(const qz_lx_sce_settings& settings, const tone_curve& curve,
                             ruk_rect largest)
    : settings(settings),
      curve(curve),
      local_filter{settings.local_scale, settings.local_radius, settings.local_epsilon},
      global_filter{settings.global_scale, settings.global_radius, settings.global_epsilon},
      gain_margin(std::max(middle_detail_margin(settings), detail_margin(settings))),
      border{local_filter.margin() + global_filter.margin() + gain_margin},
      grain(std::max({2 * settings.mde_downscale, 2 * settings.de_downscale,
                      guided_filter_grain(std::max(settings.local_scale, settings.global_scale))})),
      layer_planes(border.around(size_of(in_multiples(largest, grain)))) {}

// The layers of the tile, each with `gain_margin` around it.
std::optional<sce_layers> tile_enhancer::image_decomposition(plane<const uint8_t> src,
                                                             ruk_rect tile) {
  // Two neighbouring byte planes serve as one of 16-bit words: twice the step, the same width and
  // height. Hence the indices 1 and 3 below, with the source in 0.
  const auto background = [&](int index) {
    const auto [data, step, width, height] = layer_planes[index];
    const plane<uint16_t> words = {reinterpret_cast<uint16_t*>(data), 2 * step, width, height};
    return words.region(border.width, border.width, tile.width, tile.height);
  };
  // `margin` is how much of the result is wanted around the tile; the filter reads its own margin
  // beyond that. With margins of 8 (local), 16 (global) and 4 (gains) the border is 28: the first
  // pass reads 28 and yields 20, the second reads those 20 and yields 4.
  const auto smooth = [&](const qz_lx_guided_filter_params& filter, auto from, auto to,
                          int margin) {
    return qz_lx_guided_filter_roi(filter, qz_lx_roi_shrink(from, -margin),
                                   qz_lx_roi_shrink(to, -margin), filter_scratch);
  };
  const plane<uint8_t> source = qz_lx_get_roi(src, tile, border, layer_planes[0]);
  const plane<uint16_t> local = background(1), global = background(3);
  LX_CHECK(
      smooth(local_filter, source, local, gain_margin + global_filter.margin()) == QZ_LX_ALGO_OK,
      std::nullopt, QZ_LX_SCE, "Local background filtering failed!");
  LX_CHECK(smooth(global_filter, local, global, gain_margin) == QZ_LX_ALGO_OK, std::nullopt,
           QZ_LX_SCE, "Global background filtering failed!");
  return sce_layers{source, local, global};
}

bool tile_enhancer::qz_lx_sce_roi(plane<const uint8_t> src, ruk_rect tile, plane<uint8_t> dst) {
  const std::optional<sce_layers> layers = image_decomposition(src, in_multiples(tile, grain));
  LX_CHECK(layers, false, QZ_LX_SCE, "Image decomposition failed.");
  LX_CHECK(middle_detail_enchancement(settings, curve, layers->global_background, middle_gains) ==
               rukStsNoErr,
           false, QZ_LX_SCE, "Middle detail enhancement failed.");
  LX_CHECK(detail_enhancement(settings, curve, *layers, detail_gains) == rukStsNoErr, false,
           QZ_LX_SCE, "Detail enhancement failed.");

  // The first touch of `dst`, after the last check that can fail. It has the tile's own size, not
  // the multiples of the grain that the layers cover.
  const plane<uint8_t> out = dst.region(tile);
  banded_enlargement::each_band(out.height, [&](int first, int last) {
    sce_recombine(layers->band(first, last), curve, middle_gains.enlarged.band(first),
                  detail_gains.enlarged.band(first), out.band(first, last));
  });
  dump_sce_tile(*layers, curve, middle_gains.enlarged, detail_gains.enlarged, out);
  return true;
}

// The chroma is denoised, the luma enhanced tile by tile, and the chroma scaled by its gain.
#include "ull/sce.h"

#include "ull/sce_tile.h"

namespace {

// The first plane that fails ends the work, so `dst.v` may be left unwritten. The caller then
// gives up on the whole picture.
bool chroma_denoising(const qz_lx_sce_settings& settings, yuv_planes<const uint8_t> src,
                      yuv_planes<uint8_t> dst) {
  const qz_lx_guided_filter_params params = {.radius = settings.chroma_radius,
                                             .epsilon = settings.chroma_epsilon};
  LX_CHECK(qz_lx_guided_filter(params, src.u, dst.u) == QZ_LX_ALGO_OK &&
               qz_lx_guided_filter(params, src.v, dst.v) == QZ_LX_ALGO_OK,
           false, QZ_LX_SCE, "Chroma denoising failed");
  return true;
}

// False if a tile is missing, which would show among those that are lifted.
bool enhance_luma(const qz_lx_sce_settings& settings, const tile_grid& grid,
                  plane<const uint8_t> src, plane<uint8_t> dst) {
  const std::optional<tone_curve> curve = global_contrast_enhancement(settings);
  LX_CHECK(curve, false, QZ_LX_SCE.as("qz_lx_sce_roi"), "Global contrast enhancement failed.");
  const auto make_enhancer = [&] { return tile_enhancer(settings, *curve, grid[0]); };
  // Tiles may run at once, hence the atomic. A failed tile does not stop the rest; the caller
  // replaces the whole luma afterwards.
  std::atomic<bool> whole = true;
  const auto enhance = [&](tile_enhancer& enhancer, int index) {
    if (!enhancer.qz_lx_sce_roi(src, grid[index], dst)) whole = false;
  };
  LX_CHECK(platform::all_or_none(grid.count(), make_enhancer, enhance), false,
           QZ_LX_SCE.as("qz_lx_sce_roi"), "Memory allocation failed.");
  return whole;
}

// Solves gain = saturation * luma gain + 1 - saturation for the form (luma gain + offset) * slope.
// A saturation of 0.5 gives an offset of 4096 and a slope of 2048, so luma that doubles (8192)
// scales the chroma by 6144 / 4096 = 1.5. Both words fit 16 bits for a saturation between 1/9 and
// 8, exclusive.
void scale_chroma(float saturation, plane<const uint8_t> luma_before, yuv_planes<uint8_t> picture) {
  const chroma_gain_line line = {.offset = int16_t(int32_t(4096 * ((1 - saturation) / saturation))),
                                 .slope = int16_t(4096 * saturation)};
  parallel_bands(picture.u.size(), heavy_work, [&](int first, int last) {
    qz_lx_sce_chroma_gain_rows(luma_before, picture, line, first, last);
  });
}

}  // namespace

// The two lumas need separate memory: the chroma's gain compares `src.y` with the finished
// `dst.y`, and would find no change if they were one plane.
ruk_status qz_lx_sce(const qz_lx_sce_settings& given, yuv_planes<const uint8_t> src,
                     yuv_planes<uint8_t> dst) {
  qz_lx_sce_settings settings = given;
  const auto part_of = [&](int side) {
    // A ratio below 1 counts as 1, and a side shorter than the ratio still gives tiles of one
    // pixel. A width of 1000 with a ratio of 4 gives 250.
    return std::max(side / std::max(settings.roi_ratio, 1), 1);
  };
  const tile_grid grid = {src.y.size(), {part_of(src.y.width), part_of(src.y.height)}};
  LX_CHECK(grid.count() > 0, rukStsSizeErr, QZ_LX_SCE, "ROI matrix allocation failed");

  if (settings.chroma_denoise) {
    LX_CHECK(chroma_denoising(settings, src, dst), rukStsErr, QZ_LX_SCE,
             "Chroma denoising failed.");
  } else {
    copy_plane(src.u, dst.u);
    copy_plane(src.v, dst.v);
  }
  // This has to precede enhance_luma, which derives its tone curve from `gce_p`. Only the local
  // copy of the settings changes.
  if (qz_lx_sce_is_scene_dark(src.y)) {
    LX_LOG(INFO, QZ_LX_SCE, "The scene is dark enough to boost SCE's GCE parameter.");
    settings.gce_p = gce_p_of_dark_scenes;
  }
  if (!enhance_luma(settings, grid, src.y, dst.y)) {
    LX_LOG(ERROR, QZ_LX_SCE.as(""), "SCE failed.");
    copy_plane(src.y, dst.y);
  }
  // Comes last, as it works in place on the chroma put into `dst` above and needs the final luma.
  // After a copied luma the gain is about 1 wherever the luma is not 0.
  scale_chroma(settings.chroma_sat, src.y, dst);
  return rukStsNoErr;
}

// Match the reference to the other exposure, map the ghosts, and mix it in by the maps.
#include "hdr/deghost_ref.h"

#include "hdr/deghost_ref_filters.h"
#include "hdr/deghost_ref_maps.h"
#include "hdr/pyramid_blend.h"
#include "util/color_planes.h"
#include "util/dumps.h"
#include "util/owned_plane.h"
#include "util/plane_filters.h"
#include "util/plane_ops.h"

namespace {

constexpr int faintest_ghost = 25;  // only what is above it may be selected

// A map for the luma of a 4:2:0 picture and one for both planes of its chroma.
struct weight_maps {
  owned_plane<uint8_t> luma, chroma;

  // U and V share one map, so channels 1 and 2 are mixed with the same weights.
  plane<uint8_t> operator[](int channel) const { return channel == 0 ? luma : chroma; }
};

void dump_rgb(rgb_planes<const uint8_t> picture, const char* name) {
  for (int c = 0; c < 3; c++) qz_lx_log_pgm_frame_8u_p1(3, picture[c], {"%s_%c", name, "RGB"[c]});
}

// Writes the reference at the other frame's exposure to `matched`, and maps where they differ.
qz_lx_algo_status match_and_map(yuv_planes<const uint8_t> reference,
                                yuv_planes<const uint8_t> other, const qz_lx_deghost_params& params,
                                yuv_planes<uint8_t> matched, const weight_maps& ghosts) {
  const owned_rgb_planes<uint8_t> rgb(reference.y.size()), other_rgb(reference.y.size());
  if (!rgb || !other_rgb) return QZ_LX_ALGO_NO_MEMORY;
  if (qz_lx_yuv420_to_rgb(reference, rgb) || qz_lx_yuv420_to_rgb(other, other_rgb)) {
    return QZ_LX_ALGO_FAILED;
  }
  dump_rgb(rgb, "src");
  dump_rgb(other_rgb, "target");

  for (int c = 0; c < 3; c++) {
    // The lambda holds a pointer into `params`, not a copy of the table. Matching in place works
    // because each result depends on the sample at its own position alone.
    const auto match = [table = params.luts[c]](int level) { return table[level]; };
    transform_plane(rgb[c], match, rgb[c]);
  }
  dump_rgb(rgb, "matched");
  qz_lx_log_ppm_frame_8u_p3(3, rgb, "matched_RGB");

  // The maps compare two pictures at one exposure, so the tables must have been applied before. If
  // the maps run out of memory, that too is reported as QZ_LX_ALGO_FAILED.
  if (qz_lx_deghost_maps(other_rgb, rgb, ghosts.luma, ghosts.chroma, params) ||
      qz_lx_rgb_to_yuv420(rgb, matched)) {
    return QZ_LX_ALGO_FAILED;
  }
  for (int c = 0; c < 3; c++) qz_lx_log_pgm_frame_8u_p1(3, matched[c], {"matched_%c", "YUV"[c]});
  return QZ_LX_ALGO_OK;
}

// Turns the maps of the ghosts into maps of those near a pixel that is saturated in the matched
// reference alone.
bool select_ghosts(plane<const uint8_t> other, plane<const uint8_t> matched,
                   const qz_lx_deghost_params& params, const weight_maps& maps) {
  // The two buffers take turns as source and target, since the filters cannot work in place.
  const owned_plane<uint8_t> mask(other.size()), grown(other.size());
  if (!mask || !grown) return false;

  // The bound of green serves for luma here. Both comparisons are strict: with a bound of 240, a
  // 200 that is matched by 250 is a seed, but a 240 or a 250 is not.
  const uint8_t high = params.other_bounds[1].high;
  const auto seed = [=](int o, int m) { return o < high && m > high ? 255 : 0; };
  transform_plane(mask, seed, other, matched);
  qz_lx_log_pgm_frame_8u_p1(3, mask, "blending_selection_map_0");
  dilate_mask(mask, grown);
  qz_lx_log_pgm_frame_8u_p1(3, grown, "blending_selection_map_1_dilate");

  // This keeps the ghosts within reach of a seed. A seed at column 100 spreads to 105; a ghost
  // there stays if its map holds 26 or more, and the second dilation carries it on to 110.
  const auto if_ghost = [](int near, int ghost) { return ghost > faintest_ghost ? near : 0; };
  transform_plane(mask, if_ghost, grown, maps.luma);
  qz_lx_log_pgm_frame_8u_p1(2, mask, "blending_selection_map_2_and");
  dilate_mask(mask, grown);
  qz_lx_log_pgm_frame_8u_p1(3, grown, "blending_selection_map_3_dilate");

  // This overwrites the map of the ghosts, so the test against it above and the caller's first
  // blend must both be done by now.
  ghost_filters_of(params.form).smooth(grown, maps.luma);
  qz_lx_log_pgm_frame_8u_p1(3, maps.luma, "blending_selection_map_4_smooth");
  // The chroma map's own ghosts are dropped here: the second blend follows the selection made in
  // luma for all three channels.
  downscale_8u_p1(maps.luma, maps.chroma);
  return true;
}

}  // namespace

qz_lx_algo_status qz_lx_deghost_selection_blend(yuv_planes<const uint8_t> reference,
                                                yuv_planes<const uint8_t> other,
                                                yuv_planes<uint8_t> dst,
                                                const qz_lx_deghost_params& params) {
  const ruk_size full = reference.y.size(), half = {full.width / 2, full.height / 2};
  const owned_plane<uint8_t> matched_y(full), matched_u(half), matched_v(half);
  const weight_maps maps = {owned_plane<uint8_t>(full), owned_plane<uint8_t>(half)};
  // All five planes are checked before `dst` is touched.
  if (!matched_y || !matched_u || !matched_v || !maps.luma || !maps.chroma) {
    return QZ_LX_ALGO_NO_MEMORY;
  }
  const yuv_planes<uint8_t> matched = {matched_y, matched_u, matched_v};
  if (const auto failure = match_and_map(reference, other, params, matched, maps)) return failure;
  // The maps still hold the ghosts here. For any selection mode but 1 this is the final picture.
  for (int c = 0; c < 3; c++) qz_lx_blend_8u(matched[c], other[c], maps[c], dst[c], 8);
  if (params.selection_mode != 1) return QZ_LX_ALGO_OK;

  // The same maps now get a new meaning, which is why this cannot come before the blend above.
  if (!select_ghosts(other.y, matched.y, params, maps)) return QZ_LX_ALGO_FAILED;
  bool failed = false;
  // The first result is both an input and the target, and the reference comes in at its own
  // exposure, not matched. A failure does not end the loop, so `dst` may then hold channels from
  // either stage.
  for (int c = 0; c < 3; c++) {
    const int depth_allowance = c == 0 ? 0 : 1;
    failed |= pyramid_blend_8u_p1(reference[c], dst[c], maps[c], dst[c], depth_allowance) != 0;
  }
  return failed ? QZ_LX_ALGO_FAILED : QZ_LX_ALGO_OK;
}

// The steps 2 to 9 of ghosts.md. Two of them walk over the frames, band by band: one maps the
// ghosts, the other mixes the reference in.
#include "hdr/deghost.h"

#include "base/owned.h"
#include "base/status.h"
#include "hdr/deghost_loops.h"
#include "hdr/doubts.h"
#include "hdr/level_curves.h"
#include "hdr/noise_levels.h"
#include "hdr/uneven_light.h"
#include "hdr/usual_colours.h"
#include "kit/core/move.h"
#include "util/dumps.h"
#include "util/owned_plane.h"
#include "util/plane_ops.h"
#include "util/tiles.h"

namespace {

// Of the maps, in blocks. The smoothing reaches 1 + 4 + 4 around a block, and luma shares look one
// further.
constexpr int smoothing_reach = 9;
constexpr int border = smoothing_reach + 1;

// Gains of dilations, in sixteenths.
constexpr int unit_gain = 16;
constexpr int reliability_gain = 32;  // less leaves outlines of what has moved, more pale rims

void map_ghosts(const frame_pair& frames, const qz_lx_deghost_params& params,
                const noise_levels& noise, const uneven_light& light,
                const ghost_maps<uint8_t>& raw) {
  parallel_bands(raw.luma.size(), heavy_work, [&](int first, int last) {
    const auto part = [&](plane<uint8_t> map) { return map.data ? map.band(first, last) : map; };
    deghost_roi_match_row(
        params, noise, light, first, frames,
        {part(raw.luma), part(raw.chroma), part(raw.reliability), part(raw.has_colour)});
  });
}

// Writes the border of a map.
ruk_status repeat_edges(plane<uint8_t> map) {
  if (!map.data) return rukStsNoErr;
  return ruk_copy_replicate_border_8u_c1(map.data, map.step, map.size(), map.data, map.step,
                                         qz_lx_roi_shrink(map, -border).size(), border, border);
}

// The erosion drops what is weak or alone, the dilation grows the rest, and one without gain blurs
// it. Returns the smoothed `part` of a map, which lies in `room`.
plane<uint8_t> ghost_map_smooth(plane<uint8_t> part, int erode_gain, int dilate_gain,
                                plane<uint8_t> room, plane<uint8_t> spare) {
  const auto grown = [&](plane<uint8_t> in, int by) {
    return in.region(0, 0, part.width + 2 * by, part.height + 2 * by);
  };
  qz_lx_ghost_map_erode(qz_lx_roi_shrink(part, -smoothing_reach), grown(room, 8), erode_gain);
  qz_lx_ghost_map_dilate(grown(room, 8), grown(spare, 4), dilate_gain);
  qz_lx_ghost_map_dilate(grown(spare, 4), grown(room, 0), unit_gain);
  return grown(room, 0);
}

// Smooths the maps and mixes the reference in, band by band. False without memory.
bool deghost_roi_vec(const frame_pair& frames, const qz_lx_deghost_params& params,
                     const usual_colours* usual, const uneven_light& light,
                     const ghost_maps<uint8_t>& raw, yuv_planes<uint8_t> dst) {
  // Bands of 12 to 96 rows all take as long, but the scratch grows with them.
  constexpr int band_height = 24;
  const auto make = [&] {
    return plane_stack<uint8_t, 4>({raw.luma.width + 2 * border, band_height + 2 * border});
  };
  const auto run = [&](const auto& room, int first, int last) {
    const ruk_rect part = {0, first, dst.u.width + 1, last - first + 1};
    ghost_maps<const uint8_t> smoothed = {};
    smoothed.chroma = ghost_map_smooth(raw.chroma.region(part), params.chroma_erode_gain,
                                       params.chroma_dilate_gain, room[0], room[2]);
    smoothed.luma = ghost_map_smooth(raw.luma.region(part), params.luma_erode_gain,
                                     params.luma_dilate_gain, room[1], room[2]);
    const auto dilated = [&](plane<uint8_t> map, int gain, plane<uint8_t> to) {
      if (!map.data) return map;
      const plane<uint8_t> grown = to.region(0, 0, part.width, part.height);
      qz_lx_ghost_map_dilate5(qz_lx_roi_shrink(map.region(part), -2), grown, gain);
      return grown;
    };
    smoothed.reliability = dilated(raw.reliability, reliability_gain, room[2]);
    smoothed.has_colour = dilated(raw.has_colour, unit_gain, room[3]);
    const ruk_rect pixels = {0, 2 * first, 2 * dst.u.width, 2 * (last - first)};
    deghost_roi_blend_row(params, usual, light, first, frames, smoothed, dst.region(pixels));
  };
  LX_CHECK(all_bands_or_none(dst.u.height, band_height, make, run), false, QZ_LX_DEGHOST,
           "Out of memory!");
  return true;
}

// An odd last column or row belongs to no block.
void copy_odd_edges(plane<const uint8_t> src, plane<uint8_t> dst) {
  const ruk_rect column = {src.width / 2 * 2, 0, src.width % 2, src.height};
  const ruk_rect row = {0, src.height / 2 * 2, src.width, src.height % 2};
  copy_plane(src.region(column), dst.region(column));
  copy_plane(src.region(row), dst.region(row));
}

}  // namespace

ruk_status qz_lx_deghost_host(yuv_planes<const uint8_t> reference, yuv_planes<const uint8_t> other,
                              yuv_planes<uint8_t> dst, qz_lx_deghost_params params) {
  const plane_stack<uint8_t, 4> maps({dst.u.width + 2 * border, dst.u.height + 2 * border});
  LX_CHECK(maps, rukStsNoMemErr, QZ_LX_DEGHOST, "Out of memory!");
  const auto map = [&](int i) { return qz_lx_roi_shrink(maps[i], border); };
  // The dark frame has rules of its own, which replace colours along with lumas. Where lumas stay,
  // they would only tint them.
  const bool has_own_rules = params.direction < 0 && params.replaces_luma();
  const ghost_maps<uint8_t> raw = {map(0), map(1),
                                   params.reliability_map ? map(2) : plane<uint8_t>{},
                                   has_own_rules ? map(3) : plane<uint8_t>{}};
  const frame_pair frames = {reference, other};
  if (has_own_rules) keep_near_curves(frames, params);
  const noise_levels noise = noise_of(reference, params);
  const uneven_light light(frames, params, noise);
  LX_CHECK(light, rukStsNoMemErr, QZ_LX_DEGHOST, "Out of memory!");
  map_ghosts(frames, params, noise, light, raw);
  std::unique_ptr<usual_colours> usual;  // too large for the stack of some hosts' threads
  if (has_own_rules) {
    usual = new_record<usual_colours>();
    LX_CHECK(usual && usual->learn(frames, raw, params.luts) &&
                 (!params.reliability_map || settle_doubts(frames, *usual, raw)),
             rukStsNoMemErr, QZ_LX_DEGHOST, "Out of memory!");
  }
  for (const plane<uint8_t> made : {raw.luma, raw.chroma, raw.reliability, raw.has_colour}) {
    LX_CHECK_KIT(repeat_edges(made), QZ_LX_DEGHOST);
  }
  LX_CHECK(deghost_roi_vec(frames, params, usual.get(), light, raw, dst), rukStsErr, QZ_LX_DEGHOST,
           "Error in deghosting roi processing");
  copy_odd_edges(other.y, dst.y);

  qz_lx_log_pgm_frame_8u_p1(3, dst.y, "deghosted_y");
  qz_lx_log_pgm_frame_8u_p1(3, dst.u, "deghosted_u");
  qz_lx_log_pgm_frame_8u_p1(3, dst.v, "deghosted_v");
  return rukStsNoErr;
}

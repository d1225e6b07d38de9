// Each tile is one of the kit's quadrangle warps, from a window of the source around the tile.
#include "registration/plane_warp.h"

#include <cmath>

#include "base/status.h"
#include "kit/core/move.h"
#include "kit/warp/warp.h"
#include "registration/global_motion.h"
#include "util/frame.h"
#include "util/tiles.h"

namespace {

// Indexed by channel. Only the tiled projective warp of qz_lx_warp_host fills with it.
constexpr uint8_t black[3] = {0, 127, 127};  // Y, U and V

// Takes a rectangle from the coordinates of the image to those of the padded plane, where the
// image starts at `by`.
ruk_rect shifted(ruk_rect part, ruk_point by) {
  return {part.x + by.x, part.y + by.y, part.width, part.height};
}

tile_corners shifted(tile_corners corners, ruk_point by) {
  for (auto& [x, y] : corners.at) {
    x += by.x;
    y += by.y;
  }
  return corners;
}

// The last pixel centre is the limit: a window at 0 that is 64 wide holds x up to 63, not 63.5. As
// the window is convex, a quadrangle with all corners inside lies wholly inside. A corner that is
// not a number fails the comparisons, so its tile is prefilled.
bool contains(ruk_rect window, const tile_corners& corners) {
  return std::ranges::all_of(corners.at, [&](const auto& corner) {
    const auto [x, y] = corner;
    return x >= window.x && x <= window.x + window.width - 1 && y >= window.y &&
           y <= window.y + window.height - 1;
  });
}

// Warps the image at `offset` in `padded`. Before a tile that may have pixels without a source is
// warped, prefill(tile) gives them their value.
template <class Prefill>
ruk_status warp_tiles(plane<const uint8_t> padded, ruk_point offset, plane<uint8_t> dst,
                      const qz_lx_motion& motion, ruk_interpolation interpolation,
                      const Prefill& prefill) {
  const tile_grid grid = {dst.size(), qz_lx_roi_tile_size(dst.size(), 1, 0, 0x40000, 64)};
  // Rounded up, so that a margin with a fraction still lies within the window.
  const ruk_size reach = {int(std::ceil(margin_along(dst.width))),
                          int(std::ceil(margin_along(dst.height)))};
  const auto& warp =
      motion.is_affine() ? ruk_warp_affine_quad_8u_c1 : ruk_warp_perspective_quad_8u_c1;
  // The kit sees both planes in the coordinates of the padded one.
  const plane<uint8_t> canvas = dst.region(-offset.x, -offset.y, padded.width, padded.height);

  // Gathers the results of tiles that run at the same time. An error in one does not stop the
  // others.
  shared_status status;
  platform::parallel_each(grid.count(), [&](int index) {
    const ruk_rect tile = grid[index];
    // The window is laid around this place. With a tile 64 wide and a reach of 30, a place at 100
    // gives a window from 70 to 194. A place at 0 keeps the full width of 124, so the window goes
    // 60 beyond the tile on the right.
    const ruk_rect place = shifted(tile, offset);
    // On the left and at the top it is moved into the plane, not cut.
    const ruk_rect window =
        cut_to({std::max(place.x - reach.width, 0), std::max(place.y - reach.height, 0),
                grid.tile.width + 2 * reach.width, grid.tile.height + 2 * reach.height},
               padded.size());
    // The corners of the last tiles lie out in the borders, though no pixel is written there.
    const ruk_rect spanned = {tile.x, tile.y, std::min(grid.tile.width, padded.width - place.x),
                              std::min(grid.tile.height, padded.height - place.y)};
    // The motion is applied in the coordinates of the image and the offset added afterwards.
    // Shifting first would turn or scale about the corner of the padded plane instead.
    const tile_corners from = shifted(qz_lx_tile_quad_mapped(spanned, motion), offset);
    const tile_corners to = shifted(qz_lx_tile_quad(spanned), offset);
    // This has to come before the warp, which then overwrites the pixels that do have a source. A
    // tile whose source lies wholly in the window skips it.
    if (!contains(window, from)) prefill(tile);
    status.report(warp(padded.data, padded.size(), padded.step, window, from.at, canvas.data,
                       canvas.step, place, to.at, interpolation));
  });
  return status.get();
}

// The same, where such pixels stay as the image has them.
ruk_status warp_over_itself(plane<const uint8_t> padded, ruk_point offset, plane<uint8_t> dst,
                            const qz_lx_motion& motion, ruk_interpolation interpolation) {
  // The prefill copies the same rectangle of the image, unmoved, so the image in `padded` must
  // cover all of `dst`.
  return warp_tiles(padded, offset, dst, motion, interpolation, [&](ruk_rect tile) {
    copy_plane(padded.region(shifted(tile, offset)), dst.region(tile));
  });
}

// Calls warp(channel, motion) for the planes of a 4:2:0 picture that has moved.
template <class Warp>
ruk_status warp_planes(const qz_lx_motion& motion, const Warp& warp) {
  shared_status status;
  platform::parallel_each(3, [&](int channel) {
    // The chroma planes have half the columns and rows, so a shift of 8 luma pixels is one of 4
    // there.
    status.report(warp(channel, channel == 0 ? motion : motion.scaled(0.5)));
  });
  return status.get();
}

// A plane in one piece, from anywhere in its source.
ruk_status warp_whole(plane<const uint8_t> src, plane<uint8_t> dst, const qz_lx_motion& motion,
                      bool projective) {
  const auto& warp = projective ? ruk_warp_perspective_back_8u_c1 : ruk_warp_affine_back_8u_c1;
  // One rectangle serves as the region of both planes, so `dst` must be at least as large as
  // `src`.
  const ruk_rect all = {0, 0, src.width, src.height};
  // The kit wants rows of three, and the nine elements of the motion lie in that order without
  // gaps.
  return warp(src.data, src.size(), src.step, all, dst.data, dst.step, all,
              reinterpret_cast<const double(*)[3]>(motion.m), ruk_interp_linear);
}

}  // namespace

tile_corners qz_lx_tile_quad(ruk_rect tile) {
  const double left = tile.x;
  const double top = tile.y;
  const double right = left + tile.width;
  const double bottom = top + tile.height;
  return {{{left, top}, {right, top}, {right, bottom}, {left, bottom}}};
}

// Keeps the order of qz_lx_tile_quad, so that corner k here belongs to corner k there, as the
// kit's quadrangle warps need.
tile_corners qz_lx_tile_quad_mapped(ruk_rect tile, const qz_lx_motion& motion) {
  tile_corners corners = qz_lx_tile_quad(tile);
  for (auto& [x, y] : corners.at) {
    // Both coordinates are mapped before either is overwritten, as x and y refer to the corner
    // itself.
    const position moved = motion.map({x, y});
    x = moved.x;
    y = moved.y;
  }
  return corners;
}

ruk_status qz_lx_warp_plane_tiles(plane<const uint8_t> padded, ruk_point offset, plane<uint8_t> dst,
                                  const qz_lx_motion& motion) {
  return warp_over_itself(padded, offset, dst, motion, ruk_interp_linear);
}

// The source is its own padded plane at offset 0. Near its edges, a tile that looks outside is
// first copied from the same place.
ruk_status qz_lx_registration_warp_tiles(plane<const uint8_t> src, plane<uint8_t> dst,
                                         const qz_lx_motion& motion) {
  return warp_over_itself(src, {0, 0}, dst, motion, ruk_interp_linear_half_up);
}

ruk_status warp_picture(yuv_planes<const uint8_t> src, yuv_planes<uint8_t> dst,
                        const qz_lx_motion& motion) {
  return warp_planes(motion, [&](int channel, const qz_lx_motion& own) {
    return qz_lx_registration_warp_tiles(src[channel], dst[channel], own);
  });
}

ruk_status qz_lx_warp_host(const qz_frame& src, uint32_t model, const qz_lx_motion& motion,
                           const qz_frame& dst) {
  LX_CHECK(src.format == dst.format, rukStsBadArgErr, QZ_LX_LOGGER,
           "In and out frames must have same format.");
  const std::optional<yuv_planes<uint8_t>> from = qz_frame_get_planes(src);
  LX_CHECK(from, rukStsBadArgErr, QZ_LX_LOGGER, "Unsupported frame format.");
  // Needs no test of its own: the format equals that of `src`, whose planes were just found.
  const yuv_planes<uint8_t> to = planes_of(dst);
  const bool subsampled = src.format == qz_frame_format_yuv420;
  const bool projective = model >= QZ_LX_ME_PROJECTIVE;

  const auto clear = [](plane<uint8_t> it) {
    return ruk_set_8u_c1(0, it.data, it.step, it.size());
  };
  const auto clear_chroma = [&] { return ruk_status(clear(to.u) | clear(to.v)); };
  // The luma is cleared before the model is tested, so an unsupported model still leaves it at 0.
  // The chroma of yuv444 is cleared then too, that of yuv420 not yet.
  LX_CHECK_KIT(clear(to.y), QZ_LX_LOGGER);
  if (!subsampled) LX_CHECK_KIT(clear_chroma(), QZ_LX_LOGGER);
  LX_CHECK(model <= QZ_LX_ME_ROTATION, rukStsBadArgErr, QZ_LX_LOGGER,
           "Unsupported alignment model.");
  // No chroma is cleared on this path. A tile either has a source for all its pixels or is filled
  // with black before its warp.
  if (subsampled && projective) {
    const ruk_status tiles = warp_planes(motion, [&](int channel, const qz_lx_motion& own) {
      return warp_tiles(
          (*from)[channel], {0, 0}, to[channel], own, ruk_interp_linear,
          [&](ruk_rect tile) { fill_plane(to[channel].region(tile), black[channel]); });
    });
    LX_CHECK_KIT(tiles, QZ_LX_LOGGER);
    return rukStsNoErr;
  }

  const ruk_status luma = warp_whole(from->y, to.y, motion, projective);
  if (subsampled) {
    // For yuv420 a luma error ends the call with the chroma untouched. For yuv444 all three planes
    // are warped and their results combined below.
    LX_CHECK_KIT(luma, QZ_LX_LOGGER);
    LX_CHECK_KIT(clear_chroma(), QZ_LX_LOGGER);
  }
  const qz_lx_motion chroma_motion = subsampled ? motion.scaled(0.5) : motion;
  const auto all = ruk_status(luma | warp_whole(from->u, to.u, chroma_motion, projective) |
                              warp_whole(from->v, to.v, chroma_motion, projective));
  LX_CHECK_KIT(all, QZ_LX_LOGGER);
  // Returned instead of rukStsNoErr, so that warnings reach the caller.
  return all;
}

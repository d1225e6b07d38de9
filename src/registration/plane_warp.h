// Undoes a motion: each pixel of the destination takes the source, interpolated linearly, at the
// position to which the motion takes it.
//
// The warps go tile by tile and look for a source no further away than the margins, or up to twice
// as far to the right of the first column of tiles and below the first row. Source and destination
// do not overlap. A status is 0 or the kit's errors, combined bit by bit; after an error the
// destination is not whole.
#pragma once

#include "lx.h"
#include "registration/motion.h"
#include "util/plane.h"

// Clockwise from the top left one; x, then y.
struct tile_corners {
  double at[4][2];
};

// The corners of a tile, whose right and lower ones are the first pixels of its neighbours, and
// where a motion takes them.
tile_corners qz_lx_tile_quad(ruk_rect tile);
tile_corners qz_lx_tile_quad_mapped(ruk_rect tile, const qz_lx_motion& motion);

// Warps an image of the size of `dst` that lies at `offset` inside the borders of `padded`. The
// motion is that of the image. A pixel that has no source stays as the image has it.
ruk_status qz_lx_warp_plane_tiles(plane<const uint8_t> padded, ruk_point offset, plane<uint8_t> dst,
                                  const qz_lx_motion& motion);

// The same for a plane without borders, but rounded to the nearest grey level: a mean of many
// frames shows what rounding down takes from each.
ruk_status qz_lx_registration_warp_tiles(plane<const uint8_t> src, plane<uint8_t> dst,
                                         const qz_lx_motion& motion);

// The same for a 4:2:0 picture and the motion of its luma.
ruk_status warp_picture(yuv_planes<const uint8_t> src, yuv_planes<uint8_t> dst,
                        const qz_lx_motion& motion);

// Warps a yuv420 or yuv444 frame into another of its format and size. `model` is a qz_lx_me_model;
// the affine ones read the first two rows of `motion`. Projective warps of yuv420 go by tiles, and
// make black what has no source; the others, which only tests make, leave 0 there, and return
// warnings too.
ruk_status qz_lx_warp_host(const qz_frame& src, uint32_t model, const qz_lx_motion& motion,
                           const qz_frame& dst);

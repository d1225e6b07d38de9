// Fills the border that a warp leaves uncovered from the frame as it was.
//
// A warp writes a luma of 0 where it has no source. So the source gives up that value near its
// sides before the warp, and afterwards the zeros there become a mask. Frames and mask have one
// size; bands that are deeper than it end at the opposite side.
#pragma once

#include "kit/core/status.h"
#include "util/frame.h"

// Raises each luma of 0 to 1 in the bands that a warp within the margins may bring to the border.
// Only for yuv420.
ruk_status qz_lx_preproc_frame_border(const qz_frame& frame, ruk_point margin);

// 255 in the two outermost rows and columns, and where the warped luma is 0 near a side, at least
// within the margins; 0 elsewhere.
void qz_lx_border_create_mask(plane<const uint8_t> warped, plane<uint8_t> mask, ruk_point margin);

// How far the bands along the four sides reach into a plane.
struct border_depths {
  int top, bottom, left, right;
};

// Spreads the mask by `radius` (4 to 1023) across the bands of `extents`, which are not empty, then
// blends the source into the border of the warped picture by it. A failure leaves that untouched.
ruk_status qz_lx_border_process(yuv_planes<uint8_t> warped, yuv_planes<const uint8_t> source,
                                plane<uint8_t> mask, border_depths extents, int radius);

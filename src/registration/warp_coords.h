// Turns a motion into the node tables of a warp.
#pragma once

#include "registration/motion.h"
#include "util/warp_descr.h"

// Fills a descriptor that was made for frames of this size: its extents, its nodes and its channel
// height. Positions count from the corner of the margins, in 1/16 pixel for variants 0 and 1 and in
// 1/1024 pixel for variant 2.
//
// Returns 0, or silently 1 where the unit cannot warp: the motion leaves the margins, holds no
// numbers or stretches the rows too far; the frame is wider than the tables (8064 pixels); the
// margins are not the frame's; the variant is unknown.
int qz_lx_calc_warp_coords(qz_lx_warp_descr& descr, ruk_size frame, const warp_margins& margins,
                           const qz_lx_motion& motion, uint32_t variant);

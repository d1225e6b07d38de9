// Aligns the frames of a burst to one of them.
#pragma once

#include <span>

#include "lx.h"

// Warps each frame onto frame `base`, in place. All are nv12 or yuv420, each with its own stride;
// of one that is larger than the base frame only the top left is warped.
//
// A flag is 0 for the base frame and for each that was warped, whatever the status. It is 1 for a
// frame that is left as it was: its motion was not found or exceeds the margins, or something has
// failed. Where a warped frame shows nothing of what the base frame does, it keeps its own pixels.
//
// QZ_LX_ERR_BAD_ARGUMENT  a frame has another format or is too small; nothing is written.
// QZ_LX_ERR_NO_MEMORY     none for the pyramids, or a buffer is smaller than its frame; likewise.
// QZ_LX_ERR_INTERNAL      no memory to convert a frame, or some frames could not be warped.
qz_lx_err qz_lx_image_registration(int base, std::span<const qz_frame> frames,
                                   std::span<int32_t> flags);

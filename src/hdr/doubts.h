// Settles what the reference and the dark frame cannot tell on their own.
#pragma once

#include "hdr/usual_colours.h"

// Marks what has moved of the blocks that are in doubt, and of those that are white in the
// reference and too bright in the dark frame. The maps have their reliability, and `has_colour`.
// False without memory.
bool settle_doubts(const frame_pair& frames, const usual_colours& usual,
                   const ghost_maps<uint8_t>& raw);

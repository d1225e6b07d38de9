// Mends the tables that tell how the levels of the reference appear in the dark frame.
#pragma once

#include "hdr/deghost_loops.h"

// The tables follow from histograms, and what moves misleads these: a bride who steps from before a
// wall to before a window takes the levels of what she hides. But most of a scene stands still, and
// there the dark frame shows a part of each level that grows smoothly with the level. So each table
// is kept near the curve that agrees with most blocks.
void keep_near_curves(const frame_pair& frames, qz_lx_deghost_params& params);

// What noise and lost colours of the reference explain of the difference between two frames.
#pragma once

#include "hdr/deghost_loops.h"

// Where a table is steep, as for a sky at night, one level of the reference stands for many of the
// other frame's. Its noise looks like motion there, and a trace of colour that it has lost in the
// dark becomes another colour. So what a few levels explain is no motion.
noise_levels noise_of(yuv_planes<const uint8_t> reference, const qz_lx_deghost_params& params);

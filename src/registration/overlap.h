// The part of the reference that another frame of its size shows too.
#pragma once

#include "registration/motion.h"

// In whole pixels, rounded down. Without an overlap the area is 0 and each minimum lies beyond its
// maximum.
struct overlap_region {
  double area;
  int min_x, max_x, min_y, max_y;
};

// Frames reach from their first pixel centre to their last. A motion without an inverse leaves no
// overlap.
overlap_region qz_lx_overlap_region(ruk_size size, const qz_lx_motion& motion);

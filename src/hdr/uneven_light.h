// What sets the frames apart over a whole neighbourhood is light and no motion: a flare, haze, a
// cloud that drifts, or levels that the tables get wrong. It has no outline, so it leaves no ghost.
#pragma once

#include "hdr/deghost_loops.h"
#include "util/owned_plane.h"

// By how many levels the matched reference is lighter than the other frame around each block, in R,
// G and B. It tests false without memory.
class uneven_light {
 public:
  uneven_light(const frame_pair& frames, const qz_lx_deghost_params& params,
               const noise_levels& noise);

  explicit operator bool() const { return bool(courses); }

  // Along a row of blocks, which lies between two lines of a grid.
  struct row {
    plane<const uint8_t> courses;  // R, G and B of the line above and of that below; 128 is none
    int share;                     // of the line below, in 128ths
  };
  row at(int y) const {
    const int above = y / side;
    return {courses.band(3 * above, 3 * above + 6), 128 * (y % side) / side};
  }

 private:
  int side;  // of the cells of the grid, in blocks
  owned_plane<uint8_t> courses;
};

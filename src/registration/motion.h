// The motion between two frames, and how much of it a warp can undo.
#pragma once

#include <cstdint>

#include "base/pixel_loop.h"
#include "kit/core/types.h"

struct position {
  double x, y;
};

// A projective transform, row by row. It takes a pixel of the reference frame to the position at
// which the other frame shows the same thing. Unless it is given another value, the identity.
struct qz_lx_motion {
  double m[9] = {1, 0, 0, 0, 1, 0, 0, 0, 1};

  LX_INLINE position map(position from) const {
    const double depth = m[6] * from.x + m[7] * from.y + m[8];
    return {(m[0] * from.x + m[1] * from.y + m[2]) / depth,
            (m[3] * from.x + m[4] * from.y + m[5]) / depth};
  }

  bool is_affine() const { return m[6] == 0 && m[7] == 0 && m[8] == 1; }

  // The same motion between images that are `factor` times as large: 0.5 for chroma.
  qz_lx_motion scaled(double factor) const {
    return {
        {m[0], m[1], m[2] * factor, m[3], m[4], m[5] * factor, m[6] / factor, m[7] / factor, m[8]}};
  }

  bool operator==(const qz_lx_motion&) const = default;
};

inline bool qz_lx_motion_is_identity(const qz_lx_motion& motion) {
  return motion == qz_lx_motion();
}
inline void qz_lx_motion_set_identity(qz_lx_motion& motion) { motion = {}; }

struct block_corners {
  struct {
    float x, y;
  } top_left, top_right, bottom_left, bottom_right;

  bool are_finite() const;
};

// Where a motion takes the corners of the block at (x0, y0).
block_corners qz_lx_motion_map_block(float x0, float y0, uint32_t width, uint32_t height,
                                     const qz_lx_motion& motion);

// 3.9% of a side of so many pixels. A warp that goes by tiles looks no further for a source.
float margin_along(int32_t side);

// Whether a corner of the frame moves by more than the margins. Downward there are three rows less
// room, so that a frame of fewer than 77 rows exceeds them even at rest. The motion is taken about
// the outer corner of the margins, so that a zoom or a turn counts for some pixels more or less.
bool qz_lx_motion_exceeds_margins(int32_t width, int32_t height, const qz_lx_motion& motion);
// The same for the corners of a block of another size, within the bands of the frame.
bool block_exceeds_margins(ruk_size block, ruk_size frame, const qz_lx_motion& motion);

// A frame inside borders that are wide enough, give or take as many pixels, for any motion within
// the margins.
struct warp_margins {
  ruk_size padded;
  ruk_point margin;  // where the frame begins
};
warp_margins qz_lx_warp_margins(int32_t width, int32_t height);

// The motion between two frames, and whether a warp can undo it.
#pragma once

#include "lx.h"
#include "registration/motion.h"
#include "registration/pyramid_layout.h"

// ULL looks for projective motions, and only tests for others.
enum qz_lx_global_me_model : int32_t {
  QZ_LX_GLOBAL_ME_TRANSLATION = 0,
  QZ_LX_GLOBAL_ME_RIGID = 1,
  QZ_LX_GLOBAL_ME_AFFINE = 2,
  QZ_LX_GLOBAL_ME_PROJECTIVE = 3,
};

struct qz_lx_global_me_params {
  int32_t levels;  // at most so many that halving the width as often leaves more than 32 pixels
  int32_t model;   // a qz_lx_global_me_model
};

// Where no motion was found it is the identity and counts as too large, as in a new record.
struct qz_lx_global_me_output {
  qz_lx_motion motion;  // from the first frame to the second
  int32_t exceeds_margins = 1;
};

// For pyramids of one geometry. To find no motion is no failure. The output is written on success
// and for an unknown model.
qz_lx_err qz_lx_global_me_multires(qz_lx_global_me_output* output,
                                   const pyramid_levels<const uint8_t>* first,
                                   const pyramid_levels<const uint8_t>* second,
                                   const qz_lx_global_me_params* params);

// The same for frames whose first plane is their luma, with at least two levels.
qz_lx_err qz_lx_global_me(qz_lx_global_me_output* output, const qz_frame* first,
                          const qz_frame* second, const qz_lx_global_me_params* params);

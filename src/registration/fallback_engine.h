// The engine that decides, before a warp, whether a frame's motion can be undone at all.
//
// If so, it clears the flag and sees to it that the outputs hold the inputs. If the motion is too
// large or holds no numbers, it becomes the identity, the flag is raised and the action is taken.
#pragma once

#include "base/context.h"
#include "base/engine.h"
#include "registration/motion.h"

enum qz_lx_fallback_action : int32_t {
  fallback_use_base = 0,  // the outputs become copies of the bases
  fallback_leave_frames = 1,
};

// HDR's values are 1 and fallback_use_base; only tests have others.
struct qz_lx_fallback_config {
  // With 1, a motion is judged by the nodes of the unit's warp, otherwise by the margins alone.
  // That is settled at creation.
  int32_t mode;
  int32_t action;  // a qz_lx_fallback_action
};

// Frames of one format and size. The output may be the input.
struct fallback_frames {
  const qz_frame* input;
  const qz_frame* base;  // the frame to which the input was aligned
  const qz_frame* output;
};

// Any of the post-views may be null. Each start reads anew what the pointers point to.
owned_engine qz_lx_fallback_create(const qz_lx_context* ctx, fallback_frames frames,
                                   fallback_frames post_views, qz_lx_motion* motion,
                                   int32_t* fallback_flag, const qz_lx_fallback_config* config);

// The kinds of motion that can be estimated: what a sample says about their parameters, and the
// step that solved parameters stand for.
#pragma once

#include "registration/motion.h"
#include "registration/robust_solve.h"
#include "registration/window_loops.h"

// How the two frames differ around a point, in 128ths of a grey level.
struct sample {
  ruk_point at;
  float gx, gy;  // the mean of their gradients
  float e;       // the frame less the reference
};

// A level of the pyramids as a step sees it. Focal lengths are in its pixels.
struct level_geometry {
  ruk_size size;
  float focal_a;  // after the step
  float focal_b;  // before it

  position centre() const { return {(size.width - 1) / 2.0, (size.height - 1) / 2.0}; }
};

struct motion_model {
  int parameter_count;
  bool has_perspective;  // else the last row of its motions is 0 0 1
  const window_reader& read;
  equation (*linearize)(const sample& point, const level_geometry& level);
  qz_lx_motion (*qz_lx_motion_from_params)(const unknowns& p, const level_geometry& level);
};

// By qz_lx_me_model. An unknown one is the projective one.
bool is_known_model(int32_t model);
const motion_model& motion_model_of(int32_t model);

qz_lx_motion zoom_by(double factor);

// A motion around the origin becomes the same motion around `centre`.
qz_lx_motion qz_lx_homography_recenter(const qz_lx_motion& motion, position centre);

// Lets `step` follow `motion`, and returns the furthest that it moves a corner of the level. Where
// the result is not finite or folds the level, `motion` becomes the identity and the answer is 0.
double qz_lx_motion_compose(const motion_model& model, qz_lx_motion& motion,
                            const qz_lx_motion& step, ruk_size size);

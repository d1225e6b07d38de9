// The motion of each frame of a burst against a reference, estimated on their pyramids.
#pragma once

#include <cstdint>
#include <span>

#include "lx.h"
#include "registration/motion.h"
#include "registration/pyramid_layout.h"

// HDR and ULL look for projective motions, and so for simpler ones where those do not fit. Only
// tests look for rotations.
enum qz_lx_me_model : int32_t {
  QZ_LX_ME_AFFINE = 0,
  QZ_LX_ME_RIGID = 1,  // a shift and a turn
  QZ_LX_ME_TRANSLATION = 2,
  QZ_LX_ME_PROJECTIVE = 3,  // coarse levels are searched for simpler motions
  QZ_LX_ME_ROTATION = 4,    // of the camera, between two focal lengths
};

// The points at which two frames are compared.
enum qz_lx_me_sampling : int32_t {
  QZ_LX_ME_GRID = 0,    // a grid over their overlap, laid anew for every level; 1 says the same
  QZ_LX_ME_SPARSE = 2,  // pixels of the frame within a range of values, chosen once
};

// What came of an estimate. Of several, it is the worst.
enum qz_lx_me_result : int32_t {
  QZ_LX_ME_FOUND = 0,
  QZ_LX_ME_NONE = 1,  // the frames have too little in common, or the configuration is out of range
  QZ_LX_ME_NO_MEMORY = 2,
};

// How the motion of one frame is estimated.
struct qz_lx_me_config {
  int32_t is_reference = 0;
  int32_t enabled = 0;               // whether it is estimated at all
  int32_t sampling = QZ_LX_ME_GRID;  // a qz_lx_me_sampling
  int32_t ref_pyramid = 0;           // the pyramid that the frame is aligned to
  int32_t samples = 800;             // the points wanted: 400 to 1200
  int32_t irls_iterations = 5;       // the most passes of a robust solution
  int32_t iterations_finest = 5;     // the most steps at level 0
  int32_t iterations_coarse = 3;     // and at each other level
  int32_t sample_levels = 1;         // 1 to 16; sparse points are chosen on the last of them
  int32_t search_levels = 1;         // 1 to 16; the search begins on the last of them
  int32_t sampling_variant = 0;      // sparse sampling knows no other
  float focal_current = 3135.44f;    // in pixels of level 0; only for QZ_LX_ME_ROTATION
  float focal_reference = 3135.44f;
  uint8_t ref_low = 0;  // a range of values that the caller keeps with the frame; never read here
  uint8_t ref_high = 255;
  uint8_t sample_low = 0;  // points are sought within these values, both ends included
  uint8_t sample_high = 255;
  int32_t model = QZ_LX_ME_PROJECTIVE;  // a qz_lx_me_model; any other is estimated as projective
};

// How many levels over a side of so many pixels still show more than 64 of them; 0 or less if none.
int deepest_search(int side);

// On how many levels a search does best: 0 or less for frames that are too small. They bring
// the widest shake that a warp can undo down to a few pixels, whatever the frame; but the coarse
// levels of a strip would have no room for points.
int search_depth(ruk_size size);

// Where the unit takes part, a search has no more levels: its firmware makes six.
constexpr int most_unit_levels = 6;

// Frame i has pyramid i, configuration i and motion i; further pyramids may serve as references.
// All have one geometry. An enabled frame gets its estimate, any other reference frame the
// identity, and the remaining motions are left alone. An estimate that fails stops no other.
qz_lx_me_result qz_lx_global_me_pyramids(std::span<const pyramid_levels<const uint8_t>> pyramids,
                                         std::span<const qz_lx_me_config> config,
                                         std::span<qz_lx_motion> motions);

// The same for views of pyramid frames of the layout three_taps, each with the number of its levels
// in `depths`. Motions are written only if all are found, and never that of an unknown model.
qz_lx_me_result qz_lx_estimate_alignment(std::span<const qz_lx_planar_image> pyramids,
                                         std::span<const int32_t> depths,
                                         std::span<const qz_lx_me_config> config,
                                         std::span<qz_lx_motion> motions);

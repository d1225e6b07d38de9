// Warping as the two versions of the distortion correction of the image processing unit do it. Only
// tests run it: HDR has its borders blended (see warp_engine.h).
//
// A plane is drawn in blocks of 64 x 32 pixels. The nodes of a descriptor give the source positions
// of a block's corners, its tetragon; `shift` is 0 for luma and 1 for chroma, which takes every
// second node, halved. Nothing is replicated: the source needs a border that holds every tetragon.
// Both versions return 0, or 1 at the first error, which is logged; what was drawn before it stays.
#pragma once

#include "kit/core/status.h"
#include "registration/gdc_sampler.h"
#include "util/frame.h"
#include "util/warp_descr.h"

enum gdc_border_mode : int32_t {
  gdc_border_zero = 0,
  gdc_border_replicated = 1,
};

// Makes that source: a yuv420 frame within its qz_lx_warp_margins. After a failure `out` is empty.
ruk_status qz_frame_yuv420_copy_with_border(const qz_frame& src, owned_frame& out,
                                            gdc_border_mode border_mode);

// Version 1: nodes in 1/16 pixel, always bilinear.
int warp_block_gdc_v1(plane<const uint8_t> src, plane<uint8_t> dst, const qz_lx_warp_descr& nodes,
                      int shift);

struct gdc_v2_config {
  int32_t interpolation;  // a qz_lx_scale_interp up to bicubic
  // Whether the window of the source that the unit holds for a block (WOI) slides to the right,
  // vector by vector, and not down, line by line.
  bool woi_vectors;
  // Where the unit draws two pixels at once, which limits the tetragons: 0 nowhere, 1 along a row,
  // 2 along a column, 3 along both.
  int32_t performance_point;
  const qz_lx_gdc_coeff_table* table;  // for look-up and bicubic
};

// Version 2: nodes in 1/1024 pixel. A tetragon that the unit could not draw is an error.
int warp_plane_gdc_v2(plane<const uint8_t> src, plane<uint8_t> dst, const qz_lx_warp_descr& nodes,
                      int shift, const gdc_v2_config& config);

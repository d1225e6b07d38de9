// Scaling as the distortion correction of the image processing unit does it.
#pragma once

#include "base/status.h"
#include "lx.h"

// Scales a yuv420 or nv12 image to the size of `dst`, which has the same type, in the arithmetic of
// version `gdc_model`, 1 or 2. The interpolation is nearest, bilinear, bicubic or, with version 2,
// look-up; no side is below 2. A failure is logged and leaves `dst` as it was.
qz_lx_algo_status scale_frame_gdc(const qz_lx_planar_image& src, qz_lx_planar_image& dst,
                                  int32_t interpolation, int32_t gdc_model);

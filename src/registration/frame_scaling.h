// Frames and planar images scaled to the size of another, plane after plane. A failure is logged;
// the planes before it are scaled and those after it untouched.
#pragma once

#include "lx.h"

// Between nv12, yuv420, yuv444 or raw frames of one format, with any qz_lx_scale_interp but
// look-up. 0 on success.
int qz_lx_scale_qz_frame(const qz_frame* src, const qz_frame* dst, uint32_t interpolation);

// The scaling of the operations table (see lx.h).
int32_t qz_lx_scale_frame(const qz_lx_planar_image* src, qz_lx_planar_image* dst,
                          int32_t interpolation, int32_t gdc_model);

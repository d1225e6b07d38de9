// The guided filter smooths a plane and keeps its edges. Each pixel p becomes a * p + b, where a
// rises from 0 to 1 with the variance around it, and b is the rest of the mean there.
#pragma once

#include "base/status.h"
#include "ull/coarse_planes.h"
#include "ull/guided_filter_params.h"
#include "util/resize_plane.h"

// Filters a whole plane into another. A tile that fails is copied, and no detail is added back.
// Detail settings need `detail_low` below `detail_high` and a gain below 16; others leave the plain
// result, with QZ_LX_ALGO_BAD_ARGUMENT.
qz_lx_algo_status qz_lx_guided_filter(const qz_lx_guided_filter_params& params,
                                      plane<const uint8_t> src, plane<uint8_t> dst);

// What a worker keeps from region to region.
struct guided_filter_scratch {
  coarse_planes planes;
  banded_enlargement a, b;
};

// The sides of a region are multiples of this: its cells are whole, and enough to be enlarged.
inline int guided_filter_grain(int scale_shift) { return 2 << scale_shift; }

// Filters a region, with its margin around it in memory and without the detail step. An `out` that
// is smaller takes the top left of the result. Words hold eighths (eighths.h).
template <class In, class Out>
qz_lx_algo_status qz_lx_guided_filter_roi(const qz_lx_guided_filter_params& params, plane<In> in,
                                          plane<Out> out, guided_filter_scratch& scratch);

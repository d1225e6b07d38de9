// One plane resized to the size of another by the kit. Large planes are shared among the workers.
//
// The interpolation is ruk_interp_nearest, _linear, _cubic_bc (the Catmull-Rom spline), _super or
// _lanczos (three lobes). The border is ruk_border_repl or ruk_border_in_mem; nearest and
// supersampling need none. The planes do not overlap. Nothing is logged.
#pragma once

#include "util/plane.h"

// Any status but rukStsNoErr is a failure, also a warning, such as that of an empty plane.
ruk_status qz_lx_resize_plane(plane<const uint8_t> src, plane<uint8_t> dst,
                              ruk_interpolation interpolation, ruk_border_type border);
ruk_status qz_lx_resize_plane(plane<const uint16_t> src, plane<uint16_t> dst,
                              ruk_interpolation interpolation, ruk_border_type border);

// The same with 0, or 1 for any failure.
inline int qz_lx_resize_plane_8u(plane<const uint8_t> src, plane<uint8_t> dst,
                                 ruk_interpolation interpolation, ruk_border_type border) {
  return qz_lx_resize_plane(src, dst, interpolation, border) != rukStsNoErr;
}

inline int qz_lx_resize_plane_16u(plane<const uint16_t> src, plane<uint16_t> dst,
                                  ruk_interpolation interpolation, ruk_border_type border) {
  return qz_lx_resize_plane(src, dst, interpolation, border) != rukStsNoErr;
}

// One plane resized to the size of another by the kit. Large planes are shared among the workers.
//
// The interpolation is ruk_interp_nearest, _linear, _cubic_bc (the Catmull-Rom spline), _super or
// _lanczos (three lobes). The border is ruk_border_repl or ruk_border_in_mem; nearest and
// supersampling need none. The planes do not overlap. Nothing is logged.
#pragma once

#include <algorithm>

#include "base/owned.h"
#include "util/plane.h"

// Any status but rukStsNoErr is a failure, also a warning, such as that of an empty plane. Only
// tests resize samples of 16 bits.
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

// A linear enlargement that is never whole: its bands are made as they are needed, and stay in the
// cache. Its memory serves one plan after another.
class banded_enlargement {
 public:
  // Runs body(first, last) over the bands that cover so many rows.
  template <class Body>
  static void each_band(int height, const Body& body) {
    for (int y = 0; y < height; y += band_height) body(y, std::min(y + band_height, height));
  }

  // `src` has at least 2 x 2 samples, and one more in memory on every side.
  ruk_status plan(plane<const uint16_t> src, ruk_size size);

  // After a plan that succeeded: the band that begins at row `first`. It lasts until the next.
  plane<const uint16_t> band(int first);

 private:
  static constexpr int band_height = 32;

  plane<const uint16_t> source = {};
  ruk_size size = {};
  reused_buffer spec, buffer, rows;
};

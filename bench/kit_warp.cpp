// A plane warped in tiles, as the compositions do it.
#include <algorithm>
#include <cmath>

#include "bench.h"

namespace {

// A turn about the plane's centre with a small shift, and `tilt` as the perspective terms.
struct motion {
  double degrees, tilt;

  void carry(const double from[2], double to[2]) const {
    const double angle = degrees * M_PI / 180;
    const double x = from[0] - large.width / 2;
    const double y = from[1] - large.height / 2;
    const double w = 1 + tilt * (x + y);
    to[0] = (x * std::cos(angle) - y * std::sin(angle)) / w + large.width / 2 + 3.3;
    to[1] = (x * std::sin(angle) + y * std::cos(angle)) / w + large.height / 2 - 2.6;
  }
};

// With `clipped`, the source region of every tile ends short of its quadrangle. Without it, the
// source has a margin that holds them all.
template <class Warp>
void warp_linear(benchmark::State& state, Warp warp, motion moved, bool clipped) {
  constexpr int side = 512;
  const int margin = clipped ? 0 : moved.degrees < 2 ? 64 : 1024;
  const ruk_size size = {large.width + 2 * margin, large.height + 2 * margin};
  const std::vector<uint8_t> src = picture<uint8_t>(size);
  std::vector<uint8_t> dst(pixels(large));

  const auto warp_tile = [&](ruk_rect roi) {
    const double left = roi.x, right = left + roi.width;
    const double top = roi.y, bottom = top + roi.height;
    const double to[4][2] = {{left, top}, {right, top}, {right, bottom}, {left, bottom}};
    double from[4][2];
    for (int i = 0; i < 4; i++) {
      moved.carry(to[i], from[i]);
      for (double& coordinate : from[i]) coordinate += margin;
    }
    const ruk_rect readable = {0, 0, clipped ? int(from[1][0]) : size.width, size.height};
    check(warp(src.data(), size, size.width, readable, from, dst.data(), large.width, roi, to,
               ruk_interp_linear));
  };
  measure(state, large, [&] {
    for (int y = 0; y < large.height; y += side) {
      for (int x = 0; x < large.width; x += side) {
        warp_tile({x, y, std::min(side, large.width - x), std::min(side, large.height - y)});
      }
    }
  });
}
BENCHMARK_CAPTURE(warp_linear, perspective, ruk_warp_perspective_quad_8u_c1, {0.5, 1e-6}, false);
BENCHMARK_CAPTURE(warp_linear, perspective_clipped, ruk_warp_perspective_quad_8u_c1, {0.5, 1e-6},
                  true);
BENCHMARK_CAPTURE(warp_linear, perspective_steep, ruk_warp_perspective_quad_8u_c1, {20, 1e-6},
                  false);
BENCHMARK_CAPTURE(warp_linear, affine, ruk_warp_affine_quad_8u_c1, {0.5, 0}, false);

}  // namespace

// The outline of the frame is taken back into the reference and clipped to it.
#include "registration/overlap.h"

#include <algorithm>
#include <cmath>

#include "kit/matrix/matrix.h"
#include "kit/warp/polygon.h"
#include "kit/warp/warp.h"

namespace {

// Where the corners of `frame` lie in the reference. The inverse is taken in single precision.
// Every processor takes the corners of the lowest level, as they differ between levels.
warp::polygon outline_of(ruk_rect frame, const qz_lx_motion& motion) {
  constexpr int element = sizeof(float), row = 3 * element;
  float forward[9], back[9], work[12];
  std::ranges::copy(motion.m, forward);
  if (ruk_matrix_invert_32f(forward, row, element, work, back, row, element, 3)) return {};

  double rows[3][3], corners[4][2];
  for (int k = 0; k < 9; k++) rows[k / 3][k % 3] = back[k];
  const auto get_quad =
      motion.is_affine() ? sse2::ruk_get_affine_quad : sse2::ruk_get_perspective_quad;
  if (get_quad(frame, corners, rows) == rukStsSizeErr) return {};
  return warp::quadrangle(corners);
}

}  // namespace

overlap_region qz_lx_overlap_region(ruk_size size, const qz_lx_motion& motion) {
  const ruk_rect frame = {0, 0, size.width, size.height};
  const warp::box bounds = warp::box_of(frame);
  const warp::polygon shared = warp::clip(outline_of(frame, motion), bounds);

  // The clipping of a huge outline can leave a vertex outside.
  const auto vertex = [&](int index) -> warp::vertex {
    const auto [x, y] = shared.vertices[index % shared.count];
    return {std::clamp(x, 0.0, bounds.right), std::clamp(y, 0.0, bounds.bottom)};
  };
  overlap_region region = {0, size.width, 0, size.height, 0};
  double twice_area = 0;
  for (int i = 0; i < shared.count; i++) {
    const auto [x, y] = vertex(i);
    const warp::vertex next = vertex(i + 1);
    twice_area += x * next.y - next.x * y;
    region.min_x = std::min(region.min_x, int(x));
    region.max_x = std::max(region.max_x, int(x));
    region.min_y = std::min(region.min_y, int(y));
    region.max_y = std::max(region.max_y, int(y));
  }
  region.area = std::floor(std::abs(twice_area) / 2);
  return region;
}

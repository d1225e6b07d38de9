// The pixels of a window are one vector, row after row, which is filled up to whole registers.
#include "registration/window_loops.h"

namespace LEVEL {
namespace {

constexpr int side = 2 * window_radius + 1;
constexpr int pixels = side * side;
constexpr int length = 32;

// A Gaussian and its derivative along a row, in 2048ths.
constexpr int smoothing[side][side] = {{3, 18, 31, 18, 3},
                                       {18, 127, 220, 127, 18},
                                       {31, 220, 380, 220, 31},
                                       {18, 127, 220, 127, 18},
                                       {3, 18, 31, 18, 3}};
constexpr int derivative[side][side] = {{-8, -21, 0, 21, 8},
                                        {-55, -144, 0, 144, 55},
                                        {-95, -249, 0, 249, 95},
                                        {-55, -144, 0, 144, 55},
                                        {-8, -21, 0, 21, 8}};

// Where each element lies, from the centre, and its weights. The filling lies at the centre and
// weighs nothing.
struct taps {
  double x[length], y[length];
  int16_t value[length], dx[length], dy[length];
};
constexpr taps tap = [] {
  taps all = {};
  for (int k = 0; k < pixels; k++) {
    const int i = k / side, j = k % side;
    all.x[k] = j - window_radius;
    all.y[k] = i - window_radius;
    all.value[k] = smoothing[i][j];
    all.dx[k] = derivative[i][j];
    all.dy[k] = derivative[j][i];
  }
  return all;
}();

// Of the window whose element k is element(k). Only the first `Count` are read.
template <int Count, class Element>
window_values measure(Element element) {
  int value = 0, dx = 0, dy = 0;
#pragma GCC unroll pixels
  for (int k = 0; k < Count; k++) {
    const int16_t level = element(k);
    value += tap.value[k] * level;
    dx += tap.dx[k] * level;
    dy += tap.dy[k] * level;
  }
  return {value >> 4, dx >> 4, dy >> 4};
}

// Of the window whose pixel at (x, y) is pixel(x, y).
template <class Pixel>
window_values measure_around(ruk_point centre, Pixel pixel) {
  return measure<pixels>(
      [=](int k) { return pixel(centre.x + int(tap.x[k]), centre.y + int(tap.y[k])); });
}

// A pixel in the low byte, its right neighbour in the high one.
uint16_t pair_at(const uint8_t* pixel) { return pixel[0] | pixel[1] << 8; }

}  // namespace

window_values qz_lx_window_derivatives(plane<const uint8_t> image, ruk_point centre) {
  return measure_around(centre, [=](int x, int y) { return image[y][x]; });
}

bool qz_lx_window_projective(plane<const uint8_t> frame, ruk_point centre,
                             const qz_lx_motion& motion, window_values& seen) {
  float u[length], v[length];
  int inside = 0;
  for (int k = 0; k < length; k++) {
    const position moved = motion.map({centre.x + tap.x[k], centre.y + tap.y[k]});
    u[k] = float(moved.x);
    v[k] = float(moved.y);
    inside += (u[k] >= 0) & (u[k] <= frame.width - 2) & (v[k] >= 0) & (v[k] <= frame.height - 2);
  }
  if (inside < length) return false;

  uint16_t upper[length] = {}, lower[length] = {};
  for (int k = 0; k < pixels; k++) {
    const uint8_t* const corner = frame[int(v[k])] + int(u[k]);
    upper[k] = pair_at(corner);
    lower[k] = pair_at(corner + frame.step);
  }

  seen = measure<length>([&](int k) {
    const float fx = u[k] - int(u[k]);
    const float fy = v[k] - int(v[k]);
    const float left = (1 - fy) * (upper[k] & 255) + fy * (lower[k] & 255);
    const float right = (1 - fy) * (upper[k] >> 8) + fy * (lower[k] >> 8);
    return int16_t(left * (1 - fx) + right * fx);
  });
  return true;
}

bool qz_lx_window_translated(plane<const uint8_t> frame, ruk_point centre,
                             const qz_lx_motion& motion, window_values& seen) {
  const double whole_x = __builtin_floor(motion.m[2]);
  const double whole_y = __builtin_floor(motion.m[5]);
  // The interpolation reads one more column and row.
  if (!window_fits(centre.x + whole_x, frame.width - 1)) return false;
  if (!window_fits(centre.y + whole_y, frame.height - 1)) return false;

  const float fx = float(motion.m[2] - whole_x);
  const float fy = float(motion.m[5] - whole_y);
  seen = measure_around({centre.x + int(whole_x), centre.y + int(whole_y)}, [=](int x, int y) {
    return int16_t((1 - fy) * (1 - fx) * frame[y][x] + (1 - fy) * fx * frame[y][x + 1] +
                   (1 - fx) * fy * frame[y + 1][x] + fx * fy * frame[y + 1][x + 1]);
  });
  return true;
}

}  // namespace LEVEL

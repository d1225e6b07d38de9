// The windows through which two frames are compared, and the two ways of placing them.
#include "registration/motion_samples.h"

#include <algorithm>
#include <cmath>

#include "registration/overlap.h"

namespace {

constexpr int window_side = 2 * window_radius + 1;

// A Gaussian and its derivative along a row, in 2048ths.
constexpr int smoothing[window_side][window_side] = {{3, 18, 31, 18, 3},
                                                     {18, 127, 220, 127, 18},
                                                     {31, 220, 380, 220, 31},
                                                     {18, 127, 220, 127, 18},
                                                     {3, 18, 31, 18, 3}};
constexpr int derivative[window_side][window_side] = {{-8, -21, 0, 21, 8},
                                                      {-55, -144, 0, 144, 55},
                                                      {-95, -249, 0, 249, 95},
                                                      {-55, -144, 0, 144, 55},
                                                      {-8, -21, 0, 21, 8}};

// The window whose pixel in row i and column j, counted from its corner, is pixel(i, j).
template <class Pixel>
window_values measure(Pixel pixel) {
  int value = 0, dx = 0, dy = 0;
  for (int i = 0; i < window_side; i++) {
    for (int j = 0; j < window_side; j++) {
      const int level = pixel(i, j);
      value += smoothing[i][j] * level;
      dx += derivative[i][j] * level;
      dy += derivative[j][i] * level;
    }
  }
  return {value >> 4, dx >> 4, dy >> 4};
}

// Whether the window around `centre` fits into a side. What is not a number does not.
bool window_fits(double centre, int side) {
  return centre >= window_radius && centre < side - window_radius;
}

}  // namespace

window_values qz_lx_window_derivatives(plane<const uint8_t> image, ruk_point centre) {
  const int left = centre.x - window_radius, top = centre.y - window_radius;
  return measure([&](int i, int j) { return image[top + i][left + j]; });
}

std::optional<window_values> qz_lx_window_projective(plane<const uint8_t> frame, ruk_point centre,
                                                     const qz_lx_motion& motion) {
  const int left = centre.x - window_radius, top = centre.y - window_radius;
  float us[window_side][window_side], vs[window_side][window_side];
  bool inside = true;
  for (int i = 0; i < window_side; i++) {
    for (int j = 0; j < window_side; j++) {
      const position moved = motion.map({double(left + j), double(top + i)});
      const float u = us[i][j] = float(moved.x);
      const float v = vs[i][j] = float(moved.y);
      inside &= u >= 0 && u <= frame.width - 2 && v >= 0 && v <= frame.height - 2;
    }
  }
  if (!inside) return {};

  return measure([&](int i, int j) {
    const int x = int(us[i][j]), y = int(vs[i][j]);
    const float fx = us[i][j] - x, fy = vs[i][j] - y;
    const auto column = [&](int at) { return (1 - fy) * frame[y][at] + fy * frame[y + 1][at]; };
    return int(column(x) * (1 - fx) + column(x + 1) * fx);
  });
}

std::optional<window_values> qz_lx_window_translated(plane<const uint8_t> frame, ruk_point centre,
                                                     const qz_lx_motion& motion) {
  const double whole_x = std::floor(motion.m[2]), whole_y = std::floor(motion.m[5]);
  // The interpolation reads one more column and row.
  if (!window_fits(centre.x + whole_x, frame.width - 1)) return {};
  if (!window_fits(centre.y + whole_y, frame.height - 1)) return {};

  const int left = centre.x + int(whole_x) - window_radius;
  const int top = centre.y + int(whole_y) - window_radius;
  const float fx = float(motion.m[2] - whole_x), fy = float(motion.m[5] - whole_y);
  return measure([&](int i, int j) {
    const uint8_t* const upper = frame[top + i] + left + j;
    const uint8_t* const lower = frame[top + i + 1] + left + j;
    return int((1 - fy) * (1 - fx) * upper[0] + (1 - fy) * fx * upper[1] +
               (1 - fx) * fy * lower[0] + fx * fy * lower[1]);
  });
}

std::optional<sample> compare_at(ruk_point at, plane<const uint8_t> reference,
                                 plane<const uint8_t> frame, const qz_lx_motion& motion,
                                 window_reader read) {
  if (!window_fits(at.x, reference.width) || !window_fits(at.y, reference.height)) return {};
  const std::optional<window_values> moved = read(frame, at, motion);
  if (!moved) return {};
  const window_values still = qz_lx_window_derivatives(reference, at);
  return sample{at, float(still.dx + moved->dx) / 2, float(still.dy + moved->dy) / 2,
                float(moved->value - still.value)};
}

sample_grid grid_over_overlap(ruk_size size, const qz_lx_motion& motion, int wanted) {
  const overlap_region overlap = qz_lx_overlap_region(size, motion);
  const int left = std::max(overlap.min_x, window_radius) + 1;
  const int right = std::min(overlap.max_x, size.width - window_radius) - 1;
  const int top = std::max(overlap.min_y, window_radius) + 1;
  const int bottom = std::min(overlap.max_y, size.height - window_radius) - 1;
  const int step = std::max(int(std::sqrt(overlap.area / wanted)), 1);
  const auto points_along = [=](int length) { return std::max((length + step - 1) / step, 0); };
  return {{left, top}, step, points_along(right - left), points_along(bottom - top)};
}

point_list<10> spread_over_tile(int side) {
  point_list<10> places;
  const auto add = [&](int x, int y) {
    const auto same = [=](ruk_point known) { return known.x == x && known.y == y; };
    if (x < side && y < side && std::ranges::none_of(places, same)) places.add({x, y});
  };
  add(0, 0);
  if (side == 3) {
    constexpr ruk_point ninths[] = {{1, 1}, {2, 2}, {1, 2}, {2, 1}, {1, 0}, {0, 1}, {2, 0}, {0, 2}};
    for (const ruk_point place : ninths) places.add(place);
    return places;
  }

  // The centres of ever smaller squares, each time followed by the middles of their sides.
  for (int pitch = side; pitch > 1 && places.size() < 10; pitch /= 2) {
    const int half = pitch / 2;
    const auto at_centres = [&](auto visit) {
      for (int y = half; y < side; y += pitch) {
        for (int x = half; x < side; x += pitch) visit(x, y);
      }
    };
    at_centres(add);
    at_centres([&](int x, int y) {
      add(x, y - half);
      add(x + half, y);
      add(x, y + half);
      add(x - half, y);
    });
  }
  return places;
}

sparse_points choose_sparse_points(plane<const uint8_t> level, const qz_lx_me_config& config) {
  const int right = level.width - window_radius, bottom = level.height - window_radius;
  const double area = double(right - window_radius) * (bottom - window_radius);
  const int side = int(std::sqrt(std::max(area / config.samples, 1.0)) + 0.5);

  sparse_points points;
  int enough = most_samples;  // the first place is visited in all tiles
  for (const ruk_point place : spread_over_tile(side)) {
    for (int y = window_radius + place.y; y < bottom; y += side) {
      for (int x = window_radius + place.x; x < right; x += side) {
        if (points.size() >= enough) return points;
        const uint8_t value = level[y][x];
        if (value >= config.sample_low && value <= config.sample_high) points.add({x, y});
      }
    }
    enough = config.samples;
  }
  return points;
}

// The comparison at one point, and the two ways of choosing points: a grid and a sparse set.
#include "registration/motion_samples.h"

#include <algorithm>
#include <cmath>

#include "registration/overlap.h"

namespace {

// The pixels where the middle row and column of a window end.
struct window_ends {
  // Grey values at those pixels, not positions.
  int left, right, top, bottom;

  // Positive where the picture gets brighter to the right. The sign lets clearest_point_in tell an
  // edge from its reverse.
  int across() const { return right - left; }
  int down() const { return bottom - top; }
  bool are_within(int low, int high) const {
    const auto [least, greatest] = std::minmax({left, right, top, bottom});
    return least >= low && greatest <= high;
  }
};

// Reads without a check, so the point must be at least window_radius from each side.
// clearest_point_in tests its whole square before it calls this.
window_ends ends_at(plane<const uint8_t> image, ruk_point at) {
  constexpr int reach = window_radius;
  const auto [x, y] = at;
  return {image[y][x - reach], image[y][x + reach], image[y - reach][x], image[y + reach][x]};
}

}  // namespace

std::optional<sample> compare_at(ruk_point at, plane<const uint8_t> reference,
                                 plane<const uint8_t> frame, const qz_lx_motion& motion,
                                 const window_reader& read) {
  // The reference window is tested here, before its derivatives are read, while `read` itself
  // reports whether the moved window lies in the frame.
  if (!window_fits(at.x, reference.width) || !window_fits(at.y, reference.height)) return {};
  window_values moved;
  if (!read(frame, at, motion, moved)) return {};
  const window_values still = qz_lx_window_derivatives(reference, at);
  // Dividing as float keeps the half: gradients of 5 and 4 give 4.5.
  return sample{at, float(still.dx + moved.dx) / 2, float(still.dy + moved.dy) / 2,
                float(moved.value - still.value)};
}

sample_grid grid_over_overlap(ruk_size size, const qz_lx_motion& motion, int wanted) {
  const overlap_region overlap = qz_lx_overlap_region(size, motion);
  // Both the overlap and the room that a window needs limit the grid, with one more pixel to spare
  // on each side.
  const int left = std::max(overlap.min_x, window_radius) + 1;
  const int right = std::min(overlap.max_x, size.width - window_radius) - 1;
  const int top = std::max(overlap.min_y, window_radius) + 1;
  const int bottom = std::min(overlap.max_y, size.height - window_radius) - 1;
  // Each point stands for a square of area / wanted pixels: 480000 pixels and 1200 points give
  // squares of 400 and a step of 20. At least 1, or the division below would fail.
  int step = std::max(int(std::sqrt(overlap.area / wanted)), 1);
  // Rounds up, so a length of 100 at a step of 20 has 5 points, and a negative length has none.
  // `step` is captured by reference, so the counts follow as it grows.
  const auto points_along = [&](int length) { return std::max((length + step - 1) / step, 0); };
  const auto columns = [&] { return points_along(right - left); };
  const auto rows = [&] { return points_along(bottom - top); };
  while (columns() * rows() > most_grid_points) step++;  // the overlap is a sliver of its box
  return {{left, top}, step, columns(), rows()};
}

ruk_point clearest_point_in(ruk_point corner, int side, plane<const uint8_t> reference,
                            plane<const uint8_t> frame, const qz_lx_motion& motion,
                            const qz_lx_me_config& config) {
  // Only the corner goes through the motion. Within the square the frame is read at the same
  // offsets as the reference, as if the motion were a mere shift there.
  const position moved = motion.map({double(corner.x), double(corner.y)});
  const auto fits = [=](plane<const uint8_t> image, double x, double y) {
    // Testing the near and the far corner covers all the probes between them.
    return window_fits(x, image.width) && window_fits(y, image.height) &&
           window_fits(x + side, image.width) && window_fits(y + side, image.height);
  };
  if (!fits(reference, corner.x, corner.y) || !fits(frame, moved.x, moved.y)) return corner;

  // The conversion cuts off the fraction, so adding a half rounds positions that are not negative
  // to the nearest pixel.
  const ruk_point shown = {int(moved.x + 0.5), int(moved.y + 0.5)};
  // Rounded up, so there are at most four probes a side: a side of 20 is probed at 0, 5, 10 and
  // 15.
  const int pitch = (side + 3) / 4;  // sixteen pixels are enough
  ruk_point clearest = corner;
  int most = 0;
  for (int i = 0; i < side; i += pitch) {
    for (int j = 0; j < side; j += pitch) {
      const ruk_point at = {corner.x + j, corner.y + i};
      const window_ends here = ends_at(reference, at);
      const window_ends there = ends_at(frame, {shown.x + j, shown.y + i});
      // Large where both edges are steep and point the same way. Ends of (10, 0) and (8, 3) give
      // 80, while (10, 0) and (-8, 3) give -80 and cannot win.
      const int alike = here.across() * there.across() + here.down() * there.down();
      // Since `most` starts at 0, flat or opposed places leave the corner chosen, and among equals
      // the first one stays. The range is asked of the reference alone.
      if (alike <= most || !here.are_within(config.sample_low, config.sample_high)) continue;
      most = alike;
      clearest = at;
    }
  }
  return clearest;
}

point_list<10> spread_over_tile(int side) {
  point_list<10> places;
  const auto add = [&](int x, int y) {
    const auto same = [=](ruk_point known) { return known.x == x && known.y == y; };
    // Neighbouring squares share the middles of their sides, and some middles fall outside the
    // tile. Both are dropped here.
    if (x < side && y < side && std::ranges::none_of(places, same)) places.add({x, y});
  };
  add(0, 0);
  // Halving a side of 3 would end after the centre and the middles, without three of the corners.
  // So all nine pixels are listed.
  if (side == 3) {
    constexpr ruk_point ninths[] = {{1, 1}, {2, 2}, {1, 2}, {2, 1}, {1, 0}, {0, 1}, {2, 0}, {0, 2}};
    for (const ruk_point place : ninths) places.add(place);
    return places;
  }

  // The centres of ever smaller squares, each time followed by the middles of their sides.
  for (int pitch = side; pitch > 1 && places.size() < 10; pitch /= 2) {
    // For a side of 8 the first round adds (4, 4), (4, 0) and (0, 4), and the second (2, 2), (6,
    // 2), (2, 6) and (6, 6), then (2, 0) and (4, 2), which makes ten with the origin.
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
  // One tile for each wanted sample, with its side rounded to whole pixels: 100000 pixels and 400
  // samples give 250 a tile and a side of 16. The lower limit of 1 keeps the loops below
  // advancing.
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
    // From the second place on, the wanted number is the limit. These passes make up for tiles
    // whose earlier pixels were too dark or too bright.
    enough = config.samples;
  }
  // Fewer than wanted if the places run out, and perhaps none, which motion_search::run answers
  // with QZ_LX_ME_NONE.
  return points;
}

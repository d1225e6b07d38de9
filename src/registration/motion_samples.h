// Where two frames are compared, and what is seen there through a window of 5 x 5 pixels.
#pragma once

#include <array>
#include <optional>
#include <span>

#include "registration/global_motion.h"
#include "registration/motion_model.h"

inline constexpr int least_samples = 400;
inline constexpr int most_samples = 1200;

// From the centre of a window to its edge.
inline constexpr int window_radius = 2;

// Smoothed, in 128ths of a grey level.
struct window_values {
  int value, dx, dy;
};

// The window lies inside the image.
window_values qz_lx_window_derivatives(plane<const uint8_t> image, ruk_point centre);

// The same for a window of the reference as `frame` shows it under a motion, interpolated and
// rounded down. None where that needs pixels which the frame does not have.
using window_reader = std::optional<window_values> (*)(plane<const uint8_t> frame, ruk_point centre,
                                                       const qz_lx_motion& motion);
std::optional<window_values> qz_lx_window_projective(plane<const uint8_t> frame, ruk_point centre,
                                                     const qz_lx_motion& motion);
// Of the motion only its shift counts.
std::optional<window_values> qz_lx_window_translated(plane<const uint8_t> frame, ruk_point centre,
                                                     const qz_lx_motion& motion);

// None where the window leaves the reference or the frame.
std::optional<sample> compare_at(ruk_point at, plane<const uint8_t> reference,
                                 plane<const uint8_t> frame, const qz_lx_motion& motion,
                                 window_reader read);

// Points `step` apart, from `first` on.
struct sample_grid {
  ruk_point first;
  int step;
  int columns, rows;  // 0 if there is no room
};

// About so many points over the overlap of two frames.
sample_grid grid_over_overlap(ruk_size size, const qz_lx_motion& motion, int wanted);

// A list that stops growing when it is full.
template <int Capacity>
class point_list {
 public:
  void add(ruk_point point) {
    if (count < Capacity) points[count++] = point;
  }
  int size() const { return count; }
  const ruk_point* begin() const { return points; }
  const ruk_point* end() const { return points + count; }

 private:
  ruk_point points[Capacity];
  int count = 0;
};

// Up to ten places in a square tile, each far from those before it.
point_list<10> spread_over_tile(int side);

// Pixels with values from `sample_low` to `sample_high`, evenly spread: the first place of all
// tiles, then further places until there are `samples`.
using sparse_points = point_list<most_samples>;
sparse_points choose_sparse_points(plane<const uint8_t> level, const qz_lx_me_config& config);

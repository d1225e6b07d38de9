// Where two frames are compared, and how they differ there.
#pragma once

#include <optional>

#include "registration/global_motion.h"
#include "registration/motion_model.h"
#include "registration/window_loops.h"

inline constexpr int least_samples = 400;
inline constexpr int most_samples = 1200;
inline constexpr int most_grid_points = 5000;  // a grid can have more than was wanted

// None where the window leaves the reference or the frame.
std::optional<sample> compare_at(ruk_point at, plane<const uint8_t> reference,
                                 plane<const uint8_t> frame, const qz_lx_motion& motion,
                                 const window_reader& read);

// Points `step` apart, from `first` on.
struct sample_grid {
  ruk_point first;
  int step;
  int columns, rows;  // 0 if there is no room

  template <class Visit>
  void for_each(const Visit& visit) const {
    for (int i = 0; i < rows; i++) {
      for (int j = 0; j < columns; j++) visit(ruk_point{first.x + j * step, first.y + i * step});
    }
  }
};

// About so many points over the overlap of two frames, and never more than most_grid_points.
sample_grid grid_over_overlap(ruk_size size, const qz_lx_motion& motion, int wanted);

// About the point of a square of the reference at which both frames rise the most alike, and so
// tell the most of their motion. Only points within the range of the samples count; without any, it
// is the corner.
ruk_point clearest_point_in(ruk_point corner, int side, plane<const uint8_t> reference,
                            plane<const uint8_t> frame, const qz_lx_motion& motion,
                            const qz_lx_me_config& config);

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

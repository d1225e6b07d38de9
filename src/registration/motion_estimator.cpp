// Gauss-Newton steps on each level of the pyramids: compare the frames at some hundred points under
// the motion so far, solve robustly for the step that would make them agree, and take it.
//
// What moves in the picture can lead such a search astray, and so can a frame that is nearly black.
// Then the frames do not look alike under the motion. So rest and simpler motions are tried too,
// and the best of all is taken.
//
// All of it runs on the caller's thread: the points of a step take a tenth of a millisecond, and
// callers estimate their frames side by side.
#include "registration/motion_estimator.h"

#include <algorithm>
#include <cmath>

#include "registration/motion_samples.h"

namespace {

using pyramid = pyramid_levels<const uint8_t>;
using level_points = point_list<most_grid_points>;

constexpr int most_levels = 16;

// A level is done when a step moves no corner by more pixels.
constexpr double settled = 0.01;

// Frames that are as alike leave no doubt about a motion. They are measured on the first level with
// no longer side: finer ones show more noise.
constexpr double surely_alike = 0.5;
constexpr int longest_measured = 1024;

// Of 3000 pairs of photographs, those of one scene had 0.5 or more in common, even with one of them
// nearly black, and those of two scenes 0.4 or less, but for a few with one that is nearly white.
constexpr double least_in_common = 0.45;
// Two grey levels a pixel: as steep as noise alone is on the coarsest level.
constexpr double steep_as_noise = 256;

// In the sides of a level.
constexpr ruk_point corners[] = {{0, 0}, {1, 0}, {0, 1}, {1, 1}};
constexpr int equations_of_corners = 2 * std::size(corners);

bool within(int value, int low, int high) { return value >= low && value <= high; }

bool can_estimate(const pyramid& reference, const pyramid& frame, const qz_lx_me_config& config) {
  if (!within(config.sample_levels, 1, most_levels)) return false;
  if (!within(config.search_levels, 1, most_levels)) return false;
  if (!within(config.samples, least_samples, most_samples)) return false;
  if (config.search_levels > std::min(reference.depth, frame.depth)) return false;
  if (config.sampling != QZ_LX_ME_SPARSE) return within(config.sampling, 0, 1);
  return config.sampling_variant == 0 && config.sample_levels <= frame.depth;
}

double dot(const window_values& a, const window_values& b) {
  return double(a.dx) * b.dx + double(a.dy) * b.dy;
}

double steepness(const window_values& seen) { return std::hypot(seen.dx, seen.dy); }

class motion_search {
 public:
  motion_search(const pyramid& reference, const pyramid& frame, const qz_lx_me_config& config,
                qz_lx_motion& motion)
      : reference(reference), frame(frame), config(config), motion(motion) {
    if (is_sparse) sparse = choose_sparse_points(frame[config.sample_levels - 1], config);
  }

  qz_lx_me_result run() {
    if (!system) return QZ_LX_ME_NO_MEMORY;
    if (is_sparse && sparse.size() == 0) return QZ_LX_ME_NONE;
    if (wanted != QZ_LX_ME_PROJECTIVE) return search(wanted) ? QZ_LX_ME_FOUND : QZ_LX_ME_NONE;

    qz_lx_motion best;
    double most_alike = -INFINITY;
    const auto compare = [&] {
      const double alike = likeness();
      if (alike <= most_alike) return;
      best = motion;
      most_alike = alike;
    };
    if (search(wanted)) compare();
    if (most_alike >= surely_alike) return QZ_LX_ME_FOUND;

    motion = {};
    compare();
    for (const int32_t simpler : {QZ_LX_ME_AFFINE, QZ_LX_ME_RIGID, QZ_LX_ME_TRANSLATION}) {
      if (most_alike < surely_alike && search(simpler)) compare();
    }
    motion = best;
    return shows_the_same() ? QZ_LX_ME_FOUND : QZ_LX_ME_NONE;
  }

 private:
  // False if the search has run out of the frame.
  bool search(int32_t kind) {
    motion = start();
    for (int level = coarsest; level >= 0; level--) {
      if (!refine(level, motion_model_of(model_on(level, kind)))) return false;
      if (level > 0) motion = motion.scaled(2);
    }
    return true;
  }

  int longer_side(int level) const {
    return std::max(reference[level].width, reference[level].height);
  }

  // The few pixels of a coarse level are enough for a shift: with more freedom, a motion would
  // follow what moves in the picture. Finer levels must take over in time, or the last of them
  // would look in vain for the perspective of a camera that has turned. With longer sides than 256
  // and 512, fewer known motions were found again in photographs.
  int32_t model_on(int level, int32_t kind) const {
    const int side = longer_side(level);
    if (kind != QZ_LX_ME_PROJECTIVE || level == 0 || side > 512) return kind;
    return side > 256 ? QZ_LX_ME_AFFINE : QZ_LX_ME_TRANSLATION;
  }

  // Visits what the reference and the frame show, all over their overlap under the motion.
  template <class Visit>
  void for_each_place(int level, const Visit& visit) const {
    const qz_lx_motion here = motion.scaled(std::ldexp(1, -level));
    grid_over_overlap(reference[level].size(), here, most_samples).for_each([&](ruk_point at) {
      window_values moved;
      if (!qz_lx_window_projective(frame[level], at, here, moved)) return;
      visit(qz_lx_window_derivatives(reference[level], at), moved);
    });
  }

  // How far the gradients of the frames agree under the motion: 1 if they are the same, about 0 if
  // they have nothing to do with each other.
  double likeness() const {
    int level = 0;
    while (level < coarsest && longer_side(level) > longest_measured) level++;
    double same = 0, all = 1;
    for_each_place(level, [&](const window_values& still, const window_values& moved) {
      const double steeper = std::max({steepness(still), steepness(moved), 1.0});
      same += dot(still, moved) / steeper;
      all += steeper;
    });
    return same / all;
  }

  // Whether the frames are of one scene. Each place counts by what both show there: a frame that is
  // nearly black still has the lights. Frames without texture agree in that, but a frame that is
  // black all over does not agree with one that shows something.
  bool shows_the_same() const {
    double same = 0, all = 0;
    for_each_place(coarsest, [&](const window_values& still, const window_values& moved) {
      const double here = std::max(steepness(still), steep_as_noise);
      const double there = std::max(steepness(moved), steep_as_noise);
      same += dot(still, moved) + steep_as_noise * steep_as_noise;
      all += here * there;
    });
    return same >= least_in_common * all;
  }

  // Only the very first step goes from one focal length to the other.
  level_geometry geometry_of(int level, int step) const {
    const bool first = level == coarsest && step == 0;
    return {reference[level].size(), std::ldexp(config.focal_current, -level),
            std::ldexp(first ? config.focal_reference : config.focal_current, -level)};
  }

  qz_lx_motion start() const {
    if (wanted != QZ_LX_ME_ROTATION) return {};
    const level_geometry level = geometry_of(coarsest, 0);
    return qz_lx_homography_recenter(zoom_by(level.focal_b / level.focal_a), level.centre());
  }

  // False without points.
  bool refine(int level, const motion_model& model) {
    const level_points points = points_on(level);
    if (points.size() == 0) return false;
    const int steps = level == 0 ? config.iterations_finest : config.iterations_coarse;
    for (int k = 0; k < steps; k++) {
      const level_geometry geometry = geometry_of(level, k);
      system.restart(model.parameter_count);
      bool frames_differ = false;
      for (const ruk_point at : points) {
        frames_differ |= qz_lx_linearize_sample(at, level, model, geometry);
      }
      // Where nothing differs, a solution would be its own rounding, and lead astray.
      if (!system.is_overdetermined() || !frames_differ) break;
      if (model.has_perspective) hold_corners(model, geometry);

      const unknowns p = system.qz_lx_irls_solve(qz_lx_weights_tukey, 0, config.irls_iterations);
      const qz_lx_motion step = model.qz_lx_motion_from_params(p, geometry);
      if (qz_lx_motion_compose(model, motion, step, geometry.size) <= settled) break;
    }
    return true;
  }

  // One in each square of a grid over what both frames show, or about each of the sparse points.
  level_points points_on(int level) const {
    level_points points;
    const auto add_from = [&](ruk_point corner, int side) {
      points.add(clearest_point_in(corner, side, reference[level], frame[level], motion, config));
    };
    if (is_sparse) {
      const int shift = config.sample_levels - 1 - level;
      const auto on_level = [=](int x) { return shift > 0 ? x << shift : x >> -shift; };
      for (const auto [x, y] : sparse) add_from({on_level(x), on_level(y)}, on_level(1));
    } else {
      const sample_grid grid = grid_over_overlap(reference[level].size(), motion, config.samples);
      grid.for_each([&](ruk_point corner) { add_from(corner, grid.step); });
    }
    return points;
  }

  // Adds the equation of a point, unless its window leaves a frame. True if the frames differ
  // there.
  bool qz_lx_linearize_sample(ruk_point at, int level, const motion_model& model,
                              const level_geometry& geometry) {
    const std::optional<sample> seen =
        compare_at(at, reference[level], frame[level], motion, model.read);
    if (!seen) return false;
    system.add(model.linearize(*seen, geometry));
    return seen->e != 0;
  }

  // As if each corner showed two edges that agree. A perspective would else run wild where the
  // frames show too little. With a tenth or ten times the gradient, fewer known motions were found.
  void hold_corners(const motion_model& model, const level_geometry& geometry) {
    constexpr float gradient = 1000;
    for (const auto [right, down] : corners) {
      const ruk_point at = {right * geometry.size.width, down * geometry.size.height};
      system.add(model.linearize({at, gradient, 0, 0}, geometry));
      system.add(model.linearize({at, 0, gradient, 0}, geometry));
    }
  }

  const pyramid& reference;
  const pyramid& frame;
  const qz_lx_me_config& config;
  qz_lx_motion& motion;

  const int coarsest = config.search_levels - 1;
  const int32_t wanted = is_known_model(config.model) ? config.model : QZ_LX_ME_PROJECTIVE;
  const bool is_sparse = config.sampling == QZ_LX_ME_SPARSE;

  sparse_points sparse;  // on the level sample_levels - 1
  linear_system system{most_grid_points + equations_of_corners};
};

}  // namespace

qz_lx_me_result qz_lx_estimate_frame_motion(const pyramid& reference, const pyramid& frame,
                                            const qz_lx_me_config& config, qz_lx_motion& motion) {
  if (!can_estimate(reference, frame, config)) return QZ_LX_ME_NONE;
  return motion_search(reference, frame, config, motion).run();
}

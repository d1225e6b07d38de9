// Gauss-Newton steps on each level of the pyramids: compare the frames at some hundred points under
// the motion so far, solve robustly for the step that would make them agree, and take it.
//
// All of it runs on the caller's thread: the points of a step take a tenth of a millisecond, and
// callers estimate their frames side by side.
#include "registration/motion_estimator.h"

#include <algorithm>
#include <cmath>

#include "registration/motion_samples.h"

namespace {

using pyramid = pyramid_levels<const uint8_t>;

constexpr int most_levels = 16;

// A level is done when a step moves no corner by more pixels.
constexpr double settled = 0.01;

bool within(int value, int low, int high) { return value >= low && value <= high; }

bool can_estimate(const pyramid& reference, const pyramid& frame, const qz_lx_me_config& config) {
  if (!within(config.sample_levels, 1, most_levels)) return false;
  if (!within(config.search_levels, 1, most_levels)) return false;
  if (!within(config.samples, least_samples, most_samples)) return false;
  if (config.search_levels > std::min(reference.depth, frame.depth)) return false;
  if (config.sampling != QZ_LX_ME_SPARSE) return within(config.sampling, 0, 1);
  return config.sampling_variant == 0 && config.sample_levels <= frame.depth;
}

class motion_search {
 public:
  motion_search(const pyramid& reference, const pyramid& frame, const qz_lx_me_config& config,
                qz_lx_motion& motion)
      : reference(reference), frame(frame), config(config), motion(motion) {
    if (is_sparse) points = choose_sparse_points(frame[config.sample_levels - 1], config);
  }

  bool run() {
    motion = start();
    for (int level = coarsest; level >= 0; level--) {
      look_for(model_on(level));
      if (!refine(level)) return false;
      if (level > 0) motion = motion.scaled(2);
    }
    return true;
  }

 private:
  // The few pixels of a coarse level are enough for a shift: with more freedom, a motion would
  // follow what moves in the picture. Finer levels must take over in time, or the last of them
  // would look in vain for the perspective of a camera that has turned.
  int32_t model_on(int level) const {
    const bool is_projective = config.model == QZ_LX_ME_PROJECTIVE || !is_known_model(config.model);
    const int side = std::max(reference[level].width, reference[level].height);
    if (!is_projective || level == 0 || side > 512) return config.model;
    return side > 256 ? QZ_LX_ME_AFFINE : QZ_LX_ME_TRANSLATION;
  }

  void look_for(int32_t kind) {
    model = &motion_model_of(kind);
    read = kind == QZ_LX_ME_TRANSLATION ? &qz_lx_window_translated : &qz_lx_window_projective;
  }

  // Only the very first step goes from one focal length to the other.
  level_geometry geometry_of(int level, int step) const {
    const bool first = level == coarsest && step == 0;
    return {reference[level].size(), std::ldexp(config.focal_current, -level),
            std::ldexp(first ? config.focal_reference : config.focal_current, -level)};
  }

  qz_lx_motion start() const {
    if (config.model != QZ_LX_ME_ROTATION) return {};
    const level_geometry level = geometry_of(coarsest, 0);
    return qz_lx_homography_recenter(zoom_by(level.focal_b / level.focal_a), level.centre());
  }

  bool refine(int level) {
    const int steps = level == 0 ? config.iterations_finest : config.iterations_coarse;
    for (int k = 0; k < steps; k++) {
      const level_geometry geometry = geometry_of(level, k);
      frames_differ = false;
      const bool found = is_sparse ? gather_sparse(level, geometry) : gather_grid(level, geometry);
      if (!found) return false;
      // Where nothing differs, a solution would be its own rounding, and lead astray.
      if (!system.is_overdetermined() || !frames_differ) break;

      const unknowns p = system.qz_lx_irls_solve(qz_lx_weights_tukey, 0, config.irls_iterations);
      const qz_lx_motion step = model->qz_lx_motion_from_params(p, geometry);
      if (qz_lx_motion_compose(*model, motion, step, geometry.size) <= settled) break;
    }
    return true;
  }

  bool gather_grid(int level, const level_geometry& geometry) {
    const auto [first, step, columns, rows] =
        grid_over_overlap(geometry.size, motion, config.samples);
    if (!system.restart(model->parameter_count, int64_t(columns) * rows)) return false;
    for (int i = 0; i < rows; i++) {
      for (int j = 0; j < columns; j++) {
        qz_lx_linearize_sample({first.x + j * step, first.y + i * step}, level, geometry);
      }
    }
    return true;
  }

  bool gather_sparse(int level, const level_geometry& geometry) {
    if (!system.restart(model->parameter_count, points.size())) return false;
    const int shift = config.sample_levels - 1 - level;
    const auto on_level = [=](int x) { return shift > 0 ? x << shift : x >> -shift; };
    for (const auto [x, y] : points) {
      qz_lx_linearize_sample({on_level(x), on_level(y)}, level, geometry);
    }
    return true;
  }

  // Adds the equation of a point, unless its window leaves a frame.
  void qz_lx_linearize_sample(ruk_point at, int level, const level_geometry& geometry) {
    const std::optional<sample> seen =
        compare_at(at, reference[level], frame[level], motion, *read);
    if (!seen) return;
    system.add(model->linearize(*seen, geometry));
    frames_differ |= seen->e != 0;
  }

  const pyramid& reference;
  const pyramid& frame;
  const qz_lx_me_config& config;
  qz_lx_motion& motion;

  const int coarsest = config.search_levels - 1;
  const bool is_sparse = config.sampling == QZ_LX_ME_SPARSE;

  sparse_points points;  // on the level sample_levels - 1
  linear_system system;
  // Of the level at hand.
  const motion_model* model;
  const window_reader* read;
  bool frames_differ = false;  // at any of its points
};

}  // namespace

int qz_lx_estimate_frame_motion(const pyramid& reference, const pyramid& frame,
                                const qz_lx_me_config& config, qz_lx_motion& motion) {
  if (!can_estimate(reference, frame, config)) return 1;
  return motion_search(reference, frame, config, motion).run() ? 0 : 1;
}

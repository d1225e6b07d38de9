// The estimate of one pair of large frames whose pyramids are given.
#include "bench.h"
#include "registration/global_motion.h"
#include "registration/multires_pyramid.h"
#include "scene.h"

namespace {

// Times the global motion estimate between two drawn pictures, once for each way of sampling. The
// drawing and the building of the pyramids come before the measured call, which gets finished
// levels.
void estimate_motion(benchmark::State& state, qz_lx_me_sampling sampling) {
  static const std::array<scene::shot, 3> shots = scene::bracket(4096, 3072);
  static example::picture still = scene::draw(shots[1]);
  // The third shot at the exposure of the second, so the pair does not differ in exposure. Being
  // static, it is drawn once and serves both benchmarks.
  static example::picture moved = [] {
    scene::shot shot = shots[2];
    shot.ev = shots[1].ev;
    return scene::draw(shot);
  }();
  const int depth = search_depth({still.width, still.height});
  const multires_pyramid reference(luma_of(still.frame()), depth);
  const multires_pyramid frame(luma_of(moved.frame()), depth);

  const pyramid_levels<const uint8_t> pyramids[] = {reference, frame};
  // In the order of `pyramids`: the reference is first in both arrays.
  const qz_lx_me_config config[] = {
      {.is_reference = 1},
      {.enabled = 1, .sampling = sampling, .sample_levels = depth, .search_levels = depth}};
  qz_lx_motion motions[2];
  measure(state, {still.width, still.height},
          [&] { return qz_lx_global_me_pyramids(pyramids, config, motions); });
}
BENCHMARK_CAPTURE(estimate_motion, grid, QZ_LX_ME_GRID)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(estimate_motion, sparse, QZ_LX_ME_SPARSE)->Unit(benchmark::kMillisecond);

}  // namespace

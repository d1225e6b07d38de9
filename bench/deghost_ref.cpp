// One pair of the drawn scene, deghosted on the reference target.
#include "hdr/deghost_ref.h"

#include "bench.h"
#include "scene.h"
#include "util/planar_image.h"

namespace {

// Times the selection blend on a pair of shots from one exposure bracket, for each mix of worker
// count and selection mode. Histograms of both shots feed the parameters, so they are computed
// first, and all of this stays outside the timed call.
constexpr ruk_size size = {4096, 3072};

owned_planar_image shot(int index) {
  example::picture drawn = scene::draw(scene::bracket(size.width, size.height)[index]);
  return qz_lx_planar_image_clone(*qz_lx_planar_image_from_frame(drawn.frame()),
                                  qz_lx_planar_yuv420);
}

void deghost_ref(benchmark::State& state) {
  // Static, so that the shots are drawn once although the function runs anew for each pair of
  // arguments.
  static const owned_planar_image dark = shot(0), reference = shot(1);
  const owned_planar_image result = qz_lx_planar_image_clone(*dark, qz_lx_planar_yuv420);
  rgb_histograms of_reference, of_dark;
  check(qz_lx_calc_deghost_rgb_cdf(*reference, of_reference));
  check(qz_lx_calc_deghost_rgb_cdf(*dark, of_dark));
  qz_lx_deghost_params params =
      qz_lx_init_deghost_params(qz_lx_deghost_default_config(-2), of_reference, of_dark);
  // The second argument replaces whatever mode the default configuration chose.
  params.selection_mode = int(state.range(1));

  measure_with_workers(state, 0, size, [&] {
    return qz_lx_deghost_selection_blend(planes_of(*reference), planes_of(*dark),
                                         planes_of(*result), params);
  });
}
BENCHMARK(deghost_ref)
    ->ArgNames({"workers", "selection"})
    ->ArgsProduct({{0, 7}, {0, 1}})
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace

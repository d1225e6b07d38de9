// What a composition measures of each post-view.
#include "bench.h"
#include "hdr/deghost_params.h"
#include "scene.h"
#include "util/frame.h"

namespace {

// Times the luma histogram and the RGB histograms of one drawn scene with noise, at the size of a
// post-view. The scene is drawn before the loop and its frame is read anew in each iteration. Only
// the RGB benchmark varies the number of workers.
constexpr ruk_size post_view = {1024, 768};

example::picture drawn() {
  return scene::draw(
      {.width = post_view.width, .height = post_view.height, .noise = {0.02, 0.003, 1}});
}

void post_view_luma_histogram(benchmark::State& state) {
  example::picture view = drawn();
  qz_lx_hist256 histogram;
  measure(state, post_view,
          [&] { return qz_lx_compute_histogram(luma_of(view.frame()), histogram); });
}
BENCHMARK(post_view_luma_histogram)->UseRealTime();

// By the number of workers.
void post_view_rgb_histograms(benchmark::State& state) {
  example::picture view = drawn();
  rgb_histograms histograms;
  measure_with_workers(state, 0, post_view,
                       [&] { return qz_lx_calc_deghost_rgb_cdf_qz(view.frame(), histograms); });
}
BENCHMARK(post_view_rgb_histograms)->Apply(alone_and_shared);

}  // namespace

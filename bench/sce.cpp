// The enhancement of contrast and the guided filter on whole pictures, by the number of workers.
#include "ull/sce.h"

#include "bench.h"
#include "ull/guided_filter.h"
#include "util/owned_plane.h"

namespace {

constexpr ruk_rect whole = {0, 0, 4096, 3072};

// Times stage(from, to) on a picture of noise.
template <class Stage>
void ull_stage(benchmark::State& state, Stage stage) {
  const ruk_size size = {whole.width, whole.height};
  const std::vector<uint8_t> noise = picture<uint8_t>(size);
  const plane<const uint8_t> from = {noise.data(), size.width, size.width, size.height};
  const owned_rgb_planes<uint8_t> to(size);
  measure_with_workers(state, 0, size, [&] {
    return stage(yuv_planes{from, from, from}.region(whole),
                 yuv_planes{to.r, to.g, to.b}.region(whole));
  });
}

auto sce(yuv_planes<const uint8_t> from, yuv_planes<uint8_t> to) { return qz_lx_sce({}, from, to); }

auto guided_filter(yuv_planes<const uint8_t> from, yuv_planes<uint8_t> to) {
  return qz_lx_guided_filter({1, 1, 100, true, 0, 8, 2}, from.y, to.y);
}

BENCHMARK_CAPTURE(ull_stage, sce, sce)->Apply(alone_and_shared);
BENCHMARK_CAPTURE(ull_stage, guided_filter, guided_filter)->Apply(alone_and_shared);

}  // namespace

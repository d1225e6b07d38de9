// The spatial noise reduction of a whole luma plane, by one thread and by eight.
#include "bench.h"
#include "ull/float_plane.h"
#include "ull/sfnr_luma_engine.h"

namespace {

void sfnr_luma(benchmark::State& state) {
  constexpr ruk_size size = {4096, 3072};
  const std::vector<uint8_t> src = picture<uint8_t>(size);
  const owned_plane<uint8_t> dst(size);
  const auto noise_map = qz_lx_float_plane_alloc({size.width / 8, size.height / 8}, 1e-4f);
  qz_lx_sfnr_luma_settings settings;
  qz_lx_init_sfnr_luma_settings(settings);
  measure_with_workers(state, 0, size, [&] {
    return qz_lx_sfnr_luma_run(settings, {src.data(), size.width, size.width, size.height},
                               noise_map, dst);
  });
}
BENCHMARK(sfnr_luma)->Apply(alone_and_shared);

}  // namespace

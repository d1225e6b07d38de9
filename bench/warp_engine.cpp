// One run of the reference warping engine, in place, with blended borders.
#include "registration/warp_engine.h"

#include "bench.h"

namespace {

// Times the process() call of an engine that is created and initialised beforehand. One frame is
// passed as both source and target, so a run after the first starts from what the one before left
// there.
void reference_warp(benchmark::State& state) {
  constexpr ruk_size size = {4096, 3072};
  constexpr qz_lx_context context = {};
  constexpr qz_lx_motion motion = {{1.001, 0.004, -24.1, -0.004, 1.001, 15.7, 2e-7, 1e-7, 1}};
  // NV12 has half as many chroma rows as luma rows, so 3072 rows take 4608.
  std::vector<uint8_t> bytes = picture<uint8_t>({size.width, size.height * 3 / 2});
  const qz_frame frame = {bytes.data(),
                          int32_t(bytes.size()),
                          size.width,
                          size.height,
                          qz_frame_format_nv12,
                          size.width,
                          0};
  const owned_engine engine = qz_lx_warp_create_ref(&context, &frame, &frame, &motion, {2, 3, 4});
  check(engine.init());

  measure_with_workers(state, 0, size, [&] { return engine.process(); });
}
BENCHMARK(reference_warp)->Apply(alone_and_shared);

}  // namespace

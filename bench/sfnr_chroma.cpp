// The chroma filter of version 2. Its time does not depend on what the frame shows.
#include "ull/sfnr_chroma.h"

#include "bench.h"
#include "ull/float_plane.h"
#include "util/frame.h"

namespace {

void sfnr_chroma(benchmark::State& state) {
  constexpr ruk_size size = {4096, 3072};
  const owned_frame input(qz_alloc_frame(size.width, size.height, qz_frame_format_nv12));
  const owned_frame output(qz_alloc_frame(size.width, size.height, qz_frame_format_yuv420));
  std::ranges::copy(picture<uint8_t>({input->size, 1}), luma_of(*input).data);
  const owned_plane noise_map = qz_lx_float_plane_alloc(grid_of(*input, 8), 1e-4f);

  measure_with_workers(state, 0, size,
                       [&] { return qz_lx_sfnr_chroma_run({}, *input, noise_map, *output); });
}
BENCHMARK(sfnr_chroma)->Apply(alone_and_shared);

}  // namespace

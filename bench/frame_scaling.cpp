// The post-view that ends every composition; the time is that of a pixel of the full frame.
#include "registration/frame_scaling.h"

#include "bench.h"
#include "util/frame.h"

namespace {

// The argument is the number of workers.
void scale_nv12_to_post_view(benchmark::State& state) {
  constexpr ruk_size full = {4096, 3072};
  const owned_frame src(qz_alloc_frame(full.width, full.height, qz_frame_format_nv12));
  const owned_frame dst(qz_alloc_frame(1024, 768, qz_frame_format_nv12));
  std::ranges::copy(picture<uint8_t>({full.width, full.height * 3 / 2}), luma_of(*src).data);
  measure_with_workers(state, 0, full, [&] {
    return qz_lx_scale_qz_frame(src.get(), dst.get(), qz_lx_scale_interp_bilinear);
  });
}
BENCHMARK(scale_nv12_to_post_view)->Apply(alone_and_shared);

}  // namespace

// The post-view that ends every composition; the time is that of a pixel of the full frame.
#include "registration/frame_scaling.h"

#include "bench.h"
#include "platform/parallel.h"
#include "util/frame.h"

namespace {

// The argument is the number of workers.
void scale_nv12_to_post_view(benchmark::State& state) {
  constexpr ruk_size full = {4096, 3072};
  const owned_frame src(qz_alloc_frame(full.width, full.height, qz_frame_format_nv12));
  const owned_frame dst(qz_alloc_frame(1024, 768, qz_frame_format_nv12));
  std::ranges::copy(picture<uint8_t>({full.width, full.height * 3 / 2}), luma_of(*src).data);
  const int usual = platform::worker_count();
  platform::set_worker_count(state.range(0));
  measure(state, full,
          [&] { qz_lx_scale_qz_frame(src.get(), dst.get(), qz_lx_scale_interp_bilinear); });
  platform::set_worker_count(usual);
}
BENCHMARK(scale_nv12_to_post_view)->Arg(0)->Arg(7)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace

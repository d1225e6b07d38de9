// The merge of version 2. Its time does not depend on what the frames show.
#include "ull/wfb.h"
#include "bench.h"
#include "util/frame.h"

namespace {

// Times the merge for 6 and 10 frames, with a workers argument of 0 and of 7. Frame 0 is passed
// apart from the rest, hence one buffer more than the argument says.
void wfb(benchmark::State& state) {
  constexpr ruk_size size = {4096, 3072};
  std::vector buffers(state.range(0) + 1, picture<uint8_t>({size.width, size.height * 3 / 2}));
  std::vector<qz_frame> frames;
  for (std::vector<uint8_t>& bytes : buffers) {
    // The frame is copied by value but its samples stay in `buffers`, which must outlive the last
    // run.
    frames.push_back(*qz_frame_alloc_container(size.width, size.height, size.width, bytes.data(),
                                               int(bytes.size()), qz_frame_format_nv12));
  }
  qz_lx_matrix noise_map = *qz_lx_matrix_alloc(size.width / 8, size.height / 8);

  measure_with_workers(state, 1, size, [&] {
    return qz_lx_wfb_run({}, std::span(frames).subspan(1), frames[0], noise_map);
  });
}
BENCHMARK(wfb)
    ->ArgNames({"frames", "workers"})
    ->ArgsProduct({{6, 10}, {0, 7}})
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace

// The merge of six noisy frames, in which nothing, a tenth or all of the picture has moved.
#include "ull/mfnr.h"

#include "bench.h"

namespace {

// Times the merge of six I420 frames that lie one after another in a single buffer. The first
// argument is the percentage of frame 0's luma that is overwritten, the second the number of
// workers. Frame 1 is put back between runs while the clock is paused.
void mfnr(benchmark::State& state) {
  constexpr ruk_size size = {4096, 3072};
  constexpr int count = 6, width = size.width, height = size.height;
  std::vector<uint8_t> burst = picture<uint8_t>({width, height * 3 / 2}, count);
  for (uint8_t& value : burst) value = 64 + value / 32;

  std::vector<yuv_planes<uint8_t>> frames;
  for (uint8_t* y = burst.data(); frames.size() < count; y += pixels(size) * 3 / 2) {
    uint8_t* const u = y + pixels(size);
    frames.push_back({{y, width, width, height},
                      {u, width / 2, width / 2, height / 2},
                      {u + pixels(size) / 4, width / 2, width / 2, height / 2}});
  }
  // Fills from the top with 200, far from the 64 to 71 of the other samples: 10 percent is 1258291
  // samples, about 307 rows.
  std::fill_n(frames[0].y.data, pixels(size) * state.range(0) / 100, 200);

  mfnr_params params;
  params.luma_noise_levels.level.fill(40);
  // Runs up to the start of frame 2, so it holds frame 1's chroma as well as its luma.
  const std::vector<uint8_t> second(frames[1].y.data, frames[2].y.data);
  measure_with_workers(state, 1, size, [&] {
    check(qz_lx_mfnr(params, frames));
    state.PauseTiming();
    std::ranges::copy(second, frames[1].y.data);
    state.ResumeTiming();
  });
}
BENCHMARK(mfnr)
    ->ArgNames({"ghosts%", "workers"})
    ->ArgsProduct({{0, 10, 100}, {0, 7}})
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace

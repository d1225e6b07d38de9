// Plain copies, beside which every other figure is to be read, and the entry to all benchmarks.
#include <cstring>

#include "bench.h"

namespace {

void copy_tile_16u(benchmark::State& state) {
  const std::vector<uint16_t> src = picture<uint16_t>(tile);
  std::vector<uint16_t> dst(src.size());
  measure(state, tile, [&] { std::memcpy(dst.data(), src.data(), 2 * src.size()); });
}
BENCHMARK(copy_tile_16u);

void copy_plane_8u(benchmark::State& state) {
  const std::vector<uint8_t> src = picture<uint8_t>(large);
  std::vector<uint8_t> dst(src.size());
  measure(state, large, [&] { std::memcpy(dst.data(), src.data(), src.size()); });
}
BENCHMARK(copy_plane_8u);

}  // namespace

int main(int count, char** arguments) {
  ruk_init_cpu_dispatch();
  benchmark::Initialize(&count, arguments);
  if (benchmark::ReportUnrecognizedArguments(count, arguments)) return 1;
  benchmark::RunSpecifiedBenchmarks();
}

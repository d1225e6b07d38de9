// Plain copies, beside which every other figure is to be read, and the entry to all benchmarks.
#include <cstring>
#include <string_view>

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

// Makes a level the current one, if the machine has it.
bool choose_level(std::string_view name) {
  for (int level = 0; level <= ruk_dispatch_index; level++) {
    if (ruk_cpu_names[level] != name) continue;
    ruk_dispatch_index = level;
    return true;
  }
  return false;
}

}  // namespace

// Its argument is the level to run at, in place of the machine's own.
int main(int count, char** arguments) {
  benchmark::Initialize(&count, arguments);
  if (count == 2 && choose_level(arguments[1])) count = 1;
  if (benchmark::ReportUnrecognizedArguments(count, arguments)) return 1;
  benchmark::RunSpecifiedBenchmarks();
}

// Shared loops beside plain ones: short bodies must not pay for the workers.
#include "platform/parallel.h"

#include "bench.h"

namespace {

constexpr int bodies = 25;

// Not inlined, so that both loops run the same code.
__attribute__((noinline)) uint32_t sum_of(const uint8_t* row, int length) {
  uint32_t sum = 0;
  for (int x = 0; x < length; x++) sum += row[x];
  return sum;
}

template <class Loop>
void sum_rows(benchmark::State& state, Loop loop) {
  const int length = int(state.range(0));
  const std::vector<uint8_t> bytes = picture<uint8_t>({length, bodies});
  uint32_t sums[bodies];
  const auto body = [&](int first, int last) {
    for (int i = first; i < last; i++) sums[i] = sum_of(&bytes[size_t(i) * length], length);
  };
  for (auto _ : state) {
    loop(body);
    benchmark::DoNotOptimize(sums);
  }
}

void plain_loop(benchmark::State& state) {
  sum_rows(state, [](const auto& body) { body(0, bodies); });
}
BENCHMARK(plain_loop)->RangeMultiplier(4)->Range(64, 1 << 20)->UseRealTime();

void shared_loop(benchmark::State& state) {
  sum_rows(state, [](const auto& body) { platform::parallel_for(0, bodies, 0, body); });
}
BENCHMARK(shared_loop)->RangeMultiplier(4)->Range(64, 1 << 20)->UseRealTime();

}  // namespace

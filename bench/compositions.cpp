// Whole compose calls on the drawn scene, with the time that fresh memory takes and the most of it
// held.
#include <malloc.h>

#include <fstream>
#include <string>

#include "../tests/hdr_call.h"
#include "../tests/ull_call.h"
#include "bench.h"

namespace {

double megabytes(const std::string& field) {
  std::ifstream status("/proc/self/status");
  for (std::string word; status >> word && word != field;) continue;
  double kilobytes = 0;
  status >> kilobytes;
  return kilobytes * 1024 / 1e6;
}

// Gives back what the heap has kept, and has the system forget the process's peak.
double start_afresh() {
  malloc_trim(0);
  std::ofstream("/proc/self/clear_refs") << 5;
  return megabytes("VmRSS:");
}

constexpr qz_lx_log_env silence = {};

ruk_size size_of(const benchmark::State& state) {
  return {int(state.range(0)), int(state.range(0)) * 3 / 4};
}

// Every call is the first of an instance that make_host() has made, and what that holds counts too.
template <class Call, class MakeHost, class Compose>
void measure_calls(benchmark::State& state, const Call& drawn, MakeHost make_host,
                   Compose compose) {
  Call call = drawn;
  double most = 0;
  measure_with_workers(state, 1, size_of(state), [&] {
    state.PauseTiming();
    call.inputs = drawn.inputs;
    const double at_rest = start_afresh();
    {
      const auto host = make_host();
      state.ResumeTiming();
      check(compose(call, host));
      state.PauseTiming();
    }
    most = std::max(most, megabytes("VmHWM:") - at_rest);
    state.ResumeTiming();
  });
  state.counters["MB"] = most;
}

void hdr_compose(benchmark::State& state) {
  const ruk_size size = size_of(state);
  measure_calls(
      state, hdr_call(scene::bracket(size.width, size.height)),
      [&] { return hdr_host(silence, nullptr, int(state.range(2)), size.width, size.height); },
      [](hdr_call& call, const hdr_host& host) { return call.compose(host); });
}
BENCHMARK(hdr_compose)
    ->ArgNames({"width", "workers", "target"})
    ->ArgsProduct({{4096}, {7, 0}, {QZ_LX_TARGET_HOST, QZ_LX_TARGET_REF}})
    ->ArgsProduct({{1632, 8000}, {7}, {QZ_LX_TARGET_HOST}})
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

void ull_compose(benchmark::State& state) {
  const auto [width, height] = size_of(state);
  const ull_call drawn(scene::dark_burst(width, height, int(state.range(3))));
  measure_calls(
      state, drawn, [&] { return ull_host(silence, drawn, int(state.range(2))); },
      [](ull_call& call, const ull_host& host) { return call.compose(host.handle); });
}
BENCHMARK(ull_compose)
    ->ArgNames({"width", "workers", "target", "frames"})
    ->ArgsProduct({{4096}, {7, 0}, {QZ_LX_TARGET_HOST, QZ_LX_TARGET_V2_REF}, {6}})
    ->Args({4096, 7, QZ_LX_TARGET_V2_REF, 10})
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace

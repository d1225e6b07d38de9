// Whole HDR calls on the drawn scene, with the time that fresh memory takes and the most of it
// held.
#include <malloc.h>

#include <fstream>
#include <string>

#include "../tests/hdr_call.h"
#include "bench.h"
#include "platform/parallel.h"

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

void hdr_compose(benchmark::State& state) {
  const ruk_size size = {int(state.range(0)), int(state.range(0)) * 3 / 4};
  constexpr qz_lx_log_env silence = {};
  const hdr_host host(silence);
  const hdr_call drawn(scene::bracket(size.width, size.height));
  hdr_call call = drawn;

  const int usual = platform::worker_count();
  platform::set_worker_count(int(state.range(1)));
  double at_rest = start_afresh(), most = 0;
  measure(state, size, [&] {
    const qz_lx_err status = call.compose(host);
    state.PauseTiming();
    if (status != QZ_LX_ERR_NONE) state.SkipWithError("The composition fell back.");
    most = std::max(most, megabytes("VmHWM:") - at_rest);
    call.inputs = drawn.inputs;
    at_rest = start_afresh();
    state.ResumeTiming();
  });
  state.counters["MB"] = most;
  platform::set_worker_count(usual);
}
BENCHMARK(hdr_compose)
    ->ArgNames({"width", "workers"})
    ->Args({4096, 7})
    ->Args({4096, 0})
    ->Args({1632, 7})
    ->Args({8000, 7})
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace

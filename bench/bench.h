// What the benchmarks share: the sizes that compositions work on and the time a pixel takes.
#pragma once

#include <benchmark/benchmark.h>

#include <algorithm>
#include <cstdint>
#include <stdexcept>
#include <string>
#include <vector>

#include "kit/kit.h"
#include "platform/parallel.h"

constexpr ruk_size tile = {448, 448};
constexpr ruk_size large = {4160, 3120};
constexpr ruk_size full_hd = {1920, 1080};

constexpr size_t pixels(ruk_size size) { return size_t(size.width) * size.height; }

// An image without gaps between its rows, of values that differ.
template <class T>
std::vector<T> picture(ruk_size size, int channels = 1) {
  std::vector<T> image(pixels(size) * channels);
  uint32_t noise = 1;
  for (T& value : image) {
    noise = noise * 1664525 + 1013904223;
    value = T(noise >> 8);
  }
  return image;
}

// Ends the program at a status that tells of a failure, so that the checks of a change fail, too.
inline void check(int status) {
  if (status != 0) throw std::runtime_error("A call has failed: " + std::to_string(status));
}
inline void check(ruk_status status) { check(std::min<int>(status, 0)); }  // warnings pass

// Repeats the call, checks the status that it may return, and reports its time a pixel beside the
// whole.
template <class Call>
void measure(benchmark::State& state, ruk_size size, Call call) {
  for (auto _ : state) {
    if constexpr (std::is_void_v<decltype(call())>) {
      call();
    } else {
      check(call());
    }
    benchmark::ClobberMemory();
  }
  using benchmark::Counter;
  state.counters["pixel"] =
      Counter(double(pixels(size)), Counter::kIsIterationInvariantRate | Counter::kInvert);
}

// The same with as many workers beside the caller as one of the benchmark's arguments says.
template <class Call>
void measure_with_workers(benchmark::State& state, int argument, ruk_size size, Call call) {
  const int usual = platform::worker_count();
  platform::set_worker_count(int(state.range(argument)));
  measure(state, size, call);
  platform::set_worker_count(usual);
}

// For a benchmark whose only argument is that.
inline void alone_and_shared(benchmark::internal::Benchmark* run) {
  run->ArgName("workers")->Arg(0)->Arg(7)->UseRealTime()->Unit(benchmark::kMillisecond);
}

// What the benchmarks share: the sizes that compositions work on and the time a pixel takes.
#pragma once

#include <benchmark/benchmark.h>

#include <cstdint>
#include <vector>

#include "kit/kit.h"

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

// Repeats the call and reports its time a pixel beside the whole.
template <class Call>
void measure(benchmark::State& state, ruk_size size, Call call) {
  for (auto _ : state) {
    call();
    benchmark::ClobberMemory();
  }
  using benchmark::Counter;
  state.counters["pixel"] =
      Counter(double(pixels(size)), Counter::kIsIterationInvariantRate | Counter::kInvert);
}

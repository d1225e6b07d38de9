// Fork and join: loops that share their work with the library's worker threads.
//
// A call returns when all its pieces are done, and what they wrote is visible then. Calls nest to
// any depth and may come from several threads at once: the caller works on its own pieces and
// waits only for those that a worker has begun, so it needs no worker to come to its end. Bodies
// write disjoint data and throw nothing. Workers stay awake for half a millisecond after a loop.
#pragma once

#include <algorithm>
#include <atomic>
#include <memory>
#include <optional>

namespace platform {

// Runs body(first, last) over pieces of [begin, end), of at least `grain` indices but for the last.
// A grain of 0 is for loops that may be too short to share: the first index runs alone, and the
// others are shared only when they look longer than it takes to wake a worker.
void run_parallel(int begin, int end, int grain, void (*run)(const void* body, int first, int last),
                  const void* body);

template <class Body>
void parallel_for(int begin, int end, int grain, const Body& body) {
  const auto run = [](const void* it, int first, int last) {
    (*static_cast<const Body*>(it))(first, last);
  };
  run_parallel(begin, end, grain, run, std::addressof(body));
}

// Runs body(index) for each index of [0, count): frames, planes, tiles.
template <class Body>
void parallel_each(int count, const Body& body) {
  parallel_for(0, count, 1, [&](int first, int last) {
    for (int index = first; index < last; index++) body(index);
  });
}

// How many workers help the callers; by default one for each further processor that the first of
// them may use. No loop may run.
void set_worker_count(int count);
int worker_count();

// Runs body(scratch, index) for each index of [0, count), or not at all: the scratch of every
// thread is made with make() beforehand, and the result is false if one of them tests false.
template <class Make, class Body>
[[nodiscard]] bool all_or_none(int count, const Make& make, const Body& body) {
  constexpr int most_threads = 64;
  std::optional<decltype(make())> scratch[most_threads];
  const int threads = std::min({count, worker_count() + 1, most_threads});
  for (int i = 0; i < threads; i++) {
    if (!scratch[i].emplace(make())) return false;
  }
  std::atomic<int> next = 0;
  parallel_each(threads, [&](int thread) {
    for (int index = next++; index < count; index = next++) body(*scratch[thread], index);
  });
  return true;
}

}  // namespace platform

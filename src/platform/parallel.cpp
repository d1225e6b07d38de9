// A pool of workers that join the loops which callers are running.
#include "platform/parallel.h"

#include <pthread.h>
#include <sched.h>
#include <signal.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <new>
#include <system_error>
#include <thread>
#include <vector>

namespace platform {
namespace {

using clock = std::chrono::steady_clock;

// About what it takes until a sleeping thread runs again.
constexpr std::chrono::microseconds waking_time(50);

// A loop in progress. It lives on the stack of its caller.
struct job {
  void (*run)(const void* body, int first, int last);
  const void* body;
  int64_t end;
  int64_t piece;
  std::atomic<int64_t> next;
  std::atomic<int> helpers = 0;  // workers inside; changed under the pool's mutex
  job* older = nullptr;

  bool has_pieces() const { return next.load(std::memory_order_relaxed) < end; }

  void run_pieces() {
    for (;;) {
      const int64_t first = next.fetch_add(piece, std::memory_order_relaxed);
      if (first >= end) return;
      run(body, int(first), int(std::min(first + piece, end)));
    }
  }
};

int other_processors() {
  cpu_set_t allowed;
  if (sched_getaffinity(0, sizeof allowed, &allowed) != 0) return 0;
  return CPU_COUNT(&allowed) - 1;
}

// The worker threads and the jobs that they may join. Workers start with the first loop that is
// shared and end with the library.
class pool {
 public:
  ~pool() { stop(); }

  void set_count(int workers) {
    stop();
    count = workers;
  }

  int worker_count() const { return count; }

  void share(job& work) {
    {
      const std::lock_guard lock(mutex);
      if (threads.empty()) start();
      work.older = newest;
      newest = &work;
    }
    wanted.notify_one();
    work.run_pieces();
    remove(work);
    // The last pieces mostly end sooner than a sleep would.
    const clock::time_point patience = clock::now() + waking_time;
    while (work.helpers > 0 && clock::now() < patience) std::this_thread::yield();
    std::unique_lock lock(mutex);
    left.wait(lock, [&] { return work.helpers == 0; });
  }

 private:
  void start() {
    // The host's signals stay with the host's threads.
    sigset_t all, before;
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, &before);
    try {
      while (int(threads.size()) < count) threads.emplace_back([this] { serve(); });
    } catch (const std::system_error&) {
      count = int(threads.size());
    }
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
  }

  void stop() {
    {
      const std::lock_guard lock(mutex);
      stopping = true;
    }
    wanted.notify_all();
    for (std::thread& worker : threads) worker.join();
    threads.clear();
    stopping = false;
  }

  void serve() {
    std::unique_lock lock(mutex);
    for (;;) {
      job* work = nullptr;
      wanted.wait(lock, [&] { return stopping || (work = open_job()); });
      if (stopping) return;
      work->helpers++;
      lock.unlock();
      // Each worker wakes the next one, so that a caller pays for one only.
      if (work->has_pieces()) wanted.notify_one();
      work->run_pieces();
      lock.lock();
      if (--work->helpers == 0) left.notify_all();
    }
  }

  job* open_job() const {
    job* work = newest;
    while (work && !work->has_pieces()) work = work->older;
    return work;
  }

  void remove(job& work) {
    const std::lock_guard lock(mutex);
    job** link = &newest;
    while (*link != &work) link = &(*link)->older;
    *link = work.older;
  }

  std::mutex mutex;
  std::condition_variable wanted;  // a job came, or the end
  std::condition_variable left;    // the last helper of a job left it
  std::vector<std::thread> threads;
  job* newest = nullptr;
  std::atomic<int> count = other_processors();  // of threads, once a loop was shared
  bool stopping = false;
};

pool& workers() {
  static pool shared;
  // A forked process has none of the threads: it starts with a pool of its own.
  static const int renewed_by_fork = pthread_atfork(nullptr, nullptr, [] { new (&shared) pool; });
  (void)renewed_by_fork;
  return shared;
}

}  // namespace

void run_parallel(int begin, int end, int grain, void (*run)(const void* body, int first, int last),
                  const void* body) {
  if (begin >= end) return;
  const int helpers = workers().worker_count();
  if (helpers == 0 || end - int64_t(begin) <= grain) return run(body, begin, end);
  if (grain == 0) {
    const clock::time_point start = clock::now();
    run(body, begin, begin + 1);
    begin++;
    if (begin == end) return;
    const clock::duration rest = (clock::now() - start) * (int64_t(end) - begin);
    if (rest < 2 * waking_time) return run(body, begin, end);
  }
  const int64_t even_share = (int64_t(end) - begin) / (4 * (helpers + 1));
  job work{run, body, end, std::max<int64_t>({grain, even_share, 1}), begin};
  workers().share(work);
}

void set_worker_count(int count) { workers().set_count(count); }

int worker_count() { return workers().worker_count(); }

}  // namespace platform

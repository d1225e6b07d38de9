// A pool of workers that join the loops which callers are running.
#include "platform/parallel.h"

#include <pthread.h>
#include <sched.h>
#include <semaphore.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <climits>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <new>
#include <thread>
#include <utility>

#include "platform/platform.h"

namespace platform {
namespace {

using clock = std::chrono::steady_clock;

// About what it takes until a sleeping thread runs again.
constexpr std::chrono::microseconds waking_time(50);

// How long a thread stays awake for what it waits for. The loops of a composition follow each other
// more closely, and the last pieces of a loop mostly end sooner.
constexpr std::chrono::microseconds patience(500);

// Whether `ready` came true in that time. Threads that have work go first.
template <class Ready>
bool poll(const Ready& ready) {
  const clock::time_point end = clock::now() + patience;
  while (!ready()) {
    if (clock::now() > end) return false;
    std::this_thread::yield();
  }
  return true;
}

// The pool's mutex is held for far less time than sleeping on it would take.
void acquire(std::unique_lock<std::mutex>& lock) {
  if (!poll([&] { return lock.try_lock(); })) lock.lock();
}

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
  cpu_set_t allowed[8];  // room for 8192: Linux refuses a set that is smaller than its own
  if (sched_getaffinity(0, sizeof allowed, allowed) != 0) return 0;
  return CPU_COUNT_S(sizeof allowed, allowed) - 1;
}

// The worker threads and the jobs that they may join. Workers start with the first loop that is
// shared and end with the library.
class pool {
 public:
  void set_count(int workers) {
    threads = std::min(workers, most_workers) + 1;
    stop();
  }

  // Later loops run on their callers alone. If one is running, the library is not being unloaded:
  // the process ends, perhaps from within that loop, and takes the workers with it.
  void close() {
    threads = 1;
    if (running_jobs > 0) return;
    stop();
    pthread_key_delete(std::exchange(leaving, no_key));
  }

  // The first to ask decides.
  int worker_count() {
    int unknown = 0;
    if (threads == unknown) {
      threads.compare_exchange_strong(unknown, std::min(other_processors(), most_workers) + 1);
    }
    return threads - 1;
  }

  void share(job& work) {
    running_jobs++;
    std::unique_lock lock(mutex, std::defer_lock);
    acquire(lock);
    if (started < worker_count()) start();
    work.older = newest;
    newest = &work;
    lock.unlock();
    shared_jobs++;
    wanted.notify_one();
    work.run_pieces();

    acquire(lock);
    remove(work);
    lock.unlock();
    const auto is_done = [&] { return work.helpers == 0; };
    if (!poll(is_done)) {
      lock.lock();
      left.wait(lock, is_done);
      lock.unlock();
    }
    running_jobs--;  // from here on close() takes the mutex, perhaps in a signal's handler
  }

 private:
  static constexpr int most_workers = CPU_SETSIZE;
  static constexpr pthread_key_t no_key = PTHREAD_KEYS_MAX;

  // What cannot be started now is tried again with the next loop.
  void start() {
    // As the key's destructor, sem_post runs when a worker's own function has returned.
    const auto post = reinterpret_cast<void (*)(void*)>(reinterpret_cast<void (*)()>(sem_post));
    if (leaving == no_key && pthread_key_create(&leaving, post) != 0) return;
    // The host's signals stay with the host's threads: workers start with the mask of this one.
    const deferred_signals deferred;
    const auto run = [](void* self) -> void* {
      pool& own = *static_cast<pool*>(self);
      const bool posts = pthread_setspecific(leaving, &own.left_library) == 0;
      own.serve();
      if (!posts) sem_post(&own.left_library);  // memory ran out: a moment too early
      return nullptr;
    };
    // The host may have made its threads' stacks small, or filled them with thread-local variables.
    pthread_attr_t roomy;
    size_t stack;
    pthread_attr_init(&roomy);
    pthread_attr_setdetachstate(&roomy, PTHREAD_CREATE_DETACHED);
    pthread_attr_getstacksize(&roomy, &stack);
    pthread_attr_setstacksize(&roomy, stack + (256 << 10));
    pthread_t thread;
    while (started < worker_count() && pthread_create(&thread, &roomy, run, this) == 0) started++;
    pthread_attr_destroy(&roomy);
  }

  // The workers are not joined: that may take the lock of malloc, and a signal's handler that ends
  // the process may have interrupted one.
  void stop() {
    std::unique_lock lock(mutex);
    const int ending = std::exchange(started, 0);
    stopping = true;
    lock.unlock();
    wanted.notify_all();
    for (int i = 0; i < ending; i++) {
      while (sem_wait(&left_library) != 0) continue;  // a signal came
    }
    lock.lock();
    stopping = false;
  }

  void serve() {
    std::unique_lock lock(mutex);
    while (job* const work = next_job(lock)) {
      work->helpers++;
      lock.unlock();
      // Each worker wakes the next one, so that a caller pays for one only.
      if (work->has_pieces()) wanted.notify_one();
      work->run_pieces();
      acquire(lock);
      if (--work->helpers == 0) left.notify_all();
    }
  }

  // Waits for one, at first awake. Null at the end.
  job* next_job(std::unique_lock<std::mutex>& lock) {
    for (bool awake = true; !stopping;) {
      const unsigned seen = shared_jobs;
      if (job* const work = open_job()) return work;
      if (awake) {
        lock.unlock();
        awake = poll([&] { return shared_jobs != seen; });
        acquire(lock);
      } else {
        wanted.wait(lock);
        awake = true;
      }
    }
    return nullptr;
  }

  job* open_job() const {
    job* work = newest;
    while (work && !work->has_pieces()) work = work->older;
    return work;
  }

  void remove(job& work) {
    job** link = &newest;
    while (*link != &work) link = &(*link)->older;
    *link = work.older;
  }

  std::mutex mutex;
  std::condition_variable wanted;  // a job came, or the end
  std::condition_variable left;    // the last helper of a job left it
  sem_t left_library = {};         // counts the workers that run none of its code any more
  // Its destructor posts that for a worker. A forked process has the key, too.
  static inline pthread_key_t leaving = no_key;
  int started = 0;
  job* newest = nullptr;
  std::atomic<int> running_jobs = 0;
  std::atomic<unsigned> shared_jobs = 0;  // so far; tells workers that are awake of a new one
  std::atomic<int> threads = 0;  // that share a loop, with its caller; 0 until the first asks
  bool stopping = false;
};

// The pool is closed but never destroyed: a host's threads and exit handlers may outlast it. A
// forked process has none of the workers, and finds zeros in its place, which are a new pool.
pool& workers() {
  static union alignas(4096) lasting {
    pool shared;

    lasting() : shared() {
      clear_in_forks(this, sizeof *this, [] { new (&workers()) pool; });
    }
    ~lasting() { shared.close(); }
  } only;
  return only.shared;
}

// On loading: if one thread made the pool when another forks the process, the child would wait for
// a thread that it does not have.
[[gnu::constructor]] void make_pool() { workers(); }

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

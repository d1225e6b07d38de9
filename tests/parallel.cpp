// Shared loops, with no worker, one and many.
#include "platform/parallel.h"

#include <gtest/gtest.h>
#include <sched.h>
#include <signal.h>

#include <atomic>
#include <barrier>
#include <cstdlib>
#include <thread>
#include <vector>

namespace {

using platform::all_or_none;
using platform::parallel_each;
using platform::parallel_for;

// Runs the shared loops with 0, 1 and 7 workers, where the calling thread always takes part, so
// that 1, 2 or 8 threads share the work. The tests count what ran, then turn to nesting, forks,
// small stacks and a process that ends inside a loop. The worker count belongs to the whole
// process, so it is set anew before each test.
class parallel : public testing::TestWithParam<int> {
 protected:
  void SetUp() override { platform::set_worker_count(GetParam()); }
};
INSTANTIATE_TEST_SUITE_P(workers, parallel, testing::Values(0, 1, 7));

TEST_P(parallel, makes_the_scratch_of_each_thread_or_runs_nothing) {
  int made = 0;
  std::vector<int> runs(500);
  // The counter is neither atomic nor locked, so the scratch has to be made by one thread at a
  // time.
  const auto make = [&] { return ++made; };
  // Counts back down from the number of threads, so the last call returns 0, which stands for a
  // failure. No index may run then, and the counts stay at 1.
  const auto make_all_but_the_last = [&] { return --made; };
  const auto run = [&](int, int index) { runs[index]++; };
  EXPECT_TRUE(all_or_none(500, make, run));
  EXPECT_EQ(made, GetParam() + 1);
  EXPECT_FALSE(all_or_none(500, make_all_but_the_last, run));
  EXPECT_EQ(runs, std::vector<int>(500, 1));
}

TEST_P(parallel, runs_every_index_once) {
  for (int grain : {0, 1, 3, 100}) {
    for (int count : {0, 1, 2, 25, 1000}) {
      std::vector<int> runs(count + 10);
      parallel_for(10, count + 10, grain, [&](int first, int last) {
        for (int i = first; i < last; i++) runs[i]++;
      });
      // The range starts at 10, and the slots before it show any index that is too low.
      EXPECT_EQ(std::count(runs.begin(), runs.begin() + 10, 0), 10);
      EXPECT_EQ(std::count(runs.begin() + 10, runs.end(), 1), count);
    }
  }
  std::atomic<int64_t> sum = 0;
  // The range ends at the largest int, so a step past its end would overflow. The five indices are
  // 5 to 1 below that end, which makes the 15 in the sum.
  parallel_for(INT32_MAX - 5, INT32_MAX, 1, [&](int first, int last) {
    for (int i = first; i < last; i++) sum += i;
  });
  EXPECT_EQ(sum, 5 * int64_t(INT32_MAX) - 15);
}

TEST_P(parallel, nests_and_serves_several_threads) {
  const auto compose = [] {
    std::atomic<int> sum = 0;
    const std::thread::id host = std::this_thread::get_id();
    parallel_for(0, 8, 1, [&](int first, int last) {
      // The host's signals stay with the host's threads.
      sigset_t blocked;
      pthread_sigmask(SIG_BLOCK, nullptr, &blocked);
      // Only workers block SIGTERM. The calling thread runs pieces too, and its mask must stay as
      // it was.
      EXPECT_EQ(sigismember(&blocked, SIGTERM), std::this_thread::get_id() != host);
      EXPECT_FALSE(sigismember(&blocked, SIGSEGV)) << "No crash would be reported.";
      for (int frame = first; frame < last; frame++) {
        const auto plane = [&](int) {
          parallel_for(0, 50, 1, [&](int from, int to) { sum += to - from; });
        };
        // This is a loop within a loop within a loop. A thread that waits for an inner one must
        // not keep the others from finishing.
        parallel_each(2, plane);
      }
    });
    EXPECT_EQ(sum, 8 * 2 * 50);
  };
  std::vector<std::thread> hosts;
  for (int i = 0; i < 3; i++) {
    hosts.emplace_back([=] {
      for (int call = 0; call < 50; call++) compose();
    });
  }
  for (std::thread& host : hosts) host.join();
}

TEST_P(parallel, goes_on_after_a_fork) {
  // Gets the workers going first, since a fork copies only the thread that calls it and the child
  // has none of them.
  parallel_for(0, 100, 1, [](int, int) {});
  cpu_set_t usable;
  ASSERT_EQ(sched_getaffinity(0, sizeof usable, &usable), 0);
  EXPECT_EXIT(
      {
        std::atomic<int> sum = 0;
        parallel_for(0, 100, 1, [&](int first, int last) { sum += last - first; });
        const bool has_all_processors = platform::worker_count() == CPU_COUNT(&usable) - 1;
        std::_Exit(sum == 100 && has_all_processors ? 0 : 1);
      },
      testing::ExitedWithCode(0), "");
}

TEST_P(parallel, has_stack_enough_where_the_threads_of_the_host_have_not) {
  const auto compose = [threads = GetParam() + 1] {
    platform::set_worker_count(threads - 1);  // a forked process has a pool of its own
    pthread_attr_t small;
    pthread_attr_init(&small);
    pthread_attr_setstacksize(&small, 64 << 10);
    // Threads made from here on with default attributes get 64 KB of stack, less than the 100 KB
    // that each piece fills.
    pthread_setattr_default_np(&small);
    std::barrier all(threads);
    parallel_each(threads, [&](int) {
      all.arrive_and_wait();  // each thread runs one
      volatile char scratch[100 << 10];
      // Writes from the highest address down, the way a stack grows, and volatile keeps the writes
      // from being dropped.
      for (size_t i = sizeof scratch; i > 0; i--) scratch[i - 1] = 0;
    });
    std::_Exit(0);
  };
  EXPECT_EXIT(compose(), testing::ExitedWithCode(0), "");
}

// As a host may do in its log's callback, on any thread.
TEST_P(parallel, lets_a_piece_end_the_process) {
  // Earlier pieces hold their threads in pause(), so with 7 workers the eighth thread is the one
  // that gets to index 7 and exits while all the others are still busy.
  const auto end = [last = GetParam()](int index) {
    if (index == last) std::exit(0);
    pause();
  };
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  // If the exit hangs, the alarm kills the child after a minute and the test fails instead of
  // waiting forever.
  EXPECT_EXIT((alarm(60), parallel_each(8, end)), testing::ExitedWithCode(0), "");
}

}  // namespace

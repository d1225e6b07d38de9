// What the library can do in a host's fork handler that is older than itself.
#include <gtest/gtest.h>
#include <pthread.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <thread>

#include "platform/parallel.h"
#include "platform/platform.h"

namespace {

void (*in_child)() = [] {};

// No handler of the library is older.
[[gnu::constructor(101)]] void register_first() {
  pthread_atfork(nullptr, nullptr, [] { in_child(); });
}

void take_memory() { platform::deallocate(platform::allocate(1 << 20)); }

void share_a_loop() {
  platform::parallel_for(0, 100, 1, [](int, int) {});
}

// The child lacks a thread that was doing the same.
TEST(forks, serve_an_older_handler) {
#if defined __SANITIZE_ADDRESS__ || defined __SANITIZE_THREAD__
  GTEST_SKIP() << "A child may wait for a sanitizer's heap.";
#endif
  const platform::heap_user user;
  static void (*use)();
  for (void (*const each)() : {take_memory, share_a_loop}) {
    use = each;
    std::atomic<bool> done = false;
    const std::jthread busy([&] {
      while (!done) use();
    });
    in_child = [] {
      alarm(20);
      use();
      _exit(0);
    };
    for (int i = 0; i < 200 && !HasFailure(); i++) {
      const pid_t child = fork();
      int status;
      EXPECT_TRUE(waitpid(child, &status, 0) == child && status == 0) << status;
    }
    in_child = [] {};
    done = true;
  }
}

}  // namespace

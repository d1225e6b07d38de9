// What the library can do in a host's fork handler that is older than itself.
#include <gtest/gtest.h>
#include <pthread.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <csignal>
#include <thread>

#include "platform/parallel.h"
#include "platform/platform.h"

namespace {

void (*in_child)() = [] {};

// No handler of the library is older.
[[gnu::constructor(101)]] void register_first() {
  pthread_atfork(nullptr, nullptr, [] { in_child(); });
}

void take_memory() {
  constexpr size_t megabyte = 1 << 20;
  char* const block = static_cast<char*>(platform::allocate(megabyte));
  block[0] = block[megabyte - 1] = 1;
  platform::deallocate(block);
}

void share_a_loop() {
  platform::parallel_for(0, 100, 1, [](int, int) {});
}

bool system_clears_pages_in_forks() {
  const size_t size = platform::page_size();
  void* const page =
      mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  char* const byte = static_cast<char*>(page);
  *byte = 1;
  madvise(page, size, MADV_WIPEONFORK);
  const pid_t child = fork();
  if (child == 0) _exit(*byte);
  int status;
  waitpid(child, &status, 0);
  munmap(page, size);
  return status == 0;
}

// The child lacks a thread that was doing the same.
TEST(forks, serve_an_older_handler) {
#if defined __SANITIZE_ADDRESS__ || defined __SANITIZE_THREAD__
  GTEST_SKIP() << "A child may wait for a sanitizer's heap.";
#endif
  if (!system_clears_pages_in_forks()) {
    GTEST_SKIP() << "The library must clear its pages itself, which it does after older handlers.";
  }
  const platform::heap_user user;
  static void (*use)();
  for (void (*const each)() : {take_memory, share_a_loop}) {
    use = each;
    std::atomic<bool> done = false;
    const std::jthread busy([&] {
      while (!done) use();
    });
    in_child = [] {
      prctl(PR_SET_PDEATHSIG, SIGKILL);
      use();
      _exit(0);
    };
    for (int i = 0; i < 200 && !HasFailure(); i++) {
      alarm(20);  // here, as a child that waits for the heap defers its signals
      const pid_t child = fork();
      int status;
      EXPECT_TRUE(waitpid(child, &status, 0) == child && status == 0) << status;
    }
    alarm(0);
    in_child = [] {};
    done = true;
  }
}

}  // namespace

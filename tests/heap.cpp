// The heap for the large blocks of all threads.
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <csignal>
#include <fstream>
#include <memory>
#include <optional>
#include <random>
#include <thread>

#include "platform/platform.h"

namespace {

using platform::allocate;
using platform::deallocate;

// Exercises the heap behind allocate and deallocate under threads, signals, page protection,
// locked pages and a limit on addresses. A heap_user marks a period of use: while one lives, freed
// memory stays for later blocks, and when the last goes, free memory returns to the system but
// blocks in use stay valid. Blocks are held by owned_block, so the order in which locals are
// declared decides what is freed first. Results are read from the system itself, as resident pages
// or failing calls.
constexpr size_t megabyte = 1 << 20;

struct freed {
  void operator()(char* block) const { deallocate(block); }
};
using owned_block = std::unique_ptr<char, freed>;

owned_block filled_block(size_t size, char content) {
  owned_block block(static_cast<char*>(allocate(size)));
  std::fill_n(block.get(), size, content);
  return block;
}

// The second number in statm counts resident pages. Rounding down to whole megabytes is one reason
// why callers compare with a tolerance.
size_t megabytes_in_use() {
  size_t all, resident;
  std::ifstream("/proc/self/statm") >> all >> resident;
  return resident * platform::page_size() / megabyte;
}

TEST(heap, serves_many_threads_with_blocks_of_their_own) {
  const platform::heap_user user;
  const auto serve = [](int seed) {
    struct kept {
      owned_block block;
      size_t size = 0;
      char content = 0;
    } blocks[20];
    std::mt19937 random(seed);
    for (int turn = 0; turn < 2000; turn++) {
      auto& [block, size, content] = blocks[random() % std::size(blocks)];
      // A block that overlapped one of another thread would show foreign bytes here. An empty slot
      // has size 0 and passes.
      ASSERT_EQ(std::count(block.get(), block.get() + size, content), ptrdiff_t(size));
      size = (random() % 2 ? 300'000 : 3'000) * (random() % 5);
      content = char(random());
      // The new block is allocated before the assignment frees the old one, so both exist for a
      // moment.
      block = filled_block(size, content);
    }
  };
  // Declared after the user, the threads are joined before it goes.
  const std::jthread threads[] = {std::jthread(serve, 1), std::jthread(serve, 2),
                                  std::jthread(serve, 3)};
}

TEST(heap, keeps_the_memory_of_a_thread_for_others_while_it_has_a_user) {
#if defined __SANITIZE_ADDRESS__ || defined __SANITIZE_THREAD__
  GTEST_SKIP() << "A sanitizer takes memory of its own.";
#endif
  std::optional<platform::heap_user> user(std::in_place);
  const owned_block in_use = filled_block(megabyte, 7);
  owned_block freed_later = filled_block(20 * megabyte, 1);
  const size_t at_rest = megabytes_in_use();
  for (int thread = 0; thread < 10; thread++) {
    // The temporary thread is joined at the end of the statement, so the threads run one by one.
    // Each needs 1 MB more than the last, and reuse leaves 40 MB, where separate memory for each
    // would add up to 355.
    std::jthread([=] { filled_block((31 + thread) * megabyte, 1); });
  }
  EXPECT_NEAR(megabytes_in_use(), at_rest + 40, 4);
  user.reset();
  EXPECT_NEAR(megabytes_in_use(), at_rest, 4);
  // With no user left, a freed block goes back at once.
  freed_later.reset();
  EXPECT_NEAR(megabytes_in_use(), at_rest - 20, 4);
  EXPECT_EQ(*in_use, 7);
}

TEST(heap, leaves_a_block_as_its_owner_has_protected_it) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "The standard heap serves in its place.";
#endif
  const platform::heap_user user;
  const owned_block block = filled_block(megabyte, 0);
  // mprotect accepts only an address at the start of a page, so this also requires such alignment
  // of the block.
  ASSERT_EQ(mprotect(block.get(), megabyte, PROT_READ), 0);
  filled_block(50 * megabyte, 1);  // for which the heap must grow
  // The system reports an unwritable buffer as a failed call, where a direct write would kill the
  // test.
  EXPECT_FALSE(getcwd(block.get(), megabyte)) << "The system can write into it.";
}

TEST(heap, leaves_the_host_most_of_its_addresses) {
#if defined __SANITIZE_ADDRESS__ || defined __SANITIZE_THREAD__
  GTEST_SKIP() << "A sanitizer takes terabytes.";
#endif
  const auto takes = [](size_t size) {
    return mmap(nullptr, size, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0) != MAP_FAILED;
  };
  const auto live = [&] {
    const rlimit limit = {6000 * megabyte, 6000 * megabyte};
    setrlimit(RLIMIT_AS, &limit);
    // Taken before the heap has a user and never unmapped, this leaves the heap at most 2000 MB,
    // of which 1000 must still be free at the end.
    const bool had_most = takes(4000 * megabyte);
    const platform::heap_user user;
    const owned_block block = filled_block(megabyte, 1);
    const bool is_of_the_heap =
        reinterpret_cast<uintptr_t>(block.get()) % platform::page_size() == 0;
    _exit(had_most && is_of_the_heap && takes(1000 * megabyte) ? 0 : 1);
  };
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // in a new process, which holds no addresses yet
  EXPECT_EXIT(live(), testing::ExitedWithCode(0), "");
}

TEST(heap, serves_the_handler_of_a_signal) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "The standard heap serves in its place.";
#endif
  const platform::heap_user user;
  // The default argument lets the same function serve as signal handler and as plain call in the
  // loop.
  const auto use_heap = [](int = 0) { deallocate(allocate(megabyte)); };
  std::signal(SIGUSR1, use_heap);
  std::atomic<bool> done = false;
  // The capture runs pthread_self in the test's thread, so the signals interrupt that one, often
  // in the middle of a heap call. A handler waiting for a lock held there would never return.
  const std::jthread interrupting([&, interrupted = pthread_self()] {
    for (int i = 0; i < 2000; i++, usleep(10)) pthread_kill(interrupted, SIGUSR1);
    done = true;
  });
  // Ends the process if the loop hangs.
  alarm(20);
  while (!done) use_heap();
  alarm(0);
  std::signal(SIGUSR1, SIG_DFL);
}

TEST(heap, gives_back_what_its_owner_has_locked) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "The standard heap serves in its place.";
#endif
  std::optional<platform::heap_user> user(std::in_place);
  const owned_block in_use = filled_block(megabyte, 1);
  owned_block locked = filled_block(megabyte, 1);
  char* const address = locked.get();
  // Linux refuses to discard locked pages with MADV_DONTNEED, so giving this block back takes more
  // than that call alone.
  ASSERT_EQ(mlock(address, platform::page_size()), 0);
  user.reset();
  locked.reset();
  unsigned char is_in_memory;
  mincore(address, platform::page_size(), &is_in_memory);
  EXPECT_FALSE(is_in_memory);
}

}  // namespace

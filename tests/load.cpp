// The library inside a busy process: threads, long use, unloading, exit and fork, and the host's
// floating-point state.
#include <dlfcn.h>
#include <malloc.h>
#include <sched.h>
#include <sys/wait.h>
#include <xmmintrin.h>

#include <algorithm>
#include <array>
#include <barrier>
#include <cfenv>
#include <functional>
#include <iostream>
#include <optional>
#include <semaphore>
#include <thread>

#include "any_target.h"
#include "library_test.h"

namespace {

constexpr qz_lx_log_env silent = {};

class any_target : public testing::TestWithParam<target> {
 protected:
  const target where = GetParam();
  const ull_call drawn = small_burst_for(where);
  const outputs alone = outputs_of(where, drawn);
};
INSTANTIATE_TEST_SUITE_P(, any_target, testing::ValuesIn(targets));

TEST_P(any_target, serves_four_threads_as_it_serves_one) {
  std::mutex starting;  // and ending, which must overlap no other call
  std::barrier all(4);
  const auto serve = [&] {
    std::unique_lock lock(starting);
    any_host host;
    lock.unlock();
    all.arrive_and_wait();
    EXPECT_EQ(host.make_instance(where, drawn), QZ_LX_ERR_NONE);
    for (int call = 0; call < 3; call++) EXPECT_TRUE(host.outputs_of(drawn) == alone);
    host.end_instance();
    all.arrive_and_wait();
    lock.lock();
  };
  take_host_lines();
  {
    const std::jthread threads[] = {std::jthread(serve), std::jthread(serve), std::jthread(serve),
                                    std::jthread(serve)};
  }
  EXPECT_GT(take_host_lines().size(), 12u);
}

TEST_P(any_target, takes_less_than_256_kb_of_the_stack_of_its_caller) {
#if defined __SANITIZE_ADDRESS__ || defined __SANITIZE_THREAD__
  GTEST_SKIP() << "A sanitizer takes more.";
#endif
  platform::set_worker_count(0);  // the caller runs all loops itself
  std::vector<char> stack(8 << 20);
  pthread_attr_t on_stack;
  pthread_attr_init(&on_stack);
  pthread_attr_setstack(&on_stack, stack.data(), stack.size());
  const auto call = [](void*) -> void* {
    outputs_of(GetParam(), small_burst_for(GetParam()));
    return nullptr;
  };
  pthread_t caller;
  ASSERT_EQ(pthread_create(&caller, &on_stack, call, nullptr), 0);
  pthread_join(caller, nullptr);
  const auto deepest = std::ranges::find_if(stack, [](char byte) { return byte != 0; });
  EXPECT_LT(stack.end() - deepest, 256 << 10);
}

// What the heap has given out, in bytes.
size_t heap_in_use() {
  const struct mallinfo2 heap = mallinfo2();
  return heap.uordblks + heap.hblkhd;
}

TEST_P(any_target, gives_back_the_memory_of_each_call) {
#if defined __SANITIZE_ADDRESS__ || defined __SANITIZE_THREAD__
  GTEST_SKIP() << "A sanitizer has a heap of its own.";
#endif
  platform::set_worker_count(1);
  const scope_guard restore([usual = ruk_memory] { ruk_memory = usual; });
  ruk_memory = {std::malloc, std::free};  // which are counted
  any_host host(silent);
  host.make_instance(where, drawn);
  std::array<size_t, 7> in_use;
  for (size_t& bytes : in_use) {
    for (int call = 0; call < 10; call++) {
      EXPECT_TRUE(host.outputs_of(drawn) == alone);
      host.unit.calls = host.unit.opened = {};
    }
    bytes = heap_in_use();
  }
  // The heap itself may keep a little more or less each time. A leak makes it grow every time.
  EXPECT_NE(std::ranges::adjacent_find(in_use, std::greater_equal()), in_use.end())
      << testing::PrintToString(in_use);
}

TEST_P(any_target, neither_heeds_nor_changes_the_floating_point_state_of_the_host) {
  constexpr uint32_t flush_denormals = 0x8040;
  const struct {
    int rounding, traps;
    uint32_t flushing;
  } states[] = {{FE_UPWARD, 0, 0},
                {FE_DOWNWARD, 0, 0},
                {FE_TOWARDZERO, 0, flush_denormals},
                {FE_TONEAREST, FE_INVALID | FE_DIVBYZERO | FE_OVERFLOW, flush_denormals}};
  for (const int workers : {0, 3}) {
    for (const auto& [rounding, traps, flushing] : states) {
      platform::set_worker_count(workers);
      std::fesetround(rounding);
      feenableexcept(traps);
      _mm_setcsr((_mm_getcsr() & ~FE_ALL_EXCEPT) | flushing);
      const uint32_t control_word = _mm_getcsr();
      const outputs made = outputs_of(where, drawn);
      EXPECT_EQ(_mm_getcsr(), control_word);
      EXPECT_EQ(std::fegetround(), rounding);
      std::fesetenv(FE_DFL_ENV);
      EXPECT_TRUE(made == alone) << workers << " workers, control word " << control_word;
    }
  }
}

TEST_P(any_target, makes_the_same_pictures_on_every_processor_with_ssse3) {
  at_every_level([&](ruk_cpu_column cpu) {
    if (cpu < ruk_cpu_ssse3) return;  // where the kit warps otherwise
    EXPECT_TRUE(outputs_of(where, drawn) == alone);
  });
}

long thread_count() {
  const std::string status = content_of("/proc/self/status"), key = "Threads:";
  return std::stol(status.substr(status.find(key) + key.size()));
}

// Of a copy of the library that was loaded, not of the one that is linked in.
const qz_lx_ops_table& operations_of(void* library) {
  return *decltype(&GetLxLibrary)(dlsym(library, "GetLxLibrary"))();
}

TEST(process, keeps_no_thread_of_a_library_that_it_has_unloaded) {
  platform::set_worker_count(0);  // of the copy that is linked in, which the stand-in uses
  std::jthread([] {}).join();     // a sanitizer starts a thread of its own with the first
  const long threads = thread_count();
  for (int round = 0; round < 100; round++) {
    void* const library = dlopen(LIBLX, RTLD_NOW);
    ASSERT_TRUE(library) << dlerror();
    {
      const target where = targets[round % std::size(targets)];
      const ull_call call = small_burst_for(where);
      any_host host(silent, operations_of(library));
      host.make_instance(where, call);
      host.outputs_of(call);
    }
    dlclose(library);
    ASSERT_FALSE(dlopen(LIBLX, RTLD_NOW | RTLD_NOLOAD));
  }
  // A worker is still counted for a moment after it has left the library.
  for (int wait = 0; wait < 1000 && thread_count() > threads; wait++) usleep(10'000);
  EXPECT_LE(thread_count(), threads);
}

// Without a key the library could not tell when a thread has left it.
TEST(process, starts_no_thread_where_no_thread_specific_key_is_left) {
  const auto live = [] {
    for (pthread_key_t key; pthread_key_create(&key, nullptr) == 0;) continue;
    const ull_call call = small_burst_for(targets[0]);  // which has threads of its own
    const long threads = thread_count();
    outputs_of(targets[0], call);
    std::_Exit(thread_count() > threads);
  };
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(live(), testing::ExitedWithCode(0), "");
}

// The handler waits for a camera's thread, which may be in the midst of a call.
TEST(process, forks_with_a_handler_that_waits_for_a_call) {
  static std::mutex camera;
  const auto live = [] {
    alarm(60);
    // The last one to prepare, since it is the first that is registered.
    pthread_atfork([] { camera.lock(); }, [] { camera.unlock(); }, [] { camera.unlock(); });
    void* const library = dlopen(LIBLX, RTLD_NOW);
    any_host host(silent, operations_of(library));
    const ull_call call = small_burst_for(targets[0]);
    host.make_instance(targets[0], call);
    const std::jthread composing([&] {
      for (;; usleep(1000)) {
        const std::lock_guard lock(camera);
        host.outputs_of(call);
      }
    });
    for (int i = 0; i < 20; i++) {
      const pid_t child = fork();
      if (child == 0) std::_Exit(0);
      waitpid(child, nullptr, 0);
    }
    std::_Exit(0);
  };
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(live(), testing::ExitedWithCode(0), "");
}

// With fewer threads, or at another level from ssse3 on, the same pictures would only come later.
TEST(process, starts_with_every_processor_and_at_its_own_level) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // which starts a new process
  const auto speed = [](int threads, int level) {
    return "threads: " + std::to_string(threads) + ", level: " + std::to_string(level) + ".";
  };
  cpu_set_t usable;
  ASSERT_EQ(sched_getaffinity(0, sizeof usable, &usable), 0);
  const int own_level = ruk_classify(ruk_features_of(platform::processor)).cpu;
  EXPECT_EXIT((std::cerr << speed(platform::worker_count() + 1, ruk_dispatch_index), std::_Exit(0)),
              testing::ExitedWithCode(0), speed(CPU_COUNT(&usable), own_level));
}

// A host that has composed once, and never ends its context.
struct lasting_host : any_host {
  explicit lasting_host(target where) : any_host(silent), call(small_burst_for(where)) {
    make_instance(where, call);
    first = outputs_of(call);
  }
  void compose_again() {
    if (outputs_of(call) != first) std::_Exit(1);
  }

  const ull_call call;
  outputs first = {call.output, call.output_pv};
};
lasting_host* host;

void exits(target where) { host = new lasting_host(where); }

// The handler runs after all that the library has left to the end of the process.
void composes_while_it_exits(target where) {
  std::atexit([] { host->compose_again(); });
  host = new lasting_host(where);
}

void exits_while_a_thread_composes(target where) {
  static std::binary_semaphore under_way(0);
  std::thread([=] {
    host = new lasting_host(where);
    under_way.release();
    for (;;) host->compose_again();
  }).detach();
  under_way.acquire();
  usleep(2'000);
}

int free_thread_keys() {
  std::vector<pthread_key_t> keys;
  for (pthread_key_t key; pthread_key_create(&key, nullptr) == 0;) keys.push_back(key);
  std::ranges::for_each(keys, pthread_key_delete);
  return int(keys.size());
}

// The child has none of the library's workers. Those that it starts need no key of their own.
void forks(target where) {
  host = new lasting_host(where);
  const int keys = free_thread_keys();
  const pid_t child = fork();
  if (child == 0) {
    alarm(100);
    if (under_thread_sanitizer) platform::set_worker_count(0);  // it mistakes new threads for old
    host->compose_again();
    std::exit(free_thread_keys() != keys);
  }
  host->compose_again();
  int status;
  if (waitpid(child, &status, 0) != child || status != 0) std::_Exit(1);
}

// The children have not even the thread that is composing.
void forks_during_the_first_composition(target where) {
#if defined __SANITIZE_ADDRESS__ || defined __SANITIZE_THREAD__
  return;  // a child may wait for a sanitizer's heap
#endif
  const ull_call call = small_burst_for(where);
  any_host of_the_children(silent);
  of_the_children.make_instance(where, call);
  std::optional<any_host> first;
  std::atomic<bool> begins = false;
  std::thread composing([&] {
    first.emplace(silent).make_instance(where, call);
    begins = true;
    first->outputs_of(call);
  });
  while (!begins) continue;
  std::array<pid_t, 20> children;
  for (pid_t& child : children) {
    child = fork();
    if (child == 0) {
      alarm(100);
      of_the_children.outputs_of(call);
      std::_Exit(testing::Test::HasFailure());
    }
  }
  for (const pid_t child : children) {
    int status;
    if (waitpid(child, &status, 0) != child || status != 0) std::_Exit(1);
  }
  composing.join();
}

// Unlike any_target, it has not started the library's workers when a life begins.
class new_process : public testing::TestWithParam<target> {};
INSTANTIATE_TEST_SUITE_P(, new_process, testing::ValuesIn(targets));

TEST_P(new_process, ends_cleanly_with_a_live_context) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  for (const auto life : {exits, composes_while_it_exits, exits_while_a_thread_composes, forks,
                          forks_during_the_first_composition}) {
    // One that hangs meets the alarm.
    EXPECT_EXIT((alarm(120), life(GetParam()), std::exit(0)), testing::ExitedWithCode(0), "");
  }
}

}  // namespace

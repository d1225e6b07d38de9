// The heap of large blocks: a stretch of addresses in large pages, cut into units.
#include <pthread.h>
#include <sys/mman.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <mutex>

#include "platform/platform.h"

namespace platform {
namespace {

constexpr size_t unit = 64 << 10;
constexpr size_t large_page = 2 << 20;
constexpr int units_of_a_page = large_page / unit;
constexpr int unit_count = 1 << 18;  // 16 GB, but a page takes memory only when it is written
constexpr size_t extent = unit_count * unit;

class large_block_heap {
 public:
  // The first gap that is long enough, or null.
  void* take(int length) {
    const std::lock_guard lock(mutex);
    if (!start && !reserve()) return nullptr;
    int first = 0;  // of the gap
    for (int next = 0; next < first + length;) {
      if (next == unit_count) return nullptr;
      if (lengths[next] == 0) {
        next++;
      } else {
        first = next += lengths[next];
      }
    }
    if (!open(first + length)) return nullptr;
    lengths[first] = length;
    return start + first * unit;
  }

  // False for a block of another heap, which its address tells mostly without the lock.
  bool give_back(void* block) {
    if (reinterpret_cast<uintptr_t>(block) % unit != 0) return false;
    const std::lock_guard lock(mutex);
    const size_t offset = static_cast<char*>(block) - start;
    if (!start || offset >= extent) return false;
    lengths[offset / unit] = 0;
    return true;
  }

  void release_gaps() {
    const std::lock_guard lock(mutex);
    const bool is_empty = std::count(lengths, lengths + opened, 0) == opened;
    if (start && is_empty) {
      munmap(room, extent + large_page);
      start = nullptr;
      opened = 0;
    }
    for (int first = 0; first < opened;) {
      int end = first;
      while (end < opened && lengths[end] == 0) end++;
      madvise(start + first * unit, (end - first) * unit, MADV_DONTNEED);
      first = end + lengths[end];
    }
  }

  std::mutex mutex;

 private:
  bool reserve() {
    room = mmap(nullptr, extent + large_page, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (room == MAP_FAILED) return false;
    start = static_cast<char*>(room) + -reinterpret_cast<uintptr_t>(room) % large_page;
    madvise(start, extent, MADV_HUGEPAGE);  // a system that has none goes on with small ones
    return true;
  }

  // Lets the units before `end` be written, and the rest of their last page: only what is writable
  // as a whole becomes a large one.
  bool open(int end) {
    if (end <= opened) return true;
    end = (end + units_of_a_page - 1) / units_of_a_page * units_of_a_page;
    if (mprotect(start, end * unit, PROT_READ | PROT_WRITE) != 0) return false;
    opened = end;
    return true;
  }

  void* room = nullptr;
  char* start = nullptr;  // the first large page in the room; null while there is none
  int opened = 0;
  int lengths[unit_count + 1] = {};  // of the blocks, where they begin
};

constinit large_block_heap heap;

// Another thread may hold the mutex when the process forks, and the child has not that thread.
[[gnu::constructor]] void stay_whole_in_a_fork() {
  pthread_atfork([] { heap.mutex.lock(); }, [] { heap.mutex.unlock(); },
                 [] { heap.mutex.unlock(); });
}

}  // namespace

void* allocate(size_t size) {
#ifndef __SANITIZE_ADDRESS__  // which watches the blocks of the standard heap
  if (size >= unit) {
    if (void* const block = heap.take(int((size + unit - 1) / unit))) return block;
  }
#endif
  return std::malloc(size);
}

void deallocate(void* block) {
  if (!heap.give_back(block)) std::free(block);
}

// Also when the library is unloaded.
[[gnu::destructor]] void release_free_memory() { heap.release_gaps(); }

static std::atomic<int> users = 0;

heap_user::heap_user() { users++; }

heap_user::~heap_user() {
  if (--users == 0) release_free_memory();
}

}  // namespace platform

// The heap of large blocks: a stretch of addresses in large pages, cut into units.
#include <sys/mman.h>
#include <sys/resource.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <new>
#include <utility>

#include "platform/platform.h"

namespace platform {
namespace {

#ifdef __SANITIZE_ADDRESS__  // which sees who writes past a block of the standard heap
constexpr bool is_watched = true;
#else
constexpr bool is_watched = false;
#endif

constexpr size_t unit = 64 << 10;
constexpr int units_of_a_page = large_page / unit;
constexpr int most_units = 1 << 18;  // 16 GB, but a page takes memory only when it is written

std::atomic<int> users = 0;

// How many addresses the process may still take.
size_t free_addresses() {
  rlimit limit;
  getrlimit(RLIMIT_AS, &limit);
  if (limit.rlim_cur == RLIM_INFINITY) return SIZE_MAX;
  size_t pages_in_use = 0;
  if (std::FILE* const sizes = std::fopen("/proc/self/statm", "re")) {
    if (std::fscanf(sizes, "%zu", &pages_in_use) != 1) pages_in_use = 0;
    std::fclose(sizes);
  }
  return limit.rlim_cur - pages_in_use * page_size();
}

// Zeros are a free mutex, and a forked process finds this page cleared: it may lack the thread that
// held the mutex. What that thread was changing is sound after each step; at worst a block or the
// room is lost. To hold the mutex over the fork would not do: a fork handler of the host may wait
// for a call, and that for the mutex.
struct alignas(4096) mutex_page {
  std::mutex mutex;
};
constinit mutex_page shared;

[[gnu::constructor]] void prepare_for_forks() {
  clear_in_forks(&shared, sizeof shared, [] { new (&shared) mutex_page; });
}

struct heap_lock {
  const deferred_signals deferred;  // whose handlers may free frames, if only by exit()
  const std::lock_guard<std::mutex> lock{shared.mutex};
};

class large_block_heap {
 public:
  // The first gap that is long enough, or null.
  void* take(int length) {
    const heap_lock lock;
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
    const heap_lock lock;
    const size_t offset = static_cast<char*>(block) - start;
    if (!start || offset >= unit_count * unit) return false;
    const int first = offset / unit;
    const int length = std::exchange(lengths[first], 0);
    if (users == 0) release(first, first + length);
    return true;
  }

  void release_gaps() {
    const heap_lock lock;
    if (start) release(0, opened);
  }

 private:
  // Gives the system what no block needs of these units, or the whole room if there is no block.
  void release(int first, int end) {
    if (std::count(lengths, lengths + opened, 0) == opened) {
      start = nullptr;
      munmap(room, unit_count * unit + large_page);
      return;
    }
    while (first < end) {
      int next = first;
      while (next < end && lengths[next] == 0) next++;
      char* const gap = start + first * unit;
      const size_t size = (next - first) * unit;
      // The second is for what the host has locked.
      if (madvise(gap, size, MADV_DONTNEED) != 0) madvise(gap, size, MADV_DONTNEED_LOCKED);
      first = next + lengths[next];
    }
  }

  bool reserve() {
    const size_t pages = free_addresses() / 6 / large_page;  // the others are the host's
    unit_count = int(std::min<size_t>(pages, most_units / units_of_a_page)) * units_of_a_page;
    opened = 0;
    const size_t extent = unit_count * unit + large_page;
    room = mmap(nullptr, extent, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (room == MAP_FAILED) return false;
    madvise(room, extent, MADV_DONTDUMP);  // some debuggers would write gigabytes of nothing
    start = static_cast<char*>(room) + -reinterpret_cast<uintptr_t>(room) % large_page;
    ask_for_large_pages(start, unit_count * unit);
    return true;
  }

  // Lets the units before `end` be written, and the rest of their last page: only what is writable
  // as a whole becomes a large one.
  bool open(int end) {
    if (end <= opened) return true;
    end = (end + units_of_a_page - 1) / units_of_a_page * units_of_a_page;
    char* const closed = start + opened * unit;
    const size_t size = (end - opened) * unit;
    if (mprotect(closed, size, PROT_READ | PROT_WRITE) != 0) return false;
    madvise(closed, size, MADV_DODUMP);
    opened = end;
    return true;
  }

  void* room = nullptr;
  char* start = nullptr;  // the first large page in the room; null while there is none
  int unit_count = 0;
  int opened = 0;
  int lengths[most_units + 1] = {};  // of the blocks, where they begin; the last stays 0
};

constinit large_block_heap heap;

}  // namespace

void* allocate(size_t size) {
  if (size >= unit && users > 0 && !is_watched) {
    if (void* const block = heap.take(int((size + unit - 1) / unit))) return block;
  }
  return std::malloc(size);
}

void deallocate(void* block) {
  if (!heap.give_back(block)) std::free(block);
}

// Of smaller blocks the pages would be mostly empty.
bool gains_from_large_pages(size_t size) {
  return size >= large_page / 2 && users == 0 && !is_watched;
}

// A system that has none goes on with small ones.
void ask_for_large_pages(void* start, size_t size) { madvise(start, size, MADV_HUGEPAGE); }

heap_user::heap_user() { users++; }

heap_user::~heap_user() {
  if (--users == 0) heap.release_gaps();
}

}  // namespace platform

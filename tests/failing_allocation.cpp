// The kit's allocator has a hook. The linker puts the others' wrappers in their place.
#include "failing_allocation.h"

#include <pthread.h>

#include <atomic>
#include <cerrno>
#include <cstdio>
#include <new>

#include "kit/core/alloc.h"
#include "platform/platform.h"

namespace {

// Counts requests for memory, files and threads, and refuses those that are due. The constructor
// sets the shared countdown and hooks the kit's allocator, while the wrappers below ask strikes(),
// and both end in is_due(). The state is global, so one object should live at a time.
std::atomic<bool> counting = false;
failing_allocation::kind counted;
std::atomic<int> countdown;

bool is_due() {
  if (!counting) return false;
  // Takes the value before the step down: an index of 2 sees 2, 1, 0 and refuses the third
  // request.
  const int left = countdown--;
  return counted == failing_allocation::all_from_then_on ? left <= 0 : left == 0;
}

}  // namespace

failing_allocation::failing_allocation(int index, kind which) {
  countdown = index;
  counted = which;
  // Set last, once the countdown and the kind are ready.
  counting = true;
  ruk_memory.malloc = [](size_t size) { return is_due() ? nullptr : platform::allocate(size); };
}

failing_allocation::~failing_allocation() {
  counting = false;
  ruk_memory.malloc = platform::allocate;
}

// The countdown falls below 0 when the request at the index is counted.
bool failing_allocation::happened() const { return countdown < 0; }

bool failing_allocation::strikes() { return counted != of_the_kit && is_due(); }

void failing_allocation::excuse(const std::function<void()>& body) {
  // Keeps the earlier state, so that excuses can nest.
  const bool was_counting = counting.exchange(false);
  body();
  counting = was_counting;
}

#define WRAP(function, Result, parameters, arguments, refusal)                    \
  extern "C" Result __real_##function parameters;                                 \
  extern "C" Result __wrap_##function parameters {                                \
    return failing_allocation::strikes() ? refusal : __real_##function arguments; \
  }

// The first two are new and new[], in the forms that do not throw. The library uses no others.
WRAP(_ZnwmRKSt9nothrow_t, void*, (size_t size, const std::nothrow_t& tag), (size, tag), nullptr)
WRAP(_ZnamRKSt9nothrow_t, void*, (size_t size, const std::nothrow_t& tag), (size, tag), nullptr)
WRAP(fopen, FILE*, (const char* path, const char* mode), (path, mode), nullptr)
WRAP(pthread_create, int,
     (pthread_t * id, const pthread_attr_t* how, void* (*run)(void*), void* it), (id, how, run, it),
     EAGAIN)

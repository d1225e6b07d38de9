// Types that own what a function has made, so that any return frees it. Nothing here throws: where
// there is no memory, an owner is empty and tests false.
#pragma once

#include <cstdint>
#include <memory>
#include <new>
#include <type_traits>
#include <utility>

#include "kit/core/alloc.h"

template <auto Free>
struct freed_by {
  template <class T>
  void operator()(T* pointer) const {
    Free(pointer);
  }
};

// What has a function of its own to free it: owned<qz_frame, qz_free_frame>.
template <class T, auto Free>
using owned = std::unique_ptr<T, freed_by<Free>>;

// A record on the heap, with its default values or zeros.
template <class T>
std::unique_ptr<T> new_record() {
  return std::unique_ptr<T>(new (std::nothrow) T());
}

// Elements of the kit's memory, of any content.
template <class T>
using owned_array = owned<T[], ruk_aligned_free>;

template <class T>
  requires std::is_trivially_destructible_v<T>
owned_array<T> new_array(int64_t count) {
  if (count > INT32_MAX) return nullptr;
  return owned_array<T>(static_cast<T*>(ruk_aligned_malloc(count * int64_t(sizeof(T)))));
}

// Scratch memory that serves one use after another. It grows to the most that is asked of it.
class reused_buffer {
 public:
  // False without memory. The content may be lost.
  bool reserve(int64_t size) {
    if (size <= capacity) return true;
    bytes.reset();
    bytes = new_array<uint8_t>(size);
    capacity = bytes ? size : 0;
    return bool(bytes);
  }

  uint8_t* get() const { return bytes.get(); }

 private:
  owned_array<uint8_t> bytes;
  int64_t capacity = 0;
};

// For records in which others keep addresses, and for what must end only once.
struct immovable {
  immovable& operator=(immovable&&) = delete;  // and so the other move and both copies
};

// Runs a step when its scope ends, however that comes about.
template <class Step>
class scope_guard : immovable {
 public:
  explicit scope_guard(Step step) : step(std::move(step)) {}
  ~scope_guard() { step(); }

 private:
  Step step;
};

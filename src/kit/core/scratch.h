// Work memory of one call, from the kit's allocator.
#pragma once

#include <cstdint>

#include "kit/core/alloc.h"

namespace LEVEL {
namespace {

// Null where there is no memory.
template <class T>
class scratch {
 public:
  explicit scratch(int64_t count)
      : block(count > INT32_MAX ? nullptr : ruk_aligned_malloc(count * int64_t(sizeof(T)))) {}
  ~scratch() { ruk_aligned_free(block); }
  scratch(const scratch&) = delete;
  scratch& operator=(const scratch&) = delete;

  T* get() const { return static_cast<T*>(block); }

 private:
  void* block;
};

}  // namespace
}  // namespace LEVEL

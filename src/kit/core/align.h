// For the layout of records and work buffers. kit.h leaves this file out, because programs tend to
// have a round_up of their own.
#pragma once

#include <cstdint>

// Static, so that no level shares its copy.
static constexpr int64_t round_up(int64_t size, int64_t multiple) {
  return (size + multiple - 1) / multiple * multiple;
}

// The first address from `address` on that is a multiple of `alignment`, a power of two.
template <class T>
static T* align_up(T* address, uintptr_t alignment) {
  return reinterpret_cast<T*>((reinterpret_cast<uintptr_t>(address) + alignment - 1) & -alignment);
}

// The minimum of many runs of elements.
#pragma once

#include "kit/core/level.h"
#include "kit/core/rows.h"
#include "kit/core/widest.h"

namespace LEVEL {
namespace {

// The element-wise minimum of `count` runs, in blocks of vectors that stay in registers. The last
// block may overlap the one before it; a row shorter than a block takes smaller ones.
template <class T, int Vectors = 4, int Bytes = sizeof(widest_register)>
void least_of(ptrdiff_t length, element<T>* to, rows<const T> runs, int count) {
  typedef T vector __attribute__((vector_size(Bytes), aligned(1), may_alias));
  constexpr ptrdiff_t block = Vectors * Bytes / sizeof(T);
  if constexpr (block > 1) {
    constexpr int smaller = Vectors > 1 ? 16 : sizeof(T);
    if (length < block) return least_of<T, 1, smaller>(length, to, runs, count);
  }
  for (ptrdiff_t next = 0; next < length; next += block) {
    const ptrdiff_t x = min(next, length - block);
    vector least[Vectors];
    for (int i = 0; i < Vectors; i++) least[i] = reinterpret_cast<const vector*>(runs[0] + x)[i];
    for (int run = 1; run < count; run++) {
      for (int i = 0; i < Vectors; i++) {
        const vector values = reinterpret_cast<const vector*>(runs[run] + x)[i];
        const vector so_far = least[i];
        least[i] = so_far < values ? so_far : values;
      }
    }
    for (int i = 0; i < Vectors; i++) reinterpret_cast<vector*>(to + x)[i] = least[i];
  }
}

}  // namespace
}  // namespace LEVEL

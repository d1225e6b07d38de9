// The walk that fills a vector with a ramp.
#pragma once

#include <type_traits>

#include "kit/core/rows.h"

namespace LEVEL {
namespace {

// Stores offset + i * slope. Level sse2 forms each element by itself; the others add up, one
// element at a time to a 16-byte boundary and from there in four vectors, whose last bits are
// others. An infinite slope leaves no sum to go on with, and doubles that never come to a boundary
// are not added up either.
template <class Wide, class D, class Store>
void ramp(element<D>* dst, ptrdiff_t length, Wide offset, Wide slope, Store store) {
  const bool infinite = slope - slope != 0;
  const bool stray = std::is_same_v<D, double> && reinterpret_cast<uintptr_t>(dst) % 8 != 0;
  if (is_baseline || (infinite && std::is_integral_v<D>) || stray) {
    for (ptrdiff_t i = 0; i < length; i++) dst[i] = store(Wide(i) * slope + offset);
    return;
  }
  typedef Wide vector __attribute__((vector_size(16), aligned(1), may_alias));
  constexpr int lanes = sizeof(vector) / sizeof(Wide);
  constexpr int block = 4 * lanes;
  vector term;
  for (int lane = 0; lane < lanes; lane++) term[lane] = Wide(lane) * slope;
  ptrdiff_t i = 0;
  for (; i < length && reinterpret_cast<uintptr_t>(dst + i) % 16 != 0; i++) {
    dst[i] = store(term[0] + offset);
    term += slope;
  }
  Wide vector_step = slope + slope;
  if (lanes == 4) vector_step += vector_step;
  vector value[4];
  for (vector& v : value) {
    v = term + offset;
    term += vector_step;
  }
  const Wide block_step = 4 * vector_step;
  const auto next_block = [&](void* to) {
#pragma GCC unroll 4
    for (int v = 0; v < 4; v++) {
      static_cast<vector*>(to)[v] = value[v];
      value[v] += block_step;
    }
  };
  if constexpr (std::is_same_v<D, Wide>) {  // the sums themselves
    for (; length - i >= block; i += block) next_block(dst + i);
  } else {
    // Some blocks at a time are made aside: a loop without sums to keep is vectorised.
    while (length - i >= block) {
      Wide made[16 * block];
      const ptrdiff_t count = min<ptrdiff_t>((length - i) / block, 16) * block;
      for (ptrdiff_t x = 0; x < count; x += block) next_block(made + x);
      for (ptrdiff_t x = 0; x < count; x++) dst[i + x] = store(made[x]);
      i += count;
    }
  }
  for (Wide last = value[0][0]; i < length; i++, last += slope) dst[i] = store(last);
}

}  // namespace
}  // namespace LEVEL

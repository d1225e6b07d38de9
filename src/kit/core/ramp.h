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
  constexpr int lanes = 16 / sizeof(Wide);
  constexpr int block = 4 * lanes;
  Wide term[lanes];
  for (int lane = 0; lane < lanes; lane++) term[lane] = Wide(lane) * slope;
  ptrdiff_t i = 0;
  for (; i < length && reinterpret_cast<uintptr_t>(dst + i) % 16 != 0; i++) {
    dst[i] = store(term[0] + offset);
    for (Wide& t : term) t += slope;
  }
  Wide vector_step = slope + slope;
  if (lanes == 4) vector_step += vector_step;
  Wide value[block];
  for (int k = 0; k < block; k++) {
    value[k] = term[k % lanes] + offset;
    term[k % lanes] += vector_step;
  }
  const Wide block_step = 4 * vector_step;
  for (; length - i >= block; i += block) {
    for (int k = 0; k < block; k++) {
      dst[i + k] = store(value[k]);
      value[k] += block_step;
    }
  }
  for (Wide last = value[0]; i < length; i++, last += slope) dst[i] = store(last);
}

}  // namespace
}  // namespace LEVEL

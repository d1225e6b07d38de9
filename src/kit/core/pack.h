// Ints saturated to 16s. One instruction does that for two registers, but the compiler does not
// find it: it clamps and masks each of them first.
#pragma once

#include <cstring>
#include <type_traits>

#include "kit/core/level.h"
#include "kit/core/rounding.h"
#include "kit/core/rows.h"
#include "kit/core/widest.h"

namespace LEVEL {
namespace {

constexpr int pack_length = sizeof(widest_register) / sizeof(int16_t);

inline void pack(element<int16_t>* to, const int32_t (&values)[pack_length]) {
  widest_register halves[2];
  std::memcpy(halves, values, sizeof halves);
  widest_register words = KIT_WIDEST(packs_epi32)(halves[0], halves[1]);
#ifdef __AVX2__
  words = _mm256_permute4x64_epi64(words, 0b11'01'10'00);  // each half was packed by itself
#endif
  std::memcpy(to, &words, sizeof words);
}

// As map, for a rule that gives an int: it is saturated to D.
template <class Rule, class D, class S>
void map_saturated(ptrdiff_t width, ptrdiff_t height, Rule rule, rows<D> dst, rows<const S> src) {
  const auto row = [=](ptrdiff_t length, element<D>* to, const element<S>* from) {
    ptrdiff_t x = 0;
    if constexpr (std::is_same_v<D, int16_t>) {
      for (; x + pack_length <= length; x += pack_length) {
        int32_t values[pack_length];
#pragma GCC unroll 1  // or it is unrolled before it can be vectorised
        for (int i = 0; i < pack_length; i++) values[i] = rule(from[x + i]);
        pack(to + x, values);
      }
    }
#pragma GCC ivdep
    for (; x < length; x++) to[x] = saturate<D, int32_t>(rule(from[x]));
  };
  each_row(width, height, row, dst, src);
}

}  // namespace
}  // namespace LEVEL

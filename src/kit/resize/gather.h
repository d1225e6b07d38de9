// Picks pixels out of source rows by a table of columns, several with one byte shuffle.
#pragma once

#include <tmmintrin.h>

#include "kit/core/level.h"
#include "kit/core/rows.h"

namespace LEVEL {
namespace {

// to[x] = the Word that starts at row[index[x]]: one sample, or a sample and its neighbour. The
// indices never decrease. Nothing is read before the first word or after the last one.
template <class Word, class T>
class gather {
 public:
  // `memory` has room for `count` words and holds the shuffles.
  gather(const int32_t* index, ptrdiff_t count, uint8_t* memory)
      : index(index), count(count), shuffles(memory) {
    if (!has_byte_shuffle) return;
    while (!windows_hold(run)) run--;
    for (; window_fits(shuffled); shuffled += run) {
      for (ptrdiff_t x = shuffled; x < shuffled + run; x++) {
        keep_scalar();
        for (int byte = 0; byte < word_size; byte++) *memory++ = distance(shuffled, x) + byte;
      }
    }
  }

  // Meanwhile it prefetches the row `coming`: the processor does not foresee rows being skipped.
  void operator()(element<Word>* to, const element<T>* row, const element<T>* coming) const {
    const gather self = *this;  // which the stores cannot change
    if constexpr (has_byte_shuffle) {
      // Each store runs past its words, and the next one overwrites that.
      for (ptrdiff_t x = 0; x < self.shuffled; x += self.run) {
        __builtin_prefetch(coming + self.index[x]);
        const __m128i window = _mm_loadu_si128(vector_at(row + self.index[x]));
        const __m128i shuffle = _mm_loadu_si128(vector_at(self.shuffles + x * word_size));
        _mm_storeu_si128(reinterpret_cast<__m128i*>(to + x), _mm_shuffle_epi8(window, shuffle));
      }
    }
    for (ptrdiff_t x = self.shuffled; x < self.count; x++) {
      to[x] = *reinterpret_cast<const element<Word>*>(row + self.index[x]);
    }
  }

 private:
  static constexpr int window_size = sizeof(__m128i);
  static constexpr int word_size = sizeof(Word);

  static const __m128i* vector_at(const void* bytes) { return static_cast<const __m128i*>(bytes); }

  // The bytes from one position's word to another's in the source.
  ptrdiff_t distance(ptrdiff_t from, ptrdiff_t to) const {
    return (ptrdiff_t(index[to]) - index[from]) * sizeof(T);
  }

  // Whether every run of so many positions finds its words in one window.
  bool windows_hold(ptrdiff_t positions) const {
    for (ptrdiff_t x = 0; x + positions <= count; x += positions) {
      if (distance(x, x + positions - 1) + word_size > window_size) return false;
    }
    return true;
  }

  // Whether a whole window from position x on may be loaded, and stored.
  bool window_fits(ptrdiff_t x) const {
    return (count - x) * word_size >= window_size &&
           distance(x, count - 1) + word_size >= window_size;
  }

  const int32_t* index;
  ptrdiff_t count;
  const uint8_t* shuffles;
  ptrdiff_t run = window_size / word_size;  // the positions of one shuffle
  ptrdiff_t shuffled = 0;                   // those of all shuffles; the rest go one by one
};

}  // namespace
}  // namespace LEVEL

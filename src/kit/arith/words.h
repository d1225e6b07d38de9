// Registers of 16-bit elements, for the arithmetic that the compiler would do in 32 bits at half
// the speed or less. They take the operators of the language, lane by lane.
#pragma once

#include <cstring>
#include <type_traits>

#include "kit/core/rows.h"
#include "kit/core/widest.h"

namespace LEVEL {
namespace {

using raw_words = widest_register;
using signed_words = int16_t __attribute__((vector_size(sizeof(raw_words))));
using unsigned_words = uint16_t __attribute__((vector_size(sizeof(raw_words))));

template <class T>
using words = std::conditional_t<std::is_signed_v<T>, signed_words, unsigned_words>;

constexpr ptrdiff_t word_count = sizeof(raw_words) / 2;

inline unsigned_words in_all_words(uint16_t value) { return unsigned_words{} + value; }

// One operation for both kinds of words.
#define KIT_WORDS_OPERATION(name, if_signed, if_unsigned)                       \
  inline signed_words name(signed_words a, signed_words b) {                    \
    return signed_words(KIT_WIDEST(if_signed)(raw_words(a), raw_words(b)));     \
  }                                                                             \
  inline unsigned_words name(unsigned_words a, unsigned_words b) {              \
    return unsigned_words(KIT_WIDEST(if_unsigned)(raw_words(a), raw_words(b))); \
  }

KIT_WORDS_OPERATION(saturated_sum, adds_epi16, adds_epu16)
KIT_WORDS_OPERATION(saturated_difference, subs_epi16, subs_epu16)
KIT_WORDS_OPERATION(high_product, mulhi_epi16, mulhi_epu16)

// Stores rule(left, right) along a row that fills at least one register. The first and the last
// register overlap the aligned ones between them; they are read first, for a source may be the
// destination.
template <class T, class Rule>
void map_words(ptrdiff_t length, Rule rule, element<T>* to, const element<T>* left,
               const element<T>* right) {
  const auto result_at = [=](ptrdiff_t x) {
    words<T> a, b;
    std::memcpy(&a, left + x, sizeof a);
    std::memcpy(&b, right + x, sizeof b);
    return rule(a, b);
  };
  const auto store_at = [=](ptrdiff_t x, words<T> result) {
    std::memcpy(to + x, &result, sizeof result);
  };
  const ptrdiff_t end = length - word_count;
  const words<T> first = result_at(0);
  const words<T> last = result_at(end);
  const ptrdiff_t aligned = word_count - reinterpret_cast<uintptr_t>(to) / sizeof(T) % word_count;
  for (ptrdiff_t x = aligned; x < end; x += word_count) store_at(x, result_at(x));
  store_at(0, first);
  store_at(end, last);
}

}  // namespace
}  // namespace LEVEL

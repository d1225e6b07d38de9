// The fast form of the convolutions that pyramids are smoothed with: small integer taps over a
// power of two. One instruction applies two taps, and the sums never leave their registers.
#pragma once

#include <cstring>

#include "kit/core/align.h"
#include "kit/core/control.h"
#include "kit/core/level.h"
#include "kit/core/rounding.h"
#include "kit/core/rows.h"
#include "kit/core/scratch.h"
#include "kit/core/widest.h"
#include "kit/filter/window.h"

namespace LEVEL {
namespace {

// The k of a divisor 2^k, and -1 for every other one.
inline int shift_of(int divisor) {
  return divisor > 0 && (divisor & (divisor - 1)) == 0 ? __builtin_ctz(divisor) : -1;
}

template <class T>
int64_t sum_of_magnitudes(const convolution<T, int32_t>& filter) {
  int64_t sum = 0;
  for (int64_t k = 0; k < filter.taps(); k++) sum += __builtin_llabs(filter.kernel[k]);
  return sum;
}

template <class T>
bool taps_lie_within(const convolution<T, int32_t>& filter, int32_t low, int32_t high) {
  for (int64_t k = 0; k < filter.taps(); k++) {
    if (filter.kernel[k] < low || filter.kernel[k] > high) return false;
  }
  return true;
}

// Two taps that are not zero, or the last such tap and a zero.
struct tap_pair {
  ptrdiff_t offset[2];  // of their pixels from the window's first, in bytes
  int32_t weights;      // both, as often as they fit
};

// The work memory of a call, in 32-bit words. Every level but sse2 asks for it before it chooses a
// form, so whether a call fails depends on its sizes alone, not on the values of its taps.
class pair_memory {
 public:
  // This many words, and four for each tap, leave room for the pairs.
  static constexpr int64_t fewest_words = 8;

  explicit pair_memory(int64_t words) : block(is_baseline ? 0 : round_up(words, 4)) {}

  bool is_missing() const { return !is_baseline && !block.get(); }
  tap_pair* pairs() const { return reinterpret_cast<tap_pair*>(block.get()); }

 private:
  scratch<int32_t> block;
};

using pixels = widest_register;

// How a type of pixel is weighted. The sums are twice as wide as the pixels, so a vector of pixels
// has a low and a high vector of sums.
template <class T>
struct pair_arithmetic;

template <>
struct pair_arithmetic<uint8_t> {
  using weight = int8_t;
  using sum = int16_t;
  typedef sum sums __attribute__((vector_size(sizeof(pixels))));
  static constexpr int largest_magnitude = 255;

  static void add(sums& low, sums& high, pixels first, pixels second, pixels weights) {
    low += sums(KIT_WIDEST(maddubs_epi16)(KIT_WIDEST(unpacklo_epi8)(first, second), weights));
    high += sums(KIT_WIDEST(maddubs_epi16)(KIT_WIDEST(unpackhi_epi8)(first, second), weights));
  }
  static pixels saturated(sums low, sums high) {
    return KIT_WIDEST(packus_epi16)(pixels(low), pixels(high));
  }
};

template <>
struct pair_arithmetic<int16_t> {
  using weight = int16_t;
  using sum = int32_t;
  typedef sum sums __attribute__((vector_size(sizeof(pixels))));
  static constexpr int largest_magnitude = 32768;

  static void add(sums& low, sums& high, pixels first, pixels second, pixels weights) {
    low += sums(KIT_WIDEST(madd_epi16)(KIT_WIDEST(unpacklo_epi16)(first, second), weights));
    high += sums(KIT_WIDEST(madd_epi16)(KIT_WIDEST(unpackhi_epi16)(first, second), weights));
  }
  static pixels saturated(sums low, sums high) {
    return KIT_WIDEST(packs_epi32)(pixels(low), pixels(high));
  }
};

// Lists the taps that are not zero, two by two. Returns the end of the list.
template <class T>
tap_pair* list_pairs(const window<T, int32_t>& window, tap_pair* pairs) {
  using weight = typename pair_arithmetic<T>::weight;
  ptrdiff_t listed = 0;
  for (int y = 0; y < window.size.height; y++) {
    for (int x = 0; x < window.size.width; x++) {
      const int32_t tap = window.row(y).tap(x);
      if (tap == 0) continue;
      const ptrdiff_t offset = y * window.samples.step + x * ptrdiff_t(sizeof(T));
      const int half = listed % 2;
      tap_pair& pair = pairs[listed++ / 2];
      if (half == 0) pair = {{offset, offset}, 0};
      pair.offset[half] = offset;
      element<weight>* const weights = reinterpret_cast<weight*>(&pair.weights);
      for (size_t i = half; i < sizeof pair.weights / sizeof(weight); i += 2) weights[i] = tap;
    }
  }
  return pairs + (listed + 1) / 2;
}

// The sums of one vector of outputs, on their way to being divided by 2^shift. To round half to
// even they start at just under a half, and take one more at the end where the quotient is odd.
template <class T>
class vector_sums {
 public:
  explicit vector_sums(int shift) : shift(shift) {
    const sum under_half = ((1 << shift) - 1) / 2;
    low = high = sums{} + under_half;
  }

  // `window` is the first pixel of the first output's window.
  void add(const tap_pair& pair, const void* window) {
    pixels first, second;
    std::memcpy(&first, static_cast<const char*>(window) + pair.offset[0], sizeof first);
    std::memcpy(&second, static_cast<const char*>(window) + pair.offset[1], sizeof second);
    arithmetic::add(low, high, first, second, KIT_WIDEST(set1_epi32)(pair.weights));
  }

  void store(void* to) const {
    const pixels result = arithmetic::saturated(divided(low), divided(high));
    std::memcpy(to, &result, sizeof result);
  }

 private:
  using arithmetic = pair_arithmetic<T>;
  using sum = typename arithmetic::sum;
  using sums = typename arithmetic::sums;

  sums divided(sums value) const {
    const sum odd = shift > 0;
    return (value + ((value >> shift) & odd)) >> shift;
  }

  int shift;
  sums low;
  sums high;
};

// Makes two vectors of outputs at a time. A row holds at least one; its last ones overlap.
template <class T>
void apply_pairs(const convolution<T, int32_t> filter, const tap_pair* pairs, const tap_pair* end,
                 int shift) {
  constexpr ptrdiff_t lanes = sizeof(pixels) / sizeof(T);
  const ptrdiff_t width = filter.roi.width;
  const rows<const T> src = filter.window_at(0, 0).samples;
  for (ptrdiff_t y = 0; y < filter.roi.height; y++) {
    const element<T>* const from = src[y];
    element<T>* const to = filter.dst[y];
    for (ptrdiff_t x = 0; x < width; x += 2 * lanes) {
      const ptrdiff_t left_x = min(x, width - lanes);
      const ptrdiff_t right_x = min(x + lanes, width - lanes);
      filter.fetch_ahead(x, y);
      vector_sums<T> left(shift);
      vector_sums<T> right(shift);
      for (const tap_pair* pair = pairs; pair < end; pair++) {
        left.add(*pair, from + left_x);
        right.add(*pair, from + right_x);
      }
      left.store(to + left_x);
      right.store(to + right_x);
    }
  }
}

// Stores the exact sums over the divisor, rounded half to even. Does nothing and returns false
// where the level, the width, the taps or the divisor do not allow it.
template <class T>
bool convolve_in_pairs(const convolution<T, int32_t>& filter, int divisor, tap_pair* pairs) {
  if constexpr (!has_byte_shuffle) {
    return false;
  } else {
    using arithmetic = pair_arithmetic<T>;
    using weight = typename arithmetic::weight;
    const int shift = shift_of(divisor);
    if (shift < 0 || filter.roi.width * sizeof(T) < sizeof(pixels)) return false;
    if (!taps_lie_within(filter, lowest<weight>, highest<weight>)) return false;
    const int64_t largest_sum = sum_of_magnitudes(filter) * arithmetic::largest_magnitude;
    if (largest_sum + divisor / 2 > highest<typename arithmetic::sum>) return false;
    apply_pairs(filter, pairs, list_pairs(filter.window_at(0, 0), pairs), shift);
    return true;
  }
}

}  // namespace
}  // namespace LEVEL

// The fast form of the convolutions with integer taps that fit 16 bits. One instruction applies two
// taps, and the sums never leave their registers.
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
typedef int16_t words __attribute__((vector_size(sizeof(pixels))));
typedef int32_t ints __attribute__((vector_size(sizeof(pixels))));

// The products of sums and a factor, as pixel_by_mode rounds them for 16s.
inline ints scaled(ints sums, float factor) {
  const auto products = KIT_WIDEST(cvtepi32_ps)(pixels(sums)) * factor;
  const auto limit = KIT_WIDEST(set1_ps)(highest<int16_t>);
  return ints(KIT_WIDEST(cvtps_epi32)(KIT_WIDEST(min_ps)(products, limit)));
}

// As the upper half of 32 bits a sum is 2^16 times as large, and the factor makes up for it.
inline words scaled(words sums, float factor) {
  const pixels low = KIT_WIDEST(unpacklo_epi16)(pixels{}, pixels(sums));
  const pixels high = KIT_WIDEST(unpackhi_epi16)(pixels{}, pixels(sums));
  factor /= 1 << 16;
  return words(KIT_WIDEST(packs_epi32)(pixels(scaled(ints(low), factor)),
                                       pixels(scaled(ints(high), factor))));
}

// The sums of a register of 16s outputs fill two registers. `divided` is the rule for one of these.
struct sums_16s {
  using weight = int16_t;
  using sum = int32_t;
  static constexpr sum largest = highest<sum>;

  explicit sums_16s(sum start) : low(ints{} + start), high(low) {}

  void add(pixels first, pixels second, pixels weights) {
    low += ints(KIT_WIDEST(madd_epi16)(KIT_WIDEST(unpacklo_epi16)(first, second), weights));
    high += ints(KIT_WIDEST(madd_epi16)(KIT_WIDEST(unpackhi_epi16)(first, second), weights));
  }
  template <class Rule>
  pixels outputs(Rule divided) const {
    return KIT_WIDEST(packs_epi32)(pixels(divided(low)), pixels(divided(high)));
  }

  ints low, high;
};

// For 8u outputs, each half of the pixels is made as wide as those of 16s.
struct sums_8u {
  using weight = int16_t;
  using sum = int32_t;
  static constexpr sum largest = 1 << 24;  // floats hold all up to here

  explicit sums_8u(sum start) : low(start), high(start) {}

  void add(pixels first, pixels second, pixels weights) {
    low.add(KIT_WIDEST(unpacklo_epi8)(first, pixels{}), KIT_WIDEST(unpacklo_epi8)(second, pixels{}),
            weights);
    high.add(KIT_WIDEST(unpackhi_epi8)(first, pixels{}),
             KIT_WIDEST(unpackhi_epi8)(second, pixels{}), weights);
  }
  template <class Rule>
  pixels outputs(Rule divided) const {
    return KIT_WIDEST(packus_epi16)(low.outputs(divided), high.outputs(divided));
  }

  sums_16s low, high;
};

// For 8u outputs whose sums fit 16 bits.
struct small_sums_8u {
  using weight = int8_t;
  using sum = int16_t;
  static constexpr sum largest = highest<sum>;

  explicit small_sums_8u(sum start) : low(words{} + start), high(low) {}

  void add(pixels first, pixels second, pixels weights) {
    low += words(KIT_WIDEST(maddubs_epi16)(KIT_WIDEST(unpacklo_epi8)(first, second), weights));
    high += words(KIT_WIDEST(maddubs_epi16)(KIT_WIDEST(unpackhi_epi8)(first, second), weights));
  }
  template <class Rule>
  pixels outputs(Rule divided) const {
    return KIT_WIDEST(packus_epi16)(pixels(divided(low)), pixels(divided(high)));
  }

  words low, high;
};

// Lists the taps that are not zero, two by two. Returns the end of the list.
template <class Weight, class T>
tap_pair* list_pairs(const window<T, int32_t>& window, tap_pair* pairs) {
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
      element<Weight>* const weights = reinterpret_cast<Weight*>(&pair.weights);
      for (size_t i = half; i < sizeof pair.weights / sizeof(Weight); i += 2) weights[i] = tap;
    }
  }
  return pairs + (listed + 1) / 2;
}

// Makes two registers of outputs at a time. A row holds at least one; its last ones overlap.
template <class Sums, class T, class Rule>
void apply_pairs(const convolution<T, int32_t> filter, const tap_pair* pairs, const tap_pair* end,
                 Sums start, Rule divided) {
  constexpr ptrdiff_t lanes = sizeof(pixels) / sizeof(T);
  const ptrdiff_t width = filter.roi.width;
  const rows<const T> src = filter.window_at(0, 0).samples;
  const auto add = [](Sums& sums, const tap_pair& pair, const void* window) {
    pixels first, second;
    std::memcpy(&first, static_cast<const char*>(window) + pair.offset[0], sizeof first);
    std::memcpy(&second, static_cast<const char*>(window) + pair.offset[1], sizeof second);
    sums.add(first, second, KIT_WIDEST(set1_epi32)(pair.weights));
  };
  const auto store = [=](const Sums& sums, void* to) {
    const pixels outputs = sums.outputs(divided);
    std::memcpy(to, &outputs, sizeof outputs);
  };
  for (ptrdiff_t y = 0; y < filter.roi.height; y++) {
    const element<T>* const from = src[y];
    element<T>* const to = filter.dst[y];
    for (ptrdiff_t x = 0; x < width; x += 2 * lanes) {
      const ptrdiff_t left_x = min(x, width - lanes);
      const ptrdiff_t right_x = min(x + lanes, width - lanes);
      filter.fetch_ahead(x, y);
      Sums left = start;
      Sums right = start;
      for (const tap_pair* pair = pairs; pair < end; pair++) {
        add(left, *pair, from + left_x);
        add(right, *pair, from + right_x);
      }
      store(left, to + left_x);
      store(right, to + right_x);
    }
  }
}

// Divides the exact sums by a power of two and rounds half to even. Any other divisor is a factor,
// as in pixel_by_mode(float(sum) * factor). Does nothing and returns false where the level, the
// width or the taps do not allow it.
template <class Sums, class T>
bool convolve_in_pairs(const convolution<T, int32_t>& filter, int divisor, tap_pair* pairs) {
  using weight = typename Sums::weight;
  using sum = typename Sums::sum;
  const int shift = shift_of(divisor);
  const int half = shift > 0 ? divisor / 2 : 0;
  if (is_baseline || filter.roi.width * sizeof(T) < sizeof(pixels)) return false;
  if (!taps_lie_within(filter, lowest<weight>, highest<weight>)) return false;
  const int64_t largest_pixel = max<int>(highest<T>, -lowest<T>);
  if (sum_of_magnitudes(filter) * largest_pixel + half > Sums::largest) return false;

  const tap_pair* const end = list_pairs<weight>(filter.window_at(0, 0), pairs);
  if (shift < 0) {
    const float factor = 1 / float(divisor);
    apply_pairs(filter, pairs, end, Sums(0), [=](auto sums) { return scaled(sums, factor); });
  } else {
    // The sums start at just under a half, and take one more at the end where the quotient is odd.
    const sum odd = shift > 0;
    apply_pairs(filter, pairs, end, Sums(half - odd),
                [=](auto sums) { return (sums + ((sums >> shift) & odd)) >> shift; });
  }
  return true;
}

}  // namespace
}  // namespace LEVEL

// The linear, cubic and Lanczos filters in single precision: 2, 4 or 6 taps along each axis.
#pragma once

#include <xmmintrin.h>

#include <cstring>
#include <type_traits>

#include "kit/core/level.h"
#include "kit/core/rounding.h"
#include "kit/core/rows.h"
#include "kit/core/terms.h"
#include "kit/resize/tile.h"

namespace LEVEL {
namespace {

// The order of a pixel's sums depends on the level and on where the pixel lies in its tile: in the
// frame whose taps meet a replicated border, in a group of four columns of the block inside that
// frame, or left over after the last group.
enum class place { frame, group, left_over };

// Below ssse3, 4 and 6 taps of the block are summed in one chain, the same for a group of columns
// as for those left over.
constexpr bool sums_in_turn = cpu < ruk_cpu_ssse3;

// Two taps have one weight, the share of the second.
template <place where, class Real>
Real blend(terms<Real> t) {
  // Works out a + (b - a) * w: samples 10 and 20 with weight 0.25 give 10 + 2.5 = 12.5.
  const Real difference = t.samples[1] - t.samples[0];
  if (where == place::left_over) return difference * t.weights[0] + t.samples[0];
  return multiply_add(difference, t.weights[0], t.samples[0]);
}

// Float addition is not associative, so the order of the taps is part of the result: a reordered
// sum can differ in its last bit and tip a pixel near a half the other way. `Real` is four_floats
// for a group and float elsewhere.
template <int Taps, place where, class Real>
Real sum_across(terms<Real> t) {
  if constexpr (Taps == 2) {
    return blend<where>(t);
  } else if constexpr (Taps == 4) {
    if (where == place::frame) return fuses ? t.chain(1, 3) + t.chain(2, 0) : t.chain(0, 3, 1, 2);
    if (sums_in_turn) return t.chain(0, 1, 2, 3);
    if (where == place::left_over) return t.chain(2, 0) + t.chain(3, 1);
    return t.in_pairs();
  } else {
    if (where == place::frame) {
      return fuses ? t.chain(2, 1, 5) + t.chain(3, 4, 0) : t.chain(0, 5, 1, 4, 2, 3);
    }
    if (sums_in_turn) return t.chain(0, 1, 2, 3, 4, 5);
    if (where == place::left_over) return (t.chain(4, 0) + t(2)) + (t.chain(5, 1) + t(3));
    if (fuses) return t.add(4, t(0) + t(2)) + t.add(5, t(1) + t(3));
    if (cpu == ruk_cpu_avx) return t.in_pairs() + (t(4) + t(5));
    return ((t(0) + t(4)) + (t(1) + t(5))) + (t(2) + t(3));
  }
}

// Takes single floats for a group as well, since `down` leaves it to the compiler to join columns;
// `where` alone tells the orders apart.
template <int Taps, place where>
float sum_down(terms<float> t) {
  if constexpr (Taps == 2) {
    return blend<where>(t);
  } else if constexpr (Taps == 4) {
    if (where == place::frame || sums_in_turn) return t.chain(1, 0, 2, 3);
    if (where == place::group && fuses) return t.chain(1, 0) + t.chain(3, 2);
    return t.in_pairs();
  } else {
    if (where == place::frame && fuses) return t.chain(0, 3, 5) + t.chain(1, 2, 4);
    if (where == place::frame || sums_in_turn) return t.chain(0, 1, 2, 3, 4, 5);
    if (where == place::group && fuses) return t.chain(4, 2, 0) + t.chain(5, 3, 1);
    return t.in_pairs() + (t(4) + t(5));
  }
}

// An object serves the block, and the static passes serve the frame. `across` leaves unrounded
// floats, and the one rounding comes when `down` has combined them. The index and weight tables
// are borrowed from the tile's axis and must outlive the filter.
template <int Taps, class T>
class float_filter {
 public:
  using sample = T;
  using filtered = float;
  using frame_filtered = float;
  static constexpr int taps = Taps;

  float_filter(const ruk_resize_tile& tile, ptrdiff_t first, ptrdiff_t width, uint8_t*)
      : index(tile.x.axis->index + first),
        column_weights(weights_of(tile.x, first)),
        width(width),
        grouped(width / group * group) {}

  void across(float* to, const element<T>* row, const element<T>* coming) const {
    // The index names tap Taps / 2 - 1, so the row is shifted to start at tap 0: with 4 taps and
    // index 7, the pixels are 6 to 9.
    row -= Taps / 2 - 1;
    for (ptrdiff_t x = 0; x < grouped; x += group) {
      __builtin_prefetch(coming + index[x]);
      four_floats samples[Taps];
      four_floats weights[weight_count];
      load_samples(samples, row, index + x);
      load_weights(weights, column_weights + x * weight_count);
      // Needs `to` on a 16-byte boundary; steps of four floats keep it there.
      _mm_store_ps(to + x, sum_across<Taps, place::group>(terms{samples, weights}));
    }
    for (ptrdiff_t x = grouped; x < width; x++) {
      keep_scalar();
      float samples[Taps];
      for (int k = 0; k < Taps; k++) samples[k] = row[ptrdiff_t(index[x]) + k];
      to[x] = sum_across<Taps, place::left_over>(terms{samples, column_weights + x * weight_count});
    }
  }

  void down(element<T>* to, const float* const window[Taps], const ruk_resize_span& rows,
            ptrdiff_t y) const {
    // Splits at the same column as `across`, so a column is grouped in both passes or in neither.
    down<place::group>(to, window, weights_of(rows, y), 0, grouped);
    down<place::left_over>(to, window, weights_of(rows, y), grouped, width);
  }

  static float frame_across(const T (&pixels)[Taps], const ruk_resize_span& columns, ptrdiff_t x) {
    float samples[Taps];
    for (int k = 0; k < Taps; k++) samples[k] = pixels[k];
    return sum_across<Taps, place::frame>(terms{samples, weights_of(columns, x)});
  }

  static void frame_down(element<T>* to, const float* const window[Taps],
                         const ruk_resize_span& rows, ptrdiff_t y, ptrdiff_t width) {
    down<place::frame>(to, window, weights_of(rows, y), 0, width);
  }

 private:
  static constexpr int group = 4;
  static constexpr int weight_count = Taps == 2 ? 1 : Taps;

  static const float* weights_of(const ruk_resize_span& span, ptrdiff_t position) {
    return span.axis->weights + position * weight_count;
  }

  // Tap by tap for a group of columns. Neighbouring taps of a column come from one word.
  static void load_samples(four_floats* samples, const element<T>* row, const int32_t* index) {
    typedef int32_t four_words __attribute__((vector_size(16)));
    using word = std::conditional_t<Taps * sizeof(T) == 2, uint16_t, int32_t>;
    constexpr int per_word = sizeof(word) / sizeof(T);
    for (int k = 0; k < Taps; k++) {
      // A word starts at a multiple of its length, but no later than Taps - per_word, so that it
      // ends with the last tap. For 6 taps of 8 bits, k = 5 would start at 4; it starts at 2 and
      // is shifted by 24 bits.
      const int first = min(k - k % per_word, Taps - per_word);
      const auto load = [=](int x) {
        return *reinterpret_cast<const element<word>*>(row + first + index[x]);
      };
      const four_words words = {load(0), load(1), load(2), load(3)};
      const int shift = 8 * sizeof(T) * (k - first);
      // The mask drops the later taps and the sign bits that shifting a negative word brings in.
      samples[k] = __builtin_convertvector((words >> shift) & highest<T>, four_floats);
    }
  }

  static void load_weights(four_floats* weights, const float* table) {
    if constexpr (weight_count == 1) {
      weights[0] = _mm_loadu_ps(table);
    } else {
      // The last four taps, and then the first four: of six, two are loaded twice.
      for (int k = Taps - group; k >= 0; k -= 2) {
        // The table keeps a column's weights together; after the transposition each vector holds
        // one tap's weights for four columns.
        for (int x = 0; x < group; x++) weights[k + x] = _mm_loadu_ps(table + x * Taps + k);
        _MM_TRANSPOSE4_PS(weights[k], weights[k + 1], weights[k + 2], weights[k + 3]);
      }
    }
  }

  template <place where>
  static void down(element<T>* to, const float* const window[Taps], const float* row_weights,
                   ptrdiff_t begin, ptrdiff_t end) {
    // Copies, which the stores cannot change.
    const float* rows[Taps];
    float weights[weight_count];
    std::memcpy(rows, window, sizeof rows);
    std::memcpy(weights, row_weights, sizeof weights);
#pragma GCC ivdep
    for (ptrdiff_t x = begin; x < end; x++) {
      if (where == place::left_over) keep_scalar();
      float samples[Taps];
      for (int k = 0; k < Taps; k++) samples[k] = rows[k][x];
      // Cubic and Lanczos sums can leave the range of T, as some of their weights may be negative:
      // with 8 bits, 258 becomes 255 and -3 becomes 0.
      to[x] = saturate<T>(int_by_mode(sum_down<Taps, where>({samples, weights})));
    }
  }

  const int32_t* index;
  const float* column_weights;
  // `grouped` is `width` rounded down to a multiple of four: of 10 columns, 8 go in groups and 2
  // singly.
  ptrdiff_t width, grouped;
};

}  // namespace
}  // namespace LEVEL

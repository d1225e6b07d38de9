// How an image is smoothed before it is reduced. A symmetric kernel runs across every source row
// once, and the results wait in a ring of rows until it has run down them.
//
// The taps sum to 2^13. A row filtered across counts in 2^-5 of a grey level, a smoothed one in
// 2^-3.
#pragma once

#include <emmintrin.h>

#include "kit/core/convert.h"
#include "kit/core/level.h"
#include "kit/core/rounding.h"
#include "kit/core/rows.h"
#include "kit/core/terms.h"
#include "kit/filter/pyramid_down.h"

namespace LEVEL {
namespace {

constexpr int across_shift = 8;
constexpr int down_shift = 15;
constexpr int fraction_bits = 3;

// The taps by their distance from the centre.
struct symmetric_kernel {
  const int16_t* centre;
  int reach;

  int16_t operator[](int distance) const { return centre[distance]; }
};

// Stores rule(sum) for the outputs from `begin` up to `end`. The sums grow from the centre outward;
// at(d, x)[i] is the sample at the distance d from output x + i.
template <class Sum, class T, class At, class Rule>
void weigh(symmetric_kernel taps, ptrdiff_t begin, ptrdiff_t end, T* to, At at, Rule rule) {
  constexpr ptrdiff_t longest = 512;  // stays in the first-level cache
  Sum sums[longest];
  for (ptrdiff_t x = begin; x < end; x += longest) {
    const ptrdiff_t length = min(end - x, longest);
    const auto centre = at(0, x);
    const Sum centre_tap = taps[0];
#pragma GCC ivdep
    for (ptrdiff_t i = 0; i < length; i++) sums[i] = Sum(centre[i]) * centre_tap;
    for (int d = 1; d <= taps.reach; d++) {
      keep_scalar();  // or the loop below takes two taps at a time, but no vectors
      const auto before = at(-d, x);
      const auto after = at(d, x);
      const Sum tap = taps[d];
#pragma GCC ivdep
      for (ptrdiff_t i = 0; i < length; i++) sums[i] += Sum(before[i] + after[i]) * tap;
    }
#pragma GCC ivdep
    for (ptrdiff_t i = 0; i < length; i++) to[x + i] = rule(sums[i]);
  }
}

// Smooths into 16s.
struct smoothing {
  using filtered = int32_t;
  using result = int16_t;

  symmetric_kernel taps;
  bool is_small;  // an image with a side that is no longer than the kernel

  void across(int32_t* to, const uint8_t* row, ptrdiff_t width) const {
    if (is_small) return across_small(to, row, width);
    const auto at = [=](int distance, ptrdiff_t x) { return row + distance + x; };
    const auto rule = [](uint32_t sum) { return int32_t(sum) >> across_shift; };
    weigh<uint32_t>(taps, 0, width, to, at, rule);
  }

  // Whole groups of eight columns add floats and round in the caller's mode. The rest of the row
  // rounds halves up, as do all columns of small images and of level sse2.
  template <class At>
  void down(int16_t* to, At at, ptrdiff_t width) const {
    const bool groups = !is_baseline && !is_small;
    const ptrdiff_t grouped = groups ? width / 8 * 8 : 0;
    if (groups && taps.reach == 1) return down_in_order<1>(to, at, width, grouped);
    if (groups && taps.reach == 2) return down_in_order<2>(to, at, width, grouped);
    const auto wrapped_half_up = [](uint32_t sum) {
      return saturate<int16_t>(int32_t(sum + half) >> down_shift);
    };
    weigh<float>(taps, 0, grouped, to, at, [](float sum) { return by_mode(sum); });
    weigh<uint32_t>(taps, grouped, width, to, at, wrapped_half_up);
  }

 private:
  static constexpr int half = 1 << (down_shift - 1);

  static int16_t by_mode(float sum) {
    return pixel_by_mode<int16_t>(sum * ruk_pow2_32f(down_shift));
  }
  static int16_t half_up(float sum) {
    return saturate<int16_t>((int64_t(sum) + half) >> down_shift);
  }

  // Cuts each product by itself.
  void across_small(int32_t* to, const uint8_t* row, ptrdiff_t width) const {
    for (ptrdiff_t x = 0; x < width; x++) {
      int32_t sum = 0;
      for (int d = -taps.reach; d <= taps.reach; d++) sum += row[x + d] * taps[d] >> across_shift;
      to[x] = sum;
    }
  }

  // The order in which three or five rows are added shows in the last bits.
  template <int Reach, class At>
  void down_in_order(int16_t* to, At at, ptrdiff_t width, ptrdiff_t grouped) const {
    const int32_t* above[Reach + 1];
    const int32_t* below[Reach + 1];
    float weights[Reach + 1];
    for (int d = 0; d <= Reach; d++) {
      above[d] = at(-d, 0);
      below[d] = at(d, 0);
      weights[d] = taps[d];
    }
    const auto sum = [=](ptrdiff_t x, bool is_grouped) {
      float samples[Reach + 1] = {float(above[0][x])};
      for (int d = 1; d <= Reach; d++) samples[d] = above[d][x] + below[d][x];
      const terms<float> column = {samples, weights};
      if constexpr (Reach == 1) {
        return column.chain(0, 1);
      } else {
        return is_grouped ? column.chain(2, 1, 0) : column.chain(1, 2, 0);
      }
    };
    for (ptrdiff_t x = 0; x < grouped; x++) to[x] = by_mode(sum(x, true));
    for (ptrdiff_t x = grouped; x < width; x++) to[x] = half_up(sum(x, false));
  }
};

// Smooths with five taps straight into 8u, and makes only every second column.
struct halving {
  using filtered = int16_t;
  using result = uint8_t;
  static constexpr int reach = 2;

  symmetric_kernel taps;

  void across(int16_t* to, const uint8_t* row, ptrdiff_t width) const {
    // Words of two pixels, the first of which lies under a column. The last word may end a pixel
    // behind the mirrored ones: the row has room for it, and it does not count.
    const element<uint16_t>* const pairs = reinterpret_cast<const element<uint16_t>*>(row);
    const int weights[] = {taps[0], taps[1], taps[2]};
    // Only a kernel whose sum is near 0 overflows. Its first columns saturate, the others wrap.
    const ptrdiff_t saturated = width < 16 ? 0 : (width - 3) / 8 * 4;
    for (ptrdiff_t x = 0; x < (width + 1) / 2; x++) {
      const int centre = pairs[x] & 0xFF;
      const int near = (pairs[x - 1] >> 8) + (pairs[x] >> 8);
      const int far = (pairs[x - 1] & 0xFF) + (pairs[x + 1] & 0xFF);
      const int sum = centre * weights[0] + near * weights[1] + far * weights[2];
      const int result = sum >> across_shift;
      to[x] = x < saturated ? saturate<int16_t>(result) : int16_t(result);
    }
  }

  // Whole groups of eight columns are summed in lanes of 16 bits, the low halves of the products
  // apart from the high ones. What overflows a lane reaches its neighbour or is lost.
  template <class At>
  void down(uint8_t* to, At at, ptrdiff_t width) const {
    const ptrdiff_t grouped = width / 2 / 8 * 8;
    const int16_t* const lines[] = {at(0, 0), at(-1, 0), at(1, 0), at(-2, 0), at(2, 0)};
    for (ptrdiff_t x = 0; x < grouped; x += 8) {
      const auto line = [&](int i) {
        return _mm_loadu_si128(reinterpret_cast<const __m128i*>(lines[i] + x));
      };
      __m128i low = {};
      __m128i high = {};
      for (int d = 0; d <= reach; d++) {
        const __m128i samples = d == 0 ? line(0) : _mm_add_epi32(line(2 * d - 1), line(2 * d));
        const __m128i tap = _mm_set1_epi16(taps[d]);
        low = _mm_add_epi32(low, _mm_mullo_epi16(samples, tap));
        high = _mm_add_epi32(high, _mm_mulhi_epi16(samples, tap));
      }
      const auto rounded = [](__m128i sums) {
        return _mm_srai_epi32(_mm_add_epi32(sums, _mm_set1_epi32(three_quarters)), shift);
      };
      const __m128i words = _mm_packs_epi32(rounded(_mm_unpacklo_epi16(low, high)),
                                            rounded(_mm_unpackhi_epi16(low, high)));
      _mm_storeu_si64(to + x, _mm_packus_epi16(words, words));
    }
    weigh<uint32_t>(taps, grouped, (width + 1) / 2, to, at, [](uint32_t sum) {
      return saturate<uint8_t>(int32_t(sum + three_quarters) >> shift);
    });
  }

 private:
  static constexpr int shift = down_shift + fraction_bits;
  // Up from a quarter on, which makes good for what is lost.
  static constexpr int three_quarters = 3 << (shift - 2);
};

// What a mirror at either end of a line shows in place of a position beyond it. The ends themselves
// are not repeated.
inline int mirrored(int position, int length) {
  const int last = length - 1;
  const int period = max(2 * last, 1);
  return last - __builtin_abs(last - __builtin_abs(position) % period);
}

// An image smoothed by one of the two, row by row from the top. Rows may be left out.
template <class Rules>
struct smoothed_image {
  using filtered = typename Rules::filtered;

  rows<const uint8_t> src;
  ruk_size size;
  const ruk_pyramid_down_state& state;
  Rules rules;
  int next = 0;  // the first row that has not been filtered

  void make(int y, element<typename Rules::result>* to) {
    const int reach = rules.taps.reach;
    const int end = min(y + reach + 1, size.height);
    for (next = max(next, y - reach); next < end; next++) {
      rules.across(filtered_row(next), with_mirrored_ends(src[next]), size.width);
    }
    // A mirrored row lies no further from y than the one it stands for, so the ring has it.
    const auto at = [&](int distance, ptrdiff_t x) -> const filtered* {
      return filtered_row(mirrored(y + distance, size.height)) + x;
    };
    rules.down(to, at, size.width);
  }

 private:
  filtered* filtered_row(int y) const {
    const ptrdiff_t slot = y % state.kernel_size;
    return reinterpret_cast<filtered*>(state.filtered_rows + slot * state.src_width);
  }

  const uint8_t* with_mirrored_ends(const element<const uint8_t>* pixels) const {
    uint8_t* const row = state.source_row + rules.taps.reach;
    copy_row<uint8_t>(size.width, row, pixels);
    for (int i = 1; i <= rules.taps.reach; i++) {
      row[-i] = row[mirrored(-i, size.width)];
      row[size.width - 1 + i] = row[mirrored(size.width - 1 + i, size.width)];
    }
    return row;
  }
};

}  // namespace
}  // namespace LEVEL

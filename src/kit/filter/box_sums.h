// The arithmetic of the box filter. One sum for each column under the mask moves down row by row;
// the window, the sum of the mask's columns, slides along each row. No step grows with the mask.
//
// Results are those of sums in single precision. While all of these stay within 2^24, none can
// round, and integers, which cannot overflow then, give the same in any order. Beyond, every
// addition is made in its place.
#pragma once

#include <limits>
#include <type_traits>

#include "kit/core/lane_sum.h"
#include "kit/core/level.h"
#include "kit/core/rounding.h"
#include "kit/core/rows.h"
#include "kit/core/widest.h"

namespace LEVEL {
namespace {

// Whether single precision holds every column sum, window and difference of any image.
template <class T>
bool sums_are_exact(ruk_size mask) {
  constexpr int64_t limit = int64_t(1) << std::numeric_limits<float>::digits;
  constexpr int largest = max<int>(highest<T>, -lowest<T>);
  constexpr int span = highest<T> - lowest<T>;
  return int64_t(mask.width) * mask.height <= limit / largest && mask.height <= limit / span;
}

// Moves the column sums down a row. `kept` holds the row that leaves and takes the one that enters.
// `after` may be `before`.
template <class Sum, class T>
void descend(ptrdiff_t length, element<Sum>* after, const element<Sum>* before,
             const element<T>* entering, element<T>* kept) {
#pragma GCC ivdep
  for (ptrdiff_t x = 0; x < length; x++) {
    const T value = entering[x];
    after[x] = before[x] + Sum(value - kept[x]);
    kept[x] = value;
  }
}

// The order in which rounding sums make the first window of a row, and how many of the columns at
// this address it adds one by one first.
constexpr sum_order window_order = cpu == ruk_cpu_avx2  ? sum_order{8, 8, sum_tail::apart}
                                   : cpu == ruk_cpu_avx ? sum_order{8, 2, sum_tail::second_pass}
                                                        : sum_order{4, 8, sum_tail::second_pass};

inline ptrdiff_t window_head(const void* columns) {
  return head_length(columns, window_order.width * sizeof(float));
}

template <class Sum>
float first_window(const element<Sum>* columns, int mask_width, ptrdiff_t head) {
  const auto term = [=](ptrdiff_t x) -> Sum { return columns[x]; };
  if constexpr (std::is_integral_v<Sum>) {
    return float(running_sum(0, term, 0, mask_width));
  } else {
    return lane_sum<window_order>(term, mask_width, head);
  }
}

// The windows of a piece of a row, then the first of the next piece, in whole vectors.
constexpr ptrdiff_t row_piece = 512;
using window_row = float[row_piece + 8];

constexpr int sum_lanes = has_wide_integers ? 8 : 4;
using sum_vector [[gnu::vector_size(4 * sum_lanes), gnu::aligned(1), gnu::may_alias]] = int32_t;
using window_vector [[gnu::vector_size(4 * sum_lanes), gnu::aligned(1), gnu::may_alias]] = float;

// Each lane becomes the sum of the lanes up to it.
inline sum_vector prefix_sums(sum_vector terms) {
#ifdef __AVX2__
  terms += sum_vector(_mm256_slli_si256(__m256i(terms), 4));
  terms += sum_vector(_mm256_slli_si256(__m256i(terms), 8));
  // The shifts stay within the halves: the upper one still lacks the total of the lower.
  const __m256i totals = _mm256_shuffle_epi32(__m256i(terms), 0xFF);
  return terms + sum_vector(_mm256_permute2x128_si256(totals, totals, 0x08));
#else
  terms += sum_vector(_mm_slli_si128(__m128i(terms), 4));
  return terms + sum_vector(_mm_slli_si128(__m128i(terms), 8));
#endif
}

// From the first window makes `length` more. Each differs from the one before by the column that
// enters less the one that leaves, so a vector of them is a prefix sum.
inline void slide_exactly(ptrdiff_t length, float* __restrict windows,
                          const element<int32_t>* leaving, int mask_width) {
  const element<int32_t>* const entering = leaving + mask_width;
  float* const next = windows + 1;
  if (mask_width == 3) {  // so few columns are sooner added afresh
    for (ptrdiff_t x = 0; x < length; x++) next[x] = leaving[x + 1] + leaving[x + 2] + entering[x];
    return;
  }
  sum_vector carried = sum_vector{} + int32_t(windows[0]);
  ptrdiff_t x = 0;
  for (; x + sum_lanes <= length; x += sum_lanes) {
    const sum_vector change = prefix_sums(*reinterpret_cast<const sum_vector*>(entering + x) -
                                          *reinterpret_cast<const sum_vector*>(leaving + x));
    *reinterpret_cast<window_vector*>(next + x) =
        __builtin_convertvector(carried + change, window_vector);
    carried += __builtin_shuffle(change, sum_vector{} + (sum_lanes - 1));
  }
  for (int32_t window = carried[0]; x < length; x++) {
    window += entering[x] - leaving[x];
    next[x] = float(window);
  }
}

// A window that rounds has to wait for the one before it, so several rows slide side by side.
template <class Sum>
constexpr int rows_abreast = std::is_integral_v<Sum> ? 1 : 4;

// The same for up to that many rows of rounding sums. Idle places repeat the last row.
inline void slide_abreast(ptrdiff_t length, window_row* windows, rows<const float> columns,
                          int count, int mask_width) {
  float window[rows_abreast<float>];
  for (int y = 0; y < rows_abreast<float>; y++) {
    const int row = min(y, count - 1);
    const element<float>* const sums = columns[row];
    window[y] = windows[row][0];
#pragma GCC ivdep
    for (ptrdiff_t x = 0; x < length; x++) windows[y][x + 1] = sums[x + mask_width] - sums[x];
  }
  for (ptrdiff_t x = 1; x <= length; x++) {
    for (int y = 0; y < rows_abreast<float>; y++) {
      window[y] += windows[y][x];
      windows[y][x] = window[y];
    }
  }
}

// How the mean becomes a pixel.
enum class rounding {
  half_away,
  half_away_last_fused,  // but the last pixel of a row of odd width is rounded only once
  thread_mode,           // by the thread's rounding mode: as a rule, halves go to even
};

template <class T>
constexpr bool has_thread_mode = (std::is_same_v<T, uint8_t> && cpu >= ruk_cpu_sse41);

// Sums that round, or an upward rounding mode, can lift a mean out of the pixel's range.
template <class T, bool Fused = std::is_same_v<T, uint16_t>>
T mean_half_away(float window, float scale) {
  const float half = std::is_signed_v<T> ? __builtin_copysignf(0.5f, window) : 0.5f;
  return saturate<T>(int32_t(Fused ? multiply_add(scale, window, half) : scale * window + half));
}

template <class T>
[[gnu::noinline]] void store_means(ptrdiff_t length, element<T>* __restrict to,
                                   const float* windows, float scale, rounding rule) {
  if (has_thread_mode<T> && rule == rounding::thread_mode) {
    for (ptrdiff_t x = 0; x < length; x++) to[x] = saturate<T>(int_by_mode(scale * windows[x]));
    return;
  }
  for (ptrdiff_t x = 0; x < length; x++) to[x] = mean_half_away<T>(windows[x], scale);
  // Only the last piece of a row can be odd.
  if (rule == rounding::half_away_last_fused && length % 2 != 0) {
    to[length - 1] = mean_half_away<T, true>(windows[length - 1], scale);
  }
}

}  // namespace
}  // namespace LEVEL

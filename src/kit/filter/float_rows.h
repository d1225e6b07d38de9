// Convolutions with float taps, a row at a time: the plain form, and those of levels sse3 to sse41,
// which the kernels have too. The order of the additions depends on an output's place in its row;
// tap_sums.h explains how it is written.
#pragma once

#include <type_traits>

#include "kit/core/lane_sum.h"
#include "kit/core/level.h"
#include "kit/core/rounding.h"
#include "kit/filter/tap_sums.h"

namespace LEVEL {
namespace {

using real_filter = convolution<int16_t, float>;
using float_window = window<int16_t, float>;
using float_sums = tap_sums<float>;

// How the taps are added: row by row, or as the one column that they are.
enum direction { along_rows, along_columns };

template <class T>
constexpr auto in_current_mode = [](float sum) {
  if constexpr (std::is_same_v<T, float>) {
    return sum + 0.f;  // as if it had begun with 0, so it is never -0
  } else {
    return pixel_by_mode<T>(sum);
  }
};

// The sum of the taps' magnitudes, added in two lanes.
inline float gain(const real_filter& filter) {
  const auto magnitude = [&](ptrdiff_t k) { return __builtin_fabsf(filter.kernel[k]); };
  return lane_sum<sum_order{.width = 2, .vectors = 1}>(magnitude, filter.taps(), 0);
}

// The lanes that the plain form deals the taps of a line out to.
struct lane_counts {
  int in_fours;  // of outputs
  int after_them;
};

// The plain form, for any level and kernel.
template <class Rule>
void convolve_in_lanes(const real_filter& filter, ptrdiff_t y, direction along, lane_counts lanes,
                       Rule rule) {
  const auto convolve_range = [&](ptrdiff_t begin, ptrdiff_t end, int lanes) {
    const auto add = [=](float_sums& sums, const float_window& window) {
      const ruk_size size = window.size;
      if (along == along_columns) return sums.add_in_lanes(window.line(), size.height, lanes);
      for (int row = 0; row < size.height; row++) {
        sums.add_in_lanes(window.row(row), size.width, lanes);
      }
    };
    convolve<float>(filter, {y, begin, end}, add, rule);
  };
  const ptrdiff_t width = filter.roi.width;
  const ptrdiff_t fours_end = width - width % 4;
  convolve_range(0, fours_end, lanes.in_fours);
  convolve_range(fours_end, width, lanes.after_them);
}

template <class T, layout pixels>
void convolve_in_turn(const convolution<T, float, pixels>& filter, output_range outputs) {
  convolve<float>(filter, outputs, add_window<float, window<T, float, pixels>>, in_current_mode<T>);
}

// The elements from an address to the next multiple of `boundary` bytes. Where none begins there,
// the one that reaches beyond it counts too.
template <class T>
ptrdiff_t elements_before(int boundary, const element<const T>* row) {
  const ptrdiff_t bytes = -reinterpret_cast<uintptr_t>(row) % boundary;
  return (bytes + sizeof(T) - 1) / sizeof(T);
}

// A row of a column filter. The taps are added in turn, but in the blocks of 16 outputs that follow
// a 16-byte boundary of the source: there three taps, then groups of four, two and one; for floats,
// of two and one.
template <class T, layout pixels>
void convolve_in_groups(const convolution<T, float, pixels>& filter, ptrdiff_t y) {
  const auto add = [](float_sums& sums, const auto& window) {
    const auto line = window.line();
    const int taps = window.size.height;
    int k = 3;
    sums.add_in_turn(line, k);
    for (int size = sizeof(T) == 2 ? 4 : 2; size > 0; size /= 2) {
      for (; taps - k >= size; k += size) sums.add_group(line.from(k), size);
    }
  };
  const ptrdiff_t width = filter.roi.width;
  ptrdiff_t head = elements_before<T>(16, filter.window_at(0, y).samples.first);
  if (head > 0 && sizeof(T) == 2 && pixels.stride == 4) head += 8;
  head = min(head, width);
  const ptrdiff_t blocks_end = width - (width - head) % 16;
  convolve_in_turn(filter, {y, 0, head});
  convolve<float>(filter, {y, head, blocks_end}, add, in_current_mode<T>);
  convolve_in_turn(filter, {y, blocks_end, width});
}

}  // namespace
}  // namespace LEVEL

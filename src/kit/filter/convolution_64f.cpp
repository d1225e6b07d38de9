// The convolution of doubles. The order of its additions depends on the level and on an output's
// place in its row; tap_sums.h explains how it is written.
#include <cstring>

#include "kit/core/align.h"
#include "kit/core/level.h"
#include "kit/core/rows.h"
#include "kit/filter/convolution.h"
#include "kit/filter/tap_sums.h"

namespace LEVEL {
namespace {

using filter_64f = convolution<double, double>;
using window_64f = window<double, double>;
using sums_64f = tap_sums<double>;

void convolve_plainly(const filter_64f& filter, output_range outputs) {
  const auto add = [](sums_64f& sums, const window_64f& window) {
    sums.start_from_zero();
    add_window(sums, window);
  };
  convolve<double>(filter, outputs, add, itself);
}

// Levels ssse3 and sse41 add the taps at even and at odd places apart, in the lanes of a vector.
// They keep two copies of the flipped kernel in the caller's buffer, padded to whole vectors. In
// the second the taps lie one place to the right, so the same samples serve the next output.
constexpr bool adds_in_two_lanes = cpu >= ruk_cpu_ssse3 && cpu <= ruk_cpu_sse41;
typedef double two_lanes __attribute__((vector_size(16), may_alias));
constexpr int outputs_of_block = 4;

struct padded_kernels {
  ptrdiff_t vectors_of_row;
  const two_lanes* flush;
  const two_lanes* shifted;
};

ptrdiff_t padded_vectors(ruk_size kernel_size) { return kernel_size.width / 2 + 1; }

padded_kernels pad_kernel(const window_64f& window, uint8_t* buffer) {
  const ptrdiff_t vectors = padded_vectors(window.size);
  two_lanes* const flush = reinterpret_cast<two_lanes*>(align_up(buffer, sizeof(two_lanes)));
  two_lanes* const shifted = flush + vectors * window.size.height;
  std::memset(flush, 0, 2 * (shifted - flush) * sizeof(two_lanes));
  for (ptrdiff_t y = 0; y < window.size.height; y++) {
    for (ptrdiff_t k = 0; k < window.size.width; k++) {
      flush[y * vectors + k / 2][k % 2] = window.row(y).tap(k);
      shifted[y * vectors + (k + 1) / 2][(k + 1) % 2] = window.row(y).tap(k);
    }
  }
  return {vectors, flush, shifted};
}

// The padding is multiplied too: an infinity just outside a window makes its output not a number.
void convolve_block(const window_64f& window, padded_kernels kernels, element<double>* to) {
  two_lanes lanes[outputs_of_block] = {};
  for (ptrdiff_t y = 0; y < window.size.height; y++) {
    for (ptrdiff_t k = 0; k < kernels.vectors_of_row; k++) {
      const element<double>* const samples = window.samples[y] + 2 * k;
      const two_lanes left = {samples[0], samples[1]};
      const two_lanes right = {samples[2], samples[3]};
      const two_lanes flush = *kernels.flush++;
      const two_lanes shifted = *kernels.shifted++;
      lanes[0] += left * flush;
      lanes[1] += left * shifted;
      lanes[2] += right * flush;
      lanes[3] += right * shifted;
    }
  }
  for (int i = 0; i < outputs_of_block; i++) to[i] = lanes[i][0] + lanes[i][1];
}

// The outputs before and after the blocks of a 3 x 3 kernel: its middle column is added apart.
void convolve_3x3(const filter_64f& filter, output_range outputs) {
  const auto add = [&](sums_64f& outer, const window_64f& window) {
    double row[outputs_of_block];
    sums_64f middle(row, outputs.end - outputs.begin);
    for (int y = 0; y < 3; y++) {
      outer.add_in_order(window.row(y), "(0+2)");
      middle.add_in_order(window.row(y), "1");
    }
    outer.add(row);
  };
  convolve<double>(filter, outputs, add, itself);
}

void convolve_in_two_lanes(filter_64f filter, uint8_t* buffer) {
  // Only the way up to the first window is gone in whole pixels.
  const ptrdiff_t rows_above = filter.kernel_size.height - 1 - ptrdiff_t(filter.anchor.y);
  filter.src.first = whole_step(filter.src)[-rows_above];
  filter.anchor.y = filter.kernel_size.height - 1;

  const padded_kernels kernels = pad_kernel(filter.window_at(0, 0), buffer);
  const bool is_3x3 = filter.kernel_size.width == 3 && filter.kernel_size.height == 3;
  const auto convolve_singly = is_3x3 ? convolve_3x3 : convolve_plainly;
  const ptrdiff_t width = filter.roi.width;
  for (ptrdiff_t y = 0; y < filter.roi.height; y++) {
    const uintptr_t past_boundary = uintptr_t(filter.dst[y]) % sizeof(two_lanes);
    // A block reads one sample beyond its windows if the kernel's width is even. Hence the last
    // output is a single one, but for a 3 x 3 kernel in a row that no vector is aligned with.
    const ptrdiff_t blocks_end = is_3x3 && past_boundary % sizeof(double) != 0 ? width : width - 1;
    ptrdiff_t x = past_boundary == sizeof(double) ? 1 : 0;
    convolve_singly(filter, {y, 0, x});
    for (; x + outputs_of_block <= blocks_end; x += outputs_of_block) {
      convolve_block(filter.window_at(x, y), kernels, filter.dst[y] + x);
    }
    convolve_singly(filter, {y, x, width});
  }
}

// Levels avx and avx2 add the taps of a kernel row in groups of one to five. They go through all
// rows with the main groups first, and then again for what is left of each.
struct tap_groups {
  int size;
  int begin, end;  // in a row of the kernel
};
struct row_split {
  tap_groups main, left_over;
};

row_split split_row(int taps) {
  if (taps <= 6) return {{taps == 6 ? 3 : taps, 0, taps}, {}};
  constexpr int left_over_taps[] = {0, 5, 6, 3};  // by the taps modulo 4
  const int left_over = left_over_taps[taps % 4];
  return {{4, 0, taps - left_over}, {left_over == 5 ? 5 : 3, taps - left_over, taps}};
}

// The orders of one to five taps: for outputs in fours, for two more, and for an odd last one.
using group_orders = group_order[5];

// clang-format off
constexpr group_orders four_outputs = {
    // avx         avx2           avx2, opening
    {"0"},
    {"0+1"},
    {"0+2+1",      "0+2+1",       "2+0+1"},
    {"0+1+2+3",    "0+1+2+3",     "1+0+2+3"},
    {"0+1+2+3+4",  "0+1+2+3+4",   "1+0+2+3+4"},
};
constexpr group_orders two_outputs = {
    four_outputs[0], four_outputs[1],
    {"0+1+2",      "0+1+2",       "1+0+2"},
    four_outputs[3], four_outputs[4],
};
constexpr group_orders one_output = {
    {"(0)"}, {"(0)+(1)"}, {"(0)+(1)+(2)"}, {"(0)+(1)+(2)+(3)"}, {"(0)+(1)+(2)+(3)+(4)"},
};
// clang-format on
static_assert(is_complete(four_outputs) && is_complete(two_outputs) && is_complete(one_output));

void add_groups(sums_64f& sums, const window_64f& window, tap_groups groups,
                const group_orders& orders) {
  for (int y = 0; y < window.size.height; y++) {
    for (int k = groups.begin; k < groups.end; k += groups.size) {
      sums.add_in_order(window.row(y).from(k), orders[groups.size - 1]);
    }
  }
}

void convolve_in_groups(const filter_64f& filter, output_range outputs,
                        const group_orders& orders) {
  const row_split split = split_row(filter.kernel_size.width);
  const auto add = [&](sums_64f& sums, const window_64f& window) {
    add_groups(sums, window, split.main, orders);
    add_groups(sums, window, split.left_over, orders);
  };
  convolve<double>(filter, outputs, add, itself);
}

void convolve_row(const filter_64f& filter, ptrdiff_t y) {
  const ptrdiff_t width = filter.roi.width;
  if (!has_wide_floats) return convolve_plainly(filter, {y, 0, width});
  const ptrdiff_t fours_end = width - width % 4;
  const ptrdiff_t twos_end = width - width % 2;
  convolve_in_groups(filter, {y, 0, fours_end}, four_outputs);
  convolve_in_groups(filter, {y, fours_end, twos_end}, two_outputs);
  convolve_in_groups(filter, {y, twos_end, width}, one_output);
}

}  // namespace

ruk_status ruk_filter_get_buffer_size_64f_c1(ruk_size kernelSize, int roiWidth, int* bufferSize) {
  if (!bufferSize) return rukStsNullPtrErr;
  if (kernelSize.width <= 0 || kernelSize.height <= 0 || roiWidth <= 0) return rukStsSizeErr;
  int64_t size = 0;
  if (adds_in_two_lanes) {
    // For each row: both padded copies and a spare word a tap. Then the way to a boundary.
    constexpr int64_t vector_size = sizeof(two_lanes);
    const int64_t row_size =
        2 * padded_vectors(kernelSize) * vector_size + 4 * int64_t(kernelSize.width);
    size = min<int64_t>(row_size, INT32_MAX) * kernelSize.height + vector_size - 1;
  }
  if (size > INT32_MAX) return rukStsSizeErr;
  *bufferSize = int(size);
  return rukStsNoErr;
}

ruk_status ruk_filter_64f_c1(const double* src, int srcStep, double* dst, int dstStep,
                             ruk_size dstRoi, const double* kernel, ruk_size kernelSize,
                             ruk_point anchor, uint8_t* buffer) {
  filter_64f filter = {{src, srcStep}, {dst, dstStep}, dstRoi, kernel, kernelSize, anchor};
  if (ruk_status status = filter.check()) return status;
  if (adds_in_two_lanes && !buffer) return rukStsNullPtrErr;
  if (adds_in_two_lanes && filter.suits_vectors(kernelSize.width)) {
    convolve_in_two_lanes(filter, buffer);
  } else {
    filter.cut_steps_to_whole_pixels();
    for (ptrdiff_t y = 0; y < dstRoi.height; y++) convolve_row(filter, y);
  }
  return rukStsNoErr;
}

}  // namespace LEVEL

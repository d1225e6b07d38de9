// The convolution of 16s images with floats, and the two kernels whose results depend on the level.
// tap_sums.h explains how the orders of their additions are written.
#include "kit/core/convert.h"
#include "kit/core/level.h"
#include "kit/core/scratch.h"
#include "kit/filter/convolution.h"
#include "kit/filter/float_filter_kernels.h"
#include "kit/filter/float_filter_rules.h"

namespace LEVEL {
namespace {

void plain_row(const real_filter& filter, ptrdiff_t y) {
  constexpr lane_counts lanes = cpu == ruk_cpu_sse41   ? lane_counts{4, 8}
                                : cpu == ruk_cpu_ssse3 ? lane_counts{1, 2}
                                                       : lane_counts{4, 2};
  const auto to_nearest = [round = pixel_half_even<int16_t, float>()](float sum) {
    return round(sum == sum ? sum : 0);
  };
  convolve_in_lanes(filter, y, along_rows, lanes, to_nearest);
}

// Levels sse3 to sse41 add as if a pass over each source row served two rows of outputs. Of these,
// only the first needs the first source row, and only the second the last one.
void sse_row(const real_filter& filter, ptrdiff_t y, float* sums) {
  const auto window = filter.window_at(0, y);
  const int height = window.size.height;
  const bool in_pair = (y ^ 1) < filter.roi.height;
  const int row_apart = y % 2 == 0 ? 0 : height - 1;
  for (int row = 0; row < height; row++) {
    const row_update update = {.adds = row > 0, .shared = in_pair && row != row_apart};
    apply_kernel_row(sums, filter.roi.width, window.row(row), window.size.width, update);
  }
  ruk_convert_32f16s_sfs(sums, filter.dst[y], filter.roi.width, ruk_round_nearest_even, 0);
}

// Levels avx and avx2 add the whole groups of eight taps of all kernel rows, and then what is left
// of each row.
void add_groups_first(float_sums& sums, const float_window& window) {
  const int left_over = window.size.width % 8;
  const int grouped = window.size.width - left_over;
  for (int row = 0; row < window.size.height; row++) {
    sums.add_in_turn<fuses>(window.row(row), grouped);
  }
  for (int row = 0; row < window.size.height; row++) {
    sums.add_in_turn<fuses>(window.row(row).from(grouped), left_over);
  }
}

// In regions of less than eight columns they add one kernel row after the other.
void add_row_by_row(float_sums& sums, const float_window& window) {
  constexpr group_order eight_taps = {"0+(1+2)+(3+4)+(5+6)+7", "(0+2+(1+4)+(3+6+(5+7)))"};
  const int taps = window.size.width;
  for (int row = 0; row < window.size.height; row++) {
    const auto line = window.row(row);
    int k = 0;
    for (; taps - k >= 8; k += 8) sums.add_in_order(line.from(k), eight_taps);
    if (k < taps) sums.add_group(line.from(k), taps - k);
  }
}

void avx_row(const real_filter& filter, ptrdiff_t y) {
  const int width = filter.roi.width;
  const auto add = width < 8 ? add_row_by_row : add_groups_first;
  convolve<float>(filter, {y, 0, width}, add, in_current_mode<int16_t>);
}

}  // namespace

ruk_status ruk_filter32f_16s_c1(const int16_t* src, int srcStep, int16_t* dst, int dstStep,
                                ruk_size dstRoi, const float* kernel, ruk_size kernelSize,
                                ruk_point anchor) {
  const real_filter filter = {{src, srcStep}, {dst, dstStep}, dstRoi, kernel, kernelSize, anchor};
  if (ruk_status status = filter.check()) return status;
  // Every level but sse2 asks for so much, whether it needs it or not: whether a call fails depends
  // on its sizes alone.
  const int64_t words = 4 * min<int64_t>(filter.taps(), INT32_MAX) + 2 * int64_t(dstRoi.width) + 10;
  const scratch<float> work(is_baseline ? 0 : words);
  if (!is_baseline && !work.get()) return rukStsMemAllocErr;

  const bool vectors = filter.suits_vectors(kernelSize.width) && !(gain(filter) > highest<int16_t>);
  for (ptrdiff_t y = 0; y < dstRoi.height; y++) {
    if (has_wide_floats) {
      avx_row(filter, y);
    } else if (vectors) {
      sse_row(filter, y, work.get());
    } else {
      plain_row(filter, y);
    }
  }
  return rukStsNoErr;
}

int ruk_filter_row32f_8u_c4_kernel(const uint8_t* src, int srcStep, uint8_t* dst, int dstStep,
                                   int width, int height, const float* kernelLast, int tapCount,
                                   void* buffer) {
  return filter_rows<c4>(src, srcStep, dst, dstStep, width, height, kernelLast, tapCount, buffer);
}

int ruk_filter_row32f_8u_ac4_kernel(const uint8_t* src, int srcStep, uint8_t* dst, int dstStep,
                                    int width, int height, const float* kernelLast, int tapCount,
                                    void* buffer) {
  return filter_rows<ac4>(src, srcStep, dst, dstStep, width, height, kernelLast, tapCount, buffer);
}

}  // namespace LEVEL

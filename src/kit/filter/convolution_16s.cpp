// The row and column filters of 16s images, whose sums are floats. The order of the additions
// depends on the level and on an output's place in its row; tap_sums.h explains how it is written.
#include <limits>

#include "kit/core/level.h"
#include "kit/core/rounding.h"
#include "kit/core/scratch.h"
#include "kit/filter/convolution.h"
#include "kit/filter/float_rows.h"
#include "kit/filter/tap_pairs.h"

namespace LEVEL {
namespace {

using integer_filter = convolution<int16_t, int32_t>;

// Serves every row that takes_vectors turns down, at any level. The last step takes halves to
// even, whereas avx_row goes by the current rounding mode.
void plain_row(const real_filter& filter, ptrdiff_t y, direction along) {
  const lane_counts lanes = has_wide_floats        ? lane_counts{8, 1}
                            : cpu == ruk_cpu_sse41 ? lane_counts{4, 8}
                            : along == along_rows  ? lane_counts{4, 2}
                                                   : lane_counts{1, 2};
  convolve_in_lanes(filter, y, along, lanes, pixel_half_even<int16_t, float>());
}

// Columns hand the whole row to one call. Rows are one range of outputs from 0 to the width, with
// no split into blocks as in avx_row.
void sse_row(const real_filter& filter, ptrdiff_t y, direction along) {
  if (along == along_columns) return convolve_in_groups(filter, y);
  convolve_in_turn(filter, {y, 0, filter.roi.width});
}

// Levels avx and avx2 add passes of eight taps and then the rest. Each table has the orders for one
// to eight taps.
constexpr int taps_of_pass = 8;
using pass_orders = group_order[taps_of_pass];

// clang-format off
constexpr pass_orders single_output = {
    // avx                       avx2                         avx2, opening
    {"0"},
    {"(0+1)",                    "0+1",                       "1+0"},
    {"(0+1+2)",                  "2+0+1",                     "1+0+2"},
    {"(0+1+(2+3))",              "2+1+(3+0)"},
    {"(0+1+(2+3)+4)",            "4+3+2+0+1",                 "1+0+2+3+4"},
    {"(0+1+(2+3)+4+5)",          "1+2+4+(0+3+5)",             "4+2+1+(5+3+0)"},
    {"(0+1+(2+3)+4+5+6)",        "4+6+(3+5)+(1+0+2)"},
    {"(0+1+(2+3)+4+5+6+7)",      "5+7+(4+6)+(1+2+(0+3))"},
};
// For columns, the outputs after the last full 16, up to the last even x. An odd last output takes
// single_output.
constexpr pass_orders column_block = {
    {"0"},
    {"(0+1)",                    "1+0"},
    {"(0+1+2)",                  "2+1+0",                     "1+0+2"},
    {"(0+1+(2+3))",              "2+0+(3+1)",                 "1+0+(3+2)"},
    {"(0+1+(2+3))+4",            "4+3+2+1+0"},
    {"(0+1+(2+3))+(4+5)",        "5+3+1+(4+2+0)"},
    {"(0+1+(2+3))+6+(4+5)",      "3+0+(6+2)+(5+4+1)"},
    {"(0+1+(2+3))+7+6+(4+5)",    "6+2+(7+3)+(4+0+(5+1))"},
};
// Differs from column_block only at five taps, and there only in the avx order. The other entries
// are copies, so a change to column_block reaches this table too.
constexpr pass_orders column_block_of_16 = {
    column_block[0], column_block[1], column_block[2], column_block[3],
    {"0+1+(3+4+2)",              column_block[4].avx2},
    column_block[5], column_block[6], column_block[7],
};
// For rows, the blocks of eight outputs except the last full one, which takes last_row_block.
constexpr pass_orders row_block = {
    {"0"},
    {"0+1"},
    {"0+(1+2)",                  "0+1+2",                     "1+2+0"},
    {"0+3+(1+2)"},
    {"4+0+3+(1+2)",              "4+0+3+1+2"},
    {"(0+3+(1+2))+4+5",          "5+0+1+(4+3+2)",             "4+0+3+1+2+5"},
    {"(0+3+(1+2))+4+(5+6)",      "5+3+(6+4)+(0+1+2)"},
    {"(0+3+(1+2))+4+7+(5+6)",    "5+4+(6+7)+(0+1+(3+2))"},
};
// Differs from row_block at two, three and four taps, and only in the avx2 orders. At level avx
// the last block is thus summed like those before it.
constexpr pass_orders last_row_block = {
    row_block[0],
    {row_block[1].avx,           "(0)+1"},
    {row_block[2].avx,           "0+1+2"},
    {row_block[3].avx,           row_block[3].avx2,           "0+3+1+2"},
    row_block[4], row_block[5], row_block[6], row_block[7],
};
// For the four outputs that may follow the last full eight of a row. Up to four taps they are
// summed like single outputs; from five on they have their own orders.
constexpr pass_orders row_block_of_4 = {
    single_output[0], single_output[1], single_output[2], single_output[3],
    {"1+(0+4)+(2+3)",            "3+1+(0+2+4)",               "3+2+(0+4+1)"},
    {"(0+1+(2+3))+5+4",          "4+3+(0+5+2)+1",             "0+3+2+1+5+4"},
    {"(0+1+(2+3))+5+(4+6)",      "6+5+(0+4+2)+(3+1)",         "4+3+1+(0+6+5+2)"},
    {"(0+1+(2+3))+5+(4+7+6)",    "6+4+(0+7+5)+(3+2+1)"},
};
// clang-format on
static_assert(is_complete(single_output) && is_complete(column_block) &&
              is_complete(column_block_of_16) && is_complete(row_block) &&
              is_complete(last_row_block) && is_complete(row_block_of_4));

// Each pass adds to the sums that the earlier ones left, so the passes must run in rising order of
// taps. 19 taps make passes of 8, 8 and 3, with orders[7] twice and then orders[2].
void convolve_in_passes(const real_filter& filter, output_range outputs,
                        const pass_orders& orders) {
  const ptrdiff_t taps = filter.taps();
  const auto add = [&](float_sums& sums, const float_window& window) {
    for (ptrdiff_t k = 0; k < taps; k += taps_of_pass) {
      const ptrdiff_t count = min<ptrdiff_t>(taps - k, taps_of_pass);
      sums.add_in_order(window.line().from(k), orders[count - 1]);
    }
  };
  convolve<float>(filter, outputs, add, in_current_mode<int16_t>);
}

// A row of 39 outputs takes row_block up to 24, last_row_block up to 32, row_block_of_4 up to 36
// and single_output for the last 3. Across columns the cuts fall at 32 and 38.
void avx_row(const real_filter& filter, ptrdiff_t y, direction along) {
  const ptrdiff_t width = filter.roi.width;
  ptrdiff_t x = 0;
  // Each range starts where the one before ended, so the calls must come with ends that never
  // fall. A range may be empty.
  const auto up_to = [&](ptrdiff_t end, const pass_orders& orders) {
    convolve_in_passes(filter, {y, x, end}, orders);
    x = end;
  };
  if (along == along_columns) {
    up_to(width - width % 16, column_block_of_16);
    up_to(width - width % 2, column_block);
  } else {
    // Needs a width of at least 8, which takes_vectors ensures for rows. With 5 the end would be
    // -8, and the next range would begin left of the row.
    up_to(width - width % 8 - 8, row_block);
    up_to(width - width % 8, last_row_block);
    up_to(width - width % 4, row_block_of_4);
  }
  up_to(width, single_output);
}

// Whether the level leaves the plain form for its own.
bool takes_vectors(const real_filter& filter, direction along) {
  if (has_wide_floats) return along == along_columns || filter.roi.width >= 8;
  // Rows start at odd addresses if the first does, or if an odd step leads to a second one. With a
  // single row the step is never used and does not count.
  const bool odd_rows =
      uintptr_t(filter.src.first) % 2 != 0 || (filter.src.step % 2 != 0 && filter.roi.height > 1);
  if (along == along_rows && odd_rows) return false;
  return filter.suits_vectors(filter.taps()) && gain(filter) <= highest<int16_t>;
}

// With a power of two as the divisor, floats hold every partial sum of such taps exactly. All
// orders then give what integers give.
bool floats_are_exact(const integer_filter& filter, int divisor) {
  // The limit is 2^24 / 32768 = 512 for the sum of the taps' magnitudes. Taps 300 and -212 just
  // pass; 300 and -213 do not. The divisor must be a power of two because its reciprocal and the
  // divided taps are then exact as well.
  constexpr int64_t exact_integers = int64_t(1) << std::numeric_limits<float>::digits;
  return shift_of(divisor) >= 0 && sum_of_magnitudes(filter) <= exact_integers / -lowest<int16_t>;
}

// In words, not bytes, and counted in 64 bits. A column filter of 5 taps on 100 pixels asks for 4
// * 5 + 100 = 120.
int64_t work_words(const integer_filter& filter, direction along) {
  const int64_t for_taps = 4 * filter.taps();
  if (along == along_columns) return for_taps + filter.roi.width;
  const int64_t for_rows = has_wide_floats ? 2 * int64_t(filter.roi.width) : 0;
  return max(max(for_taps, for_rows), pair_memory::fewest_words);
}

// `divided` has room for the taps as floats.
ruk_status convolve_line(integer_filter given, int divisor, direction along, float* divided) {
  if (ruk_status status = given.check()) return status;
  // Taken before it is known whether the pairs will be used, so a shortage ends the call even
  // where the float rows would have done the work.
  const pair_memory work(work_words(given, along));
  if (work.is_missing()) return rukStsMemAllocErr;

  // The reciprocal is rounded first and each product again. Dividing each tap directly could give
  // other last bits, and so other pixels.
  const float factor = 1 / float(divisor);
  for (int64_t k = 0; k < given.taps(); k++) divided[k] = float(given.kernel[k]) * factor;
  real_filter filter = {given.src, given.dst, given.roi, divided, given.kernel_size, given.anchor};
  // Must be decided before the steps are cut, since takes_vectors looks for odd ones.
  const bool vectors = takes_vectors(filter, along);
  // Only the vector form of sse3 to sse41 takes an odd step as it is.
  if (!vectors || has_wide_floats) {
    // `given` drives the pairs and `filter` the float rows, and each holds its own copy of the
    // steps. Both must be cut, or the two forms would disagree on where the rows lie.
    given.cut_steps_to_whole_pixels();
    filter.cut_steps_to_whole_pixels();
  }

  // Integers may stand in only where the floats would give the same pixels: the sums must be
  // exact, and the mode must be to nearest because avx_row rounds by it. If convolve_in_pairs
  // returns false, the loop below computes every row.
  if (floats_are_exact(given, divisor) && rounds_to_nearest() &&
      convolve_in_pairs<sums_16s>(given, divisor, work.pairs())) {
    return rukStsNoErr;
  }
  const auto convolve_row = !vectors ? plain_row : has_wide_floats ? avx_row : sse_row;
  for (ptrdiff_t y = 0; y < filter.roi.height; y++) convolve_row(filter, y, along);
  return rukStsNoErr;
}

// The kernel is checked, and given its memory, before the images are.
ruk_status filter_line(const integer_filter& filter, int divisor, direction along) {
  // The order of these tests decides which error a call with several faults reports: a zero
  // divisor comes before anything that check() finds in the images.
  if (!filter.kernel) return rukStsNullPtrErr;
  if (filter.taps() < 1) return rukStsSizeErr;
  if (divisor == 0) return rukStsDivisorErr;
  // 256 taps still fit on the stack, as 1024 bytes; 257 take the scratch memory below, which can
  // fail.
  constexpr int taps_on_stack = 256;
  if (filter.taps() <= taps_on_stack) {
    float divided[taps_on_stack];
    return convolve_line(filter, divisor, along, divided);
  }
  const scratch<float> divided(filter.taps());
  return divided.get() ? convolve_line(filter, divisor, along, divided.get()) : rukStsMemAllocErr;
}

}  // namespace

// A row filter is a kernel one line high with its anchor at height 0, so the shared code needs
// only the direction to tell it from a column filter.
ruk_status ruk_filter_row_16s_c1(const int16_t* src, int srcStep, int16_t* dst, int dstStep,
                                 ruk_size dstRoi, const int32_t* kernel, int kernelSize,
                                 int xAnchor, int divisor) {
  const ruk_size size = {kernelSize, 1};
  return filter_line({{src, srcStep}, {dst, dstStep}, dstRoi, kernel, size, {xAnchor, 0}}, divisor,
                     along_rows);
}

ruk_status ruk_filter_column_16s_c1(const int16_t* src, int srcStep, int16_t* dst, int dstStep,
                                    ruk_size dstRoi, const int32_t* kernel, int kernelSize,
                                    int yAnchor, int divisor) {
  // One tap wide, with the caller's anchor as the vertical one; the horizontal anchor is 0, so
  // each output reads only its own column.
  const ruk_size size = {1, kernelSize};
  return filter_line({{src, srcStep}, {dst, dstStep}, dstRoi, kernel, size, {0, yAnchor}}, divisor,
                     along_columns);
}

}  // namespace LEVEL

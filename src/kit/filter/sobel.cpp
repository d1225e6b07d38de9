// The edge filters over three by three pixels, row by row: a loader sums three source rows, column
// by column, and a row kernel finishes the mask along the sums.
#include "kit/filter/sobel.h"

#include "kit/core/checks.h"
#include "kit/core/level.h"
#include "kit/core/rows.h"
#include "kit/core/scratch.h"
#include "kit/filter/mask3x3_kernels.h"
#include "kit/filter/masks.h"

namespace LEVEL {
namespace {

// The layout is a code of ruk_edge_horiz_rows.
template <class T, class Sum>
ruk_status filter_edges(const void* src, int srcStep, void* dst, int dstStep, ruk_size roi,
                        int layout, ruk_fixed_row_loader<T, Sum>* load,
                        ruk_fixed_row_kernel<Sum, T>* finish) {
  rows from(static_cast<const T*>(src), srcStep);
  rows to(static_cast<T*>(dst), dstStep);
  if (ruk_status status = check_images<steps::positive>(roi, from, to)) return status;
  // The codes 1 and 3 are their own channel counts, but 2 stands for four channels, and so does 4,
  // the layout whose kernels end in ac4.
  const int channels = layout == 2 ? 4 : layout;
  // A mask reaches one pixel past the row at both ends, so a row of 10 pixels with 3 channels
  // takes (10 + 2) * 3 = 36 sums. The width is widened before the addition, which could overflow
  // an int.
  const int64_t columns = (int64_t(roi.width) + 2) * channels;
  const scratch<Sum> sums(columns + 3);  // loaders of floats fill the last group of four
  // One buffer serves all rows and is there before the first one, so a failure here leaves the
  // destination untouched.
  if (!sums.get()) return rukStsMemAllocErr;
  // This comes after the check, which therefore judges the steps as the caller gave them. The
  // loader below is handed the cut step too, so it and the walk over the rows agree on where a row
  // begins.
  if (is_baseline) {
    from = whole_step(from);
    to = whole_step(to);
  }
  for (ptrdiff_t y = 0; y < roi.height; y++) {
    // Starts at the pixel above and to the left of the output, so the first row already reads row
    // -1 of the source. The loader finds the two rows below through the step, and overwrites the
    // sums of the previous output row.
    load(from[y - 1] - channels, sums.get(), columns, from.step);
    finish(sums.get(), to[y], roi.width * channels);
  }
  return rukStsNoErr;
}

// The kernels of a type, in the order of the codes of kinds and layouts.
template <class T>
struct edge_kernels {
  // Both kinds share this loader, as for them the horizontal filter differs only in the row
  // kernel. For the vertical one it is the other way round: the kind picks the loader, and the row
  // kernels are shared.
  slope_loader<T>* load_slopes;
  slope_row<T>* horizontal[2][4];
  sum_loader<T>* load_sums[2];
  sum_row<T>* vertical[4];
};

// Runs the filter with the kernels of the type, unless there are none for one of the codes.
template <class Filter>
ruk_status with_kernels(int kind, int type, int layout, Filter filter) {
  // Kind and layout become indices into the tables, so they are checked before any table is used.
  // A bad code is thus reported ahead of anything wrong with the image.
  if (kind < 0 || kind > 1 || layout < 1 || layout > 4) return rukStsBadArgErr;
  switch (type) {
    case 0:
      // Each case passes a table of another type, so the filter must be a generic callable. The
      // element type of the images follows from the table it receives.
      return filter(edge_kernels<uint8_t>{
          .load_slopes = ruk_edge_horiz_load_8u,
          .horizontal = {{ruk_prewitt_horiz_row_8u_c1, ruk_prewitt_horiz_row_8u_c4,
                          ruk_prewitt_horiz_row_8u_c3, ruk_prewitt_horiz_row_8u_ac4},
                         {ruk_sobel_horiz_row_8u_c1, ruk_sobel_horiz_row_8u_c4,
                          ruk_sobel_horiz_row_8u_c3, ruk_sobel_horiz_row_8u_ac4}},
          .load_sums = {ruk_prewitt_vert_load_8u, ruk_sobel_vert_load_8u},
          .vertical = {ruk_edge_vert_row_8u_c1, ruk_edge_vert_row_8u_c4, ruk_edge_vert_row_8u_c3,
                       ruk_edge_vert_row_8u_ac4}});
    case 1:
      return filter(edge_kernels<int16_t>{
          .load_slopes = ruk_edge_horiz_load_16s,
          .horizontal = {{ruk_prewitt_horiz_row_16s_c1, ruk_prewitt_horiz_row_16s_c4,
                          ruk_prewitt_horiz_row_16s_c3, ruk_prewitt_horiz_row_16s_ac4},
                         {ruk_sobel_horiz_row_16s_c1, ruk_sobel_horiz_row_16s_c4,
                          ruk_sobel_horiz_row_16s_c3, ruk_sobel_horiz_row_16s_ac4}},
          .load_sums = {ruk_prewitt_vert_load_16s, ruk_sobel_vert_load_16s},
          .vertical = {ruk_edge_vert_row_16s_c1, ruk_edge_vert_row_16s_c4, ruk_edge_vert_row_16s_c3,
                       ruk_edge_vert_row_16s_ac4}});
    case 2:
      return filter(edge_kernels<float>{
          .load_slopes = ruk_edge_horiz_load_32f,
          .horizontal = {{ruk_prewitt_horiz_row_32f_c1, ruk_prewitt_horiz_row_32f_c4,
                          ruk_prewitt_horiz_row_32f_c3, ruk_prewitt_horiz_row_32f_ac4},
                         {ruk_sobel_horiz_row_32f_c1, ruk_sobel_horiz_row_32f_c4,
                          ruk_sobel_horiz_row_32f_c3, ruk_sobel_horiz_row_32f_ac4}},
          // ruk_prewitt_vert_load_32f would cut the step while the rows keep theirs.
          .load_sums = {load<mask{in_turn}>, ruk_sobel_vert_load_32f},
          .vertical = {ruk_edge_vert_row_32f_c1, ruk_edge_vert_row_32f_c4, ruk_edge_vert_row_32f_c3,
                       ruk_edge_vert_row_32f_ac4}});
    default:
      return rukStsBadArgErr;
  }
}

}  // namespace

ruk_status ruk_sobel_horiz_16s_c1(const int16_t* src, int srcStep, int16_t* dst, int dstStep,
                                  ruk_size roi) {
  // Each column gives the pixel below less the one above, and the row then weighs three columns 1,
  // 2, 1. With 10 throughout the upper row and 30 throughout the lower, that is 20 + 40 + 20 = 80.
  // Sums are 32 bits wide because they can exceed 16, and only the result is saturated.
  return filter_edges<int16_t, int32_t>(src, srcStep, dst, dstStep, roi, 1,
                                        load<mask{weighted_sum<-1, 0, 1>}>,
                                        row<c1, mask{weighted_sum<1, 2, 1>, saturated()}>);
}
ruk_status ruk_sobel_vert_16s_c1(const int16_t* src, int srcStep, int16_t* dst, int dstStep,
                                 ruk_size roi) {
  // Here the columns are smoothed first and the row takes the left one less the right. With 5 all
  // down the left and 2 all down the right, that is 20 - 8 = 12.
  return filter_edges<int16_t, int32_t>(src, srcStep, dst, dstStep, roi, 1,
                                        load<mask{weighted_sum<1, 2, 1>}>,
                                        row<c1, mask{weighted_sum<1, 0, -1>, saturated()}>);
}

ruk_status ruk_edge_horiz_rows(const void* src, int srcStep, void* dst, int dstStep, ruk_size roi,
                               int kind, int type, int layout) {
  return with_kernels(kind, type, layout, [=](const auto& kernels) {
    // Layout codes count from 1, the tables from 0.
    return filter_edges(src, srcStep, dst, dstStep, roi, layout, kernels.load_slopes,
                        kernels.horizontal[kind][layout - 1]);
  });
}
ruk_status ruk_edge_vert_rows(const void* src, int srcStep, void* dst, int dstStep, ruk_size roi,
                              int kind, int type, int layout) {
  return with_kernels(kind, type, layout, [=](const auto& kernels) {
    return filter_edges(src, srcStep, dst, dstStep, roi, layout, kernels.load_sums[kind],
                        kernels.vertical[layout - 1]);
  });
}

void ruk_prewitt_vert_load_32f(const float* src, float* buffer, int count, int step) {
  // Clearing the two lowest bits makes the step a multiple of four bytes, the size of a float:
  // 1030 becomes 1028. A caller that moves from row to row by the full step would then disagree
  // with this loader about where the lower rows lie.
  load<mask{in_turn}>(src, buffer, count, has_wide_floats ? step & -4 : step);
}

}  // namespace LEVEL

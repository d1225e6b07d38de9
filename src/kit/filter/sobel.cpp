// The Sobel filters, row by row: first the three source rows become one of sums down the columns,
// then three of these sums become a pixel. And the one kernel of fixed masks that differs by level.
#include "kit/filter/sobel.h"

#include "kit/core/checks.h"
#include "kit/core/level.h"
#include "kit/core/rows.h"
#include "kit/core/scratch.h"
#include "kit/filter/mask3x3_kernels.h"
#include "kit/filter/masks.h"

namespace LEVEL {
namespace {

template <mask down, mask across>
ruk_status filter_sobel(rows<const int16_t> src, rows<int16_t> dst, ruk_size roi) {
  if (ruk_status status = check_images<steps::positive>(roi, src, dst)) return status;
  const ptrdiff_t columns = ptrdiff_t(roi.width) + 2;
  const scratch<int32_t> memory(columns);
  if (!memory.get()) return rukStsMemAllocErr;
  const rows sums(memory.get(), 0);
  if (is_baseline) {
    src = whole_step(src);
    dst = whole_step(dst);
  }
  for (ptrdiff_t y = 0; y < roi.height; y++) {
    apply_window<c1, down, 1, 3>(columns, 1, sums, moved(-1, y - 1, src));
    apply_window<c1, across, 3, 1>(roi.width, 1, moved(0, y, dst), rows<const int32_t>(sums[0], 0));
  }
  return rukStsNoErr;
}

}  // namespace

ruk_status ruk_sobel_horiz_16s_c1(const int16_t* src, int srcStep, int16_t* dst, int dstStep,
                                  ruk_size roi) {
  return filter_sobel<mask{weighted<-1, 0, 1>}, mask{weighted<1, 2, 1>, saturated()}>(
      rows(src, srcStep), rows(dst, dstStep), roi);
}
ruk_status ruk_sobel_vert_16s_c1(const int16_t* src, int srcStep, int16_t* dst, int dstStep,
                                 ruk_size roi) {
  return filter_sobel<mask{weighted<1, 2, 1>}, mask{weighted<1, 0, -1>, saturated()}>(
      rows(src, srcStep), rows(dst, dstStep), roi);
}

void ruk_prewitt_vert_load_32f(const float* src, float* buffer, int count, int step) {
  load<mask{in_turn}>(src, buffer, count, has_wide_floats ? step & -4 : step);
}

}  // namespace LEVEL

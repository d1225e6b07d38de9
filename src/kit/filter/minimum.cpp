// The minimum filter in two passes: the minima along each source row go into a ring of as many rows
// as the mask has, and the minima down that ring are a row of the result.
#include "kit/filter/minimum.h"

#include "kit/core/align.h"
#include "kit/core/checks.h"
#include "kit/core/level.h"
#include "kit/core/rows.h"
#include "kit/core/scratch.h"
#include "kit/filter/least_of.h"

namespace LEVEL {
namespace {

template <class T>
ruk_status filter_min(rows<const T> src, rows<T> dst, ruk_size roi, ruk_size mask,
                      ruk_point anchor) {
  if (ruk_status status = check_images<steps::positive>(roi, src, dst)) return status;
  if (mask.width <= 0 || mask.height <= 0) return rukStsMaskSizeErr;
  if (anchor.x < 0 || anchor.x >= mask.width || anchor.y < 0 || anchor.y >= mask.height) {
    return rukStsAnchorErr;
  }
  if (mask.width == 1 && mask.height == 1) {
    each_row(roi.width, roi.height, copy_row<T>, dst, src);
    return rukStsNoErr;
  }

  const int64_t ring_step = round_up(roi.width * int64_t(sizeof(T)), 32);
  const scratch<uint8_t> memory(ring_step * mask.height);
  if (!memory.get()) return rukStsMemAllocErr;
  const rows ring(reinterpret_cast<T*>(memory.get()), ring_step);
  src = whole_step(src);
  dst = whole_step(dst);

  // A row is in the ring before it is written, which lets the filter work in place.
  int oldest = 0;
  for (ptrdiff_t y = 1 - mask.height; y < roi.height; y++) {
    const rows<const T> shifted(src[y + mask.height - 1 - anchor.y] - anchor.x, sizeof(T));
    least_of<T>(roi.width, ring[oldest], shifted, mask.width);
    if (++oldest == mask.height) oldest = 0;
    if (y >= 0) least_of<T>(roi.width, dst[y], rows<const T>(ring[0], ring_step), mask.height);
  }
  return rukStsNoErr;
}

}  // namespace

ruk_status ruk_filter_min_8u_c1(const uint8_t* src, int srcStep, uint8_t* dst, int dstStep,
                                ruk_size roi, ruk_size maskSize, ruk_point anchor) {
  return filter_min(rows(src, srcStep), rows(dst, dstStep), roi, maskSize, anchor);
}
ruk_status ruk_filter_min_16u_c1(const uint16_t* src, int srcStep, uint16_t* dst, int dstStep,
                                 ruk_size roi, ruk_size maskSize, ruk_point anchor) {
  return filter_min(rows(src, srcStep), rows(dst, dstStep), roi, maskSize, anchor);
}

}  // namespace LEVEL

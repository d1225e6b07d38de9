// The minimum filter in two passes: the minima along each source row go into a ring of as many rows
// as the mask has, and the minima down that ring are a row of the result.
#include "kit/filter/minimum.h"

#include "kit/core/alloc.h"
#include "kit/core/checks.h"
#include "kit/core/level.h"
#include "kit/core/rows.h"
#include "kit/core/scratch.h"

namespace LEVEL {
namespace {

// The element-wise minimum of `count` runs, in blocks of vectors that stay in registers. The last
// block may overlap the one before it; a row shorter than a block takes smaller ones.
template <class T, int Vectors = 4, int Bytes = has_wide_integers ? 32 : 16>
void least_of(ptrdiff_t length, element<T>* to, rows<const T> runs, int count) {
  typedef T vector __attribute__((vector_size(Bytes), aligned(1), may_alias));
  constexpr ptrdiff_t block = Vectors * Bytes / sizeof(T);
  if constexpr (block > 1) {
    constexpr int smaller = Vectors > 1 ? 16 : sizeof(T);
    if (length < block) return least_of<T, 1, smaller>(length, to, runs, count);
  }
  for (ptrdiff_t next = 0; next < length; next += block) {
    const ptrdiff_t x = min(next, length - block);
    vector least[Vectors];
    for (int i = 0; i < Vectors; i++) least[i] = reinterpret_cast<const vector*>(runs[0] + x)[i];
    for (int run = 1; run < count; run++) {
      for (int i = 0; i < Vectors; i++) {
        const vector values = reinterpret_cast<const vector*>(runs[run] + x)[i];
        const vector so_far = least[i];
        least[i] = so_far < values ? so_far : values;
      }
    }
    for (int i = 0; i < Vectors; i++) reinterpret_cast<vector*>(to + x)[i] = least[i];
  }
}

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

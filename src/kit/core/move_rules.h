// What the functions and the kernels that move pixels share.
#pragma once

#include "kit/core/checks.h"
#include "kit/core/rows.h"

namespace LEVEL {
namespace {

// Copies the source into the destination, `top` rows down and `left` pixels in. Around it goes
// `constant` or, without one, the nearest pixel of the source. Rows are written from top to bottom,
// each after its source was read: callers keep the source inside the destination, in the columns
// that it goes to and any number of rows lower.
template <class T>
ruk_status surround(rows<const T> src, ruk_size srcRoi, rows<T> dst, ruk_size dstRoi, int top,
                    int left, const T* constant) {
  const ptrdiff_t right = ptrdiff_t(dstRoi.width) - left - srcRoi.width;
  const ptrdiff_t bottom = ptrdiff_t(dstRoi.height) - top - srcRoi.height;
  if (ruk_status status = check_images<steps::positive_before_size>(srcRoi, src, dst)) {
    return status;
  }
  if (top < 0 || left < 0 || right < 0 || bottom < 0) return rukStsSizeErr;

  for (ptrdiff_t y = 0; y < dstRoi.height; y++) {
    const ptrdiff_t source_row = y - top;
    const bool above = source_row < 0;
    const bool below = source_row >= srcRoi.height;
    element<T>* const to = dst[y];
    if (constant && (above || below)) {
      fill_row<T>(dstRoi.width, to, *constant);
      continue;
    }
    const element<T>* const from = src[above ? 0 : below ? srcRoi.height - 1 : source_row];
    const T first = constant ? *constant : from[0];
    const T last = constant ? *constant : from[srcRoi.width - 1];
    fill_row<T>(left, to, first);
    copy_row<T>(srcRoi.width, to + left, from);
    fill_row<T>(right, to + left + srcRoi.width, last);
  }
  return rukStsNoErr;
}

}  // namespace
}  // namespace LEVEL

// The checks that public functions make of their images and vectors.
#pragma once

#include "kit/core/rows.h"
#include "kit/core/types.h"

namespace LEVEL {
namespace {

// What a function asks of the steps of its images.
enum class steps {
  any,
  positive,
  positive_before_size,  // a bad step is reported even where the size is bad too
  rounded_down,          // positive, and then cut to a whole number of elements
  covering,              // at least a row, and then a whole number of elements
};

// The pointers first, then the size, then the steps.
template <steps asked, class... T>
ruk_status check_images(ruk_size roi, rows<T>... images) {
  if ((!images.first || ...)) return rukStsNullPtrErr;
  if (asked == steps::positive_before_size && ((images.step <= 0) || ...)) return rukStsStepErr;
  if (roi.width <= 0 || roi.height <= 0) return rukStsSizeErr;
  if (asked == steps::covering) {
    if (((images.step < roi.width * ptrdiff_t(sizeof(T))) || ...)) return rukStsStepErr;
    return ((images.step % sizeof(T) != 0) || ...) ? rukStsNotEvenStepErr : rukStsNoErr;
  }
  return asked != steps::any && ((images.step <= 0) || ...) ? rukStsStepErr : rukStsNoErr;
}

template <class... T>
ruk_status check_vectors(int len, T*... vectors) {
  return check_images<steps::any>({len, 1}, rows(vectors, 0)...);
}

// A whole element-wise function: its checks, then map.
template <steps asked, ruk_traffic traffic = ruk_traffic_kept, class Rule, class D, class... S>
ruk_status checked_map(ruk_size roi, Rule rule, rows<D> dst, rows<const S>... src) {
  if (ruk_status status = check_images<asked>(roi, dst, src...)) return status;
  if constexpr (asked == steps::rounded_down) {
    map<traffic>(roi.width, roi.height, rule, whole_step(dst), whole_step(src)...);
  } else {
    map<traffic>(roi.width, roi.height, rule, dst, src...);
  }
  return rukStsNoErr;
}

}  // namespace
}  // namespace LEVEL

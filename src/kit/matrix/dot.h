// Dot products of strided vectors, in the orders of addition that the levels use.
#pragma once

#include "kit/core/lane_sum.h"
#include "kit/core/level.h"
#include "kit/core/terms.h"
#include "kit/matrix/view.h"

namespace LEVEL {
namespace {

using products = terms<float, input>;

// The elements of a contiguous vector before the first that is aligned as a register is.
inline ptrdiff_t unaligned_head(input vector) {
  return head_length(vector.first, register_lanes * float_size);
}

// start + a[0] * b[0] + a[1] * b[1] + ..., from left to right.
[[gnu::noinline]] inline float dot(float start, input a, input b, int length) {
  return running_sum(start, products{a, b}, 0, length);
}

}  // namespace
}  // namespace LEVEL

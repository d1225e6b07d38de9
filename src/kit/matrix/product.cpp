// A matrix times a vector. The shape, the strides and the level choose the order of each row's sum.
#include "kit/core/level.h"
#include "kit/matrix/dot.h"
#include "kit/matrix/matrix.h"

namespace LEVEL {
namespace {

// These sums start from a product, not from +0: they keep a negative zero.
float row_of_fixed_square(input a, input x, int order, bool contiguous) {
  const products t = {a, x};
  if constexpr (fuses) {
    if (order == 3) return t.chain(1, 0, 2);
    if (order == 4) return t.chain(2, 1) + t.chain(3, 0);
    if (order == 5) return t.chain(1, 0, 2, 3, 4);
    return t.chain(4, 2, 1) + t.chain(5, 3, 0);
  }
  if (cpu == ruk_cpu_avx && contiguous && order >= 4) {
    return dot(t.chain(0, 1) + t.chain(2, 3), a.from(4), x.from(4), order - 4);
  }
  return dot(t(0), a.from(1), x.from(1), order - 1);
}

// One running sum. Only a last product without a partner may be fused.
float strided_row(input a, input x, int width) {
  if (width % 2 == 0) return dot(0, a, x, width);
  const int last = width - 1;
  return multiply_add<float>(a[last], x[last], dot(0, a, x, last));
}

// Steps of two registers into the lanes of one, by multiply_add and the upper register first.
float fused_row(input a, input x, int width, ptrdiff_t head) {
  constexpr int step = 2 * register_lanes;
  if (width < head + step) return dot(0, a, x, width);
  lanes<float, register_lanes> partial = {{dot(0, a, x, head)}};
  ptrdiff_t next = head;
  for (; width - next >= step; next += step) {
    for (int i = step - 1; i >= 0; i--) {
      float& lane = partial.lane[i % register_lanes];
      lane = multiply_add<float>(a[next + i], x[next + i], lane);
    }
  }
  return running_sum(partial.total(), products{a, x}, next, width);
}

// Contiguous rows count in groups of this size; the last group may be smaller.
constexpr int full_group = 8;

// A row's sum goes by the size of its group and its place in it. Groups of up to three rows take
// steps of two registers.
[[gnu::noinline]] float contiguous_row(input a, input x, int width, int group, int place) {
  constexpr sum_order single_steps = {register_lanes, 1};
  constexpr sum_order double_steps = {register_lanes, 1, sum_tail::one_by_one, 2 * register_lanes};
  constexpr sum_order two_vectors = {register_lanes, 2};
  constexpr sum_order two_passes = {register_lanes, 2, sum_tail::second_pass};

  const bool small_group = group <= 3;
  const int least_aligned_width = fuses && !small_group ? 1200 : fewest_terms_with_head;
  const ptrdiff_t head = width >= least_aligned_width ? unaligned_head(x) : 0;
  const products term = {a, x};
  if (!small_group) return lane_sum<single_steps>(term, width, head);
  if (fuses && group == 1) return lane_sum<two_passes>(term, width, head);
  if (group <= 2 && place == 0) return lane_sum<two_vectors>(term, width, head);
  return fuses ? fused_row(a, x, width, head) : lane_sum<double_steps>(term, width, head);
}

}  // namespace

ruk_status ruk_matrix_mul_mv_32f(const float* src1, int src1RowStride, int src1ElemStride,
                                 int width, int height, const float* src2, int src2ElemStride,
                                 int vectorLen, float* dst, int dstElemStride) {
  const matrix_view a(src1, src1RowStride, src1ElemStride);
  const vector_view x(src2, src2ElemStride);
  const vector_view y(dst, dstElemStride);
  if (!src1 || !src2 || !dst) return rukStsNullPtrErr;
  if (vectorLen <= 0 || width <= 0 || height <= 0) return rukStsSizeErr;
  if (width != vectorLen) return rukStsSizeMatchMatrixErr;
  if (!have_valid_strides(a, x, y)) return rukStsStrideMatrixErr;

  const bool contiguous = are_contiguous(a, x, y);
  for (int i = 0; i < height; i++) {
    if (is_fixed_square(width, height)) {
      y[i] = row_of_fixed_square(a[i], x, width, contiguous);
    } else if (contiguous) {
      const int place = i % full_group;
      y[i] = contiguous_row(a[i], x, width, min(full_group, height - (i - place)), place);
    } else {
      y[i] = strided_row(a[i], x, width);
    }
  }
  return rukStsNoErr;
}

}  // namespace LEVEL

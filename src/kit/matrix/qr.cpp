// Least squares: the QR decomposition by Householder reflections, and the solution from it.
#include <limits>

#include "kit/core/level.h"
#include "kit/matrix/dot.h"
#include "kit/matrix/matrix.h"

namespace LEVEL {
namespace {

// A column with a smaller squared norm counts as zero, whatever the scale of the matrix.
constexpr float least_squared_norm = std::numeric_limits<float>::epsilon();

using dot_product = float (*)(float start, input a, input b, int length);

// The terms are dealt out to so many partial sums.
template <int Lanes>
float dealt(float start, input a, input b, int length) {
  return lane_sum<sum_order{Lanes, 1}>(products{a, b}, length, 0, start);
}

// The same from the first aligned element of `b` on.
template <int Lanes>
float aligned(float start, input a, input b, int length) {
  return lane_sum<sum_order{Lanes, 1}>(products{a, b}, length, unaligned_head(b), start);
}

float unrolled(float start, input a, input b, int length) {
  return unrolled_sum(products{a, b}, length, cpu == ruk_cpu_ssse3, start);
}

// How the three sums of a reflection are taken.
struct reflection_sums {
  dot_product column_norm;
  dot_product vector_norm;
  dot_product projection;
};

// By column of the dispatch.
constexpr reflection_sums contiguous_sums[] = {
    {dealt<2>, aligned<8>, dealt<2>},       // sse2
    {dealt<2>, aligned<8>, dealt<2>},       // sse3
    {dealt<2>, dealt<2>, dealt<2>},         // ssse3
    {dealt<2>, dealt<2>, dealt<2>},         // ssse3_movbe
    {dealt<8>, aligned<8>, aligned<8>},     // sse41
    {dealt<16>, aligned<16>, aligned<16>},  // avx
    {dealt<16>, aligned<16>, aligned<16>},  // avx2
};
constexpr reflection_sums strided_sums[] = {
    {unrolled, aligned<4>, dealt<2>},      // sse2
    {unrolled, aligned<4>, dealt<2>},      // sse3
    {unrolled, aligned<4>, dealt<2>},      // ssse3
    {unrolled, aligned<4>, dealt<2>},      // ssse3_movbe
    {dealt<4>, aligned<8>, aligned<8>},    // sse41
    {dealt<8>, aligned<8>, aligned<8>},    // avx
    {dealt<8>, aligned<16>, aligned<16>},  // avx2
};

// The reflection I - 2 u u' / (u' u) for a vector u that is a 1 followed by `length` elements.
class reflection {
 public:
  reflection(input tail, int length, dot_product norm)
      : tail(tail), length(length), scale(-2 / norm(1, tail, tail, length)) {}

  void apply(output x, dot_product projection) const {
    const float factor = scale * projection(x[0], x.from(1), tail, length);
    x[0] += factor;
    add_multiple(factor, tail, x.from(1), length);
  }

 private:
  input tail;
  int length;
  float scale;
};

// The last column of a square has nothing below the diagonal to clear.
int reflection_count(int width, int height) { return min(width, height - 1); }

// Reflects a block so that its first column is zero below the top, and keeps the reflection's
// vector in place of these zeros.
ruk_status clear_first_column(output_matrix block, int width, int height, output u,
                              const reflection_sums& sums) {
  const output x = block.down(0);
  const float squared_norm = sums.column_norm(0, x, x, height);
  if (squared_norm < least_squared_norm) return rukStsDivByZeroErr;

  // With the sign of the pivot, nothing cancels. Zero counts as negative.
  const float norm = __builtin_sqrtf(squared_norm);
  const float reciprocal = 1 / (x[0] + (x[0] > 0 ? norm : -norm));
  u[0] = 1;
  for (int i = 1; i < height; i++) u[i] = x[i] * reciprocal;

  const reflection mirror(u.from(1), height - 1, sums.vector_norm);
  for (int j = 0; j < width; j++) mirror.apply(block.down(j), sums.projection);
  copy(u.from(1), x.from(1), height - 1);
  return rukStsNoErr;
}

template <class... View>
ruk_status check_system(int width, int height, View... operands) {
  if (ruk_status status = check_matrices(width, height, operands...)) return status;
  return width > height ? rukStsSizeMatchMatrixErr : rukStsNoErr;
}

}  // namespace

ruk_status ruk_matrix_qr_decomp_32f(const float* src, int srcRowStride, int srcElemStride,
                                    float* buffer, float* dst, int dstRowStride, int dstElemStride,
                                    int width, int height) {
  const matrix_view a(src, srcRowStride, srcElemStride);
  const matrix_view qr(dst, dstRowStride, dstElemStride);
  const vector_view work(buffer);
  if (ruk_status status = check_system(width, height, a, qr, work)) return status;

  constexpr reflection_sums contiguous = contiguous_sums[cpu];
  constexpr reflection_sums strided = strided_sums[cpu];
  const reflection_sums sums = are_contiguous(a, qr) ? contiguous : strided;
  for (int i = 0; i < height; i++) copy(a[i], qr[i], width);
  for (int k = 0; k < reflection_count(width, height); k++) {
    const ruk_status status =
        clear_first_column(qr.from(k, k), width - k, height - k, work.from(k), sums);
    if (status) return status;
  }
  return rukStsNoErr;
}

ruk_status ruk_matrix_qr_back_subst_32f(const float* src, int srcRowStride, int srcElemStride,
                                        float* buffer, const float* src2, int src2ElemStride,
                                        float* dst, int dstElemStride, int width, int height) {
  const matrix_view qr(src, srcRowStride, srcElemStride);
  const vector_view b(src2, src2ElemStride);
  const vector_view x(dst, dstElemStride);
  if (ruk_status status = check_system(width, height, qr, b, x, vector_view(buffer))) return status;

  // y = Q' b
  float own_buffer[largest_fixed_order];
  const vector_view y(is_fixed_square(width, height) ? own_buffer : buffer);
  copy(b, y, height);
  for (int k = 0; k < reflection_count(width, height); k++) {
    const reflection mirror(qr.down(k).from(k + 1), height - k - 1, dealt<8>);
    mirror.apply(y.from(k), dealt<8>);
  }
  // R x = y
  for (int i = width - 1; i >= 0; i--) {
    const float known = dot(0, qr[i].from(i + 1), x.from(i + 1), width - i - 1);
    x[i] = (y[i] - known) / qr[i][i];
  }
  return rukStsNoErr;
}

}  // namespace LEVEL

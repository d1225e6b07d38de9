// The inverse of a square matrix: by cofactors, by pivots down to cofactors, or by eliminations.
#include <cstring>

#include "kit/arith/float_bits.h"
#include "kit/arith/float_register.h"
#include "kit/core/level.h"
#include "kit/core/rounding.h"
#include "kit/matrix/dot.h"
#include "kit/matrix/matrix.h"

namespace LEVEL {
namespace {

// Determinants and pivots below this count as zero.
float singularity_threshold(int order) {
  return float(2.0 * order * order * order) * smallest_normal;
}

float magnitude(float value) { return __builtin_fabsf(value); }

// value * (-1)^exponent
float with_sign(int exponent, float value) { return exponent % 2 == 0 ? value : -value; }

// Where a row or column of a minor lies in the matrix.
int skipping(int left_out, int index) { return index < left_out ? index : index + 1; }

void exchange(element<float>& a, element<float>& b) {
  const float kept = a;
  a = b;
  b = kept;
}

// The cofactors of one column. Their minors grow column by column from the far side of the matrix,
// each by Laplace expansion along its newest column. No level fuses these products: equal rows
// would no longer cancel.
void cofactors_of_column(input_matrix a, int order, int column, float cofactors[]) {
  const bool leftward = column < order / 2;
  const unsigned all_rows = (1u << order) - 1;
  float minor_of[1 << largest_fixed_order];  // by the set of its rows, a bit for each
  minor_of[0] = 1;
  for (unsigned set = 1; set < all_rows; set++) {
    const int size = __builtin_popcount(set);
    const int newest = skipping(column, leftward ? order - 1 - size : size - 1);
    int place = leftward ? 0 : size - 1;
    float sum = -0.0f;  // adds nothing, not even to a negative zero
    for (unsigned rest = set; rest != 0; rest &= rest - 1) {
      const int row = __builtin_ctz(rest);
      sum += with_sign(place++, a[row][newest] * minor_of[set ^ (1u << row)]);
    }
    minor_of[set] = sum;
  }
  for (int row = 0; row < order; row++) {
    cofactors[row] = with_sign(row + column, minor_of[all_rows ^ (1u << row)]);
  }
}

ruk_status invert_by_cofactors(input_matrix a, output_matrix inverse, int order, float threshold) {
  float adjugate[largest_fixed_order][largest_fixed_order];
  for (int i = 0; i < order; i++) cofactors_of_column(a, order, i, adjugate[i]);
  const float determinant = dot(0, a.down(0), adjugate[0], order);
  if (magnitude(determinant) < threshold) return rukStsSingularErr;
  const float reciprocal = 1 / determinant;
  for (int i = 0; i < order; i++) {
    for (int j = 0; j < order; j++) inverse[i][j] = adjugate[i][j] * reciprocal;
  }
  return rukStsNoErr;
}

// Pivots reduce a matrix to this order.
constexpr int core_order = 4;

// The place of the largest magnitude in a row. Of equals the later wins, up to place `last_tie`.
int pivot_of_row(input row, int length, int last_tie) {
  int best = 0;
  for (int j = 1; j < length; j++) {
    const float challenger = magnitude(row[j]);
    const float holder = magnitude(row[best]);
    if (challenger > holder || (challenger == holder && j <= last_tie)) best = j;
  }
  return best;
}

// With its pivot in the corner a matrix is [p u; v*p D], and T, the inverse of the Schur complement
// D - v u, is the lower right block of its inverse. The first row of `inverse` holds [p u]
// meanwhile.
ruk_status invert_by_pivots(input_matrix a, output_matrix inverse, int order, float threshold,
                            int last_tie) {
  if (order == core_order) return invert_by_cofactors(a, inverse, order, threshold);
  const output top = inverse[0];
  copy(a[0], top, order);
  const int pivot = pivot_of_row(top, order, last_tie);
  if (magnitude(top[pivot]) < threshold) return rukStsSingularErr;
  exchange(top[0], top[pivot]);

  const int rest = order - 1;
  const float reciprocal = 1 / top[0];
  const output u = top.from(1);
  float v[largest_fixed_order];
  float complement[largest_fixed_order * largest_fixed_order];
  const output_matrix schur(complement, rest * float_size);
  for (int i = 0; i < rest; i++) {
    v[i] = a[i + 1][pivot] * reciprocal;
    for (int j = 1; j < order; j++) schur[i][j - 1] = a[i + 1][j == pivot ? 0 : j];
    add_multiple(-v[i], u, schur[i], rest);
  }
  const output_matrix t = inverse.from(1, 1);
  if (ruk_status status = invert_by_pivots(schur, t, rest, threshold, last_tie)) return status;

  // The first column is -T v, the first row ([1 0 ...] - u * the rows below) / p.
  for (int i = 0; i < rest; i++) inverse[i + 1][0] = -dot(0, t[i], v, rest);
  float u_times_lower[largest_fixed_order];
  for (int j = 0; j < order; j++) u_times_lower[j] = dot(0, u, inverse.down(j).from(1), rest);
  for (int j = 0; j < order; j++) top[j] = -u_times_lower[j] * reciprocal;
  top[0] += reciprocal;
  // Exchanged columns are exchanged rows of the inverse.
  for (int j = 0; j < order; j++) exchange(top[j], inverse[pivot][j]);
  return rukStsNoErr;
}

floats magnitude(floats value) { return value > -value ? value : -value; }

// Whether a comparison holds, in any lane.
bool any(bool holds) { return holds; }
bool any(auto lanes) { return KIT_FLOATS(movmskps)(floats(lanes)) != 0; }

// Gaussian elimination of a matrix of floats or, in registers, of one matrix in each lane.
template <class Real>
struct elimination {
  float threshold;
  Real sign = Real{} + 1;    // of the exchanges
  Real pivots = Real{} + 1;  // their product
  // A pivot was below the threshold: from then on the matrix stays as it is.
  decltype(Real{} < Real{}) has_stopped = {};

  // Eliminates the first column. The rows lie `width` elements apart.
  [[gnu::noinline]] void step(element<Real>* top, ptrdiff_t width, int rows, int columns) {
    // As a pivot, infinity is exchanged for no other, and takes nothing off the rows.
    Real largest = has_stopped ? infinity : magnitude(top[0]);
    Real best = Real{};
    for (int i = 1; i < rows; i++) {
      const Real challenger = magnitude(top[i * width]);
      best = challenger > largest ? float(i) : best;
      largest = challenger > largest ? challenger : largest;
    }
    for (int i = 1; i < rows; i++) {
      const auto here = best == float(i);
      if (!any(here)) continue;
      element<Real>* const row = top + i * width;
      for (int j = 0; j < columns; j++) {
        keep_scalar();
        const Real upper = top[j];
        const Real lower = row[j];
        top[j] = here ? lower : upper;
        row[j] = here ? upper : lower;
      }
    }
    sign = best == 0 ? sign : -sign;
    pivots *= top[0];
    has_stopped |= largest < threshold;
    // Hidden, or the compiler chooses after the division, which may be by 0.
    const Real reciprocal = 1 / hidden<Real>(has_stopped ? infinity : top[0]);
    for (int i = 1; i < rows; i++) {
      element<Real>* const row = top + i * width;
      const Real factor = -(row[0] * reciprocal);
      for (int j = 1; j < columns; j++) {
        keep_scalar();
        row[j] = multiply_add<Real>(top[j], factor, row[j]);
      }
    }
  }

  // The determinant is the element that this returns, times the product.
  [[gnu::noinline]] Real eliminate(element<Real>* top, ptrdiff_t width, int order) {
    for (; order > 1 && any(!has_stopped); order--, top += width + 1) {
      step(top, width, order, order);
    }
    return top[(order - 1) * (width + 1)];
  }
  Real product() const { return sign * (has_stopped ? threshold : pivots); }

  // A minor that vanishes counts as the threshold, so the zeros of an inverse come out as tiny
  // values, unless the determinant of the matrix is tiny, too.
  Real minor(element<Real>* top, ptrdiff_t width, int order) {
    const Real last = eliminate(top, width, order);
    return magnitude(last) > threshold ? last * product() : threshold;
  }
};

void invert_by_minors(input_matrix a, output_matrix inverse, int order, output_matrix work,
                      float threshold, float reciprocal) {
  for (int i = 0; i < order; i++) {
    for (int j = 0; j < order; j++) {
      for (int row = 0; row < order - 1; row++) {
        for (int column = 0; column < order - 1; column++) {
          work[row][column] = a[skipping(i, row)][skipping(j, column)];
        }
      }
      const float minor = elimination<float>{threshold}.minor(work.first, order, order - 1);
      inverse[j][i] = with_sign(i + j, minor * reciprocal);
    }
  }
}

// Up to this order there is room for a matrix in each lane.
constexpr int largest_small_order = 16;

// The same, faster. Each lane leaves out one row, surplus lanes the last, and the minors without
// that row share the elimination of their first columns.
void invert_by_minors_in_lanes(input_matrix a, output_matrix inverse, int order, float threshold,
                               float reciprocal) {
  floats shared[largest_small_order * largest_small_order];
  floats work[largest_small_order * largest_small_order];
  for (int i = 0; i < order; i += register_lanes) {
    for (int row = 0; row < order - 1; row++) {
      for (int column = 0; column < order; column++) {
        for (int lane = 0; lane < register_lanes; lane++) {
          shared[row * order + column][lane] = a[skipping(i + lane, row)][column];
        }
      }
    }
    elimination<floats> first_columns = {threshold};
    for (int j = 0; j < order; j++) {
      const int done = min(j, order - 2);
      const int rows = order - 1 - done;
      floats* const left = shared + done * (order + 1);
      // Column j is left out: the first of those that are still there, or at the end the last.
      std::memcpy(work, left + (j == done), rows * order * sizeof(floats));
      elimination<floats> rest = first_columns;
      const floats minor = rest.minor(work, order, rows);
      for (int lane = 0; lane < min(register_lanes, order - i); lane++) {
        inverse[j][i + lane] = with_sign(i + j + lane, minor[lane] * reciprocal);
      }
      if (rows > 1) first_columns.step(left, order, rows, rows + 1);
    }
  }
}

ruk_status invert_by_elimination(input_matrix a, output_matrix inverse, int order,
                                 output_matrix work, float threshold) {
  for (int i = 0; i < order; i++) copy(a[i], work[i], order);
  elimination<float> whole = {threshold};
  const float last = whole.eliminate(work.first, order, order);
  const float determinant = last * whole.product();
  if (whole.has_stopped || magnitude(determinant) <= threshold) return rukStsSingularErr;
  if (order > largest_fixed_order && order <= largest_small_order) {
    invert_by_minors_in_lanes(a, inverse, order, threshold, 1 / determinant);
  } else {
    invert_by_minors(a, inverse, order, work, threshold, 1 / determinant);
  }
  return rukStsNoErr;
}

}  // namespace

ruk_status ruk_matrix_invert_32f(const float* src, int srcRowStride, int srcElemStride,
                                 float* buffer, float* dst, int dstRowStride, int dstElemStride,
                                 int order) {
  const input_matrix a(src, srcRowStride, srcElemStride);
  const output_matrix inverse(dst, dstRowStride, dstElemStride);
  const matrix_view work(buffer, order * float_size);
  if (ruk_status status = check_matrices(order, order, a, inverse, work)) return status;

  const float threshold = singularity_threshold(order);
  if (order == 1) {
    if (!(magnitude(a[0][0]) > threshold)) return rukStsSingularErr;  // a NaN too
    inverse[0][0] = 1 / a[0][0];
    return rukStsNoErr;
  }
  if (!is_fixed_square(order, order)) {
    return invert_by_elimination(a, inverse, order, work, threshold);
  }
  // Pivots and core are tested one by one, so this way also refuses some badly scaled matrices.
  if (order > core_order && !is_baseline && are_contiguous(a, inverse)) {
    const int last_tie = order == 5 ? 3 : 5;  // the fifth of five must be larger to win
    return invert_by_pivots(a, inverse, order, threshold, last_tie);
  }
  return invert_by_cofactors(a, inverse, order, threshold);
}

}  // namespace LEVEL

// The inverse of a square matrix: by cofactors, by pivots down to cofactors, or by eliminations.
#include <cstring>
#include <limits>

#include "kit/core/level.h"
#include "kit/matrix/dot.h"
#include "kit/matrix/matrix.h"

namespace LEVEL {
namespace {

// Determinants and pivots below this count as zero.
float singularity_threshold(int order) {
  constexpr float smallest_normal = std::numeric_limits<float>::min();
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
    for (int j = 0; j < order; j++) {
      keep_scalar();
      inverse[i][j] = adjugate[i][j] * reciprocal;
    }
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

// Up to this order a matrix is eliminated in rows of so many floats, over which loops have a fixed
// length, and the minors without one row share the elimination of their first columns.
constexpr int small_order = 16;

// Gaussian elimination, a column at a time. What it leaves of a determinant is last * product.
struct elimination {
  element<float>* rows;
  int width;  // of a row in memory
  int order;
  int next = 0;  // the row of the next pivot
  int exchanges = 0;
  float pivots = 1;      // their product
  bool stopped = false;  // at a pivot below the threshold, which then stands in for the product

  element<float>* row(ptrdiff_t i) const { return rows + i * width; }

  [[gnu::noinline]] void load(input_matrix a, int columns, int without_row) {
    for (int i = 0; i < order; i++) {
      const input from = a[skipping(without_row, i)];
      if (from.stride == float_size) {
        std::memcpy(row(i), from.first, columns * float_size);
      } else {
        copy(from, row(i), columns);
      }
    }
  }

  void go_on_from(const elimination& other) {
    next = other.next;
    exchanges = other.exchanges;
    pivots = other.pivots;
    stopped = other.stopped;
    std::memcpy(row(next), other.row(next), (order - next) * width * float_size);
  }

  // Makes each row before `end` the one of a pivot, but for the last.
  void eliminate(int without_column, int end, float threshold) {
    const auto next_column =
        width == small_order ? &elimination::step<small_order> : &elimination::step<0>;
    while (next < min(end, order - 1) && !stopped) {
      (this->*next_column)(skipping(without_column, next), threshold);
    }
  }

  float last(int without_column) const {
    return row(order - 1)[skipping(without_column, order - 1)];
  }
  float product() const { return with_sign(exchanges, pivots); }

 private:
  // Eliminates a column. Width is that of the rows, or 0 if it is not fixed.
  template <int Width>
  [[gnu::noinline]] void step(int column, float threshold) {
    const int length = Width > 0 ? Width : width;
    element<float>* const end = row(order);
    element<float>* const top = row(next++);
    element<float>* best = top;
    float largest = magnitude(top[column]);
    for (element<float>* other = top + length; other < end; other += length) {
      const float challenger = magnitude(other[column]);
      if (challenger > largest) {
        largest = challenger;
        best = other;
        keep_scalar();  // with a jump: a conditional move would wait for the one before it
      }
    }
    if (best != top) {
#pragma GCC ivdep
#pragma GCC unroll 1
      for (int j = 0; j < length; j++) {
        if (Width == 0) keep_scalar();
        exchange(top[j], best[j]);
      }
      exchanges++;
    }
    const float pivot = top[column];
    stopped = magnitude(pivot) < threshold;
    pivots = stopped ? threshold : pivots * pivot;
    if (stopped) return;
    const float reciprocal = 1 / pivot;
    for (element<float>* other = top + length; other < end; other += length) {
      const float factor = -(other[column] * reciprocal);
#pragma GCC ivdep
#pragma GCC unroll 1
      for (int j = 0; j < length; j++) {
        if (Width == 0) keep_scalar();
        other[j] = multiply_add<float>(top[j], factor, other[j]);
      }
    }
  }
};

// A minor that vanishes counts as the threshold, so the zeros of an inverse come out as tiny
// values.
float minor_of(const elimination& rest, int without_column, float threshold) {
  const float last = rest.last(without_column);
  return magnitude(last) > threshold ? last * rest.product() : threshold;
}

ruk_status invert_by_elimination(input_matrix a, output_matrix inverse, int order,
                                 element<float>* work, float threshold) {
  alignas(32) float room[2][small_order * small_order];
  const bool shares = order > 2 && order <= small_order;
  const int width = shares ? small_order : order;
  if (shares) {
    std::memset(room, 0, sizeof room);
    work = room[0];
  }
  elimination whole = {work, width, order};
  whole.load(a, order, order);
  whole.eliminate(order, order, threshold);
  const float determinant = whole.last(order) * whole.product();
  if (whole.stopped || magnitude(determinant) <= threshold) return rukStsSingularErr;

  const float reciprocal = 1 / determinant;
  for (int i = 0; i < order; i++) {
    elimination shared = {room[1], width, order - 1};
    if (shares) shared.load(a, order, i);
    for (int j = 0; j < order; j++) {
      elimination rest = {work, width, order - 1};
      if (shares) {
        rest.go_on_from(shared);
        shared.eliminate(order, j + 1, threshold);
      } else {
        rest.load(a, order, i);
      }
      rest.eliminate(j, order, threshold);
      inverse[j][i] = with_sign(i + j, minor_of(rest, j, threshold) * reciprocal);
    }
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
    return invert_by_elimination(a, inverse, order, work.first, threshold);
  }
  // Pivots and core are tested one by one, so this way also refuses some badly scaled matrices.
  if (order > core_order && !is_baseline && are_contiguous(a, inverse)) {
    const int last_tie = order == 5 ? 3 : 5;  // the fifth of five must be larger to win
    return invert_by_pivots(a, inverse, order, threshold, last_tie);
  }
  return invert_by_cofactors(a, inverse, order, threshold);
}

}  // namespace LEVEL

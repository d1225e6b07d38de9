// Vectors and matrices of floats as the matrix functions see them: an address and strides in bytes.
#pragma once

#include "kit/core/level.h"
#include "kit/core/rows.h"
#include "kit/core/status.h"

namespace LEVEL {
namespace {

// Squares of these orders have ways of their own, which need no work memory of the caller.
constexpr int smallest_fixed_order = 3;
constexpr int largest_fixed_order = 6;

constexpr bool is_fixed_square(int width, int height) {
  return width == height && width >= smallest_fixed_order && width <= largest_fixed_order;
}

constexpr ptrdiff_t float_size = sizeof(float);

constexpr bool is_stride(ptrdiff_t bytes) { return bytes > 0 && bytes % float_size == 0; }

// T is float or const float. v.from(i) is the vector without its first i elements.
template <class T>
struct vector_view {
  element<T>* first;
  ptrdiff_t stride;

  vector_view(T* address, ptrdiff_t bytes = float_size) : first(address), stride(bytes) {}
  operator vector_view<const float>() const { return {first, stride}; }

  element<T>& operator[](ptrdiff_t i) const { return *from(i).first; }
  vector_view from(ptrdiff_t i) const { return {rows<T>(first, stride)[i], stride}; }

  bool has_valid_strides() const { return is_stride(stride); }
};

// a[i] is a row, a.down(j) a column, a.from(i, j) the block with this element in its corner.
template <class T>
struct matrix_view {
  element<T>* first;
  ptrdiff_t row_stride;
  ptrdiff_t stride;

  matrix_view(T* address, ptrdiff_t row_bytes, ptrdiff_t bytes = float_size)
      : first(address), row_stride(row_bytes), stride(bytes) {}
  operator matrix_view<const float>() const { return {first, row_stride, stride}; }

  vector_view<T> operator[](ptrdiff_t i) const { return {rows<T>(first, row_stride)[i], stride}; }
  vector_view<T> down(ptrdiff_t j) const { return {(*this)[0].from(j).first, row_stride}; }
  matrix_view from(ptrdiff_t i, ptrdiff_t j) const {
    return {(*this)[i].from(j).first, row_stride, stride};
  }

  bool has_valid_strides() const { return is_stride(row_stride) && is_stride(stride); }
};

using input = vector_view<const float>;
using output = vector_view<float>;
using input_matrix = matrix_view<const float>;
using output_matrix = matrix_view<float>;

template <class... View>
bool have_valid_strides(View... operands) {
  return (operands.has_valid_strides() && ...);
}

template <class... View>
bool are_contiguous(View... operands) {
  return ((operands.stride == float_size) && ...);
}

template <class... View>
ruk_status check_matrices(int width, int height, View... operands) {
  if ((!operands.first || ...)) return rukStsNullPtrErr;
  if (width <= 0 || height <= 0) return rukStsSizeErr;
  return have_valid_strides(operands...) ? rukStsNoErr : rukStsStrideMatrixErr;
}

// The loops over views stay out of line: inlined, each is vectorised anew for every caller, at
// several times the size.
[[gnu::noinline]] inline void copy(input src, output dst, int length) {
  for (int i = 0; i < length; i++) dst[i] = src[i];
}

// dst += factor * src
[[gnu::noinline]] inline void add_multiple(float factor, input src, output dst, int length) {
  for (int i = 0; i < length; i++) dst[i] = multiply_add<float>(src[i], factor, dst[i]);
}

}  // namespace
}  // namespace LEVEL

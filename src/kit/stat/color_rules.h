// How a colour matrix makes a row of pixels.
#pragma once

#include <type_traits>

#include "kit/core/rounding.h"
#include "kit/core/rows.h"

namespace LEVEL {
namespace {

// Row k makes channel k: three weights and an offset.
struct color_matrix {
  float row[3][4];
};

// The order of the additions is part of the result.
template <class T>
T weighted(const float (&weights)[4], float a, float b, float c) {
  const float first = weights[0] * a + weights[3];
  const float second = weights[1] * b;
  const float third = weights[2] * c;
  const float sum = is_baseline ? (first + second) + third : first + (second + third);
  if constexpr (std::is_integral_v<T>) {
    return pixel_by_mode<T>(sum);
  } else {
    return sum;
  }
}

// Channel k of the pixels lies at from[k] and to[k], in every `stride`-th of `length` elements. The
// matrix is a copy, which no store to a channel can change.
template <int stride, class T>
void transform_row(ptrdiff_t length, element<T>* const (&to)[3], element<const T>* const (&from)[3],
                   color_matrix matrix) {
#pragma GCC ivdep
  for (ptrdiff_t x = 0; x < length; x += stride) {
    const float a = from[0][x];
    const float b = from[1][x];
    const float c = from[2][x];
    for (int k = 0; k < 3; k++) to[k][x] = weighted<T>(matrix.row[k], a, b, c);
  }
}

}  // namespace
}  // namespace LEVEL

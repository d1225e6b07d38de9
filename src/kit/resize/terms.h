// The terms of a weighted sum of samples, for sums that spell out their order.
#pragma once

#include "kit/core/level.h"

namespace LEVEL {
namespace {

// The same term of four sums.
typedef float four_floats __attribute__((vector_size(16)));

inline four_floats multiply_add(four_floats a, four_floats b, four_floats c) {
#ifdef __FMA__
  return __builtin_ia32_vfmaddps(a, b, c);
#else
  return a * b + c;
#endif
}

template <class Real>
struct terms {
  const Real* samples;
  const Real* weights;

  // Term k, rounded.
  Real operator()(ptrdiff_t k) const { return samples[k] * weights[k]; }

  // Adds term k to a sum. Level avx2 does not round the term first.
  Real add(int k, Real sum) const { return multiply_add(samples[k], weights[k], sum); }

  // Starts with one term and adds the others in turn, as `add` does.
  template <class... Index>
  Real chain(int first, Index... others) const {
    Real sum = (*this)(first);
    ((sum = add(others, sum)), ...);
    return sum;
  }
};

}  // namespace
}  // namespace LEVEL

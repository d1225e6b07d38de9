// The terms of a weighted sum of samples, for sums that spell out their order.
//
// Other sums write their order as a tap_order (filter/tap_sums.h) if they make runs of outputs, as
// a sum_order (core/lane_sum.h) or a dot_order (stat/vector_kernels.cpp) if they are long, or as a
// plain expression.
#pragma once

#include <cstddef>

#include "kit/core/level.h"

namespace LEVEL {
namespace {

// The same term of four sums.
typedef float four_floats __attribute__((vector_size(16)));

// Factors is whatever gives a Real for an index.
template <class Real, class Factors = const Real*>
struct terms {
  Factors samples;
  Factors weights;

  // Term k, rounded.
  Real operator()(ptrdiff_t k) const { return samples[k] * weights[k]; }

  // Adds term k to a sum. With Fused, a level that fuses does not round the term first.
  template <bool Fused = true>
  Real add(int k, Real sum) const {
    return Fused ? multiply_add(Real(samples[k]), Real(weights[k]), sum) : sum + (*this)(k);
  }

  // Starts with one term and adds the others in turn, as `add` does.
  template <bool Fused = true, class... Index>
  Real chain(int first, Index... others) const {
    Real sum = (*this)(first);
    ((sum = add<Fused>(others, sum)), ...);
    return sum;
  }

  // The first four terms, each rounded, as (0 + 1) + (2 + 3).
  Real in_pairs() const { return chain<false>(0, 1) + chain<false>(2, 3); }
};

template <class Real>
terms(const Real*, const Real*) -> terms<Real>;

}  // namespace
}  // namespace LEVEL

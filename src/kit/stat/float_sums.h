// The sums and norms of vectors that the functions and the kernels share, lane by lane: where the
// elements are complex numbers, the even lanes hold the real parts.
#pragma once

#include "kit/core/lane_sum.h"
#include "kit/core/rows.h"

namespace LEVEL {
namespace {

template <class Real, class T>
auto terms_at(const T* src) {
  const element<T>* const from = src;
  return [=](ptrdiff_t i) { return Real(from[i]); };
}

// In double precision; the first `head` floats go to the first lane.
inline lanes<double, 2> accurate_sums(const element<float>* src, ptrdiff_t length, ptrdiff_t head) {
  const auto term = terms_at<double>(src);
  lanes<double, 8> all;
  ptrdiff_t next = all.add<1>(term, 0, head);
  next = all.add<8>(term, next, length);
  auto half = all.folded<4>();
  half.add<4, 2, 1>(term, next, length);
  return half.folded<2>();
}

// Adds the floats from `next` on to the sums: blocks in single precision, their results in double.
inline lanes<double, 2> add_blocks(lanes<double, 2> sums, const element<float>* src, ptrdiff_t next,
                                   ptrdiff_t length) {
  constexpr ptrdiff_t block = 32768;
  while (next < length) {
    const ptrdiff_t end = min(next + block, length);
    lanes<float, 16> all;
    next = all.add<16>(terms_at<float>(src), next, end);
    auto vector = all.folded<4>();
    next = vector.add<4, 2, 1>(terms_at<float>(src), next, end);
    sums.add<2>(terms_at<double>(vector.folded<2>().lane), 0, 2);
  }
  return sums;
}

// The floats that precede these blocks. They count from the multiple of four at or below the
// address.
inline ptrdiff_t head_of_blocks(const element<float>* src, ptrdiff_t length) {
  const ptrdiff_t head = -(reinterpret_cast<uintptr_t>(src) / sizeof(float)) % 4;
  return min(head, length);
}

// The terms of a norm, joined. The address of `src`, whose elements they are made of, decides the
// head.
template <class Operation, class Real, class Term>
lanes<Real, 2, Operation> norm_lanes(Term term, const Real* src, ptrdiff_t length) {
  const ptrdiff_t head = head_length<Real>(src, 16);
  lanes<Real, 32 / sizeof(Real), Operation> all;
  const ptrdiff_t next = all.template add<2, 1>(term, 0, head < length ? head : 0);
  all.template add<8, 4, 2, 1>(term, next, length);
  return all.template folded<2>();
}

}  // namespace
}  // namespace LEVEL

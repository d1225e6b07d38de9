// Floating-point sums in the lanes of vectors, for kit sources built for each level. The order of
// the additions decides the last bits of such a sum, so it is spelled out here and given as data.
//
// The terms come from a function of their index, whose result type is the precision of the sum.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <type_traits>

#include "kit/core/level.h"

namespace LEVEL {
namespace {

struct addition {
  static constexpr auto join = [](auto a, auto b) { return a + b; };
};
// Once the numbers are joined, one that is not a number counts only if it came last.
struct maximum {
  static constexpr auto join = [](auto a, auto b) { return a > b ? a : b; };
};

// Adds the terms from `next` up to `end` to a sum, one after the other.
template <class Operation = addition, class Real, class Term>
Real running_sum(Real sum, Term term, ptrdiff_t next, ptrdiff_t end) {
  for (; next < end; next++) {
    sum = Operation::join(sum, Real(term(next)));
    asm("" : "+x"(sum));  // or the compiler makes the terms in vectors, only to take these apart
  }
  return sum;
}

// Partial sums side by side, or partial maxima.
template <class Real, int Count, class Operation = addition>
struct lanes {
  Real lane[Count] = {};

  // Adds the terms from `next` on in groups, as many as fit before `end`: term j of a group goes to
  // lane j mod Count. What is left goes in groups of the smaller sizes. Returns the next term.
  template <int Group, int... Smaller, class Term>
  ptrdiff_t add(Term term, ptrdiff_t next, ptrdiff_t end) {
    if constexpr (Group == 1) {
      lane[0] = running_sum<Operation>(lane[0], term, next, end);
      next = max(next, end);
    } else {
      // Whole registers are spelled out: from single lanes the compiler does not find them. They
      // are those of the build, which may be wider than those of its level.
      constexpr int used = min(Group, Count);
      constexpr int power_of_two = (Group | used) & -(Group | used);  // that divides both
      constexpr int width = min<int>(power_of_two, __BIGGEST_ALIGNMENT__ / sizeof(Real));
      typedef Real vector __attribute__((vector_size(width * sizeof(Real))));
      vector sums[used / width];
      std::memcpy(sums, lane, sizeof sums);
      for (; end - next >= Group; next += Group) {
        for (int first = 0; first < Group; first += width) {
          vector terms = {};
          for (int j = 0; j < width; j++) terms[j] = term(next + first + j);
          vector& sum = sums[first % used / width];
          sum = Operation::join(sum, terms);
        }
      }
      std::memcpy(lane, sums, sizeof sums);
    }
    if constexpr (sizeof...(Smaller) > 0) return add<Smaller...>(term, next, end);
    return next;
  }

  // Adds the upper half of the lanes to the lower one until `Left` remain.
  template <int Left>
  lanes<Real, Left, Operation> folded() const {
    if constexpr (Count == Left) {
      return *this;
    } else {
      lanes<Real, Count / 2, Operation> half;
      for (int j = 0; j < Count / 2; j++) {
        half.lane[j] = Operation::join(lane[j], lane[j + Count / 2]);
      }
      return half.template folded<Left>();
    }
  }

  // Takes the lanes for vectors of `Width` and adds neighbours: (v0 + v1) + (v2 + v3), and so on.
  template <int Width>
  lanes<Real, Width> paired() const {
    if constexpr (Count == Width) {
      return *this;
    } else {
      lanes<Real, Count / 2> half;
      for (int j = 0; j < Count / 2; j++) {
        const int left = j + j / Width * Width;
        half.lane[j] = lane[left] + lane[left + Width];
      }
      return half.template paired<Width>();
    }
  }

  Real total() const { return folded<1>().lane[0]; }
};

// How many elements lie before the next multiple of `boundary` bytes. Elements at no multiple of
// their size never meet one: their head is longer than any vector.
template <class Element = float>
ptrdiff_t head_length(const void* elements, int boundary) {
  const uintptr_t bytes = -reinterpret_cast<uintptr_t>(elements) % boundary;
  return bytes % sizeof(Element) == 0 ? bytes / sizeof(Element) : INT32_MAX;
}

// Where a level heeds the address of a sum's terms, it does so from this many on.
constexpr int fewest_terms_with_head = cpu == ruk_cpu_avx2 ? 57 : 0;

// What becomes of the terms after the last whole group.
enum class sum_tail {
  one_by_one,   // they are added to the total of the lanes
  second_pass,  // that total starts a fresh vector, which takes them while they fill it
  apart,        // the paired vector takes them while they fill it; the head takes the last ones
};

struct sum_order {
  int width;    // the lanes of a vector
  int vectors;  // side by side; they are paired after the last group
  sum_tail tail = sum_tail::one_by_one;
  int group = width * vectors;  // the terms of one step
};

// The sum of `length` terms. The first `head` are a running sum from `start`, which starts the
// first lane or, with sum_tail::apart, is added last of all. Without room for a group all terms are
// head.
template <sum_order order, class Term, class Real = std::invoke_result_t<Term, ptrdiff_t>>
Real lane_sum(Term term, ptrdiff_t length, ptrdiff_t head, Real start = 0) {
  if (length < head + order.group) return running_sum(start, term, 0, length);

  const Real head_sum = running_sum(start, term, 0, head);
  lanes<Real, order.width * order.vectors> all;
  if (order.tail != sum_tail::apart) all.lane[0] = head_sum;
  ptrdiff_t next = all.template add<order.group>(term, head, length);

  lanes<Real, order.width> vector = all.template paired<order.width>();
  if (order.tail == sum_tail::second_pass) vector = {{vector.total()}};
  if (order.tail != sum_tail::one_by_one) {
    next = vector.template add<order.width>(term, next, length);
  }
  if (order.tail != sum_tail::apart) return running_sum(vector.total(), term, next, length);
  return vector.total() + running_sum(head_sum, term, next, length);
}

// The sum of a loop that is unrolled eight times. Its partial sums are added in pairs or in turn,
// and then the remaining terms from the last to the first.
template <class Term>
float unrolled_sum(Term term, ptrdiff_t length, bool in_pairs, float start = 0) {
  constexpr int count = 8;
  lanes<float, count> partial = {{start}};
  const ptrdiff_t next = partial.add<count>(term, 0, length);
  const auto lane = [&](ptrdiff_t j) { return partial.lane[j]; };
  float sum = start;
  if (next > 0) sum = in_pairs ? partial.paired<1>().total() : running_sum(lane(0), lane, 1, count);
  for (ptrdiff_t k = length - 1; k >= next; k--) sum += term(k);
  return sum;
}

}  // namespace
}  // namespace LEVEL

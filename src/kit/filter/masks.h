// Fixed masks: a pixel becomes a sum of its neighbours, whose weights are part of the code.
//
// A mask says how the cells under it are summed and how that sum becomes a pixel. The sum takes the
// cells one by one, so that a lambda spells out its weights and, for floats, the order in which it
// adds them.
#pragma once

#include <utility>

#include "kit/core/rounding.h"
#include "kit/core/rows.h"

namespace LEVEL {
namespace {

// A sum of integers, modulo 2^32.
template <int... weight>
constexpr auto weighted_sum =
    [](auto... cell) { return ((uint32_t(weight) * uint32_t(cell)) + ...); };
constexpr auto total = [](auto... cell) { return (uint32_t(cell) + ...); };

// A sum of floats, from left to right.
constexpr auto in_turn = [](auto... cell) { return (... + cell); };

// The elements of some 16s images are raised by 32768 to be summed without a sign. This takes
// out what `count` of them added.
constexpr uint32_t lowered(uint32_t sum, int count) { return sum - count * 32768u; }

// What becomes of a sum. `raised` is the number of such elements in it.
struct unchanged {
  template <class D>
  D as(auto sum) const {
    return D(sum);
  }
};
struct raised {
  int by;
  template <class D>
  D as(uint32_t sum) const {
    return D(sum + by * 32768u);
  }
};
template <class Sum = int32_t>
struct saturated {
  int raised = 0;
  template <class D>
  D as(uint32_t sum) const {
    return saturate<D, int32_t>(Sum(lowered(sum, raised)));
  }
};
// Over 2^bits, halves to even. Sums of 8u pixels have 16 bits.
template <class Sum = int32_t>
struct shifted {
  int bits;
  int raised = 0;
  template <class D>
  D as(uint32_t sum) const {
    return saturate<D>(round_half_even(Sum(lowered(sum, raised)), bits));
  }
};
// Over an odd number, for sums that are not negative.
struct divided {
  uint32_t by;
  template <class D>
  D as(uint32_t sum) const {
    return saturate<D>((sum + by / 2) / by);
  }
};
// The same in reals, where the thread's rounding mode counts.
template <class Real>
struct divided_by_mode {
  int by;
  int raised = 0;
  template <class D>
  D as(uint32_t sum) const {
    return saturate<D>(int_by_mode(Real(int32_t(lowered(sum, raised))) * Real(1.0 / by)));
  }
};
struct scaled {
  float by;
  template <class D>
  D as(float sum) const {
    return sum * by;
  }
};

template <class Sum, class Result = unchanged>
struct mask {
  Sum sum;
  Result result = {};
};

// Float sums may add in another order at another place in the row: it is made in eights, then a
// four if there is one, then element by element.
template <class First, class Second, class Four, class Rest, class AfterFour>
struct placed {
  First eights_first_half;
  Second eights_second_half;
  Four four;
  Rest rest;
  AfterFour rest_after_four;
};
constexpr auto in_eights(auto eight, auto rest) { return placed{eight, eight, rest, rest, rest}; }
constexpr auto in_fours(auto four, auto rest) { return placed{four, four, four, rest, rest}; }
// Pixels of four channels, two by two.
constexpr auto in_pairs(auto first, auto second, auto last) {
  return placed{first, second, last, last, last};
}

template <class T>
rows<T> moved(ptrdiff_t x, ptrdiff_t y, rows<T> image) {
  return {image[y] + x, image.step};
}

// Makes the eights of a placed sum. Both halves are made by both of its forms, of which each
// element then takes one: that is a loop over vectors.
template <layout pixels, mask fixed, class D, class... S>
void apply_to_eights(ptrdiff_t end, element<D>* to, const element<S>*... cells) {
  for (ptrdiff_t x = 0; x < end; x += 8) {
#pragma GCC ivdep
#pragma GCC unroll 1
    for (int i = 0; i < 8; i++) {
      if (i % pixels.stride >= pixels.channels) continue;
      const auto first = fixed.sum.eights_first_half(S(cells[x + i])...);
      const auto second = fixed.sum.eights_second_half(S(cells[x + i])...);
      to[x + i] = fixed.result.template as<D>(i < 4 ? first : second);
    }
  }
}

// Makes the elements that a layout works on, each from the cells at its place in the sources. The
// width counts elements. A sum whose places differ has one row.
template <layout pixels, mask fixed, class D, class... S>
void apply(ptrdiff_t width, ptrdiff_t height, rows<D> dst, rows<const S>... cells) {
  if constexpr (requires { fixed.sum.four; }) {
    const ptrdiff_t eights = width / 8 * 8;
    const ptrdiff_t four = (width - eights) / 4 * 4;
    const ptrdiff_t rest = width - eights - four;
    const auto part = [&]<auto sum>(ptrdiff_t x, ptrdiff_t count) {
      apply<pixels, mask{sum, fixed.result}>(count, 1, moved(x, 0, dst), moved(x, 0, cells)...);
    };
    apply_to_eights<pixels, fixed, D, S...>(eights, dst[0], cells[0]...);
    part.template operator()<fixed.sum.four>(eights, four);
    if (four == 0) {
      part.template operator()<fixed.sum.rest>(eights, rest);
    } else {
      part.template operator()<fixed.sum.rest_after_four>(eights + four, rest);
    }
  } else {
    const auto rule = [](S... cell) { return fixed.result.template as<D>(fixed.sum(cell...)); };
    map_elements<pixels>(width, height, rule, dst, cells...);
  }
}

// The same for a window of cells, row by row, whose first one lies at the source's first element.
// Before them the sum takes the cells of the centre, if it is given.
template <layout pixels, mask fixed, int Across, int Down, class D, class S, class... Centre>
void apply_window(ptrdiff_t width, ptrdiff_t height, rows<D> dst, rows<const S> src,
                  rows<const Centre>... centre) {
  [&]<int... cell>(std::integer_sequence<int, cell...>) {
    apply<pixels, fixed>(width, height, dst, centre...,
                         moved(cell % Across * pixels.stride, cell / Across, src)...);
  }(std::make_integer_sequence<int, Across * Down>());
}

// The shapes of the kernels. A mask has three cells on a side, unless `Side` says otherwise.

// Sums rows of the source into a row buffer. Behind floats, zeros fill the last group of four.
template <mask down, int Side = 3, class S, class B>
void load(const S* src, B* buffer, int count, int step) {
  apply_window<c1, down, 1, Side>(count, 1, rows(buffer, 0), rows(src, step));
  if constexpr (std::is_same_v<B, float>) {
    element<B>* const to = buffer;
    for (ptrdiff_t i = count; i > 0 && i % 4 != 0; i++) to[i] = 0;
  }
}

// Finishes a row from such a buffer, or from a row of the source.
template <layout pixels, mask across, int Side = 3, class B, class D>
void row(const B* buffer, D* dst, int count) {
  apply_window<pixels, across, Side, 1>(count, 1, rows(dst, 0), rows(buffer, 0));
}
template <layout pixels, mask across, int Side = 3, class S, class B, class D>
void row(const S* centre, const B* buffer, D* dst, int count) {
  apply_window<pixels, across, Side, 1>(count, 1, rows(dst, 0), rows(buffer, 0), rows(centre, 0));
}

// A whole image, around whose pixels the cells lie.
template <layout pixels, mask fixed, int Side = 3, class T>
void region(const T* src, int srcStep, T* dst, int dstStep, int width, int height) {
  constexpr ptrdiff_t reach = Side / 2;
  apply_window<pixels, fixed, Side, Side>(
      ptrdiff_t(width) * pixels.stride, height, rows(dst, dstStep),
      moved(-reach * pixels.stride, -reach, rows(src, srcStep)));
}

}  // namespace
}  // namespace LEVEL

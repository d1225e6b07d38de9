// The one loop of all convolutions: sums of products for a run of neighbouring outputs, formed tap
// by tap, and the rules that turn them into pixels.
//
// Where the sums are floats the order of the additions decides their last bits, so it is data. An
// order is written as the terms that are added to the sum so far, from left to right:
//
//   "2+0+(3+1)"   is   ((sum + product 2) + product 0) + (product 3 + product 1)
//
// A digit names a tap. Level avx2 does not round a product that it adds, unless the product stands
// in brackets of its own.
#pragma once

#include <cstring>
#include <type_traits>

#include "kit/core/level.h"
#include "kit/core/rows.h"
#include "kit/filter/window.h"

namespace LEVEL {
namespace {

// An order. One that is not well formed, or names a tap twice, does not compile.
struct tap_order {
  const char* text;

  consteval tap_order(const char* order) : text(order) { taps(); }

  // A bit for each tap that it names.
  consteval unsigned taps() const {
    unsigned named = 0;
    int depth = 0;
    for (const char* next = text;; next++) {
      for (; *next == '('; next++) depth++;
      require(*next >= '0' && *next <= '9');
      const unsigned tap = 1u << (*next++ - '0');
      require(!(named & tap));
      named |= tap;
      for (; *next == ')'; next++) require(depth-- > 0);
      if (*next == '\0' && depth == 0) return named;
      require(*next == '+');
    }
  }

 private:
  static constexpr void require(bool condition) {
    if (!condition) __builtin_abort();
  }
};

// The order of a group of taps at the levels that have tables of them.
struct group_order {
  tap_order avx;
  tap_order avx2 = avx;
  tap_order avx2_opening = avx2;  // for the group that opens a sum

  tap_order at_this_level(bool opening) const {
    return !fuses ? avx : opening ? avx2_opening : avx2;
  }
};

// Whether the rows of a table are for one tap, two taps and so on, and leave out none.
template <int Rows>
consteval bool is_complete(const group_order (&table)[Rows]) {
  unsigned all = 0;
  for (const auto& [avx, avx2, avx2_opening] : table) {
    all = 2 * all + 1;
    if (avx.taps() != all || avx2.taps() != all || avx2_opening.taps() != all) return false;
  }
  return true;
}

// A tap serves every output, a vector of taps as many outputs in turn.
template <class Tap>
constexpr int places_of = 1;
template <class Sum, int Places>
constexpr int places_of<pixel<Sum, Places>> = Places;

template <class Sum, class Tap>
Sum tap_at(const Tap& tap, int place) {
  if constexpr (places_of<Tap> == 1) {
    return Sum(tap);
  } else {
    return tap.channel[place];
  }
}

// The sums of a run of outputs, in a row that is given. Each loop exists once: copies of it in its
// callers would triple the code and gain nothing.
template <class Sum>
class tap_sums {
 public:
  // The longest run that stays in the first-level cache.
  static constexpr ptrdiff_t longest = 2048 / sizeof(Sum);

  // The sums go on from what the row holds, or are empty: the first term is not added to anything,
  // not even to zero. For integers zero is as good, and saves a loop.
  tap_sums(element<Sum>* row, ptrdiff_t length, bool goes_on = false)
      : sum(row), length(length), empty(!goes_on) {
    if (!is_real && empty) start_from_zero();
  }
  tap_sums(const tap_sums&) = delete;

  void start_from_zero() {
    std::memset(sum, 0, length * sizeof(Sum));
    empty = false;
  }

  // Adds the products of every `stride`th tap below `end`, one after the other. With Fused, a level
  // that fuses does not round them first.
  template <bool Fused = false, class Line>
  void add_in_turn(const Line& line, ptrdiff_t end, ptrdiff_t stride = 1) {
    ptrdiff_t k = 0;
    if (is_real && empty && end > 0) {
      add_products<false, 1, true>(line, stride);
      empty = false;
      k = stride;
    }
    constexpr int together = is_real ? 4 : 1;  // for integers, more would only add code
    for (; end - k > (together - 1) * stride; k += together * stride) {
      add_products<Fused, together>(line.from(k), stride);
    }
    for (; k < end; k += stride) add_products<Fused, 1>(line.from(k), stride);
  }

  // Adds the sum of the products below `end`.
  template <class Line>
  void add_group(const Line& line, ptrdiff_t end) {
    alignas(32) Sum row[longest];
    tap_sums group(row, length);
    group.add_in_turn<fuses>(line, end);
    add(row);
  }

  template <class Line>
  void add_in_order(const Line& line, tap_order order) {
    add_terms(line, order.text);
  }

  template <class Line>
  void add_in_order(const Line& line, const group_order& order) {
    add_in_order(line, order.at_this_level(empty));
  }

  // Deals the products below `end` out to a power of two of lanes, while they fill them all, and
  // adds the rest in turn. The first lane goes on from the sum so far. Each adds in turn; then the
  // upper half of the lanes is added to the lower one, again and again.
  template <class Line>
  void add_in_lanes(const Line& line, ptrdiff_t end, int lanes) {
    const ptrdiff_t dealt = end - end % lanes;
    if (dealt > 0) deal(line, dealt, lanes, 1);
    add_in_turn(line.from(dealt), end - dealt);
  }

  // Adds a row of sums that is kept elsewhere.
  [[gnu::noipa]] void add(const element<Sum>* row) {
    if (empty) {
      std::memcpy(sum, row, length * sizeof(Sum));
    } else {
      update<1>([=](Sum so_far, ptrdiff_t i, int) { return so_far + row[i]; });
    }
    empty = false;
  }

  // Stores rule(sum) for the outputs, which are the elements of a row from x on.
  template <layout pixels, class T, class Rule>
  [[gnu::noipa]] void store(element<T>* row, ptrdiff_t x, Rule rule) const {
    const element<Sum>* const sums = sum;
#pragma GCC ivdep
    for (ptrdiff_t i = 0, end = length; i < end; i++) {
      if ((x + i) % pixels.stride < pixels.channels) row[x + i] = rule(sums[i]);
    }
  }

 private:
  static constexpr bool is_real = std::is_floating_point_v<Sum>;

  // Of the lanes, only every `stride`th takes part.
  template <class Line>
  [[gnu::noipa]] void deal(const Line& line, ptrdiff_t end, int lanes, int stride) {
    if (stride == lanes) return add_in_turn(line, end, stride);
    alignas(32) Sum row[longest];
    tap_sums odd_lanes(row, length);
    odd_lanes.deal(line.from(stride), end - stride, lanes, 2 * stride);
    deal(line, end, lanes, 2 * stride);
    add(row);
  }

  // Adds products in an order, up to its end or a closing bracket. Returns where it stopped.
  template <class Line>
  [[gnu::noipa]] const char* add_terms(const Line& line, const char* order) {
    for (; *order != '\0' && *order != ')'; order++) {
      if (*order == '(') {
        alignas(32) Sum row[longest];
        tap_sums bracket(row, length);
        order = bracket.add_terms(line, order + 1);
        add(row);
      } else if (*order != '+') {
        add_in_turn<fuses>(line.from(*order - '0'), 1);
      }
    }
    return order;
  }

  // Adds the products of so many taps, `stride` apart, one after the other. A single one may open
  // the sums.
  template <bool Fused, int Taps, bool Opens = false, class T, class Tap>
  [[gnu::noipa]] void add_products(const tap_line<T, Tap>& line, ptrdiff_t stride) {
    const element<T>* samples[Taps];
    Tap taps[Taps];
    for (int k = 0; k < Taps; k++) {
      samples[k] = line.samples[k * stride];
      taps[k] = line.tap(k * stride);
    }
    update<places_of<Tap>>([&](Sum so_far, ptrdiff_t i, int place) {
      for (int k = 0; k < Taps; k++) {
        const Sum sample = Sum(samples[k][i]);
        const Sum tap = tap_at<Sum>(taps[k], place);
        if constexpr (Opens) {
          so_far = sample * tap;
        } else if constexpr (Fused) {
          so_far = multiply_add(sample, tap, so_far);
        } else {
          so_far += sample * tap;
        }
      }
      return so_far;
    });
  }

  // Makes each sum rule(sum, its index, its place among the outputs that a tap serves).
  template <int Places, class Rule>
  void update(Rule rule) {
    element<Sum>* const sums = sum;
    const ptrdiff_t end = length;
    ptrdiff_t i = 0;
#pragma GCC ivdep
#pragma GCC unroll 2
    for (; i <= end - Places; i += Places) {
#pragma GCC unroll 4
      for (int place = 0; place < Places; place++) {
        sums[i + place] = rule(sums[i + place], i + place, place);
      }
    }
    for (; i < end; i++) sums[i] = rule(sums[i], i, i % Places);
  }

  element<Sum>* const sum;
  const ptrdiff_t length;
  bool empty;
};

// The outputs of row y from `begin` up to `end`.
struct output_range {
  ptrdiff_t y, begin, end;
};

// Makes a range of outputs run by run: add(sums, window) forms the sums, rule(sum) is the pixel.
template <class Sum, class T, class Tap, layout pixels, class Add, class Rule>
[[gnu::noipa]] void convolve(const convolution<T, Tap, pixels>& filter, output_range outputs,
                             Add add, Rule rule) {
  constexpr ptrdiff_t longest = tap_sums<Sum>::longest;
  constexpr ptrdiff_t cache_line = 64;
  for (ptrdiff_t x = outputs.begin; x < outputs.end; x += longest) {
    const ptrdiff_t length = min(outputs.end - x, longest);
    for (ptrdiff_t i = 0; i < length; i += cache_line / sizeof(T)) {
      filter.fetch_ahead(x + i, outputs.y);
    }
    alignas(32) Sum row[longest];
    tap_sums<Sum> sums(row, length);
    add(sums, filter.window_at(x, outputs.y));
    sums.template store<pixels, T>(filter.dst[outputs.y], x, rule);
  }
}

// Adds all products of a window, row by row.
template <class Sum, class Window>
void add_window(tap_sums<Sum>& sums, const Window& window) {
  for (int y = 0; y < window.size.height; y++) sums.add_in_turn(window.row(y), window.size.width);
}

}  // namespace
}  // namespace LEVEL

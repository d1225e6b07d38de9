// Reductions: the elements of images joined to one integer for each channel.
#pragma once

#include <type_traits>

#include "kit/core/rounding.h"
#include "kit/core/rows.h"

namespace LEVEL {
namespace {

// A reduction joins the terms of a piece of a row in the type `part`, which fills the registers
// best, and these parts in the type `whole`. It is complete when no term can change it any more.
template <class T>
struct least {
  using part = T;
  using whole = T;
  static constexpr T start = highest<T>;
  static constexpr ptrdiff_t piece = 1 << 16;
  static constexpr auto join = [](T a, T b) { return min(a, b); };
  static constexpr bool is_complete(T result) { return result == lowest<T>; }
};

template <class T>
struct greatest : least<T> {
  static constexpr T start = lowest<T>;
  static constexpr auto join = [](T a, T b) { return max(a, b); };
  static constexpr bool is_complete(T result) { return result == highest<T>; }
};

// Of terms whose magnitude is at most `most`. A part has 32 bits if these hold 256 of them.
template <int64_t most,
          class Part = std::conditional_t<(highest<int32_t> / most >= 256), int32_t, int64_t>>
struct sum {
  using part = Part;
  using whole = int64_t;
  static constexpr part start = 0;
  static constexpr ptrdiff_t piece = highest<part> / most;
  static constexpr auto join = []<class T>(T a, auto b) { return T(a + b); };
  static constexpr bool is_complete(whole) { return false; }
};

template <class T>
constexpr int64_t largest_magnitude = max<int64_t>(highest<T>, -int64_t(lowest<T>));
template <class T>
using sum_of = sum<largest_magnitude<T>>;
template <class T>
using sum_of_squares = sum<largest_magnitude<T> * largest_magnitude<T>>;

template <class First, class Second>
struct pair {
  First first;
  Second second;

  template <class A, class B>
  constexpr operator pair<A, B>() const {
    return {A(first), B(second)};
  }
};

// Two reductions in one pass, whose terms are pairs.
template <class First, class Second>
struct both {
  using part = pair<typename First::part, typename Second::part>;
  using whole = pair<typename First::whole, typename Second::whole>;
  static constexpr part start = {First::start, Second::start};
  static constexpr ptrdiff_t piece = min(First::piece, Second::piece);
  static constexpr auto join = []<class T>(T a, T b) {
    return T{First::join(a.first, b.first), Second::join(a.second, b.second)};
  };
  static constexpr bool is_complete(whole result) {
    return First::is_complete(result.first) && Second::is_complete(result.second);
  }
};

// A 0 that the compiler does not know. It is the low part of an int: a smaller number may be kept
// on the stack, and a vector that is read back from there waits longer than a short row takes.
template <class T>
T hidden_zero() {
  int zero = 0;
  asm("" : "+r"(zero));
  T low;
  std::memcpy(&low, &zero, sizeof low);
  return low;
}

// The term of a byte: its distance from such a 0. For a sum of distances there is an instruction.
inline auto byte_itself() {
  return [zero = hidden_zero<uint8_t>()](uint8_t x) { return __builtin_abs(x - zero); };
}

// The square of a byte. There is also an instruction for a sum of products, but of numbers that may
// need 16 bits.
inline auto byte_squared() {
  return [zero = hidden_zero<int16_t>()](uint8_t x) {
    const int16_t wide = x | zero;
    return wide * wide;
  };
}

// How many pixels, but at least one, lie within a page of memory in every source. Such short pieces
// would slow down pixels that do not fill a page or have a channel left out.
template <layout pixels, class... S>
ptrdiff_t pixels_in_page(const element<S>*... from) {
  constexpr ptrdiff_t page = 4096;
  ptrdiff_t most = highest<int32_t>;
  const auto limit = [&](const void* address, ptrdiff_t size) {
    const ptrdiff_t bytes = page - reinterpret_cast<uintptr_t>(address) % page;
    if (page % size == 0) most = min(most, max<ptrdiff_t>(bytes / size, 1));
  };
  if (pixels.channels == pixels.stride) (limit(from, pixels.stride * sizeof(S)), ...);
  return most;
}

// Joins term(elements...) of every pixel, channel by channel. Rows that follow the one that
// completes the reduction need not be readable, unless they follow without a gap and their pixels
// have three channels or a channel left out.
template <layout pixels, class Reduction, class Term, class... S>
auto reduce_channels(ptrdiff_t width, ptrdiff_t height, Term term, rows<const S>... src) {
  using part = typename Reduction::part;
  using whole = typename Reduction::whole;
  constexpr int last = pixels.channels - 1;
  // A piece of whole registers leaves no rest. That pays for all but three channels.
  constexpr ptrdiff_t piece = pixels.channels == 3 ? Reduction::piece : Reduction::piece / 64 * 64;
  static_assert(piece > 0);
  auto results = per_channel<pixels>(whole(Reduction::start));
  const auto are_complete = [&] {
    bool all = true;
    for (const whole& result : results.channel) all = all && Reduction::is_complete(result);
    return all;
  };
  const auto row = [&](ptrdiff_t length, const element<S>*... from) {
    const bool is_several = length > width * pixels.stride;  // without gaps between them
    for (ptrdiff_t x = 0; x < length && !are_complete();) {
      ptrdiff_t end = min(length, x + piece * pixels.stride);
      if (is_several) [[unlikely]]
        end = min(end, x + pixels_in_page<pixels, S...>((from + x)...) * pixels.stride);
      // From the last channel to the first, or the loop over vectors shuffles all that it reads.
      auto joined = per_channel<pixels>(part(Reduction::start));
      for (; x < end; x += pixels.stride) {
#pragma GCC unroll 4
        for (int c = 0; c < pixels.channels; c++) {
          auto& channel = joined.channel[last - c];
          channel = Reduction::join(part(channel), term(from[x + c]...));
        }
      }
      for (int c = 0; c < pixels.channels; c++) {
        results.channel[c] =
            Reduction::join(whole(results.channel[c]), whole(joined.channel[last - c]));
      }
    }
  };
  each_row(width * pixels.stride, height, row, src...);
  return results;
}

// The same for images of one channel.
template <class Reduction, class Term, class... S>
auto reduce(ptrdiff_t width, ptrdiff_t height, Term term, rows<const S>... src) {
  return reduce_channels<c1, Reduction>(width, height, term, src...).channel[0];
}

// The sum of the pixels, and that of their squares.
inline auto sum_and_squares(rows<const uint8_t> src, ruk_size roi) {
  const auto term = [itself = byte_itself(), squared = byte_squared()](uint8_t x) {
    return pair{itself(x), squared(x)};
  };
  return reduce<both<sum_of<uint8_t>, sum_of_squares<uint8_t>>>(roi.width, roi.height, term, src);
}

}  // namespace
}  // namespace LEVEL

// Images as rows of elements at any address, and the walks over them.
#pragma once

#include <emmintrin.h>

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <type_traits>

#include "kit/core/level.h"
#include "kit/core/streaming.h"

namespace LEVEL {
namespace {

// An element at any byte address: images may have odd steps. Vector code for it costs the same.
template <class T>
struct any_address {
#ifdef __SANITIZE_THREAD__  // which takes ten times as long for a number that may be unaligned
  static constexpr int alignment = std::is_arithmetic_v<T> ? alignof(T) : 1;
#else
  static constexpr int alignment = 1;
#endif
  typedef T type __attribute__((aligned(alignment), may_alias));
};
template <class T>
  requires std::is_class_v<T>
struct any_address<T> {
  using type = T;
};
template <class T>
using element = typename any_address<T>::type;

// A pixel of several channels, as one element of an image. Loops over such elements are vectorised
// like loops over their channels.
template <class T, int Channels>
struct pixel {
  element<T> channel[Channels];
};

// The rows of an image: a pointer to the first and the bytes from a row to the next.
template <class T>
struct rows {
  element<T>* first;
  ptrdiff_t step;

  rows(T* image, ptrdiff_t bytes) : first(image), step(bytes) {}

  element<T>* operator[](ptrdiff_t y) const {
    using byte = std::conditional_t<std::is_const_v<T>, const char, char>;
    return reinterpret_cast<element<T>*>(reinterpret_cast<byte*>(first) + y * step);
  }
};

// The same image with its step cut to a whole number of elements, as some levels walk it.
template <class T>
rows<T> whole_step(rows<T> image) {
  image.step -= image.step % ptrdiff_t(sizeof(T));
  return image;
}

// The two rows may overlap.
template <class T>
void copy_row(ptrdiff_t length, element<T>* to, const element<T>* from) {
  if (length == 1) {
    *to = *from;
  } else if (to != from) {
    std::memmove(to, from, length * sizeof(T));
  }
}

template <class T>
void fill_row(ptrdiff_t length, element<T>* to, T value) {
  for (ptrdiff_t x = 0; x < length; x++) {
    if constexpr (requires { value.channel; }) {
      // The channels one by one, or the loop is not vectorised.
      for (size_t c = 0; c < sizeof value.channel / sizeof *value.channel; c++) {
        to[x].channel[c] = value.channel[c];
      }
    } else {
      to[x] = value;
    }
  }
}

// Makes a row piece by piece in a block that stays in the first-level cache, and writes each piece
// past the caches.
template <class Body, class D, class... S>
void stream_row(ptrdiff_t length, Body body, element<D>* to, const element<S>*... from) {
  constexpr ptrdiff_t piece = 4096 / sizeof(D);
  alignas(64) char block[piece * sizeof(D)];
  for (ptrdiff_t x = 0; x < length; x += piece) {
    const ptrdiff_t count = min(length - x, piece);
    body(count, reinterpret_cast<element<D>*>(block), (from + x)...);
    const char* made = block;
    const char* const end = block + count * sizeof(D);
    char* out = reinterpret_cast<char*>(to + x);
    while (made < end && reinterpret_cast<uintptr_t>(out) % 16 != 0) *out++ = *made++;
    for (; end - made >= 16; made += 16, out += 16) {
      const __m128i word = _mm_loadu_si128(reinterpret_cast<const __m128i*>(made));
      _mm_stream_si128(reinterpret_cast<__m128i*>(out), word);
    }
    while (made < end) *out++ = *made++;
  }
}

// Runs body(length, to, from...) on every row of a region. Rows without gaps between them are one
// long row.
template <ruk_traffic traffic = ruk_traffic_kept, class Body, class D, class... S>
void each_row(ptrdiff_t width, ptrdiff_t height, Body body, rows<D> dst, rows<const S>... src) {
  const ptrdiff_t row_size = width * ptrdiff_t(sizeof(D));
  const ptrdiff_t moved = height * width * ptrdiff_t((sizeof(D) + ... + sizeof(S)));
  const bool streams = traffic != ruk_traffic_kept && ruk_streams(traffic, cpu, moved, row_size);
  if (dst.step == row_size && ((src.step == width * ptrdiff_t(sizeof(S))) && ...)) {
    width *= height;
    height = 1;
  }
  for (ptrdiff_t y = 0; y < height; y++) {
    if (!streams) {
      body(width, dst[y], src[y]...);
    } else if constexpr (traffic != ruk_traffic_kept) {  // or every rule would be compiled twice
      stream_row<Body, D, S...>(width, body, dst[y], src[y]...);
    }
  }
  if (streams) _mm_sfence();
}

// The rule that keeps an element as it is.
constexpr auto itself = [](auto x) { return x; };

// Stores rule(from...) for every element of a region. Each element is read before it is written,
// so a source may be the destination itself.
template <ruk_traffic traffic = ruk_traffic_kept, class Rule, class D, class... S>
void map(ptrdiff_t width, ptrdiff_t height, Rule rule, rows<D> dst, rows<const S>... src) {
  const auto row = [=](ptrdiff_t length, element<D>* to, const element<S>*... from) {
#pragma GCC ivdep
    for (ptrdiff_t x = 0; x < length; x++) to[x] = rule(from[x]...);
  };
  each_row<traffic>(width, height, row, dst, src...);
}

// How the channels of an image lie: a pixel has `stride` elements, and the first `channels` of them
// are worked on.
struct layout {
  int channels;
  int stride;
};
constexpr layout c1 = {1, 1};
constexpr layout c3 = {3, 3};
constexpr layout c4 = {4, 4};
constexpr layout ac4 = {3, 4};  // alpha is neither read nor written

// As map, with the rule rule_of(c) for channel c. The width counts pixels.
template <layout pixels, class RuleOf, class D, class... S>
void map_channels(ptrdiff_t width, ptrdiff_t height, RuleOf rule_of, rows<D> dst,
                  rows<const S>... src) {
  const auto row = [=](ptrdiff_t length, element<D>* to, const element<S>*... from) {
#pragma GCC ivdep
    for (ptrdiff_t x = 0; x < length; x += pixels.stride) {
#pragma GCC unroll 4
      for (int c = 0; c < pixels.channels; c++) to[x + c] = rule_of(c)(from[x + c]...);
    }
  };
  each_row(width * pixels.stride, height, row, dst, src...);
}

// As map, but only for the elements that a layout works on. The width counts all of them.
template <layout pixels, class Rule, class D, class... S>
void map_elements(ptrdiff_t width, ptrdiff_t height, Rule rule, rows<D> dst, rows<const S>... src) {
  if constexpr (pixels.channels == pixels.stride) {
    map(width, height, rule, dst, src...);
  } else {
    const auto same_rule = [=](int) { return rule; };
    map_channels<pixels>(width / pixels.stride, height, same_rule, dst, src...);
  }
}

// The constant at an address, which may be any.
template <class T>
T constant_at(const T* address) {
  const element<T>* const constant = address;
  return *constant;
}

// A constant for each channel: a copy of those at an address, or the same one for all.
template <layout pixels, class Constant>
auto per_channel(Constant constant) {
  using T = std::remove_const_t<std::remove_pointer_t<Constant>>;
  pixel<T, pixels.channels> values;
  if constexpr (std::is_pointer_v<Constant>) {
    std::memcpy(&values, constant, sizeof values);
  } else {
    fill_row<T>(pixels.channels, values.channel, constant);
  }
  return values;
}

// The rule_of that gives each channel make_rule(its own constants...).
template <layout pixels, auto make_rule, class... Constant>
auto channel_rules(Constant... constants) {
  return [... values = per_channel<pixels>(constants)](int c) {
    return make_rule(values.channel[c]...);
  };
}

}  // namespace
}  // namespace LEVEL

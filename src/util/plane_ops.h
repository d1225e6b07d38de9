// Copies of planes, and other light passes over their samples. Large planes are shared among the
// workers; empty ones are left alone.
#pragma once

#include <algorithm>
#include <cstring>

#include "platform/parallel.h"
#include "util/plane.h"

// The fewest pixels that are worth waking a worker for: of a copy, and of some nanoseconds a pixel.
constexpr int light_work = 256 << 10;
constexpr int heavy_work = 32 << 10;

// Runs body(first, last) over bands of the rows of a plane, side by side where it is large enough.
template <class Body>
void parallel_bands(ruk_size size, int least_pixels, const Body& body) {
  if (size.width <= 0) return;
  platform::parallel_for(0, size.height, std::max(least_pixels / size.width, 1), body);
}

template <class Body>
void parallel_bands(ruk_size size, const Body& body) {
  parallel_bands(size, light_work, body);
}

// The same with body(y) for each row.
template <class Body>
void parallel_rows(ruk_size size, int least_pixels, const Body& body) {
  parallel_bands(size, least_pixels, [=](int first, int last) {
    for (int y = first; y < last; y++) body(y);
  });
}

template <class Body>
void parallel_rows(ruk_size size, const Body& body) {
  parallel_rows(size, light_work, body);
}

// Runs body(scratch, first, last) over bands of `band` rows, or not at all: see all_or_none.
template <class Make, class Body>
[[nodiscard]] bool all_bands_or_none(int height, int band, const Make& make, const Body& body) {
  return platform::all_or_none((height + band - 1) / band, make, [&](auto& scratch, int index) {
    body(scratch, index * band, std::min((index + 1) * band, height));
  });
}

// A source whose type of sample follows from the destination, so that it may be given as writable.
template <class T>
using source_plane = std::type_identity_t<plane<const T>>;

// Copies all of `src` to the top left of `dst`. They are the same pixels or do not overlap.
template <class T>
void copy_plane(source_plane<T> src, plane<T> dst) {
  if (src.data == dst.data) return;
  parallel_rows(src.size(), [=](int y) { std::memcpy(dst[y], src[y], src.width * sizeof(T)); });
}

inline void copy_planes(yuv_planes<const uint8_t> src, yuv_planes<uint8_t> dst) {
  for (int channel = 0; channel < 3; channel++) copy_plane(src[channel], dst[channel]);
}

template <class T>
void fill_plane(plane<T> dst, std::type_identity_t<T> value) {
  parallel_rows(dst.size(), [=](int y) { std::fill_n(dst[y], dst.width, value); });
}

// Writes rule(a sample of each source) to every sample of `dst`, which may be one of them. For
// steps whose speed matters little.
template <class T, class Rule, class... Source>
void transform_plane(plane<T> dst, const Rule& rule, plane<Source>... sources) {
  parallel_rows(dst.size(), [&](int y) {
    for (int x = 0; x < dst.width; x++) dst[y][x] = rule(sources[y][x]...);
  });
}

// The same with rule(x, y), for steps that read other places than the one they write.
template <class T, class Rule>
void generate_plane(plane<T> dst, int least_pixels, const Rule& rule) {
  parallel_rows(dst.size(), least_pixels, [&](int y) {
    for (int x = 0; x < dst.width; x++) dst[y][x] = rule(x, y);
  });
}

template <class T, class Rule>
void generate_plane(plane<T> dst, const Rule& rule) {
  generate_plane(dst, light_work, rule);
}

// A sample as one of another type. Narrowing limits it to 0 ... 255; widening extends a sign only
// where both types have one.
template <class To, class From>
To converted_sample(From sample) {
  if constexpr (sizeof(To) < sizeof(From)) return To(std::clamp<From>(sample, 0, 255));
  return std::is_signed_v<To> ? To(sample) : To(std::make_unsigned_t<From>(sample));
}

template <class From, class To>
void convert_samples(const From* __restrict from, To* __restrict to, ptrdiff_t count) {
  for (ptrdiff_t x = 0; x < count; x++) to[x] = converted_sample<To>(from[x]);
}

// Beyond the ends of a row or column a window repeats samples from inside. For a place that lies
// `beyond` the first one outside, these tell how far that sample is from the last one inside.
struct repeated_end {
  int operator()(int, int) const { return 0; }
};
struct mirrored_end {
  int operator()(int beyond, int length) const { return std::min(beyond, length - 1); }
};

// Fills `dst` with the window of `src` whose top left corner is `corner`. The window may reach
// beyond any side of `src`, which is not empty.
template <class From, class To, class End = repeated_end>
void copy_window(plane<From> src, ruk_point corner, plane<To> dst, End inward = {}) {
  const int left = std::clamp(-corner.x, 0, dst.width);
  const int right = std::clamp(src.width - corner.x, 0, dst.width);
  const auto place = [=](int index, int length) {
    if (index < 0) return inward(-1 - index, length);
    return index < length ? index : length - 1 - inward(index - length, length);
  };
  parallel_rows(dst.size(), [=](int y) {
    const From* const from = src[place(corner.y + y, src.height)];
    To* const to = dst[y];
    const auto fill = [&](int x, int end) {
      for (; x < end; x++) to[x] = converted_sample<To>(from[place(corner.x + x, src.width)]);
    };
    fill(0, left);
    if (left < right) convert_samples(from + corner.x + left, to + left, right - left);
    fill(right, dst.width);
  });
}

// Between a plane of U V U V ... (NV12), whose width counts bytes, and two planes of half that
// width. The three do not overlap.
void split_chroma(plane<const uint8_t> pairs, plane<uint8_t> u, plane<uint8_t> v);
void merge_chroma(plane<const uint8_t> u, plane<const uint8_t> v, plane<uint8_t> pairs);

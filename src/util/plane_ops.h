// What moves the samples of planes without changing them. Large planes are shared among the
// workers; empty ones are left alone.
#pragma once

#include <algorithm>
#include <cstring>

#include "platform/parallel.h"
#include "util/plane.h"

// Runs body(first, last) over bands of the rows of a plane, side by side where the plane is large
// enough for light work on it to be worth sharing.
template <class Body>
void parallel_bands(ruk_size size, const Body& body) {
  constexpr int least_pixels = 256 << 10;
  if (size.width <= 0) return;
  platform::parallel_for(0, size.height, std::max(least_pixels / size.width, 1), body);
}

// A source whose type of sample follows from the destination, so that it may be given as writable.
template <class T>
using source_plane = std::type_identity_t<plane<const T>>;

// Copies all of `src` to the top left of `dst`. They are the same pixels or do not overlap.
template <class T>
void copy_plane(source_plane<T> src, plane<T> dst) {
  if (src.data == dst.data) return;
  parallel_bands(src.size(), [=](int first, int last) {
    for (int y = first; y < last; y++) std::memcpy(dst[y], src[y], src.width * sizeof(T));
  });
}

template <class T>
void fill_plane(plane<T> dst, std::type_identity_t<T> value) {
  parallel_bands(dst.size(), [=](int first, int last) {
    for (int y = first; y < last; y++) std::fill_n(dst[y], dst.width, value);
  });
}

// Fills `dst` with the window of `src` whose top left corner is `corner`. The window may reach
// beyond any side of `src`, which is not empty: there it shows the nearest sample.
template <class T>
void copy_window(source_plane<T> src, ruk_point corner, plane<T> dst) {
  const int left = std::clamp(-corner.x, 0, dst.width);
  const int right = std::clamp(src.width - corner.x, 0, dst.width);
  parallel_bands(dst.size(), [=](int first, int last) {
    for (int y = first; y < last; y++) {
      const T* const from = src[std::clamp(corner.y + y, 0, src.height - 1)];
      std::fill(dst[y], dst[y] + left, from[0]);
      if (left < right) std::copy(from + corner.x + left, from + corner.x + right, dst[y] + left);
      std::fill(dst[y] + right, dst[y] + dst.width, from[src.width - 1]);
    }
  });
}

// Between a plane of U V U V ... (NV12), whose width counts bytes, and two planes of half that
// width. The three do not overlap.
void split_chroma(plane<const uint8_t> pairs, plane<uint8_t> u, plane<uint8_t> v);
void merge_chroma(plane<const uint8_t> u, plane<const uint8_t> v, plane<uint8_t> pairs);

// A plane of samples as one value, and a picture as three of them. They own no pixels.
#pragma once

#include <cstddef>
#include <type_traits>

#include "base/pixel_loop.h"
#include "kit/core/types.h"

// Of planes, frames and sizes.
LX_INLINE bool have_one_size(const auto& a, const auto& b) {
  return a.width == b.width && a.height == b.height;
}

template <class T>
struct plane {
  T* data;
  int step;  // bytes from a row to the next
  int width;
  int height;

  // Row y. Like a region, it may lie outside the plane where the caller knows of memory there.
  LX_INLINE T* operator[](ptrdiff_t y) const {
    using byte = std::conditional_t<std::is_const_v<T>, const char, char>;
    return reinterpret_cast<T*>(reinterpret_cast<byte*>(data) + y * step);
  }

  LX_INLINE plane region(int x, int y, int columns, int rows) const {
    return {(*this)[y] + x, step, columns, rows};
  }
  LX_INLINE plane region(ruk_rect part) const {
    return region(part.x, part.y, part.width, part.height);
  }
  // The rows from `first` up to `last`.
  LX_INLINE plane band(int first, int last) const { return region(0, first, width, last - first); }

  LX_INLINE ruk_size size() const { return {width, height}; }
  LX_INLINE bool empty() const { return width <= 0 || height <= 0; }

  LX_INLINE operator plane<const T>() const { return {data, step, width, height}; }
};

// Luma and two planes of chroma, as a rule of half its width and height.
template <class T>
struct yuv_planes {
  plane<T> y, u, v;

  LX_INLINE plane<T> operator[](int channel) const {
    return channel == 0 ? y : channel == 1 ? u : v;
  }

  // A part of a 4:2:0 picture, in luma pixels from an even column and row.
  LX_INLINE yuv_planes region(ruk_rect part) const {
    const ruk_rect half = {part.x / 2, part.y / 2, part.width / 2, part.height / 2};
    return {y.region(part), u.region(half), v.region(half)};
  }

  LX_INLINE operator yuv_planes<const T>() const { return {y, u, v}; }
};

template <class T>
struct rgb_planes {
  plane<T> r, g, b;

  LX_INLINE plane<T> operator[](int channel) const {
    return channel == 0 ? r : channel == 1 ? g : b;
  }

  LX_INLINE rgb_planes region(ruk_rect part) const {
    return {r.region(part), g.region(part), b.region(part)};
  }

  LX_INLINE operator rgb_planes<const T>() const { return {r, g, b}; }
};

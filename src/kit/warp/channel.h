// One channel of an image that may have several.
#pragma once

#include "kit/core/level.h"
#include "kit/core/rows.h"

namespace LEVEL {
namespace {

// Planes, which have a stride of one although they are several.
constexpr layout p3 = {3, 1};
constexpr layout p4 = {4, 1};

// The layouts by their codes.
constexpr layout layouts[] = {c1, c3, ac4, p3, c4, p4};

// Which channel of which image a sampler works on: many an order of addition depends on it.
struct channel {
  layout pixels;
  int index;

  bool is_interleaved() const { return pixels.stride > 1; }
  bool is_plane() const { return pixels.stride < pixels.channels; }
  // Of interleaved doubles, two fit a register. The last of three is alone in one.
  bool is_paired() const { return is_interleaved() && (index ^ 1) < pixels.channels; }
};

// The elements of a channel, addressed as those of `rows` are, though they may lie apart.
template <class T>
struct channel_row {
  element<T>* first;
  ptrdiff_t stride;

  element<T>& operator[](ptrdiff_t x) const { return first[x * stride]; }
  channel_row operator+(ptrdiff_t x) const { return {first + x * stride, stride}; }
};

template <class T>
struct channel_rows {
  channel_row<T> first;
  ptrdiff_t step;

  // For a channel without others beside it.
  operator rows<T>() const { return {first.first, step}; }

  channel_row<T> operator[](ptrdiff_t y) const {
    return {rows<T>(first.first, step)[y], first.stride};
  }
};

// A channel of an image that is given by the address of its pixels, or by those of its planes.
template <class T, class Address>
channel_rows<T> find_channel(Address image, int step, channel of) {
  T* const first =
      of.is_plane() ? static_cast<T* const*>(image)[of.index] : static_cast<T*>(image) + of.index;
  return {{first, of.pixels.stride}, step};
}

}  // namespace
}  // namespace LEVEL

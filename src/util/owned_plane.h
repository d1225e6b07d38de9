// Planes that own their pixels.
#pragma once

#include "base/owned.h"
#include "kit/core/align.h"
#include "util/plane.h"

// The step of rows that start at multiples of 64 bytes.
template <class T>
int64_t aligned_step(int width) {
  return round_up(width * int64_t(sizeof(T)), 64);
}

// A plane of the kit's memory, of any content; its rows start at multiples of 64 bytes. It tests
// false if there was no memory, or if its size is not positive.
template <class T>
class owned_plane : public plane<T> {
 public:
  owned_plane() : plane<T>{} {}

  owned_plane(int width, int height) : plane<T>{nullptr, 0, width, height} {
    if (width > INT32_MAX / int(sizeof(T))) return;
    bytes.reset(ruk_malloc_8u_c1(width * int(sizeof(T)), height, &this->step));
    this->data = reinterpret_cast<T*>(bytes.get());
  }

  explicit owned_plane(ruk_size size) : owned_plane(size.width, size.height) {}

  explicit operator bool() const { return bool(bytes); }

 private:
  owned_array<uint8_t> bytes;
};

// `Count` such planes of one size and step, in one block. As with a std::span, their number may
// also be known only at run time.
template <class T, int Count = 0>
class plane_stack {
 public:
  explicit plane_stack(ruk_size size, int count = Count) : rows(size.height) {
    if (int64_t(count) * rows <= INT32_MAX) all = owned_plane<T>(size.width, count * rows);
  }

  explicit operator bool() const { return bool(all); }

  plane<T> operator[](int i) const { return all.band(i * rows, (i + 1) * rows); }
  int count() const { return all.height / rows; }

 private:
  int rows;  // of each
  owned_plane<T> all;
};

template <class T>
class owned_rgb_planes : public rgb_planes<T> {
 public:
  explicit owned_rgb_planes(ruk_size size) : rgb_planes<T>{}, stack(size) {
    if (stack) rgb_planes<T>::operator=({stack[0], stack[1], stack[2]});
  }

  explicit operator bool() const { return bool(stack); }

 private:
  plane_stack<T, 3> stack;
};

// Planes that own their pixels.
#pragma once

#include "base/owned.h"
#include "util/plane.h"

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

// Three such planes of one size and step, in one block.
template <class T>
class owned_rgb_planes : public rgb_planes<T> {
 public:
  explicit owned_rgb_planes(ruk_size size) : rgb_planes<T>{} {
    if (size.height > INT32_MAX / 3) return;
    all = owned_plane<T>(size.width, 3 * size.height);
    if (!all) return;
    this->r = all.band(0, size.height);
    this->g = all.band(size.height, 2 * size.height);
    this->b = all.band(2 * size.height, 3 * size.height);
  }

  explicit operator bool() const { return bool(all); }

 private:
  owned_plane<T> all;
};

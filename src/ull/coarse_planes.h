// The work planes of a step that runs at a low resolution, and their box filter.
#pragma once

#include "base/owned.h"
#include "kit/core/status.h"
#include "util/plane.h"

// The memory serves one tile after another.
class coarse_planes {
 public:
  // Makes room for `count` planes of any content, and for means of up to `radius` over them. A lack
  // of memory is rukStsMemAllocErr.
  ruk_status reserve(int count, ruk_size size, int radius);

  // A plane, for samples of 8 or 16 bits.
  template <class T>
  plane<T> at(int index) const {
    return {reinterpret_cast<T*>(first[index * first.height]), first.step, first.width,
            first.height};
  }

  // Replaces each sample of a part of a plane by the mean of the square that reaches `radius`
  // beyond it, and beyond the part. Other means: util/plane_filters.h.
  ruk_status box_mean(plane<uint16_t> part, int radius) const;
  ruk_status box_mean(plane<int16_t> part, int radius) const;

 private:
  reused_buffer memory;
  plane<uint8_t> first = {};
  uint8_t* box_buffer = nullptr;
};

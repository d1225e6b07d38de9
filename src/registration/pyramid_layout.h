// The levels of a pyramid as planes, and where they lie when they share one buffer.
#pragma once

#include <array>

#include "util/frame.h"
#include "util/plane.h"

// More than it takes to bring any plane down to one pixel.
inline constexpr int max_pyramid_depth = 32;

// Level 0 is the finest. The value owns no pixels.
template <class T>
struct pyramid_levels {
  std::array<plane<T>, max_pyramid_depth> planes = {};
  int depth = 0;  // counts level 0

  plane<T> operator[](int level) const { return planes[level]; }

  operator pyramid_levels<const T>() const {
    pyramid_levels<const T> readable = {.depth = depth};
    for (int level = 0; level < depth; level++) readable.planes[level] = planes[level];
    return readable;
  }
};

//   three_taps      five_taps       packed, reaching
//   +-------+       +-------+       +-------+
//   |   0   |       |   0   |       |   0   |
//   +---+-+-+       +---+-+-+       +---+-+-+
//   | 1 |2|         | 1 |2|3|       | 1 |2|3|
//   |   |3|         |   | |4|       +---+
//   +---+4|         +---+ |5|
//
// The first two are those of pyramid frames and are named after the kernel of the reduction. Their
// levels start at multiples of 32 samples, so a narrow pyramid is wider than its level 0.
enum class pyramid_layout {
  three_taps,  // sides are halved and rounded down
  five_taps,   // sides are halved and rounded up, as in a kit record
  packed,      // likewise, without gaps
  reaching,    // likewise, but n samples become n / 2 + 1, and so reach both edges
};

// Where a level lies in the buffer, in samples.
ruk_rect pyramid_place(ruk_size base, int level, pyramid_layout layout);

// The columns and rows that hold all levels. A pass over a whole pyramid covers these.
ruk_size pyramid_extent(ruk_size base, int depth, pyramid_layout layout);

// The levels of a buffer that starts with `base`. `depth` is at most max_pyramid_depth.
template <class T>
pyramid_levels<T> levels_from(plane<T> base, int depth, pyramid_layout layout) {
  pyramid_levels<T> levels = {.depth = depth};
  for (int level = 0; level < depth; level++) {
    levels.planes[level] = base.region(pyramid_place(base.size(), level, layout));
  }
  return levels;
}

// A pyramid frame is as wide as level 0 and half as high again, rounded up.
inline int pyramid_frame_height(int base_height) { return base_height + (base_height + 1) / 2; }

// The columns and rows that its buffer has room for: those, and the whole extent where that is
// more.
ruk_size pyramid_room(ruk_size base, int depth, pyramid_layout layout);

// Such a frame, raw or raw16. Null without memory.
owned_frame alloc_pyramid_frame(ruk_size base, int depth, pyramid_layout layout,
                                qz_frame_format format = qz_frame_format_raw);

// The size of level 0 of such a frame, or of a view of it.
inline ruk_size pyramid_base_size(int frame_width, int frame_height) {
  return {frame_width, int(2 * int64_t(frame_height) / 3)};
}

// Level 0 of a pyramid frame, where it is known to have the size `base`.
template <class T>
plane<T> pyramid_base(const qz_frame& frame, ruk_size base) {
  return {static_cast<T*>(frame.data), frame.stride, base.width, base.height};
}

// Each level is placed below or beside the one before it.
#include "registration/pyramid_layout.h"

#include <algorithm>

#include "kit/core/align.h"

namespace {

// Relies on the order of the enumerators: those before `packed` have gaps. A new layout must be
// put on the right side of it.
bool has_gaps(pyramid_layout layout) { return layout < pyramid_layout::packed; }

bool lies_beside(int level, pyramid_layout layout) {
  if (!has_gaps(layout)) return level >= 2;
  return level == 2 || (level == 3 && layout == pyramid_layout::five_taps);
}

}  // namespace

// Walks down from level 0. The position must move before the sides shrink, as it steps over the
// previous level. With three_taps, a base of 100 x 60 puts level 1 at (0, 60) with 50 x 30, level
// 2 at (64, 60) with 25 x 15 and level 3 at (64, 75) with 12 x 7.
ruk_rect pyramid_place(ruk_size base, int level, pyramid_layout layout) {
  constexpr int roundings[] = {0, 1, 1, 2};  // by layout
  const int rounding = roundings[int(layout)];
  const int alignment = has_gaps(layout) ? 32 : 1;
  ruk_rect place = {0, 0, base.width, base.height};
  for (int next = 1; next <= level; next++) {
    if (lies_beside(next, layout)) {
      place.x += int(round_up(place.width, alignment));
    } else {
      place.y += place.height;
    }
    // A side of 4 becomes 2, 2 or 3 with a rounding of 0, 1 or 2. With 0, a side of 1 becomes 0.
    place.width = (place.width + rounding) / 2;
    place.height = (place.height + rounding) / 2;
  }
  return place;
}

// The gaps can make it wider than the base: with three_taps a base 40 wide has level 2 at x = 32,
// 10 wide, and so needs 42 columns.
ruk_size pyramid_extent(ruk_size base, int depth, pyramid_layout layout) {
  ruk_size extent = base;
  for (int level = 1; level < depth; level++) {
    const ruk_rect place = pyramid_place(base, level, layout);
    extent.width = std::max(extent.width, place.x + place.width);
    extent.height = std::max(extent.height, place.y + place.height);
  }
  return extent;
}

ruk_size pyramid_room(ruk_size base, int depth, pyramid_layout layout) {
  const ruk_size extent = pyramid_extent(base, depth, layout);
  return {extent.width, std::max(extent.height, pyramid_frame_height(base.height))};
}

owned_frame alloc_pyramid_frame(ruk_size base, int depth, pyramid_layout layout,
                                qz_frame_format format) {
  const ruk_size room = pyramid_room(base, depth, layout);
  owned_frame frame(qz_alloc_frame(room.width, room.height, format));
  if (!frame) return nullptr;
  // The frame is allocated with the full room, then reports only the nominal size.
  frame->width = base.width;
  frame->height = pyramid_frame_height(base.height);
  return frame;
}

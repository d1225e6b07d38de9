// The planes and the buffer of the kit's box filter lie in one block.
#include "ull/coarse_planes.h"

#include "kit/filter/box.h"
#include "util/owned_plane.h"
#include "util/tiles.h"

namespace {

// Lays several equal planes and the box filter's work buffer out in one block, then averages parts
// of those planes in place. reserve has to succeed first, because box_mean hands the filter the
// buffer pointer that it sets. in_place passes the same part as source and destination.
template <class T, class Filter>
ruk_status in_place(const Filter& filter, plane<T> part, int radius, uint8_t* buffer) {
  // The border is read from memory, so samples must exist for `radius` around the part on all
  // sides.
  return filter(part.data, part.step, part.data, part.step, part.size(), square_mask(radius),
                ruk_border_in_mem, nullptr, buffer);
}

}  // namespace

ruk_status coarse_planes::reserve(int count, ruk_size size, int radius) {
  int buffer_size;
  if (ruk_status status = ruk_filter_box_border_get_buffer_size(size, square_mask(radius), ruk_16u,
                                                                1, &buffer_size)) {
    return status;
  }
  const int64_t step = aligned_step<uint16_t>(size.width);
  // The step is 64 bits wide, which makes the whole product so.
  const int64_t planes_size = step * size.height * count;
  if (!memory.reserve(planes_size + buffer_size)) return rukStsMemAllocErr;
  first = {memory.get(), int(step), size.width, size.height};
  box_buffer = memory.get() + planes_size;  // last, because the filter touches only its beginning
  return rukStsNoErr;
}

ruk_status coarse_planes::box_mean(plane<uint16_t> part, int radius) const {
  return in_place(ruk_filter_box_border_16u_c1, part, radius, box_buffer);
}

ruk_status coarse_planes::box_mean(plane<int16_t> part, int radius) const {
  return in_place(ruk_filter_box_border_16s_c1, part, radius, box_buffer);
}

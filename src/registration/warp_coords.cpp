// The nodes of a warp. Positions pass through single precision, which decides their last bit.
#include "registration/warp_coords.h"

#include <algorithm>
#include <cmath>

#include "kit/core/align.h"

namespace {

constexpr int row_entries = qz_lx_warp_descr::row_entries;

// The band that covers a side whose source lies so many pixels outside the frame.
int32_t band(int32_t outside) { return (std::max(outside, 2) + 12) & ~1; }

int32_t extent_before(int32_t edge, float source) {
  return source < float(edge) ? band(edge - int32_t(source)) : 10;
}

int32_t extent_after(int32_t edge, float source) {
  return source > float(edge) ? band(int32_t(source) - edge) : 10;
}

void set_extents(qz_lx_warp_descr& descr, ruk_point at, ruk_size size, const block_corners& moved) {
  const auto& [top_left, top_right, bottom_left, bottom_right] = moved;
  descr.extent_top = extent_before(at.y, std::min(top_left.y, top_right.y));
  descr.extent_bottom = extent_after(at.y + size.height, std::max(bottom_left.y, bottom_right.y));
  descr.extent_left = extent_before(at.x, std::min(top_left.x, bottom_left.x));
  descr.extent_right = extent_after(at.x + size.width, std::max(top_right.x, bottom_right.x));
}

// The motion is that of the frame, whose corner lies at `corner` among its margins. The largest
// shakes would take a few nodes out of these, where the unit has no memory.
void set_nodes(qz_lx_warp_descr& descr, const warp_margins& margins, const qz_lx_motion& motion,
               float scale) {
  const auto& [padded, corner] = margins;
  const auto fixed = [=](double at, int32_t side) {
    return int32_t(std::lround(float(std::clamp<double>(at, 0, side - 1)) * scale));
  };
  for (uint32_t j = 0; j < descr.table_height; ++j) {
    for (uint32_t i = 0; i < descr.table_width; ++i) {
      const position source = motion.map({64.0 * i, 32.0 * j});
      descr.x_coords[j * row_entries + i] = fixed(corner.x + source.x, padded.width);
      descr.y_coords[j * row_entries + i] = fixed(corner.y + source.y, padded.height);
    }
  }
}

// The most that a cell between four nodes spans vertically. The nodes compare without their signs.
int32_t largest_spread(const qz_lx_warp_descr& descr) {
  int32_t largest = 0;
  for (uint32_t j = 1; j < descr.table_height; ++j) {
    const int32_t* const lower = descr.y_coords + j * row_entries;
    const int32_t* const upper = lower - row_entries;
    for (uint32_t i = 1; i < descr.table_width; ++i) {
      const uint32_t top = std::min<uint32_t>(upper[i - 1], upper[i]);
      const uint32_t bottom = std::max<uint32_t>(lower[i - 1], lower[i]);
      largest = std::max(largest, int32_t(bottom - top));
    }
  }
  return largest;
}

}  // namespace

int qz_lx_calc_warp_coords(qz_lx_warp_descr& descr, ruk_size frame, const warp_margins& margins,
                           const qz_lx_motion& motion, uint32_t variant) {
  if (descr.table_width > row_entries) return 1;
  const ruk_size blocks = {int(round_up(frame.width, 128)), int(round_up(frame.height, 64))};
  if (block_exceeds_margins(blocks, frame, motion)) return 1;

  const auto [padded, margin] = margins;
  if (margin.x != (padded.width - blocks.width) / 2) return 1;
  if (margin.y != (padded.height - blocks.height) / 2) return 1;

  // The extents take the motion about the corner of the padded frame.
  const block_corners moved =
      qz_lx_motion_map_block(float(margin.x), float(margin.y), blocks.width, blocks.height, motion);
  if (!moved.are_finite()) return 1;
  set_extents(descr, margin, blocks, moved);

  if (variant > 2) return 1;
  const float scale = variant == 2 ? 1024 : 16;
  set_nodes(descr, margins, motion, scale);
  descr.channel_height = int32_t(std::ceil(float(largest_spread(descr)) / scale)) + 2;
  return descr.channel_height < 32 || descr.channel_height > 48;
}

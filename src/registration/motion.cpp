// The margin band. Which steps are in single precision decides frames that lie on its edge.
#include "registration/motion.h"

#include <algorithm>
#include <cmath>

#include "kit/core/align.h"

namespace {

// What is not a number lies inside.
bool outside(float value, float low, float high) { return value < low || value > high; }

}  // namespace

// The product is formed in double precision and rounded once. A side of 4000 gives a band of 156
// pixels.
float margin_along(int32_t side) { return float(double(float(side)) * double(0.039f)); }

// Has to be asked separately, because the margin test lets coordinates pass that are not numbers.
bool block_corners::are_finite() const {
  const auto finite = [](auto at) { return std::isfinite(at.x) && std::isfinite(at.y); };
  return finite(top_left) && finite(top_right) && finite(bottom_left) && finite(bottom_right);
}

block_corners qz_lx_motion_map_block(float x0, float y0, uint32_t width, uint32_t height,
                                     const qz_lx_motion& motion) {
  const auto corner = [&](float x, float y) {
    const position moved = motion.map({x, y});
    return decltype(block_corners::top_left){float(moved.x), float(moved.y)};
  };
  const float x1 = x0 + float(width);
  const float y1 = y0 + float(height);
  return {corner(x0, y0), corner(x1, y0), corner(x0, y1), corner(x1, y1)};
}

bool qz_lx_motion_exceeds_margins(int32_t width, int32_t height, const qz_lx_motion& motion) {
  return block_exceeds_margins({width, height}, {width, height}, motion);
}

// Places the block one band away from the origin on both axes and checks where its corners go. For
// a width of 4000 the left corners start at 156 and may reach 0 to 312, so they can move by one
// band either way.
bool block_exceeds_margins(ruk_size block, ruk_size frame, const qz_lx_motion& motion) {
  const float band_x = margin_along(frame.width);
  const float band_y = margin_along(frame.height);
  const float w = float(block.width);
  const float h = float(block.height);
  const auto left = [=](auto corner) { return outside(corner.x, 0, 2 * band_x); };
  // These sums are rounded in single precision, so regrouping the terms could change the verdict
  // for a corner right on the limit.
  const auto right = [=](auto corner) { return outside(corner.x, w, band_x + w + band_x); };
  const auto top = [=](auto corner) { return outside(corner.y, 0, 2 * band_y); };
  // The lower limit is three pixels tighter: at a height of 3000 the bottom corners start at 3117
  // and may reach 3000 to 3231.
  const auto bottom = [=](auto corner) { return outside(corner.y, h, h - 3 + band_y + band_y); };

  const block_corners moved =
      qz_lx_motion_map_block(band_x, band_y, block.width, block.height, motion);
  return left(moved.top_left) || top(moved.top_left) ||           //
         right(moved.top_right) || top(moved.top_right) ||        //
         left(moved.bottom_left) || bottom(moved.bottom_left) ||  //
         right(moved.bottom_right) || bottom(moved.bottom_right);
}

warp_margins qz_lx_warp_margins(int32_t width, int32_t height) {
  // The fraction is cut off before rounding up: for 4000 x 3000 the bands of 156 and 117 become
  // margins of 192 and 128, and the bordered frame is 4480 x 3264.
  const int32_t x = int32_t(round_up(int32_t(margin_along(width)), 64));
  const int32_t y = int32_t(round_up(int32_t(margin_along(height)), 32));
  // A side that does not fit stays one for which there is no memory.
  const auto side = [](int64_t pixels) {
    return int32_t(std::clamp<int64_t>(pixels, 0, INT32_MAX));
  };
  return {{side(round_up(width, 128) + 2 * x), side(round_up(height, 64) + 2 * y)}, {x, y}};
}

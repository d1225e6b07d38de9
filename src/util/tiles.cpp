// The sizes and places of tiles.
#include "util/tiles.h"

#include <cmath>

ruk_size qz_lx_roi_tile_size(ruk_size image, int n, int border, int area, int alignment) {
  // An area of 65536 with n = 4 gives a side of 128; a border of 10 leaves 118, and an alignment
  // of 16 brings that down to 112.
  const int side = (int(std::sqrt(area / n)) - border) / alignment * alignment;
  return {std::min(image.width, side), std::min(image.height, side)};
}

ruk_size qz_lx_roi_grid_dims(ruk_size image, ruk_size tile) {
  if (std::min({image.width, image.height, tile.width, tile.height}) <= 0) return {0, 0};
  // Taking one off first makes the division round up: 100 pixels in tiles of 32 need 99 / 32 + 1 =
  // 4, while 96 need 3.
  return {(image.width - 1) / tile.width + 1, (image.height - 1) / tile.height + 1};
}

ruk_rect cut_to(ruk_rect part, ruk_size image) {
  const int x = std::max(part.x, 0);
  const int y = std::max(part.y, 0);
  // The sizes are not held at zero: a part that lies wholly outside the image gets a width or
  // height of zero or less.
  return {x, y, std::min(part.x + part.width, image.width) - x,
          std::min(part.y + part.height, image.height) - y};
}

int tile_grid::count() const {
  const auto [columns, rows] = qz_lx_roi_grid_dims(image, tile);
  return columns * rows;
}

// The index has to be below count(), since an empty grid has no columns to divide by.
ruk_rect tile_grid::operator[](int index) const {
  const int columns = qz_lx_roi_grid_dims(image, tile).width;
  return cut_to(
      {index % columns * tile.width, index / columns * tile.height, tile.width, tile.height},
      image);
}

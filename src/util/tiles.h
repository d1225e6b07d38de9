// Planes cut into tiles, and copies of a tile with a border around it.
#pragma once

#include "base/log.h"
#include "kit/core/align.h"
#include "util/plane_ops.h"

// Square tiles, cut to the image. Their side is that of a square of area / n pixels less `border`,
// rounded down to a multiple of `alignment`.
ruk_size qz_lx_roi_tile_size(ruk_size image, int n, int border, int area, int alignment);

// The columns and rows of tiles that cover an image; none if either size is not positive.
ruk_size qz_lx_roi_grid_dims(ruk_size image, ruk_size tile);

// What is left of a rectangle that meets an image, inside it.
ruk_rect cut_to(ruk_rect part, ruk_size image);

// A tile, continued to the right and downwards until both sides are multiples of `side`.
inline ruk_rect in_multiples(ruk_rect tile, int side) {
  return {tile.x, tile.y, int(round_up(tile.width, side)), int(round_up(tile.height, side))};
}

inline ruk_size size_of(ruk_rect tile) { return {tile.width, tile.height}; }

// The window of a filter that reaches `radius` beyond its pixel.
inline ruk_size square_mask(int radius) { return {2 * radius + 1, 2 * radius + 1}; }

// The tiles of an image, row after row. Those of the last column and row take what is left.
struct tile_grid {
  ruk_size image;
  ruk_size tile;

  int count() const;
  ruk_rect operator[](int index) const;
};

// A view without `d` pixels on every side; a negative `d` takes in what lies around it.
template <class T>
plane<T> qz_lx_roi_shrink(plane<T> view, int d) {
  return view.region(d, d, view.width - 2 * d, view.height - 2 * d);
}

// The pixels around a tile: the image's own, and beyond its edges the nearest one or a constant.
struct tile_border {
  int width;
  ruk_border_type type = ruk_border_repl;
  uint8_t constant = 0;

  // The scratch that a tile of this size needs.
  ruk_size around(ruk_size tile) const { return {tile.width + 2 * width, tile.height + 2 * width}; }
};

// The two copies below, in the name of either.
template <class From, class To>
plane<To> copy_tile(const char* function, plane<From> image, ruk_rect tile, tile_border border,
                    plane<To> scratch) {
  const ruk_size size = border.around(size_of(tile));
  const plane<To> window = scratch.region(0, 0, size.width, size.height);
  const ruk_point corner = {tile.x - border.width, tile.y - border.width};
  if (border.type == ruk_border_repl) {
    copy_window(image, corner, window);
    return qz_lx_roi_shrink(window, border.width);
  }

  const ruk_rect known = cut_to({corner.x, corner.y, size.width, size.height}, image.size());
  if (border.type == ruk_border_const) {
    fill_plane(window, To(border.constant));
  } else if (known.width < size.width || known.height < size.height) {
    LX_LOG(ERROR, QZ_LX_LOGGER.as(function), "Unsupported border type.");
  }
  copy_window(image, {known.x, known.y},
              window.region(known.x - corner.x, known.y - corner.y, known.width, known.height));
  return qz_lx_roi_shrink(window, border.width);
}

// Copies a tile of `image` with its border to the top left of `scratch`, and returns the tile
// there: its border lies around that view.
template <class T>
plane<T> qz_lx_get_roi(source_plane<T> image, ruk_rect tile, tile_border border, plane<T> scratch) {
  return copy_tile(__func__, image, tile, border, scratch);
}

// The same into another type of sample, by the rule of converted_sample.
template <class From, class To>
plane<To> qz_lx_get_convert_roi(plane<From> image, ruk_rect tile, tile_border border,
                                plane<To> scratch) {
  return copy_tile(__func__, image, tile, border, scratch);
}

// Both frames may be too bright to compare. Then the colours that the dark one usually shows tell
// what has moved, and so does what surely has nearby.
#include "hdr/doubts.h"

#include <algorithm>
#include <cstring>

#include "util/plane_ops.h"
#include "util/tiles.h"

namespace {

void mark_as_moved(const ghost_maps<uint8_t>& raw, int x, int y) {
  raw.reliability[y][x] = raw.luma[y][x] = raw.chroma[y][x] = 255;
}

// What is in doubt has moved if the dark frame usually shows another colour there.
void ask_usual_colours(const frame_pair& frames, const usual_colours& usual,
                       const ghost_maps<uint8_t>& raw) {
  parallel_bands(raw.reliability.size(), heavy_work, [&](int first, int last) {
    for (int y = first; y < last; y++) {
      uint8_t* const row = raw.reliability[y];
      uint8_t* const end = row + raw.reliability.width;
      for (uint8_t* at = row; (at = static_cast<uint8_t*>(std::memchr(at, in_doubt, end - at)));) {
        *at = 0;
        const int x = int(at - row);
        // Less takes lamps and windows for motion.
        if (usual.is_unusual(frames, x, y, {20, 2})) mark_as_moved(raw, x, y);
      }
    }
  });
}

// Of what is white in the reference.
bool has_surely_moved(const ghost_maps<uint8_t>& raw, int x, int y) {
  return raw.shown[y][x] == 0 && raw.reliability[y][x] == 255 &&
         (raw.luma[y][x] != 0 || raw.chroma[y][x] != 0);
}

// The share of a square's blocks for which a rule holds; a sample is enough.
template <class Rule>
float share_of(ruk_rect square, const Rule& rule) {
  const int stride = std::max(square.width, square.height) / 4 + 1;
  int blocks = 0, held = 0;
  for (int y = square.y; y < square.y + square.height; y += stride) {
    for (int x = square.x; x < square.x + square.width; x += stride, blocks++) held += rule(x, y);
  }
  return float(held) / float(blocks);
}

// The squares of blocks that have surely moved as a whole.
class moving_squares {
 public:
  explicit moving_squares(const ghost_maps<uint8_t>& raw)
      : squares(cut_into_squares(raw.luma.size())),
        grid(qz_lx_roi_grid_dims(squares.image, squares.tile)) {
    // Near its edges the dark frame may not show the scene.
    const ruk_point edge = {grid.width / 16, grid.height / 16};
    platform::parallel_for(edge.y, grid.height - edge.y, 1, [&](int first, int last) {
      for (int row = first; row < last; row++) {
        for (int column = edge.x; column < grid.width - edge.x; column++) {
          const float share =
              share_of(at(row, column), [&](int x, int y) { return has_surely_moved(raw, x, y); });
          moving[row][column] = share > 0.9f;  // less takes leaves for someone
        }
      }
    });
  }

  // Calls body(square) for each that lies near a moving one.
  template <class Body>
  void near_motion(const Body& body) const {
    platform::parallel_each(grid.height, [&](int row) {
      for (int column = 0; column < grid.width; column++) {
        if (is_near_motion(row, column)) body(at(row, column));
      }
    });
  }

 private:
  static constexpr int most = 128;  // along a side

  static tile_grid cut_into_squares(ruk_size map) {
    const int side = std::max(map.width, map.height) / most + 1;
    return {map, {side, side}};
  }

  ruk_rect at(int row, int column) const { return squares[row * grid.width + column]; }

  bool is_near_motion(int row, int column) const {
    const int reach = std::max(grid.width, grid.height) / 16 + 1;
    const int left = std::max(column - reach, 0);
    const int right = std::min(column + reach + 1, grid.width);
    for (int y = std::max(row - reach, 0); y < std::min(row + reach + 1, grid.height); y++) {
      if (std::memchr(moving[y] + left, true, right - left)) return true;
    }
    return false;
  }

  tile_grid squares;
  ruk_size grid;
  bool moving[most][most] = {};
};

// White clothes before a white wall seem to stand still, and so does whoever has left that wall.
// But a face or a shadow is seldom white. So near something large that has surely moved, a colour
// that is a little unusual tells, unless it is a detail alone, as in the view from a window.
void ask_neighbours(const frame_pair& frames, const usual_colours& usual,
                    const ghost_maps<uint8_t>& raw) {
  const auto seems_moved = [&](int x, int y) {
    return raw.shown[y][x] == 0 && raw.reliability[y][x] == 0 &&
           usual.is_unusual(frames, x, y, {4, 1});
  };
  const auto may_have_moved = [&](int x, int y) {
    return has_surely_moved(raw, x, y) || seems_moved(x, y);
  };
  moving_squares(raw).near_motion([&](ruk_rect square) {
    if (share_of(square, may_have_moved) < 0.75f) return;
    for (int y = square.y; y < square.y + square.height; y++) {
      for (int x = square.x; x < square.x + square.width; x++) {
        if (seems_moved(x, y)) mark_as_moved(raw, x, y);
      }
    }
  });
}

}  // namespace

void settle_doubts(const frame_pair& frames, const usual_colours& usual,
                   const ghost_maps<uint8_t>& raw) {
  ask_usual_colours(frames, usual, raw);
  ask_neighbours(frames, usual, raw);
}

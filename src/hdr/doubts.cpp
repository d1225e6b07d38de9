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

// Whether a rule holds for a square of blocks; a sample is enough.
template <class Rule>
bool holds_for(ruk_rect square, const Rule& rule) {
  const int stride = std::max(square.width, square.height) / 4 + 1;
  for (int y = square.y; y < square.y + square.height; y += stride) {
    for (int x = square.x; x < square.x + square.width; x += stride) {
      if (!rule(x, y)) return false;
    }
  }
  return true;
}

// The frame in squares of blocks, some of which belong to something that has moved.
class moving_squares {
 public:
  // The rules tell it of a block: surely, or perhaps. What surely has moved perhaps has, too.
  template <class Surely, class Perhaps>
  moving_squares(ruk_size map, const Surely& surely, const Perhaps& perhaps)
      : squares(cut(map)), grid(qz_lx_roi_grid_dims(map, squares.tile)) {
    // Near its edges the dark frame may not show the scene.
    const ruk_point edge = {grid.width / 16, grid.height / 16};
    for_each([&](ruk_rect square, int column, int row) {
      if (!holds_for(square, perhaps)) return;
      const bool is_inside = column >= edge.x && column < grid.width - edge.x && row >= edge.y &&
                             row < grid.height - edge.y;
      kinds[row][column] = is_inside && holds_for(square, surely) ? sure : doubtful;
    });
    // What is doubtful has moved if it lies near something that surely has, or touches what has
    // moved. Taken in both orders, most regions are found at once.
    const int reach = std::max(grid.width, grid.height) / 16 + 1;
    settle(1, [&](int column, int row) { return surest_near(column, row, reach, reach) == sure; });
    const auto touches_moved = [&](int column, int row) {
      return std::max(surest_near(column, row, 1, 0), surest_near(column, row, 0, 1)) >= moved;
    };
    while (settle(1, touches_moved) || settle(-1, touches_moved)) continue;
  }

  // Calls body(square, whether it has moved as a whole) for those that have and those beside them.
  template <class Body>
  void for_each_moved(const Body& body) const {
    for_each([&](ruk_rect square, int column, int row) {
      if (surest_near(column, row, 1, 1) >= moved) body(square, kinds[row][column] >= moved);
    });
  }

 private:
  static constexpr int most = 128;  // along a side
  enum kind : uint8_t { still, doubtful, moved, sure };

  static tile_grid cut(ruk_size map) {
    const int side = std::max(map.width, map.height) / most + 1;
    return {map, {side, side}};
  }

  template <class Body>
  void for_each(const Body& body) const {
    platform::parallel_each(grid.height, [&](int row) {
      for (int column = 0; column < grid.width; column++) {
        body(squares[row * grid.width + column], column, row);
      }
    });
  }

  // The highest kind up to so many columns and rows away.
  kind surest_near(int column, int row, int columns, int rows) const {
    const ruk_rect part =
        cut_to({column - columns, row - rows, 2 * columns + 1, 2 * rows + 1}, grid);
    kind surest = still;
    for (int y = part.y; y < part.y + part.height; y++) {
      const kind* const first = kinds[y] + part.x;
      surest = std::max(surest, *std::max_element(first, first + part.width));
    }
    return surest;
  }

  // Finds the doubtful squares that have moved by a rule, in order or backwards. False if none has.
  template <class Rule>
  bool settle(int step, const Rule& has_moved) {
    const int count = squares.count();
    bool found = false;
    for (int i = step > 0 ? 0 : count - 1; i >= 0 && i < count; i += step) {
      const int row = i / grid.width, column = i % grid.width;
      if (kinds[row][column] != doubtful || !has_moved(column, row)) continue;
      kinds[row][column] = moved;
      found = true;
    }
    return found;
  }

  tile_grid squares;
  ruk_size grid;
  kind kinds[most][most] = {};
};

// White clothes before a white wall seem to stand still, and so does whoever has left that wall.
// But a face or a shadow is seldom white. So near something large that has surely moved, a colour
// that is a little unusual tells, unless it is a detail alone, as in the view from a window.
void ask_neighbours(const frame_pair& frames, const usual_colours& usual,
                    const ghost_maps<uint8_t>& raw) {
  const auto surely = [&](int x, int y) {
    return raw.shown[y][x] == 0 && raw.reliability[y][x] == 255 &&
           (raw.luma[y][x] != 0 || raw.chroma[y][x] != 0);
  };
  const auto cannot_tell = [&](int x, int y) {
    return raw.shown[y][x] == 0 && raw.reliability[y][x] == 0;
  };
  const auto is_unusual = [&](int x, int y) { return usual.is_unusual(frames, x, y, {4, 1}); };
  const auto perhaps = [&](int x, int y) {
    return surely(x, y) || (cannot_tell(x, y) && is_unusual(x, y));
  };
  const auto mark = [&](ruk_rect square, bool as_a_whole) {
    for (int y = square.y; y < square.y + square.height; y++) {
      for (int x = square.x; x < square.x + square.width; x++) {
        if (cannot_tell(x, y) && (as_a_whole || is_unusual(x, y))) mark_as_moved(raw, x, y);
      }
    }
  };
  moving_squares(raw.luma.size(), surely, perhaps).for_each_moved(mark);
}

}  // namespace

void settle_doubts(const frame_pair& frames, const usual_colours& usual,
                   const ghost_maps<uint8_t>& raw) {
  ask_usual_colours(frames, usual, raw);
  ask_neighbours(frames, usual, raw);
}

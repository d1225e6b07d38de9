// Both frames may be too bright to compare. Then the colours that the dark one usually shows tell
// what has moved, and so does what surely has nearby.
#include "hdr/doubts.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "base/owned.h"
#include "util/owned_plane.h"
#include "util/plane_ops.h"
#include "util/tiles.h"

namespace {

void mark_as_moved(const ghost_maps<uint8_t>& raw, int x, int y) {
  raw.reliability[y][x] = raw.luma[y][x] = raw.chroma[y][x] = 255;
}

// What is in doubt has moved if the dark frame usually shows another colour there.
void ask_usual_colours(const frame_pair& frames, const usual_colours& usual,
                       const ghost_maps<uint8_t>& raw) {
  parallel_rows(raw.reliability.size(), heavy_work, [&](int y) {
    uint8_t* const row = raw.reliability[y];
    uint8_t* const end = row + raw.reliability.width;
    for (uint8_t* at = row; (at = static_cast<uint8_t*>(std::memchr(at, in_doubt, end - at)));) {
      *at = 0;
      const int x = int(at - row);
      // Less takes lamps and windows for motion.
      if (usual.is_unusual(frames, x, y, {20, 2})) mark_as_moved(raw, x, y);
    }
  });
}

// Calls body(x, y) for some blocks of a square, which speak for the others.
template <class Body>
void for_each_sample(ruk_rect square, const Body& body) {
  const int stride = (std::max(square.width, square.height) + 2) / 3;
  for (int y = square.y; y < square.y + square.height; y += stride) {
    for (int x = square.x; x < square.x + square.width; x += stride) body(x, y);
  }
}

template <class Rule>
bool holds_for(ruk_rect square, const Rule& rule) {
  bool holds = true;
  for_each_sample(square, [&](int x, int y) { holds = holds && rule(x, y); });
  return holds;
}

colour mean_colour(yuv_planes<const uint8_t> frame, ruk_rect square) {
  colour sum = {};
  float count = 0;
  for_each_sample(square, [&](int x, int y) {
    sum += colour_of(frame, x, y);
    count++;
  });
  return sum / count;
}

ruk_rect with_border(ruk_rect part, int width, ruk_size image) {
  return cut_to({part.x - width, part.y - width, part.width + 2 * width, part.height + 2 * width},
                image);
}

// The frame in squares of blocks, some of which belong to something that has moved. It tests false
// without memory.
class moving_squares {
 public:
  enum kind : uint8_t { still, faint, doubtful, asked, moved, sure };

  // The rule tells whether a square surely has moved, is doubtful, faintly so, or still.
  template <class Rule>
  moving_squares(ruk_size map, const Rule& kind_of)
      : squares(cut(map)),
        kinds(qz_lx_roi_grid_dims(map, squares.tile)),
        list(new_array<ruk_point>(squares.count())) {
    if (!*this) return;
    // Near its edges the dark frame may not show the scene, so nothing there is sure.
    const ruk_point edge = {kinds.width / 16, kinds.height / 16};
    for_each([&](ruk_point at) {
      const bool is_inside = at.x >= edge.x && at.x < kinds.width - edge.x && at.y >= edge.y &&
                             at.y < kinds.height - edge.y;
      kinds[at.y][at.x] = std::min(kind_of(square(at)), is_inside ? sure : doubtful);
    });
  }

  explicit operator bool() const { return kinds && list; }

  // Doubtful squares that touch have moved together or not at all. Their outline is where they meet
  // still or faint ones. For each side of it, the rule tells from the square there and one beyond
  // it how much speaks for motion; less than 0 speaks against it. Afterwards, the faint squares are
  // doubtful, too: the next time they join the regions that have stayed.
  template <class Rule>
  void settle_regions(const Rule& evidence) {
    for (int row = 0; row < kinds.height; row++) {
      for (int column = 0; column < kinds.width; column++) {
        if (kinds[row][column] != doubtful) continue;
        const std::span region = take_region({column, row});
        if (!has_moved(region, evidence)) continue;
        for (const auto [x, y] : region) kinds[y][x] = moved;
      }
    }
    for (int row = 0; row < kinds.height; row++) {
      for (kind& here : std::span(kinds[row], kinds.width)) {
        if (here == faint || here == asked) here = doubtful;
      }
    }
  }

  // Calls body(square, whether it has moved as a whole) for those that have and all beside them.
  template <class Body>
  void for_each_moved(const Body& body) const {
    for_each([&](ruk_point at) {
      if (surest_near(at, 1) >= moved) body(square(at), kinds[at.y][at.x] >= moved);
    });
  }

 private:
  // Into 200 to 300 along the longer side, fewer if the frame is small. One block alone is noisy.
  static tile_grid cut(ruk_size map) {
    const int side = std::max({2, map.width / 200, map.height / 200});
    return {map, {side, side}};
  }

  template <class Body>
  void for_each(const Body& body) const {
    platform::parallel_each(kinds.height, [&](int row) {
      for (int column = 0; column < kinds.width; column++) body(ruk_point{column, row});
    });
  }

  ruk_rect square(ruk_point at) const { return squares[at.y * kinds.width + at.x]; }

  ruk_rect around(ruk_point at, int reach) const {
    return with_border({at.x, at.y, 1, 1}, reach, kinds.size());
  }

  kind surest_near(ruk_point at, int reach) const {
    const ruk_rect part = around(at, reach);
    kind surest = still;
    for (int y = part.y; y < part.y + part.height; y++) {
      const kind* const first = kinds[y] + part.x;
      surest = std::max(surest, *std::max_element(first, first + part.width));
    }
    return surest;
  }

  bool is_still(ruk_point at) const {
    return at.x >= 0 && at.x < kinds.width && at.y >= 0 && at.y < kinds.height &&
           kinds[at.y][at.x] <= faint;
  }

  // Lists a doubtful square and all that touch it or each other, which count as asked from then on.
  std::span<const ruk_point> take_region(ruk_point first) {
    int count = 0;
    const auto take = [&](ruk_point at) {
      if (kinds[at.y][at.x] != doubtful) return;
      kinds[at.y][at.x] = asked;
      list[count++] = at;
    };
    take(first);
    for (int i = 0; i < count; i++) {
      const ruk_rect part = around(list[i], 1);
      for (int y = part.y; y < part.y + part.height; y++) {
        for (int x = part.x; x < part.x + part.width; x++) take({x, y});
      }
    }
    return {list.get(), size_t(count)};
  }

  // A region has moved if it lies near something that surely has, and if its outline speaks for it
  // or there is none.
  template <class Rule>
  bool has_moved(std::span<const ruk_point> region, const Rule& evidence) const {
    const int reach = std::max(kinds.width, kinds.height) / 16 + 1;
    const auto is_near = [&](ruk_point at) { return surest_near(at, reach) == sure; };
    if (std::ranges::none_of(region, is_near)) return false;
    float sum = 0;
    for (const ruk_point at : region) {
      for (const auto [x, y] : {ruk_point{1, 0}, {0, 1}, {-1, 0}, {0, -1}}) {
        const ruk_point next = {at.x + x, at.y + y}, after = {next.x + x, next.y + y};
        if (!is_still(next)) continue;
        // The next square may hold some of both.
        sum += evidence(square(at), square(is_still(after) ? after : next));
      }
    }
    return sum >= 0;
  }

  tile_grid squares;
  owned_plane<kind> kinds;
  owned_array<ruk_point> list;
};

// White clothes before a white wall seem to stand still, and so does whoever has left that wall.
// But a face or a shadow is seldom white. So near what has surely moved, a colour that is a little
// unusual tells, unless it fills no square, like the details in the view from a window.
bool ask_neighbours(const frame_pair& frames, const usual_colours& usual,
                    const ghost_maps<uint8_t>& raw) {
  // Both rules are for what the reference shows white, or nearly.
  const auto surely = [&](int x, int y) {
    return raw.has_colour[y][x] == 0 && raw.reliability[y][x] == 255 &&
           (raw.luma[y][x] != 0 || raw.chroma[y][x] != 0);
  };
  const auto cannot_tell = [&](int x, int y) {
    return raw.has_colour[y][x] == 0 && raw.reliability[y][x] == 0;
  };
  const auto is_unusual = [&](int x, int y, float spreads) {
    return usual.is_unusual(frames, x, y, {4, spreads});
  };
  const auto kind_of = [&](ruk_rect square) {
    // What is right around it must have moved, too. Less takes clouds beside the sun for motion.
    const ruk_rect larger = with_border(square, square.width / 4 + 1, raw.luma.size());
    if (holds_for(larger, surely)) return moving_squares::sure;
    const auto differs = [&](float spreads) {
      return holds_for(square, [&](int x, int y) {
        return surely(x, y) || (cannot_tell(x, y) && is_unusual(x, y, spreads));
      });
    };
    return differs(1)      ? moving_squares::doubtful
           : differs(0.5f) ? moving_squares::faint
                           : moving_squares::still;
  };
  moving_squares found(raw.luma.size(), kind_of);
  if (!found) return false;

  // What has moved ends in one frame alone. The shade of a wall ends in neither, and a picture on
  // it in both. Half of what is unusual must end: clothes may be as white as what is beside them.
  // Parts of them may be too faint to join the rest. Then most must end.
  for (const float part : {0.5f, 0.8f}) {
    found.settle_regions([&](ruk_rect square, ruk_rect beyond) {
      const colour reference = mean_colour(frames.reference, square);
      const colour dark = mean_colour(frames.other, square);
      const float unusual = distance(dark, usual.at(square.x, square.y, reference));
      // The edge of a picture differs in contrast between the frames. So whatever is clear counts
      // alike, which begins at twice what is unusual.
      const auto step = [&](yuv_planes<const uint8_t> frame, colour here) {
        return std::min(distance(here, mean_colour(frame, beyond)), 2 * unusual);
      };
      const float ends = std::abs(step(frames.other, dark) - step(frames.reference, reference));
      return std::min(ends, unusual) - part * unusual;
    });
  }

  // A square beside what has moved may hold a part of it, even if its own region stays. There each
  // block tells for itself.
  found.for_each_moved([&](ruk_rect square, bool as_a_whole) {
    for (int y = square.y; y < square.y + square.height; y++) {
      for (int x = square.x; x < square.x + square.width; x++) {
        if (!cannot_tell(x, y)) continue;
        if (as_a_whole || is_unusual(x, y, 1)) mark_as_moved(raw, x, y);
      }
    }
  });
  return true;
}

}  // namespace

bool settle_doubts(const frame_pair& frames, const usual_colours& usual,
                   const ghost_maps<uint8_t>& raw) {
  ask_usual_colours(frames, usual, raw);
  return ask_neighbours(frames, usual, raw);
}

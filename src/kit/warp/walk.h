// The one loop of all warps: a map gives the source positions of each row's span, a clip rule
// admits them, and a sampler makes their pixels.
#pragma once

#include "kit/core/level.h"
#include "kit/core/rows.h"
#include "kit/warp/maps.h"
#include "kit/warp/outline.h"
#include "kit/warp/samplers.h"

namespace LEVEL {
namespace {

// With `tests`, a pixel keeps its value unless its position is a number inside `window`.
struct clip_rule {
  bool tests;
  box window;

  template <class Position>
  bool admits(Position x, Position y) const {
    return !tests || (x >= Position(window.left) && x <= Position(window.right) &&
                      y >= Position(window.top) && y <= Position(window.bottom));
  }
};

struct source {
  rows<const uint8_t> pixels;
  ruk_point last;  // the last column and row that a tap may lie in
  clip_rule clip;
};

struct destination {
  rows<uint8_t> pixels;
  span ys;
  const span* spans;  // one for each of the rows `ys`
};

// Makes the pixels of a batch from `begin` up to `end`.
template <class Sampler>
void sample_each(const source src, const batch<typename Sampler::position>& positions, uint8_t* to,
                 int begin, int end) {
  for (int i = begin; i < end; i++) {
    if (!src.clip.admits(positions.x[i], positions.y[i])) continue;
    const auto across = Sampler::place(positions.x[i], src.last.x);
    const auto down = Sampler::place(positions.y[i], src.last.y);
    const tap_rows corner(src.pixels[down.first] + across.first, src.pixels.step);
    to[i] = Sampler::blend(corner, across.weights, down.weights);
  }
}

// The two steps of a batch. avx2.h overloads them where speed matters.
template <class Map, class Position>
void locate(Map& mapping, batch<Position>& positions) {
  mapping.locate(positions);
}

template <class Sampler>
void sample(Sampler, const source& src, const batch<typename Sampler::position>& positions,
            uint8_t* to) {
  sample_each<Sampler>(src, positions, to, 0, positions.count);
}

template <class Map, class Sampler>
void walk(const source& src, const destination& dst, const transform& to_source) {
  Map mapping(to_source, dst.ys.first);
  batch<typename Sampler::position> positions;
  for (ptrdiff_t y = dst.ys.first; y <= dst.ys.last; y++) {
    const span xs = dst.spans[y - dst.ys.first];
    mapping.start(xs);
    for (ptrdiff_t x = xs.first; x <= xs.last; x += positions.capacity) {
      positions.count = int(min<ptrdiff_t>(xs.last - x + 1, positions.capacity));
      locate(mapping, positions);
      sample(Sampler(), src, positions, dst.pixels[y] + x);
    }
    mapping.next_row();
  }
}

}  // namespace
}  // namespace LEVEL

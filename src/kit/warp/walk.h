// The one loop of all warps: a map gives the source positions of each row's span, a clip rule
// admits them, and a sampler makes their pixels.
#pragma once

#include "kit/core/level.h"
#include "kit/core/rows.h"
#include "kit/warp/maps.h"
#include "kit/warp/polygon.h"
#include "kit/warp/samplers.h"

namespace LEVEL {
namespace {

using namespace warp;

// With `tests`, a pixel keeps its value unless its position is a number inside `window`.
struct clip_rule {
  bool tests;
  box window;

  template <class Position>
  bool admits(Position x, Position y) const {
    return !tests || (x >= Position(window.left) && x <= Position(window.right) &&
                      y >= Position(window.top) && y <= Position(window.bottom));
  }

  // The other way round, except that a position that is not a number is let pass.
  template <class Position>
  bool excludes(Position x, Position y) const {
    return tests && (x < Position(window.left) || x > Position(window.right) ||
                     y < Position(window.top) || y > Position(window.bottom));
  }
};

// Rows is `rows` where the image has one channel and the compiler is to know it. One channel of
// several is a `channel_rows`.
template <class T, template <class> class Rows = rows>
struct source {
  Rows<const T> pixels;
  ruk_point last;  // the last column and row that a tap may lie in
  clip_rule clip;
};

template <class T, template <class> class Rows = rows>
struct destination {
  Rows<T> pixels;  // from the first of the rows `ys` on
  span ys;
  const span* spans;  // one for each of these rows
};

// Makes the pixels of a batch from `begin` up to `end`. All taps are found first, in a loop that is
// vectorised.
template <class Sampler, class Source, class Row>
void sample_each(Sampler sampler, const Source src,
                 const batch<typename Sampler::position>& positions, Row to, int begin, int end) {
  const auto admits = [&](int i) { return src.clip.admits(positions.x[i], positions.y[i]); };
  // Clipped pixels lie at the ends, mostly. There finding taps would take time, and may trap.
  int first = begin, last = end - 1;
  if (src.clip.tests) {
    while (first <= last && !admits(first)) first++;
    while (first <= last && !admits(last)) last--;
    if (first > last) return;
  }
  constexpr int capacity = batch<typename Sampler::position>::capacity;
  int x[capacity], y[capacity];
  decltype(sampler.place(0, 0, *x)) across[capacity], down[capacity];
  for (int i = first; i <= last; i++) {
    across[i] = sampler.place(positions.x[i], src.last.x, x[i]);
    down[i] = sampler.place(positions.y[i], src.last.y, y[i]);
  }
  for (int i = begin; i < end; i++) {
    if (!admits(i)) continue;
    const decltype(src.pixels) corner(src.pixels[y[i]] + x[i], src.pixels.step);
    to[i] = sampler.blend(corner, across[i], down[i]);
  }
}

// The two steps of a batch. avx2.h overloads them where speed matters, and a sampler may overload
// the second where a pixel depends on its place in the span.
template <class Map, class Position>
void locate(Map& mapping, batch<Position>& positions) {
  mapping.locate(positions);
}

template <class Sampler, class Source, class Row>
void sample(Sampler sampler, const Source& src, const batch<typename Sampler::position>& positions,
            Row to) {
  sample_each(sampler, src, positions, to, 0, positions.count);
}

// Where one channel of 16u or 32f is weighted, the last pixel of a span is made columns first.
template <class T, class Source, class Row>
void sample(linear_weighted<T, float> sampler, const Source& src, const batch<float>& positions,
            Row to) {
  const int others = positions.count - (positions.ends_span && !src.clip.tests);
  sample_each(sampler, src, positions, to, 0, others);
  sampler.columns_first = true;
  sample_each(sampler, src, positions, to, others, positions.count);
}

template <class Map, class Sampler, class Source, class Destination>
void walk(Sampler sampler, const Source& src, const Destination& dst, const transform& to_source) {
  Map mapping(to_source, dst.ys.first);
  batch<typename Sampler::position> positions;
  for (ptrdiff_t row = 0; row < length(dst.ys); row++) {
    const span xs = dst.spans[row];
    mapping.start(xs);
    for (ptrdiff_t x = xs.first; x <= xs.last; x += positions.capacity) {
      positions.count = int(min<ptrdiff_t>(xs.last - x + 1, positions.capacity));
      positions.ends_span = x + positions.count > xs.last;
      locate(mapping, positions);
      sample(sampler, src, positions, dst.pixels[row] + x);
    }
    mapping.next_row();
  }
}

}  // namespace
}  // namespace LEVEL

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

// An image that is given by the address of its pixels, or by those of its planes. Rows is `rows`
// where there is one channel and the compiler is to know it, and else `channel_rows`.
template <class T, template <class> class Rows>
struct image {
  std::conditional_t<std::is_const_v<T>, const void*, void*> address;
  int step;

  Rows<T> operator[](channel of) const { return find_channel<T>(address, step, of); }
};

template <class T, template <class> class Rows = rows>
struct source {
  image<const T, Rows> pixels;
  layout form;     // of both images
  ruk_point last;  // the last column and row that a tap may lie in
  clip_rule clip;

  int channels() const { return std::is_same_v<Rows<T>, rows<T>> ? 1 : form.channels; }
};

template <class T, template <class> class Rows = rows>
struct destination {
  image<T, Rows> pixels;  // from the first of the rows `ys` on
  span ys;
  const span* spans;  // one for each of these rows
};

// Runs body(sampler, from, to) for each channel. The sampler is told which it is, `from` are its
// rows in the source, and `to` is where the batch goes.
template <class Sampler, class Source, class Destination, class Position, class Body>
void each_channel(Sampler sampler, const Source& src, const Destination& dst,
                  const batch<Position>& positions, Body body) {
  for (channel of = {src.form, 0}; of.index < src.channels(); of.index++) {
    if constexpr (requires { sampler.of; }) sampler.of = of;
    body(sampler, src.pixels[of], dst.pixels[of][positions.row] + positions.column);
  }
}

// The first taps of some pixels along both axes, and the weights.
template <class Weights>
struct taps {
  const int *x, *y;
  const Weights *across, *down;
};

// Makes the pixels from `i` on in groups, as far as they fill these, and returns where that ends.
// avx2.h overloads it where speed matters.
template <class Sampler, class Weights, class From, class To>
int blend_groups(Sampler, const taps<Weights>&, From, ruk_point, To, int i, int) {
  return i;
}

// Whether the rule keeps out a pixel from `begin` up to `end`. Not inlined into every warp.
template <class Position>
[[gnu::noinline]] bool clips_any(const clip_rule& clip, const batch<Position>& positions, int begin,
                                 int end) {
  int admitted = 0;
  for (int i = begin; i < end; i++) admitted += clip.admits(positions.x[i], positions.y[i]);
  return admitted < end - begin;
}

// Makes the pixels of a batch from `begin` up to `end`. All taps are found first, in a loop that is
// vectorised, and serve every channel.
template <class Sampler, class Source, class Destination>
void sample_each(Sampler sampler, const Source& src, const Destination& dst,
                 const batch<typename Sampler::position>& positions, int begin, int end) {
  const ruk_point last = src.last;
  clip_rule clip = src.clip;
  const auto admits = [&](int i) { return clip.admits(positions.x[i], positions.y[i]); };
  if (clip.tests) {
    // Clipped pixels lie at the ends, mostly. There finding taps would take time, and may trap.
    while (begin < end && !admits(begin)) begin++;
    while (begin < end && !admits(end - 1)) end--;
    // If none lies between them, no pixel needs a test of its own. Wide registers soon tell.
    if (has_wide_integers) clip.tests = clips_any(clip, positions, begin, end);
  }
  constexpr int capacity = batch<typename Sampler::position>::capacity;
  int x[capacity], y[capacity];
  decltype(sampler.place(0, 0, *x)) across[capacity], down[capacity];
  for (int i = begin; i < end; i++) {
    across[i] = sampler.place(positions.x[i], last.x, x[i]);
    down[i] = sampler.place(positions.y[i], last.y, y[i]);
  }
  each_channel(sampler, src, dst, positions, [&](auto sampler, auto from, auto to) {
    int i = begin;
    if (!clip.tests) i = blend_groups(sampler, taps{x, y, across, down}, from, last, to, i, end);
    for (; i < end; i++) {
      if (!admits(i)) continue;
      const decltype(from) corner(from[y[i]] + x[i], from.step);
      to[i] = sampler.blend(corner, across[i], down[i]);
    }
  });
}

// The two steps of a batch. avx2.h overloads them where speed matters, and a sampler may overload
// the second where a pixel depends on its place in the span.
template <class Map, class Position>
void locate(Map& mapping, batch<Position>& positions) {
  mapping.locate(positions);
}

template <class Sampler, class Source, class Destination>
void sample(Sampler sampler, const Source& src, const Destination& dst,
            const batch<typename Sampler::position>& positions) {
  sample_each(sampler, src, dst, positions, 0, positions.count);
}

// Where one channel of 16u or 32f is weighted, the last pixel of a span is made columns first.
template <class T, class Source, class Destination>
void sample(linear_weighted<T, float> sampler, const Source& src, const Destination& dst,
            const batch<float>& positions) {
  const int others = positions.count - (positions.ends_span && !src.clip.tests);
  sample_each(sampler, src, dst, positions, 0, others);
  sampler.columns_first = true;
  sample_each(sampler, src, dst, positions, others, positions.count);
}

template <class Map, class Sampler, class Source, class Destination>
void walk(Sampler sampler, const Source& src, const Destination& dst, const transform& to_source) {
  Map mapping(to_source, dst.ys.first);
  batch<typename Sampler::position> positions;
  for (positions.row = 0; positions.row < length(dst.ys); positions.row++) {
    const span xs = dst.spans[positions.row];
    mapping.start(xs);
    for (ptrdiff_t x = xs.first; x <= xs.last; x += positions.capacity) {
      positions.column = x;
      positions.count = int(min<ptrdiff_t>(xs.last - x + 1, positions.capacity));
      positions.ends_span = x + positions.count > xs.last;
      locate(mapping, positions);
      sample(sampler, src, dst, positions);
    }
    mapping.next_row();
  }
}

}  // namespace
}  // namespace LEVEL

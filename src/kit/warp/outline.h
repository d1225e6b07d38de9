// From the outline of a warp's result to pixels: the span that it covers in each row, and the
// blending of its slanted edges. Whatever the outline, no pixel outside its region is named.
#pragma once

#include "kit/core/level.h"
#include "kit/core/rows.h"
#include "kit/warp/channel.h"
#include "kit/warp/maps.h"
#include "kit/warp/transform.h"

namespace LEVEL {
namespace {

// A convex polygon that was clipped to a region of the destination.
struct outline {
  polygon shape;
  winding direction;
  box region;
};

// The integers from `from` to `to` that lie between the integers `low` and `high` too.
span integers_between(double from, double to, double low, double high) {
  return {int32_t(__builtin_ceil(confine(from, low, high + 1))),
          int32_t(__builtin_floor(confine(to, low - 1, high)))};
}

span columns_between(double left, double right, const box& region) {
  return integers_between(left, right, region.left, region.right);
}

span rows_between(double top, double bottom, const box& region) {
  return integers_between(top, bottom, region.top, region.bottom);
}

// The rows that an outline covers; none if it lies between two rows or between two columns.
span rows_of(const outline& covered) {
  const box bounds = bounds_of(covered.shape);
  if (length(columns_between(bounds.left, bounds.right, covered.region)) <= 0) return {0, -1};
  return rows_between(bounds.top, bounds.bottom, covered.region);
}

// Follows one flank of a polygon down from its top vertex, `stride` vertices at a time, and calls
// cross_row(y, x) with the place where it crosses each of the rows `ys`.
template <class Crossing>
void follow_flank(const polygon& shape, int stride, span ys, Crossing cross_row) {
  int at = 0;
  for (int i = 1; i < shape.count; i++) {
    if (shape.vertices[i].y < shape.vertices[at].y) at = i;
  }
  ptrdiff_t y = ys.first;
  for (int edge = 0; edge < shape.count; edge++) {
    const vertex from = shape.vertices[at];
    at = (at + stride + shape.count) % shape.count;
    const vertex to = shape.vertices[at];
    if (to.y == from.y) continue;
    const double slope = (to.x - from.x) / (to.y - from.y);
    for (; y <= ys.last && y <= to.y; y++) cross_row(y, multiply_add(y - from.y, slope, from.x));
  }
}

// Finds for each of the rows `ys` the pixels whose centres lie inside the outline or on it.
void scan(const outline& covered, span ys, span* spans) {
  // A flank that passes a pixel centre as closely as this still takes it in.
  constexpr double tolerance = 1e-13;
  const auto& [shape, direction, region] = covered;
  const int rightward = direction == winding::clockwise ? 1 : -1;

  // This stands where the polygon is flat and has no flanks.
  const double one_end = shape.vertices[0].x;
  const double other_end = shape.vertices[1 % shape.count].x;
  spans[0] = columns_between(min(one_end, other_end), max(one_end, other_end), region);

  follow_flank(shape, -rightward, ys, [&](ptrdiff_t y, double x) {
    double first = __builtin_ceil(x);
    if ((x + 1) - first < tolerance) first--;
    spans[y - ys.first].first = int32_t(confine(first, region.left, region.right + 1));
  });
  follow_flank(shape, rightward, ys, [&](ptrdiff_t y, double x) {
    double last = __builtin_floor(x);
    if ((1 - x) + last < tolerance) last++;
    spans[y - ys.first].last = int32_t(confine(last, region.left - 1, region.right));
  });
}

template <class T>
T mix(T outer, double outer_weight, T inner, double inner_weight) {
  constexpr double half = std::is_integral_v<T> ? 0.5 : -0.0;  // minus zero leaves a sum as it is
  if (!fuses) return T(outer * outer_weight + inner * inner_weight + half);
  const double outer_part = multiply_add<double>(outer, outer_weight, half);
  return T(multiply_add<double>(inner, inner_weight, outer_part));
}

// In each row that a steep edge crosses between two pixels, the outer one takes on the more of the
// inner one, the nearer the edge is to it. `pixel(x, y)` is the value of a pixel.
template <class T, class Pixel>
void smooth_steep_edge(vertex from, vertex to, bool clockwise, const box& region, Pixel pixel) {
  const vertex run = to - from;
  if (run.x == 0) return;
  const double slope = run.x / run.y;
  const bool inside_is_left = clockwise == (run.y > 0);
  const span ys = rows_between(min(from.y, to.y), max(from.y, to.y), region);
  for (ptrdiff_t y = ys.first; y <= ys.last; y++) {
    const double x = multiply_add(y - from.y, slope, from.x);
    const double left = __builtin_floor(x);
    const double right = __builtin_ceil(x);
    if (!(region.left <= left && left < right && right <= region.right)) continue;
    const double inner = inside_is_left ? left : right;
    const double outer = inside_is_left ? right : left;
    element<T>& blended = pixel(ptrdiff_t(outer), y);
    blended = mix<T>(blended, __builtin_fabs(x - outer), pixel(ptrdiff_t(inner), y),
                     __builtin_fabs(x - inner));
  }
}

template <class T>
void smooth_edges(channel_rows<T> dst, const outline& covered) {
  const auto& [shape, direction, region] = covered;
  if (shape.count < 3) return;
  const bool clockwise = direction == winding::clockwise;
  for (int i = 0; i < shape.count; i++) {
    const vertex from = shape.vertices[i];
    const vertex to = shape.vertices[(i + 1) % shape.count];
    if (__builtin_fabs(to.y - from.y) > __builtin_fabs(to.x - from.x)) {
      smooth_steep_edge<T>(from, to, clockwise, region,
                           [=](ptrdiff_t x, ptrdiff_t y) -> element<T>& { return dst[y][x]; });
    } else {
      // A flat edge is a steep one of the transposed image.
      smooth_steep_edge<T>({from.y, from.x}, {to.y, to.x}, !clockwise,
                           {region.top, region.left, region.bottom, region.right},
                           [=](ptrdiff_t y, ptrdiff_t x) -> element<T>& { return dst[y][x]; });
    }
  }
}

// The same for every channel of an image, alpha too.
template <class T>
void smooth_channels(void* dst, int step, layout pixels, const outline& covered) {
  for (int i = 0; i < max(pixels.channels, pixels.stride); i++) {
    smooth_edges(find_channel<T>(dst, step, {pixels, i}), covered);
  }
}

}  // namespace
}  // namespace LEVEL

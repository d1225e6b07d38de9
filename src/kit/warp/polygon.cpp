// A polygon is clipped side by side: at the top, the bottom, the left and the right.
#include "kit/warp/polygon.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <span>

namespace warp {
namespace {

// Cuts polygons down to upright boxes, and builds, measures and compares both. Clipping first
// takes the bounds of the polygon, which settle the cases wholly outside or inside the box and
// otherwise choose the sides to cut at. Each cut makes a new polygon from the last one, and no
// state outlives a call. Snapping and the removal of repeats come after all cuts, as they need the
// final neighbours of a vertex.
constexpr axis x_axis = &vertex::x;
constexpr axis y_axis = &vertex::y;

std::span<const vertex> vertices_of(const polygon& shape) {
  return {shape.vertices, size_t(shape.count)};
}

// Only a polygon that rounding has bent out of convexity can run out of room.
void append(polygon& shape, vertex next) {
  if (shape.count < polygon::capacity) shape.vertices[shape.count++] = next;
}

// One side of a box: the line on which the coordinate `across` is `border`.
struct side {
  axis across, along;
  double border;
  double inward;  // 1 if the box lies towards greater values, else -1
};

// Walks the edges in order, adding an edge's crossing before its end, which keeps the direction of
// travel. An empty shape stays empty.
polygon cut_at(const polygon& shape, const side& line) {
  const auto [across, along, border, inward] = line;
  polygon kept = {};
  for (int i = 0; i < shape.count; i++) {
    const vertex& from = shape.vertices[i];
    const vertex& to = shape.vertices[(i + 1) % shape.count];
    // Negative means outside: for a right side at 10, x = 13 gives (13 - 10) * -1 = -3.
    const double from_depth = (from.*across - border) * inward;
    const double to_depth = (to.*across - border) * inward;
    // Both signs are strict, so a vertex on the border is kept once, as an end, without a crossing
    // beside it.
    if ((from_depth < 0 && to_depth > 0) || (from_depth > 0 && to_depth < 0)) {
      // From (8, 0) to (14, 3) with the border x = 10, run is 2 * 3 = 6, and 6 / 6 + 0 puts the
      // crossing at (10, 1).
      const double run = (border - from.*across) * (to.*along - from.*along);
      vertex crossing;
      // Assigned rather than computed, so that snap_to() can compare with ==.
      crossing.*across = border;
      crossing.*along = run / (to.*across - from.*across) + from.*along;
      append(kept, crossing);
    }
    if (to_depth >= 0) append(kept, to);
  }
  return kept;
}

// Neighbouring doubles of one sign have neighbouring bit patterns. Adding 2 takes differences of
// -2 to 2 to 0 to 4; -3 wraps around to a huge unsigned number and fails.
bool within_two_last_places(double a, double b) {
  return std::bit_cast<uint64_t>(a) - std::bit_cast<uint64_t>(b) + 2 <= 4;
}

// Puts a vertex back on a side from which rounding has moved it: its neighbours lie on that side,
// and it is level with one of them.
void snap_to(const side& line, const vertex& before, vertex& middle, const vertex& after) {
  const auto [across, along, border, inward] = line;
  const bool between = before.*across == border && after.*across == border;
  const bool level = middle.*along == before.*along || middle.*along == after.*along;
  if (between && level && within_two_last_places(middle.*across, border)) middle.*across = border;
}

// Compares only neighbours in the list, so a last vertex equal to the first stays.
void drop_repeated_vertices(polygon& shape) {
  const auto same = [](vertex a, vertex b) { return a.x == b.x && a.y == b.y; };
  shape.count =
      int(std::unique(shape.vertices, shape.vertices + shape.count, same) - shape.vertices);
}

}  // namespace

// Columns 2 to 6 come from x = 2 and width 5. The sums are made in double, where they cannot
// overflow an int.
box box_of(ruk_rect region) {
  const double left = region.x;
  const double top = region.y;
  return {left, top, left + region.width - 1, top + region.height - 1};
}

polygon quadrangle(const double corners[4][2]) {
  polygon shape = {};
  for (int i = 0; i < 4; i++) append(shape, {corners[i][0], corners[i][1]});
  return shape;
}

polygon corners_of(const box& area) {
  const auto [left, top, right, bottom] = area;
  return {4, {{left, top}, {right, top}, {right, bottom}, {left, bottom}}};
}

bool is_finite(const polygon& shape) {
  return std::ranges::all_of(vertices_of(shape),
                             [](vertex v) { return std::isfinite(v.x) && std::isfinite(v.y); });
}

box bounds_of(const polygon& shape) {
  box bounds = {INFINITY, INFINITY, -INFINITY, -INFINITY};
  for (const auto [x, y] : vertices_of(shape)) {
    // The order of arguments matters: std::min and std::max return the first when the second is
    // not a number.
    bounds.left = std::min(bounds.left, x);
    bounds.top = std::min(bounds.top, y);
    bounds.right = std::max(bounds.right, x);
    bounds.bottom = std::max(bounds.bottom, y);
  }
  return bounds;
}

bool contains(const box& outer, const box& inner) {
  return inner.left >= outer.left && inner.top >= outer.top && inner.right <= outer.right &&
         inner.bottom <= outer.bottom;
}

// Boxes that share just an edge or a corner are not apart.
bool are_apart(const box& one, const box& other) {
  return one.left > other.right || one.top > other.bottom || one.right < other.left ||
         one.bottom < other.top;
}

polygon clip(const polygon& shape, const box& area) {
  const box bounds = bounds_of(shape);
  if (!is_finite(shape) || are_apart(bounds, area)) return {};
  if (contains(area, bounds)) return shape;

  const side top = {y_axis, x_axis, area.top, 1};
  const side bottom = {y_axis, x_axis, area.bottom, -1};
  const side left = {x_axis, y_axis, area.left, 1};
  const side right = {x_axis, y_axis, area.right, -1};
  polygon kept = shape;
  // The bounds of the uncut shape serve all four tests, since a cut adds no new extent beyond
  // rounding.
  if (bounds.top < area.top) kept = cut_at(kept, top);
  if (bounds.bottom > area.bottom) kept = cut_at(kept, bottom);
  if (bounds.left < area.left) kept = cut_at(kept, left);
  if (bounds.right > area.right) kept = cut_at(kept, right);
  // Products of huge coordinates can overflow in a cut, as 1e200 * 1e200 does.
  if (!is_finite(kept)) return {};

  for (int i = 1; i < kept.count; i++) {
    for (const side& line : {left, right, top, bottom}) {
      snap_to(line, kept.vertices[i - 1], kept.vertices[i], kept.vertices[(i + 1) % kept.count]);
    }
  }
  // Snapping can make two neighbours equal, so this comes last.
  drop_repeated_vertices(kept);
  return kept;
}

}  // namespace warp

// Boxes and convex polygons in the plane of an image, and the clipping of the one by the other.
#pragma once

#include "kit/core/types.h"

namespace warp {

struct vertex {
  double x, y;
};

// One of the two coordinates, for code that treats rows and columns alike.
using axis = double vertex::*;

// An upright rectangle; its sides belong to it.
struct box {
  double left, top, right, bottom;
};

struct polygon {
  // A quadrangle that is clipped by two boxes has at most twelve vertices.
  static constexpr int capacity = 12;
  int count;
  vertex vertices[capacity];
};

// The box from the first pixel centre of a region to its last one.
box box_of(ruk_rect region);

polygon quadrangle(const double corners[4][2]);

// The corners of a box, clockwise from the top left one.
polygon corners_of(const box& area);

bool is_finite(const polygon& shape);

// The smallest box around all coordinates that are numbers.
box bounds_of(const polygon& shape);

bool contains(const box& outer, const box& inner);
bool are_apart(const box& one, const box& other);

// What lies inside `area` of a convex polygon, in the same direction of travel. Nothing remains of
// one that is not finite. Where vertices are huge, rounding may leave the result beside `area`.
polygon clip(const polygon& shape, const box& area);

}  // namespace warp

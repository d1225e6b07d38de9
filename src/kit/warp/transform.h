// The transforms of the warps: what they do to points and quadrangles, and how they are found from
// corners. The grouping of every sum decides its last bit, and with it which pixels are written.
#pragma once

#include "kit/core/level.h"
#include "kit/warp/maps.h"
#include "kit/warp/polygon.h"

namespace LEVEL {
namespace {

using namespace warp;

// a * b - c * d
double cross(double a, double b, double c, double d) { return multiply_add(a, b, -(c * d)); }

vertex operator-(vertex a, vertex b) { return {a.x - b.x, a.y - b.y}; }

enum class winding { none, clockwise, counterclockwise };

// Which way the corners run on the image. Only a finite, convex quadrangle without three corners in
// a line has a winding.
winding winding_of(const polygon& quad) {
  if (!is_finite(quad)) return winding::none;
  int right_turns = 0;
  int left_turns = 0;
  for (int i = 0; i < 4; i++) {
    const vertex in = quad.vertices[i] - quad.vertices[(i + 3) % 4];
    const vertex out = quad.vertices[(i + 1) % 4] - quad.vertices[i];
    const double turn = cross(in.x, out.y, in.y, out.x);
    right_turns += turn > 0;
    left_turns += turn < 0;
  }
  if (right_turns == 4) return winding::clockwise;
  return left_turns == 4 ? winding::counterclockwise : winding::none;
}

// One row of a transform at a point, summed from its constant on.
double row_at(const double row[3], vertex point) {
  return multiply_add(row[1], point.y, multiply_add(row[0], point.x, row[2]));
}

// Where an affine transform takes a point.
vertex carry(const transform& affine, vertex point) {
  return {row_at(affine.c[0], point), row_at(affine.c[1], point)};
}

enum class division { exact, by_reciprocal };

// Where a transform takes the corners of a box.
polygon map_corners(const transform& t, const box& area, division divide = division::exact) {
  polygon quad = corners_of(area);
  for (int i = 0; i < 4; i++) {
    const vertex corner = quad.vertices[i];
    const auto at_corner = [&](const double row[3]) {
      if (fuses) return row_at(row, corner);
      return row[0] * corner.x + row[1] * corner.y + row[2];
    };
    const double w = at_corner(t.c[2]);
    const auto over_w = [&](double n) { return divide == division::exact ? n / w : n * (1 / w); };
    quad.vertices[i] = {over_w(at_corner(t.c[0])), over_w(at_corner(t.c[1]))};
  }
  return quad;
}

// Whether a transform takes some point of a box to infinity. Then the mapped corners bound nothing.
bool reaches_horizon(const transform& t, const box& area) {
  const polygon quad = corners_of(area);
  int ahead = 0;
  int behind = 0;
  for (int i = 0; i < 4; i++) {
    const double w = row_at(t.c[2], quad.vertices[i]);
    ahead += w > 0;
    behind += w < 0;
  }
  return ahead < 4 && behind < 4;
}

// The inverse up to a factor, which changes no point.
transform adjugate(const transform& t) {
  transform result;
  for (int i = 0; i < 3; i++) {
    for (int j = 0; j < 3; j++) {
      const double* const upper = t.c[(j + 1) % 3];
      const double* const lower = t.c[(j + 2) % 3];
      const int left = (i + 1) % 3;
      const int right = (i + 2) % 3;
      result.c[i][j] = cross(upper[left], lower[right], upper[right], lower[left]);
    }
  }
  return result;
}

transform affine_inverse(const transform& affine) {
  const auto& c = affine.c;
  const double reciprocal = 1 / (c[0][0] * c[1][1] - c[0][1] * c[1][0]);
  transform inverse = adjugate(affine);
  for (int i = 0; i < 2; i++) {
    for (double& entry : inverse.c[i]) entry *= reciprocal;
  }
  inverse.c[2][2] = 1;
  return inverse;
}

// The affine transform that takes the first three corners of one quadrangle to those of another.
transform affine_between(const polygon& from, const polygon& to) {
  const vertex* const p = from.vertices;
  const vertex* const q = to.vertices;
  const vertex first = p[1] - p[0];
  const vertex second = p[2] - p[1];
  const double reciprocal = 1 / cross(first.x, second.y, second.x, first.y);
  const auto solve = [&](axis coordinate, double row[3]) {
    const double along_first = q[1].*coordinate - q[0].*coordinate;
    const double along_second = q[2].*coordinate - q[1].*coordinate;
    row[0] = cross(second.y, along_first, first.y, along_second) * reciprocal;
    row[1] = cross(first.x, along_second, second.x, along_first) * reciprocal;
    row[2] = multiply_add(-row[1], p[2].y, multiply_add(-row[0], p[2].x, q[2].*coordinate));
  };
  transform result = {{{}, {}, {0, 0, 1}}};
  solve(&vertex::x, result.c[0]);
  solve(&vertex::y, result.c[1]);
  return result;
}

// The transform that takes (0, 0), (1, 0), (1, 1) and (0, 1) to the corners of a quadrangle.
transform from_unit_square(const polygon& quad) {
  const vertex* const p = quad.vertices;
  const vertex down = p[2] - p[1];
  const vertex back = p[3] - p[2];
  const vertex skew = down - (p[3] - p[0]);  // zero for a parallelogram
  const double reciprocal = 1 / cross(back.x, down.y, down.x, back.y);
  const double g = cross(back.y, skew.x, back.x, skew.y) * reciprocal;
  const double h = cross(down.y, skew.x, down.x, skew.y) * reciprocal;
  return {{
      {multiply_add(g, p[1].x, p[1].x - p[0].x), multiply_add(h, p[3].x, p[3].x - p[0].x), p[0].x},
      {multiply_add(g, p[1].y, p[1].y - p[0].y), multiply_add(h, p[3].y, p[3].y - p[0].y), p[0].y},
      {g, h, 1},
  }};
}

// The transform that takes the four corners of one quadrangle to those of another.
transform perspective_between(const polygon& from, const polygon& to) {
  const transform first = adjugate(from_unit_square(from));
  const transform second = from_unit_square(to);
  transform product = {};
  for (int i = 0; i < 3; i++) {
    for (int j = 0; j < 3; j++) {
      double& sum = product.c[i][j];
      for (int k = 0; k < 3; k++) sum = multiply_add(second.c[i][k], first.c[k][j], sum);
    }
  }
  return product;
}

}  // namespace
}  // namespace LEVEL

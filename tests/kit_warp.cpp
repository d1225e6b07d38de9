// The warps: which pixels they write, with what, and what they refuse.
#include <xmmintrin.h>

#include <algorithm>
#include <array>
#include <cmath>

#include "kit_test.h"
#include "kit_warp.h"

namespace {

constexpr int interpolations[] = {ruk_interp_nearest, ruk_interp_linear, ruk_interp_cubic};
constexpr int smooth_linear = int(ruk_interp_linear | ruk_interp_smooth_edge);
constexpr double infinity = INFINITY;
constexpr double no_number = NAN;

// An image in a block of just its size, so that the sanitizer sees every stray access.
struct image {
  ruk_size size;
  std::vector<uint8_t> bytes;

  image(ruk_size size, uint8_t value) : size(size), bytes(size.width * size.height, value) {}
  image(ruk_size size, std::vector<uint8_t> values) : size(size), bytes(values) {}

  ruk_rect all() const { return {0, 0, size.width, size.height}; }
  // Rows are packed without padding, so the width is also the step.
  uint8_t at(int x, int y) const { return bytes[y * size.width + x]; }
  int count(uint8_t value) const { return int(std::ranges::count(bytes, value)); }
};

// Never 0, which tests keep for pixels that were not written.
image noise(dice& roll, ruk_size size) {
  image made(size, 0);
  for (uint8_t& byte : made.bytes) byte = uint8_t(roll.between(1, 255));
  return made;
}

// Spreads evenly over both signs: a roll of 5e8 with a limit of 5 gives 2.5, and a limit of 0
// always gives 0.
double up_to(dice& roll, double limit) { return limit * roll.between(-1e9, 1e9) / 1e9; }

struct quad {
  double corners[4][2];
};

// Goes clockwise from the top left as seen with y pointing down, the order in which every quad
// here lists its corners.
quad rectangle(double left, double top, double right, double bottom) {
  return {{{left, top}, {right, top}, {right, bottom}, {left, bottom}}};
}

struct matrix {
  double c[3][3];

  std::array<double, 2> operator()(double x, double y) const {
    // The third row is the divisor. It is 1 for an affine matrix; where it is 0 the position is
    // infinite or NaN, and holds() rejects both.
    const auto row = [&](int i) { return c[i][0] * x + c[i][1] * y + c[i][2]; };
    return {row(0) / row(2), row(1) / row(2)};
  }
  quad operator()(quad shape) const {
    for (auto& corner : shape.corners) std::ranges::copy((*this)(corner[0], corner[1]), corner);
    return shape;
  }
};

constexpr matrix identity = {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}};

matrix shift(double x, double y) { return {{{1, 0, x}, {0, 1, y}, {0, 0, 1}}}; }

// The order matters: tests use `kind >= affine_quad` to tell the warps that take corners from
// those that take coefficients.
enum warp_kind { affine_back, perspective_back, affine_quad, perspective_quad };
constexpr warp_kind all_kinds[] = {affine_back, perspective_back, affine_quad, perspective_quad};

bool is_affine(warp_kind kind) { return kind == affine_back || kind == affine_quad; }

// The identity with errors of up to `spread` in its linear part, and a shift.
matrix random_motion(dice& roll, warp_kind kind, double spread) {
  matrix motion = shift(up_to(roll, 5), up_to(roll, 5));
  for (int j = 0; j < 2; j++) {
    motion.c[0][j] += up_to(roll, spread);
    motion.c[1][j] += up_to(roll, spread);
    // These terms are multiplied by whole coordinates, so they are a thousand times smaller. With
    // a spread of 1.5 and a column of 50 they move the divisor by at most 0.075 from 1.
    if (!is_affine(kind)) motion.c[2][j] = up_to(roll, spread / 1000);
  }
  return motion;
}

// The arguments of any of the four warps.
struct call {
  const uint8_t* src;
  ruk_size src_size;
  int src_step;
  ruk_rect src_roi;
  uint8_t* dst;
  int dst_step;
  ruk_rect dst_roi;
  int interpolation;
  matrix back;
  // Changing `back` later does not move the quadrangles; cover() has to be called again for that.
  quad src_quad, dst_quad;

  // The quadrangles are the destination with a pixel to spare, and where `back` takes that.
  call(const image& from, image& to, matrix back, int interpolation = ruk_interp_linear)
      : src(from.bytes.data()),
        src_size(from.size),
        src_step(from.size.width),
        src_roi(from.all()),
        dst(to.bytes.data()),
        dst_step(to.size.width),
        dst_roi(to.all()),
        interpolation(interpolation),
        back(back) {
    // The last pixel centres lie at width - 1 and height - 1, so these edges run one pixel beyond
    // them.
    cover(rectangle(0, 0, to.size.width, to.size.height));
  }

  void cover(quad shape) {
    dst_quad = shape;
    src_quad = back(shape);
  }

  ruk_status run(warp_kind kind) const {
    const auto by_coefficients = [&](auto warp) {
      // All three rows are passed to the affine warp as well, though tests that leave its last row
      // at zero still expect success.
      return warp(src, src_size, src_step, src_roi, dst, dst_step, dst_roi, back.c, interpolation);
    };
    const auto by_corners = [&](auto warp) {
      return warp(src, src_size, src_step, src_roi, src_quad.corners, dst, dst_step, dst_roi,
                  dst_quad.corners, interpolation);
    };
    if (kind == affine_back) return by_coefficients(ruk_warp_affine_back_8u_c1);
    if (kind == perspective_back) return by_coefficients(ruk_warp_perspective_back_8u_c1);
    return by_corners(kind == affine_quad ? ruk_warp_affine_quad_8u_c1
                                          : ruk_warp_perspective_quad_8u_c1);
  }
};

// Runs body(cpu, kind) for each warp at every level.
template <class Body>
void for_every_warp(Body body) {
  at_every_level([&](ruk_cpu_column cpu) {
    for (warp_kind kind : all_kinds) {
      SCOPED_TRACE("warp " + std::to_string(kind));
      body(cpu, kind);
    }
  });
}

bool holds(ruk_rect roi, double x, double y) {
  // The bounds are the centres of the outermost pixels: a region of 8 columns from 0 holds 7 but
  // not 7.5. A NaN fails every comparison and is held nowhere.
  return x >= roi.x && x <= roi.x + roi.width - 1 && y >= roi.y && y <= roi.y + roi.height - 1;
}

ruk_rect random_region(dice& roll, ruk_size size) {
  const int x = roll.between(0, size.width / 4);
  const int y = roll.between(0, size.height / 4);
  // At most a quarter is cut from each side, so the region is never empty: of 10 columns at least
  // 10 - 2 - 2 = 6 remain.
  return {x, y, size.width - x - roll.between(0, size.width / 4),
          size.height - y - roll.between(0, size.height / 4)};
}

TEST(kit_warp, maps_the_corners_of_a_region) {
  // The corners are pixel centres, so columns 2 to 11 come from an x of 2 and a width of 10. A
  // coefficient error still fills in the corners, while a size error leaves them as they were.
  const struct {
    ruk_rect roi;
    matrix motion;
    ruk_status status;
    quad corners;
  } cases[] = {
      {{2, 3, 10, 5}, identity, rukStsNoErr, rectangle(2, 3, 11, 7)},
      {{0, 0, 21, 11}, {{{-1, 0, 0}, {0, 1, 0}, {0, 0, 1}}}, rukStsNoErr, rectangle(0, 0, -20, 10)},
      {{2, 3, 1, 5}, identity, rukStsCoeffErr, rectangle(2, 3, 2, 7)},
      {{0, 0, 5, 5}, shift(infinity, 0), rukStsCoeffErr, rectangle(infinity, 0, infinity, 4)},
      {{-1, 3, 10, 5}, identity, rukStsSizeErr, {}},
      {{2, 3, 10, 0}, identity, rukStsSizeErr, {}},
  };
  at_every_level([&](ruk_cpu_column) {
    for (const auto& [roi, motion, status, corners] : cases) {
      for (auto get : {ruk_get_affine_quad, ruk_get_perspective_quad}) {
        quad found = {};
        EXPECT_EQ(get(roi, found.corners, motion.c), status);
        for (int i = 0; i < 8; i++)
          EXPECT_EQ(found.corners[i / 2][i % 2], corners.corners[i / 2][i % 2]);
      }
    }
    // The divisor is 1 at column 0 and 1 - 0.1 * 20 = -1 at column 20, so the horizon crosses the
    // region. The third corner, (20, 10), is still written, with a y of 10 / -1 = -10.
    const matrix past_horizon = {{{1, 0, 0}, {0, 1, 0}, {-0.1, 0, 1}}};
    quad found;
    EXPECT_EQ(ruk_get_perspective_quad({0, 0, 21, 11}, found.corners, past_horizon.c),
              rukStsCoeffErr);
    EXPECT_DOUBLE_EQ(found.corners[2][1], -10);
  });
}

// Each flaw is added to those before it, and is reported in their place.
TEST(kit_warp, checks_its_arguments_in_order) {
  for_every_warp([](ruk_cpu_column, warp_kind kind) {
    const image src({8, 8}, 9);
    image dst({8, 8}, 0);
    call warp(src, dst, identity);
    {
      // Nothing is wrong with the arguments yet, so the allocation is the one thing that can fail.
      const without_memory none;
      EXPECT_EQ(warp.run(kind), rukStsMemAllocErr);
    }
    // The quadrangle ends at 8 and so does not reach the region, which now begins at 9. Under the
    // identity the region also lies beyond the last source column, 7.
    warp.dst_roi.x = 9;
    EXPECT_EQ(warp.run(kind), rukStsWrongIntersectQuad);
    warp.src_roi.x = 8;
    EXPECT_EQ(warp.run(kind), rukStsWrongIntersectROI);
    // The second row is twice the first, so the matrix is singular. Swapping two corners makes the
    // edges of the quadrangle cross; both flaws are needed because each warp reads either the
    // matrix or the corners.
    warp.back = {{{1, 1, 0}, {2, 2, 0}, {0, 0, 1}}};
    std::swap(warp.dst_quad.corners[1], warp.dst_quad.corners[2]);
    EXPECT_EQ(warp.run(kind), kind >= affine_quad ? rukStsQuadErr : rukStsCoeffErr);
    warp.interpolation = 3;
    EXPECT_EQ(warp.run(kind), rukStsInterpolationErr);
    warp.src_step = 0;
    // A step of 0 is reported by the perspective warps alone; the affine ones still name the
    // interpolation.
    EXPECT_EQ(warp.run(kind), is_affine(kind) ? rukStsInterpolationErr : rukStsStepErr);
    warp.dst_roi.y = -1;
    EXPECT_EQ(warp.run(kind), rukStsSizeErr);
    warp.src = nullptr;
    EXPECT_EQ(warp.run(kind), rukStsNullPtrErr);
    // None of the refused calls has written a pixel.
    EXPECT_EQ(dst.count(0), 64);
  });
}

TEST(kit_warp, refuses_more_rows_than_it_has_spans_for) {
  const image src({8, 8}, 9);
  image dst({8, 8}, 0);
  // The tiny scale keeps every row in the source: even row 2^29 maps to about 0.54. No row can be
  // dropped for want of a source before the spans are allocated.
  call warp(src, dst, {{{1, 0, 0}, {0, 1e-9, 0}, {0, 0, 1}}});
  // With two ints to a span, 2^29 + 1 spans take 2^32 + 8 bytes, of which 32 bits would keep just
  // 8.
  warp.dst_roi.height = (1 << 29) + 1;  // their size wraps in 32 bits
  EXPECT_EQ(warp.run(affine_back), rukStsMemAllocErr);
}

TEST(kit_warp, judges_coefficients_and_corners) {
  // The perspective case with 4 and 36 maps column 0 to 36 and column 7 to 64 / 8 = 8, so its
  // pixels all fall to the right of a source whose last column is 7.
  const struct {
    warp_kind kind;
    matrix back;
    ruk_status status;
  } cases[] = {
      {affine_back, {{{0, 1, 0}, {1, 0, 0}}}, rukStsNoErr},
      {affine_back, {{{1, 0, 0}, {0, 1e-12, 0}}}, rukStsNoErr},
      {affine_back, shift(no_number, 0), rukStsCoeffErr},
      {perspective_back, {{{1, 0, 0}, {0, 1, 1}, {0, 1, 0}}}, rukStsCoeffErr},
      {perspective_back, {{{0, 1, 0}, {0, 0, 1}, {1, 0, 1}}}, rukStsNoErr},
      {perspective_back, {{{0, 1, 0}, {0, 0, 1}, {-1, 0, 1}}}, rukStsCoeffErr},
      {perspective_back, shift(0, infinity), rukStsCoeffErr},
      {perspective_back, {{{4, 0, 36}, {0, 1, 0}, {1, 0, 1}}}, rukStsWrongIntersectQuad},
      {affine_quad, shift(no_number, no_number), rukStsQuadErr},
      {affine_quad, shift(-20, 0), rukStsWrongIntersectQuad},
      {perspective_quad, shift(no_number, no_number), rukStsQuadErr},
      {perspective_quad, {{{1, 1, 0}, {2, 2, 0}, {0, 0, 1}}}, rukStsQuadErr},
      {perspective_quad, shift(-20, 0), rukStsWrongIntersectQuad},
  };
  at_every_level([&](ruk_cpu_column) {
    const image src({8, 8}, 9);
    image dst({8, 8}, 0);
    for (const auto& c : cases) {
      EXPECT_EQ(call(src, dst, c.back).run(c.kind), c.status) << "case " << &c - cases;
    }
  });
}

TEST(kit_warp, replaces_a_fourth_corner_that_is_not_affine) {
  at_every_level([](ruk_cpu_column) {
    const image src({11, 11}, 9);
    image dst({21, 22}, 0);
    call warp(src, dst, {{{0.5, 0, 0}, {0, 0.5, 0}, {0, 0, 1}}});
    warp.cover(rectangle(0, 0, 20, 20));
    // Three corners determine an affine map and put the fourth at (0, 20), so a fourth corner at
    // (0, 21) contradicts them.
    warp.dst_quad.corners[3][1] = 21;
    EXPECT_EQ(warp.run(affine_quad), rukStsAffineQuadChanged);
    // The corrected square covers rows 0 to 20 and leaves the last of the 22 rows alone.
    EXPECT_EQ(dst.count(9), 21 * 21);
    // Small errors are tolerated: 1e-9 in a y of 20 passes, and so does 1e-10 in an x of 0, but
    // 2e-10 there does not.
    warp.dst_quad.corners[3][1] = 20 + 1e-9;
    warp.dst_quad.corners[3][0] = 1e-10;
    EXPECT_EQ(warp.run(affine_quad), rukStsNoErr);
    warp.dst_quad.corners[3][0] = 2e-10;
    EXPECT_EQ(warp.run(affine_quad), rukStsAffineQuadChanged);
  });
}

// On how many of the edges of a quadrangle a point lies to the right, and on how many to the left.
std::array<int, 2> sides_of(const quad& shape, double x, double y) {
  std::array<int, 2> sides = {};
  for (int i = 0; i < 4; i++) {
    const double* const from = shape.corners[i];
    const double* const to = shape.corners[(i + 1) % 4];
    // With y pointing down, a positive value means the right-hand side: for the edge from (0, 0)
    // to (4, 0), the point (1, 2) gives 4 * 2 = 8.
    const double turn = (to[0] - from[0]) * (y - from[1]) - (to[1] - from[1]) * (x - from[0]);
    // A point on the line of an edge counts for neither side, and an edge of no length counts for
    // nothing.
    if (turn != 0) sides[turn < 0]++;
  }
  return sides;
}

// Corners on a coarse grid put many pixel centres exactly on an edge.
TEST(kit_warp, writes_the_pixels_inside_the_quadrangle) {
  at_every_level([](ruk_cpu_column) {
    dice roll;
    const image src({4, 4}, 9);
    for (int i = 0; i < 5000; i++) {
      image dst({16, 16}, 0);
      call warp(src, dst, identity, ruk_interp_nearest);
      // The source corners lie inside a source filled with 9, so a pixel that stays 0 was not
      // written.
      warp.src_quad = rectangle(0, 0, 3, 3);
      warp.dst_roi = random_region(roll, dst.size);
      for (auto& corner : warp.dst_quad.corners) {
        for (double& value : corner) value = i % 2 ? 8 + up_to(roll, 14) : roll.between(-4, 20);
      }
      const ruk_status status = warp.run(perspective_quad);
      // Random corners often form no usable quadrangle; those rounds check nothing.
      if (status == rukStsQuadErr) continue;
      for (int y = 0; y < 16; y++) {
        for (int x = 0; x < 16; x++) {
          const auto [right, left] = sides_of(warp.dst_quad, x, y);
          // The corners may run either way round, so a pixel is inside when all edges that count
          // agree on a side. Pixels on an edge are inside.
          const bool inside = (right == 0 || left == 0) && holds(warp.dst_roi, x, y);
          ASSERT_EQ(dst.at(x, y) != 0, inside) << "case " << i << " at " << x << ", " << y;
        }
      }
    }
  });
}

// Holds a warp to the exact values, and to leaving alone what has no source.
void expect_interpolation(const image& src, const image& dst, const call& warp,
                          uint8_t background) {
  const int room = std::min(src.size.width, src.size.height);
  // A source with fewer than 4 pixels along either axis is interpolated linearly when cubic is
  // asked for. The interpolation must be a bare code here, without the flag for smooth edges.
  const int taps = std::min(warp.interpolation, room < 4 ? 2 : 4);
  const double tolerance = taps == 1 ? 0 : 1.4;
  for (int y = 0; y < dst.size.height; y++) {
    for (int x = 0; x < dst.size.width; x++) {
      const auto [sx, sy] = warp.back(x, y);
      // The source region decides which pixels are written, but the taps may reach beyond it,
      // anywhere in the image.
      if (holds(warp.dst_roi, x, y) && holds(warp.src_roi, sx, sy)) {
        const auto pixel = [&](int i, int j) { return src.at(i, j); };
        // The cubic polynomial can overshoot the range of a byte, where the warp saturates.
        const double exact = std::clamp(interpolated(src.size, pixel, sx, sy, taps), 0.0, 255.0);
        ASSERT_NEAR(dst.at(x, y), exact, tolerance) << x << ", " << y;
      } else {
        ASSERT_EQ(dst.at(x, y), background) << x << ", " << y;
      }
    }
  }
}

TEST(kit_warp, interpolates_the_source_region) {
  for_every_warp([](ruk_cpu_column, warp_kind kind) {
    dice roll;
    for (int i = 0; i < 60; i++) {
      // Sources as small as 3 pixels reach the case where cubic falls back to linear.
      const image src = noise(roll, {roll.between(3, 50), roll.between(3, 30)});
      image dst({roll.between(1, 50), roll.between(1, 20)}, 7);
      call warp(src, dst, random_motion(roll, kind, i % 2 ? 0.05 : 1.5), interpolations[i % 3]);
      warp.src_roi = random_region(roll, src.size);
      warp.dst_roi = random_region(roll, dst.size);
      // Statuses above rukStsNoErr pass too, since the pixels are checked in any case.
      ASSERT_GE(warp.run(kind), rukStsNoErr);
      ASSERT_NO_FATAL_FAILURE(expect_interpolation(src, dst, warp, 7)) << "case " << i;
    }
  });
}

// Far beyond it, where the number of a tap exceeds an int.
TEST(kit_warp, computes_nothing_outside_the_source_region) {
  for_every_warp([](ruk_cpu_column, warp_kind kind) {
    const image src({8, 8}, 9);
    image dst({8, 8}, 0);
    call warp(src, dst, {{{0x1p30, 0, 0}, {0, 0x1p30, 0}, {0, 0, 1}}}, ruk_interp_cubic);
    const unsigned before = _mm_getcsr();
    // Converting a number too large for an int raises the invalid exception, which is normally
    // masked. Unmasked, it stops the test at any position that is converted although it has no
    // source.
    _mm_setcsr(before & ~_MM_MASK_INVALID);
    const ruk_status status = warp.run(kind);
    _mm_setcsr(before);
    EXPECT_EQ(status, rukStsNoErr);
    // Column 1 already maps to 2^30, so only the first pixel has a source.
    EXPECT_EQ(dst.count(9), 1);
  });
}

TEST(kit_warp, warps_across_the_horizon) {
  // In the first motion the divisor is x - 4.5. Column 0 maps to -10 / -4.5, about 2.2, and column
  // 9 to 35.9 / 4.5, about 8, but column 4 to 10.4 / -0.5 = -20.8, outside the source.
  const matrix motions[] = {
      {{{5.1, 0, -10}, {2, 0.5, -9.03}, {1, 0, -4.5}}},   // only the middle columns have no source
      {{{5.1, 0, 1.1}, {2, 0.5, 1.2}, {1, 0, 1.3}}},      // all pixels have one
      {{{2.5, 0, -1}, {-0.5, 0.5, 4}, {-1, 1.5, 3.75}}},  // the corners' sources lie apart from it
      {{{0, -2.5, -4}, {-1, 3, 0.5}, {0.5, -2, -4.5}}},   // one corner lies on the horizon
  };
  at_every_level([&](ruk_cpu_column) {
    dice roll;
    const image src = noise(roll, {10, 10});
    for (const matrix& back : motions) {
      image dst({10, 4}, 0);
      const call warp(src, dst, back);
      EXPECT_EQ(warp.run(perspective_back), rukStsNoErr);
      expect_interpolation(src, dst, warp, 0);
    }
  });
}

TEST(kit_warp, copies_under_the_identity) {
  for_every_warp([](ruk_cpu_column, warp_kind kind) {
    dice roll;
    const image src = noise(roll, {513, 5});
    for (int interpolation : interpolations) {
      image dst(src.size, 0);
      call warp(src, dst, identity, interpolation);
      // A region far larger than the source has to be cut to it without its right end overflowing.
      warp.src_roi = {0, 0, INT32_MAX, INT32_MAX};
      if (is_affine(kind)) {  // from the bottom up
        // Both pointers move to the last of the five rows and both steps turn negative, so the
        // images are flipped alike and their bytes still match.
        warp.src += 4 * warp.src_step;
        warp.dst += 4 * warp.dst_step;
        warp.src_step = warp.dst_step = -src.size.width;
      }
      warp.cover(rectangle(0, 0, 512, 4));
      EXPECT_EQ(warp.run(kind), rukStsNoErr);
      EXPECT_EQ(dst.bytes, src.bytes);
    }
  });
}

TEST(kit_warp, takes_the_nearest_pixel_of_a_single_column) {
  at_every_level([](ruk_cpu_column) {
    const image src({1, 3}, {10, 20, 30});
    image dst({2, 3}, 0);
    // Row 1 maps to 1.25 and takes the nearest value, 20, where a linear mix would give 22.5. Row
    // 2 maps to 2.25 and column 1 to 1, both past the last source pixel.
    const call warp(src, dst, shift(0, 0.25), ruk_interp_cubic);
    EXPECT_EQ(warp.run(affine_back), rukStsCoeffErr);
    EXPECT_EQ(warp.run(perspective_back), rukStsNoErr);
    EXPECT_EQ(dst.bytes, (std::vector<uint8_t>{10, 0, 20, 0, 0, 0}));
  });
}

TEST(kit_warp, rounds_halves_as_each_level_does) {
  // The positions are 0.5, 1.5 and 2.5. Rounding them up takes pixels 1, 2 and 3; rounding to even
  // takes 0, 2 and 2. The linear sums are 10.5, 105.5 and 200.5, and the cubic ones -36.5, 105.5
  // and 247.5, the first of which saturates to 0.
  const image src({4, 4}, {10, 11, 200, 201, 10, 11, 200, 201, 10, 11, 200, 201, 10, 11, 200, 201});
  using row = std::vector<uint8_t>;
  const struct {
    int interpolation;
    row half_up, perspective;  // the second from level sse3 on
  } cases[] = {
      {ruk_interp_nearest, {11, 200, 201}, {10, 200, 200}},
      {ruk_interp_linear, {11, 106, 201}, {10, 105, 200}},
      {ruk_interp_linear_half_up, {11, 106, 201}, {11, 106, 201}},
      {ruk_interp_cubic, {0, 106, 248}, {0, 106, 248}},
  };
  for_every_warp([&](ruk_cpu_column cpu, warp_kind kind) {
    for (const auto& [interpolation, half_up, perspective] : cases) {
      image dst({3, 1}, 7);
      call warp(src, dst, shift(0.5, 1), interpolation);
      // The image has one row, so the rectangle reaches down to y = 1 to keep some area.
      warp.cover(rectangle(0, 0, 2, 1));
      EXPECT_EQ(warp.run(kind), rukStsNoErr);
      EXPECT_EQ(dst.bytes, is_affine(kind) || cpu == ruk_cpu_sse2 ? half_up : perspective);
    }
  });
}

// Runs a warp in strips that are too narrow for the vector body. Their even width keeps the pairs
// of pixels that share a division.
void run_in_strips(call warp, warp_kind kind) {
  const int end = warp.dst_roi.x + warp.dst_roi.width;
  // Only the region moves; the corners stay those of the whole warp, so each strip has the same
  // geometry. A width of 20 is done as 6, 6, 6 and 2.
  for (; warp.dst_roi.x < end; warp.dst_roi.x += 6) {
    warp.dst_roi.width = std::min(6, end - warp.dst_roi.x);
    warp.run(kind);
  }
}

TEST(kit_warp, vector_body_gives_the_bytes_of_the_plain_one) {
  for_every_warp([](ruk_cpu_column cpu, warp_kind kind) {
    if (cpu != ruk_cpu_avx2) return;
    dice roll;
    for (int i = 0; i < 2000; i++) {
      const int widest = i % 10 == 0 ? 600 : 60;
      const image src = noise(roll, {roll.between(2, widest), roll.between(2, 30)});
      image whole = noise(roll, {roll.between(8, widest), roll.between(1, 20)});
      // Both images start from the same noise, so pixels that neither run writes also match.
      image strips = whole;
      call warp(src, whole, random_motion(roll, kind, std::array{0.01, 0.2, 1.5}[i % 3]));
      warp.src_roi = random_region(roll, src.size);
      warp.run(kind);
      warp.dst = strips.bytes.data();
      run_in_strips(warp, kind);
      ASSERT_EQ(whole.bytes, strips.bytes) << "case " << i;
    }
  });
}

// Far from the origin, where a unit in the last place is wider than the tolerance of a span.
TEST(kit_warp, tiles_make_the_plane_warped_whole) {
  constexpr int side = 40;
  dice roll;
  const image src = noise(roll, {4000, 2 * side});
  for_every_warp([&](ruk_cpu_column, warp_kind kind) {
    if (kind != affine_quad && kind != perspective_quad) return;
    for (double spread : {0.0, 0.002}) {
      const matrix back = random_motion(roll, kind, spread);
      image whole(src.size, 0);
      image tiled(src.size, 0);
      call(src, whole, back).run(kind == affine_quad ? affine_back : perspective_back);
      call warp(src, tiled, back);
      for (int y = 0; y < src.size.height; y += side) {
        for (int x = 0; x < src.size.width; x += side) {
          warp.dst_roi = {x, y, side, side};
          // Each quadrangle overlaps its right and lower neighbours, while the region confines the
          // writes to the tile. This way no pixel on a seam depends on how an edge rounds.
          warp.cover(rectangle(x, y, x + side, y + side));
          ASSERT_GE(warp.run(kind), rukStsNoErr);
        }
      }
      // Two empty images would be equal as well, so most of the plane has to be written. The
      // source has no 0, so 0 marks a pixel without a value.
      ASSERT_LT(whole.count(0), std::ssize(whole.bytes) / 5);
      ASSERT_TRUE(tiled.bytes == whole.bytes) << tiled.count(0) - whole.count(0) << " pixels lost";
    }
  });
}

TEST(kit_warp, smooths_slanted_edges) {
  // The right edge is x = 1 + y / 4. In row 1 it passes 1.25, which covers a quarter of the way to
  // pixel 2 and gives 200 / 4 = 50.
  const quad steep = {{{0, 0}, {1, 0}, {2, 4}, {0, 4}}};
  const quad flat = {{{0, 0}, {0, 1}, {4, 2}, {4, 0}}};  // its mirror image, counterclockwise
  const image expected({3, 5},
                       {200, 200, 0, 200, 200, 50, 200, 200, 100, 200, 200, 150, 200, 200, 200});
  at_every_level([&](ruk_cpu_column) {
    const image src({4, 4}, 200);
    const auto smoothed = [&](quad shape, double source_right) {
      image dst({5, 5}, 0);
      call warp(src, dst, identity, smooth_linear);
      warp.src_quad = rectangle(1, 1, source_right, 2);
      warp.dst_quad = shape;
      EXPECT_EQ(warp.run(perspective_quad), rukStsNoErr);
      return dst;
    };
    const image by_rows = smoothed(steep, 3);
    const image by_columns = smoothed(flat, 3);
    for (int y = 0; y < 5; y++) {
      for (int x = 0; x < 3; x++) {
        EXPECT_EQ(by_rows.at(x, y), expected.at(x, y));
        EXPECT_EQ(by_columns.at(y, x), expected.at(x, y));
      }
    }
    // A right side of 3.5 lies beyond the last source column, 3. Pixel (2, 2) then keeps its 0
    // instead of getting 100.
    EXPECT_EQ(smoothed(steep, 3.5).at(2, 2), 0);  // not when the source is clipped
  });
}

// Rounding can put the end of an edge a hair beyond the side of the region.
TEST(kit_warp, smooths_with_no_pixel_outside_the_region) {
  at_every_level([](ruk_cpu_column) {
    dice roll;
    const image src({4, 4}, 200);
    for (int i = 0; i < 1000; i++) {
      image dst({32, 32}, 0);
      call warp(src, dst, identity, smooth_linear);
      const double right = roll.between(8, 30);
      // The region's last column lies exactly on the vertical edge of the quadrangle, so its
      // pixels are covered in full.
      warp.dst_roi.width = int(right) + 1;
      warp.src_quad = rectangle(1, 1, 2, 2);
      warp.dst_quad = {
          {{3 + up_to(roll, 3), 1 + up_to(roll, 0.5)}, {right, 31}, {right, 1}, {7, 0}}};
      ASSERT_EQ(warp.run(perspective_quad), rukStsNoErr);
      ASSERT_EQ(dst.at(int(right), 31), 200) << "case " << i;
    }
  });
}

// An ordinary value, or now and then one that is not.
double hostile(dice& roll, double ordinary) {
  // One draw in eight takes one of these, with either sign: values that vanish, that exceed an
  // int, such as 3e9, or that overflow when multiplied.
  const double values[] = {0, 1e-300, 1e-17, 1e-9, 3e9, 1e17, 1e150, 1e308, infinity, no_number};
  if (roll.between(0, 7) != 0) return ordinary;
  return values[roll.between(0, std::size(values) - 1)] * (roll.between(0, 1) ? 1 : -1);
}

// A quadrangle about an image; at times its second corner all but lies on a diagonal.
quad hostile_quad(dice& roll, ruk_size size) {
  quad shape = rectangle(0, 0, size.width - 1, size.height - 1);
  // Decided once for the whole quadrangle. If it stays in the image, each coordinate is scaled by
  // 0.8 to 1 and can leave neither side.
  const bool leaves_image = roll.between(0, 1);
  for (auto& corner : shape.corners) {
    for (double& value : corner) {
      value =
          leaves_image ? hostile(roll, value + up_to(roll, 6)) : value * (0.9 + up_to(roll, 0.1));
    }
  }
  if (roll.between(0, 2) == 0) {
    for (int i = 0; i < 2; i++) {
      // The midpoint of the first and third corners lies on their diagonal; an offset of up to
      // 1e-14 leaves a triangle that is all but flat.
      shape.corners[1][i] = (shape.corners[0][i] + shape.corners[2][i]) / 2 + up_to(roll, 1e-14);
    }
  }
  return shape;
}

TEST(kit_warp, stays_inside_its_images_whatever_the_geometry) {
  for_every_warp([](ruk_cpu_column, warp_kind kind) {
    dice roll;
    for (int i = 0; i < 1500; i++) {
      const image src({roll.between(1, 24), roll.between(1, 8)}, 9);
      image dst({roll.between(1, 24), roll.between(1, 12)}, 0);
      call warp(src, dst, random_motion(roll, kind, 1.5));
      warp.interpolation = interpolations[i % 3] | ruk_interp_smooth_edge;
      // The region may reach past the source here.
      if (i % 2) warp.src_roi = {0, 0, roll.between(1, 24), roll.between(1, 8)};
      warp.dst_roi = random_region(roll, dst.size);
      for (auto& row : warp.back.c) {
        for (double& entry : row) entry = hostile(roll, entry);
      }
      warp.src_quad = hostile_quad(roll, src.size);
      warp.dst_quad = hostile_quad(roll, dst.size);
      const ruk_status status = warp.run(kind);
      // These two statuses alone may come with written pixels; after any other, the whole image
      // has to be 0.
      const bool writes = status == rukStsNoErr || status == rukStsAffineQuadChanged;
      for (int y = 0; y < dst.size.height; y++) {
        for (int x = 0; x < dst.size.width; x++) {
          ASSERT_TRUE(dst.at(x, y) == 0 || (writes && holds(warp.dst_roi, x, y))) << "case " << i;
        }
      }
    }
  });
}

}  // namespace

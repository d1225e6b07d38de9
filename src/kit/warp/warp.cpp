// The four warps check their arguments, find their transform and the outline of their result, and
// leave the rest to a kernel.
#include "kit/warp/warp.h"

#include "kit/core/level.h"
#include "kit/core/rounding.h"
#include "kit/core/scratch.h"
#include "kit/warp/form.h"
#include "kit/warp/outline.h"
#include "kit/warp/transform.h"

namespace LEVEL {
namespace {

// A region may not be empty or begin left of or above its image. src_box() and dst_box() rely on
// this: with x and y at zero or more, their subtractions cannot overflow.
bool is_region(ruk_rect roi) { return roi.x >= 0 && roi.y >= 0 && roi.width > 0 && roi.height > 0; }

// The arguments that all warps have.
struct warp_call {
  // The eight warp functions at the end fill these fields by position, so a change of their order
  // has to be made there as well.
  const void* src;
  ruk_size src_size;
  int src_step;
  ruk_rect src_roi;
  void* dst;
  int dst_step;
  ruk_rect dst_roi;
  image_form form;
  int mode;  // the interpolation and ruk_interp_smooth_edge

  // The first test that fails names the status, so the order decides what a caller with several
  // wrong arguments is told. The planes come last, after the pointers to them and the form have
  // passed.
  ruk_status check(motion kind) const {
    if (!src || !dst) return rukStsNullPtrErr;
    if (src_size.width <= 0 || src_size.height <= 0) return rukStsSizeErr;
    if (!is_region(src_roi) || !is_region(dst_roi)) return rukStsSizeErr;
    if (kind == motion::perspective && (src_step <= 0 || dst_step <= 0)) return rukStsStepErr;
    // Judges what was asked for, not what interpolation() makes of it: cubic passes for a source
    // two pixels wide and is drawn as linear.
    if (!is_known(asked())) return rukStsInterpolationErr;
    if (!form.has_kernels(kind)) return rukStsBadArgErr;
    return form.has_planes(src) && form.has_planes(dst) ? rukStsNoErr : rukStsNullPtrErr;
  }

  bool is_known(ruk_interpolation interpolation) const {
    if (interpolation == ruk_interp_linear_half_up) return form.is_8u_c1();
    return interpolation == ruk_interp_nearest || interpolation == ruk_interp_linear ||
           interpolation == ruk_interp_cubic;
  }

  // The flag for smooth edges shares the number with the interpolation and has to be taken out
  // before any comparison.
  ruk_interpolation asked() const { return ruk_interpolation(mode & ~ruk_interp_smooth_edge); }
  bool smooths_edges() const { return mode & ruk_interp_smooth_edge; }

  // What was asked for, as far as the source has room for its taps.
  ruk_interpolation interpolation() const {
    // Counts the whole image, not the region, because taps may lie beside the region. Cubic needs
    // four pixels along both axes and linear two: a source of 3 by 100 turns cubic into linear,
    // one of 1 by 100 turns everything into nearest.
    const int room = min(src_size.width, src_size.height);
    if (room < 2) return ruk_interp_nearest;
    return room < 4 && asked() == ruk_interp_cubic ? ruk_interp_linear : asked();
  }

  // Only the right and bottom sides need a test, as check() has refused negative origins. Ask this
  // before src_box(), whose width or height would otherwise come out as zero or less.
  bool misses_source() const { return src_roi.x >= src_size.width || src_roi.y >= src_size.height; }

  // The source region, cut to the image.
  box src_box() const {
    // With a source 100 wide, a region from x = 90 with width 20 is cut to min(20, 100 - 90) = 10
    // columns.
    return box_of({src_roi.x, src_roi.y, min(src_roi.width, src_size.width - src_roi.x),
                   min(src_roi.height, src_size.height - src_roi.y)});
  }

  // The destination region. No column or row is the last that an int can hold, so that all spans
  // can end one further on.
  box dst_box() const {
    // Subtracting from the highest int avoids the sum x + width, which could overflow. From x = 10
    // the width is at most highest - 10, so the last column is highest - 1. The size of the
    // destination image is not known here: the caller must keep the region within it.
    const auto [x, y, width, height] = dst_roi;
    return box_of({x, y, min(width, highest<int> - x), min(height, highest<int> - y)});
  }
};

// What a warp has found out about its geometry.
struct warp_plan {
  // Takes destination pixels to source positions, which is the direction the kernels work in.
  transform to_source;
  polygon shape;  // of the result, before it is clipped to the destination region
  // Has to fit the order of the corners in `shape`; whoever replaces the shape must keep the two
  // in step.
  winding direction;
  // Read for perspective warps only, where it selects the kernels that are also given the source
  // region.
  bool tests_positions = false;  // whether some of them may lie outside the source region
  bool smooths_edges = false;
};

// Has a kernel make the pixels of the spans, one for each of the rows `ys`.
void fill_spans(const warp_call& call, motion kind, const warp_plan& plan, span ys,
                const span* spans) {
  // Kernels are given the destination from the first of the rows on. The caller's array of planes
  // stays as it is, for another call may be using it.
  const auto from_first_row = [&](void* plane) -> void* {
    // The product is formed in ptrdiff_t because it can exceed an int: row 50000 at a step of
    // 60000 is 3,000,000,000 bytes on. A negative step of an affine warp moves backwards in the
    // same way.
    return static_cast<char*>(plane) + ptrdiff_t(ys.first) * call.dst_step;
  };
  const image_form& form = call.form;
  // Lives in this frame, so it lasts until the kernel has returned.
  void* moved[4];
  for (int i = 0; i < form.planes(); i++) {
    moved[i] = from_first_row(static_cast<void**>(call.dst)[i]);
  }
  // A planar form hands over the array of moved planes, any other the moved address itself. The
  // source is not moved, since positions in it count from its pixel (0, 0).
  void* const dst = form.planes() > 0 ? moved : from_first_row(call.dst);

  const ruk_interpolation interpolation = call.interpolation();
  const int method = interpolation == ruk_interp_linear_half_up ? 3 : interpolation / 2;
  const auto run = [&](auto* slots, int methods, auto... others) {
    // The tables run through the methods first, then the six layouts, then the types. With four
    // methods, method 1 of layout 4 and type 2 is in slot 1 + 4 * (4 + 6 * 2) = 65.
    const int slot = method + methods * (form.layout_code + 6 * form.type);
    slots[slot](call.src, dst, call.src_step, call.dst_step, ys.first, ys.last, spans,
                plan.to_source.c, others...);
  };
  // The limits are those of the whole image, so that taps may reach beyond the source region but
  // not beyond the source.
  const int last_x = call.src_size.width - 1;
  const int last_y = call.src_size.height - 1;
  if (kind == motion::affine) {
    // The trailing arguments differ in order: affine kernels take the limits before the null
    // pointer, perspective ones after it.
    run(form.kernels.affine, 4, last_x, last_y, nullptr);
  } else if (!plan.tests_positions) {
    run(form.kernels.perspective, 4, nullptr, last_x, last_y);
  } else {
    // Here the outline does not guarantee that a pixel comes from the source region, so the kernel
    // gets the region's sides too.
    const auto [left, top, right, bottom] = call.src_box();
    run(form.kernels.perspective_clip, 3, nullptr, int(left), int(top), int(right), int(bottom),
        last_x, last_y);
  }
}

// Both early returns come before the first pixel is written, so the destination is untouched
// unless the status is rukStsNoErr.
ruk_status draw(const warp_call& call, motion kind, const warp_plan& plan) {
  const outline covered = {clip(plan.shape, call.dst_box()), plan.direction, call.dst_box()};
  const span ys = rows_of(covered);
  if (length(ys) <= 0) return rukStsWrongIntersectQuad;
  const scratch<span> spans(length(ys));
  if (!spans.get()) return rukStsMemAllocErr;
  scan(covered, ys, spans.get());
  fill_spans(call, kind, plan, ys, spans.get());
  // Has to follow the fill, as it blends the edges of pixels that are already drawn. It gets the
  // same outline that the spans were made from.
  if (plan.smooths_edges) {
    call.form.smooth_edges(call.dst, call.dst_step, call.form.pixels(), covered);
  }
  return rukStsNoErr;
}

// Both must stay: they decide which arguments are refused. A number up to the first counts as zero.
constexpr double vanishing = 1e-200;
// Serves as a relative bound, as an absolute one beside zero, and as the least determinant in
// is_usable_perspective().
constexpr double agreement = 1e-10;

// Whether `other` is `value` to ten digits or, where that is zero, to ten places.
bool agrees(double value, double other) {
  // The first argument sets the scale, so the two are not interchangeable. 200 and 200.00000001
  // agree, being 5e-11 apart in relation to 200; 0 and 1e-9 do not. NaN agrees with nothing.
  if (__builtin_fabs(value) <= vanishing) return __builtin_fabs(other) <= agreement;
  return __builtin_fabs((value - other) / value) <= agreement;
}

// Has to come before the test for a singular linear part: agrees() is false for NaN, which would
// then count as regular.
bool has_finite_coefficients(const transform& t) {
  for (const auto& row : t.c) {
    for (double entry : row) {
      if (!__builtin_isfinite(entry)) return false;
    }
  }
  return true;
}

// Compares the two products of the determinant with each other, not their difference with a fixed
// bound. A uniform scaling by 1e-6 is therefore regular (1e-12 against 0), while rows (1, 2) and
// (2, 4) are singular (4 against 4).
bool has_singular_linear_part(const transform& t) {
  return agrees(t.c[0][0] * t.c[1][1], t.c[0][1] * t.c[1][0]);
}

// Not every invertible transform passes, and some singular ones do.
bool is_usable_perspective(const transform& t) {
  const auto& c = t.c;
  // A vanishing last entry is refused even where the matrix could be inverted.
  if (!has_finite_coefficients(t) || __builtin_fabs(c[2][2]) <= vanishing) return false;
  // The third row is not looked at here, so the rows (1, 0, 1), (0, 1, 0), (1, 0, 1) pass although
  // their determinant is 0.
  if (!has_singular_linear_part(t)) return true;
  // Expanded along the third row. The term with c[2][2] is left out, since its factor is the
  // determinant of the linear part, just found to be as good as zero.
  const double determinant = cross(cross(c[0][1], c[1][2], c[1][1], c[0][2]), c[2][0],
                                   cross(c[0][0], c[1][2], c[0][2], c[1][0]), c[2][1]);
  // The sign counts: a negative determinant is refused like a zero one.
  return determinant >= agreement;
}

// Rounding leaves the corner of a tile a hair beside its pixel, and a whole column or row along the
// seam would belong to no tile.
vertex snapped(vertex point) {
  // 9.99999999997 is 3e-11 from 10 and becomes 10, while 9.9999 stays as it is.
  constexpr double hair = 5e-11;
  const auto snap = [](double value) {
    const double whole = __builtin_floor(value + 0.5);
    return __builtin_fabs(value - whole) <= hair ? whole : value;
  };
  return {snap(point.x), snap(point.y)};
}

// Shared by both quadrangle warps. The warning about the source region comes last, so that it is
// given only when the arguments are in order; past it, src_box() may be used.
ruk_status check_quads(const warp_call& call, motion kind, const double srcQuad[4][2],
                       const double dstQuad[4][2]) {
  if (!srcQuad || !dstQuad) return rukStsNullPtrErr;
  if (ruk_status status = call.check(kind)) return status;
  if (winding_of(quadrangle(srcQuad)) == winding::none) return rukStsQuadErr;
  if (winding_of(quadrangle(dstQuad)) == winding::none) return rukStsQuadErr;
  return call.misses_source() ? rukStsWrongIntersectROI : rukStsNoErr;
}

ruk_status get_quad(ruk_rect roi, double quad[4][2], const double coeffs[][3], int row_count) {
  if (!quad || !coeffs) return rukStsNullPtrErr;
  if (!is_region(roi)) return rukStsSizeErr;
  // Settled when the code is compiled. The last digits of the corners may differ between the two
  // ways of dividing.
  constexpr division divide = cpu == ruk_cpu_ssse3 ? division::by_reciprocal : division::exact;
  // The corners are pixel centres: for a region at (0, 0) of width 4, the identity gives x = 0 and
  // x = 3, not 4.
  const polygon mapped = map_corners(transform_of(coeffs, row_count), box_of(roi), divide);
  for (int i = 0; i < 4; i++) {
    quad[i][0] = mapped.vertices[i].x;
    quad[i][1] = mapped.vertices[i].y;
  }
  return winding_of(mapped) == winding::none ? rukStsCoeffErr : rukStsNoErr;
}

// The coefficients already lead from destination to source, so the kernel gets them unchanged; the
// inverse is needed only to find the outline.
ruk_status affine_back(const warp_call& call, const double coeffs[][3]) {
  if (!coeffs) return rukStsNullPtrErr;
  if (ruk_status status = call.check(motion::affine)) return status;
  const transform back = transform_of(coeffs, 2);
  if (!has_finite_coefficients(back) || has_singular_linear_part(back)) return rukStsCoeffErr;
  if (call.misses_source()) return rukStsWrongIntersectROI;

  const polygon shape = map_corners(affine_inverse(back), call.src_box());
  const winding direction = winding_of(shape);
  if (direction == winding::none) return rukStsCoeffErr;
  // The two flags of the plan stay false, so a request for smooth edges is accepted here but has
  // no effect.
  return draw(call, motion::affine, {back, shape, direction});
}

ruk_status perspective_back(const warp_call& call, const double coeffs[][3]) {
  if (!coeffs) return rukStsNullPtrErr;
  if (ruk_status status = call.check(motion::perspective)) return status;
  const transform back = transform_of(coeffs, 3);
  if (!is_usable_perspective(back)) return rukStsCoeffErr;
  if (call.misses_source()) return rukStsWrongIntersectROI;

  // The adjugate is the inverse up to a common factor, which cancels in the perspective division.
  // So there is no determinant to divide by.
  const polygon shape = map_corners(adjugate(back), call.src_box());
  const winding direction = winding_of(shape);
  if (direction != winding::none) return draw(call, motion::perspective, {back, shape, direction});

  // The source region is flat or reaches the horizon: start from the destination region instead.
  const polygon origin = map_corners(back, call.dst_box());
  // Only without a horizon do the four corners bound where the region comes from. If it reaches
  // the horizon, bounds that lie apart prove nothing, and the kernel has to decide pixel by pixel.
  if (!reaches_horizon(back, call.dst_box()) && are_apart(bounds_of(origin), call.src_box())) {
    return rukStsWrongIntersectQuad;
  }
  // If the whole destination region comes from within the source region, the kernels without a
  // test will do.
  const bool inside =
      winding_of(origin) != winding::none && contains(call.src_box(), bounds_of(origin));
  // The outline is now the full destination region, whose corners run clockwise, so it is the test
  // of positions that keeps out pixels from beyond the source region.
  return draw(call, motion::perspective,
              {back, corners_of(call.dst_box()), winding::clockwise, !inside});
}

ruk_status affine_quad(const warp_call& call, const double srcQuad[4][2],
                       const double dstQuad[4][2]) {
  if (ruk_status status = check_quads(call, motion::affine, srcQuad, dstQuad)) return status;
  const polygon from = quadrangle(srcQuad);
  const polygon to = quadrangle(dstQuad);
  const transform forward = affine_between(from, to);
  // Example: the corners (0, 0), (1, 0), (1, 1), (0, 1) are to go to (0, 0), (10, 0), (10, 10),
  // (0, 12). The first three put the fourth at (0, 10), which replaces (0, 12) in the outline and
  // brings the warning.
  const vertex fourth = carry(forward, from.vertices[3]);

  // Found by exchanging the quadrangles, not by inverting `forward`.
  warp_plan plan = {affine_between(to, from), to, winding_of(to)};
  if (contains(call.src_box(), bounds_of(from))) {
    plan.shape.vertices[3] = snapped(fourth);
    plan.smooths_edges = call.smooths_edges();
  } else {
    // The cut is made in the source and its corners are then carried over, so there may be more or
    // fewer than four. Their winding is still that of `to`. Edges are not smoothed here, as some
    // are only the border of the region.
    plan.shape = clip(from, call.src_box());
    for (int i = 0; i < plan.shape.count; i++) {
      plan.shape.vertices[i] = snapped(carry(forward, plan.shape.vertices[i]));
    }
  }
  if (ruk_status status = draw(call, motion::affine, plan)) return status;
  // Compares the corner before snapping. If rounding leaves 1e-14 where 0 was given, the relative
  // difference is 1 and the warning comes, though the pixels are drawn as asked.
  const bool as_given = agrees(fourth.x, dstQuad[3][0]) && agrees(fourth.y, dstQuad[3][1]);
  return as_given ? rukStsNoErr : rukStsAffineQuadChanged;
}

ruk_status perspective_quad(const warp_call& call, const double srcQuad[4][2],
                            const double dstQuad[4][2]) {
  if (ruk_status status = check_quads(call, motion::perspective, srcQuad, dstQuad)) return status;
  const polygon from = quadrangle(srcQuad);
  const polygon to = quadrangle(dstQuad);
  // draw() clips against the destination only and could not tell that the quadrangle misses the
  // source region.
  if (are_apart(bounds_of(from), call.src_box())) return rukStsWrongIntersectQuad;

  const bool inside = contains(call.src_box(), bounds_of(from));
  warp_plan plan = {perspective_between(to, from), to, winding_of(to)};
  // The outline stays the full destination quadrangle even if its source sticks out of the region;
  // the kernel then leaves out the pixels from outside.
  plan.tests_positions = !inside;
  plan.smooths_edges = inside && call.smooths_edges();
  return draw(call, motion::perspective, plan);
}

}  // namespace

ruk_status ruk_warp_affine_back(const void* src, ruk_size srcSize, int srcStep, ruk_rect srcRoi,
                                void* dst, int dstStep, ruk_rect dstRoi, int form,
                                const double coeffs[2][3], int interpolation) {
  // An unsuitable form is not refused here but by check(), after the pointers, sizes and
  // interpolation.
  return affine_back(
      {src, srcSize, srcStep, srcRoi, dst, dstStep, dstRoi, form_of(form), interpolation}, coeffs);
}

ruk_status ruk_warp_affine_back_8u_c1(const uint8_t* src, ruk_size srcSize, int srcStep,
                                      ruk_rect srcRoi, uint8_t* dst, int dstStep, ruk_rect dstRoi,
                                      const double coeffs[2][3], int interpolation) {
  return affine_back(
      {src, srcSize, srcStep, srcRoi, dst, dstStep, dstRoi, form_8u_c1(), interpolation}, coeffs);
}

ruk_status ruk_warp_perspective_back(const void* src, ruk_size srcSize, int srcStep,
                                     ruk_rect srcRoi, void* dst, int dstStep, ruk_rect dstRoi,
                                     int form, const double coeffs[3][3], int interpolation) {
  return perspective_back(
      {src, srcSize, srcStep, srcRoi, dst, dstStep, dstRoi, form_of(form), interpolation}, coeffs);
}

ruk_status ruk_warp_perspective_back_8u_c1(const uint8_t* src, ruk_size srcSize, int srcStep,
                                           ruk_rect srcRoi, uint8_t* dst, int dstStep,
                                           ruk_rect dstRoi, const double coeffs[3][3],
                                           int interpolation) {
  return perspective_back(
      {src, srcSize, srcStep, srcRoi, dst, dstStep, dstRoi, form_8u_c1(), interpolation}, coeffs);
}

ruk_status ruk_warp_affine_quad(const void* src, ruk_size srcSize, int srcStep, ruk_rect srcRoi,
                                const double srcQuad[4][2], void* dst, int dstStep, ruk_rect dstRoi,
                                const double dstQuad[4][2], int form, int interpolation) {
  return affine_quad(
      {src, srcSize, srcStep, srcRoi, dst, dstStep, dstRoi, form_of(form), interpolation}, srcQuad,
      dstQuad);
}

ruk_status ruk_warp_affine_quad_8u_c1(const uint8_t* src, ruk_size srcSize, int srcStep,
                                      ruk_rect srcRoi, const double srcQuad[4][2], uint8_t* dst,
                                      int dstStep, ruk_rect dstRoi, const double dstQuad[4][2],
                                      int interpolation) {
  return affine_quad(
      {src, srcSize, srcStep, srcRoi, dst, dstStep, dstRoi, form_8u_c1(), interpolation}, srcQuad,
      dstQuad);
}

ruk_status ruk_warp_perspective_quad(const void* src, ruk_size srcSize, int srcStep,
                                     ruk_rect srcRoi, const double srcQuad[4][2], void* dst,
                                     int dstStep, ruk_rect dstRoi, const double dstQuad[4][2],
                                     int form, int interpolation) {
  return perspective_quad(
      {src, srcSize, srcStep, srcRoi, dst, dstStep, dstRoi, form_of(form), interpolation}, srcQuad,
      dstQuad);
}

ruk_status ruk_warp_perspective_quad_8u_c1(const uint8_t* src, ruk_size srcSize, int srcStep,
                                           ruk_rect srcRoi, const double srcQuad[4][2],
                                           uint8_t* dst, int dstStep, ruk_rect dstRoi,
                                           const double dstQuad[4][2], int interpolation) {
  return perspective_quad(
      {src, srcSize, srcStep, srcRoi, dst, dstStep, dstRoi, form_8u_c1(), interpolation}, srcQuad,
      dstQuad);
}

ruk_status ruk_get_affine_quad(ruk_rect srcRoi, double quad[4][2], const double coeffs[2][3]) {
  // The row count has to be passed along, since a pointer to rows does not tell how many there
  // are.
  return get_quad(srcRoi, quad, coeffs, 2);
}

ruk_status ruk_get_perspective_quad(ruk_rect srcRoi, double quad[4][2], const double coeffs[3][3]) {
  return get_quad(srcRoi, quad, coeffs, 3);
}

}  // namespace LEVEL

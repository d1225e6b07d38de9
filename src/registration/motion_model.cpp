// A step moves a point by (du, dv), and so changes the difference e between the frames by
// gx du + gy dv. Each model writes that in its parameters and asks that no difference remain.
#include "registration/motion_model.h"

#include <algorithm>
#include <cmath>

#include "kit/warp/warp.h"
#include "registration/global_motion.h"

namespace {

// A step moves the point by du = p0 x + p1 y + p2 and dv = p3 x + p4 y + p5, so each coefficient
// is a gradient times what its parameter multiplies. At (10, 20) with gx = 2, gy = 0 and e = 6 the
// row is 20, 40, 2, 0, 0, 0 and the right side -6.
equation affine_equation(const sample& point, const level_geometry&) {
  const auto [at, gx, gy, e] = point;
  const float x = at.x, y = at.y;
  return {{gx * x, gx * y, gx, gy * x, gy * y, gy}, -e};
}

// The parameters are departures from the identity, so that a solution of zeros is a step that
// moves nothing. The other steps keep to this as well.
qz_lx_motion affine_step(const unknowns& p, const level_geometry&) {
  return {{1.0 + p[0], p[1], p[2], p[3], 1.0 + p[4], p[5], 0, 0, 1}};
}

// For a small angle p2 the turn moves the point by (-y p2, x p2), which gives the third
// coefficient. The order of the parameters, shift first and angle last, must match rigid_step.
equation rigid_equation(const sample& point, const level_geometry&) {
  const auto [at, gx, gy, e] = point;
  const float x = at.x, y = at.y;
  return {{gx, gy, x * gy - y * gx}, -e};
}

qz_lx_motion rigid_step(const unknowns& p, const level_geometry&) {
  // The equation takes the angle as small, but the step uses its true cosine and sine. So it stays
  // a pure turn and shift, and repeated steps do not stretch the picture.
  const double cosine = std::cos(double(p[2]));
  const double sine = std::sin(double(p[2]));
  return {{cosine, -sine, p[0], sine, cosine, p[1], 0, 0, 1}};
}

equation translation_equation(const sample& point, const level_geometry&) {
  return {{point.gx, point.gy}, -point.e};
}

qz_lx_motion translation_step(const unknowns& p, const level_geometry&) {
  return {{1, 0, p[0], 0, 1, p[1], 0, 0, 1}};
}

// Multiplied through by the denominator.
equation projective_equation(const sample& point, const level_geometry&) {
  // With D = 1 + p6 x + p7 y, the shift times D is p0 x + p1 y + p2 - x (p6 x + p7 y), and
  // likewise downward. The difference e is multiplied by D too, which is where x * e and y * e in
  // the last two coefficients come from.
  const auto [at, gx, gy, e] = point;
  const float x = at.x, y = at.y;
  const float xx = x * x, xy = x * y, yy = y * y;
  return {{gx * x, gx * y, gx, gy * x, gy * y, gy,  //
           -xx * gx - xy * gy + x * e, -xy * gx - yy * gy + y * e},
          -e};
}

qz_lx_motion projective_step(const unknowns& p, const level_geometry&) {
  return {{1.0 + p[0], p[1], p[2], p[3], 1.0 + p[4], p[5], p[6], p[7], 1}};
}

// Linearizes rotation_step for a small turn, again multiplied by the depth. Points count from the
// centre of the level, since the turn is about the axis through it.
equation rotation_equation(const sample& point, const level_geometry& level) {
  const auto [at, gx, gy, e] = point;
  const float x = float(at.x - level.centre().x);
  const float y = float(at.y - level.centre().y);
  const float a = level.focal_a;
  // The reciprocal of the focal length before the step, whereas `a` is the plain length after it.
  // With equal lengths c is 1, and the right side comes down to -e as in the other models.
  const float b = 1 / level.focal_b;
  const float c = level.focal_a / level.focal_b;
  return {{(e - x * gx) * b * y - (y * y * b + a) * gy,  //
           (y * gy - e) * b * x + (x * x * b + a) * gx,  //
           (x * gy - y * gx) * c},
          (1 - c) * (x * gx + y * gy) - e};
}

// The matrix of the turn about the vector p by its length, through its quaternion (w, x, y, z).
qz_lx_motion rotation_matrix(const unknowns& p) {
  const double angle = std::sqrt(double(p[0] * p[0] + p[1] * p[1] + p[2] * p[2]));
  // At rest the quotient would be 0 / 0, so its limit of one half is used, and the matrix is the
  // identity. For p = (0, 0, pi / 2), w and z are both about 0.707, and the first row becomes 0,
  // -1, 0.
  const double k = angle == 0 ? 0.5 : std::sin(angle / 2) / angle;
  const double w = std::cos(angle / 2), x = k * p[0], y = k * p[1], z = k * p[2];
  return {{w * w + x * x - y * y - z * z, 2 * (x * y - w * z), 2 * (x * z + w * y),  //
           2 * (x * y + w * z), w * w - x * x + y * y - z * z, 2 * (y * z - w * x),  //
           2 * (x * z - w * y), 2 * (y * z + w * x), w * w - x * x - y * y + z * z}};
}

// `first` and then `second`, with a last entry of 1.
qz_lx_motion operator*(const qz_lx_motion& second, const qz_lx_motion& first) {
  const auto entry = [&](int i, int j) {
    const double* const row = &second.m[3 * i];
    return row[0] * first.m[j] + row[1] * first.m[3 + j] + row[2] * first.m[6 + j];
  };
  qz_lx_motion product;
  // The ninth entry keeps the 1 it was constructed with. A zero divisor gives entries that are not
  // finite, which qz_lx_motion_compose looks for after its product.
  for (int k = 0; k < 8; k++) product.m[k] = entry(k / 3, k % 3) / entry(2, 2);
  return product;
}

qz_lx_motion shift_by(double x, double y) { return {{1, 0, x, 0, 1, y, 0, 0, 1}}; }

qz_lx_motion rotation_step(const unknowns& p, const level_geometry& level) {
  // Read from the right: pixels about the centre become rays of depth 1, the rays are turned, and
  // the new focal length brings them back to pixels.
  const qz_lx_motion around_origin =
      zoom_by(level.focal_a) * rotation_matrix(p) * zoom_by(1.0 / level.focal_b);
  return qz_lx_homography_recenter(around_origin, level.centre());
}

// In the order of qz_lx_me_model.
constexpr motion_model models[] = {
    {6, false, qz_lx_window_projective, affine_equation, affine_step},
    {3, false, qz_lx_window_projective, rigid_equation, rigid_step},
    {2, false, qz_lx_window_translated, translation_equation, translation_step},
    {8, true, qz_lx_window_projective, projective_equation, projective_step},
    {3, true, qz_lx_window_projective, rotation_equation, rotation_step},
};

bool is_finite(const qz_lx_motion& motion) {
  return std::ranges::all_of(motion.m, [](double entry) { return std::isfinite(entry); });
}

// Only the status counts: whatever the call reports other than rukStsNoErr is taken as a fold.
bool folds(const qz_lx_motion& motion, ruk_size size) {
  const auto& m = motion.m;
  const double rows[3][3] = {{m[0], m[1], m[2]}, {m[3], m[4], m[5]}, {m[6], m[7], m[8]}};
  double quad[4][2];
  return ruk_get_perspective_quad({0, 0, size.width, size.height}, quad, rows) != rukStsNoErr;
}

}  // namespace

bool is_known_model(int32_t model) { return model >= 0 && model < std::ssize(models); }

// The index is checked first, so a negative or too large number does not reach past the table.
const motion_model& motion_model_of(int32_t model) {
  return models[is_known_model(model) ? model : QZ_LX_ME_PROJECTIVE];
}

qz_lx_motion zoom_by(double factor) { return {{factor, 0, 0, 0, factor, 0, 0, 0, 1}}; }

// Moves the centre to the origin, applies the motion and moves back. A zoom by 2 about (50, 50)
// becomes x' = 2x - 50, which leaves 50 in place and takes 60 to 70.
qz_lx_motion qz_lx_homography_recenter(const qz_lx_motion& motion, position centre) {
  return shift_by(centre.x, centre.y) * motion * shift_by(-centre.x, -centre.y);
}

double qz_lx_motion_compose(const motion_model& model, qz_lx_motion& motion,
                            const qz_lx_motion& step, ruk_size size) {
  // The order matters: the motion so far acts first and the step on its result. Swapped, the two
  // would give another motion as soon as either turns or zooms.
  motion = step * motion;
  if (!is_finite(motion) || (model.has_perspective && folds(motion, size))) {
    qz_lx_motion_set_identity(motion);
    // The 0 counts as settled in the caller's loop, so the level ends there and the next finer one
    // starts from the identity.
    return 0;
  }

  const double w = size.width, h = size.height;
  double furthest = 0;
  for (const position corner : {position{0, 0}, {w, 0}, {0, h}, {w, h}}) {
    // It is the step that is measured, not the whole motion, so the answer shrinks as the search
    // converges. A step that only shifts by (3, 4) gives 5.
    const position moved = step.map(corner);
    furthest = std::max(furthest, std::hypot(moved.x - corner.x, moved.y - corner.y));
  }
  return furthest;
}

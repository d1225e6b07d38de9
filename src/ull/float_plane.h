// Arithmetic and filters on planes of floats, for the maps that steer noise reduction.
//
// The planes of a call have one size. The destination may be a source unless said otherwise. Not
// all functions on whole planes have a caller in the library.
#pragma once

#include <cmath>
#include <functional>

#include "base/status.h"
#include "util/owned_plane.h"
#include "util/plane_ops.h"

using float_source = plane<const float>;

// It tests false without memory, or if the size is not positive.
owned_plane<float> qz_lx_float_plane_alloc(ruk_size size, float fill);

// Element by element ------------------------------------------------------------------------------

inline void qz_lx_float_add(float_source a, float_source b, plane<float> dst) {
  transform_plane(dst, std::plus(), a, b);
}
inline void qz_lx_float_sub(float_source a, float_source b, plane<float> dst) {
  transform_plane(dst, std::minus(), a, b);
}
inline void qz_lx_float_mul(float_source a, float_source b, plane<float> dst) {
  transform_plane(dst, std::multiplies(), a, b);
}
inline void qz_lx_float_div(float_source a, float_source b, plane<float> dst) {
  transform_plane(dst, std::divides(), a, b);
}
inline void qz_lx_float_min(float_source a, float_source b, plane<float> dst) {
  transform_plane(dst, std::ranges::min, a, b);
}
inline void qz_lx_float_square(float_source src, plane<float> dst) {
  qz_lx_float_mul(src, src, dst);
}
inline void qz_lx_float_plane_copy(float_source src, plane<float> dst) { copy_plane(src, dst); }

void qz_lx_float_sqr_diff(float_source a, float_source b, plane<float> dst);
void qz_lx_float_scale(float_source src, float factor, plane<float> dst);
void qz_lx_float_sqrt(float_source src, plane<float> dst);

// The nearest value that a word of `bits` bits holds, at most 23, of which `frac` lie behind the
// point. Ties go to the even word; what is negative or no number becomes 0.
LX_INLINE float qz_lx_float_quantize(int bits, int frac, float x) {
  constexpr float no_fractions = 1 << 23;
  const float unit = float(1 << frac);
  const float highest = float((1 << bits) - 1);
  const float positive = x > 0 ? x * unit : 0;
  const float word = (positive < highest ? positive : highest) + no_fractions - no_fractions;
  return word * (1 / unit);
}

// A byte stands for its 256th part.
LX_INLINE uint8_t nearest_byte(float x) { return uint8_t(qz_lx_float_quantize(8, 8, x) * 256); }

void qz_lx_float_plane_quantize(int bits, int frac, plane<float> samples);

// Filters -----------------------------------------------------------------------------------------
//
// Each is QZ_LX_ALGO_BAD_ARGUMENT for an empty plane. So is an even window of an extreme, and one
// of less than 3 taps for a mean.

// Fills `margin` samples before and behind a row with its nearest ones.
inline void repeat_ends(float* row, int width, int margin) {
  std::fill_n(row - margin, margin, row[0]);
  std::fill_n(row + width, margin, row[width - 1]);
}

// `dst` is another plane, as wide as `src` is high.
qz_lx_algo_status qz_lx_float_transpose(float_source src, plane<float> dst);

// The 2 * radius + 1 taps of `kernel` along the rows and then along the columns. Around the plane
// lie its nearest samples (ruk_border_repl) or zeros (ruk_border_const). The radius is at least 1.
qz_lx_algo_status qz_lx_float_separable_filter(float_source src, plane<float> dst,
                                               const float* kernel, int radius,
                                               ruk_border_type border);

// The same with the nearest samples around, and `window` taps of one weight; an even window has one
// tap less. Other means: util/plane_filters.h.
qz_lx_algo_status box_filter(float_source src, plane<float> dst, int window, float weight);

// The extreme of the square around each sample, whose side is odd.
qz_lx_algo_status qz_lx_float_min_max_filter(float_source src, plane<float> dst, int window,
                                             bool take_max);

// The variance in that square, into another plane.
qz_lx_algo_status qz_lx_float_local_variance(float_source src, plane<float> dst, int window);

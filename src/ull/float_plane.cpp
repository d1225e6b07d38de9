// A filter works down the columns, where whole rows are combined at once: first those of the
// transposed plane, then those of the plane itself.
#include "ull/float_plane.h"

#include <cfloat>

namespace {

struct column_window {
  int radius;
  float start;  // of every result
  bool replicates;
};

// Takes each tap of the window into the result with step(result, sample, tap).
template <class Step>
void fold_columns(float_source src, plane<float> dst, column_window window, Step step) {
  parallel_bands(dst.size(), [=](int first, int last) {
    for (int y = first; y < last; y++) {
      float* const __restrict results = dst[y];
      std::fill_n(results, dst.width, window.start);
      for (int tap = 0; tap <= 2 * window.radius; tap++) {
        const int row = y - window.radius + tap;
        const int inside = std::clamp(row, 0, src.height - 1);
        if (row != inside && !window.replicates) continue;
        for (int x = 0; x < dst.width; x++) results[x] = step(results[x], src[inside][x], tap);
      }
    }
  });
}

template <class Step>
qz_lx_algo_status fold_both_ways(float_source src, plane<float> dst, column_window window,
                                 Step step) {
  if (dst.empty()) return QZ_LX_ALGO_BAD_ARGUMENT;
  const owned_plane<float> upright(dst.size());
  const plane_stack<float, 2> turned({dst.height, dst.width});
  if (!upright || !turned) return QZ_LX_ALGO_NO_MEMORY;
  qz_lx_float_transpose(src, turned[0]);
  fold_columns(turned[0], turned[1], window, step);
  qz_lx_float_transpose(turned[1], upright);
  fold_columns(upright, dst, window, step);
  return QZ_LX_ALGO_OK;
}

}  // namespace

owned_plane<float> qz_lx_float_plane_alloc(ruk_size size, float fill) {
  owned_plane<float> made(size);
  if (made) fill_plane(made, fill);
  return made;
}

void qz_lx_float_sqr_diff(float_source a, float_source b, plane<float> dst) {
  const auto squared_difference = [](float x, float y) { return (x - y) * (x - y); };
  transform_plane(dst, squared_difference, a, b);
}

void qz_lx_float_scale(float_source src, float factor, plane<float> dst) {
  transform_plane(dst, std::bind_front(std::multiplies(), factor), src);
}

void qz_lx_float_sqrt(float_source src, plane<float> dst) { transform_plane(dst, sqrtf, src); }

void qz_lx_float_plane_quantize(int bits, int frac, plane<float> samples) {
  const auto quantized = [=](float x) { return qz_lx_float_quantize(bits, frac, x); };
  transform_plane(samples, quantized, samples);
}

qz_lx_algo_status qz_lx_float_transpose(float_source src, plane<float> dst) {
  if (dst.empty() || dst.data == src.data) return QZ_LX_ALGO_BAD_ARGUMENT;
  constexpr int strip = 8;  // rows of `src` that the cache holds whatever their step
  for (int top = 0; top < src.height; top += strip) {
    const int bottom = std::min(top + strip, src.height);
    for (int x = 0; x < src.width; x++) {
      for (int y = top; y < bottom; y++) dst[x][y] = src[y][x];
    }
  }
  return QZ_LX_ALGO_OK;
}

qz_lx_algo_status qz_lx_float_separable_filter(float_source src, plane<float> dst,
                                               const float* kernel, int radius,
                                               ruk_border_type border) {
  if (radius <= 0) return QZ_LX_ALGO_BAD_ARGUMENT;
  const auto add = [=](float sum, float sample, int tap) { return sum + kernel[tap] * sample; };
  return fold_both_ways(src, dst, {radius, 0, border == ruk_border_repl}, add);
}

qz_lx_algo_status box_filter(float_source src, plane<float> dst, int window, float weight) {
  if (window <= 0) return QZ_LX_ALGO_BAD_ARGUMENT;
  const owned_plane<float> kernel = qz_lx_float_plane_alloc({window, 1}, weight);
  if (!kernel) return QZ_LX_ALGO_NO_MEMORY;
  return qz_lx_float_separable_filter(src, dst, kernel[0], (window - 1) / 2, ruk_border_repl);
}

qz_lx_algo_status qz_lx_float_min_max_filter(float_source src, plane<float> dst, int window,
                                             bool take_max) {
  if (window % 2 != 1) return QZ_LX_ALGO_BAD_ARGUMENT;
  const auto larger = [](float a, float b, int) { return std::max(a, b); };
  const auto smaller = [](float a, float b, int) { return std::min(a, b); };
  return take_max ? fold_both_ways(src, dst, {window / 2, -FLT_MAX, true}, larger)
                  : fold_both_ways(src, dst, {window / 2, FLT_MAX, true}, smaller);
}

qz_lx_algo_status qz_lx_float_local_variance(float_source src, plane<float> dst, int window) {
  if (dst.empty() || dst.data == src.data) return QZ_LX_ALGO_BAD_ARGUMENT;
  const owned_plane<float> mean(dst.size());
  if (!mean) return QZ_LX_ALGO_NO_MEMORY;
  if (const auto failure = box_filter(src, mean, window, 1.0f / window)) return failure;
  qz_lx_float_square(src, dst);
  if (const auto failure = box_filter(dst, dst, window, 1.0f / window)) return failure;
  qz_lx_float_square(mean, mean);
  qz_lx_float_sub(dst, mean, dst);
  return QZ_LX_ALGO_OK;
}

// A filter goes down the plane once, with a ring of the rows that it has filtered along their
// length. It needs no second plane, and runs on its caller's thread.
#include "ull/float_plane.h"

#include <cfloat>

namespace {

// Does arithmetic on planes of floats and filters them by one shared routine. fold_both_ways pads
// each row, folds it along its length into a ring of 2 * radius + 1 rows, then folds the ring down
// the columns and hands the result to `take`. The box, separable and extreme filters differ in the
// step, the start value and the border they give it. A result row comes out only after its source
// row was read for the last time, so these filters can write onto their source.
struct filter_window {
  int radius;
  float start;  // of every result
  bool replicates;
};

// Takes each tap into a result with step(result, sample, tap), first along the rows and then along
// the columns. take(y, results) receives a row when that row of `src` is no longer needed.
template <class Step, class Take>
qz_lx_algo_status fold_both_ways(float_source src, filter_window window, Step step, Take take) {
  if (src.empty()) return QZ_LX_ALGO_BAD_ARGUMENT;
  const int radius = window.radius, taps = 2 * radius + 1, width = src.width;
  // One row more than the ring needs: `line` holds first the padded source row and later the
  // finished result.
  const owned_plane<float> rows(width + 2 * radius, taps + 1);
  if (!rows) return QZ_LX_ALGO_NO_MEMORY;
  float* const line = rows[taps];
  // y begins at -radius, so the index is never negative. With radius 1, rows -1, 0 and 1 take
  // places 0, 1 and 2, and row 2 replaces row -1.
  const auto ring = [&](int y) { return rows[(y + radius) % taps]; };
  const auto fold = [&](float* __restrict results, auto samples_of) {
    std::fill_n(results, width, window.start);
    for (int tap = 0; tap < taps; tap++) {
      const float* const samples = samples_of(tap);
      for (int x = 0; x < width; x++) results[x] = step(results[x], samples[x], tap);
    }
  };
  for (int y = -radius; y < src.height + radius; y++) {
    const int nearest = std::clamp(y, 0, src.height - 1);
    // The whole line is cleared each time, because the last result was written over it. Rows above
    // and below the plane then stay zero.
    if (!window.replicates) std::fill_n(line, rows.width, 0);
    if (window.replicates || y == nearest) std::copy_n(src[nearest], width, line + radius);
    if (window.replicates) repeat_ends(line + radius, width, radius);
    // Tap t of result x reads line[x + t], which is source column x - radius + t.
    fold(ring(y), [&](int tap) { return line + tap; });
    // The first 2 * radius rows only fill the ring. The row y = radius completes it and yields
    // result row 0.
    if (y < radius) continue;
    // Goes from the oldest row to the newest, so that kernel taps meet their rows in order. The
    // line may be overwritten, as its samples are already folded into the ring.
    fold(line, [&](int tap) { return ring(y - 2 * radius + tap); });
    take(y - radius, line);
  }
  return QZ_LX_ALGO_OK;
}

auto into(plane<float> dst) {
  return [=](int y, const float* results) { std::copy_n(results, dst.width, dst[y]); };
}

template <class Take>
qz_lx_algo_status fold_box(float_source src, int window, float weight, Take take) {
  if (window < 3) return QZ_LX_ALGO_BAD_ARGUMENT;
  // The weight applies once along the rows and once down the columns. With 5 taps of 0.2, each of
  // the 25 samples counts 0.04.
  const auto add = [=](float sum, float sample, int) { return sum + weight * sample; };
  return fold_both_ways(src, {(window - 1) / 2, 0, true}, add, take);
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
  // In place, samples would be overwritten before they were read.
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
  return fold_both_ways(src, {radius, 0, border == ruk_border_repl}, add, into(dst));
}

qz_lx_algo_status box_filter(float_source src, plane<float> dst, int window, float weight) {
  return fold_box(src, window, weight, into(dst));
}

qz_lx_algo_status qz_lx_float_min_max_filter(float_source src, plane<float> dst, int window,
                                             bool take_max) {
  // This refuses zero and negative windows as well, for -3 % 2 is -1. A window of 1 has radius 0.
  if (window % 2 != 1) return QZ_LX_ALGO_BAD_ARGUMENT;
  const auto larger = [](float a, float b, int) { return std::max(a, b); };
  const auto smaller = [](float a, float b, int) { return std::min(a, b); };
  // The start values lose against any sample within the range of finite floats, so the first tap
  // replaces them.
  return take_max ? fold_both_ways(src, {window / 2, -FLT_MAX, true}, larger, into(dst))
                  : fold_both_ways(src, {window / 2, FLT_MAX, true}, smaller, into(dst));
}

qz_lx_algo_status qz_lx_float_local_variance(float_source src, plane<float> dst, int window) {
  if (dst.empty() || dst.data == src.data) return QZ_LX_ALGO_BAD_ARGUMENT;
  // The variance is the mean of the squares minus the square of the mean. The squares go to `dst`
  // because `src` is read again for the means.
  qz_lx_float_square(src, dst);
  if (const auto failure = box_filter(dst, dst, window, 1.0f / window)) return failure;
  // Subtracts each row of means as it is finished, so the means need no plane of their own.
  return fold_box(src, window, 1.0f / window, [=](int y, const float* means) {
    for (int x = 0; x < dst.width; x++) dst[y][x] -= means[x] * means[x];
  });
}

// The kernels of filters with float taps.
#include <type_traits>

#include "kit/core/level.h"
#include "kit/filter/float_filter_rules.h"

namespace LEVEL {
namespace {

using tap_vector = pixel<float, 4>;

// The 16s kernels take a value times 2^16, as their taps are divided by it.
struct upper_half {
  element<int16_t> value;

  // The product is exact, as 16 significant bits times a power of two fit a float. So -32768
  // becomes -2^31, and a tap of 0.5, stored as 0.5 / 65536, still gives -16384.
  operator float() const { return value * 65536.f; }
};

// Lays out one row per tap: a step of `stride` elements in the source goes with a step of four
// floats in the taps. With c3, tap 2 thus meets src[i + 6] for sum i.
template <layout pixels, class T>
auto line_of(const T* src, const float* taps) {
  using sample = std::conditional_t<std::is_same_v<T, int16_t>, upper_half, T>;
  const rows samples(reinterpret_cast<const sample*>(src), pixels.stride * sizeof(T));
  const rows vectors(reinterpret_cast<const tap_vector*>(taps), sizeof(tap_vector));
  return tap_line<sample, tap_vector>{samples, vectors};
}

template <layout pixels, class T>
void sum_row(const T* src, float* acc, size_t width, const float* taps, int kernelWidth,
             int accumulate) {
  const row_update update = {.adds = accumulate != 0, .shared = false};
  apply_kernel_row(acc, width, line_of<pixels>(src, taps), kernelWidth, update);
}

template <layout pixels, class T>
void sum_row_pair(const T* src, float* accA, float* accB, size_t width, const float* tapsA,
                  const float* tapsB, int kernelWidth, int rowIndex) {
  // The sums of A must already hold an earlier source row. B begins one row later, so row 1 is its
  // first and replaces what was there.
  const row_update update_a = {.adds = true, .shared = true};
  const row_update update_b = {.adds = rowIndex != 1, .shared = true};
  apply_kernel_row(accA, width, line_of<pixels>(src, tapsA), kernelWidth, update_a);
  apply_kernel_row(accB, width, line_of<pixels>(src, tapsB), kernelWidth, update_b);
}

void sum_column(const uint8_t* src, float* acc, int64_t width, const float* taps, int accumulate) {
  // With a single tap the stride plays no part, so `width` may count elements of any number of
  // channels.
  const auto add = [](float_sums& sums, const auto& line) { sums.add_in_turn(line, 1); };
  update_sums(acc, width, line_of<c1>(src, taps), accumulate != 0, add);
}

// How it is called below.
constexpr int replace = 0;
constexpr int add = 1;
constexpr ptrdiff_t next_tap = 4;

// Taps t0 to t2 take three steps: this one with `src` at r0 and `taps` at t0, then end_column_pair
// with `src` at r2 and `taps` at t1. That leaves r0 t0 + r1 t1 + r2 t2 in acc0 and r1 t0 + r2 t1 +
// r3 t2 in acc1.
void start_column_pair(const uint8_t* src, int srcStep, float* acc0, float* acc1, int width,
                       const float* taps) {
  sum_column(src, acc0, width, taps, replace);
  sum_column(src + srcStep, acc0, width, taps + next_tap, add);
  sum_column(src + srcStep, acc1, width, taps, replace);
}

void end_column_pair(const uint8_t* src, int srcStep, float* acc0, float* acc1, int width,
                     const float* taps) {
  sum_column(src, acc0, width, taps + next_tap, add);
  sum_column(src, acc1, width, taps, add);
  sum_column(src + srcStep, acc1, width, taps + next_tap, add);
}

// One source row serves three successive outputs, the earliest with the latest tap. Only acc2 can
// start here, so acc0 and acc1 must hold sums already.
void sum_column3(const uint8_t* src, float* acc0, float* acc1, float* acc2, int width,
                 const float* taps, int mode) {
  sum_column(src, acc0, width, taps + 2 * next_tap, add);
  sum_column(src, acc1, width, taps + next_tap, add);
  sum_column(src, acc2, width, taps, mode == 2 ? replace : add);
}

template <layout pixels, class T>
int filter_columns(const T* src, int srcStep, T* dst, int dstStep, int width, int height,
                   const float* kernelLast, int tapCount, void*) {
  if (tapCount < 3) return 0;
  constexpr bool floats = sizeof(T) == 4;
  // Float widths count pixels: 5 pixels with a stride of 4 make 20 elements. Integer widths count
  // elements already.
  const ruk_size size = {floats ? width * pixels.stride : width, height};
  return filter_region<pixels, T>({src, srcStep}, {dst, dstStep}, size, kernelLast, {1, tapCount},
                                  floats ? 3 : 0, convolve_in_groups<T, pixels>);
}

template <layout pixels>
ptrdiff_t filter_2d(const float* src, ptrdiff_t srcStep, float* dst, ptrdiff_t dstStep, int width,
                    int height, const float* kernelLast, int kernelWidth, int kernelHeight, void*) {
  const bool any_address = pixels.stride == 4;
  // Nothing is written yet, so 0 leaves the whole region to the caller. With c1 and a step of 4098
  // bytes, five kernel columns are refused here, but three go on.
  if (kernelWidth < 3 || (!any_address && kernelWidth > 3 && srcStep % 4 != 0)) return 0;
  // Only with a step of whole vectors must every row begin with a whole float.
  const unsigned refused = any_address ? 0 : srcStep % 16 == 0 ? 3 : 2;
  const auto make_row = [](const auto& filter, ptrdiff_t y) {
    convolve_in_turn(filter, {y, 0, filter.roi.width});
  };
  return filter_region<pixels, float>({src, srcStep}, {dst, dstStep},
                                      {width * pixels.stride, height}, kernelLast,
                                      {kernelWidth, kernelHeight}, refused, make_row);
}

}  // namespace
}  // namespace LEVEL

#include "kit/filter/float_filter_kernels.h"

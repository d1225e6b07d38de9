// What every convolution is made of: its arguments and their checks, and the window in which the
// taps meet the source. A row filter has a kernel of one row, a column filter one of one column.
#pragma once

#include "kit/core/checks.h"
#include "kit/core/level.h"
#include "kit/core/rows.h"

namespace LEVEL {
namespace {

// A line of taps through the windows of neighbouring outputs: for the output i places to the right,
// tap k meets samples[k][i].
template <class T, class Tap>
struct tap_line {
  rows<const T> samples;
  rows<const Tap> taps;

  Tap tap(ptrdiff_t k) const { return *taps[k]; }
  tap_line from(ptrdiff_t k) const { return {{samples[k], samples.step}, {taps[k], taps.step}}; }
  tap_line at_output(ptrdiff_t i) const { return {{samples.first + i, samples.step}, taps}; }
};

// The source pixels of one output, from the top left one on. The kernel is applied flipped, so the
// taps that they meet lie at falling addresses.
template <class T, class Tap, layout pixels = c1>
struct window {
  rows<const T> samples;
  const Tap* last_tap;  // of the kernel: it meets the top left pixel
  ruk_size size;

  tap_line<T, Tap> row(ptrdiff_t y) const {
    constexpr ptrdiff_t pixel_size = pixels.stride * sizeof(T);
    return {{samples[y], pixel_size}, {last_tap - y * size.width, -ptrdiff_t(sizeof(Tap))}};
  }
  // All taps of a kernel that is one row or one column.
  tap_line<T, Tap> line() const {
    if (size.height == 1) return row(0);
    return {samples, {last_tap, -ptrdiff_t(sizeof(Tap))}};
  }
};

// With several channels, each is filtered like an image of its own. `roi` and x count elements, the
// kernel and its anchor pixels.
template <class T, class Tap, layout pixels = c1>
struct convolution {
  rows<const T> src;
  rows<T> dst;
  ruk_size roi;
  const Tap* kernel;
  ruk_size kernel_size;
  ruk_point anchor;

  int64_t taps() const { return int64_t(kernel_size.width) * kernel_size.height; }

  window<T, Tap, pixels> window_at(ptrdiff_t x, ptrdiff_t y) const {
    constexpr int stride = pixels.stride;
    const ptrdiff_t left = x + stride * anchor.x - stride * (kernel_size.width - 1);
    const ptrdiff_t top = y + anchor.y - (kernel_size.height - 1);
    return {{src[top] + left, src.step}, kernel + taps() - 1, kernel_size};
  }

  // Asks the caches for what the output below (x, y) will need and this one does not.
  void fetch_ahead(ptrdiff_t x, ptrdiff_t y) const {
    __builtin_prefetch(src[y + 1 + anchor.y] + x);
    __builtin_prefetch(dst[y + 1] + x);
  }

  ruk_status check(int divisor = 1) const {
    if (!kernel) return rukStsNullPtrErr;
    if (ruk_status status = check_images<steps::any>(roi, src, dst)) return status;
    if (kernel_size.width <= 0 || kernel_size.height <= 0) return rukStsSizeErr;
    if (divisor == 0) return rukStsDivisorErr;
    constexpr int64_t pixel_size = sizeof(T);
    const int64_t source_width = int64_t(roi.width) + kernel_size.width - 1;
    const bool rows_fit =
        src.step >= source_width * pixel_size && dst.step >= roi.width * pixel_size;
    return rows_fit ? rukStsNoErr : rukStsStepErr;
  }

  void cut_steps_to_whole_pixels() {
    src = whole_step(src);
    dst = whole_step(dst);
  }

  // Whether a level with forms of its own for long rows takes them. These round to integers in the
  // caller's mode and may add in another order, so the results show it.
  bool suits_vectors(int64_t taps_in_line) const {
    return !is_baseline && taps_in_line >= 3 && roi.width >= 16;
  }
};

}  // namespace
}  // namespace LEVEL

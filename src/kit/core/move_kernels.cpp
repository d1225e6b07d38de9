// The kernels that move pixels: the rules of the public functions, for pixels of several channels.
#include "kit/core/move_rules.h"

namespace LEVEL {
namespace {

// A pixel of `Bytes` single bytes stands for an element of that size, so one template serves them
// all, at any address. The value is passed by copy, so it is read before the first store.
template <int Bytes>
void* set(const void* value, void* dst, uint32_t n) {
  using whole = pixel<uint8_t, Bytes>;
  fill_row<whole>(n, static_cast<whole*>(dst), *static_cast<const whole*>(value));
  return dst;
}

uint16_t* set_value(uint16_t value, uint16_t* dst, int n) {
  fill_row<uint16_t>(n, dst, value);
  return dst;
}

template <layout pixels, class T>
void fill(const T* pattern, T* dst, uint32_t bytes, int) {
  // The row length comes in bytes and is cut to whole pixels. With three floats a pixel takes 12
  // bytes, so a row of 40 gets 3 pixels and its last 4 bytes stay as they were.
  constexpr int size = pixels.channels * sizeof(T);
  set<size>(pattern, dst, bytes / size);
}

// Writes pixels that lie `step` elements apart where the byte in a mask is not 0.
template <layout pixels, int step, class T>
void write_masked(const element<T>* from, element<T>* to, ptrdiff_t n, const uint8_t* mask) {
  // Elsewhere a pixel is written back, so that whole registers are stored.
  const auto write = [=](ptrdiff_t first, ptrdiff_t last, auto is_chosen) {
#pragma GCC ivdep
    for (ptrdiff_t x = first; x < last; x++) {
#pragma GCC unroll 4
      for (int c = 0; c < pixels.channels; c++) {
        // A step of 0 reads the same pixel for every x, which is how set_masked repeats its
        // pattern.
        const T value = from[x * step + c];
        element<T>& kept = to[x * pixels.stride + c];
        kept = is_chosen(x) ? value : kept;
      }
    }
  };
  const auto by_mask = [=](ptrdiff_t x) { return mask[x]; };  // with a bool, one loop stays scalar
  if (pixels.channels == 1) return write(0, n, by_mask);
  // Pixels of several channels take so long that it pays to look at the mask first.
  constexpr ptrdiff_t block = 128;
  for (ptrdiff_t x = 0; x < n; x += block) {
    const ptrdiff_t end = min(x + block, n);
    // A byte is enough for the count, as a block has at most 128 pixels.
    uint8_t chosen = 0;
    // Any mask byte but 0 counts as one, so the sum equals the block's length only if all are
    // chosen. For 300 pixels the last block has 44, and `end - x` allows for that.
    for (ptrdiff_t i = x; i < end; i++) chosen += mask[i] != 0;
    if (chosen == end - x) {
      // A full block needs neither the mask nor the old pixels. A block with none chosen is not
      // written at all.
      write(x, end, [](ptrdiff_t) { return true; });
    } else if (chosen > 0) {
      write(x, end, by_mask);
    }
  }
}

template <layout pixels, class T>
void set_masked(const T* pattern, T* dst, uint32_t n, const uint8_t* mask) {
  // The pattern is copied before anything is written, so it may lie at any address, even within
  // `dst`.
  const auto value = per_channel<pixels>(pattern);
  write_masked<pixels, 0, T>(value.channel, dst, n, mask);
}

template <layout pixels, class T>
void copy_masked(const T* src, T* dst, uint32_t n, const uint8_t* mask) {
  write_masked<pixels, pixels.stride, T>(src, dst, n, mask);
}

template <class T>
void copy_colors(const T* src, T* dst, uint32_t n) {
  // `n` is divided by the stride of 4: 10 samples make 2 pixels, and the last 2 samples are not
  // touched.
  map_elements<ac4>(n, 1, itself, rows(dst, 0), rows(src, 0));
}

template <layout from, layout to, class T>
void copy_channel(const T* src, T* dst, uint32_t n) {
  const element<T>* const source = src;
  element<T>* const destination = dst;
  // From c1 to c4, element 2 of the plane goes to element 8, and the channels between are left
  // alone.
  for (ptrdiff_t x = 0; x < n; x++) destination[x * to.stride] = source[x * from.stride];
}

template <layout pixels, class T>
void split(const T* src, int srcStep, T* const* planes, int dstStep, uint32_t width,
           uint32_t height) {
  for (ptrdiff_t y = 0; y < height; y++) {
    const element<T>* const from = rows(src, srcStep)[y];
    element<T>* to[pixels.channels];
    // All planes share one step in bytes, so each plane's row is found once, outside the pixel
    // loop.
    for (int c = 0; c < pixels.channels; c++) to[c] = rows(planes[c], dstStep)[y];
#pragma GCC ivdep
    for (ptrdiff_t x = 0; x < width; x++) {
#pragma GCC unroll 4
      for (int c = 0; c < pixels.channels; c++) to[c][x] = from[x * pixels.stride + c];
    }
  }
}

template <layout pixels, class T>
void join(const T* const* planes, int srcStep, T* dst, int dstStep, uint32_t width, uint32_t height,
          int) {
  for (ptrdiff_t y = 0; y < height; y++) {
    element<T>* const to = rows(dst, dstStep)[y];
    const element<T>* from[pixels.channels];
    for (int c = 0; c < pixels.channels; c++) from[c] = rows(planes[c], srcStep)[y];
#pragma GCC ivdep
    for (ptrdiff_t x = 0; x < width; x++) {
#pragma GCC unroll 4
      for (int c = 0; c < pixels.channels; c++) to[x * pixels.stride + c] = from[c][x];
    }
  }
}

template <layout pixels>
void const_border(const uint8_t* src, int srcStep, int srcWidth, int srcHeight, uint8_t* dst,
                  int dstStep, int dstWidth, int dstHeight, int topBorderHeight,
                  int leftBorderWidth, const uint8_t* value) {
  using whole = pixel<uint8_t, pixels.channels>;
  const rows from(reinterpret_cast<const whole*>(src), srcStep);
  const rows to(reinterpret_cast<whole*>(dst), dstStep);
  // With whole pixels as elements, widths and the left border count pixels, while steps stay in
  // bytes. Sizes that surround refuses leave `dst` unwritten, and its status goes no further.
  surround(from, {srcWidth, srcHeight}, to, {dstWidth, dstHeight}, topBorderHeight, leftBorderWidth,
           reinterpret_cast<const whole*>(value));
}

}  // namespace
}  // namespace LEVEL

#include "kit/core/move_kernels.h"

// The kernels that move pixels: the rules of the public functions, for pixels of several channels.
#include "kit/core/move_rules.h"

namespace LEVEL {
namespace {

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
  constexpr int size = pixels.channels * sizeof(T);
  set<size>(pattern, dst, bytes / size);
}

template <layout pixels, class T>
void set_masked(const T* pattern, T* dst, uint32_t n, const uint8_t* mask) {
  for (ptrdiff_t x = 0; x < n; x++) {
    if (mask[x]) copy_row<T>(pixels.channels, dst + x * pixels.stride, pattern);
  }
}

template <layout pixels, class T>
void copy_masked(const T* src, T* dst, uint32_t n, const uint8_t* mask) {
  for (ptrdiff_t x = 0; x < n; x++) {
    const ptrdiff_t at = x * pixels.stride;
    if (mask[x]) copy_row<T>(pixels.channels, dst + at, src + at);
  }
}

template <class T>
void copy_colors(const T* src, T* dst, uint32_t n) {
  map_elements<ac4>(n, 1, itself, rows(dst, 0), rows(src, 0));
}

template <layout from, layout to, class T>
void copy_channel(const T* src, T* dst, uint32_t n) {
  const element<T>* const source = src;
  element<T>* const destination = dst;
  for (ptrdiff_t x = 0; x < n; x++) destination[x * to.stride] = source[x * from.stride];
}

template <layout pixels, class T>
void split(const T* src, int srcStep, T* const* planes, int dstStep, uint32_t width,
           uint32_t height) {
  for (ptrdiff_t y = 0; y < height; y++) {
    for (int c = 0; c < pixels.channels; c++) {
      copy_channel<pixels, c1, T>(rows(src, srcStep)[y] + c, rows(planes[c], dstStep)[y], width);
    }
  }
}

template <layout pixels, class T>
void join(const T* const* planes, int srcStep, T* dst, int dstStep, uint32_t width, uint32_t height,
          int) {
  for (ptrdiff_t y = 0; y < height; y++) {
    for (int c = 0; c < pixels.channels; c++) {
      copy_channel<c1, pixels, T>(rows(planes[c], srcStep)[y], rows(dst, dstStep)[y] + c, width);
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
  surround(from, {srcWidth, srcHeight}, to, {dstWidth, dstHeight}, topBorderHeight, leftBorderWidth,
           reinterpret_cast<const whole*>(value));
}

}  // namespace
}  // namespace LEVEL

#include "kit/core/move_kernels.h"

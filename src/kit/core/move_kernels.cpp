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

// A pixel as one element.
template <layout pixels, class T>
using whole_pixel = element<std::conditional_t<pixels.channels == 1, T, pixel<T, pixels.channels>>>;

// Calls write(x) for the pixels whose byte in a mask is not 0, for some of them more than once.
template <size_t pixel_size, class Write>
void each_masked(ptrdiff_t n, const uint8_t* mask, Write write) {
  constexpr int block = 256;
  constexpr int group = 8;
  if (n < block || pixel_size == 4) {  // registers can store some of their elements of this size
#pragma GCC ivdep
    for (ptrdiff_t x = 0; x < n; x++) {
      if (mask[x]) write(x);
    }
    return;
  }
  // A branch at each pixel takes too long. So only groups without any are passed over; elsewhere
  // the first pixel of the block is written again in place of those that are left out.
  for (ptrdiff_t end = block; end < n + block; end += block) {
    const ptrdiff_t x = min(end, n) - block;
    int first = 0;
    while (first < block && !mask[x + first]) first++;
    if (first == block) continue;
    uint8_t written[block];
    for (int i = 0; i < block; i++) written[i] = uint8_t(mask[x + i] ? i : first);
    for (int i = 0; i < block; i += group) {
      if (constant_at(reinterpret_cast<const uint64_t*>(mask + x + i)) == 0) continue;
#pragma GCC unroll 8
      for (int k = 0; k < group; k++) write(x + written[i + k]);
    }
  }
}

template <layout pixels, class T>
void set_masked(const T* pattern, T* dst, uint32_t n, const uint8_t* mask) {
  using whole = whole_pixel<pixels, T>;
  const whole value = constant_at(reinterpret_cast<const whole*>(pattern));
  whole* const to = reinterpret_cast<whole*>(dst);
  each_masked<sizeof(whole)>(n, mask, [=](ptrdiff_t x) { to[x] = value; });
}

template <layout pixels, class T>
void copy_masked(const T* src, T* dst, uint32_t n, const uint8_t* mask) {
  using whole = whole_pixel<pixels, T>;
  const whole* const from = reinterpret_cast<const whole*>(src);
  whole* const to = reinterpret_cast<whole*>(dst);
  each_masked<sizeof(whole)>(n, mask, [=](ptrdiff_t x) { to[x] = from[x]; });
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
    const element<T>* const from = rows(src, srcStep)[y];
    element<T>* to[pixels.channels];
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
  surround(from, {srcWidth, srcHeight}, to, {dstWidth, dstHeight}, topBorderHeight, leftBorderWidth,
           reinterpret_cast<const whole*>(value));
}

}  // namespace
}  // namespace LEVEL

#include "kit/core/move_kernels.h"

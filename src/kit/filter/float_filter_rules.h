// What the kernels with float taps share with sources that are built for each level.
#pragma once

#include "kit/core/level.h"
#include "kit/filter/float_rows.h"

namespace LEVEL {
namespace {

// Updates the first sums of a row, run by run: add(sums, line) adds products of the line.
template <class Line, class Add>
void update_sums(element<float>* row, ptrdiff_t end, const Line& line, bool adds, Add add) {
  for (ptrdiff_t x = 0; x < end; x += float_sums::longest) {
    float_sums sums(row + x, min(end - x, float_sums::longest), adds);
    add(sums, line.at_output(x));
  }
}

// What becomes of a row of sums when a row of a kernel is applied.
struct row_update {
  bool adds;    // or the sums are replaced
  bool shared;  // the pass over the source serves two rows of sums
};

// Levels sse3 to sse41 add a kernel row in turn. In a shared pass the last five of 5, 9, 13... taps
// start with a group of three. The outputs that do not fill a vector take the old sum last.
template <class Line>
void apply_kernel_row(element<float>* row, ptrdiff_t width, const Line& line, int taps,
                      row_update update) {
  const int in_turn = update.shared && taps % 4 == 1 && taps > 1 ? taps - 5 : taps;
  const auto in_vectors = [=](float_sums& sums, const Line& line) {
    sums.add_in_turn(line, in_turn);
    if (in_turn < taps) sums.add_in_order(line.from(in_turn), "(0+1+2)+3+4");
  };
  const ptrdiff_t vectors_end = width - width % 4;
  update_sums(row, vectors_end, line, update.adds, in_vectors);
  if (vectors_end == width) return;

  float from_zero[3] = {};
  float_sums rest(from_zero, width - vectors_end, true);
  rest.add_in_turn(line.at_output(vectors_end), taps);
  if (update.adds) rest.add(row + vectors_end);
  rest.store<c1, float>(row, vectors_end, itself);
}

// Runs make_row(filter, y) for each row, up to the first that begins at an address with one of the
// `refused` bits. `src` is the first element of the first window, and `size` counts elements.
template <layout pixels, class T, class MakeRow>
bool filter_region(rows<const T> src, rows<T> dst, ruk_size size, const float* last_tap,
                   ruk_size kernel_size, unsigned refused, MakeRow make_row) {
  const float* const kernel = last_tap + 1 - int64_t(kernel_size.width) * kernel_size.height;
  const ruk_point anchor = {kernel_size.width - 1, kernel_size.height - 1};
  const convolution<T, float, pixels> filter = {src, dst, size, kernel, kernel_size, anchor};
  for (ptrdiff_t y = 0; y < size.height; y++) {
    if (reinterpret_cast<uintptr_t>(src[y]) & refused) return false;
    make_row(filter, y);
  }
  return true;
}

// Makes some outputs anew. Of integers in four channels, one half of each block of eight elements
// that follows an 8-byte boundary of the source may add the last three taps in an order of its own.
template <class T, layout pixels>
void reorder_half_blocks(const convolution<T, float, pixels>& filter, ptrdiff_t y) {
  constexpr bool bytes = sizeof(T) == 1;
  constexpr bool at_sse3 = cpu == ruk_cpu_sse3;
  constexpr tap_order last_three = bytes && !at_sse3 ? "2+0+1" : "0+2+1";
  const int taps = filter.kernel_size.width;
  if (bytes ? taps % 4 != 3 || (taps == 3 && !at_sse3) : taps != 3) return;

  const auto add = [=](float_sums& sums, const auto& window) {
    sums.add_in_turn(window.line(), taps - 3);
    sums.add_in_order(window.line().from(taps - 3), last_three);
  };
  const ptrdiff_t width = filter.roi.width;
  for (ptrdiff_t x = elements_before<T>(8, filter.src[y]); x + 8 <= width; x += 8) {
    const ptrdiff_t half = bytes ? x + 4 : x;
    convolve<float>(filter, {y, half, half + 4}, add, in_current_mode<T>);
  }
}

template <layout pixels, class T>
int filter_rows(const T* src, int srcStep, T* dst, int dstStep, int width, int height,
                const float* kernelLast, int tapCount, void*) {
  if (tapCount < 3) return 0;
  const unsigned refused = sizeof(T) == 4 ? 3 : sizeof(T) == 2 && pixels.stride < 4 ? 1 : 0;
  const auto make_row = [](const auto& filter, ptrdiff_t y) {
    convolve_in_turn(filter, {y, 0, filter.roi.width});
    if constexpr (sizeof(T) < 4 && pixels.stride == 4) reorder_half_blocks(filter, y);
  };
  return filter_region<pixels, T>({src, srcStep}, {dst, dstStep}, {width * pixels.stride, height},
                                  kernelLast, {tapCount, 1}, refused, make_row);
}

}  // namespace
}  // namespace LEVEL

// Supersampling. Unless the image is halved, each destination row is made in three steps on one row
// of floats: the weighted source rows are added up, the sums are reduced across in place, and the
// results are rounded.
#include <cstring>
#include <type_traits>

#include "kit/core/level.h"
#include "kit/core/rounding.h"
#include "kit/core/rows.h"
#include "kit/resize/resize.h"
#include "kit/resize/super_across.h"

namespace LEVEL {
namespace {

// Adds up the source rows of destination row y. A row of weight 0 is not read.
template <class T>
void accumulate(float* sums, ptrdiff_t width, rows<const T> src, const ruk_resize_axis& axis,
                ptrdiff_t y) {
  const ptrdiff_t taps = ruk_resize_super_taps(axis);
  const ptrdiff_t cycle = y / axis.dstReduced * axis.srcReduced;
  const ptrdiff_t first = y % axis.dstReduced * taps;
  std::memset(sums, 0, width * sizeof(float));
  for (ptrdiff_t entry = first; entry < first + taps; entry++) {
    const float weight = axis.weights[entry];
    if (weight == 0) continue;
    const element<T>* const row = src[cycle + axis.index[entry]];
#pragma GCC ivdep
    for (ptrdiff_t x = 0; x < width; x++) sums[x] = add(sums[x], row[x], weight);
  }
}

bool is_halved(const ruk_resize_axis& axis) { return axis.srcReduced == 2 && axis.dstReduced == 1; }

// Makes each pixel the mean of two by two. Two neighbours are read as one word. From level avx on,
// bytes go to the nearest, with ties to even, whatever the thread's mode.
template <class T>
void halve(rows<const T> src, rows<T> dst, ruk_size size) {
  using pair = std::conditional_t<sizeof(T) == 1, uint16_t, uint32_t>;
  const auto pairs_from = [=](int y) {
    return rows(reinterpret_cast<const pair*>(src[y]), 2 * src.step);
  };
  const auto mean = [](pair upper, pair lower) {
    constexpr int bits = 8 * sizeof(T);
    const pair sum = T(upper) + (upper >> bits) + T(lower) + (lower >> bits);
    if (sizeof(T) == 1 && cpu >= ruk_cpu_avx) return T(pair(sum + 1 + (sum >> 2 & 1)) >> 2);
    return T(int_by_mode(int(sum) / 4.f));
  };
  map(size.width, size.height, mean, dst, pairs_from(0), pairs_from(1));
}

float inverse_scale(const ruk_resize_axis& axis) {
  return float(axis.dstReduced) / float(axis.srcReduced);
}

template <class T>
ruk_status supersample(const ruk_resize_call& call) {
  ruk_resize_tile tile;
  if (ruk_status status = ruk_resize_cut_tile(call, sizeof(T), &tile)) return status;
  const ruk_resize_axis& x = *tile.x.axis;
  const ruk_resize_axis& y = *tile.y.axis;
  const ptrdiff_t origin = ruk_resize_first_covered(x, tile.x.first);
  const ptrdiff_t span = ruk_resize_last_covered(x, tile.x.first + tile.x.count - 1) + 1 - origin;
  const rows src(static_cast<const T*>(tile.src) + origin, tile.srcStep);
  const rows dst(static_cast<T*>(tile.dst), tile.dstStep);
  if (tells_ratios_apart && !is_reduced(x) && !is_reduced(y)) {
    each_row(span, tile.y.count, copy_row<T>, dst, rows<const T>(src[tile.y.first], src.step));
    return rukStsNoErr;  // a copy does not warn
  }
  if (is_halved(x) && is_halved(y)) {
    halve<T>({src[2 * tile.y.first], src.step}, dst, {tile.x.count, tile.y.count});
    return tile.status;
  }

  const reduction step = {.row = reinterpret_cast<float*>(tile.buffer),
                          .pixels = tile.x,
                          .origin = origin,
                          .taps = ruk_resize_super_taps(x),
                          .norm = inverse_scale(x) * inverse_scale(y),
                          .movbe = tile.cpu == ruk_cpu_ssse3_movbe};
  reducer* const reduce = reducer_for<T>(x, y);
  const auto round = [](float mean) { return saturate<T>(int_by_mode(mean)); };
  step.row[span] = 0;  // for a spare tap of the last pixel
  for (ptrdiff_t row = 0; row < tile.y.count; row++) {
    accumulate(step.row, span, src, y, tile.y.first + row);
    reduce(step);
    map(tile.x.count, 1, round, rows<T>(dst[row], 0), rows<const float>(step.row, 0));
  }
  return tile.status;
}

}  // namespace

ruk_status ruk_resize_super_8u_c1(const uint8_t* src, int srcStep, uint8_t* dst, int dstStep,
                                  ruk_point dstOffset, ruk_size dstSize, const uint8_t* spec,
                                  uint8_t* buffer) {
  return supersample<uint8_t>(
      {ruk_interp_super, src, srcStep, dst, dstStep, dstOffset, dstSize, spec, buffer});
}
ruk_status ruk_resize_super_16u_c1(const uint16_t* src, int srcStep, uint16_t* dst, int dstStep,
                                   ruk_point dstOffset, ruk_size dstSize, const uint8_t* spec,
                                   uint8_t* buffer) {
  return supersample<uint16_t>(
      {ruk_interp_super, src, srcStep, dst, dstStep, dstOffset, dstSize, spec, buffer});
}

}  // namespace LEVEL

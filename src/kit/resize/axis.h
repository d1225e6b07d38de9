// One axis of a resize: the source pixels of every destination position and their weights.
#pragma once

#include <cstdint>

// Fixed-point weights count in units of 2^-14.
constexpr int ruk_resize_weight_bits = 14;

// What the tables hold for a destination position:
//
//   nearest        index: its source pixel
//   linear         index: the first of its two taps; weights: the share of the second, or
//                  weights16: the same for a row, the shares of both taps for a column
//   cubic, Lanczos index: the source pixel at or before its centre; weights: one for each tap from
//                  index - (lobes - 1) to index + lobes
//
// The tables of supersampling describe one cycle, in which srcReduced pixels become dstReduced.
// Each position has ruk_resize_super_taps entries in both: consecutive pixels of the cycle and how
// much of each it covers. A spare entry repeats the last pixel with the weight 0.
struct ruk_resize_axis {
  int32_t srcLen, dstLen;
  int32_t srcReduced, dstReduced;  // the lengths in lowest terms
  int32_t* index;
  float* weights;
  int16_t* weights16;
  int32_t edgeBefore, edgeAfter;  // the first and the last positions whose taps leave the source
};

// The functions are static, so that no level shares its copy.

// Source pixels for each destination pixel.
static inline double ruk_resize_scale(const ruk_resize_axis& axis) {
  return double(axis.srcReduced) / axis.dstReduced;
}

// The most source pixels that the area of one destination pixel touches.
static inline int32_t ruk_resize_super_taps(const ruk_resize_axis& axis) {
  const int32_t rest = axis.srcReduced % axis.dstReduced;
  return axis.srcReduced / axis.dstReduced + (rest < 2 ? rest : 2);
}

// The source pixels in which the area of a destination pixel begins and ends.
static inline int64_t ruk_resize_first_covered(const ruk_resize_axis& axis, int64_t position) {
  return position * axis.srcReduced / axis.dstReduced;
}
static inline int64_t ruk_resize_last_covered(const ruk_resize_axis& axis, int64_t position) {
  return ((position + 1) * axis.srcReduced - 1) / axis.dstReduced;
}

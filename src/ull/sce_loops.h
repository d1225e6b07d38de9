// How SCE puts a pixel together again from its layers, and its pixel loops.
#pragma once

#include "ull/eighths.h"
#include "util/plane.h"
#include "util/scalar_math.h"

// What becomes of a level of the global background.
struct tone {
  int16_t lifted;
  int16_t gain;  // by which it is lifted, of 4096
};

struct tone_curve {
  tone of[8 * 256];  // by the level in eighths
};

// The luma, and what is left of it after the first and the second smoothing.
struct sce_layers {
  plane<const uint8_t> source;
  plane<const uint16_t> local_background, global_background;

  LX_INLINE sce_layers band(int first, int last) const {
    return {source.band(first, last), local_background.band(first, last),
            global_background.band(first, last)};
  }
};

// The gain of details that are left as they are.
constexpr int unit_detail_gain = 8192;

// Details are lifted like the background that they lie on.
LX_INLINE int16_t lifted_details(int16_t details, tone background) {
  return q15_product(8 * details, background.gain);
}

LX_INLINE int16_t with_details(int16_t base, int16_t details, int16_t gain) {
  const int16_t sum = base + q15_product(32768 / unit_detail_gain * details, gain);
  const int16_t positive = sum > 0 ? sum : 0;
  return positive < 8 * 255 ? positive : 8 * 255;
}

// The lifted background, with the global details and then the local ones, each lifted and times its
// gain. It runs over the size of `out`.
PIXEL_LOOP(void, sce_recombine, const sce_layers& layers, const tone_curve& curve,
           plane<const uint16_t> middle_gain, plane<const uint16_t> detail_gain,
           plane<uint8_t> out);

// The means of the lifted local details in cells of `side` x `side` pixels, in 32nds of a level,
// and those of their squares, in 16ths. It runs over the size of `means`.
PIXEL_LOOP(void, sce_measure_details, const sce_layers& layers, const tone_curve& curve, int side,
           plane<int16_t> means, plane<uint16_t> squares);

// The chroma's gain is (the luma's + offset) * slope, all of 4096. The sum wraps at 16 bits.
struct chroma_gain_line {
  int16_t offset, slope;
};

// Scales the chroma rows from `first` up to `last` about grey.
PIXEL_LOOP(void, qz_lx_sce_chroma_gain_rows, plane<const uint8_t> luma_before,
           const yuv_planes<uint8_t>& picture, chroma_gain_line line, int first, int last);

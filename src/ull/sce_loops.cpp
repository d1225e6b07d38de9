// The passes of SCE over the pixels.
#include "ull/sce_loops.h"

#include "ull/cell_sums.h"
#include "util/lanes.h"

namespace LEVEL {

// With a tone that lifts 640 to 1280 at a gain of 8192 (twice), take a source of 800 eighths, a
// local background of 720 and a global one of 640. Both details are 80 and become 160. A middle
// gain of 8192 adds 160 to make 1440, a detail gain of 16384 adds 320 to make 1760, and the pixel
// is 1760 / 8 = 220.
void sce_recombine(const sce_layers& layers, const tone_curve& curve,
                   plane<const uint16_t> middle_gain, plane<const uint16_t> detail_gain,
                   plane<uint8_t> out) {
  constexpr int piece = 256;
  tone tones[piece];  // looked up apart, so that the rest is vector code
  for (int y = 0; y < out.height; y++) {
    along<piece>(out.width, [&](run at) {
      const uint8_t* const source = layers.source[y] + at.first;
      const uint16_t* const local = layers.local_background[y] + at.first;
      const uint16_t* const global = layers.global_background[y] + at.first;
      const uint16_t* const middle = middle_gain[y] + at.first;
      const uint16_t* const detail = detail_gain[y] + at.first;
      uint8_t* const to = out[y] + at.first;
#pragma GCC unroll 8
      // The global background indexes the curve unchecked, so its levels must stay below 8 * 256.
      for (int x = 0; x < at.count; x++) tones[x] = curve.of[global[x]];
#pragma GCC ivdep
      for (int x = 0; x < at.count; x++) {
        const int16_t global_details = lifted_details(local[x] - global[x], tones[x]);
        const int16_t local_details = lifted_details(in_eighths(source[x]) - local[x], tones[x]);
        const int16_t first_level = with_details(tones[x].lifted, global_details, middle[x]);
        // with_details holds its result to 0 ... 8 * 255, so the rounded shift cannot leave the
        // range of a byte.
        to[x] = qz_lx_round_shift(with_details(first_level, local_details, detail[x]), 3);
      }
    });
  }
}

void sce_measure_details(const sce_layers& layers, const tone_curve& curve, int side,
                         plane<int16_t> means, plane<uint16_t> squares) {
  const auto [source, local, global] = layers;
  const float share = 1.0f / (side * side);
  for (int y = 0; y < means.height; y++) {
    const auto details = [&](int x, int row) {
      return in_eighths(source[y * side + row][x]) - local[y * side + row][x];
    };
    const auto store = [&](int x, int sum, int square_sum) {
      // One tone, that of the pixel in the middle of the cell, stands for the whole cell. This
      // lets the gain be applied once to the sums instead of to each pixel.
      const int background = global[y * side + side / 2][x * side + side / 2];
      // The 8 turns eighths into levels and the 4096 takes out the gain's scale. For a side of 8,
      // details of 16 eighths throughout and a gain of 4096, the mean is stored as 32 * 2 = 64 and
      // the square as 16 * 4 = 64.
      const float gain = curve.of[background].gain / (8 * 4096.0f);
      means[y][x] = __builtin_irintf(32 * share * gain * sum);
      // The cap is reached at a mean square of about 4096, which is details of 64 levels.
      squares[y][x] = min(__builtin_irintf(16 * share * gain * gain * square_sum), 65535);
    };
    sum_cells(side, means.width, details, store);
  }
}

void qz_lx_sce_chroma_gain_rows(plane<const uint8_t> luma_before,
                                const yuv_planes<uint8_t>& picture, chroma_gain_line line,
                                int first, int last) {
  for (int y = first; y < last; y++) {
    const uint8_t* const before = luma_before[2 * y];
    const uint8_t* const after = picture.y[2 * y];
    uint8_t* const u = picture.u[y];
    uint8_t* const v = picture.v[y];
#pragma GCC ivdep
    for (ptrdiff_t x = 0, width = picture.u.width; x < width; x++) {
      // A black pixel counts as 1, which avoids a division by zero. Only the first of the four
      // luma pixels is read.
      const float ratio = 4096.0f * after[2 * x] / max<int>(before[2 * x], 1);
      const uint16_t sum = min(__builtin_irintf(ratio), 65535) + line.offset;
      // The product fits an int even at the extremes, 65535 * 32767. The gain is capped just below
      // 16, so the products with the chroma fit too.
      const int gain = saturate<uint16_t>(qz_lx_round_shift(sum * line.slope, 12));
      // Chroma is scaled by its distance from 128, so grey stays grey: at a gain of 6144, 148
      // becomes 128 + 30 = 158.
      u[x] = saturate<uint8_t>(128 + qz_lx_round_shift((u[x] - 128) * gain, 12));
      v[x] = saturate<uint8_t>(128 + qz_lx_round_shift((v[x] - 128) * gain, 12));
    }
  }
}

}  // namespace LEVEL

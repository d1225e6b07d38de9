// Colour matrices, from planes to planes in one pass.
#include "util/color_planes_loops.h"

#include "util/bt601.h"
#include "util/scalar_math.h"

namespace LEVEL {
namespace {

// One output of a matrix. The sum may wrap.
LX_INLINE int32_t mix(const color_matrix& matrix, int output, int32_t a, int32_t b, int32_t c) {
  const int16_t* const weights = matrix.rows[output];
  // A product of two 16-bit numbers is at most 2^30 in size, but the sum of three can leave 32
  // bits. Adding them as unsigned makes that wrap, where a signed overflow would be undefined.
  const uint32_t sum = uint32_t(weights[0] * a) + weights[1] * b + weights[2] * c;
  return qz_lx_round_shift(int32_t(sum), matrix.shift);
}

// With AddsFirst the first input, whose weight is exactly 1, stays out of the rounding. That
// changes ties: with a = 1 and 0.5 from the others, rounding the sum gives 2, but 1 + round(0.5)
// gives 1.
template <bool AddsFirst>
void matrix_row(rgb_planes<const int16_t> src, rgb_planes<int16_t> dst, color_matrix matrix,
                int y) {
  const int16_t* const from[] = {src.r[y], src.g[y], src.b[y]};
  int16_t* const to[] = {dst.r[y], dst.g[y], dst.b[y]};
#pragma GCC ivdep
  for (ptrdiff_t x = 0; x < src.r.width; x++) {
    // All three inputs are read before an output is stored, since `dst` may be `src`.
    const int16_t a = from[0][x], b = from[1][x], c = from[2][x];
    for (int output = 0; output < 3; output++) {
      // The sum is taken in 64 bits, so that it cannot overflow before it is saturated.
      to[output][x] = saturate<int16_t>(AddsFirst ? a + int64_t(mix(matrix, output, 0, b, c))
                                                  : mix(matrix, output, a, b, c));
    }
  }
}

// What a sample of chroma adds to the luma of its pixels, for one of R, G and B.
LX_INLINE int16_t tint(int channel, uint8_t u, uint8_t v) {
  // The result lies within -227 ... 225, so adding a luma of 0 ... 255 stays within 16 bits. For
  // red, v = 255 gives 127 * 2871 / 2048, rounded to 178; u = v = 128 gives 0 for each channel.
  return int16_t(mix(yuv_to_rgb_matrix, channel, 0, int16_t(u - 128), int16_t(v - 128)));
}

template <int Channel>
void channel_row(yuv_planes<const uint8_t> src, uint8_t* __restrict to, int y) {
  const uint8_t* const luma = src.y[y];
  // With 5 rows of luma and 2 of chroma, row 4 would ask for chroma row 2 and gets row 1.
  const int chroma_row = min(y / 2, src.u.height - 1);
  const uint8_t* const u = src.u[chroma_row];
  const uint8_t* const v = src.v[chroma_row];
  const auto make = [=](ptrdiff_t x, ptrdiff_t sample) {
    to[x] = saturate<uint8_t>(int16_t(luma[x] + tint(Channel, u[sample], v[sample])));
  };
  // The loop does not clamp its column, so the chroma needs at least this many columns.
  const int pairs = src.y.width / 2;
#pragma GCC ivdep
  for (ptrdiff_t sample = 0; sample < pairs; sample++) {
    make(2 * sample, sample);
    make(2 * sample + 1, sample);
  }
  if (src.y.width % 2 != 0) make(2 * pairs, min(pairs, src.u.width - 1));
}

// Y, or U or V around 0, of each pixel of a row.
struct yuv_of_row {
  const uint8_t *r, *g, *b;

  // Moving the pointers by `x` lets the calls count pixels from the first block, not from the edge
  // of the picture.
  yuv_of_row(rgb_planes<const uint8_t> src, int x, int y)
      : r(src.r[y] + x), g(src.g[y] + x), b(src.b[y] + x) {}

  LX_INLINE int32_t operator()(int channel, ptrdiff_t x) const {
    return mix(rgb_to_yuv_matrix, channel, r[x], g[x], b[x]);
  }
};

// The luma weights are positive and add up to 4096, which is 2^12, so the result stays within 0
// ... 255 and the cast loses nothing.
void luma_row(yuv_of_row row, uint8_t* __restrict luma, int count) {
  for (ptrdiff_t x = 0; x < count; x++) luma[x] = uint8_t(row(0, x));
}

void chroma_row(yuv_of_row upper, yuv_of_row lower, uint8_t* __restrict u, uint8_t* __restrict v,
                int count) {
  const auto mean = [=](int channel, ptrdiff_t x) {
    const int32_t sum =
        upper(channel, x) + upper(channel, x + 1) + lower(channel, x) + lower(channel, x + 1);
    // Saturation is needed: four pixels of pure blue give 127.5 each, rounded to 128, and 128 +
    // 128 is one too many for a byte.
    return saturate<uint8_t>(128 + qz_lx_round_shift(sum, 2));
  };
#pragma GCC ivdep
  for (ptrdiff_t x = 0; x < count; x++) {
    u[x] = mean(1, 2 * x);
    v[x] = mean(2, 2 * x);
  }
}

}  // namespace

void color_matrix_rows(rgb_planes<const int16_t> src, rgb_planes<int16_t> dst, color_matrix matrix,
                       int first, int last) {
  bool adds_first = true;
  // One row with another first weight sends the whole matrix through the plain sum.
  // yuv_to_rgb_matrix passes this test, rgb_to_yuv_matrix does not.
  for (const auto& weights : matrix.rows) adds_first &= weights[0] == 1 << matrix.shift;
  const auto row = adds_first ? matrix_row<true> : matrix_row<false>;
  for (int y = first; y < last; y++) row(src, dst, matrix, y);
}

void yuv420_to_rgb_rows(yuv_planes<const uint8_t> src, rgb_planes<uint8_t> dst, int first,
                        int last) {
  for (int y = first; y < last; y++) {
    channel_row<0>(src, dst.r[y], y);
    channel_row<1>(src, dst.g[y], y);
    channel_row<2>(src, dst.b[y], y);
  }
}

void rgb_to_yuv420_rows(rgb_planes<const uint8_t> src, yuv_planes<uint8_t> dst, int first,
                        int last) {
  const auto [width, height] = src.r.size();
  // With a width of 5, blocks cover columns 1-2 and 3-4, and column 0 goes into the luma alone.
  const int left = width % 2;
  for (int y = first; y < last; y++) {
    luma_row({src, 0, y}, dst.y[y], width);
    // Blocks are counted from the bottom, so that an odd row is left over at the top.
    if ((height - y) % 2 != 0) continue;
    // With 5 rows, blocks start at rows 1 and 3 and fill chroma rows 0 and 1. An even distance to
    // the bottom also means that row y + 1 exists.
    chroma_row({src, left, y}, {src, left, y + 1}, dst.u[y / 2], dst.v[y / 2], width / 2);
  }
}

void blocks_to_rgb(yuv_planes<const uint8_t> src, rgb_planes<uint8_t> dst, int first, int last) {
  for (int y = first; y < last; y++) {
    along(src.u.width, [&](run at) {
      const rgb_block block = to_rgb(load_block(src, y, at));
      for (int row = 0; row < 2; row++) {
        // Each sample of chroma covers two pixels across, hence the doubled run.
        for (int c = 0; c < 3; c++) store(dst[c][2 * y + row], at.twice(), block.of[row][c]);
      }
    });
  }
}

void blocks_to_yuv(rgb_planes<const uint8_t> src, yuv_planes<uint8_t> dst, int first, int last) {
  for (int y = first; y < last; y++) {
    along(dst.u.width, [&](run at) {
      rgb_block block;
      for (int row = 0; row < 2; row++) {
        for (int c = 0; c < 3; c++) block.of[row][c] = load(src[c][2 * y + row], at.twice());
      }
      store_block(dst, y, at, to_yuv(block));
    });
  }
}

}  // namespace LEVEL

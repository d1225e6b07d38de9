// The differences between frames, and their sum with weights that are enlarged on the way.
//
// An enlarged weight has at most 22 bits before it is rounded, so floats hold every step exactly.
#include "ull/mfnr_loops.h"

#include "util/lanes.h"

namespace LEVEL {
namespace {

// The weights of a frame along a piece of a row, which are `Scale` pixels apart.
template <int Scale>
class weight_row {
 public:
  static constexpr int longest = 1024;  // pixels

  // Interpolates down to row y, for the pixels from `left` on.
  LX_INLINE void assign(plane<const uint16_t> weights, int left, int y) {
    const int above = sample_before(y) - 1;
    const uint16_t* const upper = weights[clamp(above, 0, weights.height - 1)];
    const uint16_t* const lower = weights[min(above + 1, weights.height - 1)];
    const float share = share_of_next(y);
    const auto between = [=](int i) { return upper[i] + (lower[i] - upper[i]) * share; };

    const int first = left / Scale;
    const int known = min(weights.width - first, longest / Scale + lanes);
    samples[0] = between(max(first - 1, 0));
    for (int i = 0; i < known; i++) samples[1 + i] = between(first + i);
    fill_row(lanes, samples + 1 + known, samples[known]);
  }

  // Interpolates across, for a run that begins x pixels into the piece.
  LX_INLINE words operator[](size_t x) const {
    const floats near = load<floats>(samples + x / Scale);
    return as_words(rounded({across(near, 0), across(near, 4)}));
  }

 private:
  // The centre at or before a pixel, counted from the one that lies before the first pixel, and how
  // far the pixel has come from there to the next.
  static constexpr int sample_before(int pixel) { return (pixel + Scale / 2) / Scale; }
  static constexpr float share_of_next(int pixel) {
    return ((pixel + Scale / 2) % Scale + 0.5f) / Scale;
  }

  // Each half of `reals` holds four of every eight pixels.
  LX_INLINE static floats across(floats near, int first_pixel) {
    ints before = {};
    floats share = {};
    for (int lane = 0; lane < float_lanes; lane++) {
      const int pixel = first_pixel + lane / 4 * 8 + lane % 4;
      before[lane] = sample_before(pixel);
      share[lane] = share_of_next(pixel);
    }
    return __builtin_shuffle(near, before) * (1 - share) +
           __builtin_shuffle(near, before + 1) * share;
  }

  float samples[1 + longest / Scale + 2 * lanes];
};

template <int Scale>
LX_INLINE void blend_row(const weighted_planes& planes, plane<uint8_t> dst, int y) {
  constexpr int longest = weight_row<Scale>::longest;
  const int count = planes.count;
  weight_row<Scale> weights[mfnr_most_frames];
  const uint8_t* pixels[mfnr_most_frames];
  for (int left = 0; left < dst.width; left += longest) {
    for (int i = 0; i < count; i++) {
      weights[i].assign(planes.weights[i], left, y);
      pixels[i] = planes.pixels[i][y] + left;
    }
    along(min(dst.width - left, longest), [&](run at) {
      longs sum = {};
      for (int i = 0; i < count; i++) {
        sum = sum + product(load_words(pixels[i], at), weights[i][at.first]);
      }
      store_words(dst[y] + left, at, as_words(round_shift(sum, mfnr_weight_bits)));
    });
  }
}

constexpr int side = 2 * difference_radius + 1;

// Adds up a - b in each column of the rows around y, and its squares unless there is no room for
// them. The sums leave room for the radius on both sides.
LX_INLINE void sum_columns(plane<const uint8_t> a, plane<const uint8_t> b, int y, int32_t* squares,
                           int16_t* differences) {
  const uint8_t *a_rows[side], *b_rows[side];
  for (int i = 0; i < side; i++) {
    const int row = clamp(y - difference_radius + i, 0, a.height - 1);
    a_rows[i] = a[row];
    b_rows[i] = b[row];
  }
#pragma GCC ivdep
  for (ptrdiff_t x = 0; x < a.width; x++) {
    int32_t square = 0;
    int16_t sum = 0;
    uint16_t two_squares = 0;  // are faster to widen than one by one
    for (int i = 0; i < side; i++) {
      const int16_t difference = a_rows[i][x] - b_rows[i][x];
      two_squares += min<uint16_t>(difference * difference, INT16_MAX);
      if (i % 2 == 0) {
        square += two_squares;
        two_squares = 0;
      }
      sum += difference;
    }
    if (squares) squares[difference_radius + x] = square;
    differences[difference_radius + x] = sum;
  }
}

// Replaces each column's sum, from the start of the room on, by that of the columns around it: adds
// up three, then three of those.
template <class Sum>
LX_INLINE void sum_across(Sum* sums, ptrdiff_t width) {
  static_assert(side == 3 * 3);
  fill_row(difference_radius, sums, sums[difference_radius]);
  fill_row(difference_radius, sums + difference_radius + width,
           sums[difference_radius + width - 1]);
  for (ptrdiff_t x = 0; x < width + 6; x++) sums[x] += sums[x + 1] + sums[x + 2];
  for (ptrdiff_t x = 0; x < width; x++) sums[x] += sums[x + 3] + sums[x + 6];
}

LX_INLINE int magnitude(int value) { return max(value, -value); }

}  // namespace

void compare_blocks(const yuv_planes<const uint8_t>& frame, const yuv_planes<const uint8_t>& base,
                    int y, const int32_t* centres, int count, uint16_t* mean_squares,
                    uint16_t* luma_sums, uint16_t* chroma_sums, int32_t* squares,
                    int16_t* differences) {
  sum_columns(frame.y, base.y, y, squares, differences);
  sum_across(squares, base.y.width);
  sum_across(differences, base.y.width);
  for (int i = 0; i < count; i++) {
    constexpr uint32_t area = side * side;
    mean_squares[i] = (squares[centres[i]] + area / 2) / area;
    luma_sums[i] = magnitude(differences[centres[i]]);
    chroma_sums[i] = 0;
  }
  for (int channel = 1; channel <= 2; channel++) {
    sum_columns(frame[channel], base[channel], y / 2, nullptr, differences);
    sum_across(differences, base[channel].width);
    for (int i = 0; i < count; i++) chroma_sums[i] += magnitude(differences[centres[i] / 2]);
  }
}

[[gnu::flatten]] void mfnr_blend_rows_x4(const weighted_planes& planes, plane<uint8_t> dst,
                                         int first, int last) {
  for (int y = first; y < last; y++) blend_row<4>(planes, dst, y);
}

[[gnu::flatten]] void mfnr_blend_rows_x8(const weighted_planes& planes, plane<uint8_t> dst,
                                         int first, int last) {
  for (int y = first; y < last; y++) blend_row<8>(planes, dst, y);
}

}  // namespace LEVEL

// Every filter is a rule for the sum of a square.
#include "hdr/deghost_ref_filters.h"

#include <bit>

#include "util/plane_ops.h"
#include "util/scalar_math.h"

namespace {

// Gains are in sixteenths, so 16 leaves a mean as it is and 24 makes it half as large again.
constexpr int gain_bits = 4;
constexpr int unit_gain = 1 << gain_bits;

// Stores rule(sum of the square), a stretch of a row at a time.
template <int Side, class Rule>
void filter_squares(plane<const uint8_t> src, plane<uint8_t> dst, Rule rule) {
  constexpr int radius = Side / 2;
  // This bounds the column sums kept on the stack, whatever the width: a row of 2500 is done as
  // 1024, 1024 and 452.
  constexpr int stretch = 1024;
  const auto filter_stretch = [=](int left, int y) {
    const int count = std::min(src.width - left, stretch);
    // Both limits count from `left`. They let a stretch read up to `radius` columns of its
    // neighbours, but nothing outside the image. There the sums stay 0 while the divisor stays the
    // whole area, so means fall off towards the edges.
    const int first = std::max(-radius, -left);
    const int last = std::min(count + radius, src.width - left);
    uint16_t columns[stretch + 2 * radius] = {};
    for (int row = std::max(y - radius, 0); row < std::min(y + radius + 1, src.height); row++) {
      const uint8_t* const from = src[row] + left;
      for (int x = first; x < last; x++) columns[radius + x] += from[x];
    }
    uint8_t* const to = dst[y] + left;
    for (int x = 0; x < count; x++) {
      // The widest square used here is 11 x 11, whose sum is at most 30855, so 16 bits are enough.
      // As the columns are stored `radius` further on, the sum that starts at x is centred on x.
      uint16_t sum = 0;
      for (int i = 0; i < Side; i++) sum += columns[x + i];
      to[x] = rule(sum);
    }
  };
  // Rows run in parallel and read their neighbours from `src`, so writing into the same plane
  // would spoil them.
  parallel_rows(dst.size(), [&](int y) {
    for (int left = 0; left < dst.width; left += stretch) filter_stretch(left, y);
  });
}

// The firmware divides by a power of two, and a factor makes up for the rest of the area.
template <int Area>
auto isp_mean(int gain) {
  // The largest power of two within the area: 8 for 9, 16 for 25, 64 for 81.
  constexpr int shift = std::bit_width(unsigned(Area)) - 1;
  constexpr int factor_bits = 10;
  // For an area of 9 and a gain of 16 this is 8192 / 9, cut to 910. A full sum of 2295 becomes
  // 287, and times 910 / 1024 that is 255 again.
  const int factor = (gain << (shift + factor_bits - gain_bits)) / Area;
  return [=](int sum) {
    return std::min(qz_lx_round_shift(qz_lx_round_shift(sum, shift) * factor, factor_bits), 255);
  };
}

// The area is odd, so no mean lies halfway between two integers.
template <int Area>
auto ruk_mean(int gain) {
  return [=](int sum) {
    // The mean is rounded before the gain, so the forms can differ: for 9 samples with a sum of 40
    // and a gain of 24, this gives 4 and then 6, while the form above gives 5 and then 7.
    return std::min(qz_lx_round_shift((sum + Area / 2) / Area * gain, gain_bits), 255);
  };
}

template <class Mean>
void erode(plane<const uint8_t> src, plane<uint8_t> dst, Mean mean) {
  // Zeros beyond the edge count as 255 in the complement, so borders are eroded too. The mean is
  // capped at 255, which keeps the result from going below 0.
  filter_squares<3>(src, dst, [=](int sum) { return 255 - mean(9 * 255 - sum); });
}

void erode_isp_8u_p1(plane<const uint8_t> src, plane<uint8_t> dst, int gain) {
  erode(src, dst, isp_mean<9>(gain));
}

void dilate5_isp_8u_p1(plane<const uint8_t> src, plane<uint8_t> dst, int gain) {
  filter_squares<5>(src, dst, isp_mean<25>(gain));
}

void dilate_isp_8u_p1(plane<const uint8_t> src, plane<uint8_t> dst, int gain) {
  filter_squares<9>(src, dst, isp_mean<81>(gain));
}

void smooth_isp_8u_p1(plane<const uint8_t> src, plane<uint8_t> dst) {
  dilate_isp_8u_p1(src, dst, unit_gain);
}

void erode_ruk_8u_p1(plane<const uint8_t> src, plane<uint8_t> dst, int gain) {
  erode(src, dst, ruk_mean<9>(gain));
}

template <int Side>
void dilate_ruk_8u_p1(plane<const uint8_t> src, plane<uint8_t> dst, int gain) {
  filter_squares<Side>(src, dst, ruk_mean<Side * Side>(gain));
}

void smooth_ruk_8u_p1(plane<const uint8_t> src, plane<uint8_t> dst) {
  dilate_ruk_8u_p1<9>(src, dst, unit_gain);
}

}  // namespace

ghost_filters ghost_filters_of(int32_t form) {
  if (form == 0) return {erode_isp_8u_p1, dilate5_isp_8u_p1, dilate_isp_8u_p1, smooth_isp_8u_p1};
  return {erode_ruk_8u_p1, dilate_ruk_8u_p1<5>, dilate_ruk_8u_p1<9>, smooth_ruk_8u_p1};
}

void dilate_mask(plane<const uint8_t> src, plane<uint8_t> dst) {
  // A single set pixel gives 255 / 121, rounded to 2, which the gain lifts past 255. A lone value
  // of 60 or less would round to 0 and vanish, hence the need for a mask of 0 and 255.
  dilate_ruk_8u_p1<11>(src, dst, 255 * unit_gain);
}

void downscale_8u_p1(plane<const uint8_t> src, plane<uint8_t> dst) {
  // With 7 columns and a `dst` of 3, the blocks cover columns 1 to 6.
  const plane<const uint8_t> blocks =
      src.region(src.width % 2, src.height % 2, 2 * dst.width, 2 * dst.height);
  parallel_rows(dst.size(), [=](int y) {
    const uint8_t *const upper = blocks[2 * y], *const lower = blocks[2 * y + 1];
    const auto column = [=](int x) { return upper[x] + lower[x]; };
    uint8_t* const to = dst[y];
    for (int x = 0, width = dst.width; x < width; x++) {
      to[x] = qz_lx_round_shift(column(2 * x) + column(2 * x + 1), 2);
    }
  });
}

void upscale_8u_p1(plane<const uint8_t> src, plane<uint8_t> dst) {
  // Rows y and y + 1 of the doubled image fall on one source row if y is even, and on two if it is
  // odd. The limit repeats the last row: with 3 source rows, row 5 takes row 2 twice.
  const auto doubled_row = [=](int y) { return src[std::min(y / 2, src.height - 1)]; };
  parallel_rows(dst.size(), [=](int y) {
    const uint8_t *const upper = doubled_row(y), *const lower = doubled_row(y + 1);
    const auto mean = [=](int left, int right) {
      return qz_lx_round_shift(upper[left] + upper[right] + lower[left] + lower[right], 2);
    };
    uint8_t* const to = dst[y];
    const int edge = src.width - 1;
    for (int x = 0; x < edge; x++) {
      to[2 * x] = mean(x, x);
      to[2 * x + 1] = mean(x, x + 1);
    }
    // The last sample has no right neighbour and fills what is left, two columns or three: with 3
    // source columns and 7 in `dst`, columns 4 to 6. A source one column wide skips the loop and
    // is filled here alone.
    std::fill(to + 2 * edge, to + dst.width, mean(edge, edge));
  });
}

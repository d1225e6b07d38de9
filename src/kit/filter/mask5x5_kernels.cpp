// The masks over five by five pixels.
#include "kit/filter/masks.h"

namespace LEVEL {
namespace {

// Sums five rows, or those of them that are named.
template <layout pixels, mask down, int... Used, class S, class D>
void column(const S* row0, const S* row1, const S* row2, const S* row3, const S* row4, D* dst,
            int count) {
  // An empty pack stands for all five rows. With 0, 1, 3, 4 the mask gets four cells and row2 is
  // not touched, so its weights must match the pack in number and order.
  if constexpr (sizeof...(Used) == 0) {
    column<pixels, down, 0, 1, 2, 3, 4>(row0, row1, row2, row3, row4, dst, count);
  } else {
    const S* const window[] = {row0, row1, row2, row3, row4};
    apply<pixels, down>(count, 1, rows(dst, 0), rows(window[Used], 0)...);
  }
}

// Sums a row by three symmetric masks. These take the sum of the two outer pixels, that of the next
// two, and the centre.
template <layout pixels, auto first, auto second, auto middle, class S, class D>
void three_rows(const S* src, D* d0, D* d1, D* d2, int count) {
  constexpr ptrdiff_t step = pixels.stride;
  // Vectors are allowed below without a check for overlap, so d0, d1 and d2 must not overlap `src`
  // or each other.
  element<D>* const to[] = {d0, d1, d2};
#pragma GCC ivdep
  for (ptrdiff_t x = 0; x < count; x++) {
    const element<S>* const cell = src + x;
    // Neighbours lie one pixel stride apart and so belong to the same channel. The last element
    // reads 4 * step elements past its own place.
    const auto outer = cell[0] + cell[4 * step];
    const auto next = cell[step] + cell[3 * step];
    const S centre = cell[2 * step];
    to[0][x] = first(outer, next, centre);
    to[1][x] = second(outer, next, centre);
    to[2][x] = middle(outer, next, centre);
  }
}

template <int outer_weight, int next_weight, int centre_weight>
constexpr auto symmetric = [](auto outer, auto next, auto centre) {
  return outer_weight * outer + next_weight * next + centre_weight * centre;
};

// The sum is cut to the width of the destination, not saturated: -3 and 5 wrap as 32-bit numbers
// and still give 2.
constexpr mask sum = {total};
constexpr mask sum_32f = {in_turn};

// The Sobel masks.

constexpr mask slope_along = {weighted_sum<1, 2, 0, -2, -1>};
// These weights are for rows 0, 1, 3 and 4; the zero of row2 is left out.
constexpr mask slope_down = {weighted_sum<-1, -2, 2, 1>};
constexpr mask curvature = {weighted_sum<1, 0, -2, 0, 1>};
constexpr mask curvature_down = {weighted_sum<1, -2, 1>};
constexpr mask binomial = {weighted_sum<1, 4, 6, 4, 1>};

constexpr auto slope = [](float a, float b, float d, float e) { return 2 * (b - d) + (a - e); };
constexpr mask slope_along_32f = {
    [](float a, float b, float, float d, float e) { return slope(a, b, d, e); }};
// The arguments go in backwards, which turns the sign: 2 * (d - b) + (e - a).
constexpr mask slope_down_32f = {
    [](float a, float b, float d, float e) { return slope(e, d, b, a); }};
constexpr mask curvature_down_32f = {[](float a, float c, float e) { return a + e - 2 * c; }};
constexpr mask curvature_32f = {
    [](float a, float, float c, float, float e) { return a + e - 2 * c; }};

// 1 4 6 4 1 in three terms, by the one that is added last.
constexpr auto outer_last = [](float a, float b, float c, float d, float e) {
  return 4 * (b + d) + 6 * c + (a + e);
};
constexpr auto inner_last = [](float a, float b, float c, float d, float e) {
  return 6 * c + (a + e) + 4 * (b + d);
};
constexpr auto centre_last = [](float a, float b, float c, float d, float e) {
  return 4 * (b + d) + (a + e) + 6 * c;
};

// Picks the order of addition by the source address, which can change the last bits of a result.
// With 15 floats at case 0, elements 0 to 11 take inner_last and 12 to 14 outer_last. In case 8
// only elements 4 to 7 of each full eight take centre_last.
void smooth_row(const float* src, float* dst, int count) {
  constexpr placed from_8 = {outer_last, centre_last, outer_last, outer_last, outer_last};
  switch (reinterpret_cast<uintptr_t>(src) % 16) {
    case 0:
    case 12:
      return row<c1, mask{in_fours(inner_last, outer_last)}, 5>(src, dst, count);
    case 8:
      return row<c1, mask{from_8}, 5>(src, dst, count);
    default:
      return row<c1, mask{outer_last}, 5>(src, dst, count);
  }
}

void smooth_column(const float* row0, const float* row1, const float* row2, const float* row3,
                   const float* row4, float* dst, int count) {
  // Here the full fours take outer_last and what remains takes inner_last, the reverse of
  // smooth_row.
  constexpr mask aligned = {in_fours(outer_last, inner_last)};
  constexpr mask unaligned = {inner_last};
  if (reinterpret_cast<uintptr_t>(dst) % 16 == 0) {
    column<c1, aligned>(row0, row1, row2, row3, row4, dst, count);
  } else {
    column<c1, unaligned>(row0, row1, row2, row3, row4, dst, count);
  }
}

// The Laplace mask.

template <layout pixels, class S, class D>
void laplace(const S* src, D* d0, D* d1, D* d2, int count) {
  // The weights of the three rows add up to -12, 0 and 24. With d0 and d1 counted twice by the
  // column that makes 0, so a flat area gives 0.
  three_rows<pixels, symmetric<-1, -3, -4>, symmetric<-3, 0, 6>, symmetric<-4, 6, 20>>(src, d0, d1,
                                                                                       d2, count);
}

constexpr mask saturated_sum = {total, saturated()};
// Sums that come from 8u pixels stay within 11220 either way, so the wrap does not change them.
constexpr mask wrapped_sum = {total, saturated<int16_t>()};

// `0 - outer` gives +0 for a zero, where `-outer` would give -0.
constexpr auto laplace_0 = [](float outer, float next, float centre) {
  return 0 - outer - 3 * next - 4 * centre;
};
// The centre is taken out in two steps, once and then three times, which may round differently
// from 4 * centre.
constexpr auto laplace_0_c4 = [](float outer, float next, float centre) {
  return 0 - outer - 3 * next - centre - 3 * centre;
};
constexpr auto laplace_1 = [](float outer, float, float centre) {
  return 3 * (0 - outer) + 2 * (3 * centre);
};
// The weight 20 is made as 8 + 4 * 3, with more roundings than the single product in laplace_2_c4.
constexpr auto laplace_2 = [](float outer, float next, float centre) {
  return 4 * (0 - outer) + 2 * (3 * next) + (8 * centre + 4 * (3 * centre));
};
constexpr auto laplace_2_c4 = [](float outer, float next, float centre) {
  return 4 * (0 - outer) + 2 * (3 * next) + 20 * centre;
};

template <layout pixels>
constexpr auto laplace_32f = three_rows<pixels, laplace_0, laplace_1, laplace_2, float, float>;
constexpr auto laplace_32f_c4 = three_rows<c4, laplace_0_c4, laplace_1, laplace_2_c4, float, float>;

// The Gauss mask.

template <layout pixels, class S, class D>
void gauss(const S* src, D* d0, D* d1, D* d2, int count) {
  // The rows add up to 30, 128 and 255. The largest 8u sum is 255 * 255 = 65025, which still fits
  // 16 bits, and 2 * 30 + 2 * 128 + 255 is the divisor 571.
  three_rows<pixels, symmetric<2, 7, 12>, symmetric<7, 31, 52>, symmetric<12, 52, 127>>(src, d0, d1,
                                                                                        d2, count);
}

constexpr mask over_571_8u = {total, divided_by_mode<float>{571}};
// Sums of 16s pixels reach 571 * 32768, above the 2^24 up to which a float holds every integer,
// hence double. For 8u, 571 * 255 = 145605 fits a float.
constexpr mask over_571_16s = {total, divided_by_mode<double>{571}};
constexpr mask over_571_32f = {in_turn, scaled{1 / 571.0f}};
// The 25 weights go row by row. Adding 285 before the division rounds to nearest: 856 gives 1 and
// 857 gives 2.
constexpr mask gauss_16u = {weighted_sum<2, 7, 12, 7, 2, 7, 31, 52, 31, 7, 12, 52, 127, 52, 12, 7,
                                         31, 52, 31, 7, 2, 7, 12, 7, 2>,
                            divided{571}};

// The box masks.

// Adds the row that follows the five, and takes out the first.
template <mask next, class S, class Sum>
void move_down(const S* src, Sum* sums, int count, int step) {
  // `sums` is both read and written, and must already hold the five rows from `src` on. With rows
  // of 1 to 6, 15 becomes 15 - 1 + 6 = 20.
  const rows leaving(src, step);
  apply<c1, next>(count, 1, rows(sums, 0), rows<const Sum>(sums, 0), leaving, moved(0, 5, leaving));
}

constexpr mask next_sum = {weighted_sum<1, -1, 1>};
// Rounding errors carry over from row to row, and an infinity that leaves turns the sum into NaN.
constexpr mask next_sum_32f = {
    [](float sum, float first, float next) { return sum - first + next; }};

// The centre is the first cell, then come the five column sums. A flat 10 gives 250 - 5 * 50 = 0.
constexpr mask hipass = {weighted_sum<25, -1, -1, -1, -1, -1>, saturated()};
constexpr mask mean = {total, divided{25}};
constexpr mask mean_by_mode = {total, divided_by_mode<float>{25}};

// The orders in which floats are summed along a row.
constexpr auto ends_first = [](float a, float b, float c, float d, float e) {
  return (a + e) + (b + c) + d;
};
constexpr auto acbde = [](float a, float b, float c, float d, float e) {
  return a + c + b + d + e;
};
constexpr auto acbed = [](float a, float b, float c, float d, float e) {
  return a + c + b + e + d;
};
constexpr auto abced = [](float a, float b, float c, float d, float e) {
  return a + b + c + e + d;
};
// The centre comes first, as apply_window passes it, and only the sums go to `sum_of`.
template <auto sum_of>
constexpr auto centre_less = [](float centre, auto... sum) { return 25 * centre - sum_of(sum...); };

constexpr scaled mean_of_25 = {1 / 25.0f};
constexpr mask mean_32f_c1 = {in_fours(ends_first, in_turn), mean_of_25};
// With 15 elements, 0 to 3 take acbde, 4 to 7 in_turn, 8 to 11 acbed and 12 to 14 abced.
// hipass_32f_c3 keeps the same places.
constexpr mask mean_32f_c3 = {placed{acbde, in_turn, acbed, acbed, abced}, mean_of_25};
constexpr mask hipass_32f_c1 = {in_fours(centre_less<ends_first>, centre_less<in_turn>)};
constexpr mask hipass_32f_c3 = {placed{centre_less<acbde>, centre_less<in_turn>, centre_less<acbed>,
                                       centre_less<acbed>, centre_less<abced>}};

// Pixels of four floats carry their sum along the row: the next one enters, and the first leaves.
constexpr mask mean_32f = {in_turn, mean_of_25};
// slide_row passes one finished sum, which in_turn returns as it is.
constexpr mask hipass_32f = {centre_less<in_turn>};

template <layout pixels, mask fixed, class... Centre>
void slide_row(rows<float> dst, rows<const float> sums, int count, rows<const Centre>... centre) {
  // Without this an empty row would still read its first four sums.
  if (count <= 0) return;
  for (ptrdiff_t c = 0; c < pixels.channels; c++) {
    const element<const float>* const first = sums[0] + c;
    // Only four of the five sums are taken here, as the loop adds the fifth before it writes. With
    // 1 to 6 in a channel, 10 + 5 writes 15, then 15 - 1 + 6 writes 20.
    float sum = first[0] + first[4] + first[8] + first[12];
    for (ptrdiff_t x = 0; x < count; x += 4) {
      sum += first[x + 16];
      dst[0][x + c] = fixed.result.template as<float>(fixed.sum(centre[0][x + c]..., sum));
      // The first sum leaves only after the write, so the next step starts again from four. The
      // steps of 4 need pixels of four elements.
      sum -= first[x];
    }
  }
}
// Without a centre the pack in slide_row is empty, and the rule gets the running sum alone.
template <layout pixels, mask fixed>
void slide(const float* sums, float* dst, int count) {
  slide_row<pixels, fixed>(rows(dst, 0), rows(sums, 0), count);
}
template <layout pixels, mask fixed>
void slide(const float* centre, const float* sums, float* dst, int count) {
  slide_row<pixels, fixed>(rows(dst, 0), rows(sums, 0), count, rows(centre, 0));
}

}  // namespace
}  // namespace LEVEL

#include "kit/filter/mask5x5_kernels.h"

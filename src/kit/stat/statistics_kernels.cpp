// Kernels that reduce images and vectors of integers: the reductions of the public functions.
#include "kit/arith/unscaled_rules.h"
#include "kit/core/rows.h"
#include "kit/core/types.h"
#include "kit/stat/histogram_bins.h"
#include "kit/stat/reduce.h"

namespace LEVEL {
namespace {

// Stores the results of all channels.
template <layout pixels, class Reduction, class T, class Result>
void reduce_to(Result* results, rows<const T> src, ptrdiff_t width, ptrdiff_t height) {
  const auto found = reduce_channels<pixels, Reduction>(width, height, itself, src);
  for (int c = 0; c < pixels.channels; c++) results[c] = found.channel[c];
}

template <layout pixels, template <class> class Extreme, class T>
void extreme(const T* src, int srcStep, uint32_t width, uint32_t height, T* extreme) {
  reduce_to<pixels, Extreme<T>>(extreme, rows(src, srcStep), width, height);
}

template <layout pixels, template <class> class Extreme, class T>
void extreme_of_row(const T* src, uint32_t len, T* extreme) {
  reduce_to<pixels, Extreme<T>>(extreme, rows(src, 0), len, 1);
}

template <layout pixels, class T>
void extremes(const T* src, int srcStep, uint32_t width, uint32_t height, T* min, T* max) {
  const auto twice = [](T x) { return pair{x, x}; };
  // One pass finds both ends. It can stop early only when every channel has met the lowest and the
  // highest value of T.
  const auto found = reduce_channels<pixels, both<least<T>, greatest<T>>>(width, height, twice,
                                                                          rows(src, srcStep));
  for (int c = 0; c < pixels.channels; c++) {
    min[c] = found.channel[c].first;
    max[c] = found.channel[c].second;
  }
}

// Counts in pixels, not samples: with c3, pixel 5 is read at from[15]. The offset is formed in
// ptrdiff_t, as a product in 32 bits could wrap. Without a match the loop ends at `len`.
template <layout pixels, class T>
int32_t find(const T* src, uint32_t len, T value, int32_t* index) {
  const element<T>* const from = src;
  uint32_t found = 0;
  while (found < len && from[found * ptrdiff_t(pixels.stride)] != value) found++;
  return *index = found;
}

// Narrows the search in three steps: the first band with the extreme, the first such row of that
// band, the first such column of that row. A width of 640 gives bands of 16384 / 640 = 25 rows.
template <template <class> class Extreme, class T>
void first_extreme(const T* src, int srcStep, uint32_t width, uint32_t height, T* value,
                   int32_t* indexX, int32_t* indexY) {
  // The rows are read in bands of some 2^14 pixels, and only one band is read again. It is never a
  // single row, as rows without gaps are read faster together.
  const ptrdiff_t band = max<ptrdiff_t>((1 << 14) / max(width, 1u), 2);
  const rows from(src, srcStep);
  T best = Extreme<T>::start;
  // Stays 0 if no band beats the start value. Then every pixel equals that value, and the first
  // one is the right answer.
  ptrdiff_t y = 0;
  for (ptrdiff_t top = 0; top < height && !Extreme<T>::is_complete(best); top += band) {
    T of_band;
    extreme<c1, Extreme>(from[top], srcStep, width, min<ptrdiff_t>(band, height - top), &of_band);
    // On a tie the earlier band stays, or the pixel found would not be the first.
    if (Extreme<T>::join(best, of_band) != best) {
      best = of_band;
      y = top;
    }
  }
  const auto is_extreme = [=](T x) { return T(x == best); };
  const auto has_extreme = [=](ptrdiff_t y) {
    return reduce<greatest<T>>(width, 1, is_extreme, rows<const T>(from[y], 0)) > 0;
  };
  // The last row of the band is not tested: if no row before it has the extreme, it must be there.
  const ptrdiff_t last = min<ptrdiff_t>(y + band, height) - 1;
  while (y < last && !has_extreme(y)) y++;
  // The width stands for not found. It remains where the image has no rows: then none is read, and
  // both indices become 0.
  int32_t x = width;
  if (height > 0) find<c1>(from[y], width, best, &x);
  const bool found = x < int32_t(width);  // false if the image has changed meanwhile
  *value = best;
  *indexX = found ? x : 0;
  *indexY = found ? y : 0;
}

// As sum_of, but bytes are joined in 16 bits for a while: then registers hold twice as many sums.
template <class T>
using dense_sum = sum<largest_magnitude<T>, std::conditional_t<sizeof(T) == 1, uint16_t, int32_t>>;

template <layout pixels, class T>
void sums(const T* src, int srcStep, uint32_t width, uint32_t height, double* sum) {
  // For c3, bytes are joined in pieces of 65535 / 255 = 257 pixels, whose sum of at most 257 * 255
  // = 65535 just fits in 16 bits. The other layouts round this down to 256.
  reduce_to<pixels, dense_sum<T>>(sum, rows(src, srcStep), width, height);
}

void sum_and_squares(const uint8_t* src, int srcStep, ruk_size roi, double* sum, double* sumSq) {
  const auto found = sum_and_squares(rows(src, srcStep), roi);
  *sum = found.first;
  *sumSq = found.second;
}

template <class T>
void largest_distance(const T* src1, int src1Step, const T* src2, int src2Step, int width,
                      int height, int32_t* norm) {
  *norm =
      reduce<greatest<T>>(width, height, distance<T>, rows(src1, src1Step), rows(src2, src2Step));
}

void sum_16u(const uint16_t* src, int len, int32_t* sum) {
  reduce_to<c1, sum_of<uint16_t>>(sum, rows(src, 0), len, 1);
}
void sum_16s(const int16_t* src, double* sum, int len) {
  reduce_to<c1, sum_of<int16_t>>(sum, rows(src, 0), len, 1);
}
void sum_16sc(const ruk_complex<int16_t>* src, double* sum, int64_t len) {
  // Two channels, two samples apart: the vector becomes a row of `len` pixels, with one sum for
  // each part of the complex numbers.
  constexpr layout parts = {2, 2};
  reduce_to<parts, sum_of<int16_t>>(sum, rows(reinterpret_cast<const int16_t*>(src), 0), len, 1);
}

// The norms, of magnitudes that 16 bits hold.
struct norm_inf : greatest<int32_t> {
  // Taken in 32 bits, as the magnitude of -32768 does not fit in int16_t.
  static constexpr auto term = [](int32_t x) { return __builtin_abs(x); };
};
// The limit is that of a difference, as norm_diff uses this too: 32767 - (-32768) = 65535.
struct norm_l1 : sum<highest<uint16_t>> {
  static constexpr auto term = norm_inf::term;
};
struct norm_l2 : sum_of_squares<uint16_t> {
  // Widened before the product, as 65535 * 65535 = 4294836225 is beyond int32_t.
  static constexpr auto term = [](int64_t x) { return x * x; };
};

template <class Norm, class Result>
void norm(const int16_t* src, uint32_t len, Result* norm) {
  *norm = reduce<Norm>(len, 1, Norm::term, rows(src, 0));
}

template <class Norm>
void norm_diff(const int16_t* src1, const int16_t* src2, uint32_t len, uint64_t* norm) {
  const auto term = [](int16_t a, int16_t b) { return Norm::term(a - b); };
  *norm = reduce<Norm>(len, 1, term, rows(src1, 0), rows(src2, 0));
}

template <layout pixels, class T>
void histogram(const T* src, int srcStep, uint32_t width, uint32_t height, uint32_t* const* hist,
               const int32_t* lower, const int32_t* upper, const int32_t* binWidth) {
  const rows from(src, srcStep);
  // The image is read once for each channel, with the bins and limits of that channel. The alpha
  // of ac4 is stepped over by the stride, but c never reaches it.
  for (int c = 0; c < pixels.channels; c++) {
    const uniform_bins bins = {hist[c], lower[c], upper[c], uint32_t(binWidth[c])};
    for (uint32_t y = 0; y < height; y++) {
      for (uint32_t x = 0; x < width; x++) bins.count(from[y][x * ptrdiff_t(pixels.stride) + c]);
    }
  }
}

template <class T>
void histogram_c1(const T* src, int srcStep, uint32_t width, uint32_t height, uint32_t* hist,
                  int32_t lower, int32_t upper, int32_t binWidth) {
  // The addresses of the arguments serve as arrays of one element, since c1 has only channel 0.
  histogram<c1>(src, srcStep, width, height, &hist, &lower, &upper, &binWidth);
}

}  // namespace
}  // namespace LEVEL

#include "kit/stat/statistics_kernels.h"

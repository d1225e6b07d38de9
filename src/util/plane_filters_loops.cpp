// Exact window sums and the weighted blend.
#include "util/plane_filters_loops.h"

#include "kit/core/level.h"
#include "util/scalar_math.h"

namespace LEVEL {
namespace {

constexpr int longest_run = 512;

// Filters a piece of a row tap by tap; its sums stay in the first-level cache.
template <class Sum, class T>
void filter_run(plane<const T> windows, T* dst, int count, const filter_kernel& kernel) {
  Sum sums[longest_run] = {};
  const int32_t* taps = kernel.taps;
  for (int row = 0; row < kernel.size.height; row++) {
    for (int offset = 0; offset < kernel.size.width; offset++) {
      const T* const samples = windows[row] + offset;
      const Sum tap = *taps++;
      for (ptrdiff_t x = 0; x < count; x++) sums[x] += tap * samples[x];
    }
  }
  const int shift = kernel.shift;
  for (ptrdiff_t x = 0; x < count; x++) dst[x] = saturate<T>(qz_lx_round_shift(sums[x], shift));
}

template <class T>
bool fits_32_bits(const filter_kernel& kernel) {
  int64_t gain = 0;
  for (int tap = 0; tap < kernel.size.width * kernel.size.height; tap++) {
    gain += __builtin_llabs(kernel.taps[tap]);
  }
  return gain <= INT32_MAX / highest<T> && kernel.shift <= 30;
}

template <class T>
void filter_rows(plane<const T> windows, plane<T> dst, const filter_kernel& kernel) {
  const auto filter = fits_32_bits<T>(kernel) ? filter_run<int32_t, T> : filter_run<int64_t, T>;
  for (int y = 0; y < dst.height; y++) {
    for (int x = 0; x < dst.width; x += longest_run) {
      const int count = min(dst.width - x, longest_run);
      filter(windows.region(x, y, count, 1), dst[y] + x, count, kernel);
    }
  }
}

template <class Divide>
void blend(const uint8_t* a, const uint8_t* b, const uint8_t* weight, uint8_t* dst, int count,
           Divide divide) {
#pragma GCC ivdep
  for (ptrdiff_t x = 0; x < count; x++) {
    const uint16_t sum = b[x] + divide(a[x] * weight[x]);
    const uint16_t less = divide(b[x] * weight[x]);
    dst[x] = uint8_t(min<uint16_t>(max(sum, less) - less, 255));
  }
}

// Rounds a product of two bytes within 16 bits, which have room for half of up to 2^8.
template <int Shift>
uint16_t divide_product(uint16_t product) {
  return uint16_t(product + (1 << (Shift - 1)) - 1 + (product >> Shift & 1)) >> Shift;
}

}  // namespace

void filter_rows_8u(plane<const uint8_t> windows, plane<uint8_t> dst, filter_kernel kernel) {
  filter_rows(windows, dst, kernel);
}

void filter_rows_16u(plane<const uint16_t> windows, plane<uint16_t> dst, filter_kernel kernel) {
  filter_rows(windows, dst, kernel);
}

void blend_row(const uint8_t* a, const uint8_t* b, const uint8_t* weight, uint8_t* dst, int count,
               int shift) {
  const auto blend_by = [=](auto divide) { blend(a, b, weight, dst, count, divide); };
  // The shifts of the compositions are worth lanes of 16 bits.
  if (shift == 7) return blend_by([](uint16_t product) { return divide_product<7>(product); });
  if (shift == 8) return blend_by([](uint16_t product) { return divide_product<8>(product); });
  const int enough = min(shift, 17);  // to leave nothing of any product
  blend_by([=](int32_t product) { return qz_lx_round_shift(product, enough); });
}

}  // namespace LEVEL

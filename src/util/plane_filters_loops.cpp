// Exact window sums and the weighted blend.
#include "util/plane_filters_loops.h"

#include "util/lanes.h"
#include "util/scalar_math.h"

namespace LEVEL {
namespace {

// In pixels. At 64 bits a sum, the array takes 4096 bytes of stack.
constexpr int longest_run = 512;

// Filters a piece of a row tap by tap; its sums stay in the first-level cache.
template <class Sum, class T>
void filter_run(plane<const T> windows, T* dst, int count, const filter_kernel& kernel) {
  Sum sums[longest_run] = {};
  const int32_t* taps = kernel.taps;
  // The pixels are the innermost loop, so each tap is one plain multiply-and-add over neighbouring
  // samples. The tap at (offset, row) meets pixel x at windows[row][offset + x].
  for (int row = 0; row < kernel.size.height; row++) {
    for (int offset = 0; offset < kernel.size.width; offset++) {
      const T* const samples = windows[row] + offset;
      // Widened before the multiplication, so that the product has the width of the sums too.
      const Sum tap = *taps++;
      for (ptrdiff_t x = 0; x < count; x++) sums[x] += tap * samples[x];
    }
  }
  const int shift = kernel.shift;
  // For example, with a shift of 2 a sum of 10 gives 2, and one of 14 gives 4.
  for (ptrdiff_t x = 0; x < count; x++) dst[x] = saturate<T>(qz_lx_round_shift(sums[x], shift));
}

// The sum of the taps' magnitudes times the highest sample bounds every partial sum, whatever the
// order of signs. For samples up to 255 the magnitudes may add up to 8421504. The limit on the
// shift is that of qz_lx_round_shift for 32 bits.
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
      // The region names only the pixels to filter; filter_run reads on to the right and below as
      // far as the kernel reaches.
      filter(windows.region(x, y, count, 1), dst[y] + x, count, kernel);
    }
  }
}

// For a shift of 1 to 8, with which a product of two bytes is rounded within 16 bits.
void blend_in_words(const uint8_t* a, const uint8_t* b, const uint8_t* weight, uint8_t* dst,
                    int count, int shift) {
  along<register_size>(count, [=](run at) {
    const bytes first = load(a, at), second = load(b, at), weights = load(weight, at);
    // `second` comes first because `b` is the base that the weight replaces with `a`.
    const auto half = [=](int parity) {
      return blended(of_parity(second, parity), of_parity(first, parity),
                     of_parity(weights, parity), shift);
    };
    store(dst, at, interleaved(half(0), half(1)));
  });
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
  if (shift >= 1 && shift <= 8) return blend_in_words(a, b, weight, dst, count, shift);
  // The largest product, 255 * 255 = 65025, is below half of 2^17 and rounds to 0, so the result
  // is `b`. A shift of 16 would still round it to 1.
  shift = min(shift, 17);  // which leaves nothing of any product
  for (ptrdiff_t x = 0; x < count; x++) {
    // A weight above 2^shift can leave the range of a byte: 200 over 100 with weight 3 and shift 0
    // makes 400, stored as 255.
    dst[x] = saturate<uint8_t>(blended_sample(b[x], a[x], weight[x], shift));
  }
}

}  // namespace LEVEL

// The convolutions whose sums are integers. These are the same in any order, so the levels differ
// only in how they divide.
#include <type_traits>

#include "kit/core/level.h"
#include "kit/core/rounding.h"
#include "kit/filter/convolution.h"
#include "kit/filter/tap_pairs.h"
#include "kit/filter/tap_sums.h"

namespace LEVEL {
namespace {

using filter_8u = convolution<uint8_t, int32_t>;
using filter_16s = convolution<int16_t, int32_t>;

// The 2-D filters take their vector forms for taps of this range.
constexpr int32_t lowest_vector_tap = -32767;
constexpr int32_t highest_vector_tap = 32766;

// Up to this sum of the taps' magnitudes, sums of 16s pixels have 32 bits.
constexpr int64_t largest_vector_gain = 65534;

// The work memory grows with the kernel and the row, and so sets the largest call that is served.
// Too many taps stay too many, without overflow.
template <class T>
int64_t work_words(const convolution<T, int32_t>& filter, int words_per_tap, int64_t for_rows) {
  return min<int64_t>(filter.taps(), INT32_MAX) * words_per_tap + for_rows;
}

// Stores rule(sum) for every output. The sums are formed without a sign, so that they may wrap.
template <class Sum, class T, class Rule>
void convolve_region(const convolution<T, int32_t>& filter, Rule rule) {
  using Unsigned = std::make_unsigned_t<Sum>;
  const auto with_sign = [=](Unsigned sum) { return rule(Sum(sum)); };
  for (ptrdiff_t y = 0; y < filter.roi.height; y++) {
    convolve<Unsigned>(filter, {y, 0, filter.roi.width}, add_window<Unsigned, window<T, int32_t>>,
                       with_sign);
  }
}

template <class Sum, class T>
void convolve_and_shift(const convolution<T, int32_t>& filter, int shift) {
  convolve_region<Sum>(filter, [=](Sum sum) { return saturate<T>(round_half_even(sum, shift)); });
}

// What a level's form of an 8u filter does with the divisor.
enum class divisor_form {
  plain,       // a power of two is a shift, any other a factor; halves go to even
  vector,      // the same, but the product with a factor is rounded in the caller's mode
  all_factors  // as `vector`, and a power of two is a factor too
};

void convolve_8u(const filter_8u& filter, int divisor, divisor_form form, tap_pair* pairs) {
  const int shift = form == divisor_form::all_factors ? -1 : shift_of(divisor);
  // Floats hold the sums of the pairs, so a factor rounds them as a shift does. Negative divisors
  // are left to the forms below, which raise no exception where a pixel saturates.
  if (shift >= 0 || (rounds_to_nearest() && divisor > 0)) {
    if constexpr (has_byte_shuffle) {
      if (convolve_in_pairs<small_sums_8u>(filter, divisor, pairs)) return;
    }
    if (convolve_in_pairs<sums_8u>(filter, divisor, pairs)) return;
  }
  const float factor = 1 / float(divisor);
  if (shift > 0) {
    convolve_and_shift<int32_t>(filter, shift);
  } else if (form != divisor_form::plain) {
    convolve_region<int32_t>(
        filter, [=](int32_t sum) { return pixel_by_mode<uint8_t>(float(sum) * factor); });
  } else {
    const pixel_half_even<uint8_t, float> round;
    convolve_region<int32_t>(filter, [=](int32_t sum) { return round(float(sum) * factor); });
  }
}

ruk_status convolve_line_8u(const filter_8u& filter, int divisor, int64_t words) {
  if (ruk_status status = filter.check(divisor)) return status;
  const pair_memory work(words);
  if (work.is_missing()) return rukStsMemAllocErr;
  const bool vectors = filter.suits_vectors(filter.taps()) &&
                       taps_lie_within(filter, lowest<int16_t>, highest<int16_t>);
  convolve_8u(filter, divisor, vectors ? divisor_form::vector : divisor_form::plain, work.pairs());
  return rukStsNoErr;
}

divisor_form divisor_form_2d(const filter_8u& filter) {
  if (!taps_lie_within(filter, lowest_vector_tap, highest_vector_tap)) return divisor_form::plain;
  if (has_wide_integers) return divisor_form::all_factors;
  return filter.suits_vectors(filter.kernel_size.width) ? divisor_form::vector
                                                        : divisor_form::plain;
}

void convolve_16s(const filter_16s& filter, int divisor, tap_pair* pairs) {
  const int shift = shift_of(divisor);
  // The vector forms multiply by the reciprocal, and pairs serve them all. The plain form divides.
  const bool may_multiply =
      shift >= 0 || (filter.suits_vectors(filter.kernel_size.width) &&
                     taps_lie_within(filter, lowest_vector_tap, highest_vector_tap) &&
                     sum_of_magnitudes(filter) <= largest_vector_gain);
  if (may_multiply && convolve_in_pairs<sums_16s>(filter, divisor, pairs)) return;
  if (shift > 0) {
    convolve_and_shift<int64_t>(filter, shift);
  } else {
    const double rounded_divisor = float(divisor);
    const pixel_half_even<int16_t, double> round;
    convolve_region<int64_t>(filter,
                             [=](int64_t sum) { return round(double(sum) / rounded_divisor); });
  }
}

}  // namespace

ruk_status ruk_filter_row_8u_c1(const uint8_t* src, int srcStep, uint8_t* dst, int dstStep,
                                ruk_size dstRoi, const int32_t* kernel, int kernelSize, int xAnchor,
                                int divisor) {
  const ruk_size size = {kernelSize, 1};
  const filter_8u filter = {{src, srcStep}, {dst, dstStep}, dstRoi, kernel, size, {xAnchor, 0}};
  return convolve_line_8u(filter, divisor, work_words(filter, 4, dstRoi.width));
}

ruk_status ruk_filter_column_8u_c1(const uint8_t* src, int srcStep, uint8_t* dst, int dstStep,
                                   ruk_size dstRoi, const int32_t* kernel, int kernelSize,
                                   int yAnchor, int divisor) {
  const ruk_size size = {1, kernelSize};
  const filter_8u filter = {{src, srcStep}, {dst, dstStep}, dstRoi, kernel, size, {0, yAnchor}};
  const int64_t two_padded_rows = 2 * int64_t(dstRoi.width) + 7;
  return convolve_line_8u(filter, divisor, work_words(filter, 8, two_padded_rows));
}

ruk_status ruk_filter_8u_c1(const uint8_t* src, int srcStep, uint8_t* dst, int dstStep,
                            ruk_size dstRoi, const int32_t* kernel, ruk_size kernelSize,
                            ruk_point anchor, int divisor) {
  const filter_8u filter = {{src, srcStep}, {dst, dstStep}, dstRoi, kernel, kernelSize, anchor};
  if (ruk_status status = filter.check(divisor)) return status;
  const pair_memory work(work_words(filter, has_wide_integers ? 8 : 4, dstRoi.width));
  if (work.is_missing()) return rukStsMemAllocErr;
  convolve_8u(filter, divisor, divisor_form_2d(filter), work.pairs());
  return rukStsNoErr;
}

ruk_status ruk_filter_16s_c1(const int16_t* src, int srcStep, int16_t* dst, int dstStep,
                             ruk_size dstRoi, const int32_t* kernel, ruk_size kernelSize,
                             ruk_point anchor, int divisor) {
  filter_16s filter = {{src, srcStep}, {dst, dstStep}, dstRoi, kernel, kernelSize, anchor};
  if (ruk_status status = filter.check(divisor)) return status;
  const pair_memory work(work_words(filter, 4, dstRoi.width));
  if (work.is_missing()) return rukStsMemAllocErr;
  filter.cut_steps_to_whole_pixels();
  convolve_16s(filter, divisor, work.pairs());
  return rukStsNoErr;
}

}  // namespace LEVEL

// Conversions: between integers, from floats to integers with their rounding modes, and ramps.
#include "kit/core/convert.h"

#include <type_traits>

#include "kit/core/checks.h"
#include "kit/core/control.h"
#include "kit/core/convert_rules.h"
#include "kit/core/level.h"
#include "kit/core/pack.h"
#include "kit/core/ramp.h"
#include "kit/core/rounding.h"
#include "kit/core/rows.h"

namespace LEVEL {
namespace {

template <steps asked, ruk_traffic traffic = ruk_traffic_kept, class S, class D>
ruk_status convert(const S* src, int srcStep, D* dst, int dstStep, ruk_size roi) {
  return checked_map<asked, traffic>(roi, same_value<S, D>, rows(dst, dstStep), rows(src, srcStep));
}

template <class S>
ruk_status scale_to_8u(const S* src, int srcStep, uint8_t* dst, int dstStep, ruk_size roi,
                       ruk_hint hint) {
  const rows from(src, srcStep);
  const rows to(dst, dstStep);
  if (hint == ruk_hint_accurate) {
    return checked_map<steps::positive>(roi, to_8u_nearest<S>, to, from);
  }
  return checked_map<steps::positive, ruk_traffic_scale_to_8u>(roi, to_8u_fast<S>, to, from);
}

template <class D>
ruk_status narrow(const int32_t* src, int srcStep, D* dst, int dstStep, ruk_size roi,
                  ruk_round_mode mode, int scale) {
  const rows from(src, srcStep);
  const rows to(dst, dstStep);
  if (ruk_status status = check_images<steps::any>(roi, from, to)) return status;
  // From these scales on nothing changes any more.
  scale = clamp(scale, -16, 33);
  // To 16s, ties to even, no value is divided by more than 2^31.
  if (std::is_signed_v<D> && mode == ruk_round_nearest_even && scale > 31) scale = 31;
  if (scale == 0) {
    map(roi.width, roi.height, same_value<int32_t, D>, to, from);
  } else if (scale < 0) {
    const auto multiply = [=](int32_t x) { return saturate<D>(x * (int64_t(1) << -scale)); };
    map(roi.width, roi.height, multiply, to, from);
  } else if (scale > 31) {
    const auto divide = [=](int32_t x) {
      return saturate<D>(shift_right<int64_t>(x, scale, mode));
    };
    map(roi.width, roi.height, divide, to, from);
  } else if (scale <= 8 && mode == ruk_round_nearest_even) {
    // Floats round in half as many steps, and hold every value whose quotient does not saturate.
    const float factor = 1.f / (1 << scale);
    const auto divide = [=](int32_t x) { return int_by_mode(x * factor); };
    with_control(as_integers, [=] { map_saturated(roi.width, roi.height, divide, to, from); });
  } else {
    // What is negative becomes 0 in 16u. If it does so first, the rounding need not heed a sign.
    const auto divide = [=](int32_t x) {
      return shift_right<int32_t>(std::is_signed_v<D> ? x : max(x, 0), scale, mode);
    };
    map_saturated(roi.width, roi.height, divide, to, from);
  }
  return rukStsNoErr;
}

enum float_conversion { from_64f_to_32s, from_32f_to_32s, from_32f_to_16s };

// What a conversion makes of values that are not numbers: the lowest integer, 0 or the highest. The
// products are those of zero and infinity; "negative" goes by the sign bit of the source.
enum nan_result { low, zero, high };
struct nan_rule {
  nan_result nan, negative_nan, product, negative_product;
  constexpr bool operator==(const nan_rule&) const = default;
};

constexpr bool ties_away = true;
constexpr bool other_modes = false;

// A row holds from its level on, up to the next row of its kind.
// clang-format off
constexpr struct {
  float_conversion conversion;
  bool away;
  ruk_cpu_column from;
  nan_rule rule;
} nan_rules[] = {
    //                                             nan   -nan  product -product
    {from_64f_to_32s, other_modes, ruk_cpu_sse2,  {low,  low,  low,    low}},
    {from_64f_to_32s, other_modes, ruk_cpu_sse3,  {zero, zero, high,   high}},
    {from_64f_to_32s, other_modes, ruk_cpu_ssse3, {zero, low,  high,   low}},
    {from_64f_to_32s, other_modes, ruk_cpu_sse41, {zero, zero, high,   high}},
    {from_64f_to_32s, other_modes, ruk_cpu_avx,   {low,  low,  low,    low}},
    {from_64f_to_32s, ties_away,   ruk_cpu_sse2,  {low,  low,  low,    low}},
    {from_64f_to_32s, ties_away,   ruk_cpu_sse3,  {high, high, high,   high}},

    {from_32f_to_32s, other_modes, ruk_cpu_sse2,  {low,  low,  low,    low}},
    {from_32f_to_32s, other_modes, ruk_cpu_sse3,  {zero, zero, low,    low}},
    {from_32f_to_32s, other_modes, ruk_cpu_ssse3, {zero, low,  high,   low}},
    {from_32f_to_32s, other_modes, ruk_cpu_sse41, {zero, zero, low,    low}},
    {from_32f_to_32s, other_modes, ruk_cpu_avx2,  {high, low,  low,    low}},
    {from_32f_to_32s, ties_away,   ruk_cpu_sse2,  {low,  low,  low,    low}},
    {from_32f_to_32s, ties_away,   ruk_cpu_sse3,  {high, low,  low,    low}},

    {from_32f_to_16s, other_modes, ruk_cpu_sse2,  {zero, zero, zero,   zero}},
    {from_32f_to_16s, other_modes, ruk_cpu_sse3,  {zero, zero, high,   high}},
    {from_32f_to_16s, other_modes, ruk_cpu_ssse3, {zero, low,  high,   low}},
    {from_32f_to_16s, other_modes, ruk_cpu_sse41, {zero, zero, high,   high}},
    {from_32f_to_16s, other_modes, ruk_cpu_avx2,  {low,  low,  low,    low}},
    {from_32f_to_16s, ties_away,   ruk_cpu_sse2,  {zero, zero, zero,   zero}},
    {from_32f_to_16s, ties_away,   ruk_cpu_sse3,  {high, high, high,   high}},
    {from_32f_to_16s, ties_away,   ruk_cpu_avx2,  {low,  low,  low,    low}},
};
// clang-format on

constexpr nan_rule nan_rule_of(float_conversion conversion, bool away) {
  nan_rule found = {};
  for (const auto& row : nan_rules) {
    if (row.conversion == conversion && row.away == away && row.from <= cpu) found = row.rule;
  }
  return found;
}

template <class D>
constexpr D value_of(nan_result result) {
  return result == low ? lowest<D> : result == high ? highest<D> : 0;
}

// 2^-scale as the level forms it: by halving and doubling in single precision, which passes
// through the subnormal numbers, or by writing the exponent, which does not.
double factor_of(float_conversion conversion, bool away, int scale) {
  constexpr bool ssse3 = cpu == ruk_cpu_ssse3;
  if (conversion == from_64f_to_32s && ssse3 && !away) {
    const int exponent = scale > 1023 ? 0 : scale < -1024 ? 2047 : 1023 - scale;
    return __builtin_bit_cast(double, uint64_t(exponent) << 52);
  }
  const bool writes_exponent = (cpu == ruk_cpu_avx2 && conversion != from_64f_to_32s) ||
                               (ssse3 && (!away || conversion == from_32f_to_16s));
  return writes_exponent && scale >= 127 ? 0 : ruk_pow2_32f(scale);
}

// Whether a block holds what is not a number. A comparison tells it of two elements at once.
template <ptrdiff_t length, class S>
bool has_nan(const element<S>* from) {
  constexpr ptrdiff_t quarter = length / 4;
  S found = 0;  // of this type, or the loop is not vectorised
#pragma GCC unroll 1
  for (ptrdiff_t x = 0; x < quarter; x++) {
    const bool in_first_half = __builtin_isunordered(from[x], from[x + quarter]);
    const bool in_second_half = __builtin_isunordered(from[x + 2 * quarter], from[x + 3 * quarter]);
    found = in_first_half | in_second_half ? 1 : found;
  }
  return found != 0;
}

// Rounds the products of a row and a factor. `all_numbers` promises that each product is a number.
template <float_conversion conversion, ruk_round_mode mode, bool all_numbers, class S, class D>
void round_products(ptrdiff_t length, element<D>* to, const element<S>* from, S factor) {
  constexpr bool away = mode == ruk_round_nearest_away;
  // Level sse2 adds a half in any mode of the thread, which takes double precision.
  using Wide = std::conditional_t<away && is_baseline, double, S>;
  // Single precision does not hold the highest 32s. None of its numbers lies between that and this.
  constexpr bool lacks_highest = std::is_same_v<Wide, float> && std::is_same_v<D, int32_t>;
  constexpr nan_rule nans = nan_rule_of(conversion, away);
  constexpr D nan = value_of<D>(nans.nan);
  constexpr D negative_nan = value_of<D>(nans.negative_nan);
  constexpr D nan_product = value_of<D>(nans.product);
  constexpr D negative_nan_product = value_of<D>(nans.negative_product);
  // The first limit takes the place of what is no number, which may be all that the level asks.
  constexpr bool highest_first = !lacks_highest && nans == nan_rule{high, high, high, high};
  constexpr bool limits_suffice =
      all_numbers || highest_first || nans == nan_rule{low, low, low, low};
  const Wide least = hidden<Wide>(lowest<D>);
  const Wide most = hidden<Wide>(lacks_highest ? 0x1.FFFFFEp30 : highest<D>);

  const auto rule = [=](S x) -> int32_t {
    const S scaled = x * factor;
    const Wide value =
        highest_first ? max(least, min<Wide>(most, scaled)) : confine<Wide>(scaled, least, most);
    const int32_t rounded = mode == ruk_round_zero ? int32_t(value)
                            : away                 ? int_half_away_unchecked(value)
                                                   : int_by_mode(value);
    if (lacks_highest && scaled > most) return highest<D>;
    if (limits_suffice || scaled == scaled) return rounded;
    const bool negative = __builtin_signbit(x);
    if (x == x) return negative ? negative_nan_product : nan_product;
    if constexpr (conversion == from_64f_to_32s && cpu == ruk_cpu_ssse3 && !away) {
      // Only the upper half of the number is looked at: without a bit set there it is an infinity.
      if (__builtin_bit_cast(uint64_t, x) >> 32 == 0x7FF00000) return highest<D>;
    }
    return negative ? negative_nan : nan;
  };
  map_saturated(length, 1, rule, rows<D>(to, 0), rows<const S>(from, 0));
}

// What is not a number is rare, and where it becomes more than one value, the choice takes longer
// than the rounding: then blocks of numbers alone go without it.
template <float_conversion conversion, ruk_round_mode mode, class S, class D>
void round_row(ptrdiff_t length, element<D>* to, const element<S>* from, int scale) {
  constexpr bool away = mode == ruk_round_nearest_away;
  const S factor = scale == 0 ? S(1) : S(factor_of(conversion, away, scale));
  constexpr nan_rule nans = nan_rule_of(conversion, away);
  if constexpr (nans != nan_rule{nans.nan, nans.nan, nans.nan, nans.nan}) {
    constexpr ptrdiff_t block = 128;
    const bool keeps_numbers = factor > 0 && factor < __builtin_inf();
    for (; keeps_numbers && length >= block; length -= block, to += block, from += block) {
      const auto round = has_nan<block, S>(from) ? round_products<conversion, mode, false, S, D>
                                                 : round_products<conversion, mode, true, S, D>;
      round(block, to, from, factor);
    }
  }
  round_products<conversion, mode, false, S, D>(length, to, from, factor);
}

template <float_conversion conversion, class S, class D>
ruk_status round_to_integer(rows<const S> src, rows<D> dst, ruk_size roi, ruk_round_mode mode,
                            int scale) {
  if (ruk_status status = check_images<steps::any>(roi, src, dst)) return status;
  const auto row = [=](ptrdiff_t length, element<D>* to, const element<S>* from) {
    if (mode == ruk_round_zero) {
      round_row<conversion, ruk_round_zero, S, D>(length, to, from, scale);
    } else if (mode == ruk_round_nearest_even) {
      round_row<conversion, ruk_round_nearest_even, S, D>(length, to, from, scale);
    } else {
      round_row<conversion, ruk_round_nearest_away, S, D>(length, to, from, scale);
    }
  };
  // Level sse2 rounds and traps as the caller's control word says, and leaves its flags behind.
  constexpr control_bits nearest = {
      .set = invalid_mask, .cleared = rounding_bits, .restored = invalid_flag};
  with_control(is_baseline ? control_bits{} : nearest,
               [&] { each_row(roi.width, roi.height, row, dst, src); });
  return rukStsNoErr;
}

}  // namespace

ruk_status ruk_vector_slope_32s(int32_t* dst, int len, double offset, double slope) {
  if (!dst) return rukStsNullPtrErr;
  if (len < 1) return rukStsSizeErr;
  const bool away = is_baseline || slope == 0;
  const double least = hidden<double>(INT32_MIN);
  const double most = hidden<double>(INT32_MAX);
  const auto store = [=](double value) {
    value = confine(value, least, most);
    return away ? int_half_away_unchecked(value) : int_by_mode(value);
  };
  with_control(is_baseline ? control_bits{} : without_exceptions,
               [=] { ramp<double, int32_t>(dst, len, offset, slope, store); });
  return rukStsNoErr;
}

ruk_status ruk_vector_slope_32f(float* dst, int len, float offset, float slope) {
  if (!dst) return rukStsNullPtrErr;
  if (len < 1) return rukStsSizeErr;
  ramp<float, float>(dst, len, offset, slope, itself);
  return rukStsNoErr;
}

ruk_status ruk_convert_32s64f(const int32_t* src, double* dst, int len) {
  return convert<steps::any>(src, 0, dst, 0, {len, 1});
}

ruk_status ruk_convert_64f32s_sfs(const double* src, int32_t* dst, int len,
                                  ruk_round_mode roundMode, int scale) {
  return round_to_integer<from_64f_to_32s>(rows(src, 0), rows(dst, 0), {len, 1}, roundMode, scale);
}
ruk_status ruk_convert_32f32s_sfs(const float* src, int32_t* dst, int len, ruk_round_mode roundMode,
                                  int scale) {
  return round_to_integer<from_32f_to_32s>(rows(src, 0), rows(dst, 0), {len, 1}, roundMode, scale);
}
ruk_status ruk_convert_32f16s_sfs(const float* src, int16_t* dst, int len, ruk_round_mode roundMode,
                                  int scale) {
  return round_to_integer<from_32f_to_16s>(rows(src, 0), rows(dst, 0), {len, 1}, roundMode, scale);
}
ruk_status ruk_convert_32f16s_c1_sfs(const float* src, int srcStep, int16_t* dst, int dstStep,
                                     ruk_size roi, ruk_round_mode roundMode, int scale) {
  return round_to_integer<from_32f_to_16s>(rows(src, srcStep), rows(dst, dstStep), roi, roundMode,
                                           scale);
}

ruk_status ruk_convert_32s16s_c1_sfs(const int32_t* src, int srcStep, int16_t* dst, int dstStep,
                                     ruk_size roi, ruk_round_mode roundMode, int scale) {
  return narrow(src, srcStep, dst, dstStep, roi, roundMode, scale);
}
ruk_status ruk_convert_32s16u_c1_sfs(const int32_t* src, int srcStep, uint16_t* dst, int dstStep,
                                     ruk_size roi, ruk_round_mode roundMode, int scale) {
  return narrow(src, srcStep, dst, dstStep, roi, roundMode, scale);
}

ruk_status ruk_convert_16s32f_c1(const int16_t* src, int srcStep, float* dst, int dstStep,
                                 ruk_size roi) {
  return convert<steps::positive, ruk_traffic_widen>(src, srcStep, dst, dstStep, roi);
}
ruk_status ruk_convert_16u32f_c1(const uint16_t* src, int srcStep, float* dst, int dstStep,
                                 ruk_size roi) {
  return convert<steps::positive, ruk_traffic_widen>(src, srcStep, dst, dstStep, roi);
}

ruk_status ruk_convert_8u16u_c1(const uint8_t* src, int srcStep, uint16_t* dst, int dstStep,
                                ruk_size roi) {
  return convert<steps::positive, ruk_traffic_widen>(src, srcStep, dst, dstStep, roi);
}
ruk_status ruk_convert_8u16s_c1(const uint8_t* src, int srcStep, int16_t* dst, int dstStep,
                                ruk_size roi) {
  return convert<steps::positive, ruk_traffic_widen>(src, srcStep, dst, dstStep, roi);
}
ruk_status ruk_convert_8s16s_c1(const int8_t* src, int srcStep, int16_t* dst, int dstStep,
                                ruk_size roi) {
  return convert<steps::any>(src, srcStep, dst, dstStep, roi);
}
ruk_status ruk_convert_16s32s_c1(const int16_t* src, int srcStep, int32_t* dst, int dstStep,
                                 ruk_size roi) {
  return convert<steps::any>(src, srcStep, dst, dstStep, roi);
}
ruk_status ruk_convert_16u32s_c1(const uint16_t* src, int srcStep, int32_t* dst, int dstStep,
                                 ruk_size roi) {
  return convert<steps::any>(src, srcStep, dst, dstStep, roi);
}

ruk_status ruk_convert_16u8u_c1(const uint16_t* src, int srcStep, uint8_t* dst, int dstStep,
                                ruk_size roi) {
  return convert<steps::positive>(src, srcStep, dst, dstStep, roi);
}
ruk_status ruk_convert_16s8u_c1(const int16_t* src, int srcStep, uint8_t* dst, int dstStep,
                                ruk_size roi) {
  return convert<steps::positive>(src, srcStep, dst, dstStep, roi);
}
ruk_status ruk_convert_16u8u_c3(const uint16_t* src, int srcStep, uint8_t* dst, int dstStep,
                                ruk_size roi) {
  if (cpu == ruk_cpu_avx2 && roi.width <= 0) return rukStsSizeErr;
  const rows from(src, srcStep);
  const rows to(dst, dstStep);
  if (ruk_status status = check_images<steps::positive>(roi, from, to)) return status;
  map(ptrdiff_t(roi.width) * 3, roi.height, same_value<uint16_t, uint8_t>, to, from);
  return rukStsNoErr;
}

ruk_status ruk_scale_16u8u_c1(const uint16_t* src, int srcStep, uint8_t* dst, int dstStep,
                              ruk_size roi, ruk_hint hint) {
  return scale_to_8u(src, srcStep, dst, dstStep, roi, hint);
}
ruk_status ruk_scale_16s8u_c1(const int16_t* src, int srcStep, uint8_t* dst, int dstStep,
                              ruk_size roi, ruk_hint hint) {
  return scale_to_8u(src, srcStep, dst, dstStep, roi, hint);
}

}  // namespace LEVEL

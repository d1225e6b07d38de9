// What the conversions make of an element.
#pragma once

#include <type_traits>

#include "kit/core/rounding.h"
#include "kit/core/types.h"

namespace LEVEL {
namespace {

// The same value, saturated where it does not fit. Floats become integers as pixel_by_mode says.
template <class S, class D>
constexpr auto same_value = [](S x) {
  if constexpr (std::is_floating_point_v<D>) {
    return D(x);
  } else if constexpr (std::is_floating_point_v<S>) {
    return pixel_by_mode<D>(x);
  } else {
    return saturate<D>(int32_t(x));
  }
};

template <class S>
constexpr auto above_lowest(S x) {
  using Wide = std::conditional_t<sizeof(S) < 4, int32_t, int64_t>;
  return Wide(x) - lowest<S>;
}

// The whole range of an integer type onto 0 to 255: to the nearest value, or faster to one that may
// be too high by 1.
template <class S>
constexpr auto to_8u_nearest = [](S x) {
  if constexpr (sizeof(S) == 4) {
    return uint8_t((above_lowest(x) + 0x808080) / 0x1010101);
  } else {
    // (x + 128) / 257
    return uint8_t(uint32_t(above_lowest(x) + 128) * 65281 >> 24);
  }
};
template <class S>
constexpr auto to_8u_fast = [](S x) {
  constexpr int shift = 8 * sizeof(S) - 8;
  const auto above = above_lowest(x);
  return uint8_t((above - (above >> 8) + (1 << (shift - 1))) >> shift);
};

// value / 2^shift, rounded by the mode. Wide holds one bit more than the shift.
template <class Wide>
Wide shift_right(Wide value, int shift, ruk_round_mode mode) {
  if (mode == ruk_round_nearest_even) return round_half_even(value, shift);
  using Magnitude = std::make_unsigned_t<Wide>;
  const Magnitude magnitude = value < 0 ? -Magnitude(value) : Magnitude(value);
  const Magnitude half = mode == ruk_round_zero ? 0 : magnitude >> (shift - 1) & 1;
  const Wide quotient = Wide((magnitude >> shift) + half);
  return value < 0 ? -quotient : quotient;
}

}  // namespace
}  // namespace LEVEL

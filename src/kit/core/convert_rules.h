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

// The whole range of an integer type onto 0 to 255: to the nearest value, or faster to one that may
// be too high by 1. It takes a 256th off, rounded or cut, before it rounds to the upper 8 bits.
template <class S, bool nearest>
constexpr auto to_8u = [](S x) {
  using Whole = std::make_unsigned_t<S>;
  constexpr int shift = 8 * sizeof(S) - 8;
  const Whole above_lowest = Whole(x) - Whole(lowest<S>);
  const Whole part = nearest ? (above_lowest / 2 + 64) >> 7 : above_lowest >> 8;
  return uint8_t(Whole(above_lowest - part + (Whole(1) << (shift - 1))) >> shift);
};
template <class S>
constexpr auto to_8u_nearest = to_8u<S, true>;
template <class S>
constexpr auto to_8u_fast = to_8u<S, false>;

// value / 2^shift, rounded by the mode. Wide holds one bit more than the shift.
template <class Wide>
Wide shift_right(Wide value, int shift, ruk_round_mode mode) {
  if (mode == ruk_round_nearest_even) return round_half_even(value, shift);
  // A shift alone cuts down, which takes negative numbers away from zero.
  const Wide half = Wide(1) << (shift - 1);
  const Wide fraction = half - 1 + half;
  if (mode == ruk_round_zero) return (value + (value < 0 ? fraction : 0)) >> shift;
  return (value >> shift) + ((value & fraction) > half - (value >= 0));
}

}  // namespace
}  // namespace LEVEL

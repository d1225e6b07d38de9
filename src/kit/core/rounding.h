// Saturation, and the ways from a real number to an integer or a pixel. Every pixel saturates; in
// all else they differ:
//
//                                 fractions and ties     beyond an int    not a number
//   pixel_half_even               nearest, to even       saturates        highest
//   pixel_by_mode                 the thread's mode      saturates        highest
//   saturate                      cut off                saturates        must not occur
//
//   int_by_mode                   the thread's mode      lowest           lowest
//   int_toward_zero               cut off                lowest           lowest
//   int_half_away_unchecked       nearest, from zero     must not occur   must not occur
//
// The thread's mode is the nearest integer with ties to even, unless the caller has set another.
// Where halves go up, a half is added before the cut: its place in the sum is part of the result.
// Loops are not vectorised over int_toward_zero.
#pragma once

#include <emmintrin.h>

#include <cstdint>
#include <limits>

#include "kit/core/level.h"

namespace LEVEL {
namespace {

// The range of an integer type.
template <class T>
constexpr T lowest = std::numeric_limits<T>::min();
template <class T>
constexpr T highest = std::numeric_limits<T>::max();

// The same number, or register of them, but the compiler cannot tell which it is.
//
// A limit is hidden outside the loop: the compiler then applies it with one instruction, where it
// would compare with a constant and blend. What a choice gives is hidden before it is divided by or
// its root is taken: the compiler might else do that first, perhaps with a 0, and choose then.
template <class Real>
Real hidden(Real number) {
  asm("" : "+x"(number));
  return number;
}

// Clamps a value to the range of T, whose limits Wide must hold exactly.
template <class T, class Wide>
constexpr T saturate(Wide value) {
  return T(clamp(value, Wide(lowest<T>), Wide(highest<T>)));
}

inline int int_by_mode(float value) { return __builtin_irintf(value); }
inline int int_by_mode(double value) { return __builtin_irint(value); }
inline int int_toward_zero(float value) { return _mm_cvttss_si32(_mm_set_ss(value)); }
inline int int_toward_zero(double value) { return _mm_cvttsd_si32(_mm_set_sd(value)); }

inline int int_half_away_unchecked(double value) {
  return int(value + __builtin_copysign(0.5, value));
}
// For threads that round to the nearest number: with a half itself, the sum would then round the
// number below a half up.
inline int int_half_away_unchecked(float value) {
  return int(value + __builtin_copysignf(0x1.FFFFFEp-2f, value));
}

// To be made outside the loop, for its hidden limits. Nothing in it becomes a branch, which random
// sums would slow.
template <class T, class Real>
struct pixel_half_even {
  const Real least = hidden<Real>(lowest<T>);
  const Real most = hidden<Real>(highest<T>);

  T operator()(Real value) const {
    value = value < most ? value : most;  // also what is not a number
    value = value > least ? value : least;
    const int whole = int(value);
    const Real halves = 2 * (value - Real(whole));
    const int away = int(halves);                            // -1, 0 or 1
    const int moves = (whole | (halves != Real(away))) & 1;  // a tie stays at an even number
    return T(whole + (away & -moves));
  }
};

// The lower limit costs less after the conversion, which gives the lowest int for all below it. The
// upper one may come hidden.
template <class T, class Real>
T pixel_by_mode(Real value, Real most = Real(highest<T>)) {
  value = value < most ? value : most;
  return T(max<int>(int_by_mode(value), lowest<T>));
}

// value / 2^shift to the nearest integer, ties to the even one, for any value and a shift of 1 to
// the bits of Wide less one.
template <class Wide>
constexpr Wide round_half_even(Wide value, int shift) {
  const Wide half = Wide(1) << (shift - 1);
  const Wide quotient = value >> shift;
  const Wide rest = value & (half - 1 + half);
  return quotient + (rest > half - (quotient & 1));
}

}  // namespace
}  // namespace LEVEL

// What each threshold makes of a pixel. The form of a comparison decides what becomes of a pixel
// that is not a number, so none may be turned round.
#pragma once

#include <type_traits>

#include "kit/core/level.h"

namespace LEVEL {
namespace {

template <class T>
auto at_most(T threshold) {
  return [=](T x) { return x < threshold ? x : threshold; };
}

template <class T>
auto at_least(T threshold) {
  return [=](T x) { return x > threshold ? x : threshold; };
}

template <class T>
auto replace_above(T threshold, T value) {
  return [=](T x) { return threshold < x ? value : x; };
}

template <class T>
auto replace_below(T threshold, T value) {
  return [=](T x) { return threshold <= x ? x : value; };
}

template <class T>
auto replace_outside(T low, T low_value, T high, T high_value) {
  return [=](T x) {
    bool above = high < x;
    if constexpr (is_baseline && std::is_floating_point_v<T>) {
      // This level puts what is not a number beyond the infinity of its sign.
      above |= (x != x) & !__builtin_signbit(x);
    }
    // A value of its own, so that the choice below needs no branch.
    const T otherwise = replace_below(low, low_value)(x);
    return above ? high_value : otherwise;
  };
}

}  // namespace
}  // namespace LEVEL

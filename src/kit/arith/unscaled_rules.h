// What the functions and the kernels that need no scale make of an element.
#pragma once

#include "kit/core/level.h"
#include "kit/core/rounding.h"

namespace LEVEL {
namespace {

// The lowest integer gives the highest.
template <class T>
constexpr auto magnitude = [](T x) { return max<T>(x, -max<T>(x, -highest<T>)); };

template <class T>
constexpr auto distance = [](T a, T b) { return T(max(a, b) - min(a, b)); };

}  // namespace
}  // namespace LEVEL

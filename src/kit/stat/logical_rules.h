// What the bitwise operations make of a pixel and another one, or a constant.
#pragma once

#include <cstdint>

#include "kit/core/level.h"

namespace LEVEL {
namespace {

constexpr auto bit_and = [](auto a, auto b) { return a & b; };
constexpr auto bit_or = [](auto a, auto b) { return a | b; };
constexpr auto bit_xor = [](auto a, auto b) { return a ^ b; };

// Nothing is left of a pixel after a shift by 16 or more. A product, because the compiler would
// widen the lanes for a shift by a variable.
constexpr auto shift_left = [](uint16_t x, uint32_t count) {
  const uint16_t factor = 1 << min(count, 16u);
  return uint16_t(x * factor);
};

// An operation with a constant, as a rule for the pixel alone.
template <auto operation>
constexpr auto with = [](auto constant) { return [=](auto x) { return operation(x, constant); }; };

}  // namespace
}  // namespace LEVEL

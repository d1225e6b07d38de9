// A float as its bit pattern, for the functions of each level that treat special values themselves.
#pragma once

#include <cstdint>

namespace LEVEL {
namespace {

constexpr uint32_t bits_of(float value) { return __builtin_bit_cast(uint32_t, value); }
constexpr float from_bits(uint32_t bits) { return __builtin_bit_cast(float, bits); }

constexpr float infinity = __builtin_inff();
constexpr float smallest_normal = 0x1p-126f;
constexpr float quiet_nan = from_bits(0x7FC00000);
constexpr float invalid_nan = from_bits(0xFFC00000);  // what an invalid operation gives

constexpr bool is_positive_normal(float x) {
  return bits_of(x) >= bits_of(smallest_normal) && bits_of(x) < bits_of(infinity);
}

}  // namespace
}  // namespace LEVEL

// What alpha composition makes of a pixel. Every operator is the sum of the two premultiplied
// colours, each with a share that the other's alpha decides.
#pragma once

#include "kit/core/level.h"
#include "kit/core/rounding.h"
#include "kit/stat/alpha.h"

namespace LEVEL {
namespace {

constexpr uint8_t opaque = 255;

// colour * alpha / 255, rounded down: `opaque` changes nothing.
constexpr uint16_t scaled(uint16_t colour, uint8_t alpha) {
  return uint16_t(colour * alpha) / opaque;
}

// How much of each source the result takes, out of 255.
struct shares {
  uint8_t first, second;

  constexpr uint8_t mix(uint16_t colour1, uint16_t colour2) const {
    return min<int16_t>(scaled(colour1, first) + scaled(colour2, second), highest<uint8_t>);
  }
};

constexpr bool takes_second(ruk_alpha_type operation) {
  return operation != ruk_alpha_in && operation != ruk_alpha_out;
}

constexpr shares shares_of(ruk_alpha_type operation, uint8_t alpha1, uint8_t alpha2) {
  const uint8_t beside1 = opaque - alpha1;
  const uint8_t beside2 = opaque - alpha2;
  switch (operation) {
    case ruk_alpha_over:
      return {opaque, beside1};
    case ruk_alpha_in:
      return {alpha2, 0};
    case ruk_alpha_out:
      return {beside2, 0};
    case ruk_alpha_atop:
      return {alpha2, beside1};
    case ruk_alpha_xor:
      return {beside2, beside1};
    default:
      return {opaque, opaque};
  }
}

}  // namespace
}  // namespace LEVEL

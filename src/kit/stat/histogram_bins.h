// Bins of one width, which pixels are counted into at once.
#pragma once

#include <cstdint>

#include "kit/core/rows.h"

namespace LEVEL {
namespace {

// They reach from `lower` up to, not including, `upper`.
struct uniform_bins {
  element<uint32_t>* hist;
  int32_t lower, upper;
  uint32_t width;

  void count(int32_t value) const {
    const uint32_t distance = uint32_t(value) - uint32_t(lower);
    // The quotient of doubles is cut to the same integer, and takes less time.
    if (value >= lower && value < upper) hist[uint32_t(distance / double(width))]++;
  }
};

}  // namespace
}  // namespace LEVEL

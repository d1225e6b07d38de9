// Plain sampling, which the results of the warps are held to.
#pragma once

#include <algorithm>
#include <cmath>

#include "kit/core/types.h"

// The polynomial through the nearest 1, 2 or 4 pixels along each axis. The codes of the
// interpolations are these numbers. `pixel(x, y)` is the value of a pixel.
template <class Pixel>
double interpolated(ruk_size size, Pixel pixel, double x, double y, int taps) {
  const auto first_tap = [&](double at, int length) {
    return std::clamp(int(std::floor(at + 1 - taps / 2.0)), 0, length - taps);
  };
  const auto weight = [&](double distance, int tap) {
    double product = 1;
    for (int other = 0; other < taps; other++) {
      if (other != tap) product *= (distance - other) / (tap - other);
    }
    return product;
  };
  const int left = first_tap(x, size.width);
  const int top = first_tap(y, size.height);
  double sum = 0;
  for (int j = 0; j < taps; j++) {
    for (int i = 0; i < taps; i++) {
      sum += pixel(left + i, top + j) * weight(x - left, i) * weight(y - top, j);
    }
  }
  return sum;
}

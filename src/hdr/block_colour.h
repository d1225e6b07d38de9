// A block of 2 x 2 pixels, which share a sample of chroma, as one colour.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>

#include "util/plane.h"

typedef float colour __attribute__((vector_size(16)));  // R, G, B

// The greatest of the differences in R, G and B.
inline float distance(colour a, colour b) {
  return std::max({std::abs(a[0] - b[0]), std::abs(a[1] - b[1]), std::abs(a[2] - b[2])});
}

// Its mean colour, and the highest level in it.
struct block {
  std::array<int, 3> rgb;
  int highest;
};

inline block block_at(yuv_planes<const uint8_t> frame, int x, int y) {
  const auto [y0, y1] = std::array{&frame.y[2 * y][2 * x], &frame.y[2 * y + 1][2 * x]};
  const int luma = (y0[0] + y0[1] + y1[0] + y1[1] + 2) / 4;
  const int u = frame.u[y][x] - 128, v = frame.v[y][x] - 128;
  const auto channel = [&](float tint) { return std::clamp(luma + int(std::lrint(tint)), 0, 255); };
  const std::array rgb = {channel(1.402f * v), channel(-0.344136f * u - 0.714136f * v),
                          channel(1.772f * u)};
  return {rgb, std::ranges::max(rgb) + std::max({y0[0], y0[1], y1[0], y1[1]}) - luma};
}

inline colour colour_of(yuv_planes<const uint8_t> frame, int x, int y) {
  const auto [r, g, b] = block_at(frame, x, y).rgb;
  return colour{float(r), float(g), float(b)};
}

// Of some curves, takes the one with which the colours agree best where the dark frame takes over.
#include "hdr/colour_match.h"

#include <algorithm>
#include <cmath>

namespace {

using triple = std::array<int, 3>;

// Of the first pixel that has a sample of chroma.
triple rgb_at(yuv_planes<const uint8_t> frame, int x, int y) {
  const float luma = frame.y[2 * y][2 * x];
  const int u = frame.u[y][x] - 128, v = frame.v[y][x] - 128;
  const auto channel = [&](float tint) { return std::clamp(int(std::lrint(luma + tint)), 0, 255); };
  return {channel(1.402f * v), channel(-0.344136f * u - 0.714136f * v), channel(1.772f * u)};
}

// On logarithmic scales its slope is `contrast` at black and rises to 1 at white: the lower it is,
// the paler become colours, but grey stays grey, and what is brighter changes less.
std::array<uint8_t, 256> paler_curve(float contrast, int white) {
  std::array<uint8_t, 256> curve;
  for (int level = 0; level < 256; level++) {
    const float x = float(level) / white;
    const float rise = std::exp((1 - contrast) * (x * x - 1) / 2);
    curve[level] = level < white ? std::lrint(white * std::pow(x, contrast) * rise) : level;
  }
  return curve;
}

}  // namespace

std::array<uint8_t, 256> match_colours(yuv_planes<const uint8_t> dark,
                                       yuv_planes<const uint8_t> middle, int near_white, int white,
                                       std::span<const uint16_t, 256> lights) {
  constexpr int curve_count = 15;  // contrasts of 1 to 0.3
  std::array<uint8_t, 256> curves[curve_count];
  for (int i = 0; i < curve_count; i++) curves[i] = paler_curve(1 - 0.05f * i, white);

  // Colours are compared by the shares that the channels have of the light.
  const auto shares_of = [&](const triple& rgb) {
    const float r = lights[rgb[0]], g = lights[rgb[1]], b = lights[rgb[2]];
    const float part = 1 / std::max(r + g + b, 1.0f);
    return std::array{r * part, g * part, b * part};
  };
  constexpr int columns = 256, rows = 64;  // of samples
  constexpr int no_hue = 16;               // below this level
  int count = 0;
  float distances[curve_count] = {};
  for (int i = 0; i < columns * rows; i++) {
    const int x = i % columns * dark.u.width / columns, y = i / columns * dark.u.height / rows;
    const triple wanted = rgb_at(middle, x, y);
    const int brightest = std::ranges::max(wanted);
    if (brightest < std::max(near_white - 25, no_hue) || brightest > near_white + 10) continue;
    const triple own = rgb_at(dark, x, y);
    if (std::ranges::max(own) < no_hue) continue;
    count++;
    const auto [r, g, b] = shares_of(wanted);
    for (int k = 0; k < curve_count; k++) {
      const auto& curve = curves[k];
      const auto [red, green, blue] = shares_of({curve[own[0]], curve[own[1]], curve[own[2]]});
      distances[k] += std::abs(red - r) + std::abs(green - g) + std::abs(blue - b);
    }
  }
  // Noise alone also sets them a little apart.
  const float* const nearest = std::ranges::min_element(distances);
  const bool is_sure = count >= 32 && *nearest < 0.8f * distances[0];
  return curves[is_sure ? nearest - distances : 0];
}

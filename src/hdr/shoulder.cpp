// Takes the shoulder with which the colours of both exposures agree best where the lighter one
// nears white.
#include "hdr/shoulder.h"

#include <array>
#include <numeric>

#include "hdr/block_colour.h"

// Whatever the exposure, the lights of two channels have one ratio. So each place tells a shoulder
// for each pair of its channels, and the median counts, since some things move. What is clipped
// tells nothing.
double find_shoulder(yuv_planes<const uint8_t> dark, yuv_planes<const uint8_t> middle, int white,
                     std::span<const uint16_t, 256> lights) {
  std::array<float, 256> by_curve, by_shoulder;  // logarithms of light; the second for one of 1
  for (int code = 0; code < 256; code++) {
    by_curve[code] = 2 * std::log(std::max<float>(lights[code], 1));
    by_shoulder[code] = std::log(light_gain(1, double(code) / white));
  }
  constexpr int columns = 256, rows = 128;          // of places
  constexpr int no_hue = 16;                        // below this level
  constexpr int most = 2, steps = 20;               // for each 1
  std::array<float, most * steps + 1> votes = {2};  // for none, lest a few places decide
  for (int i = 0; i < columns * rows; i++) {
    const int x = i % columns * dark.u.width / columns, y = i / columns * dark.u.height / rows;
    const block bright = block_at(middle, x, y);
    if (std::ranges::max(bright.rgb) < white - 30 || bright.highest > white - 5) continue;
    const block dim = block_at(dark, x, y);
    for (int c = 0; c < 3; c++) {
      const int d = (c + 1) % 3;
      if (std::min(dim.rgb[c], dim.rgb[d]) < no_hue) continue;
      const auto lost = [&](const std::array<float, 256>& light) {
        return light[dim.rgb[c]] - light[dim.rgb[d]] - light[bright.rgb[c]] + light[bright.rgb[d]];
      };
      const float by_one = -lost(by_shoulder);
      if (std::abs(by_one) < 0.001f) continue;
      const float shoulder = std::clamp<float>(lost(by_curve) / by_one, 0, most);
      votes[std::lrint(steps * shoulder)] += std::abs(by_one);
    }
  }
  float rest = std::accumulate(votes.begin(), votes.end(), 0.0f) / 2;
  int median = 0;
  while ((rest -= votes[median]) > 0) median++;
  return double(median) / steps;
}

// The formulas of the conversions between layouts, written plainly, one sample at a time.
#pragma once

#include <cmath>

#include "library_test.h"

// A picture in any layout: three channels, of which a gray one has only the first.
struct plain_picture {
  enum kind_of { gray, yuv420, yuv444, rgb } kind;
  yuv_planes<uint8_t> channels;  // from their first byte; widths count samples
  std::array<int, 3> pitches = {1, 1, 1};

  static plain_picture nv12(plane<uint8_t> luma, uint8_t* pairs) {
    const auto chroma = [&](int k) {
      return plane{pairs + k, luma.step, luma.width / 2, luma.height / 2};
    };
    return {yuv420, {luma, chroma(0), chroma(1)}, {1, 2, 2}};
  }
  static plain_picture packed(plane<uint8_t> pixels, int pitch, int red) {
    const auto from = [&](int k) { return pixels.region(k, 0, pixels.width, pixels.height); };
    return {rgb, {from(red), from(1), from(2 - red)}, {pitch, pitch, pitch}};
  }

  int at(int k, int x, int y) const { return channels[k][y][x * pitches[k]]; }

  // The same in the terms of another kind of picture.
  int as(kind_of other, int k, int x, int y) const {
    if ((kind == rgb) != (other == rgb)) return in_other_model(k, x, y);
    if (k == 0 || kind == other) return at(k, x, y);
    if (kind == gray) return 0;
    if (kind == yuv420) return at_pixel(k, x, y);
    const auto two = [&](int row) { return at(k, 2 * x, row) + at(k, 2 * x + 1, row); };
    return (two(2 * y) + two(2 * y + 1)) / 4;
  }

 private:
  int at_pixel(int k, int x, int y) const {
    if (k == 0 || kind != yuv420) return at(k, x, y);
    return at(k, std::min(x / 2, channels.u.width - 1), std::min(y / 2, channels.u.height - 1));
  }

  int in_other_model(int k, int x, int y) const {
    static constexpr int to_yuv[3][3] = {
        {1225, 2404, 467}, {-692, -1356, 2044}, {2044, -1712, -333}};
    static constexpr int to_rgb[3][3] = {{4096, 0, 5742}, {4096, -1409, -2925}, {4096, 7258, 0}};
    double sum = 0;
    for (int j = 0; j < 3; j++) {
      sum += kind == rgb ? to_yuv[k][j] * at(j, x, y)
                         : to_rgb[k][j] * (at_pixel(j, x, y) - (j > 0 ? 128 : 0));
    }
    return std::clamp(int(std::nearbyint(sum / 4096)) + (kind == rgb && k > 0 ? 128 : 0), 0, 255);
  }
};

inline testing::AssertionResult is_conversion(const plain_picture& src, const plain_picture& dst) {
  for (int k = 0; k < 3; k++) {
    const ruk_size size = dst.channels[k].size();
    for (int y = 0; y < size.height; y++) {
      for (int x = 0; x < size.width; x++) {
        if (dst.at(k, x, y) == src.as(dst.kind, k, x, y)) continue;
        return testing::AssertionFailure() << "channel " << k << " at " << x << ", " << y;
      }
    }
  }
  for (int y = 0; dst.pitches[0] == 4 && y < dst.channels.y.height; y++) {
    for (int x = 0; x < dst.channels.y.width; x++) {
      if (dst.channels.u[y][4 * x + 2] != 255) return testing::AssertionFailure() << "alpha";
    }
  }
  return testing::AssertionSuccess();
}

// Even and odd sides, below and above the length of a vector and of a run.
constexpr ruk_size conversion_sizes[] = {{2, 2},  {3, 3},    {2, 7},  {5, 2},
                                         {34, 6}, {129, 11}, {513, 3}};

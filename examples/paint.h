// Painting one pixel at a time, with shapes and textures that hold nothing finer than a pixel
// shows.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>

namespace scene {

// Linear red, green and blue; the fourth lane is idle.
using rgb = float __attribute__((vector_size(16)));

struct point {
  float x, y;
};
inline point operator+(point a, point b) { return {a.x + b.x, a.y + b.y}; }
inline point operator-(point a, point b) { return {a.x - b.x, a.y - b.y}; }
inline point operator*(point a, float factor) { return {a.x * factor, a.y * factor}; }
inline float dot(point a, point b) { return a.x * b.x + a.y * b.y; }
inline float length(point a) { return std::sqrt(dot(a, a)); }

// What is not a number becomes 0.
inline float saturate(float value) { return std::min(std::max(0.f, value), 1.f); }

// Goes smoothly from 0 at `from` to 1 at `to`.
inline float ramp(float value, float from, float to) {
  const float t = saturate((value - from) / (to - from));
  return t * t * (3 - 2 * t);
}

// 1 at no distance, a half at `reach`.
inline float falloff(float distance, float reach) {
  return reach * reach / (reach * reach + distance * distance);
}

template <class Value>
Value mix(Value a, Value b, float share_of_b) {
  return a + (b - a) * share_of_b;
}

// Rounds down, faster than std::floor does on the baseline processor.
inline int whole(float value) { return int(value) - (value < int(value)); }

// Shapes ------------------------------------------------------------------------------------------
//
// Each gives the distance of a point from its outline, negative inside.

struct box {
  float left, top, right, bottom;
  float operator()(point p) const {
    return std::max(std::max(left - p.x, p.x - right), std::max(top - p.y, p.y - bottom));
  }
};

struct circle {
  point centre;
  float radius;
  float operator()(point p) const { return length(p - centre) - radius; }
};

// A line with round ends, whose radius changes along it.
struct stroke {
  point from, to;
  float from_radius, to_radius;
  float operator()(point p) const {
    const point line = to - from;
    const float along = saturate(dot(p - from, line) / dot(line, line));
    return length(p - from - line * along) - mix(from_radius, to_radius, along);
  }
};

// The distance from the nearest multiple of `period`.
inline float to_grid(float value, float period) {
  return std::abs(value - period * whole(value / period + 0.5f));
}

// Chance ------------------------------------------------------------------------------------------

// The finaliser of SplitMix64.
constexpr uint64_t scramble(uint64_t key) {
  key = (key + 1) * 0x9e3779b97f4a7c15;
  key = (key ^ key >> 30) * 0xbf58476d1ce4e5b9;
  key = (key ^ key >> 27) * 0x94d049bb133111eb;
  return key ^ key >> 31;
}

// A fixed number from -1 to 1 for each cell of a grid.
inline float chance(int x, int y) {
  static constexpr auto table = [] {
    std::array<float, 128 * 128> values;
    for (unsigned i = 0; i < values.size(); ++i) values[i] = int16_t(scramble(i)) / 32768.f;
    return values;
  }();
  return table[(y & 127) * 128 + (x & 127)];
}

// Smooth hills and dales, from -1 to 1 and about a unit wide.
inline float bumps(point p) {
  const int x = whole(p.x), y = whole(p.y);
  const auto ease = [](float t) { return t * t * (3 - 2 * t); };
  const float across = ease(p.x - x);
  return mix(mix(chance(x, y), chance(x + 1, y), across),
             mix(chance(x, y + 1), chance(x + 1, y + 1), across), ease(p.y - y));
}

// Ever finer bumps, each `keep` times as high as the last, down to those that are two pixels wide.
inline float texture(point p, float pixel, float keep) {
  float sum = 0;
  for (float height = 1; pixel < 0.5f; pixel *= 2.5f, height *= keep) {
    sum += height * saturate(2 - 4 * pixel) * bumps(p);
    p = {2 * p.x + 1.5f * p.y + 17, 2 * p.y - 1.5f * p.x};  // turned, so that no grid shows
  }
  return sum;
}

// The pixel ---------------------------------------------------------------------------------------

// Gathers the light of a pixel from things that are painted from the front to the back.
struct canvas {
  point at;
  float pixel;  // its width
  rgb light = {};
  float open = 1;  // the share that nothing hides yet

  // How much of the pixel lies inside an outline at this distance.
  float inside(float distance) const { return ramp(distance, 1.2f * pixel, -1.2f * pixel); }

  // Whether anything inside the box can still show.
  bool sees(box bounds) const { return open > 0 && bounds(at) < 2 * pixel; }

  // The texture whose widest bumps are 1 / `frequency` wide.
  float grain(float frequency, float keep) const {
    return texture(at * frequency, pixel * frequency, keep);
  }

  // `colour` is only called if the shape shows.
  template <class Colour>
  void paint(float distance, Colour colour) {
    if (open == 0 || distance >= 1.2f * pixel) return;
    const float share = open * inside(distance);
    light += share * colour();
    open -= share;
  }
  void paint(float distance, rgb colour) {
    paint(distance, [&] { return colour; });
  }
};

}  // namespace scene

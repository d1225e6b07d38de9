// What the tests of the compositions measure in a picture.
#pragma once

#include <cmath>
#include <vector>

#include "scene.h"

using example::picture;

// The pixels of a part of a picture, from an even column and row; by default all of it.
inline std::vector<uint8_t> pixels_of(const picture& image, scene::area part = {}) {
  if (part.width == 0) part = {0, 0, image.width, image.height};
  std::vector<uint8_t> pixels;
  const auto add = [&](const uint8_t* row, int count) {
    pixels.insert(pixels.end(), row + part.x, row + part.x + count);
  };
  for (int y = 0; y < part.height; y++) add(image.luma(part.y + y), part.width);
  for (int y = 0; y < part.height / 2; y++) add(image.chroma(part.y / 2 + y), part.width / 2 * 2);
  return pixels;
}

// The mean of value(x, y) over an area.
template <class Value>
double mean_over(scene::area area, Value value) {
  double sum = 0;
  for (int y = area.y; y < area.y + area.height; y++) {
    for (int x = area.x; x < area.x + area.width; x++) sum += value(x, y);
  }
  return sum / (area.width * area.height);
}

inline double brightness(const picture& image, scene::area area) {
  return mean_over(area, [&](int x, int y) { return image.luma(y)[x]; });
}

inline double covariance(const picture& a, const picture& b, scene::area area) {
  return mean_over(area, [&](int x, int y) { return a.luma(y)[x] * b.luma(y)[x]; }) -
         brightness(a, area) * brightness(b, area);
}

inline double correlation(const picture& a, const picture& b, scene::area area) {
  return covariance(a, b, area) / std::sqrt(covariance(a, a, area) * covariance(b, b, area));
}

// Of luma and chroma together.
inline double mean_difference(const picture& a, const picture& b, scene::area area) {
  return mean_over(area, [&](int x, int y) {
    return std::abs(a.luma(y)[x] - b.luma(y)[x]) +
           std::abs(a.chroma(y / 2)[x] - b.chroma(y / 2)[x]);
  });
}

// The share of an upright edge's rise that lies within its steepest two pixels.
inline double sharpness(const picture& image, scene::area edge) {
  const auto column = [&](int x) {
    return brightness(image, {edge.x + x, edge.y, 1, edge.height});
  };
  double steepest = 0;
  for (int x = 2; x < edge.width; x++) {
    steepest = std::max(steepest, std::abs(column(x) - column(x - 2)));
  }
  return steepest / std::abs(column(edge.width / 2 + 6) - column(edge.width / 2 - 6));
}

// The deviation of an even area, in grey levels.
inline double noise(const picture& image, scene::area flat) {
  return std::sqrt(covariance(image, image, flat));
}

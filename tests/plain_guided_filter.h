// The guided filter in real numbers, over whole planes.
#pragma once

#include <cmath>
#include <numeric>

#include "library_test.h"
#include "ull/guided_filter_params.h"
#include "util/owned_plane.h"
#include "util/tiles.h"

// A plane of real numbers, which its copies and views share.
struct reals : plane<float> {
  explicit reals(ruk_size size) : memory(std::make_shared<owned_plane<float>>(size)) {
    plane::operator=(*memory);
  }

  // Without `d` samples on every side, or with those around it.
  reals shrunk(int d) const {
    reals view = *this;
    view.plane::operator=(qz_lx_roi_shrink<float>(*this, d));
    return view;
  }

 private:
  std::shared_ptr<owned_plane<float>> memory;
};

template <class Rule>
reals drawn(ruk_size size, const Rule& rule) {
  const reals made(size);
  generate_plane(made, rule);
  return made;
}

// rule(a sample of each plane)
template <class Rule, class... Others>
reals combined(const Rule& rule, reals a, Others... others) {
  return drawn(a.size(), [&](int x, int y) { return rule(a[y][x], others[y][x]...); });
}

inline reals squares_of(reals a) { return combined(std::multiplies(), a, a); }

// A tile that has its border around it.
inline reals bordered(plane<const uint8_t> image, ruk_rect tile, int border) {
  const reals copy(tile_border{border}.around(size_of(tile)));
  copy_window(image, {tile.x - border, tile.y - border}, plane<float>(copy));
  return copy.shrunk(border);
}

// As much of a tile's result as the tile has.
inline void copy_top_left(reals made, plane<float> tile) {
  copy_plane(made.region(0, 0, tile.width, tile.height), tile);
}

inline float mean_of(plane<float> part) {
  double sum = 0;
  for (float sample : samples_of(part)) sum += sample;
  return sum / (part.width * part.height);
}

// Of the cells of `side` x `side` samples.
inline reals cell_means(reals a, int side) {
  const auto mean = [=](int x, int y) { return mean_of(a.region(x * side, y * side, side, side)); };
  return drawn({a.width / side, a.height / side}, mean);
}

// Of the windows that reach `radius` samples beyond their centre and lie within the plane.
inline reals box_means(reals a, int radius) {
  const int side = 2 * radius + 1;
  const auto mean = [=](int x, int y) { return mean_of(a.region(x, y, side, side)); };
  return drawn({a.width - 2 * radius, a.height - 2 * radius}, mean);
}

// Linearly, from samples in the centres of cells. Another one lies around them.
inline reals enlarged(reals a, int side) {
  return drawn({a.width * side, a.height * side}, [=](int x, int y) {
    const float column = (x + 0.5f) / side - 0.5f, row = (y + 0.5f) / side - 0.5f;
    const int left = std::floor(column), top = std::floor(row);
    const float* const above = a[top] + left;
    const float* const below = a[top + 1] + left;
    return std::lerp(std::lerp(above[0], above[1], column - left),
                     std::lerp(below[0], below[1], column - left), row - top);
  });
}

inline reals plain_guided_filter(const qz_lx_guided_filter_params& params, reals in) {
  const int side = 1 << params.scale_shift, radius = params.radius;
  const reals guide = in.shrunk(-params.margin());
  const reals mean = box_means(cell_means(guide, side), radius);
  const reals mean_square = box_means(cell_means(squares_of(guide), side), radius);
  const auto slope = [&](float mean, float mean_square) {
    const float variance = std::max(mean_square - mean * mean, 0.0f);
    return variance / std::max(variance + params.epsilon, 1.0f);
  };
  const reals a = combined(slope, mean, mean_square);
  const reals b = combined([](float mean, float a) { return mean * (1 - a); }, mean, a);
  const auto for_each_pixel = [&](reals coefficient) {
    const reals used = params.smooth_coefficients ? box_means(coefficient, radius) : coefficient;
    return side == 1 ? used : enlarged(used.shrunk(1), side);
  };
  return combined([](float in, float a, float b) { return a * in + b; }, in, for_each_pixel(a),
                  for_each_pixel(b));
}

// By how much samples are off a plain result, at most.
inline float furthest(const std::vector<uint8_t>& samples, reals expected) {
  const auto apart = [](uint8_t a, float b) { return std::abs(a - b); };
  const std::vector plain = samples_of<float>(expected);
  return std::transform_reduce(
      samples.begin(), samples.end(), plain.begin(), 0.0f,
      [](float a, float b) { return std::max(a, b); }, apart);
}

// Slopes, edges, black and white, with noise from none to strong.
inline test_plane<> varied_plane(dice& roll, int width, int height) {
  test_plane<> image(roll, width, height);
  for (int y = 0; y < height; y++) {
    for (int x = 0; x < width; x++) {
      const int noise = int8_t(image[y][x]) >> (2 + (x / 29 + y / 23) % 6);
      image[y][x] = std::clamp((2 * x + 3 * y + x / 37 * 50) % 340 - 30 + noise, 0, 255);
    }
  }
  return image;
}

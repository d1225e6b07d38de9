// The guided filter as a chain of the kit's functions over whole planes of 16 bits.
#pragma once

#include "library_test.h"
#include "ull/guided_filter_params.h"
#include "util/owned_plane.h"
#include "util/resize_plane.h"
#include "util/tiles.h"

// Samples of 16 bits, signed or not as the function asks that they are handed to.
struct words : plane<uint16_t> {
  explicit words(ruk_size size) : memory(std::make_shared<owned_plane<uint16_t>>(size)) {
    plane::operator=(*memory);
    fill_plane<uint16_t>(*this, 0);
  }

  // A view of the same samples.
  words shrunk(int d) const {
    words view = *this;
    view.plane::operator=(qz_lx_roi_shrink<uint16_t>(*this, d));
    return view;
  }

  struct pointer {
    void* address;
    template <class T>
    operator T*() const {
      return static_cast<T*>(address);
    }
  };
  pointer first() const { return {data}; }

 private:
  std::shared_ptr<owned_plane<uint16_t>> memory;
};

// The results of the kit's functions of one and of two planes.
template <class Function, class... Rest>
words kit(const Function& function, words a, Rest... rest) {
  const words to(a.size());
  EXPECT_GE(function(a.first(), a.step, to.first(), to.step, to.size(), rest...), 0);
  return to;
}

template <class Function>
words kit(const Function& function, words a, words b, int scale) {
  const words to(a.size());
  EXPECT_GE(function(a.first(), a.step, b.first(), b.step, to.first(), to.step, to.size(), scale),
            0);
  return to;
}

template <class Function>
words kit_with_constant(const Function& function, words a, uint16_t value, int scale) {
  const words to(a.size());
  EXPECT_GE(function(a.first(), a.step, value, to.first(), to.step, to.size(), scale), 0);
  return to;
}

// The result is smaller by `radius` on every side.
template <class Filter>
words box(const Filter& filter, words from, int radius) {
  const ruk_size mask = {2 * radius + 1, 2 * radius + 1};
  int size;
  ruk_filter_box_border_get_buffer_size(from.size(), mask, ruk_16u, 1, &size);
  return kit(filter, from.shrunk(radius), mask, ruk_border_in_mem, nullptr,
             new_array<uint8_t>(size).get());
}

inline words resized(words from, ruk_size size, ruk_interpolation interpolation) {
  const words to(size);
  EXPECT_EQ(qz_lx_resize_plane_16u(from, to, interpolation, ruk_border_in_mem), 0);
  return to;
}

// A tile that has its border around it.
inline words bordered(plane<const uint8_t> image, ruk_rect tile, int border) {
  const words copy(tile_border{border}.around(size_of(tile)));
  qz_lx_get_convert_roi<const uint8_t, uint16_t>(image, tile, {border}, copy);
  return copy.shrunk(border);
}

inline words plain_guided_filter(const qz_lx_guided_filter_params& params, words in) {
  const int shift = params.scale_shift, radius = params.radius;
  const int margin = 2 * radius + (shift != 0);
  const auto mean_of = [&](words from) { return box(ruk_filter_box_border_16u_c1, from, radius); };
  const ruk_size low = {(in.width >> shift) + 2 * margin, (in.height >> shift) + 2 * margin};
  const words guide = resized(in.shrunk(-(margin << shift)), low, ruk_interp_nearest);
  const words mean = mean_of(guide);
  const words half_variance = kit(ruk_sub_16u_c1_sfs, kit(ruk_sqr_16u_c1_sfs, mean, 0),
                                  mean_of(kit(ruk_sqr_16u_c1_sfs, guide, 0)), 1);
  const words divisor =
      kit_with_constant(ruk_add_c_16u_c1_sfs, half_variance, params.epsilon >> 1, 0);
  const words a = kit(ruk_div_16u_c1_sfs, divisor, half_variance, -15);
  const words b = kit(ruk_sub_16u_c1_sfs, kit(ruk_mul_16u_c1_sfs, a, mean, 15), mean, 0);
  const auto for_each_pixel = [&](words coefficient) {
    const words used =
        params.smooth_coefficients ? mean_of(coefficient) : coefficient.shrunk(radius);
    return shift == 0 ? used : resized(used.shrunk(1), in.size(), ruk_interp_linear);
  };
  const words product = kit(ruk_mul_16u_c1_sfs, for_each_pixel(a), in, 15);
  return kit(ruk_threshold_gt_val_16u_c1, kit(ruk_add_16u_c1_sfs, product, for_each_pixel(b), 0),
             255, 255);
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

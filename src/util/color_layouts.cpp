// One walk over the pixels serves every pair of layouts.
#include "util/color_layouts.h"

#include "util/plane_loops.h"
#include "util/plane_ops.h"
#include "util/scalar_math.h"

namespace {

constexpr uint8_t neutral = 128;

int32_t rounded(int32_t sum) { return qz_lx_round_shift(sum, 12); }
int32_t to_byte(int32_t value) { return std::clamp(value, 0, 255); }

// The row of a source channel that serves row `y` of the picture.
class channel_row {
 public:
  channel_row(const color_view& view, int index, int y) : pitch(view.pitch) {
    const plane<uint8_t> channel = view.channels[index];
    if (channel.empty()) return;  // 4:2:0 of a single row or column has no colour
    shift = channel.width < view.channels[0].width;
    last = channel.width - 1;
    row = channel[std::min(y >> shift, channel.height - 1)];
  }

  int32_t operator[](ptrdiff_t x) const { return row[std::min(x >> shift, last) * pitch]; }

 private:
  const uint8_t* row = &neutral;
  ptrdiff_t pitch;
  ptrdiff_t last = 0;
  int shift = 0;
};

// Stores rule(a, b, c) for the three bytes of every pixel.
template <class Rule>
void map_pixels(const color_view& src, const color_view& dst, Rule rule) {
  const ruk_size size = src.channels[0].size();
  parallel_bands(size, [&](int first, int last) {
    const ptrdiff_t pitch = dst.pitch;
    for (int y = first; y < last; y++) {
      const channel_row from[] = {{src, 0, y}, {src, 1, y}, {src, 2, y}};
      uint8_t* const to[] = {dst.channels[0][y], dst.channels[1][y], dst.channels[2][y]};
      uint8_t* const alpha = dst.alpha[y];
      for (ptrdiff_t x = 0, width = size.width; x < width; x++) {
        const pixel_triple pixel = rule(from[0][x], from[1][x], from[2][x]);
        for (int k = 0; k < 3; k++) to[k][x * pitch] = uint8_t(pixel[k]);
        if (alpha) alpha[x * pitch] = 255;
      }
    }
  });
}

}  // namespace

void average_blocks(plane<const uint8_t> full, plane<uint8_t> half) {
  parallel_bands(half.size(), [=](int first, int last) {
    for (int y = first; y < last; y++) {
      const uint8_t* const upper = full[2 * y];
      const uint8_t* const lower = full[2 * y + 1];
      uint8_t* const means = half[y];
      for (ptrdiff_t x = 0, width = half.width; x < width; x++) {
        means[x] = (upper[2 * x] + upper[2 * x + 1] + lower[2 * x] + lower[2 * x + 1]) >> 2;
      }
    }
  });
}

void repeat_in_blocks(plane<const uint8_t> half, plane<uint8_t> full) {
  parallel_bands({2 * half.width, 2 * half.height}, [=](int first, int last) {
    for (int y = first; y < last; y++) merge_row(half[y / 2], half[y / 2], full[y], half.width);
  });
}

pixel_triple qz_lx_yuv_to_rgb_pixel(pixel_triple yuv) {
  const auto [y, u, v] = yuv;
  return {to_byte(rounded(4096 * y + 5742 * v)), to_byte(rounded(4096 * y - 2925 * v - 1409 * u)),
          to_byte(rounded(4096 * y + 7258 * u))};
}

pixel_triple qz_lx_rgb_to_yuv_pixel(pixel_triple rgb) {
  const auto [r, g, b] = rgb;
  return {to_byte(rounded(1225 * r + 2404 * g + 467 * b)), rounded(2044 * b - 692 * r - 1356 * g),
          rounded(2044 * r - 1712 * g - 333 * b)};
}

color_view packed_rgb(plane<uint8_t> pixels, int pitch, int red_byte) {
  const auto byte = [&](int index) { return pixels.region(index, 0, pixels.width, pixels.height); };
  return {.model = color_model::rgb,
          .channels = {byte(red_byte), byte(1), byte(2 - red_byte)},
          .pitch = pitch,
          .alpha = pitch == 4 ? byte(3) : plane<uint8_t>{}};
}

void convert_colors(const color_view& src, const color_view& dst) {
  if (src.model == color_model::yuv) {
    map_pixels(src, dst, [](int y, int u, int v) {
      return qz_lx_yuv_to_rgb_pixel({y, u - neutral, v - neutral});
    });
  } else if (dst.model == color_model::yuv) {
    map_pixels(src, dst, [](int r, int g, int b) {
      const auto [y, u, v] = qz_lx_rgb_to_yuv_pixel({r, g, b});
      return pixel_triple{y, to_byte(u + neutral), to_byte(v + neutral)};
    });
  } else {
    map_pixels(src, dst, [](int r, int g, int b) { return pixel_triple{r, g, b}; });
  }
}

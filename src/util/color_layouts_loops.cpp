// Runs of pixels unpacked, turned into the other colour model and packed.
#include "util/color_layouts_loops.h"

#include <cstddef>

namespace LEVEL {
namespace {

template <int PixelSize>
void unpack(const uint8_t* pixels, int red_byte, pixel_run& run) {
  // Entry k is the channel that byte k of a pixel belongs to. With a red byte of 2 the order is
  // channels 2, 1, 0, so byte 0, blue, lands in the third.
  uint8_t* const to[] = {run.channels[red_byte], run.channels[1], run.channels[2 - red_byte]};
  // A local copy, since writes through byte pointers could otherwise alias `run.count` and force
  // it to be read again.
  const ptrdiff_t count = run.count;
#pragma GCC ivdep
  for (ptrdiff_t x = 0; x < count; x++) {
    // A fourth byte is skipped, so alpha is lost.
    for (int k = 0; k < 3; k++) to[k][x] = pixels[PixelSize * x + k];
  }
}

template <int PixelSize>
void pack(const pixel_run& run, int red_byte, uint8_t* pixels) {
  const uint8_t* const from[] = {run.channels[red_byte], run.channels[1],
                                 run.channels[2 - red_byte]};
  const ptrdiff_t count = run.count;
#pragma GCC ivdep
  for (ptrdiff_t x = 0; x < count; x++) {
    for (int k = 0; k < PixelSize; k++) pixels[PixelSize * x + k] = k < 3 ? from[k][x] : 255;
  }
}

}  // namespace

// Works in place: a pixel's three samples are read before the first is overwritten.
void run_to_rgb(pixel_run& run) {
  auto& [first, second, third] = run.channels;
  for (int x = 0, count = run.count; x < count; x++) {
    const auto [r, g, b] = qz_lx_yuv_to_rgb_pixel({first[x], second[x] - 128, third[x] - 128});
    first[x] = r;
    second[x] = g;
    third[x] = b;
  }
}

void run_to_yuv(pixel_run& run) {
  auto& [first, second, third] = run.channels;
  for (int x = 0, count = run.count; x < count; x++) {
    const auto [y, u, v] = qz_lx_rgb_to_yuv_pixel({first[x], second[x], third[x]});
    first[x] = y;
    // The offset undoes the centring on 0. Pure blue gives 2044 * 255 / 4096, rounded to 127, and
    // is stored as 255.
    second[x] = u + 128;
    third[x] = v + 128;
  }
}

void unpack_run(const uint8_t* pixels, int pixel_size, int red_byte, pixel_run& run) {
  (pixel_size == 3 ? unpack<3> : unpack<4>)(pixels, red_byte, run);
}

void pack_run(const pixel_run& run, int pixel_size, int red_byte, uint8_t* pixels) {
  (pixel_size == 3 ? pack<3> : pack<4>)(run, red_byte, pixels);
}

void average_rows(const uint8_t* upper, const uint8_t* lower, uint8_t* __restrict means,
                  int count) {
  for (ptrdiff_t x = 0; x < count; x++) {
    // The sum is formed in int, so four bytes of 255 do not overflow. The shift drops the
    // remainder: 1, 2, 2 and 2 add up to 7 and give 1.
    means[x] = (upper[2 * x] + upper[2 * x + 1] + lower[2 * x] + lower[2 * x + 1]) >> 2;
  }
}

}  // namespace LEVEL

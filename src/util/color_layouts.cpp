// Between any two layouts, pixels pass in runs: loaded, turned into the other model, stored.
#include "util/color_layouts.h"

#include "util/color_layouts_loops.h"
#include "util/plane_loops.h"
#include "util/plane_ops.h"

namespace {

// The chroma of `count` pixels of a 4:2:0 picture, from the even column x.
void load_repeated(plane<const uint8_t> half, int x, int y, uint8_t* samples, int count) {
  if (half.empty()) {  // a single row or column has no colour
    std::fill_n(samples, count, 128);
    return;
  }
  // An odd height leaves the last row without chroma of its own: of 5 rows, row 4 asks for chroma
  // row 2 and is held to row 1.
  const uint8_t* const row = half[std::min(y / 2, half.height - 1)];
  merge_row(row + x / 2, row + x / 2, samples, count / 2);
  if (count % 2 != 0) samples[count - 1] = row[half.width - 1];
}

void load(const color_view& src, int x, int y, pixel_run& run) {
  if (src.pixel_size > 1) {
    return unpack_run(src.planes[0][y] + x * src.pixel_size, src.pixel_size, src.red_byte, run);
  }
  for (int k = 0; k < 3; k++) {
    // A plane narrower than the first marks halved chroma. Planes of full width are copied as they
    // are.
    if (src.planes[k].width < src.planes[0].width) {
      load_repeated(src.planes[k], x, y, run.channels[k], run.count);
    } else {
      std::memcpy(run.channels[k], src.planes[k][y] + x, run.count);
    }
  }
}

void store(const pixel_run& run, const color_view& dst, int x, int y) {
  if (dst.pixel_size > 1) {
    return pack_run(run, dst.pixel_size, dst.red_byte, dst.planes[0][y] + x * dst.pixel_size);
  }
  // Each plane takes a byte for every pixel, so a planar destination needs chroma at full size.
  for (int k = 0; k < 3; k++) std::memcpy(dst.planes[k][y] + x, run.channels[k], run.count);
}

}  // namespace

// `half` sets the extent: of 5 x 5 samples with a half of 2 x 2, the last row and column are not
// read.
void average_blocks(plane<const uint8_t> full, plane<uint8_t> half) {
  parallel_rows(half.size(),
                [=](int y) { average_rows(full[2 * y], full[2 * y + 1], half[y], half.width); });
}

void convert_colors(const color_view& src, const color_view& dst) {
  const ruk_size size = src.planes[0].size();
  parallel_rows(size, [&](int y) {
    pixel_run run;
    // Runs start at multiples of the capacity, 512, which keeps x even as load_repeated needs. A
    // width of 1300 gives runs of 512, 512 and 276.
    for (int x = 0; x < size.width; x += run.count) {
      run.count = std::min(size.width - x, pixel_run::capacity);
      load(src, x, y, run);
      // Between layouts of one model neither line applies, and the bytes are only rearranged.
      if (src.is_yuv && !dst.is_yuv) run_to_rgb(run);
      if (!src.is_yuv && dst.is_yuv) run_to_yuv(run);
      store(run, dst, x, y);
    }
  });
}

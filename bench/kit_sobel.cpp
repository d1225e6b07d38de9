// The Sobel filters.
#include "bench.h"

namespace {

// Times the horizontal and vertical Sobel filters on a tile of 16-bit values. The source is
// 450x450, one pixel wider on each side, and filtering starts at index 451, so the direct
// neighbours of each pixel exist.
template <class Filter>
void sobel(benchmark::State& state, Filter filter) {
  const ruk_size padded = {tile.width + 2, tile.height + 2};
  const std::vector<int16_t> src = picture<int16_t>(padded);
  std::vector<int16_t> dst(pixels(tile));
  measure(state, tile, [&] {
    return filter(&src[padded.width + 1], padded.width * 2, dst.data(), tile.width * 2, tile);
  });
}

void sobel_horiz(benchmark::State& state) { sobel(state, ruk_sobel_horiz_16s_c1); }
BENCHMARK(sobel_horiz);
void sobel_vert(benchmark::State& state) { sobel(state, ruk_sobel_vert_16s_c1); }
BENCHMARK(sobel_vert);

}  // namespace

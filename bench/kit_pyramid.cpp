// The next level of a pyramid, by kernel length and rate.
#include "bench.h"

namespace {

// The arguments are the taps and a hundred times the rate.
void layer_down_8u(benchmark::State& state) {
  const std::vector<int16_t> kernels[] = {{1, 2, 1}, {1, 4, 6, 4, 1}, {1, 6, 15, 20, 15, 6, 1}};
  const std::vector<int16_t>& kernel = kernels[state.range(0) / 2 - 1];
  const float rate = float(state.range(1)) / 100;
  ruk_size next = {};
  ruk_pyramid_get_down_roi(tile, &next, rate);
  ruk_pyramid_down_state* pyramid = nullptr;
  ruk_pyramid_layer_down_init_8u_c1(&pyramid, tile, rate, kernel.data(), int(kernel.size()), 2);
  const std::vector<uint8_t> src = picture<uint8_t>(tile);
  std::vector<uint8_t> dst(pixels(next));
  measure(state, tile, [&] {
    return ruk_pyramid_layer_down_8u_c1(src.data(), tile.width, tile, dst.data(), next.width, next,
                                        pyramid);
  });
  ruk_pyramid_layer_down_free_8u_c1(pyramid);
}
BENCHMARK(layer_down_8u)->ArgNames({"taps", "rate"})->ArgsProduct({{3, 5, 7}, {200, 150}});

}  // namespace

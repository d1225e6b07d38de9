// The minimum filter, with a small and a large mask.
#include "bench.h"

namespace {

// A square mask of the side given as the argument.
void minimum_8u(benchmark::State& state) {
  const int side = int(state.range(0));
  const ruk_size padded = {full_hd.width + side - 1, full_hd.height + side - 1};
  const std::vector<uint8_t> src = picture<uint8_t>(padded);
  std::vector<uint8_t> dst(pixels(full_hd));
  measure(state, full_hd, [&] {
    return ruk_filter_min_8u_c1(src.data(), padded.width, dst.data(), full_hd.width, full_hd,
                                {side, side}, {0, 0});
  });
}
BENCHMARK(minimum_8u)->Arg(3)->Arg(11);

}  // namespace

// Copies, conversions and borders.
#include "bench.h"

namespace {

// Times plain copies, changes of pixel depth and the replication of a border. Sources are noise
// without gaps between the rows, so each step is the width times the size of a value in bytes.
// Buffers are allocated before the loop, and each call reads a source that it does not change.
void copy_image_8u(benchmark::State& state) {
  const std::vector<uint8_t> src = picture<uint8_t>(large);
  std::vector<uint8_t> dst(src.size());
  measure(state, large,
          [&] { return ruk_copy_8u_c1(src.data(), large.width, dst.data(), large.width, large); });
}
BENCHMARK(copy_image_8u);

void convert_8u16u(benchmark::State& state) {
  const std::vector<uint8_t> src = picture<uint8_t>(large);
  std::vector<uint16_t> dst(src.size());
  measure(state, large, [&] {
    return ruk_convert_8u16u_c1(src.data(), large.width, dst.data(), 2 * large.width, large);
  });
}
BENCHMARK(convert_8u16u);

void convert_16u8u(benchmark::State& state) {
  const std::vector<uint16_t> src = picture<uint16_t>(large);
  std::vector<uint8_t> dst(src.size());
  measure(state, large, [&] {
    return ruk_convert_16u8u_c1(src.data(), 2 * large.width, dst.data(), large.width, large);
  });
}
BENCHMARK(convert_16u8u);

// T is deduced from the function passed, so one template serves float and 32-bit integer sources.
template <class T>
using to_16s = ruk_entry<ruk_status(const T*, int, int16_t*, int, ruk_size, ruk_round_mode, int)>;

template <class T>
void convert_half_even(benchmark::State& state, to_16s<T> function, ruk_size size, int scale) {
  const std::vector<T> src = picture<T>(size);
  std::vector<int16_t> dst(src.size());
  measure(state, size, [&] {
    // The step of 4 bytes a value holds only for sources of 32 bits. A T of another size would
    // need another step.
    return function(src.data(), 4 * size.width, dst.data(), 2 * size.width, size,
                    ruk_round_nearest_even, scale);
  });
}
BENCHMARK_CAPTURE(convert_half_even, 32f16s, ruk_convert_32f16s_c1_sfs, large, 13);
BENCHMARK_CAPTURE(convert_half_even, 32f16s_tile, ruk_convert_32f16s_c1_sfs, tile, 13);
BENCHMARK_CAPTURE(convert_half_even, 32s16s, ruk_convert_32s16s_c1_sfs, large, 8);
BENCHMARK_CAPTURE(convert_half_even, 32s16s_tile, ruk_convert_32s16s_c1_sfs, tile, 5);

void replicate_border_8u(benchmark::State& state) {
  // 16 pixels on each side turn 1920x1080 into 1952x1112.
  constexpr ruk_size bordered = {full_hd.width + 32, full_hd.height + 32};
  const std::vector<uint8_t> src = picture<uint8_t>(full_hd);
  std::vector<uint8_t> dst(pixels(bordered));
  // The time is divided by the pixels of the source, not by those of the larger result.
  measure(state, full_hd, [&] {
    return ruk_copy_replicate_border_8u_c1(src.data(), full_hd.width, full_hd, dst.data(),
                                           bordered.width, bordered, 16, 16);
  });
}
BENCHMARK(replicate_border_8u);

}  // namespace

// Copies, conversions and borders.
#include "bench.h"

namespace {

void copy_image_8u(benchmark::State& state) {
  const std::vector<uint8_t> src = picture<uint8_t>(large);
  std::vector<uint8_t> dst(src.size());
  measure(state, large,
          [&] { ruk_copy_8u_c1(src.data(), large.width, dst.data(), large.width, large); });
}
BENCHMARK(copy_image_8u);

void convert_8u16u(benchmark::State& state) {
  const std::vector<uint8_t> src = picture<uint8_t>(large);
  std::vector<uint16_t> dst(src.size());
  measure(state, large, [&] {
    ruk_convert_8u16u_c1(src.data(), large.width, dst.data(), 2 * large.width, large);
  });
}
BENCHMARK(convert_8u16u);

void convert_16u8u(benchmark::State& state) {
  const std::vector<uint16_t> src = picture<uint16_t>(large);
  std::vector<uint8_t> dst(src.size());
  measure(state, large, [&] {
    ruk_convert_16u8u_c1(src.data(), 2 * large.width, dst.data(), large.width, large);
  });
}
BENCHMARK(convert_16u8u);

void convert_32f16s_half_even(benchmark::State& state) {
  const std::vector<float> src = picture<float>(large);
  std::vector<int16_t> dst(src.size());
  measure(state, large, [&] {
    ruk_convert_32f16s_c1_sfs(src.data(), 4 * large.width, dst.data(), 2 * large.width, large,
                              ruk_round_nearest_even, 13);
  });
}
BENCHMARK(convert_32f16s_half_even);

void convert_32s16s_half_even(benchmark::State& state) {
  const std::vector<int32_t> src = picture<int32_t>(large);
  std::vector<int16_t> dst(src.size());
  measure(state, large, [&] {
    ruk_convert_32s16s_c1_sfs(src.data(), 4 * large.width, dst.data(), 2 * large.width, large,
                              ruk_round_nearest_even, 8);
  });
}
BENCHMARK(convert_32s16s_half_even);

void replicate_border_8u(benchmark::State& state) {
  constexpr ruk_size bordered = {full_hd.width + 32, full_hd.height + 32};
  const std::vector<uint8_t> src = picture<uint8_t>(full_hd);
  std::vector<uint8_t> dst(pixels(bordered));
  measure(state, full_hd, [&] {
    ruk_copy_replicate_border_8u_c1(src.data(), full_hd.width, full_hd, dst.data(), bordered.width,
                                    bordered, 16, 16);
  });
}
BENCHMARK(replicate_border_8u);

}  // namespace

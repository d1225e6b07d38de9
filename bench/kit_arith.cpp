// Arithmetic on a tile. That in fixed point works in place, as the compositions use it.
#include "bench.h"

namespace {

// Times fixed-point and float arithmetic on tiles of noise. Steps are in bytes: this one is a row
// of 448 values of 16 bits, or 896 bytes, and the float benchmarks double it to 1792. The two
// arith() overloads take either two images or an image and a constant, and the type of the
// function passed selects between them and gives T.
constexpr int step = 2 * tile.width;

template <class T>
using of_images = ruk_entry<ruk_status(const T*, int, const T*, int, T*, int, ruk_size, int)>;
template <class T>
using of_constant = ruk_entry<ruk_status(const T*, int, T, T*, int, ruk_size, int)>;

template <class T>
void arith(benchmark::State& state, of_images<T> function, int scale) {
  const std::vector<T> src = picture<T>(tile);
  // The second operand is also the destination, so only the first iteration sees this copy. Later
  // ones work on the previous result.
  std::vector<T> dst = src;
  measure(state, tile, [&] {
    return function(src.data(), step, dst.data(), step, dst.data(), step, tile, scale);
  });
}
BENCHMARK_CAPTURE(arith, add_16s, ruk_add_16s_c1_sfs, 0);
BENCHMARK_CAPTURE(arith, add_16u, ruk_add_16u_c1_sfs, 0);
BENCHMARK_CAPTURE(arith, sub_16s, ruk_sub_16s_c1_sfs, 0);
BENCHMARK_CAPTURE(arith, sub_16u, ruk_sub_16u_c1_sfs, 0);
BENCHMARK_CAPTURE(arith, sub_16u_scale_1, ruk_sub_16u_c1_sfs, 1);
BENCHMARK_CAPTURE(arith, mul_16s, ruk_mul_16s_c1_sfs, 0);
BENCHMARK_CAPTURE(arith, mul_16u, ruk_mul_16u_c1_sfs, 0);
BENCHMARK_CAPTURE(arith, mul_16s_scale_12, ruk_mul_16s_c1_sfs, 12);
BENCHMARK_CAPTURE(arith, mul_16u_scale_15, ruk_mul_16u_c1_sfs, 15);
BENCHMARK_CAPTURE(arith, div_16u_scale_minus_15, ruk_div_16u_c1_sfs, -15);

template <class T>
void arith(benchmark::State& state, of_constant<T> function, int scale) {
  std::vector<T> image = picture<T>(tile);
  // Source and destination are the same image, so the constant 809 is applied again to each
  // result.
  measure(state, tile,
          [&] { return function(image.data(), step, 809, image.data(), step, tile, scale); });
}
BENCHMARK_CAPTURE(arith, add_c_16u, ruk_add_c_16u_c1_sfs, 0);
BENCHMARK_CAPTURE(arith, mul_c_16u_scale_10, ruk_mul_c_16u_c1_sfs, 10);

void abs_diff_8u(benchmark::State& state) {
  const std::vector<uint8_t> src = picture<uint8_t>(tile);
  // The reversed copy makes the operands differ. With a plain copy, the first differences would
  // all be zero.
  std::vector<uint8_t> dst(src.rbegin(), src.rend());
  measure(state, tile, [&] {
    return ruk_abs_diff_8u_c1(src.data(), tile.width, dst.data(), tile.width, dst.data(),
                              tile.width, tile);
  });
}
BENCHMARK(abs_diff_8u);

void sqrt_16u(benchmark::State& state) {
  const std::vector<uint16_t> src = picture<uint16_t>(tile);
  std::vector<uint16_t> dst(src.size());
  measure(state, tile,
          [&] { return ruk_sqrt_16u_c1_sfs(src.data(), step, dst.data(), step, tile, -4); });
}
BENCHMARK(sqrt_16u);

void div_32f(benchmark::State& state) {
  const std::vector<float> divisors = picture<float>(tile);
  // The noise has 24 bits, which a float holds exactly. Reversing it pairs each divisor with a
  // different part of the picture.
  const std::vector<float> dividends(divisors.rbegin(), divisors.rend());
  std::vector<float> dst(divisors.size());
  measure(state, tile, [&] {
    // The divisors come first and the dividends second.
    return ruk_div_32f_c1(divisors.data(), 2 * step, dividends.data(), 2 * step, dst.data(),
                          2 * step, tile);
  });
}
BENCHMARK(div_32f);

void sqrt_32f(benchmark::State& state) {
  const std::vector<float> src = picture<float>(tile);
  std::vector<float> dst(src.size());
  // This call takes a count and no steps, so the tile is one run of 448 * 448 = 200704 values.
  measure(state, tile, [&] { return ruk_sqrt_32f(src.data(), dst.data(), src.size()); });
}
BENCHMARK(sqrt_32f);

}  // namespace

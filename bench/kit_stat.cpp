// Thresholds, logical operations, tables, histograms, sums and colour conversions.
#include <numeric>

#include "bench.h"

namespace {

// Times a function that maps a tile to another one; `arguments` follow the region.
template <class T, class... Rest, class... Arguments>
void map_tile(benchmark::State& state, const std::vector<T>& src,
              ruk_entry<ruk_status(const T*, int, T*, int, ruk_size, Rest...)> function,
              Arguments... arguments) {
  // In bytes, and the same for source and destination: 896 for 16-bit values, 1792 for floats. The
  // source is never written, so each iteration does the same work.
  constexpr int step = tile.width * sizeof(T);
  std::vector<T> dst(src.size());
  measure(state, tile,
          [&] { return function(src.data(), step, dst.data(), step, tile, arguments...); });
}

void threshold_gt_16u(benchmark::State& state) {
  map_tile(state, picture<uint16_t>(tile), ruk_threshold_gt_16u_c1, 4096);
}
BENCHMARK(threshold_gt_16u);

void threshold_two_sided_16u(benchmark::State& state) {
  // The noise covers 0 to 65535, so both levels lie inside its range and pixels fall below,
  // between and above them.
  map_tile(state, picture<uint16_t>(tile), ruk_threshold_lt_val_gt_val_16u_c1, 9000, 0, 50000, 1);
}
BENCHMARK(threshold_two_sided_16u);

void threshold_two_sided_32f(benchmark::State& state) {
  // Float noise runs from 0 to 16777215. About 24% of it lies below 4e6, 30% between the levels
  // and 46% above 9e6.
  map_tile(state, picture<float>(tile), ruk_threshold_lt_val_gt_val_32f_c1, 4e6f, -1, 9e6f, 1);
}
BENCHMARK(threshold_two_sided_32f);

void logical_and_8u(benchmark::State& state) {
  const std::vector<uint8_t> src = picture<uint8_t>(tile);
  // A copy of the source, which is also the destination. Combining equal values by AND gives them
  // back, so the data stays the same over all iterations.
  std::vector<uint8_t> dst = src;
  measure(state, tile, [&] {
    return ruk_and_8u_c1(src.data(), tile.width, dst.data(), tile.width, dst.data(), tile.width,
                         tile);
  });
}
BENCHMARK(logical_and_8u);

void logical_16u(benchmark::State& state, auto function, int operand) {
  const std::vector<uint16_t> src = picture<uint16_t>(tile);
  std::vector<uint16_t> dst(src.size());
  measure(state, tile, [&] {
    return function(src.data(), 2 * tile.width, operand, dst.data(), 2 * tile.width, tile);
  });
}
BENCHMARK_CAPTURE(logical_16u, xor, ruk_xor_c_16u_c1, 8191);
BENCHMARK_CAPTURE(logical_16u, shift, ruk_lshift_c_16u_c1, 2);

void alpha_plus(benchmark::State& state) {
  const std::vector<uint8_t> src = picture<uint8_t>(large);
  std::vector<uint8_t> dst = src;
  measure(state, large, [&] {
    // The destination is also the second source, so each iteration composes onto the previous
    // result. The two constant alphas add up to 255, the largest value of 8 bits.
    return ruk_alpha_comp_c_8u_c1(src.data(), large.width, 155, dst.data(), large.width, 100,
                                  dst.data(), large.width, large, ruk_alpha_plus);
  });
}
BENCHMARK(alpha_plus);

// A curve of 257 levels. Half of the 16u pixels lie beyond it.
template <class T>
void lut_257_levels(benchmark::State& state, auto function) {
  std::vector<int32_t> levels(257);
  std::iota(levels.begin(), levels.end(), 0);
  // The curve falls: level 0 maps to 256, level 10 to 246 and level 256 to 0.
  const std::vector<int32_t> values(levels.rbegin(), levels.rend());
  std::vector<T> src = picture<T>(tile);
  // Leaves 0 to 511 in 16u, while the levels end at 256. Values of 8u are below 256 already and
  // stay as they are.
  for (T& value : src) value %= 512;
  map_tile(state, src, function, values.data(), levels.data(), 257);
}
void lut_8u(benchmark::State& state) { lut_257_levels<uint8_t>(state, ruk_lut_8u_c1); }
void lut_16u(benchmark::State& state) { lut_257_levels<uint16_t>(state, ruk_lut_16u_c1); }
BENCHMARK(lut_8u);
BENCHMARK(lut_16u);

void histogram_8u(benchmark::State& state, bool flat) {
  std::vector<uint8_t> src = picture<uint8_t>(full_hd);
  // With one value everywhere, each pixel increments the same bin, so an increment has to wait for
  // the one before. Noise spreads them over the bins.
  if (flat) src.assign(src.size(), 77);
  // 257 bounds enclose 256 bins, the size of `hist`. From 0 to 256 each bin is one value wide, and
  // 255 still falls below the upper bound.
  const int32_t levels = 257;
  const float lower = 0;
  const float upper = 256;
  int32_t spec_size, buffer_size;
  ruk_histogram_get_buffer_size(ruk_8u, full_hd, &levels, 1, 1, &spec_size, &buffer_size);
  std::vector<uint8_t> record(spec_size), buffer(buffer_size);
  // The spec lives in the bytes of `record`, which must therefore stay alive and unmoved while the
  // loop runs.
  auto* const spec = reinterpret_cast<ruk_histogram_spec*>(record.data());
  ruk_histogram_uniform_init(ruk_8u, &lower, &upper, &levels, 1, spec);
  uint32_t hist[256];
  measure(state, full_hd, [&] {
    return ruk_histogram_8u_c1(src.data(), full_hd.width, full_hd, hist, spec, buffer.data());
  });
}
BENCHMARK_CAPTURE(histogram_8u, noise, false);
BENCHMARK_CAPTURE(histogram_8u, flat, true);

void sum_32f(benchmark::State& state, ruk_hint hint) {
  const std::vector<float> src = picture<float>(tile);
  float sum;
  // Takes a count and no step, which works because the rows of the tile have no gaps.
  measure(state, tile, [&] { return ruk_sum_32f(src.data(), src.size(), &sum, hint); });
}
BENCHMARK_CAPTURE(sum_32f, fast, ruk_hint_fast);
BENCHMARK_CAPTURE(sum_32f, accurate, ruk_hint_accurate);

// Values of half the range: a search for an extreme ends where it meets that of the type.
template <class T>
std::vector<T> picture_without_extremes() {
  std::vector<T> image = picture<T>(tile);
  // Leaves at most 127 in 8u and 32767 in 16u. In 16s the range becomes -16384 to 16383, so the
  // minimum of the type cannot occur.
  for (T& value : image) value /= 2;
  return image;
}

// Times a function of a tile, whose results follow the region.
template <class T>
void statistic(benchmark::State& state, auto function, auto... results) {
  const std::vector<T> src = picture_without_extremes<T>();
  // The by-value `results` serve as storage: their types choose the pointers passed, so uint8_t()
  // yields a uint8_t* and 0. a double*.
  measure(state, tile,
          [&] { return function(src.data(), tile.width * sizeof(T), tile, &results...); });
}
void max_8u(benchmark::State& state) { statistic<uint8_t>(state, ruk_max_8u_c1, uint8_t()); }
void max_16u(benchmark::State& state) { statistic<uint16_t>(state, ruk_max_16u_c1, uint16_t()); }
void min_16s(benchmark::State& state) { statistic<int16_t>(state, ruk_min_16s_c1, int16_t()); }
void sum_8u(benchmark::State& state) { statistic<uint8_t>(state, ruk_sum_8u_c1, 0.); }
void sum_16u(benchmark::State& state) { statistic<uint16_t>(state, ruk_sum_16u_c1, 0.); }
void mean_16s(benchmark::State& state) { statistic<int16_t>(state, ruk_mean_16s_c1, 0.); }
void mean_std_dev_8u(benchmark::State& state) {
  // Two doubles, because this function writes two results.
  statistic<uint8_t>(state, ruk_mean_std_dev_8u_c1, 0., 0.);
}
BENCHMARK(max_8u);
BENCHMARK(max_16u);
BENCHMARK(min_16s);
BENCHMARK(sum_8u);
BENCHMARK(sum_16u);
BENCHMARK(mean_16s);
BENCHMARK(mean_std_dev_8u);

template <class T>
void norm_diff_inf(benchmark::State& state, auto function) {
  const std::vector<T> src = picture_without_extremes<T>();
  // Reversed, so that the images differ. As both hold half the range, two 8u values differ by at
  // most 127, and no difference reaches the extreme of the type.
  const std::vector<T> other(src.rbegin(), src.rend());
  constexpr int step = tile.width * sizeof(T);
  double norm;
  measure(state, tile, [&] { return function(src.data(), step, other.data(), step, tile, &norm); });
}
void norm_diff_inf_8u(benchmark::State& state) {
  norm_diff_inf<uint8_t>(state, ruk_norm_diff_inf_8u_c1);
}
void norm_diff_inf_16u(benchmark::State& state) {
  norm_diff_inf<uint16_t>(state, ruk_norm_diff_inf_16u_c1);
}
BENCHMARK(norm_diff_inf_8u);
BENCHMARK(norm_diff_inf_16u);

void color_420_to_422_and_back(benchmark::State& state) {
  constexpr int step = full_hd.width;
  // Two bytes a pixel, the size of the packed 4:2:2 image, so `packed` can take its length from
  // here. The 4:2:0 planes fill only the first 1.5 bytes a pixel.
  std::vector<uint8_t> frame = picture<uint8_t>(full_hd, 2);
  std::vector<uint8_t> packed(frame.size());
  uint8_t* const luma = frame.data();
  uint8_t* const chroma = luma + pixels(full_hd);
  measure(state, full_hd, [&] {
    // Checked apart, since measure() sees only the second status. The way back writes over the
    // planes that the next iteration reads, and the time of a pixel covers both directions.
    check(ruk_ycbcr420_to_ycbcr422_8u_p2c2(luma, step, chroma, step, packed.data(), 2 * step,
                                           full_hd));
    return ruk_ycbcr422_to_ycbcr420_8u_c2p2(packed.data(), 2 * step, luma, step, chroma, step,
                                            full_hd);
  });
}
BENCHMARK(color_420_to_422_and_back);

void color_yuv420_to_rgb(benchmark::State& state) {
  constexpr size_t size = pixels(full_hd);
  const std::vector<uint8_t> yuv = picture<uint8_t>(full_hd, 3);
  std::vector<uint8_t> rgb(yuv.size());
  // Each plane starts at a multiple of the full luma size. A chroma plane of 960x540 needs only a
  // quarter of its slot, which keeps the offsets simple.
  const uint8_t* const src[] = {&yuv[0], &yuv[size], &yuv[2 * size]};
  const int steps[] = {full_hd.width, full_hd.width / 2, full_hd.width / 2};
  uint8_t* const dst[] = {&rgb[0], &rgb[size], &rgb[2 * size]};
  measure(state, full_hd,
          [&] { return ruk_yuv420_to_rgb_8u_p3(src, steps, dst, full_hd.width, full_hd); });
}
BENCHMARK(color_yuv420_to_rgb);

void color_matrix(benchmark::State& state) {
  // Each row holds three weights and an offset of 0. The luma weights add up to 1 and each chroma
  // row to 0, so a grey pixel keeps its value in the first plane and gets 0 in the others.
  constexpr float to_ycbcr[3][4] = {
      {0.299, 0.587, 0.114, 0}, {-0.16874, -0.33126, 0.5, 0}, {0.5, -0.41869, -0.08131, 0}};
  constexpr size_t size = pixels(tile);
  std::vector<int16_t> image = picture<int16_t>(tile, 3);
  int16_t* const planes[] = {&image[0], &image[size], &image[2 * size]};
  measure(state, tile, [&] {
    // Works in place, so from the second iteration on the input is the result of the one before.
    return ruk_color_matrix32f_16s_p3(planes, 2 * tile.width, planes, 2 * tile.width, tile,
                                      to_ycbcr);
  });
}
BENCHMARK(color_matrix);

}  // namespace

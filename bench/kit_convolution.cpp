// The convolutions as the compositions call them, and with a divisor that needs floats.
#include "bench.h"

namespace {

// Times separable filters of five taps, 3x3 kernels and a 5x5 float kernel on a full HD region.
// Each source has a border of this width, so that the kernels read inside the allocation without
// any border handling. The separable benchmark chains two passes through an intermediate image,
// and its time covers both.
constexpr int reach = 2;  // of every kernel here, to each side
constexpr ruk_size bordered = {full_hd.width + 2 * reach, full_hd.height + 2 * reach};
// The index skips two rows of 1924 pixels and two columns: 2 * 1924 + 2 = 3850.
constexpr size_t first_pixel = reach * bordered.width + reach;

// A row filter and then a column filter with the taps 1 4 6 4 1.
template <class T, class Filter>
void smooth(benchmark::State& state, T, Filter row_filter, Filter column_filter, int divisor) {
  constexpr int32_t taps[] = {1, 4, 6, 4, 1};
  // The row pass also filters the two rows above and below the region, 1084 in all, because the
  // column pass reads them.
  constexpr ruk_size with_rows_around = {full_hd.width, bordered.height};
  constexpr int step = full_hd.width * sizeof(T);
  const std::vector<T> src = picture<T>(bordered);
  std::vector<T> between(pixels(with_rows_around));
  std::vector<T> dst(pixels(full_hd));
  measure(state, full_hd, [&] {
    // Starts in the topmost border row but two columns in, so that the taps to the left stay
    // inside the row.
    check(row_filter(&src[reach], bordered.width * sizeof(T), between.data(), step,
                     with_rows_around, taps, 5, reach, divisor));
    // Skips the two extra rows: index 2 * 1920 is the first row of the region.
    return column_filter(&between[reach * full_hd.width], step, dst.data(), step, full_hd, taps, 5,
                         reach, divisor);
  });
}
// The taps add up to 16, so this divisor keeps the brightness. The 8 used for 16s doubles the
// values in each pass. The empty value only tells the template its pixel type.
BENCHMARK_CAPTURE(smooth, 8u, uint8_t(), ruk_filter_row_8u_c1, ruk_filter_column_8u_c1, 16);
BENCHMARK_CAPTURE(smooth, 16s, int16_t(), ruk_filter_row_16s_c1, ruk_filter_column_16s_c1, 8);
BENCHMARK_CAPTURE(smooth, 8u_by_20, uint8_t(), ruk_filter_row_8u_c1, ruk_filter_column_8u_c1, 20);
BENCHMARK_CAPTURE(smooth, 16s_by_20, int16_t(), ruk_filter_row_16s_c1, ruk_filter_column_16s_c1,
                  20);

// `last` is the divisor or the work buffer.
template <class T, class Filter, class Tap, class Last>
void convolve_3x3(benchmark::State& state, Filter filter, const Tap* taps, Last last) {
  const std::vector<T> src = picture<T>(bordered);
  std::vector<T> dst(pixels(full_hd));
  measure(state, full_hd, [&] {
    return filter(&src[first_pixel], bordered.width * sizeof(T), dst.data(),
                  full_hd.width * sizeof(T), full_hd, taps, {3, 3}, {1, 1}, last);
  });
}

// Four taps of one, so the divisor 4 that the callers pass makes a mean.
constexpr int32_t mean_of_four[] = {1, 1, 0, 1, 1, 0, 0, 0, 0};

void convolve_mean_of_four_8u(benchmark::State& state) {
  convolve_3x3<uint8_t>(state, ruk_filter_8u_c1, mean_of_four, 4);
}
BENCHMARK(convolve_mean_of_four_8u);

void convolve_mean_of_four_16s(benchmark::State& state) {
  convolve_3x3<int16_t>(state, ruk_filter_16s_c1, mean_of_four, 4);
}
BENCHMARK(convolve_mean_of_four_16s);

void convolve_box_64f(benchmark::State& state) {
  const std::vector<double> ones(9, 1);
  int size = 0;
  // The work buffer depends on the kernel and the width of the region, and must be sized before
  // the call.
  check(ruk_filter_get_buffer_size_64f_c1({3, 3}, full_hd.width, &size));
  std::vector<uint8_t> buffer(size);
  convolve_3x3<double>(state, ruk_filter_64f_c1, ones.data(), buffer.data());
}
BENCHMARK(convolve_box_64f);

void convolve_5x5_with_floats(benchmark::State& state) {
  // Each tap already holds 1/25, so the call needs no divisor.
  const std::vector<float> mean(25, 1 / 25.f);
  const std::vector<int16_t> src = picture<int16_t>(bordered);
  std::vector<int16_t> dst(pixels(full_hd));
  measure(state, full_hd, [&] {
    return ruk_filter32f_16s_c1(&src[first_pixel], bordered.width * sizeof(int16_t), dst.data(),
                                full_hd.width * sizeof(int16_t), full_hd, mean.data(), {5, 5},
                                {reach, reach});
  });
}
BENCHMARK(convolve_5x5_with_floats);

}  // namespace

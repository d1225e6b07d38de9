// The kernels that reduce images and vectors to a few numbers.
#include <array>
#include <cfenv>
#include <cmath>
#include <complex>
#include <limits>

#include "kit/stat/statistics_kernels.h"
#include "kit/stat/vector_kernels.h"
#include "kit_test.h"

namespace {

// The extremes and the sum of one channel.
template <class T>
struct plain {
  // Starts at the wrong end of the range, so the first value replaces both extremes.
  T least = std::numeric_limits<T>::max();
  T greatest = std::numeric_limits<T>::min();
  double sum = 0;
};

// The kernels of one layout; those of rows are null for one channel.
template <class T>
void reduce_each_channel(layout pixels, extreme_kernel<T>* min, extreme_kernel<T>* max,
                         min_max_kernel<T>* both, sum_kernel<T>* sum,
                         extreme_row_kernel<T>* row_min = nullptr,
                         extreme_row_kernel<T>* row_max = nullptr) {
  // Each kernel stores one result per channel. The reference is gathered in a single pass that
  // sorts the interleaved values by channel, and afterwards all four slots are checked, including
  // those that the layout leaves out.
  dice roll;
  for (int i = 0; i < 60; i++) {
    const int width = roll.between(1, 50);
    // The kernels of rows take no height, so comparing them with the others on the same image
    // needs a single row.
    const int height = row_min ? 1 : roll.between(1, 3);
    test_image<T> src(roll, width * pixels.stride, height);
    std::array<plain<T>, 4> expected;
    // n counts values across all rows. Each row holds whole pixels, so n % stride is the channel,
    // while the remainder and quotient by the row's length give its place: with one channel and a
    // width of 5, n = 7 is at (2, 1).
    for (int n = 0; n < width * pixels.stride * height; n++) {
      const int c = n % pixels.stride;
      const T value = src.at(n % (width * pixels.stride), n / (width * pixels.stride));
      expected[c].least = std::min(expected[c].least, value);
      expected[c].greatest = std::max(expected[c].greatest, value);
      expected[c].sum += value;
    }
    constexpr T untouched = 99;
    // Minima go to the even entries and maxima to the odd ones, which the loop at the end relies
    // on. The last two entries belong to the kernels of rows.
    std::array<std::array<T, 4>, 6> found;
    for (auto& channels : found) channels.fill(untouched);
    std::array<double, 4> sums = {untouched, untouched, untouched, untouched};
    min(src.data(), src.step(), width, height, found[0].data());
    max(src.data(), src.step(), width, height, found[1].data());
    both(src.data(), src.step(), width, height, found[2].data(), found[3].data());
    sum(src.data(), src.step(), width, height, sums.data());
    if (row_min) row_min(src.data(), width, found[4].data());
    if (row_max) row_max(src.data(), width, found[5].data());
    for (int c = 0; c < 4; c++) {
      // A slot past the layout's channels must still hold 99. This catches a kernel for ac4 that
      // also writes the fourth channel, or one for c1 that writes more than one.
      const bool has_result = c < pixels.channels;
      EXPECT_EQ(sums[c], has_result ? expected[c].sum : untouched);
      for (int k = 0; k < (row_min ? 6 : 4); k++) {
        const T extreme = k % 2 == 0 ? expected[c].least : expected[c].greatest;
        ASSERT_EQ(found[k][c], has_result ? extreme : untouched) << k << " channel " << c;
      }
    }
  }
}

KERNEL_TEST(kit_statistics, kernels_reduce_each_channel) {
  reduce_each_channel(c1, ruk_min_8u_c1_kernel, ruk_max_8u_c1_kernel, ruk_min_max_8u_c1_kernel,
                      ruk_sum_8u_c1_kernel);
  reduce_each_channel(c3, ruk_min_8u_c3_kernel, ruk_max_8u_c3_kernel, ruk_min_max_8u_c3_kernel,
                      ruk_sum_8u_c3_kernel, ruk_min_8u_c3_row_kernel, ruk_max_8u_c3_row_kernel);
  reduce_each_channel(c4, ruk_min_8u_c4_kernel, ruk_max_8u_c4_kernel, ruk_min_max_8u_c4_kernel,
                      ruk_sum_8u_c4_kernel, ruk_min_8u_c4_row_kernel, ruk_max_8u_c4_row_kernel);
  reduce_each_channel(ac4, ruk_min_8u_ac4_kernel, ruk_max_8u_ac4_kernel, ruk_min_max_8u_ac4_kernel,
                      ruk_sum_8u_ac4_kernel, ruk_min_8u_ac4_row_kernel, ruk_max_8u_ac4_row_kernel);
  // The kernels named for the mean are passed as sum kernels: they store the sum, and dividing it
  // by the number of pixels is left to the caller.
  reduce_each_channel(c1, ruk_min_16s_c1_kernel, ruk_max_16s_c1_kernel, ruk_min_max_16s_c1_kernel,
                      ruk_mean_16s_c1_kernel);
  reduce_each_channel(c3, ruk_min_16s_c3_kernel, ruk_max_16s_c3_kernel, ruk_min_max_16s_c3_kernel,
                      ruk_mean_16s_c3_kernel, ruk_min_16s_c3_row_kernel, ruk_max_16s_c3_row_kernel);
  reduce_each_channel(c4, ruk_min_16s_c4_kernel, ruk_max_16s_c4_kernel, ruk_min_max_16s_c4_kernel,
                      ruk_mean_16s_c4_kernel, ruk_min_16s_c4_row_kernel, ruk_max_16s_c4_row_kernel);
  reduce_each_channel(ac4, ruk_min_16s_ac4_kernel, ruk_max_16s_ac4_kernel,
                      ruk_min_max_16s_ac4_kernel, ruk_mean_16s_ac4_kernel,
                      ruk_min_16s_ac4_row_kernel, ruk_max_16s_ac4_row_kernel);

  // One column of three rows. Read as a signed number, 40000 would be -25536, so a signed
  // comparison would choose 9.
  const uint16_t words[] = {9, 40000, 7};
  uint16_t greatest;
  ruk_max_16u_c1_kernel(words, 2, 1, 3, &greatest);
  EXPECT_EQ(greatest, 40000);
}

KERNEL_TEST(kit_statistics, kernels_find_the_first_of_equal_pixels) {
  // Four columns and three rows. The least value stands at (1, 1), (3, 1) and (0, 2), the greatest
  // at (2, 0) and (2, 2); the first in reading order wins.
  const int16_t words[] = {7, 3, 9, 4, 5, -2, 8, -2, -2, 6, 9, 0};
  const uint8_t bytes[] = {7, 3, 9, 4, 5, 2, 8, 2, 2, 6, 9, 2};
  int16_t word;
  uint8_t byte;
  int32_t x, y;
  ruk_min_index_16s_c1_kernel(words, 8, 4, 3, &word, &x, &y);
  // The plus promotes the value to int, so that std::array can deduce one type for all three.
  EXPECT_EQ((std::array{+word, x, y}), (std::array{-2, 1, 1}));
  ruk_max_index_16s_c1_kernel(words, 8, 4, 3, &word, &x, &y);
  EXPECT_EQ((std::array{+word, x, y}), (std::array{9, 2, 0}));
  ruk_min_index_8u_c1_kernel(bytes, 4, 4, 3, &byte, &x, &y);
  EXPECT_EQ((std::array{+byte, x, y}), (std::array{2, 1, 1}));
  ruk_max_index_8u_c1_kernel(bytes, 4, 4, 3, &byte, &x, &y);
  EXPECT_EQ((std::array{+byte, x, y}), (std::array{9, 2, 0}));
  // No pixel of the region has this extreme, as if the image had changed meanwhile.
  const uint8_t column[] = {7, 255};
  // The width is 0, so the result is the value that a search for a minimum starts from, 255, with
  // the position (0, 0).
  ruk_min_index_8u_c1_kernel(column, 1, 0, 1, &byte, &x, &y);
  EXPECT_EQ((std::array{+byte, x, y}), (std::array{255, 0, 0}));

  // Starts at the third channel and steps by three values. Of the two equal ones, the first is
  // reported.
  EXPECT_EQ(ruk_find_16s_c3_kernel(words + 2, 4, -2, &x), 1);  // in the channel 9 -2 -2 0
  EXPECT_EQ(x, 1);
  // The channel holds 7, 5 and -2. A value that is absent gives the length, here 3, so a caller
  // has to compare the result with the length. The next call also returns 3, but of 4 elements, so
  // there the value was found.
  EXPECT_EQ(ruk_find_16s_c4_kernel(words, 3, 9, &x), 3);
  EXPECT_EQ(ruk_find_8u_c3_kernel(bytes, 4, 6, &x), 3);  // in the channel 7 4 8 6
  EXPECT_EQ(ruk_find_8u_c4_kernel(bytes + 3, 3, 2, &x), 1);
  EXPECT_EQ(x, 1);
}

// What a kernel stores for `count` copies of a few elements.
template <class Result, class... T>
Result of_many(auto kernel, int count, T... elements) {
  // Makes one vector per element, each with `count` copies, and passes their data pointers in the
  // order of the arguments, followed by the length and the result.
  std::tuple<std::vector<T>...> vectors{std::vector<T>(count, elements)...};
  Result result = 0;
  std::apply([&](auto&... vector) { kernel(vector.data()..., count, &result); }, vectors);
  return result;
}

KERNEL_TEST(kit_statistics, kernels_norm_and_multiply_vectors_of_large_integers) {
  constexpr int16_t least = INT16_MIN;
  constexpr int16_t most = INT16_MAX;
  // The magnitude of -32768 does not fit an int16_t, so it must be widened before the sign is
  // dropped.
  EXPECT_EQ(of_many<int32_t>(ruk_norm_inf_16s_kernel, 3, least), 32768);
  // 131,072 times 32768 is exactly 2^32, so in 32 bits the one element beyond that is all that is
  // left.
  EXPECT_EQ(of_many<uint32_t>(ruk_norm_l1_16s_kernel, 131'073, least), 32768u);  // wraps
  EXPECT_EQ(of_many<uint64_t>(ruk_norm_l2_16s_kernel, 4, least), 1ull << 32);
  EXPECT_EQ(of_many<uint64_t>(ruk_norm_diff_inf_16s_kernel, 9, least, most), 65535u);
  // About 1.97e10, too much for 32 bits, where the plain L1 norm above is allowed to wrap.
  EXPECT_EQ(of_many<uint64_t>(ruk_norm_diff_l1_16s_kernel, 300'000, most, least),
            300'000 * 65535ull);
  EXPECT_EQ(of_many<int64_t>(ruk_dot_prod_16s64s_kernel, 600, most, least), 600ll * most * least);
  // A single square, 4294836225, still fits 32 unsigned bits, but the sum of two does not.
  EXPECT_EQ(of_many<uint64_t>(ruk_norm_diff_l2_16s_kernel, 2, most, least), 2 * 65535ull * 65535);

  const uint8_t bytes[] = {9, 1, 200, 4, 5, 6};
  const uint16_t words[] = {9, 1, 65535, 4, 5, 6};
  int32_t norm;
  // The distances are 5, 4 and 194. With one row the steps play no part, so the vectors can share
  // an array.
  ruk_norm_diff_inf_8u_c1_kernel(bytes, 3, bytes + 3, 1, 3, 1, &norm);
  EXPECT_EQ(norm, 194);
  ruk_norm_diff_inf_16u_c1_kernel(words, 6, words + 3, 2, 3, 1, &norm);
  EXPECT_EQ(norm, 65529);
}

KERNEL_TEST(kit_statistics, kernels_sum_and_scale_integers) {
  const std::vector<int16_t> lowest(200'003, INT16_MIN);
  std::array<double, 2> sum;
  // The sum, about -3.28e9, is below the range of int32_t.
  ruk_sum_16s_kernel(lowest.data(), sum.data(), 100'001);
  EXPECT_EQ(sum[0], 100'001 * -32768.);
  const std::vector<uint8_t> white(4 * 300, 255);
  std::array<double, 4> channels;
  // 300 * 255 is 76500, more than a 16-bit counter holds.
  ruk_sum_8u_c4_kernel(white.data(), 4 * 300, 300, 1, channels.data());
  EXPECT_EQ(channels[3], 300 * 255.);
  const int16_t complex[] = {0, 1, 2, 3, 4, 5, 6};
  // Starts one integer in, so the pairs are 1 and 2, 3 and 4, 5 and 6, and the real parts lie at
  // odd indices of the array.
  ruk_sum_16sc_kernel(reinterpret_cast<const ruk_complex<int16_t>*>(complex + 1), sum.data(), 3);
  EXPECT_EQ(sum, (std::array{9., 12.}));
  const uint16_t words[] = {65535, 65535, 1};
  int32_t total;
  ruk_sum_16u_kernel(words, 3, &total);
  EXPECT_EQ(total, 131'071);
  const uint8_t bytes[] = {1, 2, 0, 3, 4};
  // Stores the sum and the sum of squares, not the mean and deviation themselves: 1 + 2 + 3 + 4 is
  // 10 and 1 + 4 + 9 + 16 is 30. The 0 is padding.
  ruk_mean_std_dev_8u_c1_kernel(bytes, 3, {2, 2}, &sum[0], &sum[1]);
  EXPECT_EQ(sum, (std::array{10., 30.}));

  // The sum is divided by 2 to the power of scale, rounded with ties to even and saturated: 10 at
  // scale 2 is 2.5 and gives 2. A sum that is no number gives INT32_MIN. So does 0 at scale -1024,
  // as 2^1024 is infinite in a double and 0 times infinity is no number.
  constexpr struct {
    double sum;
    int scale;
    int32_t expected;
  } cases[] = {
      {2.5, 0, 2},           {3.5, 0, 4},          {10, 2, 2},       {10, -1, 20},
      {3e9, 0, INT32_MAX},   {-3e9, 0, INT32_MIN}, {1e308, 1023, 0}, {1, INT32_MIN, INT32_MAX},
      {0, -1024, INT32_MIN}, {NAN, 0, INT32_MIN}};
  for (const auto& [value, scale, expected] : cases) {
    EXPECT_EQ(ruk_sum_scale_64f32s_kernel(&value, scale), expected) << value << " by " << scale;
    // The value goes in as the imaginary part beside a harmless 1, so the second result must match
    // that of the real kernel.
    const double parts[] = {1, value};
    int32_t scaled[2];
    ruk_sum_scale_64fc32sc_kernel(parts, scaled, scale);
    EXPECT_EQ(scaled[1], expected);
  }
}

// On random pixels, each channel with bins of another width.
template <class T>
void counts(layout pixels, histogram_kernel<T>* kernel) {
  constexpr int length = 100;
  constexpr int bin_count = 5;
  // Each channel has five bins: its range, whose upper end is excluded, is five times its width.
  // Channel 2 covers 3 to 17 in threes, so 17 falls in bin (17 - 3) / 3 = 4, the last.
  const int32_t lower[] = {-2, 0, 3, 10};
  const int32_t upper[] = {3, 10, 18, 30};
  const int32_t width[] = {1, 2, 3, 4};
  dice roll;
  test_image<T> src(roll, length * pixels.stride, 1);
  // Reaches past the ranges, so values have to be dropped too. In unsigned pixels the negative
  // numbers wrap to large ones, which lie above every range.
  src.fill(roll, [](dice& roll) { return roll.between(-10, 30); });
  std::array<std::array<uint32_t, bin_count>, 4> bins = {}, expected = {};
  uint32_t* const hist[] = {bins[0].data(), bins[1].data(), bins[2].data(), bins[3].data()};
  kernel(src.data(), src.step(), length, 1, hist, lower, upper, width);
  for (int x = 0; x < length * pixels.stride; x++) {
    const int c = x % pixels.stride;
    const int value = src.at(x, 0);
    // Skips values outside the range and, for ac4, the fourth channel, whose bins must therefore
    // stay zero.
    if (c >= pixels.channels || value < lower[c] || value >= upper[c]) continue;
    expected[c][(value - lower[c]) / width[c]]++;
  }
  EXPECT_EQ(bins, expected);
}

KERNEL_TEST(kit_histogram, kernels_count_each_channel_in_its_own_bins) {
  // Three pixels of four channels, with values on both sides of the limits: 255 is the last that
  // the first channel counts and 256 the first that it drops, while the second channel starts at
  // 256. In the third, 65534 counts and 65535 does not.
  const uint16_t pixels[] = {255, 300, 65534, 7, 256, 255, 65535, 7, 0, 511, 0, 7};
  const int32_t lower[] = {0, 256, 0, 7};
  const int32_t upper[] = {256, 512, 65535, 8};
  const int32_t width[] = {16, 32, 65535, 1};
  std::array<std::array<uint32_t, 16>, 4> bins = {};
  uint32_t* const hist[] = {bins[0].data(), bins[1].data(), bins[2].data(), bins[3].data()};
  ruk_histogram_16u_ac4_kernel(pixels, 24, 3, 1, hist, lower, upper, width);
  // Adds to the bins of the call before, as the kernels do not clear them. The first three
  // channels are thus counted twice and the fourth once, by this kernel: 3 times the value 7.
  ruk_histogram_16u_c4_kernel(pixels, 24, 3, 1, hist, lower, upper, width);
  std::array<std::array<uint32_t, 16>, 4> expected = {};
  expected[0][0] = expected[0][15] = expected[1][1] = expected[1][7] = 2;
  expected[2][0] = 4;
  expected[3][0] = 3;
  EXPECT_EQ(bins, expected);
  counts(c3, ruk_histogram_16u_c3_kernel);
  counts(c3, ruk_histogram_16s_c3_kernel);
  counts(c4, ruk_histogram_16s_c4_kernel);
  counts(ac4, ruk_histogram_16s_ac4_kernel);

  // Two rows of three. The least value appears twice and lands in bin 0. INT16_MAX is the excluded
  // upper end, and the value below it has the index 32766 + 32768 = 65534, the last of the 65535
  // bins.
  const int16_t ends[] = {INT16_MIN, INT16_MAX, INT16_MAX - 1, 0, INT16_MIN, 1};
  std::vector<uint32_t> all(65535);
  ruk_histogram_16s_c1_kernel(ends, 6, 3, 2, all.data(), INT16_MIN, INT16_MAX, 1);
  EXPECT_EQ(all.front(), 2u);
  EXPECT_EQ(all.back(), 1u);
  // A distance that single precision would round up to a bin that is not there.
  const uint16_t near = 31;
  // There is one bin; the second slot catches a count that goes astray. The distance 31 + 33554400
  // is 2^25 - 1, which a float would round to 2^25, and divided by the width that gives bin 1.
  uint32_t only[2] = {};
  ruk_histogram_16u_c1_kernel(&near, 2, 1, 1, only, -33554400, 32, 33554432);
  EXPECT_EQ(only[0], 1u);
  EXPECT_EQ(only[1], 0u);
}

// A vector at `offset` bytes after a multiple of 16.
template <class T>
struct placed {
  // The alignment makes `offset` decide the address modulo 16. The data pointer leads into the
  // object itself, so a copy would still point at the memory of the original. Offset and values
  // together must fit the 256 bytes, as nothing checks this.
  alignas(16) char memory[256];
  const T* data;

  placed(int offset, std::initializer_list<T> values)
      : data(reinterpret_cast<const T*>(memory + offset)) {
    // Copied as bytes, because at offset 4 the address is not aligned for a double.
    std::copy_n(reinterpret_cast<const char*>(values.begin()), values.size() * sizeof(T),
                memory + offset);
  }
};

// For kernels that store through their last parameter. The caller names T, and the parameter types
// follow from the kernel.
template <class T, class... Argument>
T result_of(void (*kernel)(Argument...), auto... arguments) {
  T result;
  kernel(arguments..., &result);
  return result;
}

template <class T>
void takes_norms(norm_kernel<T>* inf, norm_kernel<T>* l1, norm_kernel<T>* l2,
                 norm_diff_kernel<T>* diff_inf, norm_diff_kernel<T>* diff_l1,
                 norm_diff_kernel<T>* diff_l2) {
  // The differences are 2 and -6, which gives 6, 8 and 40. The L2 kernels store the sum of
  // squares, 9 + 16 = 25, without taking the root.
  const T a[] = {3, -4};
  const T b[] = {1, 2};
  EXPECT_EQ(result_of<T>(inf, a, 2), 4);
  EXPECT_EQ(result_of<T>(l1, a, 2), 7);
  EXPECT_EQ(result_of<T>(l2, a, 2), 25);
  EXPECT_EQ(result_of<T>(diff_inf, a, b, 2), 6);
  EXPECT_EQ(result_of<T>(diff_l1, a, b, 2), 8);
  EXPECT_EQ(result_of<T>(diff_l2, a, b, 2), 40);
}

KERNEL_TEST(kit_statistics, kernels_norm_vectors_of_floats) {
  takes_norms(ruk_norm_inf_32f_kernel, ruk_norm_l1_32f_kernel, ruk_norm_l2_32f_kernel,
              ruk_norm_diff_inf_32f_kernel, ruk_norm_diff_l1_32f_kernel,
              ruk_norm_diff_l2_32f_kernel);
  takes_norms(ruk_norm_inf_64f_kernel, ruk_norm_l1_64f_kernel, ruk_norm_l2_64f_kernel,
              ruk_norm_diff_inf_64f_kernel, ruk_norm_diff_l1_64f_kernel,
              ruk_norm_diff_l2_64f_kernel);
}

KERNEL_TEST(kit_statistics, kernels_add_floats_in_their_order) {
  // From 2^24 on, floats are 2 apart, so a 1 added to this number by itself is lost, while ones
  // that are added to each other first survive. The result thus shows the order of the additions:
  // six of the eight ones were summed apart from the large number.
  constexpr float big = 0x1p24f;
  const placed<float> floats(0, {big, 1, 1, 1, 1, 1, 1, 1, 1});
  EXPECT_EQ(result_of<float>(ruk_norm_l1_32f_kernel, floats.data, 9), big + 6);
  // The same for double, where the spacing reaches 2 at 2^53. Two of the four ones are left, as
  // from two running sums of which one holds the large number.
  const placed<double> doubles(0, {0x1p53, 1, 1, 1, 1});
  EXPECT_EQ(result_of<double>(ruk_norm_l1_64f_kernel, doubles.data, 5), 0x1p53 + 2);
  // The same three numbers give 1 or 0 depending on their address. In the aligned case the large
  // ones cancel before the 1 joins them; in the other the 1 meets one of them first and is lost.
  EXPECT_EQ(result_of<double>(ruk_sum_64f_kernel, placed<double>(0, {1e16, 1, -1e16}).data, 3), 1);
  EXPECT_EQ(result_of<double>(ruk_sum_64f_kernel, placed<double>(8, {1e16, 1, -1e16}).data, 3), 0);

  // Of the numbers that meet, one that is none counts only if it comes last.
  const placed<float> lost(0, {1, 2, 3, 4, 5, 6, 7, NAN});
  // Here the 7 is compared with the NaN and wins because it stands later in that comparison or in
  // the ones after it.
  EXPECT_EQ(result_of<float>(ruk_norm_inf_32f_kernel, lost.data, 8), 7);
  const placed<float> kept(0, {1, 2, 3, 4, 5, 6, NAN, 8});
  EXPECT_TRUE(std::isnan(result_of<float>(ruk_norm_inf_32f_kernel, kept.data, 8)));

  std::array<double, 2> sum;
  // A float sum of the real parts loses the 1, a double sum keeps it. This is the difference
  // between the fast and the accurate kernel.
  const placed<ruk_complex<float>> pair(0, {{big, 0}, {1, 0}});
  ruk_sum_32fc_fast_kernel(pair.data, 2, sum.data());
  EXPECT_EQ(sum, (std::array{double(big), 0.}));
  ruk_sum_32fc_accurate_kernel(pair.data, 2, sum.data());
  EXPECT_EQ(sum, (std::array{big + 1., 0.}));
  for (int offset : {0, 4, 8}) {  // the address decides which lanes hold the real parts
    ruk_sum_32fc_fast_kernel(placed<ruk_complex<float>>(offset, {{1, 2}, {3, 4}, {5, 6}}).data, 3,
                             sum.data());
    EXPECT_EQ(sum, (std::array{9., 12.}));
    // At offset 4 the numbers are not even aligned for double, and the sums must still be right.
    ruk_sum_64fc_kernel(placed<ruk_complex<double>>(offset, {{1, 2}, {3, 4}, {5, 6}}).data, 3,
                        sum.data());
    EXPECT_EQ(sum, (std::array{9., 12.}));
  }
}

// Both overloads widen to a complex double, so that the checks below can treat real and complex
// operands and results alike.
template <class T>
std::complex<double> number(T x) {
  return double(x);
}
template <class T>
std::complex<double> number(ruk_complex<T> z) {
  return {double(z.re), double(z.im)};
}

// On small integers, whose products are exact in any order.
template <class A, class B, class Result, class... Scale>
void multiplies(void (*kernel)(const A*, const B*, int, Result*, Scale...), Scale... scale) {
  // Compares a kernel with a plain loop for lengths from 1 to 39. With factors up to 9, each part
  // of the sum stays within 39 * 162 = 6318, which a float holds exactly, so no rounding can hide
  // or fake an error.
  dice roll;
  for (int length = 1; length < 40; length++) {
    std::vector<A> left(length);
    std::vector<B> right(length);
    std::complex<double> expected = 0;
    for (int i = 0; i < length; i++) {
      const auto digit = [&] { return roll.between(-9, 9); };
      if constexpr (std::is_class_v<A>) {
        // The casts are needed because braces refuse to narrow an int.
        left[i] = {decltype(A::re)(digit()), decltype(A::re)(digit())};
      } else {
        left[i] = digit();
      }
      if constexpr (std::is_class_v<B>) {
        right[i] = {decltype(B::re)(digit()), decltype(B::re)(digit())};
      } else {
        right[i] = digit();
      }
      // A plain product without a conjugate, which is thus what the complex kernels must compute.
      expected += number(left[i]) * number(right[i]);
    }
    Result found;
    // The scale, where a kernel has one, follows the result.
    kernel(left.data(), right.data(), length, &found, scale...);
    ASSERT_EQ(number(found), expected) << length;
  }
}

KERNEL_TEST(kit_statistics, kernels_multiply_vectors) {
  multiplies(ruk_dot_prod_32f64f_kernel);
  multiplies(ruk_dot_prod_32f32fc_kernel);
  multiplies(ruk_dot_prod_32f32fc64fc_kernel);
  multiplies(ruk_dot_prod_32fc_kernel);
  multiplies(ruk_dot_prod_32fc64fc_kernel);
  multiplies(ruk_dot_prod_64f_kernel);
  multiplies(ruk_dot_prod_64f64fc_kernel);
  multiplies(ruk_dot_prod_64fc_kernel);
  multiplies(ruk_dot_prod_16s64s_kernel);
  multiplies(ruk_dot_prod_16s64s_unaligned_kernel);
  multiplies(ruk_dot_prod_16s16sc64sc_kernel);
  multiplies(ruk_dot_prod_16sc64sc_kernel);
  // These kernels take their scale as a pointer to a factor. With 1 the plain sum is expected.
  const double one = 1;
  multiplies(ruk_dot_prod_16s32s32s_sfs_kernel, &one);
  multiplies(ruk_dot_prod_32s_sfs_kernel, &one);
  multiplies(ruk_dot_prod_32s32sc_sfs_kernel, &one);
  multiplies(ruk_dot_prod_32sc_sfs_kernel, &one);
}

template <class T>
T real(float x) {
  if constexpr (std::is_class_v<T>) {
    // With imaginary parts of 0, the real part of the result is the plain sum of the products.
    return {x, 0};
  } else {
    return x;
  }
}

// The dot product of ones and a vector of ones, but for the first: beside this large number a one
// is lost. Returns what is left of the ones, those that were added up apart from it.
template <class A, class B, class Result>
double kept_beside(float large, void (*kernel)(const A*, const B*, int, Result*)) {
  constexpr int length = 23;
  // Both vectors are aligned, as the address may change which elements are added together and with
  // it the count.
  alignas(16) A left[length];
  alignas(16) B right[length];
  std::fill_n(left, length, real<A>(1));
  std::fill_n(right, length, real<B>(1));
  // The other 22 products are ones, so the result is at most 22.
  right[0] = real<B>(large);
  Result found;
  kernel(left, right, length, &found);
  // The large numbers used are powers of two and so exact in float and double. The subtraction
  // leaves just the ones that survived.
  return number(found).real() - large;
}

KERNEL_TEST(kit_statistics, kernels_multiply_floats_in_their_order) {
  // The limit of exact whole numbers in the type that a kernel sums in: 2^24 for float, 2^53 for
  // double. As a power of two, 2^53 is exact as a float as well.
  constexpr float of_floats = 0x1p24;
  constexpr float of_doubles = 0x1p53;
  EXPECT_EQ(kept_beside(of_doubles, ruk_dot_prod_32f64f_kernel), 16);
  EXPECT_EQ(kept_beside(of_floats, ruk_dot_prod_32f32fc_kernel), 10);
  EXPECT_EQ(kept_beside(of_doubles, ruk_dot_prod_32f32fc64fc_kernel), 12);
  EXPECT_EQ(kept_beside(of_floats, ruk_dot_prod_32fc_kernel), 12);
  // A count of 0 is what one running sum gives that starts at the large number and takes the ones
  // singly. The larger counts of other kernels show that ones were added to each other first. A
  // change in how a kernel splits its sums would show here, though its results on small integers
  // stay the same.
  EXPECT_EQ(kept_beside(of_doubles, ruk_dot_prod_32fc64fc_kernel), 0);
  EXPECT_EQ(kept_beside(of_doubles, ruk_dot_prod_64f_kernel), 16);
  EXPECT_EQ(kept_beside(of_doubles, ruk_dot_prod_64f64fc_kernel), 14);
  EXPECT_EQ(kept_beside(of_doubles, ruk_dot_prod_64fc_kernel), 0);
}

KERNEL_TEST(kit_statistics, kernels_scale_dot_products_to_the_nearest) {
  const auto scaled = [](int32_t factor, double scale) {
    const int32_t one = 1;
    int32_t result;
    ruk_dot_prod_32s_sfs_kernel(&factor, &one, 1, &result, &scale);
    return result;
  };
  // The kernel has to round to nearest in spite of this mode. The first case cannot tell, since
  // 2.5 gives 2 either way, but 3.5 would be cut to 3 instead of rounded to 4.
  std::fesetround(FE_TOWARDZERO);
  EXPECT_EQ(scaled(5, 0.5), 2);
  EXPECT_EQ(scaled(7, 0.5), 4);
  // Cleared so that the flag tested below can come from the next call alone. Its product, -2^32,
  // is out of range, and converting such a double to int32_t directly would raise the exception.
  std::feclearexcept(FE_INVALID);
  EXPECT_EQ(scaled(1 << 30, -4), INT32_MIN);
  EXPECT_FALSE(std::fetestexcept(FE_INVALID));  // would stop a host that traps it
  // The caller's mode must be back in place after the calls.
  EXPECT_EQ(std::fegetround(), FE_TOWARDZERO);
  std::fesetround(FE_TONEAREST);
}

}  // namespace

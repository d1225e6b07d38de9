// The kernels of filters with float taps.
#include <algorithm>
#include <cmath>
#include <limits>

#include "kit/filter/float_filter_kernels.h"
#include "kit_test.h"

namespace {

enum form { along_rows, along_columns, in_2d };

// Pixels and taps so small that every sum is exact, whatever its order.
template <class T>
T any_pixel(dice& roll) {
  return T(std::is_signed_v<T> ? roll.between(-2000, 2000) : roll.between(0, 255));
}
std::vector<float> any_taps(dice& roll, size_t count) {
  std::vector<float> taps(count);
  for (float& tap : taps) tap = roll.between(-64, 64) / 64.f;
  return taps;
}

template <class T>
T rounded(double sum) {
  if (std::is_same_v<T, float>) return T(sum);
  using range = std::numeric_limits<T>;
  return T(std::clamp<double>(std::rint(sum), range::min(), range::max()));
}

template <class T, class Kernel>
void convolves(form shape, layout pixels, Kernel kernel) {
  dice roll;
  for (int i = 0; i < 200; i++) {
    const int taps = 3 + i % 11;
    const ruk_size size =
        shape == along_columns ? ruk_size{1, taps} : ruk_size{taps, shape == in_2d ? 2 : 1};
    const ruk_size roi = {roll.between(1, 40), roll.between(1, 3)};
    const int length = roi.width * pixels.stride;
    const int src_length = length + (size.width - 1) * pixels.stride;
    const int src_height = roi.height + size.height - 1;
    test_image<T> src(roll, src_length, src_height, 0, sizeof(T));
    src.fill(roll, any_pixel<T>);
    test_image<T> dst(roll, length, roi.height);
    const test_image<T> before = dst;
    const std::vector<float> flipped = any_taps(roll, size.width * size.height);

    const auto call = [&](int width, auto... count) {
      return kernel(src.data(), src.step(), dst.data(), dst.step(), width, roi.height,
                    &flipped.back(), count..., nullptr);
    };
    if constexpr (std::is_same_v<Kernel, filter_2d_kernel*>) {
      ASSERT_EQ(call(roi.width, size.width, size.height), 1);
    } else {
      const bool counts_elements = shape == along_columns && std::is_integral_v<T>;
      ASSERT_EQ(call(counts_elements ? length : roi.width, taps), 1);
    }

    for (int y = 0; y < roi.height; y++) {
      for (int x = 0; x < length; x++) {
        double sum = 0;
        for (int k = 0; k < size.width * size.height; k++) {
          const int column = x + k % size.width * pixels.stride;
          sum += flipped.rbegin()[k] * double(src.at(column, y + k / size.width));
        }
        const bool is_alpha = x % pixels.stride >= pixels.channels;
        const T expected = is_alpha ? before.at(x, y) : rounded<T>(sum);
        const T made = dst.at(x, y);
        ASSERT_EQ(std::memcmp(&made, &expected, sizeof(T)), 0)
            << taps << " taps give " << +made << " at " << x << " and not " << +expected;
      }
    }
    ASSERT_TRUE(dst.surroundings_are_untouched());
  }
}

KERNEL_TEST(kit_float_filter_kernels, convolve) {
  convolves<uint8_t>(along_rows, c1, ruk_filter_row32f_8u_c1_kernel);
  convolves<uint8_t>(along_rows, c3, ruk_filter_row32f_8u_c3_kernel);
  convolves<uint16_t>(along_rows, c1, ruk_filter_row32f_16u_c1_kernel);
  convolves<uint16_t>(along_rows, c3, ruk_filter_row32f_16u_c3_kernel);
  convolves<uint16_t>(along_rows, c4, ruk_filter_row32f_16u_c4_kernel);
  convolves<uint16_t>(along_rows, ac4, ruk_filter_row32f_16u_ac4_kernel);
  convolves<int16_t>(along_rows, c3, ruk_filter_row32f_16s_c3_kernel);
  convolves<int16_t>(along_rows, c4, ruk_filter_row32f_16s_c4_kernel);
  convolves<int16_t>(along_rows, ac4, ruk_filter_row32f_16s_ac4_kernel);
  convolves<float>(along_rows, c1, ruk_filter_row32f_32f_c1_kernel);
  convolves<float>(along_rows, c3, ruk_filter_row32f_32f_c3_kernel);
  convolves<float>(along_rows, c4, ruk_filter_row32f_32f_c4_kernel);
  convolves<float>(along_rows, ac4, ruk_filter_row32f_32f_ac4_kernel);
  convolves<uint16_t>(along_columns, c1, ruk_filter_column32f_16u_c1_kernel);
  convolves<uint16_t>(along_columns, ac4, ruk_filter_column32f_16u_ac4_kernel);
  convolves<int16_t>(along_columns, c1, ruk_filter_column32f_16s_c1_kernel);
  convolves<int16_t>(along_columns, ac4, ruk_filter_column32f_16s_ac4_kernel);
  convolves<float>(along_columns, c1, ruk_filter_column32f_32f_c1_kernel);
  convolves<float>(along_columns, ac4, ruk_filter_column32f_32f_ac4_kernel);
  convolves<float>(in_2d, c1, ruk_filter32f_32f_c1_kernel);
  convolves<float>(in_2d, c3, ruk_filter32f_32f_c3_kernel);
  convolves<float>(in_2d, c4, ruk_filter32f_32f_c4_kernel);
  convolves<float>(in_2d, ac4, ruk_filter32f_32f_ac4_kernel);
}

TEST(kit_float_filter_kernels, convolve_at_every_level) {
  at_every_level([](ruk_cpu_column) {
    convolves<uint8_t>(along_rows, c4, ruk_filter_row32f_8u_c4_kernel);
    convolves<uint8_t>(along_rows, ac4, ruk_filter_row32f_8u_ac4_kernel);
  });
}

// A product of a sum: tap t, which is a vector of four, and the pixels from src[offset] on.
struct product {
  int tap, offset;
};

// Rows of sums that a kernel works on, and the source and taps for them.
template <class T>
struct sums_in_rows {
  static constexpr int rows = 3;
  static constexpr int most_taps = 13;
  static constexpr int reach = 4 * most_taps;

  int width;
  std::vector<T> src;
  std::vector<float> taps;
  test_image<float> made, before;

  explicit sums_in_rows(dice& roll)
      : width(roll.between(4, 70)),
        src(width + reach),
        taps(any_taps(roll, 4 * 2 * most_taps)),
        made(roll, width, rows),
        before(made) {
    for (T& pixel : src) pixel = any_pixel<T>(roll);
    made.fill(roll, any_pixel<int16_t>);
    before = made;
  }

  // Row y must be what it was, if it `adds`, and these products.
  void expect(int y, bool adds, const std::vector<product>& products) const {
    for (int x = 0; x < width; x++) {
      float sum = adds ? before.at(x, y) : 0;
      for (const auto& [tap, offset] : products) sum += taps[4 * tap + x % 4] * src[x + offset];
      ASSERT_EQ(made.at(x, y), sum) << "in column " << x << " of row " << y;
    }
  }
};

template <class T>
void adds_kernel_rows(int stride, sum_row_kernel<T>* one, sum_row_pair_kernel<T>* pair) {
  dice roll;
  for (int i = 0; i < 100; i++) {
    sums_in_rows<T> sums(roll);
    const int count = 1 + i % 13;
    const int flag = roll.between(-1, 2);
    std::vector<product> first, second;
    for (int t = 0; t < count; t++) {
      first.push_back({t, t * stride});
      second.push_back({count + t, t * stride});
    }
    // The taps for 16s pixels are divided by 2^16.
    std::vector<float> taps = sums.taps;
    for (float& tap : taps) tap /= std::is_same_v<T, int16_t> ? 65536 : 1;
    one(sums.src.data(), sums.made.row(0), sums.width, taps.data(), count, flag);
    pair(sums.src.data(), sums.made.row(1), sums.made.row(2), sums.width, taps.data(),
         taps.data() + 4 * count, count, flag);
    sums.expect(0, flag != 0, first);
    sums.expect(1, true, first);
    sums.expect(2, flag != 1, second);
    ASSERT_TRUE(sums.made.surroundings_are_untouched());
  }
}

KERNEL_TEST(kit_float_filter_kernels, add_to_rows_of_sums) {
  adds_kernel_rows<uint8_t>(1, ruk_filter32f_8u_c1_row, ruk_filter32f_8u_c1_row_pair);
  adds_kernel_rows<uint8_t>(3, ruk_filter32f_8u_c3_row, ruk_filter32f_8u_c3_row_pair);
  adds_kernel_rows<uint8_t>(4, ruk_filter32f_8u_c4_row, ruk_filter32f_8u_c4_row_pair);
  adds_kernel_rows<uint16_t>(1, ruk_filter32f_16u_c1_row, ruk_filter32f_16u_c1_row_pair);
  adds_kernel_rows<uint16_t>(3, ruk_filter32f_16u_c3_row, ruk_filter32f_16u_c3_row_pair);
  adds_kernel_rows<uint16_t>(4, ruk_filter32f_16u_c4_row, ruk_filter32f_16u_c4_row_pair);
  adds_kernel_rows<int16_t>(1, ruk_filter32f_16s_c1_row, ruk_filter32f_16s_c1_row_pair);
  adds_kernel_rows<int16_t>(3, ruk_filter32f_16s_c3_row, ruk_filter32f_16s_c3_row_pair);
  adds_kernel_rows<int16_t>(4, ruk_filter32f_16s_c4_row, ruk_filter32f_16s_c4_row_pair);
}

KERNEL_TEST(kit_float_filter_kernels, add_columns_of_bytes) {
  dice roll;
  constexpr int below = 20;  // from a row to the next
  for (int flag : {0, 1, 2}) {
    sums_in_rows<uint8_t> first(roll), pair(roll), row(roll), row3(roll);
    ruk_filter_column32f_8u_pair_first(first.src.data(), below, first.made.row(0),
                                       first.made.row(1), first.width, first.taps.data());
    first.expect(0, false, {{0, 0}, {1, below}});
    first.expect(1, false, {{0, below}});
    ruk_filter_column32f_8u_pair(pair.src.data(), below, pair.made.row(0), pair.made.row(1),
                                 pair.width, pair.taps.data());
    pair.expect(0, true, {{1, 0}});
    pair.expect(1, true, {{0, 0}, {1, below}});
    ruk_filter_column32f_8u_row(row.src.data(), row.made.row(0), row.width, row.taps.data(), flag);
    row.expect(0, flag != 0, {{0, 0}});
    ruk_filter_column32f_8u_row3(row3.src.data(), row3.made.row(0), row3.made.row(1),
                                 row3.made.row(2), row3.width, row3.taps.data(), flag);
    row3.expect(0, true, {{2, 0}});
    row3.expect(1, true, {{1, 0}});
    row3.expect(2, flag != 2, {{0, 0}});
    for (const auto& sums : {first, pair, row, row3}) {
      ASSERT_TRUE(sums.made.surroundings_are_untouched());
    }
  }
}

// Taps that make products of 2^24, 1 and -2^24 from pixels of 128. The 1 is lost, and the sum is 0,
// unless the others cancel each other first.
constexpr float big = 1 << 17;
constexpr float one = 1 / 128.f;

// The first elements of a row over such pixels. Its source begins some elements after a 16-byte
// boundary. The taps are named in the order in which they meet a window.
template <class T, class Kernel>
std::string row_of(Kernel kernel, int past_boundary, std::vector<float> taps, int width) {
  alignas(16) T src[1000];
  std::fill_n(src, 1000, T(128));
  std::string digits(28, ' ');
  T dst[28];
  std::fill_n(dst, 28, T(2));
  std::reverse(taps.begin(), taps.end());
  kernel(src + past_boundary, 64 * sizeof(T), dst, sizeof dst, width, 1, &taps.back(), taps.size(),
         nullptr);
  std::transform(dst, dst + 28, digits.begin(), [](T pixel) { return char('0' + int(pixel)); });
  return digits;
}

KERNEL_TEST(kit_float_filter_kernels, add_in_their_order) {
  const auto column_16s = ruk_filter_column32f_16s_c1_kernel;
  const auto column_16s_ac4 = ruk_filter_column32f_16s_ac4_kernel;
  const auto column_32f = ruk_filter_column32f_32f_c1_kernel;
  const std::vector<float> in_a_pair = {one, 0, 0, big, -big};
  const std::vector<float> in_a_group = {one, 0, 0, big, 0, -big, 0};
  EXPECT_EQ(row_of<int16_t>(column_16s, 0, in_a_pair, 28), "1111111111111111000000000000");
  EXPECT_EQ(row_of<int16_t>(column_16s, 1, in_a_group, 28), "0000000111111111111111100000");
  EXPECT_EQ(row_of<int16_t>(column_16s_ac4, 7, in_a_pair, 28), "0002000201121112111211121002");
  EXPECT_EQ(row_of<float>(column_32f, 1, in_a_pair, 28), "0001111111111111111000000000");
  EXPECT_EQ(row_of<float>(column_32f, 1, in_a_group, 28), "0000000000000000000000000000");

  const auto row_16s = ruk_filter_row32f_16s_c4_kernel;
  const auto row_16s_ac4 = ruk_filter_row32f_16s_ac4_kernel;
  EXPECT_EQ(row_of<int16_t>(row_16s, 0, {big, one, -big}, 7), "1111000011110000111100000000");
  EXPECT_EQ(row_of<int16_t>(row_16s_ac4, 1, {big, one, -big}, 7), "0002111200021112000211120002");

  // Where a pass serves two rows of sums, a group of three taps goes before the old sum.
  const uint8_t src[10] = {128, 128, 128, 128, 128, 128, 128, 128, 128, 128};
  float taps[20] = {big, big, big, big, -big, -big, -big, -big};
  std::vector<float> alone(6, 1), first(6, 1), second(6, 1);
  ruk_filter32f_8u_c1_row(src, alone.data(), 6, taps, 5, 1);
  ruk_filter32f_8u_c1_row_pair(src, first.data(), second.data(), 6, taps, taps, 5, 2);
  EXPECT_EQ(alone, std::vector<float>({0, 0, 0, 0, 1, 1}));
  EXPECT_EQ(first, std::vector<float>(6, 1));
  EXPECT_EQ(second, first);
}

TEST(kit_float_filter_kernels, add_in_the_order_of_each_level) {
  at_every_level([](ruk_cpu_column level) {
    const auto row_8u = ruk_filter_row32f_8u_c4_kernel;
    const std::string in_turn = "0000000000000000000000000000";
    const std::string reordered = "0000111100001111000011110000";
    const bool sse3 = level == ruk_cpu_sse3;
    EXPECT_EQ(row_of<uint8_t>(row_8u, 0, {big, one, -big}, 7), sse3 ? reordered : in_turn);
    EXPECT_EQ(row_of<uint8_t>(row_8u, 0, {0, 0, 0, 0, big, one, -big}, 7), reordered);
    EXPECT_EQ(row_of<uint8_t>(row_8u, 0, {0, 0, 0, one, big, 0, -big}, 7),
              sse3 ? in_turn : reordered);
  });
}

// How many of two rows a kernel makes before it leaves the rest. The source begins some bytes after
// a 16-byte boundary.
template <class T, class Kernel, class... Taps>
int rows_made(Kernel kernel, int past_boundary, int src_step, Taps... taps) {
  alignas(16) uint8_t src[4000] = {};
  T dst[2][64];
  std::fill_n(dst[0], 128, T(1));
  const float zeros[30] = {};
  const bool done = kernel(reinterpret_cast<T*>(src + past_boundary), src_step, dst[0],
                           sizeof dst[0], 16, 2, zeros + 29, taps..., nullptr);
  const int made = (dst[0][0] == 0) + (dst[1][0] == 0);
  EXPECT_EQ(done, made == 2);
  return made;
}

KERNEL_TEST(kit_float_filter_kernels, leave_rows_whose_address_does_not_suit_them) {
  EXPECT_EQ(rows_made<uint8_t>(ruk_filter_row32f_8u_c1_kernel, 1, 301, 2), 0);
  EXPECT_EQ(rows_made<uint8_t>(ruk_filter_row32f_8u_c1_kernel, 1, 301, 3), 2);
  EXPECT_EQ(rows_made<int16_t>(ruk_filter_row32f_16s_c3_kernel, 2, 300, 3), 2);
  EXPECT_EQ(rows_made<int16_t>(ruk_filter_row32f_16s_c3_kernel, 2, 301, 3), 1);
  EXPECT_EQ(rows_made<int16_t>(ruk_filter_row32f_16s_c4_kernel, 1, 301, 3), 2);
  EXPECT_EQ(rows_made<float>(ruk_filter_row32f_32f_c4_kernel, 4, 302, 3), 1);
  EXPECT_EQ(rows_made<int16_t>(ruk_filter_column32f_16s_c1_kernel, 1, 301, 2), 0);
  EXPECT_EQ(rows_made<int16_t>(ruk_filter_column32f_16s_c1_kernel, 1, 301, 3), 2);
  EXPECT_EQ(rows_made<float>(ruk_filter_column32f_32f_c1_kernel, 4, 302, 3), 1);
  EXPECT_EQ(rows_made<float>(ruk_filter32f_32f_c4_kernel, 1, 301, 2, 2), 0);
  EXPECT_EQ(rows_made<float>(ruk_filter32f_32f_c4_kernel, 1, 301, 4, 2), 2);
  EXPECT_EQ(rows_made<float>(ruk_filter32f_32f_c1_kernel, 0, 302, 4, 2), 0);
  EXPECT_EQ(rows_made<float>(ruk_filter32f_32f_c1_kernel, 0, 302, 3, 2), 1);
  EXPECT_EQ(rows_made<float>(ruk_filter32f_32f_c1_kernel, 1, 300, 3, 2), 2);
  EXPECT_EQ(rows_made<float>(ruk_filter32f_32f_c1_kernel, 1, 304, 3, 2), 0);
}

}  // namespace

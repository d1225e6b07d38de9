// The kernels of convolutions of several channels.
#include <array>

#include "kit/filter/integer_filter_kernels.h"
#include "kit_test.h"

namespace {

KERNEL_TEST(kit_integer_filter_kernels, add_up_rows_of_products) {
  dice roll;
  for (int i = 0; i < 100; i++) {
    const int channels = i % 2 ? 3 : 4;
    const int count = roll.between(0, 12), tap_count = roll.between(3, 10);
    const bool accumulates = roll.between(0, 1);
    const int length = count * channels;
    // The last sum reaches tap_count - 1 pixels beyond its own, and the source ends exactly there.
    std::vector<uint8_t> src((count + tap_count - 1) * channels);
    for (uint8_t& value : src) value = roll.any<uint8_t>();
    // Taps lie in pairs at the start of groups of eight: tap 5 is at 2 * 8 + 1 = 17. The rest
    // stays 0, including the partner of an odd last tap.
    std::vector<int16_t> taps((tap_count + 1) / 2 * 8);
    for (int k = 0; k < tap_count; k++) taps[k / 2 * 8 + k % 2] = roll.any<int16_t>();
    test_image<int32_t> sums(roll, length, 1);
    const test_image<int32_t> before = sums;
    const auto add = channels == 3 ? ruk_filter_madd_row_8u_c3 : ruk_filter_madd_row_8u_c4;
    // The last argument is a mask: -1 keeps the old sums and adds to them, 0 discards them.
    add(src.data(), sums.data(), count, taps.data(), tap_count, accumulates ? -1 : 0);
    for (int x = 0; x < length; x++) {
      int64_t sum = accumulates ? before.at(x, 0) : 0;
      for (int k = 0; k < tap_count; k++) {
        sum += src[x + k * channels] * taps[k / 2 * 8 + k % 2];
      }
      // A sum that leaves 32 bits is expected to wrap.
      ASSERT_EQ(sums.at(x, 0), int32_t(sum)) << x;
    }
    ASSERT_TRUE(sums.surroundings_are_untouched());
  }
}

KERNEL_TEST(kit_integer_filter_kernels, store_sums_as_pixels) {
  using image = std::array<uint8_t, 6>;
  // With a shift of 0 the sums are scaled by the reciprocal; otherwise they are divided by 2^shift
  // alone. Halves go to the even neighbour: 99 * 1.5 = 148.5 gives 148, and 3 / 2 gives 2. Results
  // are limited to 0 and 255. The ac4 function leaves the fourth number and the incomplete pixel
  // after it at 7.
  const struct {
    store_row* store;
    int shift;
    std::array<int32_t, 6> sums;
    image expected;
  } rows[] = {
      {ruk_filter_store_32s8u_row_ac4, 1, {1, 3, 5, 0, 99, 99}, {0, 2, 2, 7, 7, 7}},
      {ruk_filter_store_32s8u_row_ac4, 2, {-6, 6, INT32_MAX, 0, 99, 99}, {0, 2, 255, 7, 7, 7}},
      {ruk_filter_store_32s8u_row_ac4, 0, {-5, 99, 3, 0, 99, 99}, {0, 148, 4, 7, 7, 7}},
      {ruk_filter_store_32s8u_row, 0, {-5, 99, 3, INT32_MAX, INT32_MIN, 1}, {0, 148, 4, 255, 0, 2}},
      {ruk_filter_store_32s8u_row, 16, {9, 1 << 15, 3 << 15, 1 << 25, -1}, {0, 0, 2, 255}},
      {ruk_filter_store_32s8u_row, 31, {1 << 30, (1 << 30) + 1, INT32_MAX, INT32_MIN}, {0, 1, 1}},
      {ruk_filter_store_32s8u_row, 32, {1, 255, 1 << 30, INT32_MAX, INT32_MIN, -1}, {}},
  };
  for (const auto& r : rows) {
    const float reciprocal = 1.5;
    image dst = {7, 7, 7, 7, 7, 7};
    r.store(r.sums.data(), 6, dst.data(), &reciprocal, r.shift);
    EXPECT_EQ(dst, r.expected) << "row " << &r - rows;
  }
}

}  // namespace

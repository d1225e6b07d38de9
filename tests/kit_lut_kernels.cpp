// The look-up table kernels.
#include "kit/stat/lut_kernels.h"

#include <limits>

#include "kit_test.h"

namespace {

// Compares a kernel with random tables, one per channel, laid end to end. Of every three rounds
// one writes to another image and two work in place, the second of these through the in-place
// kernel if there is one.
template <class T>
void follows_its_tables(layout pixels, lut_kernel<T>* kernel, lut_ip_kernel<T>* in_place = {}) {
  // Tables begin at the lowest pixel value. For int16_t the pixel -32768 reads entry 0 and the
  // pixel 0 reads entry 32768.
  constexpr int lowest = std::numeric_limits<T>::min();
  constexpr int values = 1 << 8 * sizeof(T);
  dice roll;
  std::vector<T> tables(pixels.channels * values);
  for (T& entry : tables) entry = roll.any<T>();
  for (int i = 0; i < 30; i++) {
    const uint32_t width = roll.between(1, 50);
    const uint32_t height = roll.between(1, 3);
    const int length = width * pixels.stride;
    test_image<T> src(roll, length, height);
    test_image<T> apart(roll, length, height);
    test_image<T>& dst = i % 3 ? src : apart;
    // Both copies are needed before the call, since dst may be src itself and its pixels are then
    // replaced.
    const test_image<T> source = src;
    const test_image<T> before = dst;
    if (i % 3 == 2 && in_place) {
      in_place(src.data(), src.step(), width, height, tables.data());
    } else {
      kernel(src.data(), src.step(), dst.data(), dst.step(), width, height, tables.data());
    }
    for (int y = 0; y < int(height); y++) {
      for (int x = 0; x < length; x++) {
        const int c = x % pixels.stride;
        // Channel 1 of an 8-bit image with the pixel 7 reads entry 256 + 7. Elements past the
        // channels have no table, so c is tested before the index is used.
        const T expected =
            c < pixels.channels ? tables[c * values + source.at(x, y) - lowest] : before.at(x, y);
        ASSERT_EQ(dst.at(x, y), expected) << "channel " << c << " of " << pixels.stride;
      }
    }
    ASSERT_TRUE(dst.surroundings_are_untouched());
  }
}

// Gives the kernel for a single row the signature of one for whole images. With uint8_t a step in
// bytes is also a step in elements, so plain pointer addition will do.
void look_up_rows(const uint8_t* src, int srcStep, uint8_t* dst, int dstStep, uint32_t width,
                  uint32_t height, const uint8_t* table) {
  for (uint32_t y = 0; y < height; y++, src += srcStep, dst += dstStep) {
    ruk_table_lookup_8u_kernel(src, dst, width, table);
  }
}

KERNEL_TEST(kit_lut, kernels_look_up_each_channel_in_its_table) {
  follows_its_tables(c1, look_up_rows);
  follows_its_tables(c1, ruk_lut_8u_c1_kernel);
  follows_its_tables(c3, ruk_lut_8u_c3_kernel);
  follows_its_tables(c4, ruk_lut_8u_c4_kernel);
  follows_its_tables(ac4, ruk_lut_8u_ac4_kernel);
  follows_its_tables(c1, ruk_lut_16u_c1_kernel, ruk_lut_16u_c1_ip_kernel);
  follows_its_tables(c3, ruk_lut_16u_c3_kernel, ruk_lut_16u_c3_ip_kernel);
  follows_its_tables(c4, ruk_lut_16u_c4_kernel, ruk_lut_16u_c4_ip_kernel);
  follows_its_tables(ac4, ruk_lut_16u_ac4_kernel);
  follows_its_tables(c1, ruk_lut_16s_c1_kernel, ruk_lut_16s_c1_ip_kernel);
  follows_its_tables(c3, ruk_lut_16s_c3_kernel, ruk_lut_16s_c3_ip_kernel);
  follows_its_tables(c4, ruk_lut_16s_c4_kernel, ruk_lut_16s_c4_ip_kernel);
  follows_its_tables(ac4, ruk_lut_16s_ac4_kernel);
}

}  // namespace

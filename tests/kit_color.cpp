// Colour layouts, the colour matrix and YUV to RGB.
#include <xmmintrin.h>

#include <algorithm>
#include <array>
#include <cmath>

#include "kit_test.h"

namespace {

// Sizes of which some are odd, each with the part that holds whole blocks of 2 x 2 pixels.
template <class Body>
void for_some_sizes(Body body) {
  at_every_level([&](ruk_cpu_column cpu) {
    dice roll;
    for (int i = 0; i < 40; i++) {
      const ruk_size roi = {roll.between(2, 200), roll.between(2, 7)};
      body(cpu, roll, roi, ruk_size{roi.width / 2 * 2, roi.height / 2 * 2});
    }
  });
}

TEST(kit_color, packs_420_into_422) {
  for_some_sizes([](ruk_cpu_column, dice& roll, ruk_size roi, ruk_size even) {
    // The images hold only the even part while the call is given the whole region, so touching an
    // odd last column or row goes beyond them.
    test_image<uint8_t> luma(roll, even.width, even.height);
    test_image<uint8_t> chroma(roll, even.width, even.height / 2);
    test_image<uint8_t> packed(roll, 2 * even.width, even.height);
    ASSERT_EQ(ruk_ycbcr420_to_ycbcr422_8u_p2c2(luma.data(), luma.step(), chroma.data(),
                                               chroma.step(), packed.data(), packed.step(), roi),
              rukStsNoErr);
    for (int y = 0; y < even.height; y++) {
      for (int x = 0; x < even.width; x++) {
        ASSERT_EQ(packed.at(2 * x, y), luma.at(x, y));
        // Each chroma row serves two luma rows: rows 2 and 3 both take chroma row 1.
        ASSERT_EQ(packed.at(2 * x + 1, y), chroma.at(x, y / 2));
      }
    }
    ASSERT_TRUE(packed.surroundings_are_untouched());
  });
}

TEST(kit_color, unpacks_422_into_420) {
  for_some_sizes([](ruk_cpu_column, dice& roll, ruk_size roi, ruk_size even) {
    test_image<uint8_t> packed(roll, 2 * even.width, even.height);
    test_image<uint8_t> luma(roll, even.width, even.height);
    test_image<uint8_t> chroma(roll, even.width, even.height / 2);
    ASSERT_EQ(ruk_ycbcr422_to_ycbcr420_8u_c2p2(packed.data(), packed.step(), luma.data(),
                                               luma.step(), chroma.data(), chroma.step(), roi),
              rukStsNoErr);
    for (int y = 0; y < even.height; y++) {
      for (int x = 0; x < even.width; x++) {
        ASSERT_EQ(luma.at(x, y), packed.at(2 * x, y));
        // Chroma comes from the upper row of each pair alone: for y = 2 and y = 3 the same packed
        // row 2 is expected, with no averaging.
        ASSERT_EQ(chroma.at(x, y / 2), packed.at(2 * x + 1, y / 2 * 2));
      }
    }
    ASSERT_TRUE(luma.surroundings_are_untouched() && chroma.surroundings_are_untouched());
  });
}

// The reference in 16.16 fixed point. The shift rounds down, and ruk_cpu_sse2 first adds a half to
// red and blue but not to green: for (100, 128, 132) red is 6852444 / 65536 = 104.56, so 104, or
// 105 with the half, while green is 97.68 and stays 97.
std::array<int, 3> rgb_of(int y, int u, int v, ruk_cpu_column cpu) {
  const int half = cpu == ruk_cpu_sse2 ? 32768 : 0;
  const auto channel = [=](int offset) { return std::clamp((y * 65536 + offset) >> 16, 0, 255); };
  return {channel(74711 * (v - 128) + half), channel(-25821 * (u - 128) - 38076 * (v - 128)),
          channel(133169 * (u - 128) + half)};
}

TEST(kit_color, turns_yuv_into_rgb) {
  EXPECT_EQ(rgb_of(100, 200, 50, ruk_cpu_avx2), (std::array{11, 116, 246}));
  EXPECT_EQ(rgb_of(100, 128, 132, ruk_cpu_avx2), (std::array{104, 97, 100}));
  EXPECT_EQ(rgb_of(100, 128, 132, ruk_cpu_sse2), (std::array{105, 97, 100}));
  for_some_sizes([](ruk_cpu_column cpu, dice& roll, ruk_size roi, ruk_size even) {
    test_image<uint8_t> luma(roll, even.width, even.height);
    test_image<uint8_t> u(roll, even.width / 2, even.height / 2);
    test_image<uint8_t> v(roll, even.width / 2, even.height / 2);
    test_image<uint8_t> rgb(roll, even.width, 3 * even.height);  // the planes' rows take turns
    const uint8_t* const src[] = {luma.data(), u.data(), v.data()};
    const int steps[] = {luma.step(), u.step(), v.step()};
    // Row y of plane k is row 3 * y + k of one image, so each plane gets three times its step.
    uint8_t* const dst[] = {rgb.row(0), rgb.row(1), rgb.row(2)};
    // An odd size only changes the status; the even part must be converted all the same, as the
    // loop below checks.
    const bool odd = roi.width != even.width || roi.height != even.height;
    ASSERT_EQ(ruk_yuv420_to_rgb_8u_p3(src, steps, dst, 3 * rgb.step(), roi),
              odd ? rukStsDoubleSize : rukStsNoErr);
    for (int y = 0; y < even.height; y++) {
      for (int x = 0; x < even.width; x++) {
        const auto expected = rgb_of(luma.at(x, y), u.at(x / 2, y / 2), v.at(x / 2, y / 2), cpu);
        for (int k = 0; k < 3; k++) ASSERT_EQ(rgb.at(x, 3 * y + k), expected[k]);
      }
    }
    ASSERT_TRUE(rgb.surroundings_are_untouched());
  });
}

// The first row makes ties, the second saturates, the third shows the order of the additions.
constexpr float matrix[3][4] = {{1, 0, 0, 0.5}, {0.5, -1.7, 1.2, -9}, {0.299, 0.587, 0.114, 0.3}};

// Float addition is not associative, so the brackets are part of the expected result and must stay
// as they are. Clamping comes before rounding, and lrint follows the current mode, so this needs
// to be called with rounding to nearest.
int16_t transformed(const float (&m)[4], float a, float b, float c, ruk_cpu_column cpu) {
  const float sum = cpu == ruk_cpu_sse2 ? ((m[0] * a + m[3]) + m[1] * b) + m[2] * c
                                        : (m[3] + m[0] * a) + (m[2] * c + m[1] * b);
  return std::lrint(std::clamp(sum, -32768.0f, 32767.0f));
}

TEST(kit_color, applies_a_matrix_in_any_rounding_mode) {
  for_some_sizes([](ruk_cpu_column cpu, dice& roll, ruk_size roi, ruk_size) {
    test_image<int16_t> from(roll, roi.width, 3 * roi.height);  // the planes' rows take turns
    test_image<int16_t> apart(roll, roi.width, 3 * roi.height);
    const test_image<int16_t> before = from;
    test_image<int16_t>& to = roll.between(0, 1) ? from : apart;
    const int16_t* const src[] = {from.row(0), from.row(1), from.row(2)};
    int16_t* const dst[] = {to.row(0), to.row(1), to.row(2)};
    // The call must round to nearest although the caller's mode cuts, and must give that mode back
    // untouched. Its status is checked with EXPECT because an ASSERT would return with the mode
    // still changed.
    _MM_SET_ROUNDING_MODE(_MM_ROUND_TOWARD_ZERO);
    EXPECT_EQ(ruk_color_matrix32f_16s_p3(src, 3 * from.step(), dst, 3 * to.step(), roi, matrix),
              rukStsNoErr);
    EXPECT_EQ(_MM_GET_ROUNDING_MODE(), _MM_ROUND_TOWARD_ZERO);
    _MM_SET_ROUNDING_MODE(_MM_ROUND_NEAREST);
    for (int y = 0; y < 3 * roi.height; y++) {
      for (int x = 0; x < roi.width; x++) {
        // Image row 7 belongs to region row 2: its inputs are rows 6 to 8 and its matrix row is 7
        // % 3 = 1.
        const auto plane = [&](int k) { return before.at(x, y / 3 * 3 + k); };
        ASSERT_EQ(to.at(x, y), transformed(matrix[y % 3], plane(0), plane(1), plane(2), cpu));
      }
    }
    ASSERT_TRUE(to.surroundings_are_untouched());
  });
}

TEST(kit_color, checks_its_arguments_in_order) {
  uint8_t b = 0;
  EXPECT_EQ(ruk_ycbcr420_to_ycbcr422_8u_p2c2(&b, 0, nullptr, 0, &b, 0, {1, 2}), rukStsNullPtrErr);
  EXPECT_EQ(ruk_ycbcr420_to_ycbcr422_8u_p2c2(&b, 0, &b, 0, &b, 0, {1, 2}), rukStsSizeErr);
  EXPECT_EQ(ruk_ycbcr422_to_ycbcr420_8u_c2p2(&b, 0, &b, 0, nullptr, 0, {2, 1}), rukStsNullPtrErr);
  EXPECT_EQ(ruk_ycbcr422_to_ycbcr420_8u_c2p2(&b, 0, &b, 0, &b, 0, {2, 1}), rukStsSizeErr);

  uint8_t* const bytes[] = {&b, &b, &b};
  uint8_t* const too_few_bytes[] = {&b, &b, nullptr};
  const int steps[3] = {};
  EXPECT_EQ(ruk_yuv420_to_rgb_8u_p3(bytes, nullptr, bytes, 0, {2, 0}), rukStsNullPtrErr);
  // The entries of the destination array are looked at after the size: the same null entry gives a
  // size error for a height of 0 and a null error for a height of 2.
  EXPECT_EQ(ruk_yuv420_to_rgb_8u_p3(bytes, steps, too_few_bytes, 0, {2, 0}), rukStsSizeErr);
  EXPECT_EQ(ruk_yuv420_to_rgb_8u_p3(bytes, steps, too_few_bytes, 0, {2, 2}), rukStsNullPtrErr);
  // A width of 1 has an empty even part, and here that gives the odd-size status, not the size
  // error of the 420 and 422 conversions.
  EXPECT_EQ(ruk_yuv420_to_rgb_8u_p3(bytes, steps, bytes, 0, {1, 2}), rukStsDoubleSize);

  int16_t w = 0;
  int16_t* const words[] = {&w, &w, &w};
  int16_t* const too_few_words[] = {&w, nullptr, &w};
  EXPECT_EQ(ruk_color_matrix32f_16s_p3(too_few_words, 0, words, 2, {0, 1}, matrix),
            rukStsNullPtrErr);
  // Size comes before step: a source step of 0 goes unreported while the width is 0.
  EXPECT_EQ(ruk_color_matrix32f_16s_p3(words, 0, words, 2, {0, 1}, matrix), rukStsSizeErr);
  EXPECT_EQ(ruk_color_matrix32f_16s_p3(words, 0, words, 2, {1, 1}, matrix), rukStsStepErr);
}

}  // namespace

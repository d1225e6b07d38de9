// Bitwise operations and comparisons.
#include <functional>

#include "kit_test.h"

namespace {

// `operation` takes an image, then its constant, the destination and the region.
template <class T, class Function, class Rule>
void follows(Function operation, uint32_t constant, Rule rule) {
  SCOPED_TRACE(constant);
  // Puts the constant where the operation expects it, after the source step, so that the helper
  // need not know of it.
  maps_every_pixel<T>([=](auto src, int srcStep,
                          auto... rest) { return operation(src, srcStep, constant, rest...); },
                      [=](T x) { return T(rule(x, constant)); });
}

TEST(kit_logical, keeps_flips_and_shifts_bits) {
  follows<uint8_t>(ruk_and_c_8u_c1, 0x81, std::bit_and());
  follows<uint8_t>(ruk_xor_c_8u_c1, 0xA7, std::bit_xor());
  follows<uint16_t>(ruk_xor_c_16u_c1, 8191, std::bit_xor());
  // Shifts of 16 or more must clear the pixel, even those a processor might reduce: 33 modulo 32
  // would shift by 1. The rule tests the range first, because C++ does not define such a shift of
  // 32 bits.
  for (uint32_t shift : {0u, 2u, 15u, 16u, 33u, ~0u}) {
    follows<uint16_t>(ruk_lshift_c_16u_c1, shift,
                      [](uint32_t x, uint32_t by) { return by < 16 ? x << by : 0; });
  }
}

TEST(kit_logical, keeps_the_bits_of_both_images) {
  combines_every_pixel<uint8_t>(ruk_and_8u_c1, std::bit_and());
}

TEST(kit_logical, compares_pixels_with_a_constant) {
  // Indexed by the operation's number, so the order must match that of ruk_compare_op.
  const std::function<bool(int, int)> relations[] = {
      std::less(), std::less_equal(), std::equal_to(), std::greater_equal(), std::greater()};
  for (uint8_t value : {0, 128, 255}) {
    for (int op = ruk_cmp_less; op <= ruk_cmp_greater; op++) {
      const auto compare = [=](auto src, int srcStep, auto dst, int dstStep, ruk_size roi) {
        return ruk_compare_c_8u_c1(src, srcStep, value, dst, dstStep, roi, ruk_compare_op(op));
      };
      maps_every_pixel<uint8_t>(compare, [&](int x) { return relations[op](x, value) ? 0xFF : 0; });
    }
  }

  for (int unknown : {-1, 5}) {
    uint8_t pixel = 9;
    EXPECT_EQ(ruk_compare_c_8u_c1(&pixel, 1, 9, &pixel, 1, {1, 1}, ruk_compare_op(unknown)),
              rukStsNoErr);
    // Any of the five relations would have stored 0 or 0xFF, so a 9 shows that nothing was
    // written.
    EXPECT_EQ(pixel, 9);
  }
}

TEST(kit_logical, checks_steps_before_the_size) {
  uint8_t byte = 0;
  uint16_t word = 0;
  EXPECT_EQ(ruk_and_8u_c1(&byte, 0, nullptr, 1, &byte, 1, {0, 1}), rukStsNullPtrErr);
  // The width is 0 as well, yet the step is what gets reported.
  EXPECT_EQ(ruk_and_8u_c1(&byte, 1, &byte, 0, &byte, 1, {0, 1}), rukStsStepErr);
  EXPECT_EQ(ruk_xor_c_8u_c1(&byte, 1, 1, &byte, 1, {0, 1}), rukStsSizeErr);
  // A shift of 16 needs no source bits to know its result, but the source pointer is still
  // checked.
  EXPECT_EQ(ruk_lshift_c_16u_c1(nullptr, 2, 16, &word, 2, {1, 1}), rukStsNullPtrErr);
  EXPECT_EQ(ruk_lshift_c_16u_c1(&word, 0, 16, &word, 2, {0, 1}), rukStsStepErr);
}

}  // namespace

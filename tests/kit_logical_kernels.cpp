// The bitwise kernels.
#include <array>
#include <functional>

#include "kit/stat/logical_kernels.h"
#include "kit_test.h"

namespace {

using operation = int (*)(int pixel, uint32_t operand);

// In these three rules the pixel arrives promoted to int and the constant keeps its 32 bits. Bits
// above the pixel's width fall away when check converts the result to T: for an 8-bit pixel, 0x0F
// | 0x1234 is 0x123F, which becomes 0x3F.
constexpr operation bit_and = [](int x, uint32_t k) { return int(x & k); };
constexpr operation bit_or = [](int x, uint32_t k) { return int(x | k); };
constexpr operation bit_xor = [](int x, uint32_t k) { return int(x ^ k); };
// Counts from 16 on push a 16-bit pixel out entirely, and from 32 on the built-in shift would be
// undefined, so both give 0 here. Smaller counts may carry bits past bit 15, which the conversion
// to T drops: 0x8001 << 1 is 0x10002 and becomes 2.
constexpr operation shift_left = [](int x, uint32_t k) { return k < 16 ? x << k : 0; };
// One rule serves signed and unsigned pixels, because promotion to int keeps the value: a uint16_t
// is never negative here and gets zeros from the left, an int16_t keeps its sign. From 16 on what
// is left is the sign alone, -1 or 0.
constexpr operation shift_right = [](int x, uint32_t k) {
  return k < 16 ? x >> k : x < 0 ? -1 : 0;
};

// Runs a kernel on an image and constants, or on two images.
template <class T>
using any_kernel = std::function<void(test_image<T>& src, test_image<T>& src2, test_image<T>& dst,
                                      ruk_size, const uint32_t* constants)>;

// Compares a kernel with a rule, element by element, on 60 random images. The destination turns
// with i: the first source, then the second, then a third image, so a kernel must also work in
// place on either source.
template <class T>
void check(operation rule, layout pixels, bool takes_constants, any_kernel<T> kernel) {
  dice roll;
  for (int i = 0; i < 60; i++) {
    const ruk_size roi = {roll.between(1, 50), roll.between(1, 3)};
    // Rows are measured in elements, not pixels: 50 pixels with a stride of 4 make 200.
    const int length = roi.width * pixels.stride;
    const auto image = [&] { return test_image<T>(roll, length, roi.height); };
    test_image<T> images[] = {image(), image(), image()};
    // Copies taken before the kernel runs. dst is one of the three images, so the sources may be
    // overwritten by the time the expected values are worked out.
    const test_image<T> before[] = {images[0], images[1], images[2]};
    test_image<T>& dst = images[i % 3];
    // Of any magnitude, so that many are useful counts for a shift.
    uint32_t constants[4];
    // Shifting right by a random count varies the magnitude: by 28 it leaves 0 to 15, which are
    // shift counts with an effect, by 0 it leaves the full 32 bits.
    for (uint32_t& k : constants) k = roll.any<uint32_t>() >> roll.between(0, 31);
    kernel(images[0], images[1], dst, roi, constants);
    for (int y = 0; y < roi.height; y++) {
      for (int x = 0; x < length; x++) {
        const int c = x % pixels.stride;
        const uint32_t operand = takes_constants ? constants[c] : before[1].at(x, y);
        // Elements of a pixel beyond its channels must still hold what the destination had before,
        // which for i % 3 == 2 is the content of the third image.
        const T expected =
            c < pixels.channels ? rule(before[0].at(x, y), operand) : before[i % 3].at(x, y);
        ASSERT_EQ(dst.at(x, y), expected) << "channel " << c << " of " << pixels.stride;
      }
    }
    ASSERT_TRUE(dst.surroundings_are_untouched());
  }
}

// Constants as a kernel takes them: by address or, for one channel, by value.
template <class Constant, class T>
Constant passed(const T* constants) {
  // The branch has to be settled at compile time, since a pointer does not convert to a constant
  // passed by value, nor the other way round. By value, just the first constant reaches the
  // kernel.
  if constexpr (std::is_pointer_v<Constant>) {
    return constants;
  } else {
    return *constants;
  }
}

// Narrows the constants to the pixel type before the call, while the rule works on all 32 bits.
// Both agree after the result is narrowed, because these operations treat every bit on its own.
template <class T, class Constant>
void follows(operation rule, layout pixels, logical_c_kernel<T, Constant>* kernel) {
  check<T>(rule, pixels, true, [=](auto& src, auto&, auto& dst, ruk_size roi, auto k) {
    const T values[] = {T(k[0]), T(k[1]), T(k[2]), T(k[3])};
    kernel(passed<Constant>(values), src.data(), src.step(), dst.data(), dst.step(), roi.width,
           roi.height);
  });
}

// The counts reach the kernel as uint32_t without narrowing, so it also meets counts far above 16.
// Unlike the constants of the logical kernels they come last in the call.
template <class T, class Count>
void follows(operation rule, layout pixels, shift_kernel<T, Count>* kernel) {
  check<T>(rule, pixels, true, [=](auto& src, auto&, auto& dst, ruk_size roi, auto k) {
    kernel(src.data(), src.step(), dst.data(), dst.step(), roi.width, roi.height, passed<Count>(k));
  });
}

template <class T>
void follows(operation rule, layout pixels, logical_kernel<T>* kernel) {
  check<T>(rule, pixels, false, [=](auto& src1, auto& src2, auto& dst, ruk_size roi, auto) {
    kernel(src1.data(), src1.step(), src2.data(), src2.step(), dst.data(), dst.step(), roi.width,
           roi.height);
  });
}

// The kernels come in as plain function pointers, from whose signatures the matching overload of
// follows deduces the pixel type and the way of passing constants.
void follow(operation rule, auto c1_kernel, auto c3_kernel, auto c4_kernel, auto ac4_kernel) {
  follows(rule, c1, c1_kernel);
  follows(rule, c3, c3_kernel);
  follows(rule, c4, c4_kernel);
  follows(rule, ac4, ac4_kernel);
}

KERNEL_TEST(kit_logical, kernels_combine_pixels_with_constants) {
  follow(bit_and, ruk_and_c_8u_c1_kernel, ruk_and_c_8u_c3_kernel, ruk_and_c_8u_c4_kernel,
         ruk_and_c_8u_ac4_kernel);
  follow(bit_or, ruk_or_c_8u_c1_kernel, ruk_or_c_8u_c3_kernel, ruk_or_c_8u_c4_kernel,
         ruk_or_c_8u_ac4_kernel);
  follow(bit_xor, ruk_xor_c_8u_c1_kernel, ruk_xor_c_8u_c3_kernel, ruk_xor_c_8u_c4_kernel,
         ruk_xor_c_8u_ac4_kernel);
  follow(bit_and, ruk_and_c_16u_c1_kernel, ruk_and_c_16u_c3_kernel, ruk_and_c_16u_c4_kernel,
         ruk_and_c_16u_ac4_kernel);
  follow(bit_or, ruk_or_c_16u_c1_kernel, ruk_or_c_16u_c3_kernel, ruk_or_c_16u_c4_kernel,
         ruk_or_c_16u_ac4_kernel);
  follow(bit_xor, ruk_xor_c_16u_c1_kernel, ruk_xor_c_16u_c3_kernel, ruk_xor_c_16u_c4_kernel,
         ruk_xor_c_16u_ac4_kernel);
}

KERNEL_TEST(kit_logical, kernels_combine_two_images) {
  follows(bit_and, c1, ruk_and_8u_c1_kernel);
  follows(bit_and, ac4, ruk_and_8u_ac4_kernel);
  follows(bit_or, c1, ruk_or_8u_c1_kernel);
  follows(bit_or, ac4, ruk_or_8u_ac4_kernel);
  follows(bit_xor, c1, ruk_xor_8u_c1_kernel);
  follows(bit_xor, ac4, ruk_xor_8u_ac4_kernel);
  follows(bit_and, c1, ruk_and_16u_c1_kernel);
  follows(bit_and, ac4, ruk_and_16u_ac4_kernel);
  follows(bit_or, c1, ruk_or_16u_c1_kernel);
  follows(bit_or, ac4, ruk_or_16u_ac4_kernel);
  follows(bit_xor, c1, ruk_xor_16u_c1_kernel);
  follows(bit_xor, ac4, ruk_xor_16u_ac4_kernel);
}

KERNEL_TEST(kit_logical, kernels_shift_by_any_count) {
  follow(shift_left, ruk_lshift_c_16u_c1_kernel, ruk_lshift_c_16u_c3_kernel,
         ruk_lshift_c_16u_c4_kernel, ruk_lshift_c_16u_ac4_kernel);
  follow(shift_right, ruk_rshift_c_16u_c1_kernel, ruk_rshift_c_16u_c3_kernel,
         ruk_rshift_c_16u_c4_kernel, ruk_rshift_c_16u_ac4_kernel);
  follow(shift_right, ruk_rshift_c_16s_c1_kernel, ruk_rshift_c_16s_c3_kernel,
         ruk_rshift_c_16s_c4_kernel, ruk_rshift_c_16s_ac4_kernel);
}

KERNEL_TEST(kit_logical, uniform_kernels_shift_by_one_count) {
  // The byte 1 followed by three zeros reads as the number 1 in little-endian order. Aligning the
  // array to 4 makes sure that bytes + 1 is not aligned.
  alignas(4) constexpr char bytes[] = {0, 1, 0, 0, 0};
  const auto* const count = reinterpret_cast<const uint32_t*>(bytes + 1);  // 1, at an odd address
  std::array<uint16_t, 4> left = {0x8001, 3, 2, 9};
  std::array<uint16_t, 4> right = left;
  std::array<int16_t, 4> signed_right = {-3, 3, -1, 9};
  // One pixel of four 16-bit elements, so both steps are 8 bytes, and source and destination are
  // the same.
  ruk_lshift_c_16u_ac4_uniform_kernel(left.data(), 8, left.data(), 8, 1, 1, count);
  ruk_rshift_c_16u_ac4_uniform_kernel(right.data(), 8, right.data(), 8, 1, 1, count);
  ruk_rshift_c_16s_ac4_uniform_kernel(signed_right.data(), 8, signed_right.data(), 8, 1, 1, count);
  // The fourth element stays 9 in each result, as alpha is left alone. Among the others 0x8001
  // loses its top bit to the left and its lowest to the right, and -3 >> 1 rounds down to -2.
  EXPECT_EQ(left, (std::array<uint16_t, 4>{2, 6, 4, 9}));
  EXPECT_EQ(right, (std::array<uint16_t, 4>{0x4000, 1, 1, 9}));
  EXPECT_EQ(signed_right, (std::array<int16_t, 4>{-2, 1, -1, 9}));
}

}  // namespace

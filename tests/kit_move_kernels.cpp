// The kernels that move pixels, but for those that surround them: kit_move.cpp has these beside the
// functions that do so.
#include "kit/core/move_kernels.h"

#include "kit_test.h"

namespace {

// Tests the kernels for single rows, and those that split and join planes, against plain loops. A
// layout says how many channels of a pixel are moved and how many elements lie between two pixels,
// and from a pair of them `check` works out the expected row. The overloads of `copies` and
// `fills` only adapt a kernel's arguments to the call that `check` makes. Where several planes
// take part, `relates` compares the two sides with each other instead.
constexpr layout one_of_3 = {1, 3};
constexpr layout one_of_4 = {1, 4};
// A stride of 0 never leaves the first pixel, so a fill is checked as a copy that reads the same
// source pixel again and again.
constexpr layout repeated(layout pixels) { return {pixels.channels, 0}; }

// Holds call(src, dst, n, mask) to copying n pixels, or those whose byte in the mask is not 0.
template <class T, class Call>
void check(layout from, layout to, bool has_mask, Call call) {
  dice roll;
  // Every length from 0 to 70 occurs, then the gaps widen: 70, 72, 74 and on to steps of 5 near
  // the end. This covers all short remainders without running each long row.
  for (int n = 0; n < 300; n += 1 + n / 70) {
    // The added pixel matters when the stride is 0, as the width would otherwise be 0 too.
    test_image<T> src(roll, n * from.stride + from.channels, 1);
    test_image<T> dst(roll, n * to.stride, 1);
    test_image<T> expected = dst;
    uint8_t mask[300];
    const int first = roll.between(0, n);
    for (int i = 0; i < n; i++) {
      // The mask starts with a run of zeros of random length, followed by a mix. Its set bytes
      // range from 1 to 255, so a kernel that tests a single bit or compares with 255 would fail.
      mask[i] = has_mask ? (i >= first) * roll.between(0, 1) * roll.between(1, 255) : 1;
      for (int c = 0; c < to.channels && mask[i]; c++) {
        // `expected` began as a copy of dst, so skipped pixels and channels outside the layout
        // must keep their old values.
        expected.put(i * to.stride + c, 0, src.at(i * from.stride + c, 0));
      }
    }
    call(src.data(), dst.data(), n, mask);
    ASSERT_EQ(std::memcmp(dst.data(), expected.data(), n * to.stride * sizeof(T)), 0) << n;
    ASSERT_TRUE(dst.surroundings_are_untouched());
  }
}

template <class T>
void copies(layout from, layout to, masked_copy_kernel<T>* kernel) {
  check<T>(from, to, true, kernel);
}

// The kernel's count grows by `counted` with each pixel.
template <class T>
void copies(layout from, layout to, copy_kernel<T>* kernel, int counted = 1) {
  // Some kernels count elements instead of pixels: with `counted` at 4, five pixels are passed as
  // 20.
  check<T>(from, to, false,
           [=](const T* src, T* dst, int n, uint8_t*) { kernel(src, dst, n * counted); });
}

template <class T>
void fills(layout pixels, pattern_kernel<T>* kernel) {
  const int size = pixels.stride * sizeof(T);
  // The row's length is given in bytes: ten pixels of three floats are 120.
  check<T>(repeated(pixels), pixels, false,
           [=](const T* pattern, T* dst, int n, uint8_t*) { kernel(pattern, dst, n * size, 1); });
}

void fills(int bytes, set_kernel* kernel) {
  // An element of 2, 8 or 16 bytes is treated as a pixel with that many channels of one byte, so
  // one check serves every width.
  const layout element = {bytes, bytes};
  check<uint8_t>(repeated(element), element, false,
                 [=](const uint8_t* value, uint8_t* dst, int n, uint8_t*) {
                   // The kernel must return its destination, as memset does.
                   EXPECT_EQ(kernel(value, dst, n), dst);
                 });
}

KERNEL_TEST(kit_move, kernels_fill_rows) {
  fills(2, ruk_set_16_kernel);
  fills(8, ruk_set_64_kernel);
  fills(16, ruk_set_128_kernel);
  // This kernel takes the value itself, not its address. The value lies in an image of bytes that
  // may not be aligned for uint16_t, hence the memcpy.
  fills(2, [](const void* value, void* dst, uint32_t n) -> void* {
    uint16_t word;
    std::memcpy(&word, value, sizeof word);
    return ruk_mem_set_16_kernel(word, static_cast<uint16_t*>(dst), n);
  });
  fills(c3, ruk_set_pattern_8u_c3_kernel);
  fills(c1, ruk_set_32f_c1_row);
  fills(c4, ruk_set_pattern_16u_c4_kernel);
  fills(c3, ruk_set_pattern_32f_c3_kernel);
  fills(c4, ruk_set_pattern_32f_c4_kernel);
}

KERNEL_TEST(kit_move, kernels_write_the_pixels_of_a_mask) {
  copies(repeated(c1), c1, ruk_set_masked_8u_c1_kernel);
  copies(repeated(c3), c3, ruk_set_masked_8u_c3_kernel);
  copies(repeated(c1), c1, ruk_set_masked_16u_c1_kernel);
  copies(repeated(c3), c3, ruk_set_masked_16u_c3_kernel);
  copies(repeated(c1), c1, ruk_set_masked_32f_c1_kernel);
  copies(repeated(c3), c3, ruk_set_masked_32f_c3_kernel);
  copies(c1, c1, ruk_copy_masked_8u_c1_kernel);
  copies(c3, c3, ruk_copy_masked_8u_c3_kernel);
  copies(c1, c1, ruk_copy_masked_16u_c1_kernel);
  copies(c3, c3, ruk_copy_masked_16u_c3_kernel);
  copies(c1, c1, ruk_copy_masked_32f_c1_kernel);
  copies(c3, c3, ruk_copy_masked_32f_c3_kernel);
}

KERNEL_TEST(kit_move, kernels_move_masked_rows_to_the_left) {
  dice roll;
  std::vector<uint16_t> row(600);
  for (uint16_t& pixel : row) pixel = roll.any<uint16_t>();
  std::vector<uint16_t> expected = row;
  std::vector<uint8_t> mask(row.size() - 1);
  for (size_t x = 0; x < mask.size(); x++) {
    mask[x] = roll.between(0, 1);
    // expected[x + 1] has not been changed yet at this point, so each pixel gets its neighbour's
    // original value.
    if (mask[x]) expected[x] = expected[x + 1];
  }
  // Source and destination overlap by all but one pixel. The kernel must read pixels before its
  // own writes reach them, and must not write back old values where the mask is 0.
  ruk_copy_masked_16u_c1_kernel(row.data() + 1, row.data(), mask.size(), mask.data());
  EXPECT_EQ(row, expected);
}

KERNEL_TEST(kit_move, kernels_copy_some_of_the_channels) {
  copies(ac4, ac4, ruk_copy_8u_ac4_kernel, 4);
  copies(ac4, ac4, ruk_copy_16u_ac4_kernel, 4);
  copies(c1, one_of_4, ruk_insert_channel_8u_c4_kernel);
  copies(one_of_3, c1, ruk_extract_channel_8u_c3_kernel);
  copies(one_of_4, c1, ruk_extract_channel_8u_c4_kernel);
  copies(one_of_3, c1, ruk_extract_channel_16u_c3_kernel);
  copies(one_of_3, c1, ruk_extract_channel_16u_c3_kernel_nt);
  copies(one_of_4, c1, ruk_extract_channel_16u_c4_kernel);
  copies(one_of_4, c1, ruk_extract_channel_16u_c4_kernel_nt);
  copies(one_of_3, c1, ruk_extract_channel_32s_c3_kernel);
  copies(one_of_3, c1, ruk_extract_channel_32s_c3_kernel_nt);
  copies(one_of_4, c1, ruk_extract_channel_32s_c4_kernel);
  copies(one_of_4, c1, ruk_extract_channel_32s_c4_kernel_nt);
}

// Runs call(packed, its step, planes, their step, width, height), which copies one to the other.
template <class T, class Call>
void relates(int channels, Call call) {
  dice roll;
  for (int i = 0; i < 50; i++) {
    const int width = roll.between(0, 40), height = roll.between(1, 4);
    test_image<T> packed(roll, width * channels, height);
    test_image<T> stacked(roll, width, height * channels);
    T* planes[4];
    for (int c = 0; c < channels; c++) planes[c] = stacked.row(c * height);
    call(packed.data(), packed.step(), planes, stacked.step(), width, height);
    // The comparison is the same whichever side was written, so it serves for splitting and
    // joining. Element 6 of three channels is pixel 2 of plane 0.
    for (int x = 0; x < width * channels; x++) {
      for (int y = 0; y < height; y++) {
        ASSERT_EQ(packed.at(x, y), stacked.at(x / channels, x % channels * height + y));
      }
    }
    ASSERT_TRUE(packed.surroundings_are_untouched() && stacked.surroundings_are_untouched());
  }
}

template <class T>
void joins(int channels, join_kernel<T>* kernel) {
  relates<T>(channels, [=](T* dst, int dstStep, T** planes, int srcStep, int width, int height) {
    kernel(planes, srcStep, dst, dstStep, width, height, 1);
  });
}

KERNEL_TEST(kit_move, kernels_split_and_join_planes) {
  relates<uint8_t>(3, ruk_copy_8u_c3p3_kernel);
  relates<uint8_t>(4, ruk_copy_8u_c4p4_kernel);
  joins<uint8_t>(4, ruk_copy_8u_p4c4_kernel);
  joins<int16_t>(4, ruk_copy_16s_p4c4_kernel);
  joins<int32_t>(3, ruk_copy_32s_p3c3_kernel);
  joins<int32_t>(4, ruk_copy_32s_p4c4_kernel);
}

}  // namespace

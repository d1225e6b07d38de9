// The colour-matrix kernels.
#include "kit/stat/color_kernels.h"

#include <xmmintrin.h>

#include <cmath>
#include <limits>

#include "kit_test.h"

namespace {

// The first row makes ties, the second saturates, the third shows the order of the additions.
constexpr float matrix[3][4] = {{1, 0, 0, 0.5}, {0.5, -1.7, 1.2, -9}, {0.299, 0.587, 0.114, 0.3}};
// The same matrix turned on its side: each group holds one input's factors for the three results,
// and the last group the offsets. The fourth lane is NAN, so a kernel that let it into a result
// would fail the comparison.
constexpr ruk_color_matrix_block block = {
    {{1, 0.5, 0.299, NAN}, {0, -1.7, 0.587, NAN}, {0, 1.2, 0.114, NAN}, {0.5, -9, 0.3, NAN}}};

template <class T>
T transformed(const float (&m)[4], float a, float b, float c) {
  const float sum = (m[3] + m[0] * a) + (m[2] * c + m[1] * b);
  if (std::is_same_v<T, float>) return sum;
  using range = std::numeric_limits<T>;
  return T(std::lrint(std::clamp<float>(sum, range::lowest(), range::max())));
}

// Pixels with a stride of 1 lie in three planes, the rows of an image.
template <class T, class Kernel>
void check(int stride, Kernel kernel) {
  dice roll;
  for (int i = 0; i < 50; i++) {
    const int width = roll.between(1, 50);
    const int planes = stride == 1 ? 3 : 1;
    const auto picture = [&] {
      test_image<T> image(roll, width * stride, planes);
      image.fill(roll, [](dice& roll) { return T(roll.any<int16_t>()); });
      return image;
    };
    test_image<T> images[] = {picture(), picture()};
    const test_image<T> source = images[0];
    // Even rounds work in place, odd ones write to a second picture; hence the copies of both
    // source and destination, taken before the kernel runs.
    test_image<T>& dst = images[i % 2];
    const test_image<T> before = dst;
    // The kernel's width counts elements, not pixels: 10 pixels with a stride of 4 pass 40.
    kernel(images[0], dst, width * stride);
    for (int x = 0; x < width; x++) {
      const auto channel = [=](const test_image<T>& image, int k) {
        return stride == 1 ? image.at(x, k) : image.at(x * stride + k, 0);
      };
      const T pixel[] = {channel(source, 0), channel(source, 1), channel(source, 2)};
      for (int k = 0; k < 3; k++) {
        ASSERT_EQ(channel(dst, k), transformed<T>(matrix[k], pixel[0], pixel[1], pixel[2]));
      }
      if (stride == 4) {
        // The fourth element must keep what the destination held, not take the source's.
        ASSERT_EQ(channel(dst, 3), channel(before, 3));
      }
    }
    ASSERT_TRUE(dst.surroundings_are_untouched());
  }
}

template <class T>
void transforms_planes(color_planes_kernel<T>* kernel) {
  check<T>(1, [=](test_image<T>& src, test_image<T>& dst, int width) {
    // How far the second and third planes lie from the first, in bytes, for the source and then
    // the destination; the planes are neighbouring rows, so one and two steps.
    const ruk_plane_offsets offsets = {src.step(), 2 * src.step(), dst.step(), 2 * dst.step()};
    kernel(src.data(), dst.data(), &offsets, width, &block);
  });
}

template <class T>
void transforms_pixels(int stride, color_pixels_kernel<T>* kernel) {
  check<T>(stride, [=](test_image<T>& src, test_image<T>& dst, int width) {
    kernel(src.data(), dst.data(), width, &block);
  });
}

KERNEL_TEST(kit_color, kernels_apply_a_matrix_to_each_pixel) {
  transforms_planes(ruk_color_matrix32f_8u_p3_kernel);
  transforms_planes(ruk_color_matrix32f_16u_p3_kernel);
  transforms_planes(ruk_color_matrix32f_32f_p3_kernel);
  transforms_pixels(3, ruk_color_matrix32f_8u_c3_kernel);
  transforms_pixels(4, ruk_color_matrix32f_8u_ac4_kernel);
  transforms_pixels(3, ruk_color_matrix32f_16u_c3_kernel);
  transforms_pixels(4, ruk_color_matrix32f_16u_ac4_kernel);
  transforms_pixels(3, ruk_color_matrix32f_16s_c3_kernel);
  transforms_pixels(4, ruk_color_matrix32f_16s_ac4_kernel);
  transforms_pixels(3, ruk_color_matrix32f_32f_c3_kernel);
  transforms_pixels(4, ruk_color_matrix32f_32f_ac4_kernel);
  transforms_pixels(3, ruk_color_matrix32f_16s_c3_kernel_simple);
  transforms_pixels(3, ruk_color_matrix32f_32f_c3_kernel_aligned);
  transforms_pixels(3, ruk_color_matrix32f_32f_c3_kernel_nt);
}

KERNEL_TEST(kit_color, kernels_add_in_pairs) {
  const ruk_color_matrix_block ones = {{{1, 1, 1}, {1, 1, 1}, {1, 1, 1}, {1, 1, 1}}};
  // In pairs, 1 + 1 and -16777216 + 16777216 give 2 + 0. Adding the first two channels first would
  // lose the 1, since a float cannot hold 16777217, and the end would be 1.
  float pixel[] = {1, 16777216, -16777216};
  ruk_color_matrix32f_32f_c3_kernel(pixel, pixel, 3, &ones);
  EXPECT_EQ(pixel[0], 2);
}

// The offset of a channel, as the kernel stores it.
template <class T>
int stored(color_pixels_kernel<T>* kernel, float sum) {
  // All factors are 0, so the pixel drops out and the first channel is the given sum alone.
  const ruk_color_matrix_block offsets = {{{}, {}, {}, {sum}}};
  T pixel[3] = {};
  kernel(pixel, pixel, 3, &offsets);
  return pixel[0];
}

// 3e9 does not fit in a signed 32-bit integer, so a kernel that converted before it clamped would
// no longer know on which side the value lay. NAN ends at the upper limit, with either sign. The
// last case follows the caller's rounding mode, unlike ruk_color_matrix32f_16s_p3 in
// kit_color.cpp.
KERNEL_TEST(kit_color, kernels_saturate_before_they_round) {
  EXPECT_EQ(stored(ruk_color_matrix32f_8u_c3_kernel, 127.5), 128);
  EXPECT_EQ(stored(ruk_color_matrix32f_8u_c3_kernel, 128.5), 128);
  EXPECT_EQ(stored(ruk_color_matrix32f_8u_c3_kernel, 3e9), 255);
  EXPECT_EQ(stored(ruk_color_matrix32f_8u_c3_kernel, NAN), 255);
  EXPECT_EQ(stored(ruk_color_matrix32f_16u_c3_kernel, -3e9), 0);
  EXPECT_EQ(stored(ruk_color_matrix32f_16u_c3_kernel, NAN), 65535);
  EXPECT_EQ(stored(ruk_color_matrix32f_16s_c3_kernel, 32767.5), 32767);
  EXPECT_EQ(stored(ruk_color_matrix32f_16s_c3_kernel, -NAN), 32767);
  _MM_SET_ROUNDING_MODE(_MM_ROUND_UP);
  EXPECT_EQ(stored(ruk_color_matrix32f_8u_c3_kernel, 128.1), 129);
  _MM_SET_ROUNDING_MODE(_MM_ROUND_NEAREST);
}

}  // namespace

// Copies, fills and borders.
#include <algorithm>
#include <array>
#include <cmath>

#include "kit/core/move_kernels.h"
#include "kit_test.h"

namespace {

// Holds the functions that copy, fill, pack and surround images to simple loops over the same
// pixels. Each helper template takes the function under test, draws random sizes and contents,
// runs it at every level and then checks two things: the pixels inside the roi and the untouched
// memory around it. Functions of other shapes are wrapped in lambdas until they fit a helper.
// Fixed tables and small arrays cover what random images don't reach: odd steps, order of checks,
// and sizes near overflow.
template <class T, class Function>
void copies(Function copy) {
  at_every_level([&](ruk_cpu_column) {
    dice roll;
    for (int i = 0; i < 200; i++) {
      // The first half stays narrow, where a row may be shorter than one vector, and the second
      // half goes up to 700 for the long loops.
      const ruk_size roi = {roll.between(1, i < 100 ? 20 : 700), roll.between(1, 9)};
      test_image<T> src(roll, roi.width, roi.height);
      test_image<T> dst(roll, roi.width, roi.height);
      ASSERT_EQ(copy(src.data(), src.step(), dst.data(), dst.step(), roi), rukStsNoErr);
      for (int y = 0; y < roi.height; y++) {
        // Bytes are compared because random floats may be NAN, which would differ from its own
        // exact copy.
        ASSERT_EQ(std::memcmp(dst.row(y), src.row(y), roi.width * sizeof(T)), 0);
      }
      ASSERT_TRUE(dst.surroundings_are_untouched());
    }
  });
}

TEST(kit_move, copies_images) {
  copies<uint8_t>(ruk_copy_8u_c1);
  copies<uint16_t>(ruk_copy_16u_c1);
  copies<int32_t>(ruk_copy_32s_c1);
  copies<float>(ruk_copy_32f_c1);
}

TEST(kit_move, uses_any_step_as_passed) {
  at_every_level([](ruk_cpu_column) {
    const uint8_t interleaved[] = {1, 2, 3, 4, 5, 6};
    uint8_t picked[3];
    // Three rows of one pixel at a step of 2 pick every other byte: 1, 3, 5.
    EXPECT_EQ(ruk_copy_8u_c1(interleaved, 2, picked, 1, {1, 3}), rukStsNoErr);
    EXPECT_EQ(std::vector(picked, picked + 3), (std::vector<uint8_t>{1, 3, 5}));
    // Starting at the last of these with a step of -2 walks back through them, so a negative step
    // must not be refused or taken for a large unsigned one.
    EXPECT_EQ(ruk_copy_8u_c1(interleaved + 4, -2, picked, 1, {1, 3}), rukStsNoErr);
    EXPECT_EQ(std::vector(picked, picked + 3), (std::vector<uint8_t>{5, 3, 1}));
  });
}

template <class T, class Function>
void fills(Function set) {
  at_every_level([&](ruk_cpu_column) {
    dice roll;
    for (int i = 0; i < 100; i++) {
      const ruk_size roi = {roll.between(1, 300), roll.between(1, 9)};
      test_image<T> dst(roll, roi.width, roi.height);
      const T value = roll.any<T>();
      ASSERT_EQ(set(value, dst.data(), dst.step(), roi), rukStsNoErr);
      for (int y = 0; y < roi.height; y++) {
        for (int x = 0; x < roi.width; x++) {
          const T found = dst.at(x, y);
          // Any bit pattern may come from the dice, so a float fill is compared as bytes too.
          ASSERT_EQ(std::memcmp(&found, &value, sizeof value), 0);
        }
      }
      ASSERT_TRUE(dst.surroundings_are_untouched());
    }
  });
}

TEST(kit_move, fills_images) {
  fills<uint8_t>(ruk_set_8u_c1);
  fills<uint16_t>(ruk_set_16u_c1);
  fills<int16_t>(ruk_set_16s_c1);
  fills<float>(ruk_set_32f_c1);
}

TEST(kit_move, fills_and_copies_vectors) {
  at_every_level([](ruk_cpu_column) {
    for (int length : {1, 7, 8, 63, 64, 65, 1000}) {
      // One element more than is filled. A count of exactly `length` then shows both that all were
      // written and that the one behind them was left alone.
      std::vector<uint8_t> bytes(length + 1, 1);
      EXPECT_EQ(ruk_set_8u(9, bytes.data(), length), rukStsNoErr);
      EXPECT_EQ(std::count(bytes.begin(), bytes.end(), 9), length);
      std::vector<double> numbers(length + 1, 1);
      EXPECT_EQ(ruk_set_64f(0.5, numbers.data(), length), rukStsNoErr);
      EXPECT_EQ(std::count(numbers.begin(), numbers.end(), 0.5), length);
      std::vector<int32_t> from(length, -3), to(length + 1, 1);
      EXPECT_EQ(ruk_copy_32s(from.data(), to.data(), length), rukStsNoErr);
      EXPECT_EQ(std::count(to.begin(), to.end(), -3), length);
      EXPECT_EQ(ruk_set_32s(5, to.data(), length), rukStsNoErr);
      EXPECT_EQ(std::count(to.begin(), to.end(), 5), length);
      std::vector<float> zeros(length + 1, 1), copied(length + 1, 1);
      // -0.f equals zero but isn't all zero bits, so a fill that takes a shortcut for zero would
      // lose the sign. Only signbit can tell.
      EXPECT_EQ(ruk_set_32f(-0.f, zeros.data(), length), rukStsNoErr);
      EXPECT_EQ(ruk_copy_32f(zeros.data(), copied.data(), length), rukStsNoErr);
      EXPECT_EQ(std::ranges::count_if(copied, [](float x) { return std::signbit(x); }), length);
    }
    uint8_t byte = 0;
    // Both arguments are bad in this call, and the pointer is reported before the length.
    EXPECT_EQ(ruk_set_8u(1, nullptr, 0), rukStsNullPtrErr);
    EXPECT_EQ(ruk_set_8u(1, &byte, 0), rukStsSizeErr);
    EXPECT_EQ(ruk_copy_8u(&byte, nullptr, -1), rukStsNullPtrErr);
    EXPECT_EQ(ruk_copy_8u(&byte, &byte, 0), rukStsSizeErr);
  });
}

template <class T, class Function>
void packs(Function pack) {
  at_every_level([&](ruk_cpu_column) {
    dice roll;
    for (int i = 0; i < 100; i++) {
      const ruk_size roi = {roll.between(1, 100), roll.between(1, 9)};
      test_image<T> src(roll, roi.width, 3 * roi.height);  // the planes one below the other
      test_image<T> dst(roll, 3 * roi.width, roi.height);
      const T* planes[3] = {};
      // The array is there but its three pointers are null. They are checked before the roi, whose
      // width of 0 would be an error as well.
      EXPECT_EQ(pack(planes, src.step(), dst.data(), dst.step(), {0, 1}), rukStsNullPtrErr);
      for (int c = 0; c < 3; c++) planes[c] = src.row(c * roi.height);
      ASSERT_EQ(pack(planes, src.step(), dst.data(), dst.step(), roi), rukStsNoErr);
      for (int y = 0; y < roi.height; y++) {
        for (int x = 0; x < 3 * roi.width; x++) {
          // Element x belongs to pixel x / 3 of plane x % 3. With planes 5 rows high, element 7 of
          // row 2 comes from pixel 2 of plane 1, which is row 2 + 5 = 7 of the stacked source.
          ASSERT_EQ(dst.at(x, y), src.at(x / 3, y + x % 3 * roi.height));
        }
      }
      ASSERT_TRUE(dst.surroundings_are_untouched());
    }
  });
}

TEST(kit_move, packs_three_planes) {
  packs<uint8_t>(ruk_copy_8u_p3c3);
  packs<int16_t>(ruk_copy_16s_p3c3);
}

TEST(kit_move, fills_three_channels) {
  at_every_level([](ruk_cpu_column) {
    // From the second byte on these are 01 00, 02 00 and 03 00, read as 1, 2 and 3. The string's
    // closing zero serves as the last high byte, so the array must keep it.
    alignas(uint16_t) const char bytes[] = "\0\1\0\2\0\3";
    const auto* const value = reinterpret_cast<const uint16_t*>(bytes + 1);  // at an odd address
    // 21 elements make up seven pixels, 42 bytes; the last one must stay 9.
    std::vector<uint16_t> image(22, 9);
    EXPECT_EQ(ruk_set_16u_c3(value, image.data(), 42, {7, 1}), rukStsNoErr);
    for (int i = 0; i < 21; i++) EXPECT_EQ(image[i], 1 + i % 3);
    EXPECT_EQ(image[21], 9);
    EXPECT_EQ(ruk_set_16u_c3(nullptr, image.data(), 42, {0, 1}), rukStsNullPtrErr);
  });
}

// Where the source of a border copy lies: apart, or in its columns of the destination and so many
// rows below its place.
constexpr int apart = -1;

// Builds a source, lets `copy` put a border around it and compares each pixel with the nearest
// source pixel or, for a constant border, with `value`. The source may lie inside the destination,
// where the function overwrites it as it goes. The expected pixels therefore come from `src`,
// which stays as it was.
template <class T, class Function>
void surrounds(Function copy, bool constant) {
  at_every_level([&](ruk_cpu_column) {
    dice roll;
    for (int i = 0; i < 400; i++) {
      const ruk_size inner = {roll.between(1, 40), roll.between(1, 9)};
      const int top = roll.between(0, 5), left = roll.between(0, 20);
      const ruk_size outer = {inner.width + left + roll.between(0, 20),
                              inner.height + top + roll.between(0, 5)};
      const int rows_below = roll.between(apart, 3);
      test_image<T> src(roll, inner.width, inner.height);
      // Three rows more than the result needs, so that a source placed up to three rows too low
      // still lies within the image.
      test_image<T> dst(roll, outer.width, outer.height + 3);
      const T value = roll.any<T>();
      const T* from = src.data();
      int from_step = src.step();
      if (rows_below != apart) {
        from = dst.row(top + rows_below) + left;
        from_step = dst.step();
        for (int y = 0; y < inner.height; y++) {
          std::memcpy(dst.row(top + rows_below + y) + left, src.row(y), inner.width * sizeof(T));
        }
      }
      T* to = dst.data();
      // The form in place names the source's first pixel twice.
      if (rows_below == 0 && !constant) to = dst.row(top) + left;
      ASSERT_EQ(copy(from, from_step, inner, to, dst.step(), outer, top, left, value), rukStsNoErr);
      for (int y = 0; y < outer.height; y++) {
        for (int x = 0; x < outer.width; x++) {
          // Clamping finds the nearest source pixel. With left = 3 and a source 4 wide, x = 0
          // gives column 0, x = 5 gives 2 and x = 9 gives 3.
          const int source_x = std::clamp(x - left, 0, inner.width - 1);
          const int source_y = std::clamp(y - top, 0, inner.height - 1);
          // A place is inside just when clamping changed neither coordinate.
          const bool inside = source_x == x - left && source_y == y - top;
          const T expected = constant && !inside ? value : src.at(source_x, source_y);
          ASSERT_EQ(dst.at(x, y), expected) << x << ", " << y;
        }
      }
      ASSERT_TRUE(dst.surroundings_are_untouched());
    }
  });
}

TEST(kit_move, surrounds_images) {
  // The replicating functions take no border value, so this wraps them to accept one and drop it,
  // which lets `surrounds` call both kinds alike.
  const auto replicated = [](auto copy) {
    return
        [=](auto src, int srcStep, ruk_size srcRoi, auto dst, int dstStep, ruk_size dstRoi, int top,
            int left, auto) { return copy(src, srcStep, srcRoi, dst, dstStep, dstRoi, top, left); };
  };
  surrounds<uint8_t>(replicated(ruk_copy_replicate_border_8u_c1), false);
  surrounds<uint16_t>(replicated(ruk_copy_replicate_border_16u_c1), false);
  surrounds<int16_t>(replicated(ruk_copy_replicate_border_16s_c1), false);
  surrounds<uint8_t>(ruk_copy_const_border_8u_c1, true);
  surrounds<uint16_t>(ruk_copy_const_border_16u_c1, true);
  surrounds<int16_t>(ruk_copy_const_border_16s_c1, true);
}

template <size_t Channels>
void surrounds_pixels(border_kernel* copy) {
  using whole = std::array<uint8_t, Channels>;
  // A whole pixel acts as the single element of `surrounds`, so its coordinates count pixels and a
  // comparison covers all channels. The kernel gets plain byte pointers and returns nothing, hence
  // the fixed status.
  const auto checked = [=](const whole* src, int srcStep, ruk_size srcRoi, whole* dst, int dstStep,
                           ruk_size dstRoi, int top, int left, const whole& value) {
    copy(src->data(), srcStep, srcRoi.width, srcRoi.height, dst->data(), dstStep, dstRoi.width,
         dstRoi.height, top, left, value.data());
    return rukStsNoErr;
  };
  surrounds<whole>(checked, true);
}

KERNEL_TEST(kit_move, kernels_surround_pixels_of_several_channels) {
  surrounds_pixels<3>(ruk_copy_const_border_8u_c3_kernel);
  surrounds_pixels<4>(ruk_copy_const_border_8u_c4_kernel);
}

TEST(kit_move, refuses_borders_that_do_not_fit) {
  uint8_t src[16] = {}, dst[64] = {};
  // Pointers come before steps and steps before sizes: a source step of 0 wins over a width of 0.
  // A left border of 5 fails since 5 + 4 exceeds 8. With INT32_MAX the same sum would overflow an
  // int, so the function has to compare without it.
  const struct {
    const uint8_t* src;
    int srcStep;
    ruk_size srcRoi;
    uint8_t* dst;
    int dstStep;
    ruk_size dstRoi;
    int top, left;
    ruk_status status;
  } calls[] = {
      {nullptr, 4, {4, 4}, dst, 8, {8, 8}, 1, 1, rukStsNullPtrErr},
      {nullptr, 4, {4, 4}, nullptr, 8, {8, 8}, 1, 1, rukStsNullPtrErr},
      {src, 0, {0, 4}, dst, 8, {8, 8}, 1, 1, rukStsStepErr},
      {src, 4, {4, 4}, dst, -8, {8, 8}, 1, 1, rukStsStepErr},
      {dst, 0, {4, 4}, dst, 8, {4, 4}, 0, 0, rukStsNoErr},  // in place its step plays no part
      {src, 4, {0, 4}, dst, 8, {8, 8}, 1, 1, rukStsSizeErr},
      {src, 4, {4, 4}, dst, 8, {8, 8}, -1, 1, rukStsSizeErr},
      {src, 4, {4, 4}, dst, 8, {8, 8}, 1, 5, rukStsSizeErr},
      {src, 4, {4, 4}, dst, 8, {8, 8}, INT32_MAX, 1, rukStsSizeErr},
      {src, 4, {4, 4}, dst, 8, {8, 8}, 1, INT32_MAX, rukStsSizeErr},
  };
  at_every_level([&](ruk_cpu_column) {
    for (const auto& c : calls) {
      EXPECT_EQ(ruk_copy_replicate_border_8u_c1(c.src, c.srcStep, c.srcRoi, c.dst, c.dstStep,
                                                c.dstRoi, c.top, c.left),
                c.status);
    }
  });
}

// Some levels write this much past the caches.
TEST(kit_move, moves_large_images) {
  constexpr ruk_size roi = {1500, 1000};
  at_every_level([&](ruk_cpu_column) {
    dice roll;
    test_image<uint8_t> src(roll, roi.width, roi.height);
    test_image<uint8_t> copy(roll, roi.width, roi.height);
    test_image<uint8_t> packed(roll, 3 * roi.width, roi.height);
    EXPECT_EQ(ruk_copy_8u_c1(src.data(), src.step(), copy.data(), copy.step(), roi), rukStsNoErr);
    // All three planes are the same image, so each source pixel must appear three times in a row
    // in the packed one.
    const uint8_t* const planes[3] = {src.data(), src.data(), src.data()};
    EXPECT_EQ(ruk_copy_8u_p3c3(planes, src.step(), packed.data(), packed.step(), roi), rukStsNoErr);
    for (int y = 0; y < roi.height; y++) {
      ASSERT_EQ(std::memcmp(copy.row(y), src.row(y), roi.width), 0);
      for (int x = 0; x < 3 * roi.width; x++) ASSERT_EQ(packed.at(x, y), src.at(x / 3, y));
    }
    EXPECT_TRUE(copy.surroundings_are_untouched());
    EXPECT_TRUE(packed.surroundings_are_untouched());
  });
}

}  // namespace

// The minimum filter.
#include <algorithm>
#include <cmath>

#include "kit/filter/minimum_kernels.h"
#include "kit_test.h"

namespace {

// Holds the minimum filter to a direct search through every pixel under the mask. The public
// functions run on random images at every level, from one image to another and in place, and then
// on odd steps and bad arguments. The kernels are tested in the pair they work in: the row kernel
// writes the minima along each source row into a ring, and the column kernel takes the least down
// the ring. So an error in either shows in the same final row.
template <class T>
T least_under(const test_image<T>& image, ruk_point corner, ruk_size mask) {
  T least = image.at(corner.x, corner.y);
  for (int y = 0; y < mask.height; y++) {
    for (int x = 0; x < mask.width; x++)
      least = std::min(least, image.at(corner.x + x, corner.y + y));
  }
  return least;
}

template <class T, class Filter>
void finds_the_least(Filter filter) {
  dice roll;
  // HasFailure ends the rounds early, because an ASSERT inside a lambda or helper returns from
  // that function alone and would let this loop go on.
  for (int i = 0; i < 200 && !testing::Test::HasFailure(); i++) {
    const ruk_size roi = {roll.between(1, i % 4 == 0 ? 300 : 40), roll.between(1, 12)};
    const int longest = i % 3 == 0 ? 12 : 3;
    const ruk_size mask = {roll.between(1, longest), roll.between(1, longest)};
    const ruk_point anchor = {roll.between(0, mask.width - 1), roll.between(0, mask.height - 1)};
    test_image<T> src(roll, roi.width, roi.height, longest, sizeof(T));
    test_image<T> dst(roll, roi.width, roi.height, 0, sizeof(T));
    std::vector<T> expected;
    for (int y = 0; y < roi.height; y++) {
      for (int x = 0; x < roi.width; x++) {
        // For a mask 12 wide with its anchor at 11, the pixel at x = 0 starts its search at x =
        // -11, so the source must have pixels outside the roi too.
        expected.push_back(least_under(src, {x - anchor.x, y - anchor.y}, mask));
      }
    }
    const auto gives_expected = [&](test_image<T>& from, test_image<T>& to) {
      ASSERT_EQ(filter(from.data(), from.step(), to.data(), to.step(), roi, mask, anchor),
                rukStsNoErr);
      for (int y = 0; y < roi.height; y++) {
        ASSERT_TRUE(std::equal(to.row(y), to.row(y) + roi.width, &expected[y * roi.width])) << y;
      }
      ASSERT_TRUE(to.surroundings_are_untouched());
    };
    at_every_level([&](ruk_cpu_column) {
      test_image<T> apart = dst;
      gives_expected(src, apart);
      // A fresh copy for each level, since the filter overwrites its own source here. It has to
      // keep what later rows still need from rows it has already replaced.
      test_image<T> in_place = src;
      gives_expected(in_place, in_place);
    });
  }
}

TEST(kit_minimum, finds_the_least_under_the_mask) {
  finds_the_least<uint8_t>(ruk_filter_min_8u_c1);
  finds_the_least<uint16_t>(ruk_filter_min_16u_c1);
}

TEST(kit_minimum, cuts_odd_steps_unless_it_copies) {
  using image = std::vector<uint16_t>;
  const image src = {0x0605, 0x0403, 0x0201};
  at_every_level([&](ruk_cpu_column) {
    image dst(3);
    // In memory the bytes are 05 06 03 04 01 02. A step of 3 is cut to 2, so the rows are 0605,
    // 0403 and 0201, and the two minima are 0403 and 0201.
    EXPECT_EQ(ruk_filter_min_16u_c1(src.data(), 3, dst.data(), 3, {1, 2}, {1, 2}, {0, 0}),
              rukStsNoErr);
    EXPECT_EQ(dst, (image{0x0403, 0x0201, 0}));
    // A mask of one pixel only copies, and the step of 3 then counts in full: the second row
    // starts at byte 3, where 04 01 reads as 0104.
    EXPECT_EQ(ruk_filter_min_16u_c1(src.data(), 3, dst.data(), 2, {1, 2}, {1, 1}, {0, 0}),
              rukStsNoErr);
    EXPECT_EQ(dst, (image{0x0605, 0x0104, 0}));
  });
}

TEST(kit_minimum, checks_in_order) {
  uint8_t image[4] = {};
  // Most rows hold more than one fault, and the status tells which check comes first: pointers,
  // roi, steps, mask, anchor. A mask of height 0 leaves no valid anchor either, yet the mask is
  // what gets reported.
  const struct {
    uint8_t* dst;
    int step;
    ruk_size roi, mask;
    ruk_point anchor;
    ruk_status status;
  } calls[] = {
      {nullptr, 2, {1, 0}, {2, 2}, {0, 0}, rukStsNullPtrErr},
      {image, 0, {1, 0}, {2, 2}, {0, 0}, rukStsSizeErr},
      {image, 0, {1, 1}, {0, 2}, {0, 0}, rukStsStepErr},
      {image, 2, {1, 1}, {2, 0}, {0, 0}, rukStsMaskSizeErr},
      {image, 2, {1, 1}, {2, 2}, {2, 0}, rukStsAnchorErr},
      {image, 2, {1, 1}, {2, 2}, {0, -1}, rukStsAnchorErr},
      {image, 2, {1 << 20, 1}, {1, (1 << 12) + 1}, {0, 0}, rukStsMemAllocErr},  // a ring over 4 GB
  };
  at_every_level([&](ruk_cpu_column) {
    for (const auto& c : calls) {
      EXPECT_EQ(ruk_filter_min_8u_c1(image, c.step, c.dst, 2, c.roi, c.mask, c.anchor), c.status);
    }
    const without_memory exhausted;
    EXPECT_EQ(ruk_filter_min_8u_c1(image, 2, image, 2, {1, 1}, {2, 2}, {0, 0}), rukStsMemAllocErr);
    // A mask of one pixel needs no ring, so it succeeds even when memory is exhausted.
    EXPECT_EQ(ruk_filter_min_8u_c1(image, 2, image, 2, {1, 1}, {1, 1}, {0, 0}), rukStsNoErr);
  });
}

// Every row of the result from a ring that is filled anew.
template <class T>
void kernels_find_the_least(minimum_row<T>* along, minimum_column<T>* down,
                            minimum_column<T>* down_ac4) {
  dice roll;
  for (int i = 0; i < 200; i++) {
    const int channels = std::array{1, 3, 4}[i % 3];
    // Rounds 2, 8, 14 and so on: half of those with four channels, so both column kernels see such
    // rows.
    const bool keeps_alpha = i % 6 == 2;
    const ruk_size mask = {roll.between(1, 4), roll.between(1, 4)};
    const int width = roll.between(1, 20);
    const int length = width * channels;
    // Rounded up to a multiple of 16 elements: a length of 20 gives 35 / 16 * 16 = 32.
    const int ring_stride = (length + 15) / 16 * 16;
    // The last pixel's mask reaches past the row. Five pixels of three channels under a mask 4
    // wide read 15 + 9 = 24 elements.
    const int read = length + (mask.width - 1) * channels;
    std::vector<T> src(read * mask.height), ring(ring_stride * mask.height);
    for (T& value : src) value = T(roll.between(-9, 9));
    for (int y = 0; y < mask.height; y++) {
      along(&src[y * read], &ring[y * ring_stride], length, mask.width * channels, channels);
    }
    test_image<T> dst(roll, length, 1);
    const test_image<T> before = dst;
    (keeps_alpha ? down_ac4 : down)(ring.data(), ring_stride, dst.data(),
                                    keeps_alpha ? width : length, mask.height);
    for (int x = 0; x < length; x++) {
      T expected = src[x];
      for (int y = 0; y < mask.height; y++) {
        for (int k = 0; k < mask.width; k++) {
          expected = std::min(expected, src[y * read + x + k * channels]);
        }
      }
      // The fourth channel must keep what the destination held before the call.
      if (keeps_alpha && x % 4 == 3) expected = before.at(x, 0);
      const T found = dst.at(x, 0);
      ASSERT_EQ(std::memcmp(&found, &expected, sizeof found), 0) << x << " of " << length;
    }
    ASSERT_TRUE(dst.surroundings_are_untouched());
  }
}

KERNEL_TEST(kit_minimum, kernels_find_the_least) {
  kernels_find_the_least<int16_t>(ruk_filter_min_row_16s, ruk_filter_min_column_16s,
                                  ruk_filter_min_column_16s_ac4);
  kernels_find_the_least<float>(ruk_filter_min_row_32f, ruk_filter_min_column_32f,
                                ruk_filter_min_column_32f_ac4);
}

KERNEL_TEST(kit_minimum, kernels_keep_the_last_of_floats_without_an_order) {
  // Of two values that are equal or have no order, the later one stays. In {1, NAN, 5} the NAN
  // replaces 1 and then 5 replaces the NAN; in {1, 5, NAN} the NAN comes last and remains.
  const struct {
    float window[3];
    float least;
  } rows[] = {{{1, NAN, 5}, 5}, {{1, 5, NAN}, NAN}, {{1, 0.0, -0.0}, -0.0}, {{1, -0.0, 0.0}, 0.0}};
  for (const auto& [window, expected] : rows) {
    float along, down, down_ac4[4];
    // Three ring rows of stride 4, since the ac4 kernel works on whole pixels of four channels.
    // Only the first channel carries the window.
    const float ring[12] = {window[0], 0, 0, 0, window[1], 0, 0, 0, window[2]};
    ruk_filter_min_row_32f(window, &along, 1, 3, 1);
    ruk_filter_min_column_32f(ring, 4, &down, 1, 3);
    ruk_filter_min_column_32f_ac4(ring, 4, down_ac4, 1, 3);
    for (float found : {along, down, down_ac4[0]}) {
      // Compared as bytes, because a NAN differs from itself and -0.0 equals 0.0.
      EXPECT_EQ(std::memcmp(&found, &expected, sizeof found), 0) << found;
    }
  }
}

}  // namespace

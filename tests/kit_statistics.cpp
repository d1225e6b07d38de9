// Extremes, sums, means and norms of images.
#include <sys/mman.h>

#include <cmath>

#include "kit_test.h"

namespace {

// The reference for the fast functions. It starts from the pixel at (0, 0), so the region must not
// be empty, and least has to stay declared before greatest, which copies it. The sums are exact,
// as a few hundred 16-bit integers stay far below 2^53.
template <class T>
struct plain {
  T least, greatest;
  double sum = 0;

  plain(const test_image<T>& image, ruk_size roi) : least(image.at(0, 0)), greatest(least) {
    for (int y = 0; y < roi.height; y++) {
      for (int x = 0; x < roi.width; x++) {
        least = std::min(least, image.at(x, y));
        greatest = std::max(greatest, image.at(x, y));
        sum += image.at(x, y);
      }
    }
  }
};

// Runs body(image, roi) at every level, on random images with a few rows of any length.
template <class T, class Body>
void with_images(Body body) {
  at_every_level([&](ruk_cpu_column) {
    dice roll;
    for (int i = 0; i < 60; i++) {
      const ruk_size roi = {roll.between(1, 150), roll.between(1, 3)};
      body(test_image<T>(roll, roi.width, roi.height), roi);
    }
  });
}

// What a function of an image stores.
template <class Result, class T>
Result of(auto function, test_image<T>& image, ruk_size roi) {
  // The caller names Result, since it cannot be deduced from `auto function`. A failed status is
  // reported without stopping, because the ASSERT macros need a function that returns void.
  Result result;
  EXPECT_EQ(function(image.data(), image.step(), roi, &result), rukStsNoErr);
  return result;
}

TEST(kit_statistics, agree_with_a_plain_scan) {
  with_images<uint8_t>([](auto image, ruk_size roi) {
    const plain expected(image, roi);
    EXPECT_EQ(of<uint8_t>(ruk_max_8u_c1, image, roi), expected.greatest);
    EXPECT_EQ(of<double>(ruk_sum_8u_c1, image, roi), expected.sum);
  });
  with_images<uint16_t>([](auto image, ruk_size roi) {
    const plain expected(image, roi);
    EXPECT_EQ(of<uint16_t>(ruk_max_16u_c1, image, roi), expected.greatest);
    EXPECT_EQ(of<double>(ruk_sum_16u_c1, image, roi), expected.sum);
  });
  with_images<int16_t>([](auto image, ruk_size roi) {
    const plain expected(image, roi);
    EXPECT_EQ(of<int16_t>(ruk_min_16s_c1, image, roi), expected.least);
    EXPECT_EQ(of<int16_t>(ruk_max_16s_c1, image, roi), expected.greatest);
    // Compared exactly: the sum is a whole number without error, so one division of it by the
    // pixel count must give the same double.
    EXPECT_EQ(of<double>(ruk_mean_16s_c1, image, roi), expected.sum / (roi.width * roi.height));
  });
}

// Nothing is greater than white, so no row behind it is read: here, none could be.
TEST(kit_statistics, stop_at_the_greatest_value_there_is) {
  // mprotect works on whole pages, so the border between readable and forbidden memory has to fall
  // on a multiple of the page size.
  constexpr int page = 4096;
  void* const memory =
      mmap(nullptr, 2 * page, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  ASSERT_NE(memory, MAP_FAILED);
  const auto end = static_cast<uint8_t*>(memory) + page;
  ASSERT_EQ(mprotect(end, page, PROT_NONE), 0);
  at_every_level([&](ruk_cpu_column) {
    for (const int width : {page, 100}) {
      for (const int gap : {0, 7}) {
        // The first row ends where the forbidden page begins, so the second and third rows lie in
        // it and reading them would crash. With a gap of 0 the rows also follow each other without
        // padding.
        uint8_t* const image = end - width;
        image[width / 2] = 255;
        uint8_t max = 0;
        EXPECT_EQ(ruk_max_8u_c1(image, width + gap, {width, 3}, &max), rukStsNoErr);
        EXPECT_EQ(max, 255);
        // Cleared because the images overlap: the white pixel of the narrow one is byte 4046 of
        // the page, which the wide image of the next level covers too.
        image[width / 2] = 0;
      }
    }
  });
  munmap(memory, 2 * page);
}

template <class T>
void finds_the_largest_distance(auto function) {
  dice roll;
  with_images<T>([&](auto image, ruk_size roi) {
    // Has its own step, so the function must advance the two images separately.
    test_image<T> other(roll, roi.width, roi.height);
    double expected = 0, found;
    for (int y = 0; y < roi.height; y++) {
      for (int x = 0; x < roi.width; x++) {
        // The pixels are promoted to int before the subtraction, so the difference of unsigned
        // values can be negative and abs sees its true size.
        expected = std::max<double>(expected, std::abs(image.at(x, y) - other.at(x, y)));
      }
    }
    function(image.data(), image.step(), other.data(), other.step(), roi, &found);
    EXPECT_EQ(found, expected);
  });
}

TEST(kit_statistics, find_the_largest_distance) {
  finds_the_largest_distance<uint8_t>(ruk_norm_diff_inf_8u_c1);
  finds_the_largest_distance<uint16_t>(ruk_norm_diff_inf_16u_c1);
}

TEST(kit_statistics, give_the_deviation_of_a_population) {
  at_every_level([](ruk_cpu_column) {
    // With a step of 3 and two columns, 99 is padding and the pixels are 1, 2, 3 and 4. Their
    // squared distances from 2.5 add up to 5. Divided by the count, 4, that is 1.25; a sample's
    // variance would divide by 3.
    const uint8_t src[] = {1, 2, 99, 3, 4};
    double mean = 0, deviation = 0;
    EXPECT_EQ(ruk_mean_std_dev_8u_c1(src, 3, {2, 2}, &mean, &deviation), rukStsNoErr);
    EXPECT_EQ(mean, 2.5);
    EXPECT_DOUBLE_EQ(deviation, std::sqrt(1.25));
    // Either result may be null, and so may both. This call takes all five bytes as one row: 109 /
    // 5 is 21.8.
    EXPECT_EQ(ruk_mean_std_dev_8u_c1(src, 5, {5, 1}, &mean, nullptr), rukStsNoErr);
    EXPECT_EQ(mean, 21.8);
    EXPECT_EQ(ruk_mean_std_dev_8u_c1(src, 3, {1, 1}, nullptr, &deviation), rukStsNoErr);
    EXPECT_EQ(deviation, 0);
    EXPECT_EQ(ruk_mean_std_dev_8u_c1(src, 3, {1, 1}, nullptr, nullptr), rukStsNoErr);
  });
}

TEST(kit_statistics, add_more_than_32_bits_hold) {
  constexpr ruk_size roi = {300'000, 60};
  constexpr double count = 18e6;
  // A step of 0 reads this one row 60 times, so 18 million pixels need memory for 300,000. Even
  // the bytes add up to 4.59e9, more than 2^32.
  const std::vector<uint16_t> white(roi.width, UINT16_MAX);
  const std::vector<int16_t> lowest(roi.width, INT16_MIN);
  const auto* const white_bytes = reinterpret_cast<const uint8_t*>(white.data());
  at_every_level([&](ruk_cpu_column) {
    double sum, mean, deviation;
    ruk_sum_8u_c1(white_bytes, 0, roi, &sum);
    EXPECT_EQ(sum, count * 255);
    ruk_sum_16u_c1(white.data(), 0, roi, &sum);
    EXPECT_EQ(sum, count * 65535);
    ruk_mean_16s_c1(lowest.data(), 0, roi, &mean);
    EXPECT_EQ(mean, -32768);
    // This function refuses a step shorter than the row, so the trick with step 0 is replaced by a
    // single row. The squares alone add up to 300,000 * 65025, about 1.95e10.
    ruk_mean_std_dev_8u_c1(white_bytes, roi.width, {roi.width, 1}, &mean, &deviation);
    EXPECT_EQ(mean, 255);
    EXPECT_EQ(deviation, 0);
  });
#ifdef NDEBUG  // or so many pixels take half a minute
  double mean;
  // 2^31 pixels, one more than an int can count.
  ruk_mean_16s_c1(lowest.data(), 0, {1 << 16, 1 << 15}, &mean);
  EXPECT_EQ(mean, -32768);
#endif
}

TEST(kit_statistics, check_their_arguments_in_order) {
  const uint8_t byte = 1;
  const uint16_t word = 1;
  double result = 7;
  // A null result outranks the empty region.
  EXPECT_EQ(ruk_sum_8u_c1(&byte, 1, {0, 1}, nullptr), rukStsNullPtrErr);
  EXPECT_EQ(ruk_sum_8u_c1(&byte, 1, {1, -1}, &result), rukStsSizeErr);
  EXPECT_EQ(ruk_mean_16s_c1(nullptr, 1, {0, 1}, &result), rukStsNullPtrErr);
  // The two distance functions differ in order: with the same empty region and a first step of 0,
  // the one for 8 bits reports the size and the one for 16 bits the step.
  EXPECT_EQ(ruk_norm_diff_inf_8u_c1(&byte, 0, &byte, 1, {0, 1}, &result), rukStsSizeErr);
  EXPECT_EQ(ruk_norm_diff_inf_16u_c1(&word, 0, &word, 2, {0, 1}, &result), rukStsStepErr);
  EXPECT_EQ(ruk_norm_diff_inf_8u_c1(&byte, 1, &byte, 0, {1, 1}, &result), rukStsStepErr);
  EXPECT_EQ(ruk_mean_std_dev_8u_c1(&byte, 1, {2, 1}, &result, nullptr), rukStsStepErr);
  // None of the refused calls has stored a result.
  EXPECT_EQ(result, 7);
}

}  // namespace

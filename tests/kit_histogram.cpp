// Histograms: their levels, counts and checks.
#include <algorithm>
#include <cmath>

#include "kit_test.h"

namespace {

// A spec of one channel and its work buffer, of exactly the sizes asked for and at odd addresses.
class histogram {
 public:
  histogram(ruk_data_type type, float lower, float upper, int32_t count) : levels(count) {
    int32_t spec_size, buffer_size;
    EXPECT_EQ(ruk_histogram_get_buffer_size(type, {1, 1}, &count, 1, 1, &spec_size, &buffer_size),
              rukStsNoErr);
    // One spare byte in front lets spec() start at record[1].
    record.resize(1 + spec_size);
    // The work buffer starts out as junk, so a count that expected zeros in it would go wrong.
    work.resize(1 + buffer_size, 0xEE);
    // The status is kept rather than checked, because one case below expects a warning.
    status = ruk_histogram_uniform_init(type, &lower, &upper, &count, 1, spec());
    float* const channels[] = {levels.data()};
    EXPECT_EQ(ruk_histogram_get_levels(spec(), channels), rukStsNoErr);
  }

  // The address is worked out from `record` on each call, so a histogram that was moved or copied
  // still points into its own bytes.
  ruk_histogram_spec* spec() { return reinterpret_cast<ruk_histogram_spec*>(&record[1]); }
  uint8_t* buffer() { return work.data() + 1; }

  ruk_status status;
  std::vector<float> levels;

 private:
  std::vector<uint8_t> record, work;
};

TEST(kit_histogram, spaces_levels_evenly) {
  // Levels of integer types lose their fraction towards zero after the spacing is worked out. From
  // 0 to 1001 the step is 250.25, which gives 250, 500 and 750; from -10.5 to 0.9 the middle is
  // -4.8, which gives -4. Four bins over three whole values leave one bin empty, hence the
  // warning. Floats keep their fractions.
  const struct {
    ruk_data_type type;
    float lower, upper;
    std::vector<float> levels;
    ruk_status status = rukStsNoErr;
  } cases[] = {
      {ruk_16u, 0, 1001, {0, 250, 500, 750, 1001}},
      {ruk_16s, -10.5, 0.9, {-10, -4, 0}},
      {ruk_8u, 0, 3, {0, 0, 1, 2, 3}, rukStsSizeWrn},
      {ruk_32f, 0, 1.5, {0, 0.375, 0.75, 1.125, 1.5}},
      {ruk_16u, -1e10, 1e10, {-0x1p31, 0, 0x1p31}},
      {ruk_16u, NAN, 5, {-0x1p31, -0x1p31, 5}},
  };
  for (const auto& c : cases) {
    const histogram made(c.type, c.lower, c.upper, c.levels.size());
    EXPECT_EQ(made.status, c.status);
    EXPECT_EQ(made.levels, c.levels);
  }
  at_every_level([](ruk_cpu_column cpu) {
    // Level 30 of 36 lies at -40 + 30 * 28 / 35 = -16. Dropping the fraction turns a result a hair
    // above that into -15, so a tiny rounding difference moves the level by a whole number.
    EXPECT_EQ(histogram(ruk_16s, -40, -12, 36).levels[30], cpu == ruk_cpu_avx2 ? -15 : -16);
  });
}

TEST(kit_histogram, keeps_the_levels_of_each_channel) {
  const int32_t counts[] = {2, 3, 2};
  const float lower[] = {0, 10, 20};
  const float upper[] = {5, 14, 29};
  int32_t spec_size, buffer_size;
  EXPECT_EQ(ruk_histogram_get_buffer_size(ruk_16s, {1, 1}, counts, 3, 0, &spec_size, &buffer_size),
            rukStsNoErr);
  EXPECT_EQ(spec_size, 92);
  EXPECT_EQ(buffer_size, 786432);
  // Filled with ones, so that init cannot count on a zeroed record.
  std::vector<char> record(spec_size, 1);
  auto* const spec = reinterpret_cast<ruk_histogram_spec*>(record.data());
  EXPECT_EQ(ruk_histogram_uniform_init(ruk_16s, lower, upper, counts, 3, spec), rukStsNoErr);
  EXPECT_EQ(std::string(&record[12], 4), "hist");
  std::vector<float> levels(7);
  std::vector<char> room(1 + 7 * sizeof(float));
  float* const first = reinterpret_cast<float*>(&room[1]);  // at an odd address
  // The three channels take 2, 3 and 2 levels from one block, so they start at 0, 2 and 5.
  float* const channels[] = {first, first + 2, first + 5};
  EXPECT_EQ(ruk_histogram_get_levels(spec, channels), rukStsNoErr);
  // Floats at an odd address must not be read through a float pointer, so their bytes are copied
  // out.
  std::memcpy(levels.data(), first, 7 * sizeof(float));
  EXPECT_EQ(levels, (std::vector<float>{0, 5, 10, 12, 14, 20, 29}));
}

template <class T, class Function>
void counts(Function count, histogram made, ruk_size roi) {
  dice roll;
  test_image<T> src(roll, roi.width, roi.height);
  src.put(0, 0, 31);  // just below a level, where a bin index is easily rounded up
  std::vector<uint32_t> expected(made.levels.size() - 1);
  for (int y = 0; y < roi.height; y++) {
    for (int x = 0; x < roi.width; x++) {
      // Finds the first level greater than the pixel; the bin starts at the level before it. With
      // levels 0, 31 and 64 a pixel of 31 belongs to bin 1. Equal levels are passed together, so a
      // bin without width gets nothing.
      const auto above = std::ranges::upper_bound(made.levels, src.at(x, y));
      // Below the first level this wraps from -1 to a huge number, and from the last level up it
      // is at least the number of bins. The one comparison below drops both.
      const size_t bin = above - made.levels.begin() - 1;
      if (bin < expected.size()) expected[bin]++;
    }
  }
  at_every_level([&](ruk_cpu_column) {
    // The nines must be overwritten, not added to.
    std::vector<uint32_t> hist(expected.size(), 9);
    EXPECT_EQ(count(src.data(), src.step(), roi, hist.data(), made.spec(), made.buffer()),
              rukStsNoErr);
    EXPECT_EQ(hist, expected) << made.levels.front() << " to " << made.levels.back();
  });
}

TEST(kit_histogram, counts_pixels_between_levels) {
  // A single pixel is always the 31 put there by counts(); 256 by 256 makes 65536 pixels, one more
  // than 16 bits can count.
  for (ruk_size roi : {ruk_size{1, 1}, {61, 40}, {256, 256}}) {
    counts<uint8_t>(ruk_histogram_8u_c1, {ruk_8u, 0, 256, 257}, roi);
    // The step is 255 / 256, so the second level is cut to 0 and the first bin is empty.
    counts<uint8_t>(ruk_histogram_8u_c1, {ruk_8u, 0, 255, 257}, roi);
    counts<uint8_t>(ruk_histogram_8u_c1, {ruk_8u, -300, 600, 7}, roi);
    counts<uint16_t>(ruk_histogram_16u_c1, {ruk_16u, 0, 1024, 1025}, roi);
    counts<uint16_t>(ruk_histogram_16u_c1, {ruk_16u, 5000, 45000, 5}, roi);
    counts<uint16_t>(ruk_histogram_16u_c1, {ruk_16u, -7, 70000, 6}, roi);
    counts<uint16_t>(ruk_histogram_16u_c1, {ruk_16u, 31.2, 31.7, 3}, roi);  // bins without width
    counts<uint16_t>(ruk_histogram_16u_c1, {ruk_16u, -0.5, 64, 3}, roi);    // levels 0, 31 and 64
    // Beyond 32 bits, and beyond single precision.
    counts<uint16_t>(ruk_histogram_16u_c1, {ruk_16u, -2e9, 2e9, 3}, roi);
    counts<uint16_t>(ruk_histogram_16u_c1, {ruk_16u, -33554400, 32, 2}, roi);
  }
}

TEST(kit_histogram, counts_beyond_16_bits) {
  const std::vector<uint8_t> flat(300001, 7);
  histogram made(ruk_8u, 7, 8, 2);
  at_every_level([&](ruk_cpu_column) {
    // One row, one column and a block whose 299299 pixels all fall into the single bin. The width
    // serves as the step, since the pixels have no padding.
    for (ruk_size roi : {ruk_size{300001, 1}, {1, 300001}, {1001, 299}}) {
      uint32_t count;
      EXPECT_EQ(
          ruk_histogram_8u_c1(flat.data(), roi.width, roi, &count, made.spec(), made.buffer()),
          rukStsNoErr);
      EXPECT_EQ(count, uint32_t(roi.width * roi.height));
    }
  });
}

TEST(kit_histogram, checks_a_size_query_in_order) {
  // These values show later whether a refused query has written its results.
  int32_t spec_size = -1;
  int32_t buffer_size = -1;
  const auto query = [&](ruk_data_type type, int width, int32_t count, int channels) {
    return ruk_histogram_get_buffer_size(type, {width, 1}, &count, channels, 1, &spec_size,
                                         &buffer_size);
  };
  EXPECT_EQ(ruk_histogram_get_buffer_size(ruk_8s, {}, nullptr, 2, 1, &spec_size, &buffer_size),
            rukStsNullPtrErr);
  // Each query from here on mends the fault reported before it and leaves later ones in place,
  // which fixes the order of the checks.
  EXPECT_EQ(query(ruk_8s, 0, 1, 2), rukStsSizeErr);
  EXPECT_EQ(query(ruk_8s, 1, 1, 2), rukStsNumChannelsErr);
  EXPECT_EQ(query(ruk_8s, 1, 1, 1), rukStsHistoNofLevelsErr);
  // 2^29 levels of four bytes take 2^31 bytes, more than an int32_t can hold.
  EXPECT_EQ(query(ruk_8u, 1, 1 << 29, 1), rukStsSizeErr);
  EXPECT_EQ(std::pair(spec_size, buffer_size), std::pair(-1, -1));
  EXPECT_EQ(query(ruk_8s, 1, 2, 1), rukStsDataTypeErr);
  // The type is refused last, after both sizes have been written.
  EXPECT_EQ(std::pair(spec_size, buffer_size), std::pair(72, 0));
}

TEST(kit_histogram, keeps_the_old_spec_when_a_new_one_is_refused) {
  histogram made(ruk_8u, 0, 4, 5);
  const auto init = [&](ruk_data_type type, const float* bound, int32_t count, int channels) {
    // One pointer serves as both bounds, so once all else is right the range is empty and refused.
    return ruk_histogram_uniform_init(type, bound, bound, &count, channels, made.spec());
  };
  const float bound = 3;
  EXPECT_EQ(init(ruk_8s, nullptr, 1, 2), rukStsDataTypeErr);
  EXPECT_EQ(init(ruk_8u, nullptr, 1, 2), rukStsNullPtrErr);
  EXPECT_EQ(init(ruk_8u, &bound, 1, 2), rukStsNumChannelsErr);
  EXPECT_EQ(init(ruk_8u, &bound, 1, 1), rukStsHistoNofLevelsErr);
  EXPECT_EQ(init(ruk_8u, &bound, 2, 1), rukStsRangeErr);
  // Counting with the original five levels shows that no refused call has damaged the spec.
  counts<uint8_t>(ruk_histogram_8u_c1, std::move(made), {40, 40});
}

TEST(kit_histogram, checks_a_count_in_order) {
  const ruk_histogram_spec unmade = {};
  const uint16_t src = 0;
  uint32_t hist;
  uint8_t buffer;
  EXPECT_EQ(ruk_histogram_16u_c1(&src, 1, {0, 1}, &hist, &unmade, nullptr), rukStsNullPtrErr);
  EXPECT_EQ(ruk_histogram_16u_c1(&src, -1, {0, 1}, &hist, &unmade, &buffer), rukStsSizeErr);
  EXPECT_EQ(ruk_histogram_16u_c1(&src, 1, {1, 1}, &hist, &unmade, &buffer), rukStsStepErr);
  // 2^30 pixels of two bytes make a row of 2^31 bytes, which no int step can span.
  EXPECT_EQ(ruk_histogram_16u_c1(&src, 2, {1 << 30, 1}, &hist, &unmade, &buffer), rukStsStepErr);
  // Size and step are fine now, so the zeroed spec is what gets refused.
  EXPECT_EQ(ruk_histogram_16u_c1(&src, 3, {1, 1}, &hist, &unmade, &buffer), rukStsBadArgErr);
  float* const levels[1] = {};
  EXPECT_EQ(ruk_histogram_get_levels(&unmade, levels), rukStsBadArgErr);
  EXPECT_EQ(ruk_histogram_get_levels(&unmade, nullptr), rukStsNullPtrErr);
}

}  // namespace

// Histograms, their cumulative tables, clipping and matching; the matrix of words.
#include "util/histogram.h"

#include "library_test.h"
#include "ull/integer_matrix.h"

namespace {

using words = std::vector<int32_t>;
using bins = std::array<int32_t, 256>;

// With half, one sample stands for each whole 2 x 2 block, taken from its upper left pixel; an odd
// last row or column is left out.
TEST(histogram, counts_every_pixel_or_one_of_each_block) {
  dice roll;
  for (const bool half : {false, true}) {
    for (const auto [width, height] : {ruk_size{4, 2}, {37, 5}, {130, 31}}) {
      const test_plane image(roll, width, height);
      const int spacing = half ? 2 : 1;
      bins expected = {};
      for (int y = 0; y + spacing <= height; y += spacing) {
        for (int x = 0; x + spacing <= width; x += spacing) expected[image[y][x]]++;
      }
      qz_lx_hist256 counted;
      ASSERT_EQ(qz_lx_compute_histogram(image, counted, half), 0);
      EXPECT_EQ(std::to_array(counted.bins), expected);
      // The total comes from the area and not from the bins: of 37 x 5 pixels the halved count
      // takes 18 * 2 = 36 samples, but the total is 185 / 4 = 46.
      EXPECT_EQ(counted.total, width * height / (spacing * spacing));
      for (int k = 0; k <= 256; k++) ASSERT_EQ(counted.levels[k], k);
    }
  }
}

TEST(histogram, says_why_it_failed) {
  test_log log;
  dice roll;
  const test_plane image(roll, 4, 4);
  qz_lx_hist256 out;
  EXPECT_EQ(compute_histogram(image, 9, 9, out.bins, out.levels), rukStsRangeErr);
  EXPECT_EQ(log.take().size(), 1u);
  const without_memory none;
  EXPECT_EQ(qz_lx_compute_histogram(image, out), -1);
  EXPECT_EQ(qz_lx_compute_histogram(image, out, true), -1);
  // The full count fails inside compute_histogram, the halved one in its caller, so the two lines
  // name different functions.
  EXPECT_EQ(log.take(), (lines{"[QZ_LX_LOGGER:compute_histogram:] Out of memory!",
                               "[QZ_LX_LOGGER:qz_lx_compute_histogram:] Out of memory!"}));
  EXPECT_FALSE(qz_lx_histogram_alloc(10, 1024));
}

TEST(histogram, cumulative_table_of_one_value_is_a_step) {
  qz_lx_hist256 flat = {};
  // The table is built from bins and total alone, so a histogram filled by hand must set both.
  flat.bins[70] = flat.total = 1000 * 750;
  qz_lx_hist256_cdf_lut(flat);
  EXPECT_EQ(flat.bits, 8);
  EXPECT_EQ(flat.lut[69], 0);
  EXPECT_EQ(flat.lut[70], 255);
  EXPECT_EQ(flat.lut[255], 255);
}

TEST(histogram, of_16_bits_has_the_bins_asked_for) {
  const uint16_t samples[] = {0, 299, 300, 599, 600, 700, 1199, 1200};
  qz_lx_histogram wide = *qz_lx_histogram_alloc(0, 4);
  ASSERT_EQ(compute_histogram_16u({samples, 8, 4, 2}, 0, 1200, &wide.bins[0], {&wide.levels[0], 5}),
            rukStsNoErr);
  // Each entry is 1023 (10 bits) times the share of the 8 samples, rounded down: 2 / 8 gives 255.
  // The sample 1200 lies on the excluded upper bound, so the last entry is 7 / 8, or 895.
  qz_lx_histogram_cdf(wide, 10, 8);
  EXPECT_EQ(words(&wide.levels[0], &wide.levels[0] + 5), (words{0, 300, 600, 900, 1200}));
  EXPECT_EQ(words(&wide.cdf[0], &wide.cdf[0] + 4), (words{255, 511, 767, 895}));
}

TEST(histogram, tails_lose_the_same_mass) {
  bins a, b = {30, 30};
  a.fill(10);
  bins clipped = a;
  EXPECT_EQ(qz_lx_hist256_clip_tails(a, b, 0, 255), (std::array<uint8_t, 2>{0, 255}));
  EXPECT_EQ(a, clipped);

  // Cutting below bin 2 takes 60 from b but 20 from a, so a goes on to bin 6, where 6 * 10 makes
  // up the 60.
  EXPECT_EQ(qz_lx_hist256_clip_tails(a, b, 2, 253), (std::array<uint8_t, 2>{6, 253}));
  for (int bin : {0, 1, 2, 3, 4, 5, 254, 255}) clipped[bin] = 0;
  clipped[6] = 70;
  clipped[253] = 30;
  EXPECT_EQ(a, clipped);
  EXPECT_EQ(b, (bins{0, 60}));  // up to bin 2, and then all of it down again

  bins light = {1, 1}, heavy = {50};
  // The light one has 2 to give where 50 are asked for, so the cut runs up to the last bin and
  // stops there.
  EXPECT_EQ(qz_lx_hist256_clip_tails(light, heavy, 1, 255)[0], 255);
  EXPECT_EQ(light[255], 2);
}

// A tie takes the lower index, as 5 does between 4 and 6, and so do equal entries. A value above
// the whole table takes its last index, even if an equal entry comes before.
TEST(histogram, match_takes_the_first_nearest_entry_and_ends_with_the_table) {
  const struct {
    words a, b, map;
  } cases[] = {
      {{0, 5, 10}, {0, 4, 6, 10}, {0, 1, 3}},
      {{3, 3, 9}, {0, 3, 3, 9, 9}, {1, 1, 3}},
      {{4, 10, 10}, {4, 9, 9}, {0, 2, 2}},
  };
  for (const auto& [a, b, expected] : cases) {
    words map(a.size());
    qz_lx_histogram_match(a, b, map.data());
    EXPECT_EQ(map, expected);
  }
}

TEST(integer_matrix, starts_as_zeros) {
  const qz_lx_matrix matrix = *qz_lx_matrix_alloc(3, 2);
  EXPECT_EQ(matrix.stride, 3);
  EXPECT_EQ(words(&matrix.data[0], &matrix.data[0] + 6), words(6));
  // The product of two negative sides is positive, so the sides themselves have to be checked.
  EXPECT_FALSE(qz_lx_matrix_alloc(-3, -2));
}

}  // namespace

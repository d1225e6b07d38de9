// Planes of floats: their rounding, filters and resampling, against what these mean.
#include "ull/float_plane.h"

#include "library_test.h"
#include "ull/float_resample.h"

namespace {

// Samples are multiples of 1/256 from 0 to 255/256. They are exact in a float and turn into bytes
// without loss, which the resampling test relies on.
test_plane<float> random_floats(dice& roll, int width, int height) {
  test_plane<float> made(roll, width, height);
  for (int y = 0; y < height; y++) {
    std::generate_n(made[y], width, [&] { return roll.between(0, 255) / 256.0f; });
  }
  return made;
}

// Coordinates outside the image are moved to its edge, so x = -2 reads column 0.
float nearest(float_source image, int x, int y) {
  return image[std::clamp(y, 0, image.height - 1)][std::clamp(x, 0, image.width - 1)];
}

// A failed assertion leaves only this helper, at the first wrong sample; the calling test goes on.
template <class Expected>
void expect_samples(float_source image, Expected expected) {
  for (int y = 0; y < image.height; y++) {
    for (int x = 0; x < image.width; x++) {
      ASSERT_NEAR(image[y][x], expected(x, y), 1e-5) << x << ", " << y;
    }
  }
}

TEST(float_plane, quantizes_to_the_nearest_word) {
  // 1 would need the word 65536, so it is held to the largest, 65535.
  EXPECT_EQ(qz_lx_float_quantize(16, 16, 1), 65535 / 65536.0f);
  // Values are in units of 1/256. Ties go to the even neighbour, so 1.5 and 2.5 both give 2, while
  // 2.51 gives 3. Negative values and NaN give 0.
  const float cases[][2] = {{128, 128}, {1.5, 2}, {2.5, 2},  {2.51, 3},
                            {-3, 0},    {NAN, 0}, {1e9, 255}};
  for (const auto& [from, to] : cases) EXPECT_EQ(qz_lx_float_quantize(8, 8, from / 256), to / 256);
}

TEST(float_plane, filters_the_square_around_each_sample) {
  dice roll;
  for (int round = 0; round < 30; round++) {
    const test_plane src = random_floats(roll, roll.between(1, 30), roll.between(1, 30));
    const test_plane dst = random_floats(roll, src.width, src.height);
    const int radius = roll.between(1, 4), side = 2 * radius + 1;
    const test_plane kernel = random_floats(roll, side, 1);
    // Folds `step` over the whole square by brute force, as a slow reference for all the filters
    // below. Each step gets the result so far, the sample with edges repeated, the product of its
    // two kernel weights, and whether it lay inside the plane. Planes can be smaller than the
    // window, which is up to 9 wide.
    const auto over_square = [&](int x, int y, double result, auto step) {
      for (int j = 0; j < side; j++) {
        for (int i = 0; i < side; i++) {
          const int column = x - radius + i, row = y - radius + j;
          const bool inside = column >= 0 && column < src.width && row >= 0 && row < src.height;
          result = step(result, nearest(src, column, row), kernel[0][i] * kernel[0][j], inside);
        }
      }
      return result;
    };

    for (const ruk_border_type border : {ruk_border_repl, ruk_border_const}) {
      ASSERT_EQ(qz_lx_float_separable_filter(src, dst, kernel[0], radius, border), QZ_LX_ALGO_OK);
      expect_samples(dst, [&](int x, int y) {
        return over_square(x, y, 0, [&](double sum, double sample, double weight, bool inside) {
          // With a constant border, samples outside count as 0 and the remaining weights are not
          // scaled up to make good for them.
          return sum + (inside || border == ruk_border_repl ? sample * weight : 0);
        });
      });
    }
    for (const bool take_max : {false, true}) {
      // The filter runs in place on a copy, so `src` still has the samples that the expected
      // values are computed from.
      copy_plane(src, dst);
      ASSERT_EQ(qz_lx_float_min_max_filter(dst, dst, side, take_max), QZ_LX_ALGO_OK);
      expect_samples(dst, [&](int x, int y) {
        return over_square(x, y, src[y][x], [&](double best, double sample, double, bool) {
          return take_max ? std::max(best, sample) : std::min(best, sample);
        });
      });
    }
    ASSERT_EQ(qz_lx_float_local_variance(src, dst, side), QZ_LX_ALGO_OK);
    expect_samples(dst, [&](int x, int y) {
      const auto moment = [&](int power) {
        return over_square(x, y, 0, [&](double sum, double sample, double, bool) {
          return sum + std::pow(sample, power) / (side * side);
        });
      };
      // The variance is the mean of the squares less the square of the mean. Both means divide by
      // the full window, 9 for a side of 3, even at the edges, where samples are repeated.
      return moment(2) - moment(1) * moment(1);
    });
  }
}

TEST(float_plane, transposes) {
  dice roll;
  const test_plane src = random_floats(roll, 5, 19), dst = random_floats(roll, 19, 5);
  ASSERT_EQ(qz_lx_float_transpose(src, dst), QZ_LX_ALGO_OK);
  // The first index is the row, so the sample at (x, y) comes from row x and column y of the
  // source.
  expect_samples(dst, [&](int x, int y) { return src[x][y]; });
}

TEST(float_plane, refuses_windows_without_a_centre_and_a_ratio_of_one) {
  dice roll;
  const test_plane src = random_floats(roll, 5, 5), dst = random_floats(roll, 5, 5);
  // Windows of 2 have no middle sample. The variance also refuses a window of 1 and, unlike the
  // minimum and maximum, working in place.
  for (const qz_lx_algo_status status :
       {qz_lx_float_min_max_filter(src, dst, 2, true), box_filter(src, dst, 2, 1),
        qz_lx_float_local_variance(src, dst, 1), qz_lx_float_local_variance(dst, dst, 3),
        qz_lx_float_resample(src, dst, {1, true})}) {
    EXPECT_EQ(status, QZ_LX_ALGO_BAD_ARGUMENT);
  }
}

// Every source sample weighs what the kernel says of its distance, in samples of the coarser plane.
double resampled(float_source src, int x, int y, resampling how) {
  // `position` is in the result and `index` in the source; which of them is the coarse one depends
  // on the direction. Halving without an offset puts fine samples 0 and 1 at -0.25 and 0.25 from
  // coarse sample 0, and -1 and 2 at -0.75 and 0.75. Their linear weights 0.75, 0.75, 0.25 and
  // 0.25 add up to 2, so dividing by the ratio makes the sum 1.
  const auto weight = [&](int position, int index) {
    const double coarse = how.up ? index : position, fine = how.up ? position : index;
    const float distance = (fine + 0.5 - (how.up ? 0 : how.offset)) / how.ratio - 0.5 - coarse;
    return (how.cubic ? qz_lx_kernel_cubic : qz_lx_kernel_linear)(distance) /
           (how.up ? 1 : how.ratio);
  };
  // Three coarse samples each way are one more than the cubic kernel spans, which leaves room for
  // the offset and for the rounding of `centre`.
  const int reach = how.up ? 3 : 3 * how.ratio;
  const auto centre = [&](int at) { return how.up ? at / how.ratio : at * how.ratio; };
  double sum = 0;
  for (int j = centre(y) - reach; j <= centre(y) + reach; j++) {
    for (int i = centre(x) - reach; i <= centre(x) + reach; i++) {
      sum += nearest(src, i, j) * weight(x, i) * weight(y, j);
    }
  }
  return sum;
}

TEST(float_plane, resamples_about_the_centres_of_areas) {
  with_both_builds([] {
    dice roll;
    for (int round = 0; round < 40; round++) {
      const bool up = round % 2;
      // Four rounds in a row cover both directions with both kernels. Only shrinking gets an
      // offset, in quarters from -1 to 1.
      const resampling how = {roll.between(2, 8), up, round % 4 < 2,
                              up ? 0 : roll.between(-4, 4) / 4.0f};
      SCOPED_TRACE(round);
      const test_plane coarse = random_floats(roll, roll.between(1, 6), roll.between(1, 6));
      // The fine plane may be one sample short of a full multiple, so the last area can be cut: 3
      // coarse samples at a ratio of 4 go with 12 or 11 fine ones.
      const test_plane fine = random_floats(roll, coarse.width * how.ratio - roll.between(0, 1),
                                            coarse.height * how.ratio - roll.between(0, 1));
      const plane<float> src = up ? coarse : fine, dst = up ? fine : coarse;
      ASSERT_EQ(qz_lx_float_resample(src, dst, how), QZ_LX_ALGO_OK);
      expect_samples(dst, [&](int x, int y) { return resampled(src, x, y, how); });
      if (up) continue;

      // A copy, because `dst` is written again from the bytes. Those equal the floats times 256
      // exactly, so the two results must match to the last bit.
      const std::vector of_floats = samples_of(dst);
      const test_plane bytes(roll, src.width, src.height);
      transform_plane(bytes, std::bind_front(std::multiplies(), 256), src);
      ASSERT_EQ(qz_lx_float_resample(bytes, dst, how), QZ_LX_ALGO_OK);
      EXPECT_EQ(samples_of(dst), of_floats);
    }
  });
  EXPECT_EQ(qz_lx_kernel_cubic(0.5), 0.5625);
  EXPECT_EQ(qz_lx_kernel_cubic(-1.5), -0.0625);
}

}  // namespace

// The filters and the blend of planes against their formulas.
#include "util/plane_filters.h"

#include <cmath>

#include "library_test.h"

namespace {

// Halves go to the even neighbour in the default rounding mode: 5 shifted by 1 is 2.5 and gives 2,
// while 7 gives 4. The sums here stay below 2^53, so a double holds them exactly.
double divided(double sum, int shift) { return std::rint(std::ldexp(sum, -shift)); }

// What the kernel makes of sample(x, y).
template <class T, class Sample>
std::vector<T> filtered(ruk_size size, const filter_kernel& kernel, Sample sample) {
  // Taps are stored row by row: tap 4 of a kernel 3 wide is column 1 of row 1. The kernel is not
  // mirrored, and its anchor lies on the pixel being made. sample() is asked for positions outside
  // the plane, so the caller decides what lies there.
  std::vector<T> result;
  for (int y = 0; y < size.height; y++) {
    for (int x = 0; x < size.width; x++) {
      double sum = 0;
      for (int tap = 0; tap < kernel.size.width * kernel.size.height; tap++) {
        sum += double(kernel.taps[tap]) * sample(x - kernel.anchor.x + tap % kernel.size.width,
                                                 y - kernel.anchor.y + tap / kernel.size.width);
      }
      // T(-1) is the largest value of the unsigned T, 255 or 65535. The clamp has to come before
      // the cast, since converting a double out of range is undefined.
      result.push_back(T(std::clamp<double>(divided(sum, kernel.shift), 0, T(-1))));
    }
  }
  return result;
}

constexpr int32_t taps[] = {3, -7, 1, 9, 0, 4};
// With a shift of 30 the first tap weighs 1, the second -1/2 and the fourth 1/4. One product, 2^30
// * 255, already exceeds 32 bits, so the sums need wider arithmetic. The tiny 5 and -77 matter
// only for rounding.
constexpr int32_t huge_taps[] = {1 << 30, -(1 << 29), 5, 1 << 28, 1 << 30, -77};

TEST(plane_filters, bordered_filter_equals_its_formula) {
  dice roll;
  with_both_builds([&] {
    // The lowest bit of the round picks the kit, the next one the border. Every sixth round is
    // even, so huge taps never meet the kit. The first four rounds go once through each pair of
    // kit and border with a width of 600.
    for (int round = 0; round < 48; round++) {
      const bool use_kit = round % 2, replicates = round / 2 % 2, is_huge = round % 6 == 0;
      const filter_kernel kernel = {is_huge ? huge_taps : taps,
                                    {3, 2},
                                    {roll.between(0, 2), roll.between(0, 1)},
                                    is_huge ? 30 : roll.between(0, 4)};
      const test_plane image(roll, round < 4 ? 600 : roll.between(1, 70), roll.between(1, 5));
      // Has to be computed before the call, because the image is filtered in place.
      const auto expected = filtered<uint8_t>(image.size(), kernel, [&](int x, int y) {
        const int column = std::clamp(x, 0, image.width - 1);
        const int row = std::clamp(y, 0, image.height - 1);
        return replicates || (column == x && row == y) ? image[row][column] : 77;
      });
      const ruk_border_type border = replicates ? ruk_border_repl : ruk_border_const;
      EXPECT_EQ(qz_lx_filter_plane_bordered(image, image, kernel, border, 77, use_kit),
                QZ_LX_ALGO_OK);
      ASSERT_EQ(samples_of(image), expected) << round;
    }
  });
}

TEST(plane_filters, filter_of_16_bits_reads_around_its_region) {
  dice roll;
  // A 2 x 3 kernel anchored at (1, 1) reads one column to the left, one row above and one below.
  // The region of 530 x 4 at (1, 1) leaves exactly that much of the whole plane around it, and
  // src[y][x] with an index of -1 stays within memory.
  const test_plane<uint16_t> whole(roll, 531, 6), dst(roll, 530, 4);
  const plane<uint16_t> src = whole.region(1, 1, 530, 4);
  with_both_builds([&] {
    for (const filter_kernel kernel :
         {filter_kernel{taps, {2, 3}, {1, 1}, 2}, {huge_taps, {2, 3}, {1, 1}, 30}}) {
      qz_lx_filter_plane_16u(src, dst, kernel);
      EXPECT_EQ(samples_of(dst),
                filtered<uint16_t>(src.size(), kernel, [&](int x, int y) { return src[y][x]; }));
    }
  });
}

TEST(plane_filters, bordered_filter_tells_what_is_wrong) {
  dice roll;
  test_log log;
  const test_plane pixel(roll, 1, 1);
  const auto filter = [&](filter_kernel kernel, ruk_border_type border = ruk_border_repl) {
    return qz_lx_filter_plane_bordered(pixel, pixel, kernel, border, 77, false);
  };
  pixel[0][0] = 10;
  // An unknown border type is a warning, not a failure. Only the tap on the pixel itself counts
  // then: 3 * 10 = 30, where replication would give 10 * 10 = 100.
  EXPECT_EQ(filter({taps, {3, 2}, {0, 0}, 0}, ruk_border_type(5)), QZ_LX_ALGO_OK);
  EXPECT_EQ(pixel[0][0], 30);
  EXPECT_EQ(filter({nullptr, {3, 2}, {0, 0}, 0}), QZ_LX_ALGO_BAD_ARGUMENT);
  const std::string who = "[QZ_LX_LOGGER:qz_lx_filter_plane_bordered:] ";
  EXPECT_EQ(log.take(), (lines{who + "Unsupported border type!!! Padding with zeroes!",
                               who + "NULL pointer passed as an input!!!"}));
  // Anchor column 3 is the first outside a kernel 3 wide.
  EXPECT_EQ(filter({taps, {3, 2}, {3, 0}, 0}), QZ_LX_ALGO_FAILED);
  const without_memory none;
  EXPECT_EQ(filter({taps, {3, 2}, {0, 0}, 0}), QZ_LX_ALGO_NO_MEMORY);
}

// Both products are rounded on their own before they are subtracted. With a = 3, b = 1, weight 1
// and shift 1 that is 1 + 2 - 0 = 3, while rounding the difference of 2 / 2 once would give 2.
// From shift 17 on, the largest product, 65025, rounds to 0 and leaves b.
TEST(plane_filters, blend_rounds_each_product_and_keeps_to_its_columns) {
  dice roll;
  with_both_builds([&] {
    for (int shift : {0, 1, 7, 8, 9, 16, 17, 40}) {
      // The destination has one more column on each side, which must keep its bytes; hence the + 1
      // in the index below.
      const test_plane a(roll, 251, 9), b(roll, 251, 9), weight(roll, 251, 9), dst(roll, 253, 9);
      a[0][0] = b[0][1] = weight[0][0] = weight[0][1] = 255;
      std::vector<uint8_t> expected = samples_of(dst);
      for (int y = 0; y < a.height; y++) {
        for (int x = 0; x < a.width; x++) {
          const double exact = b[y][x] + divided(a[y][x] * weight[y][x], shift) -
                               divided(b[y][x] * weight[y][x], shift);
          expected[y * dst.width + x + 1] = uint8_t(std::clamp(exact, 0., 255.));
        }
      }
      qz_lx_blend_8u(a, b, weight, dst.region(1, 0, 251, 9), shift);
      EXPECT_EQ(samples_of(dst), expected) << shift;
    }
  });
}

// The blend works in place on what the filter has just written. The filter overwrites all of dst
// from src, so no run depends on the one before.
TEST(plane_filters, are_the_same_for_any_workers) {
  dice roll;
  const test_plane src(roll, 1001, 601), dst(roll, 1001, 601);
  for (bool use_kit : {false, true}) {
    is_the_same_for_any_workers([&] {
      qz_lx_filter_plane_bordered(src, dst, {taps, {2, 3}, {1, 2}, 3}, ruk_border_repl, 0, use_kit);
      qz_lx_blend_8u(src, dst, src, dst, 8);
      return samples_of(dst);
    });
  }
}

}  // namespace

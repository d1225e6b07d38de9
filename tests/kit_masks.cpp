// The filters of fixed masks, and the kernels that they are made of.
#include <cfenv>
#include <cmath>
#include <functional>
#include <limits>

#include "kit/filter/mask3x3_kernels.h"
#include "kit/filter/mask5x5_kernels.h"
#include "kit_test.h"

namespace {

// Moves a pointer by bytes, since steps are given in bytes and need not be multiples of the
// element size. The offset may be negative, for rows above.
template <class T>
T* below(T* element, ptrdiff_t bytes) {
  using byte = std::conditional_t<std::is_const_v<T>, const char, char>;
  return reinterpret_cast<T*>(reinterpret_cast<byte*>(element) + bytes);
}

// A filter of whole images, however it is made.
template <class S, class D>
using filter = std::function<void(const S* src, int srcStep, D* dst, int dstStep, ruk_size roi,
                                  layout pixels)>;

// Builds a whole filter from something that makes one row. make_row gets the source row, the
// source step to reach its neighbours, the destination row, the count in elements and the stride;
// y is a ptrdiff_t so that its product with the step is not computed as int.
template <class S, class D>
filter<S, D> by_rows(auto make_row) {
  return [=](const S* src, int srcStep, D* dst, int dstStep, ruk_size roi, layout pixels) {
    for (ptrdiff_t y = 0; y < roi.height; y++) {
      make_row(below(src, y * srcStep), srcStep, below(dst, y * dstStep), roi.width * pixels.stride,
               pixels.stride);
    }
  };
}

// The weights of a mask, row by row.
using weights = std::vector<int>;

// The first list gives a factor for each row, the second for each column: {1, 2, 1} and {1, 0, -1}
// make the rows 1 0 -1, 2 0 -2 and 1 0 -1.
weights cross(const weights& down, const weights& across) {
  weights all;
  for (int weight : down) {
    for (int other : across) all.push_back(weight * other);
  }
  return all;
}

// Holds a filter to the weighted sum of the pixels around each pixel, over the divisor.
template <class S, class D>
void holds(const weights& mask, int divisor, layout pixels, const filter<S, D>& run,
           int grain = 1) {
  constexpr bool real = std::is_floating_point_v<S>;
  const int side = mask.size() == 9 ? 3 : 5;
  // Three pixels at either side, in elements. A 5x5 mask reaches two pixels out, and the box
  // filters below also read a third row above.
  const int margin = 3 * pixels.stride;
  dice roll;
  for (int i = 0; i < 30; i++) {
    const ruk_size roi = {roll.between(1, 40), roll.between(1, 3)};
    const int length = roi.width * pixels.stride;
    test_image<S> src(roll, length, roi.height, margin, grain);
    // Replaces random floats, margins and three rows above and below included, by whole numbers
    // from -99 to 99. Their weighted sums are exact in single precision in whatever order they are
    // added: even 571 * 99 = 56529 is far below 2^24. Without this, kernels that add in another
    // order could differ from the expected value.
    for (int n = 0; real && n < (roi.height + 6) * (length + 2 * margin); n++) {
      src.put(n % (length + 2 * margin) - margin, n / (length + 2 * margin) - 3,
              S(roll.between(-99, 99)));
    }
    test_image<D> dst(roll, length, roi.height, 0, grain);
    const test_image<D> before = dst;
    run(src.data(), src.step(), dst.data(), dst.step(), roi, pixels);
    for (int y = 0; y < roi.height; y++) {
      for (int x = 0; x < length; x++) {
        double sum = 0;
        for (int k = 0; k < side * side; k++) {
          // k runs through the mask row by row. With side 3, k = 5 is one pixel to the right in
          // the middle row; the factor stride keeps the sum within one channel.
          sum += mask[k] *
                 double(src.at(x + (k % side - side / 2) * pixels.stride, y + k / side - side / 2));
        }
        using range = std::numeric_limits<D>;
        // Alpha or other elements past the channels keep their old content. Floats are multiplied
        // by the rounded reciprocal, which can differ in the last bit from a division. Integers
        // are rounded to the nearest, halves to even, and then clamped: 20 / 8 = 2.5 gives 2.
        const D expected = x % pixels.stride >= pixels.channels ? before.at(x, y)
                           : real                               ? D(sum) * D(1.0 / divisor)
                                  : D(std::clamp<double>(std::nearbyint(sum / divisor),
                                                         range::lowest(), range::max()));
        const D found = dst.at(x, y);
        // Compares bytes, so that a kernel that gives -0 where 0 is due fails, which == would let
        // pass.
        ASSERT_EQ(std::memcmp(&found, &expected, sizeof found), 0)
            << +found << " for " << +expected << " at " << x << " of " << length;
      }
    }
    ASSERT_TRUE(dst.surroundings_are_untouched());
  }
}

// The same for each of a family's kernels, from which `make` makes a filter.
void hold(const weights& mask, int divisor, auto make, auto kernel_c1) {
  SCOPED_TRACE("c1");
  holds(mask, divisor, c1, make(kernel_c1));
}
// The overloads build on each other, from one kernel to three to four. The c4 kernel comes last in
// the list because some families, such as the means, are called without it.
void hold(const weights& mask, int divisor, auto make, auto kernel_c1, auto kernel_c3,
          auto kernel_ac4) {
  hold(mask, divisor, make, kernel_c1);
  SCOPED_TRACE("c3 or ac4");
  holds(mask, divisor, c3, make(kernel_c3));
  holds(mask, divisor, ac4, make(kernel_ac4));
}
void hold(const weights& mask, int divisor, auto make, auto kernel_c1, auto kernel_c3,
          auto kernel_ac4, auto kernel_c4) {
  hold(mask, divisor, make, kernel_c1, kernel_c3, kernel_ac4);
  SCOPED_TRACE("c4");
  holds(mask, divisor, c4, make(kernel_c4));
}

// The two signatures of row kernels: what they make, and a call. Some take signed sums from loaders
// that need no sign.
template <class C, class D>
D made_by(void (*)(const C* buffer, D* dst, int count));
// Declared without a body, as it serves in decltype alone, to read the destination type off a row
// kernel.
template <class S, class C, class D>
D made_by(void (*)(const S* centre, const C* buffer, D* dst, int count));

// The buffer passes through a pointer to void, so a kernel may read as signed what a loader wrote
// as unsigned. Their elements must have the same size. The centre row is dropped for kernels that
// need sums alone.
template <class C, class D>
void finish(void (*row)(const C*, D*, int), const void*, const void* buffer, D* dst, int count) {
  row(static_cast<const C*>(buffer), dst, count);
}
// The second signature also hands over the middle source row, for masks such as hipass and sharpen
// that weigh the centre pixel apart from its neighbours.
template <class S, class C, class D>
void finish(void (*row)(const S*, const C*, D*, int), const S* centre, const void* buffer, D* dst,
            int count) {
  row(centre, static_cast<const C*>(buffer), dst, count);
}

// Row kernels on a buffer of exact size, which load(src, step, columns, buffer) fills.
template <class S, class B>
auto after(int reach, std::function<void(const S*, int, int, B*)> load) {
  // The result takes a row kernel and returns a filter. The loader runs anew for each row and
  // fills one sum per column, which the row kernel then combines sideways.
  return [=](auto row) {
    using D = decltype(made_by(row));
    return by_rows<S, D>([=](const S* src, int step, D* dst, int count, int stride) {
      // The sums start reach pixels left of the row and end as far to its right: 10 pixels of
      // stride 3 with reach 1 are 30 elements and need 36 sums.
      const int columns = count + 2 * reach * stride;
      // Float loaders write in groups of four, so 13 columns need room for 16. Other buffers have
      // no spare element.
      std::vector<B> buffer(std::is_same_v<B, float> ? (columns + 3) / 4 * 4 : columns);
      load(src - reach * stride, step, columns, buffer.data());
      // src is not shifted here: the row kernel gets the centre pixels from their first element,
      // but the sums from reach pixels earlier.
      finish(row, src, buffer.data(), dst, count);
    });
  };
}
template <class S, class B>
auto after(void (*load)(const S*, B*, int, int)) {
  return after<S, B>(1, [=](const S* src, int step, int columns, B* buffer) {
    // The loader starts at the row above and goes down by the step itself. Its arguments are in
    // another order than those of the function around it.
    load(below(src, -step), buffer, columns, step);
  });
}
// With sums of five rows that were moved down from the row above.
template <class S, class B>
auto after(void (*load)(const S*, B*, int, int), void (*update)(const S*, B*, int, int)) {
  return after<S, B>(2, [=](const S* src, int step, int columns, B* buffer) {
    // Sums the rows from -3 to 1, then lets the update drop row -3 and add row 2, which leaves the
    // rows from -2 to 2 around the pixel. Both calls start from the same row, and the sums must
    // exist before they can be moved.
    load(below(src, -3 * step), buffer, columns, step);
    update(below(src, -3 * step), buffer, columns, step);
  });
}

// For kernels that walk through the rows themselves. The layout is ignored, as each such kernel is
// made for one.
constexpr auto whole_image = []<class T>(void (*region)(const T*, int, T*, int, int, int)) {
  return filter<T, T>([=](const T* src, int srcStep, T* dst, int dstStep, ruk_size roi, layout) {
    region(src, srcStep, dst, dstStep, roi.width, roi.height);
  });
};

// Left minus right, as for vertical_sobel; vertical_scharr below has the opposite sign. The
// horizontal masks are all lower minus upper.
const weights vertical_prewitt = cross({1, 1, 1}, {1, 0, -1});
const weights horizontal_prewitt = cross({-1, 0, 1}, {1, 1, 1});
const weights vertical_sobel = cross({1, 2, 1}, {1, 0, -1});
const weights horizontal_sobel = cross({-1, 0, 1}, {1, 2, 1});
const weights vertical_scharr = cross({3, 10, 3}, {-1, 0, 1});
const weights horizontal_scharr = cross({-1, 0, 1}, {3, 10, 3});
// A second difference along the row, smoothed down the columns; change_down is the same mask
// turned.
const weights change_along = cross({1, 2, 1}, {1, -2, 1});
const weights change_down = cross({1, -2, 1}, {1, 2, 1});
const weights gauss = cross({1, 2, 1}, {1, 2, 1});
// Nine ones. Braces instead of parentheses would make a list of the two weights 9 and 1.
const weights mean(9, 1);
// These weights add up to 0, so an even area turns to 0. Those of sharpen add up to 8, and with
// its divisor of 8 an even area stays as it is.
const weights hipass = {-1, -1, -1, -1, 8, -1, -1, -1, -1};
const weights sharpen = {-1, -1, -1, -1, 16, -1, -1, -1, -1};

// Of a level that takes any step.
void load_prewitt_32f(const float* src, float* buffer, int count, int step) {
  // The namespace fixes the level of the loader. From AVX on it would cut the step to whole
  // floats, as a later test shows, and miss the rows of images whose step is no multiple of four.
  sse2::ruk_prewitt_vert_load_32f(src, buffer, count, step);
}

KERNEL_TEST(kit_masks, kernels_of_3x3_weigh_8u_images) {
  // Three loaders are shared by the masks: plain sums of three rows, sums with the middle row
  // doubled, and lower minus upper row. The row kernels add the weights across.
  const auto prewitt = after(ruk_prewitt_vert_load_8u);
  const auto sobel = after(ruk_sobel_vert_load_8u);
  const auto slope = after(ruk_edge_horiz_load_8u);
  hold(vertical_prewitt, 1, prewitt, ruk_edge_vert_row_8u_c1, ruk_edge_vert_row_8u_c3,
       ruk_edge_vert_row_8u_ac4, ruk_edge_vert_row_8u_c4);
  // The same row kernel as for Prewitt, as it subtracts sums two pixels apart whatever weights
  // made them. Just the loader differs, so one layout is tried.
  hold(vertical_sobel, 1, sobel, ruk_edge_vert_row_8u_c1);
  hold(horizontal_prewitt, 1, slope, ruk_prewitt_horiz_row_8u_c1, ruk_prewitt_horiz_row_8u_c3,
       ruk_prewitt_horiz_row_8u_ac4, ruk_prewitt_horiz_row_8u_c4);
  hold(horizontal_sobel, 1, slope, ruk_sobel_horiz_row_8u_c1, ruk_sobel_horiz_row_8u_c3,
       ruk_sobel_horiz_row_8u_ac4, ruk_sobel_horiz_row_8u_c4);
  // Made from the plain sums: nine times the centre less the sum of all nine pixels equals eight
  // times the centre less its neighbours. Sharpen takes seventeen times the centre in the same
  // way.
  hold(hipass, 1, prewitt, ruk_hipass3x3_row_8u_c1, ruk_hipass3x3_row_8u_c3,
       ruk_hipass3x3_row_8u_ac4, ruk_hipass3x3_row_8u_c4);
  hold(sharpen, 8, prewitt, ruk_sharpen3x3_row_8u_c1, ruk_sharpen3x3_row_8u_c3,
       ruk_sharpen3x3_row_8u_ac4, ruk_sharpen3x3_row_8u_c4);
  hold(gauss, 16, sobel, ruk_gauss3x3_row_8u_c1, ruk_gauss3x3_row_8u_c3, ruk_gauss3x3_row_8u_ac4,
       ruk_gauss3x3_row_8u_c4);
  hold(mean, 9, prewitt, ruk_lowpass3x3_row_8u_c1, ruk_lowpass3x3_row_8u_c3,
       ruk_lowpass3x3_row_8u_ac4);
}

KERNEL_TEST(kit_masks, kernels_of_3x3_weigh_16s_images) {
  const auto prewitt = after(ruk_prewitt_vert_load_16s);
  const auto sobel = after(ruk_sobel_vert_load_16s);
  const auto slope = after(ruk_edge_horiz_load_16s);
  hold(vertical_prewitt, 1, prewitt, ruk_edge_vert_row_16s_c1, ruk_edge_vert_row_16s_c3,
       ruk_edge_vert_row_16s_ac4, ruk_edge_vert_row_16s_c4);
  hold(vertical_sobel, 1, sobel, ruk_edge_vert_row_16s_c1);
  hold(horizontal_prewitt, 1, slope, ruk_prewitt_horiz_row_16s_c1, ruk_prewitt_horiz_row_16s_c3,
       ruk_prewitt_horiz_row_16s_ac4, ruk_prewitt_horiz_row_16s_c4);
  hold(horizontal_sobel, 1, slope, ruk_sobel_horiz_row_16s_c1, ruk_sobel_horiz_row_16s_c3,
       ruk_sobel_horiz_row_16s_ac4, ruk_sobel_horiz_row_16s_c4);
  hold(hipass, 1, prewitt, ruk_hipass3x3_row_16s_c1, ruk_hipass3x3_row_16s_c3,
       ruk_hipass3x3_row_16s_ac4, ruk_hipass3x3_row_16s_c4);
  hold(sharpen, 8, prewitt, ruk_sharpen3x3_row_16s_c1, ruk_sharpen3x3_row_16s_c3,
       ruk_sharpen3x3_row_16s_ac4, ruk_sharpen3x3_row_16s_c4);
  hold(gauss, 16, sobel, ruk_gauss3x3_row_16s_c1, ruk_gauss3x3_row_16s_c3, ruk_gauss3x3_row_16s_ac4,
       ruk_gauss3x3_row_16s_c4);
  // Nine pixels of 16 bits can add up to 9 * 32767 = 294903, so the sums have to be wider than the
  // pixels.
  hold(mean, 9, prewitt, ruk_lowpass3x3_row_16s_c1, ruk_lowpass3x3_row_16s_c3,
       ruk_lowpass3x3_row_16s_ac4);
}

KERNEL_TEST(kit_masks, kernels_of_3x3_weigh_32f_images) {
  const auto prewitt = after(load_prewitt_32f);
  const auto sobel = after(ruk_sobel_vert_load_32f);
  const auto slope = after(ruk_edge_horiz_load_32f);
  hold(vertical_prewitt, 1, prewitt, ruk_edge_vert_row_32f_c1, ruk_edge_vert_row_32f_c3,
       ruk_edge_vert_row_32f_ac4, ruk_edge_vert_row_32f_c4);
  hold(vertical_sobel, 1, sobel, ruk_edge_vert_row_32f_c1);
  hold(horizontal_prewitt, 1, slope, ruk_prewitt_horiz_row_32f_c1, ruk_prewitt_horiz_row_32f_c3,
       ruk_prewitt_horiz_row_32f_ac4, ruk_prewitt_horiz_row_32f_c4);
  hold(horizontal_sobel, 1, slope, ruk_sobel_horiz_row_32f_c1, ruk_sobel_horiz_row_32f_c3,
       ruk_sobel_horiz_row_32f_ac4, ruk_sobel_horiz_row_32f_c4);
  hold(vertical_scharr, 1, after(ruk_scharr_vert_load_32f), ruk_scharr_vert_row_32f_c1);
  hold(horizontal_scharr, 1, slope, ruk_scharr_horiz_row_32f_c1);
  // Takes the sums with the doubled middle row and weighs them 1, -2, 1 along the row. The next
  // mask does it the other way round, with its own loader and the row kernel of the horizontal
  // Sobel mask.
  hold(change_along, 1, sobel, ruk_sobel_xx_row_32f_c1);
  hold(change_down, 1, after(ruk_sobel_yy_load_32f), ruk_sobel_horiz_row_32f_c1);
  hold(hipass, 1, prewitt, ruk_hipass3x3_row_32f_c1, ruk_hipass3x3_row_32f_c3,
       ruk_hipass3x3_row_32f_ac4, ruk_hipass3x3_row_32f_c4);
  hold(sharpen, 8, prewitt, ruk_sharpen3x3_row_32f_c1, ruk_sharpen3x3_row_32f_c3,
       ruk_sharpen3x3_row_32f_ac4, ruk_sharpen3x3_row_32f_c4);
  hold(gauss, 16, sobel, ruk_gauss3x3_row_32f_c1, ruk_gauss3x3_row_32f_c3, ruk_gauss3x3_row_32f_ac4,
       ruk_gauss3x3_row_32f_c4);
  hold(mean, 9, prewitt, ruk_lowpass3x3_row_32f_c1, ruk_lowpass3x3_row_32f_c3,
       ruk_lowpass3x3_row_32f_ac4);
}

KERNEL_TEST(kit_masks, kernels_of_3x3_widen_8u_and_8s_images) {
  // Signed and unsigned loaders feed the same row kernels, since the sums of either fit 16 signed
  // bits: with Scharr weights they reach at most 16 * 255 = 4080.
  hold(vertical_prewitt, 1, after(ruk_prewitt_vert_load_8u), ruk_edge_vert_row_8u16s_c1);
  hold(vertical_prewitt, 1, after(ruk_prewitt_vert_load_8s), ruk_edge_vert_row_8u16s_c1);
  hold(vertical_sobel, 1, after(ruk_sobel_vert_load_8s), ruk_edge_vert_row_8u16s_c1);
  hold(horizontal_sobel, 1, after(ruk_edge_horiz_load_8s), ruk_sobel_horiz_row_8u16s_c1);
  hold(vertical_scharr, 1, after(ruk_scharr_vert_load_8u), ruk_scharr_vert_row_8u16s_c1);
  hold(vertical_scharr, 1, after(ruk_scharr_vert_load_8s), ruk_scharr_vert_row_8u16s_c1);
  hold(horizontal_scharr, 1, after(ruk_edge_horiz_load_8u), ruk_scharr_horiz_row_8u16s_c1);
  hold(change_along, 1, after(ruk_sobel_vert_load_8u), ruk_sobel_xx_row_8u16s_c1);
  hold(change_down, 1, after(ruk_sobel_yy_load_8u), ruk_sobel_horiz_row_8u16s_c1);
  hold(change_down, 1, after(ruk_sobel_yy_load_8s), ruk_sobel_horiz_row_8u16s_c1);
  hold(hipass, 1, after(ruk_prewitt_vert_load_8u), ruk_hipass3x3_row_8u16s_c1);
  // Hipass needs a kernel for each pixel type, because it reads the centre pixels themselves and
  // not just the sums.
  hold(hipass, 1, after(ruk_prewitt_vert_load_8s), ruk_hipass3x3_row_8s16s_c1);
}

// Kernels that sum along five rows, and one that sums down them.

// A column kernel must not touch the rows that it does not use.
struct row_use {
  bool rows[5];
};
constexpr row_use all = {{true, true, true, true, true}};
// The slope down the rows weighs the middle row with 0, and the second difference 1, 0, -2, 0, 1
// does so with the second and fourth.
constexpr row_use but_the_middle = {{true, true, false, true, true}};
constexpr row_use every_other = {{true, false, true, false, true}};

template <class S, class B, class D>
filter<S, D> along_and_down(void (*along)(const S*, B*, int),
                            void (*down)(const B*, const B*, const B*, const B*, const B*, D*, int),
                            row_use use = all) {
  // Runs the row kernel over five rows, then the column kernel over the five lines of sums. Source
  // rows are chosen in bytes, and then the start moves left by two pixels, as the row kernel
  // expects the first element of its window.
  return by_rows<S, D>([=](const S* src, int step, D* dst, int count, int stride) {
    std::vector<B> sums[5];
    const B* used[5];
    for (int k = 0; k < 5; k++) {
      sums[k].resize(count);
      along(below(src, (k - 2) * step) - 2 * stride, sums[k].data(), count);
      // A row that the mask does not use is passed as null, so that a column kernel which reads it
      // stops the test.
      used[k] = use.rows[k] ? sums[k].data() : nullptr;
    }
    down(used[0], used[1], used[2], used[3], used[4], dst, count);
  });
}

// The same where the row kernel makes the sums of three rows at once.
template <class B, class D>
auto before(void (*down)(const B*, const B*, const B*, const B*, const B*, D*, int)) {
  // Takes the column kernel first and returns a function that takes the row kernel, so that
  // before(down) can serve as make in hold. For each source row the row kernel makes three lines
  // of sums, with the weights of the outer, the second and the middle row of the mask.
  return [=]<class S>(void (*along)(const S*, B*, B*, B*, int)) {
    return by_rows<S, D>([=](const S* src, int step, D* dst, int count, int stride) {
      std::vector<B> sums[5][3];
      for (int k = 0; k < 5; k++) {
        for (auto& row : sums[k]) row.resize(count);
        along(below(src, (k - 2) * step) - 2 * stride, sums[k][0].data(), sums[k][1].data(),
              sums[k][2].data(), count);
      }
      // The mask is the same from top to bottom as from bottom to top, so rows 0 and 4 use the
      // first sums, 1 and 3 the second and row 2 the third. The other ten lines are made but not
      // used.
      down(sums[0][0].data(), sums[1][1].data(), sums[2][2].data(), sums[3][1].data(),
           sums[4][0].data(), dst, count);
    });
  };
}

KERNEL_TEST(kit_masks, sobel_kernels_of_5x5_weigh_the_image) {
  const weights smooth = {1, 4, 6, 4, 1};
  // Left minus right for the slope along a row, but lower minus upper for the slope down the
  // columns, so the two kernels differ in sign.
  const weights left = {1, 2, 0, -2, -1};
  const weights lower = {-1, -2, 0, 2, 1};
  const weights change = {1, 0, -2, 0, 1};
  const auto check = [&](auto slope_row, auto smooth_row, auto change_row, auto slope_column,
                         auto smooth_column, auto change_column) {
    holds(cross(smooth, left), 1, c1, along_and_down(slope_row, smooth_column));
    holds(cross(lower, smooth), 1, c1, along_and_down(smooth_row, slope_column, but_the_middle));
    holds(cross(smooth, change), 1, c1, along_and_down(change_row, smooth_column));
    holds(cross(change, smooth), 1, c1, along_and_down(smooth_row, change_column, every_other));
  };
  check(ruk_filter_sobel5x5_d1_row_8u16s_c1, ruk_filter_sobel5x5_smooth_row_8u16s_c1,
        ruk_filter_sobel5x5_d2_row_8u16s_c1, ruk_filter_sobel5x5_d1_col_16s,
        ruk_filter_sobel5x5_smooth_col_16s, ruk_filter_sobel5x5_d2_col_16s);
  // Signed pixels need their own row kernels; their sums are 16 bits wide as well and go through
  // the same column kernels.
  check(ruk_filter_sobel5x5_d1_row_8s16s_c1, ruk_filter_sobel5x5_smooth_row_8s16s_c1,
        ruk_filter_sobel5x5_d2_row_8s16s_c1, ruk_filter_sobel5x5_d1_col_16s,
        ruk_filter_sobel5x5_smooth_col_16s, ruk_filter_sobel5x5_d2_col_16s);
  check(ruk_filter_sobel5x5_d1_row_32f_c1, ruk_filter_sobel5x5_smooth_row_32f_c1,
        ruk_filter_sobel5x5_d2_row_32f_c1, ruk_filter_sobel5x5_d1_col_32f,
        ruk_filter_sobel5x5_smooth_col_32f, ruk_filter_sobel5x5_d2_col_32f);
}

// The row kernels with the column kernel for all channels, and the last one again with that which
// leaves alpha alone.
void hold_5x5(const weights& mask, int divisor, auto down, auto down_ac4, auto along_c1,
              auto along_c3, auto along_c4) {
  holds(mask, divisor, c1, before(down)(along_c1));
  holds(mask, divisor, c3, before(down)(along_c3));
  holds(mask, divisor, c4, before(down)(along_c4));
  holds(mask, divisor, ac4, before(down_ac4)(along_c4));
}

// The weights add up to 571, the divisor. They are no product of two lists, so they are written
// out, and the kernels need three different sums for each row.
const weights gauss_5x5 = {2,  7,  12, 7,  2,  7,  31, 52, 31, 7,  12, 52, 127,
                           52, 12, 7,  31, 52, 31, 7,  2,  7,  12, 7,  2};

KERNEL_TEST(kit_masks, laplace_and_gauss_kernels_of_5x5_weigh_the_image) {
  // The rows add up to -12, 0, 24, 0 and -12, together 0, so an even area gives 0.
  const weights laplace = {-1, -3, -4, -3, -1, -3, 0,  6,  0,  -3, -4, 6, 20,
                           6,  -4, -3, 0,  6,  0,  -3, -1, -3, -4, -3, -1};
  hold_5x5(laplace, 1, ruk_filter_laplace5x5_col_16s8u, ruk_filter_laplace5x5_col_16s8u_ac4,
           ruk_filter_laplace5x5_row_8u16s_c1, ruk_filter_laplace5x5_row_8u16s_c3,
           ruk_filter_laplace5x5_row_8u16s_c4);
  hold_5x5(laplace, 1, ruk_filter_laplace5x5_col_32s16s, ruk_filter_laplace5x5_col_32s16s_ac4,
           ruk_filter_laplace5x5_row_16s32s_c1, ruk_filter_laplace5x5_row_16s32s_c3,
           ruk_filter_laplace5x5_row_16s32s_c4);
  hold_5x5(laplace, 1, ruk_filter_laplace5x5_col_32f, ruk_filter_laplace5x5_col_32f_ac4,
           ruk_filter_laplace5x5_row_32f_c1, ruk_filter_laplace5x5_row_32f_c3,
           ruk_filter_laplace5x5_row_32f_c4);
  // The same row kernels with a column kernel that keeps 16 signed bits. From 8-bit pixels the sum
  // stays within 44 * 255 = 11220 either way.
  hold(laplace, 1, before(ruk_filter_laplace5x5_col_16s), ruk_filter_laplace5x5_row_8u16s_c1);
  hold(laplace, 1, before(ruk_filter_laplace5x5_col_16s), ruk_filter_laplace5x5_row_8s16s_c1);
  // The heaviest row of the mask adds up to 255, so the sum of a row is at most 255 * 255 = 65025
  // and fits 16 unsigned bits. The whole sum, up to 571 * 255, does not.
  hold_5x5(gauss_5x5, 571, ruk_filter_gauss5x5_col_16u8u, ruk_filter_gauss5x5_col_16u8u_ac4,
           ruk_filter_gauss5x5_row_8u16u_c1, ruk_filter_gauss5x5_row_8u16u_c3,
           ruk_filter_gauss5x5_row_8u16u_c4);
  hold_5x5(gauss_5x5, 571, ruk_filter_gauss5x5_col_32s16s, ruk_filter_gauss5x5_col_32s16s_ac4,
           ruk_filter_gauss5x5_row_16s32s_c1, ruk_filter_gauss5x5_row_16s32s_c3,
           ruk_filter_gauss5x5_row_16s32s_c4);
  hold_5x5(gauss_5x5, 571, ruk_filter_gauss5x5_col_32f, ruk_filter_gauss5x5_col_32f_ac4,
           ruk_filter_gauss5x5_row_32f_c1, ruk_filter_gauss5x5_row_32f_c3,
           ruk_filter_gauss5x5_row_32f_c4);
}

KERNEL_TEST(kit_masks, sums_of_16_bits_wrap_before_they_are_clamped) {
  const int16_t sums[] = {8000};
  uint8_t pixel = 1;
  // Five times 8000 is 40000, which wraps to -25536 in 16 bits and is then clamped to 0, where a
  // wider sum would give 255. Sums of real 8-bit pixels do not get that far.
  ruk_filter_laplace5x5_col_16s8u(sums, sums, sums, sums, sums, &pixel, 1);
  EXPECT_EQ(pixel, 0);
}

// Single precision takes this sum over 571, which is 20001.4991, for 20001.5.
KERNEL_TEST(kit_masks, gauss_kernels_of_5x5_round_large_16s_pixels_once) {
  // Near 20001 floats lie 1/512 apart, so the quotient would first move to 20001.5 and then, as a
  // half, to the even 20002. Rounded once it must be 20001.
  const int32_t sum[] = {571 * 20001 + 285};
  const int32_t none[] = {0};
  int16_t pixel;
  ruk_filter_gauss5x5_col_32s16s(sum, none, none, none, none, &pixel, 1);
  EXPECT_EQ(pixel, 20001);
}

KERNEL_TEST(kit_masks, box_kernels_of_5x5_weigh_the_image) {
  const weights mean(25, 1);
  weights hipass(25, -1);
  // The centre of the 25 weights. With 24 there they add up to 0, and the filter is 25 times the
  // centre less the whole sum.
  hipass[12] = 24;
  // Each pair of kernels makes five-row sums for a pixel type; the means and hipass filters below
  // share them.
  const auto of_8u = after(ruk_filter_box5x5_colsum_8u16u, ruk_filter_box5x5_update_8u16u);
  const auto of_16s = after(ruk_filter_box5x5_colsum_16s32s, ruk_filter_box5x5_update_16s32s);
  const auto of_32f = after(ruk_filter_box5x5_colsum_32f, ruk_filter_box5x5_update_32f);
  hold(mean, 25, of_8u, ruk_filter_lowpass5x5_8u_c1, ruk_filter_lowpass5x5_8u_c3,
       ruk_filter_lowpass5x5_8u_ac4);
  hold(mean, 25, of_16s, ruk_filter_lowpass5x5_16s_c1, ruk_filter_lowpass5x5_16s_c3,
       ruk_filter_lowpass5x5_16s_ac4);
  hold(mean, 25, of_32f, ruk_filter_lowpass5x5_32f_c1, ruk_filter_lowpass5x5_32f_c3,
       ruk_filter_lowpass5x5_32f_ac4);
  hold(hipass, 1, of_8u, ruk_filter_hipass5x5_8u_c1, ruk_filter_hipass5x5_8u_c3,
       ruk_filter_hipass5x5_8u_ac4, ruk_filter_hipass5x5_8u_c4);
  hold(hipass, 1, of_16s, ruk_filter_hipass5x5_16s_c1, ruk_filter_hipass5x5_16s_c3,
       ruk_filter_hipass5x5_16s_ac4, ruk_filter_hipass5x5_16s_c4);
  hold(hipass, 1, of_32f, ruk_filter_hipass5x5_32f_c1, ruk_filter_hipass5x5_32f_c3,
       ruk_filter_hipass5x5_32f_ac4, ruk_filter_hipass5x5_32f_c4);
}

KERNEL_TEST(kit_masks, kernels_weigh_whole_16u_images) {
  hold(gauss, 16, whole_image, ruk_filter_gauss3x3_16u_c1, ruk_filter_gauss3x3_16u_c3,
       ruk_filter_gauss3x3_16u_ac4, ruk_filter_gauss3x3_16u_c4);
  hold(gauss_5x5, 571, whole_image, ruk_filter_gauss5x5_16u_c1, ruk_filter_gauss5x5_16u_c3,
       ruk_filter_gauss5x5_16u_ac4, ruk_filter_gauss5x5_16u_c4);
  hold(mean, 9, whole_image, ruk_filter_lowpass3x3_16u_c1, ruk_filter_lowpass3x3_16u_c3,
       ruk_filter_lowpass3x3_16u_ac4);
  hold(weights(25, 1), 25, whole_image, ruk_filter_lowpass5x5_16u_c1, ruk_filter_lowpass5x5_16u_c3,
       ruk_filter_lowpass5x5_16u_ac4);
}

// Where floats are added in another order, by the element's place in its row.

using row_of_floats = std::function<void(const float* sums, float* dst, int count)>;

row_of_floats around(float centre, void (*row)(const float*, const float*, float*, int)) {
  return [=](const float* sums, float* dst, int count) {
    // Repeats one centre pixel along the row, so that the sums alone decide the result. The
    // temporary vector lives until the call has returned.
    row(std::vector<float>(count, centre).data(), sums, dst, count);
  };
}

// The length of a row, the element to look at and what it must be.
struct place {
  int count, first;
  float expected;
};

// Holds what a row makes of a window of sums, among zeros, at some places.
void gives(const row_of_floats& row, int stride, const std::vector<float>& window,
           const std::vector<place>& places) {
  for (const place& p : places) {
    // The row starts at a 16-byte boundary, so the place in the row alone decides which path of
    // the kernel handles an element. The zeros leave nothing but the window in the sum.
    alignas(16) float sums[32] = {};
    float dst[16];
    // Element i of a row is made from the sums i, i + stride, i + 2 * stride and so on. With first
    // 8 and stride 4 a window of three goes to 8, 12 and 16.
    for (size_t k = 0; k < window.size(); k++) sums[p.first + k * stride] = window[k];
    row(sums, dst, p.count);
    EXPECT_EQ(dst[p.first], p.expected) << "place " << p.first << " of " << p.count;
  }
}

KERNEL_TEST(kit_masks, rows_of_floats_add_in_the_order_of_their_place) {
  // Half the distance from 1 to the next float. 1 + e falls back to 1, so adding e twice in turn
  // gives 1, while e + e added to 1 gives 1 + 2 * e. The results thus show which terms were added
  // first.
  constexpr float e = 1 / 16777216.0f;
  const std::vector<float> falling = {1, e, e};
  gives(ruk_prewitt_horiz_row_32f_c1, 1, falling, {{13, 0, 1}, {13, 8, 1}, {13, 12, 1}});
  gives(ruk_prewitt_horiz_row_32f_c4, 4, falling, {{12, 0, 1 + 2 * e}, {12, 4, 1}, {12, 8, 1}});
  gives(ruk_prewitt_horiz_row_32f_c4, 4, {e, e, 1}, {{12, 0, 1}, {12, 4, 1 + 2 * e}, {12, 8, 1}});
  // With the weights 1, 2, 1 the exact sum 1 + 3 * e is a tie that goes to 1 + 4 * e. If the
  // single e is added to 1 first it is lost, and 1 + 2 * e remains.
  gives(ruk_sobel_horiz_row_32f_c3, 3, falling,
        {{13, 0, 1 + 4 * e}, {13, 8, 1 + 4 * e}, {13, 12, 1 + 2 * e}, {3, 0, 1 + 2 * e}});
  gives(ruk_sobel_horiz_row_32f_c4, 4, falling, {{8, 0, 1 + 2 * e}, {8, 4, 1 + 2 * e}});
  // The doubled middle is 2^24, where a single 1 is lost. One after the other both ends vanish,
  // which gives 2^24 / 16 = 1048576; added to each other first they count as 2 and give
  // 1048576.125.
  gives(ruk_gauss3x3_row_32f_c1, 1, {1, 8388608, 1}, {{5, 0, 1048576}, {5, 4, 1048576.125}});
  // The middle is added to both ends before these meet: 1 + e falls to 1, but e - 1 is exact, and
  // e is left. With the doubled middle added at once, 2 * e would remain.
  gives(ruk_gauss3x3_row_32f_c4, 4, {1, e, -1}, {{8, 0, e / 16}, {8, 4, e / 16}});
  constexpr float ninth = 1 / 9.0f;
  gives(ruk_lowpass3x3_row_32f_ac4, 4, falling,
        {{12, 0, (1 + 2 * e) * ninth}, {12, 4, ninth}, {12, 8, ninth}});
  gives(ruk_lowpass3x3_row_32f_ac4, 4, {e, e, 1},
        {{12, 0, ninth}, {12, 4, (1 + 2 * e) * ninth}, {12, 8, ninth}});

  // Nine times the centre less these sums is 9 - 8 - 2 * e. A small sum that is added to the 8 is
  // lost, one that is taken from the remaining 1 counts, so 1, 1 - e and 1 - 2 * e tell how many
  // were lost.
  const std::vector<float> high = {8, e, e};
  gives(around(1, ruk_hipass3x3_row_32f_c1), 1, high, {{13, 0, 1 - 2 * e}, {13, 8, 1 - 2 * e}});
  gives(around(1, ruk_hipass3x3_row_32f_c3), 3, high,
        {{13, 0, 1 - e}, {13, 4, 1 - 2 * e}, {13, 8, 1}, {13, 12, 1 - 2 * e}, {3, 0, 1 - 2 * e}});
  gives(around(1, ruk_hipass3x3_row_32f_ac4), 4, high,
        {{12, 0, 1 - 2 * e}, {12, 4, 1 - e}, {12, 8, 1}});
  gives(around(0, ruk_hipass3x3_row_32f_c4), 4, falling,
        {{12, 0, -1 - 2 * e}, {12, 4, -1}, {12, 8, -1}});
  gives(around(8, ruk_sharpen3x3_row_32f_c3), 3, {128, 8 * e, 8 * e},
        {{13, 0, 1 - e}, {13, 4, 1 - 2 * e}, {13, 8, 1}, {13, 12, 1 - 2 * e}, {3, 0, 1 - 2 * e}});

  // The exact sum is 2. From left to right the first 1 is lost in 2^24 and the sum is 1, which
  // gives 0.04; other orders give 2, 3, 4 or 0 times 0.04.
  const std::vector<float> five = {1, 16777216, 2, -16777216, -1};
  gives(ruk_filter_lowpass5x5_32f_c1, 1, five, {{5, 3, 0.08f}, {5, 4, 0.04f}});
  gives(ruk_filter_lowpass5x5_32f_c3, 3, five,
        {{13, 3, 3 * 0.04f}, {13, 4, 0.04f}, {13, 8, 0.16f}, {13, 12, 0}, {10, 9, 0.16f}});
  // With a centre of 0 this filter gives the negated sums, at the same places as for the mean
  // above.
  gives(around(0, ruk_filter_hipass5x5_32f_c3), 3, five,
        {{13, 3, -3}, {13, 4, -1}, {13, 8, -4}, {13, 12, 0}, {10, 9, -4}});
}

KERNEL_TEST(kit_masks, sums_that_move_along_a_row_keep_infinity) {
  float sums[32] = {};
  // Elements 1, 5 and 9 take this sum into their windows. Moving on to element 13 takes infinity
  // away from infinity, and the NaN stays although its window holds just zeros. Element 12 belongs
  // to another channel and is not touched.
  sums[9] = INFINITY;
  float dst[16];
  ruk_filter_lowpass5x5_32f_ac4(sums, dst, 16);
  EXPECT_EQ(dst[1], INFINITY);
  EXPECT_EQ(dst[9], INFINITY);
  EXPECT_TRUE(std::isnan(dst[13]));
  EXPECT_EQ(dst[12], 0);
}

KERNEL_TEST(kit_masks, floats_add_in_the_order_of_their_address) {
  // Sums of 2^25 - 2, 2^25 and 2^25 - 4, by the terms that come first.
  const float window[] = {0, 8388608, -0.5, 0, 2};
  // The distance from 2^25. With the weights 1, 4, 6, 4, 1 the terms are 2^25, -3 and 2. Taking -3
  // first gives 2^25 - 4 and in the end -2; taking 2 first loses it and gives -4; adding -3 and 2
  // first gives a tie that goes to 0.
  const auto by_term = [](float found) { return found - 33554432; };
  alignas(16) float src[32], dst[32], line[5][16];
  const struct {
    int offset;
    float groups, second_half, last;
  } rows[] = {{0, 0, 0, -2}, {1, -2, -2, -2}, {2, -2, -4, -2}, {3, 0, 0, -2}};
  // The offset is counted in floats from a 16-byte boundary. Places 0 and 8 share one expectation,
  // 4 has its own, and 12 is the single element left after three groups of four.
  for (const auto& r : rows) {
    for (int place : {0, 4, 8, 12}) {
      std::fill_n(src, 32, 0.0f);
      std::copy_n(window, 5, src + r.offset + place);
      ruk_filter_sobel5x5_smooth_row_32f_c1(src + r.offset, dst, 13);
      EXPECT_EQ(by_term(dst[place]), place == 12  ? r.last
                                     : place == 4 ? r.second_half
                                                  : r.groups)
          << place << " from " << r.offset;
    }
  }
  // Each line holds one value throughout, so the elements have the same five terms and differ just
  // in their place.
  for (int k = 0; k < 5; k++) std::fill_n(line[k], 16, window[k]);
  for (int offset : {0, 1}) {
    ruk_filter_sobel5x5_smooth_col_32f(line[0], line[1], line[2], line[3], line[4], dst + offset,
                                       13);
    // Whether dst is aligned decides how the last elements before the end are grouped: element 11
    // is added in one order at offset 0 and in another at offset 1, the final element 12 in the
    // same at both.
    EXPECT_EQ(by_term(dst[offset + 11]), offset == 0 ? -2 : 0);
    EXPECT_EQ(by_term(dst[offset + 12]), 0);
  }

  // The loader, whose last source row is aligned or not.
  const float column[] = {4, 0x1p-23, 0x1p-22 - 4};
  for (int offset : {0, 1}) {
    // With the middle row doubled the exact sum is 2^-21. If the first two rows are added first, 4
    // + 2^-22 falls back to 4 and 2^-22 is left.
    for (int k = 0; k < 3; k++) std::fill_n(src + offset + 10 * k, 9, column[k]);
    float* const third = src + offset + 20;
    // The rows are 40 bytes apart, so the third begins 80 bytes in, on a 16-byte boundary at
    // offset 0 and off it at offset 1.
    const bool aligned = reinterpret_cast<uintptr_t>(third) % 16 == 0;
    ruk_sobel_vert_load_32f(src + offset, dst, 9, 40);
    EXPECT_EQ(dst[0], aligned ? 0x1p-21f : 0x1p-22f);
    EXPECT_EQ(dst[8], 0x1p-21f);
  }
}

KERNEL_TEST(kit_masks, laplace_rows_of_floats_add_by_layout) {
  const float window[] = {0.1f, 0.1f, 3.1f, 0.1f, 0.2f};
  float src[20] = {}, sums[3][4];
  std::copy_n(window, 5, src);
  // In exact numbers the three sums are -13.3, 17.7 and 62. The expected floats fix the order of
  // the additions, which differs by layout: the c4 kernel below gives 62 where this one gives
  // 61.9999962.
  ruk_filter_laplace5x5_row_32f_c1(src, sums[0], sums[1], sums[2], 1);
  EXPECT_EQ(sums[0][0], -13.2999992f);
  EXPECT_EQ(sums[1][0], 17.6999989f);
  EXPECT_EQ(sums[2][0], 61.9999962f);
  // The same window again, with its elements four apart, as the first channel of a c4 row sees
  // them.
  for (int k = 0; k < 5; k++) src[4 * k] = window[k];
  ruk_filter_laplace5x5_row_32f_c4(src, sums[0], sums[1], sums[2], 4);
  EXPECT_EQ(sums[2][0], 62);
  src[8] = 0.1f;
  ruk_filter_laplace5x5_row_32f_c4(src, sums[0], sums[1], sums[2], 4);
  EXPECT_EQ(sums[0][0], -1.29999995f);  // -1.30000007 in one channel
}

KERNEL_TEST(kit_masks, loaders_fill_the_last_four_floats) {
  const float src[30] = {};
  uint8_t bytes[1 + 9 * sizeof(float)];
  std::fill(std::begin(bytes), std::end(bytes), 7);
  // One byte off, so the loader must take a buffer that is not aligned.
  float* const buffer = reinterpret_cast<float*>(bytes + 1);
  // A count of 0 must write nothing, not even one group of four.
  ruk_edge_horiz_load_32f(src, buffer, 0, 40);
  EXPECT_EQ(bytes[1], 7);
  ruk_edge_horiz_load_32f(src, buffer, 5, 40);
  // Five columns are rounded up to eight floats, all zero as the source is. The ninth float and
  // the byte before the buffer keep their 7.
  EXPECT_EQ(std::count(std::begin(bytes), std::end(bytes), 0), 8 * sizeof(float));
}

TEST(kit_masks, the_prewitt_loader_cuts_the_step_from_level_avx_on) {
  const float src[] = {1, 2, 3, 4, 5, 6};
  at_every_level([&](ruk_cpu_column cpu) {
    float sum[4];
    ruk_prewitt_vert_load_32f(src, sum, 1, 10);
    // A step of 10 cut to 8 finds the rows at 1, 3 and 5. Taken as it is, the third row is the 6
    // at byte 20, and the second begins in the middle of a float.
    EXPECT_EQ(sum[0], cpu >= ruk_cpu_avx ? 1 + 3 + 5 : 1 + 6);  // the other row is next to nothing
  });
}

KERNEL_TEST(kit_masks, some_means_follow_the_threads_rounding_mode) {
  uint16_t src[5 * 15] = {}, one[4], three[3];
  // Element 6 of the middle row lies inside the window of five pixels both with one channel and,
  // as the first of the third pixel, with three.
  src[2 * 15 + 6] = 1;  // in the middle pixel, whatever the channels
  // Unsigned sums of three pixels, each raised by 32768, so three columns of zeros are 9 * 32768.
  // The extra 1 makes the mean 1/9, which rounds up to 1.
  const uint32_t sums_of_16s[] = {3 * 32768, 3 * 32768 + 1, 3 * 32768};
  int16_t mean_of_16s;
  std::fesetround(FE_UPWARD);
  ruk_filter_lowpass5x5_16u_c1(src + 2 * 15 + 6, 30, one, 2, 1, 1);
  ruk_filter_lowpass5x5_16u_c3(src + 2 * 15 + 6, 30, three, 6, 1, 1);
  ruk_lowpass3x3_row_16s_c1(sums_of_16s, &mean_of_16s, 1);
  // Set back before the checks, so that neither they nor later tests on this thread run with the
  // other mode.
  std::fesetround(FE_TONEAREST);
  // The mean is 1/25. The c1 kernel rounds it up as the thread asks, while the c3 kernel still
  // rounds to the nearest and gives 0.
  EXPECT_EQ(one[0], 1);
  EXPECT_EQ(three[0], 0);
  EXPECT_EQ(mean_of_16s, 1);
}

// The public filters.

template <class T>
filter<T, T> successful(auto run, auto... codes) {
  // Turns a public function into a filter and passes fixed codes after the region, for functions
  // that take them. A failed assertion leaves this call alone; the caller goes on to compare the
  // images.
  return [=](const T* src, int srcStep, T* dst, int dstStep, ruk_size roi, layout) {
    ASSERT_EQ(run(src, srcStep, dst, dstStep, roi, codes...), rukStsNoErr);
  };
}

TEST(kit_masks, sobel_filters_weigh_the_image) {
  at_every_level([&](ruk_cpu_column) {
    // The grain of two bytes is there because the lowest level cuts odd steps, which another test
    // covers.
    holds(horizontal_sobel, 1, c1, successful<int16_t>(ruk_sobel_horiz_16s_c1), sizeof(int16_t));
    holds(vertical_sobel, 1, c1, successful<int16_t>(ruk_sobel_vert_16s_c1), sizeof(int16_t));
  });
}

TEST(kit_masks, edge_filters_of_every_kind_type_and_layout_weigh_the_image) {
  const weights horizontal[] = {horizontal_prewitt, horizontal_sobel};
  const weights vertical[] = {vertical_prewitt, vertical_sobel};
  // In the order of the layout codes, which start at 1: code 2 is c4 and code 3 is c3.
  const layout layouts[] = {c1, c4, c3, ac4};
  // The unnamed argument is there to deduce T; its value is not used.
  const auto check = [&]<class T>(ruk_cpu_column cpu, T, int type) {
    const int grain = cpu == ruk_cpu_sse2 ? sizeof(T) : 1;  // the lowest level cuts odd steps
    for (int kind = 0; kind < 2; kind++) {
      for (int code = 1; code <= 4; code++) {
        SCOPED_TRACE(testing::Message() << "codes " << kind << ", " << type << ", " << code);
        const auto hold_rows = [&](const weights& mask, auto edge_rows) {
          holds(mask, 1, layouts[code - 1], successful<T>(edge_rows, kind, type, code), grain);
        };
        hold_rows(horizontal[kind], ruk_edge_horiz_rows);
        hold_rows(vertical[kind], ruk_edge_vert_rows);
      }
    }
  };
  at_every_level([&](ruk_cpu_column cpu) {
    check(cpu, uint8_t(), 0);
    check(cpu, int16_t(), 1);
    check(cpu, float(), 2);
  });
}

TEST(kit_masks, edge_filters_refuse_unknown_codes) {
  const uint8_t src[9] = {};
  uint8_t dst;
  // Each row has one code just outside its range and two that are valid, and the image is sound,
  // so the status must come from that code.
  const struct {
    int kind, type, layout;
  } unknown[] = {{-1, 0, 1}, {2, 0, 1}, {0, -1, 1}, {0, 3, 1}, {0, 0, 0}, {0, 0, 5}};
  for (const auto& [kind, type, layout] : unknown) {
    for (const auto& filter : {ruk_edge_horiz_rows, ruk_edge_vert_rows}) {
      EXPECT_EQ(filter(src + 4, 3, &dst, 1, {1, 1}, kind, type, layout), rukStsBadArgErr);
    }
  }
}

TEST(kit_masks, sobel_filters_cut_odd_steps_at_the_lowest_level) {
  // Both bytes of the later pixels are 1, so a pixel read at an odd address still gives a value
  // that can be told.
  const int16_t src[16] = {0, 0, 0, 0, 0, 0, 0, 0x0101, 0x0101, 0x0101, 0x0101, 0x0101, 0x0101};
  at_every_level([&](ruk_cpu_column cpu) {
    uint8_t dst[6] = {};
    // Source step 7 and destination step 3, in bytes. Cut to 6 and 2, the second row sees three
    // full pixels below, 4 * 0x0101 = 0x0404, and goes to byte 2. Uncut, it sees weights 1 and 2
    // on full pixels and 0 beyond them, 0x0303, and goes to byte 3, so dst[4] is 3.
    ruk_sobel_horiz_16s_c1(src + 5, 7, reinterpret_cast<int16_t*>(dst), 3, {1, 2});
    EXPECT_EQ(dst[2], cpu == ruk_cpu_sse2 ? 4 : 0);
    EXPECT_EQ(dst[4], cpu == ruk_cpu_sse2 ? 0 : 3);
  });
}

TEST(kit_masks, sobel_filters_check_in_order) {
  int16_t image[9] = {};
  // The first three calls have further wrong arguments after the one that is reported, which fixes
  // the order: pointer, size, step. The last shows that a step shorter than the row is accepted
  // and that memory is asked for after these checks.
  const struct {
    int16_t* dst;
    int step;
    ruk_size roi;
    ruk_status status;
  } calls[] = {
      {nullptr, 0, {0, 1}, rukStsNullPtrErr},
      {image, 0, {1, 0}, rukStsSizeErr},
      {image, 0, {1, 1}, rukStsStepErr},
      {image, 6, {1 << 29, 1}, rukStsMemAllocErr},  // a buffer over 2 GB
  };
  at_every_level([&](ruk_cpu_column) {
    for (const auto& c : calls) {
      EXPECT_EQ(ruk_sobel_horiz_16s_c1(image, 6, c.dst, c.step, c.roi), c.status);
      EXPECT_EQ(ruk_sobel_vert_16s_c1(image, 6, c.dst, c.step, c.roi), c.status);
    }
    // Even an image of one pixel needs a buffer, so it must fail while there is no memory.
    const without_memory exhausted;
    EXPECT_EQ(ruk_sobel_vert_16s_c1(image, 6, image, 6, {1, 1}), rukStsMemAllocErr);
  });
}

}  // namespace

// Row, column and 2-D convolutions.
#include <algorithm>
#include <cfenv>
#include <cmath>
#include <numeric>
#include <span>

#include "kit_test.h"

namespace {

// The last one has float taps, and is given them divided.
enum form { row_filter, column_filter, filter_2d, filter_32f };

// The arguments of any of the filters.
template <class T>
struct call {
  using tap = std::conditional_t<std::is_same_v<T, double>, double, int32_t>;

  form shape;
  const T* src;
  int srcStep;
  T* dst;
  int dstStep;
  ruk_size roi;
  const tap* kernel;
  ruk_size size;
  ruk_point anchor = {size.width - 1, size.height - 1};  // `src` is the first pixel of the window
  // Without effect for double pixels, whose filter takes no divisor. For filter_32f, `run` divides
  // the taps by it.
  int divisor = 1;

  // Row and column filters get one extent and one coordinate of the anchor, the 2-D ones both.
  // filter_32f would fall through to the columns here, so the int16_t overload of `run` deals with
  // it first.
  template <class Line, class Whole>
  ruk_status run(Line along_rows, Line along_columns, Whole whole) const {
    if (shape == filter_2d) {
      return whole(src, srcStep, dst, dstStep, roi, kernel, size, anchor, divisor);
    }
    if (shape == row_filter) {
      return along_rows(src, srcStep, dst, dstStep, roi, kernel, size.width, anchor.x, divisor);
    }
    return along_columns(src, srcStep, dst, dstStep, roi, kernel, size.height, anchor.y, divisor);
  }
};

ruk_status run(const call<uint8_t>& c) {
  return c.run(ruk_filter_row_8u_c1, ruk_filter_column_8u_c1, ruk_filter_8u_c1);
}
ruk_status run(const call<int16_t>& c) {
  if (c.shape == filter_32f) {
    const int taps = c.size.width * c.size.height;
    // The spare element keeps data() from being null when there are no taps, so that the filter
    // meets a size fault rather than a null pointer. A null kernel is handed on as null.
    std::vector<float> kernel(1 + taps);
    for (int k = 0; c.kernel && k < taps; k++) kernel[k] = float(c.kernel[k]) / c.divisor;
    return ruk_filter32f_16s_c1(c.src, c.srcStep, c.dst, c.dstStep, c.roi,
                                c.kernel ? kernel.data() : nullptr, c.size, c.anchor);
  }
  return c.run(ruk_filter_row_16s_c1, ruk_filter_column_16s_c1, ruk_filter_16s_c1);
}
ruk_status run(const call<double>& c) {
  int size = 0;
  ruk_filter_get_buffer_size_64f_c1(c.size, c.roi.width, &size);
  std::vector<uint8_t> buffer(1 + size);  // at the worst address
  return ruk_filter_64f_c1(c.src, c.srcStep, c.dst, c.dstStep, c.roi, c.kernel, c.size, c.anchor,
                           buffer.data() + 1);
}

ruk_size kernel_size(form shape, int taps, int rows_2d = 1) {
  if (shape == column_filter) return {1, taps};
  return {taps, shape == row_filter ? 1 : rows_2d};
}

// Values come from successive calls in the order of the elements, and a `make` that rolls dice
// depends on that. Each result is converted to T, so a fractional tap loses its fraction where
// taps are int32_t.
template <class T, class Make>
std::vector<T> made_by(size_t count, Make make) {
  std::vector<T> values(count);
  std::generate(values.begin(), values.end(), make);
  return values;
}

// What a sum becomes in exact arithmetic. Sums of 8u pixels wrap.
template <class T>
long double exact_pixel(int64_t sum, int divisor) {
  if (std::is_same_v<T, double>) return sum;
  // 2^31 becomes -2^31 here, so with a divisor of 2^24 the pixel is 0 instead of 128.
  if (std::is_same_v<T, uint8_t>) sum = int32_t(sum);
  using limits = std::numeric_limits<T>;
  return std::clamp<long double>((long double)sum / divisor, limits::lowest(), limits::max());
}

// Filters a random image that ends with its last window. A divisor that is a power of two must give
// the exact result, rounded half to even; any other may miss by `slack` before it rounds.
template <class T>
void check_random_call(dice& roll, form shape, int largest_tap, int divisor, double slack) {
  const ruk_size roi = {roll.between(0, 40) ? roll.between(1, 70) : 1100, roll.between(1, 3)};
  const ruk_size size = kernel_size(shape, roll.between(1, 17), roll.between(1, 3));
  const ruk_point anchor = {shape == column_filter ? 0 : roll.between(-1, size.width),
                            shape == row_filter ? 0 : roll.between(-1, size.height)};
  const int width = roi.width + size.width - 1;
  const int stride = width + roll.between(0, 3);
  // The last row stops at `width`, not at `stride`, so no pixel of the vector follows the last
  // window.
  const auto src = made_by<T>((roi.height + size.height - 2) * stride + width,
                              [&] { return T(roll.any<int16_t>()); });
  const auto kernel = made_by<typename call<T>::tap>(
      size.width * size.height, [&] { return roll.between(-largest_tap / 2, largest_tap); });
  // This offset makes the first window begin at index 0 wherever the anchor lies. A 3 by 3 kernel
  // with its anchor at 0, 0 needs 2 * stride + 2; with the anchor at 2, 2 it needs 0.
  const ptrdiff_t origin = (size.height - 1 - anchor.y) * stride + size.width - 1 - anchor.x;
  test_image<T> dst(roll, roi.width, roi.height, 0, sizeof(T));
  ASSERT_EQ(run({shape, src.data() + origin, stride * int(sizeof(T)), dst.data(), dst.step(), roi,
                 kernel.data(), size, anchor, divisor}),
            rukStsNoErr);

  for (int y = 0; y < roi.height; y++) {
    for (int x = 0; x < roi.width; x++) {
      int64_t sum = 0;
      for (int i = 0; i < size.height; i++) {
        for (int j = 0; j < size.width; j++) {
          // The kernel is mirrored: tap 0 meets the last pixel of the window and the last tap the
          // first one.
          const T pixel = src[origin + (y + anchor.y - i) * stride + x + anchor.x - j];
          sum += int64_t(kernel[i * size.width + j]) * int64_t(pixel);
        }
      }
      const long double exact = exact_pixel<T>(sum, divisor);
      // Without slack the two bounds are one number. With 0.05, an exact 6.48 may come out as 6 or
      // 7, while 6.4 has to be 6.
      ASSERT_GE(dst.at(x, y), std::rint(exact - slack)) << x << ", " << y;
      ASSERT_LE(dst.at(x, y), std::rint(exact + slack)) << x << ", " << y;
    }
  }
  ASSERT_TRUE(dst.surroundings_are_untouched());
}

struct weighting {
  int largest_tap;
  int divisor;
  double slack = 0;
};

template <class T>
void convolve_exactly(std::vector<form> shapes, std::vector<weighting> weightings) {
  at_every_level([&](ruk_cpu_column) {
    // New dice at each level roll the same numbers, as the fixed digests further down need too, so
    // every level filters the same images.
    dice roll;
    for (const weighting& w : weightings) {
      SCOPED_TRACE("divisor " + std::to_string(w.divisor));
      for (int i = 0; i < 60; i++) {
        const form shape = shapes[i % shapes.size()];
        ASSERT_NO_FATAL_FAILURE(
            check_random_call<T>(roll, shape, w.largest_tap, w.divisor, w.slack));
      }
    }
  });
}

TEST(kit_convolution, filters_8u) {
  // Taps up to INT32_MAX carry the sums past 32 bits, so that entry tests the wrap. 25 and -3 have
  // no exact inverse and get slack.
  const std::vector<weighting> weightings = {
      {2, 1},        {4, 16},       {30, 64}, {130, 128}, {30000, 1 << 16}, {INT32_MAX, 1 << 24},
      {9, 25, 1e-4}, {9, -3, 1e-4},
  };
  convolve_exactly<uint8_t>({row_filter, column_filter, filter_2d}, weightings);
}

TEST(kit_convolution, filters_16s_along_rows_and_columns) {
  // With taps up to 30, the sums stay within 17 * 30 * 32768 = 16711680, just below 2^24, up to
  // which a float holds every whole number. Taps up to 900 can go past it, and that entry has
  // slack although 4096 is a power of two.
  const std::vector<weighting> weightings = {
      {2, 1}, {4, 8}, {30, 64}, {900, 4096, 0.05}, {9, 25, 0.05}, {9, -30, 0.05},
  };
  convolve_exactly<int16_t>({row_filter, column_filter}, weightings);
}

TEST(kit_convolution, filters_16s_in_2d) {
  // Unlike 8u sums, these must not wrap: 51 taps of 9000 at pixels of -32768 make about -1.5 *
  // 10^10, far past 32 bits, and the result still has to be exact.
  const std::vector<weighting> weightings = {
      {2, 1}, {4, 16}, {9000, 1 << 15}, {INT32_MAX, 1 << 30}, {9, 25, 0.01}, {90000, -99999, 0.01},
  };
  convolve_exactly<int16_t>({filter_2d}, weightings);
}

TEST(kit_convolution, filters_16s_with_floats) {
  const std::vector<weighting> weightings = {{2, 1}, {4, 16}, {9, 25, 0.05}, {9, -30, 0.05}};
  convolve_exactly<int16_t>({filter_32f}, weightings);
}

TEST(kit_convolution, filters_64f) { convolve_exactly<double>({filter_2d}, {{9, 1}, {90000, 1}}); }

// The pixels that the windows of a region cover.
size_t covered(ruk_size roi, ruk_size size) {
  return size_t(roi.width + size.width - 1) * (roi.height + size.height - 1);
}

// The outputs for a source of just the covered pixels.
template <class T, class Tap>
std::vector<T> filtered(form shape, const std::vector<T>& src, ruk_size roi,
                        const std::vector<Tap>& kernel, ruk_size size, int divisor) {
  const int src_step = (roi.width + size.width - 1) * sizeof(T);
  const int dst_step = roi.width * sizeof(T);
  std::vector<T> dst(roi.width * roi.height);
  call<T> c = {shape, src.data(), src_step, dst.data(), dst_step, roi, kernel.data(), size};
  c.divisor = divisor;
  EXPECT_EQ(run(c), rukStsNoErr);
  return dst;
}

// The first output of a row over an image of one value.
template <class T>
int over_flat(form shape, int value, std::vector<int32_t> kernel, int divisor, int width) {
  // Each output is value * (sum of the taps) / divisor in exact arithmetic. The taps and the width
  // can thus pick a form of the filter while the expected number stays easy to work out.
  const ruk_size roi = {width, 1};
  const ruk_size size = kernel_size(shape, kernel.size());
  const std::vector<T> src(covered(roi, size), T(value));
  return filtered(shape, src, roi, kernel, size, divisor)[0];
}

TEST(kit_convolution, holds_sums_at_the_limits_of_its_fast_form) {
  at_every_level([](ruk_cpu_column) {
    EXPECT_EQ(over_flat<uint8_t>(row_filter, 255, {64, 64}, 256, 32), 128);
    EXPECT_EQ(over_flat<uint8_t>(row_filter, 255, {64, 64}, 512, 32), 64);
    // The sum 255 * 129 = 32895 no longer fits into 16 signed bits, while 255 * 128 = 32640 in the
    // other calls does. Over 128 it is just below 257 and saturates.
    EXPECT_EQ(over_flat<uint8_t>(row_filter, 255, {64, 65}, 128, 32), 255);
    EXPECT_EQ(over_flat<uint8_t>(row_filter, 255, {128}, 128, 32), 255);
    // The sum is 2^31 - 65536 = 16383.5 * 2^17, within 32 signed bits; that of the next call is
    // 2^31 and just outside. Both come to 16384.
    EXPECT_EQ(over_flat<int16_t>(filter_2d, -32768, {-32767, -32767, 0}, 1 << 17, 32), 16384);
    EXPECT_EQ(over_flat<int16_t>(filter_2d, -32768, {-32768, -32768}, 1 << 17, 32), 16384);
  });
}

TEST(kit_convolution, divides_as_each_level_does) {
  at_every_level([](ruk_cpu_column level) {
    // 6500 times the float next to 1 / 1000 is just above 6.5.
    EXPECT_EQ(over_flat<int16_t>(filter_2d, 6500, {1, 0, 0}, 1000, 16),
              level == ruk_cpu_sse2 ? 6 : 7);
    // An exact 6.5 goes to the even 6. This call and the next three depart from the one above in
    // the width or the taps, and then every level has to give the result of the exact quotient.
    EXPECT_EQ(over_flat<int16_t>(filter_2d, 6500, {1, 0, 0}, 1000, 15), 6);
    EXPECT_EQ(over_flat<int16_t>(filter_2d, 6500, {1, 0}, 1000, 16), 6);
    EXPECT_EQ(over_flat<int16_t>(filter_2d, 6500, {32767, -32766, 0}, 1000, 16), 6);
    EXPECT_EQ(over_flat<int16_t>(filter_2d, 6500, {32766, -32765, 2, -2}, 1000, 16), 6);
    // The exact quotient is just below 1.5 and would give 1. As a float the divisor is 2^24, which
    // makes it 1.5 and so 2.
    EXPECT_EQ(over_flat<int16_t>(filter_2d, 24576, {1024}, (1 << 24) + 1, 1), 2);
    EXPECT_EQ(over_flat<int16_t>(filter_2d, 2453, {32766, 32766, 0}, 500000, 16),
              level == ruk_cpu_sse2 ? 321 : 322);
    // 5 / 6 is a float before it meets the pixel.
    EXPECT_EQ(over_flat<int16_t>(row_filter, 15, {5, 0, 0}, 6, 32), 13);
    // 287 times the float next to 1 / 82 is just below 3.5.
    EXPECT_EQ(over_flat<uint8_t>(row_filter, 41, {7, 0, 0}, 82, 32), 3);

    // The sum is 148.5 * 2^21 + 10, which a float cannot tell from the tie.
    std::vector<int32_t> kernel(42, 32766);
    // The 43 taps add up to 1396534, and times 223 that is 311427082. Floats of this size are 32
    // apart, so the 10 above the tie is lost and 148.5 goes to the even 148.
    kernel.push_back(20362);
    for (int width : {1, 32}) {
      EXPECT_EQ(over_flat<uint8_t>(filter_2d, 223, kernel, 1 << 21, width),
                level == ruk_cpu_avx2 ? 148 : 149);
    }
    EXPECT_EQ(over_flat<uint8_t>(row_filter, 223, kernel, 1 << 21, 16), 149);
    EXPECT_EQ(over_flat<uint8_t>(row_filter, 1, {INT32_MIN}, INT32_MIN, 1), 1);
  });
}

TEST(kit_convolution, rounds_in_the_callers_mode_where_a_level_has_vectors) {
  at_every_level([](ruk_cpu_column level) {
    // Each quotient is 3.5.
    const auto truncated_from = [=](ruk_cpu_column first) { return level >= first ? 3 : 4; };
    // Toward zero 3.5 becomes 3, to nearest 4, so the result tells whether a form obeys the mode.
    // The mode is put back at the end of the body; EXPECT, unlike ASSERT, does not return early
    // and leave it changed.
    std::fesetround(FE_TOWARDZERO);
    EXPECT_EQ(over_flat<int16_t>(row_filter, 1, {1, 3, 3}, 2, 7), 4);
    // The width decides too: a row of 7 gives 4 at every level, one of 15 obeys the mode from avx
    // on and one of 16 from sse3 on.
    EXPECT_EQ(over_flat<int16_t>(row_filter, 1, {1, 3, 3}, 2, 15), truncated_from(ruk_cpu_avx));
    EXPECT_EQ(over_flat<int16_t>(row_filter, 1, {1, 3, 3}, 2, 16), truncated_from(ruk_cpu_sse3));
    EXPECT_EQ(over_flat<int16_t>(column_filter, 1, {3, 4}, 2, 16), truncated_from(ruk_cpu_avx));
    EXPECT_EQ(over_flat<int16_t>(column_filter, 1, {40000, 7, -40000}, 2, 16),
              truncated_from(ruk_cpu_avx));
    EXPECT_EQ(over_flat<int16_t>(filter_2d, 1, {1, 3, 3}, 2, 32), 4);
    EXPECT_EQ(over_flat<uint8_t>(filter_2d, 1, {1, 3, 3}, 2, 32), truncated_from(ruk_cpu_avx2));
    EXPECT_EQ(over_flat<uint8_t>(row_filter, 1, {-1, -3, -3}, -2, 15), 4);
    EXPECT_EQ(over_flat<uint8_t>(row_filter, 1, {-1, -3, -3}, -2, 16),
              truncated_from(ruk_cpu_sse3));
    EXPECT_EQ(over_flat<int16_t>(filter_32f, 1, {1, 3, 3}, 2, 16), truncated_from(ruk_cpu_avx));
    std::fesetround(FE_TONEAREST);
  });
}

TEST(kit_convolution, raises_no_exception_where_a_pixel_saturates) {
  at_every_level([](ruk_cpu_column) {
    std::feclearexcept(FE_ALL_EXCEPT);
    // The quotient is 382.5 here and 57342.25 in the next call. Turning either into an integer
    // would raise inexact, so the clamp has to come first.
    EXPECT_EQ(over_flat<uint8_t>(filter_2d, 255, {-3, -3}, -4, 32), 255);
    EXPECT_EQ(over_flat<int16_t>(filter_2d, 32767, {-3, -3, -1}, -4, 32), 32767);
    EXPECT_FALSE(std::fetestexcept(FE_ALL_EXCEPT));
  });
}

TEST(kit_convolution, stores_what_is_not_a_number_as_each_level_does) {
  at_every_level([](ruk_cpu_column level) {
    // The tap is 0 / 0.
    EXPECT_EQ(over_flat<int16_t>(filter_32f, 1, {0}, 0, 1), level >= ruk_cpu_avx ? INT16_MAX : 0);
  });
}

// A digest of the outputs for kernels of 1 to 19 taps a row and rows of many widths. The taps are
// large and cancel over a bright, nearly flat image, so that the roundings of the partial sums show
// in most outputs.
template <class T>
uint32_t digest_of_outputs(form shape, int divisor) {
  dice roll;
  const auto around_zero = [&](int reach) {
    return roll.any<uint16_t>() % (2 * reach + 1) - reach;
  };
  const auto any_pixel = [&] { return 30000 + around_zero(2); };
  // As a double a tap keeps its sevenths, which no binary fraction holds exactly, so double sums
  // round as well; as int32_t it is cut to a whole number.
  const auto any_tap = [&] { return around_zero(30000) * 3 / 7.0; };
  uint32_t digest = 0;
  for (int taps = 1; taps < 20; taps++) {
    for (int width : {3, 7, 15, 16, 47}) {
      const ruk_size roi = {width, 16};
      const ruk_size size = kernel_size(shape, taps, 3);
      const auto src = made_by<T>(covered(roi, size), any_pixel);
      auto kernel = made_by<typename call<T>::tap>(size.width * size.height, any_tap);
      // The sum starts at 1, so taking it off one tap leaves integer taps that add up to -1.
      const int excess = std::accumulate(kernel.begin(), kernel.end(), 1);
      kernel[roll.any<uint16_t>() % kernel.size()] -= excess;
      const std::vector<T> dst = filtered(shape, src, roi, kernel, size, divisor);
      for (std::byte byte : std::as_bytes(std::span(dst))) {
        digest = (digest ^ uint8_t(byte)) * 16777619;
      }
    }
  }
  return digest;
}

// The digests were made with each order written out as an expression of its own.
TEST(kit_convolution, adds_in_the_order_of_each_level) {
  struct of_level {
    uint32_t rows, columns, floats, doubles;
  };
  // Indexed by level, so the rows have to stay in the order of ruk_cpu_column. Levels with equal
  // entries in a column have to give the same outputs for that filter.
  const of_level digests[] = {
      {0x54FC0B12, 0xE993BF67, 0x3D34415C, 0x3DAC74AA},  // sse2
      {0xF03A7794, 0x4BAA3020, 0x13384669, 0x3DAC74AA},  // sse3
      {0xF03A7794, 0x4BAA3020, 0xD1A3D96C, 0xC1A02C2C},  // ssse3
      {0xF03A7794, 0x4BAA3020, 0xD1A3D96C, 0xC1A02C2C},  // ssse3_movbe
      {0x41938E03, 0x9D353643, 0xAAC96EBF, 0xC1A02C2C},  // sse41
      {0x6FDE610E, 0xFE31015A, 0x8B856C92, 0x432C71D1},  // avx
      {0xD3F19D51, 0x4C6D8D85, 0xDAA0F695, 0x7F4EF9A0},  // avx2
  };
  at_every_level([&](ruk_cpu_column level) {
    EXPECT_EQ(digest_of_outputs<int16_t>(row_filter, 6), digests[level].rows);
    EXPECT_EQ(digest_of_outputs<int16_t>(column_filter, 10), digests[level].columns);
    EXPECT_EQ(digest_of_outputs<int16_t>(filter_32f, 10), digests[level].floats);
    EXPECT_EQ(digest_of_outputs<double>(filter_2d, 1), digests[level].doubles);
  });
}

bool between(ruk_cpu_column level, ruk_cpu_column first, ruk_cpu_column last) {
  return level >= first && level <= last;
}

// Copies two rows with steps one byte longer than a whole number of pixels. Returns whether the
// second row is read and written at these steps; if not, it must be at the whole ones.
template <class T>
bool walks_odd_steps(form shape) {
  constexpr int width = 32;
  constexpr int whole_step = (width + 2) * sizeof(T);
  // The last tap meets the first pixel of its window, so this kernel copies the source unchanged.
  const typename call<T>::tap last_tap_only[] = {0, 0, 1};
  std::vector<T> src(5 * (width + 2));
  std::vector<T> dst(src.size());
  std::iota(src.begin(), src.end(), T(1.1));  // no first byte is zero
  EXPECT_EQ(run({shape,
                 src.data(),
                 whole_step + 1,
                 dst.data(),
                 whole_step + 1,
                 {width, 2},
                 last_tap_only,
                 kernel_size(shape, 3)}),
            rukStsNoErr);
  const auto copied_at = [&](int step) {
    return std::memcmp(reinterpret_cast<char*>(dst.data()) + step,
                       reinterpret_cast<char*>(src.data()) + step, width * sizeof(T)) == 0;
  };
  // At the odd steps the first byte of dst[width + 2] is left at zero, while no first byte of the
  // source is zero, so the two differ. At whole steps that element is copied and they are equal.
  const bool odd = copied_at(whole_step + 1) && dst[width + 2] != src[width + 2];
  // Reading at one kind of step and writing at the other fits neither case and fails.
  EXPECT_TRUE(odd || copied_at(whole_step));
  return odd;
}

TEST(kit_convolution, walks_odd_steps_as_each_level_does) {
  at_every_level([](ruk_cpu_column level) {
    EXPECT_FALSE(walks_odd_steps<int16_t>(row_filter));
    EXPECT_FALSE(walks_odd_steps<int16_t>(filter_2d));
    EXPECT_EQ(walks_odd_steps<int16_t>(column_filter), between(level, ruk_cpu_sse3, ruk_cpu_sse41));
    EXPECT_EQ(walks_odd_steps<double>(filter_2d), between(level, ruk_cpu_ssse3, ruk_cpu_sse41));
  });
}

// Spoils one argument after the other of a call whose steps are as short as they may be. Each fault
// is joined by one that is checked later.
template <class T>
void refuses(form shape) {
  constexpr int pixel = sizeof(T);
  const T src[12] = {};
  // The zero taps would write 0, so a 1 that is still there shows that a refused call left the
  // output alone.
  T dst[4] = {1};
  const typename call<T>::tap kernel[3] = {};
  const ruk_size size = kernel_size(shape, 3);
  // 4 outputs need 4 + size.width - 1 source pixels a row, so one byte less in either step is a
  // fault.
  const call<T> sound = {shape,  src, (3 + size.width) * pixel, dst, 4 * pixel, {4, 1},
                         kernel, size};
  const auto status_with = [&](auto... faults) {
    call<T> c = sound;
    (faults(c), ...);
    return run(c);
  };
  const auto no_src = [](call<T>& c) { c.src = nullptr; };
  const auto no_dst = [](call<T>& c) { c.dst = nullptr; };
  const auto no_kernel = [](call<T>& c) { c.kernel = nullptr; };
  const auto no_width = [](call<T>& c) { c.roi.width = 0; };
  const auto no_height = [](call<T>& c) { c.roi.height = -1; };
  const auto no_taps = [](call<T>& c) { c.size = kernel_size(c.shape, 0); };
  const auto no_divisor = [](call<T>& c) { c.divisor = 0; };
  const auto short_src = [](call<T>& c) { c.srcStep--; };
  const auto short_dst = [](call<T>& c) { c.dstStep--; };
  // The bytes of a row this wide can overflow an int, and a wrapped number must not pass as one
  // that fits the step.
  const auto widest = [](call<T>& c) { c.roi.width = INT32_MAX; };

  EXPECT_EQ(status_with(no_src, no_width), rukStsNullPtrErr);
  EXPECT_EQ(status_with(no_dst, no_height), rukStsNullPtrErr);
  EXPECT_EQ(status_with(no_kernel, no_taps), rukStsNullPtrErr);
  EXPECT_EQ(status_with(no_width, short_src), rukStsSizeErr);
  EXPECT_EQ(status_with(no_height, short_dst), rukStsSizeErr);
  EXPECT_EQ(status_with(no_taps, no_divisor), rukStsSizeErr);
  if (std::is_integral_v<T> && shape != filter_32f) {
    // The 16s row and column filters look at the divisor before the pointers, the other integer
    // filters after them. All of them do so before they look at the steps.
    const bool kernel_first = std::is_same_v<T, int16_t> && shape != filter_2d;
    EXPECT_EQ(status_with(no_divisor, no_src), kernel_first ? rukStsDivisorErr : rukStsNullPtrErr);
    EXPECT_EQ(status_with(no_divisor, short_src), rukStsDivisorErr);
  }
  EXPECT_EQ(status_with(short_src), rukStsStepErr);
  EXPECT_EQ(status_with(short_dst), rukStsStepErr);
  EXPECT_EQ(status_with(widest), rukStsStepErr);
  EXPECT_EQ(dst[0], 1);

  const without_memory none;
  // The integer filters take memory at every level but sse2. Where it is refused, the call has to
  // fail and leave dst[0] at 1; where none is needed, the zero taps write 0.
  const bool needs_memory = std::is_integral_v<T> && ruk_dispatch_index != ruk_cpu_sse2;
  EXPECT_EQ(run(sound), needs_memory ? rukStsMemAllocErr : rukStsNoErr);
  EXPECT_EQ(dst[0], needs_memory ? 1 : 0);
}

TEST(kit_convolution, refuses_faulty_arguments) {
  at_every_level([](ruk_cpu_column) {
    for (form shape : {row_filter, column_filter, filter_2d}) {
      SCOPED_TRACE("form " + std::to_string(shape));
      refuses<uint8_t>(shape);
      refuses<int16_t>(shape);
    }
    refuses<int16_t>(filter_32f);
    refuses<double>(filter_2d);
  });
}

TEST(kit_convolution, refuses_kernels_too_large_for_their_memory) {
  at_every_level([](ruk_cpu_column level) {
    // These are far fewer taps than the sizes below claim, so a refusal has to come before the
    // kernel is read.
    const int32_t kernel[257] = {};
    const float tap = 0;
    uint8_t byte = 0;
    int16_t word = 0;
    if (level != ruk_cpu_sse2) {
      // 2^15 * 2^15 taps of 4 bytes are 2^32 bytes, which would wrap to 0 in 32 bits. The source
      // step of INT32_MAX keeps the step check from answering first.
      for (ruk_size size : {ruk_size{1 << 15, 1 << 15}, ruk_size{1 << 29, INT32_MAX}}) {
        EXPECT_EQ(ruk_filter_8u_c1(&byte, INT32_MAX, &byte, 1, {1, 1}, kernel, size, {}, 1),
                  rukStsMemAllocErr);
        EXPECT_EQ(ruk_filter_16s_c1(&word, INT32_MAX, &word, 2, {1, 1}, kernel, size, {}, 1),
                  rukStsMemAllocErr);
        EXPECT_EQ(ruk_filter32f_16s_c1(&word, INT32_MAX, &word, 2, {1, 1}, &tap, size, {}),
                  rukStsMemAllocErr);
      }
      EXPECT_EQ(ruk_filter_column_8u_c1(&byte, 1, &byte, 1, {1, 1}, kernel, 1 << 29, 0, 1),
                rukStsMemAllocErr);
    }
    EXPECT_EQ(over_flat<int16_t>(row_filter, 3, std::vector(300, 1), 1, 20), 900);
    const without_memory none;
    // 256 taps need no memory, so the null source is what is found; with one tap more, memory is
    // asked for before the pointers are checked.
    EXPECT_EQ(ruk_filter_row_16s_c1(nullptr, 2, &word, 2, {1, 1}, kernel, 256, 0, 1),
              rukStsNullPtrErr);
    EXPECT_EQ(ruk_filter_row_16s_c1(nullptr, 2, &word, 2, {1, 1}, kernel, 257, 0, 1),
              rukStsMemAllocErr);
  });
}

TEST(kit_convolution, asks_for_a_buffer_at_the_levels_that_pad_the_kernel) {
  at_every_level([](ruk_cpu_column level) {
    const bool pads = between(level, ruk_cpu_ssse3, ruk_cpu_sse41);
    int size = -1;
    EXPECT_EQ(ruk_filter_get_buffer_size_64f_c1({5, 5}, 0, nullptr), rukStsNullPtrErr);
    EXPECT_EQ(ruk_filter_get_buffer_size_64f_c1({5, 5}, 0, &size), rukStsSizeErr);
    EXPECT_EQ(ruk_filter_get_buffer_size_64f_c1({5, 0}, 9, &size), rukStsSizeErr);
    // 2^14 * 2^14 doubles are 2^31 bytes, one more than an int holds.
    for (int side : {1 << 14, INT32_MAX}) {
      EXPECT_EQ(ruk_filter_get_buffer_size_64f_c1({side, side}, 9, &size),
                pads ? rukStsSizeErr : rukStsNoErr);
      EXPECT_EQ(size, pads ? -1 : 0);
    }
    EXPECT_EQ(ruk_filter_get_buffer_size_64f_c1({5, 5}, 9, &size), rukStsNoErr);
    EXPECT_EQ(size, pads ? 595 : 0);

    const double ones[] = {1, 1, 1};
    alignas(16) double dst[16];
    EXPECT_EQ(ruk_filter_64f_c1(ones, 8, dst, 8, {1, 1}, ones, {1, 1}, {}, nullptr),
              pads ? rukStsNullPtrErr : rukStsNoErr);

    // The padding meets the pixel next to the first window.
    const double src[18] = {1, 1, 1, INFINITY};
    // Zero times INFINITY is not a number, so dst[0] shows whether a padding tap was multiplied
    // in. The infinite pixel lies just past the first window, so without padding dst[0] is 3.
    EXPECT_EQ(run({filter_2d, src, sizeof src, dst, sizeof dst, {16, 1}, ones, {3, 1}}),
              rukStsNoErr);
    EXPECT_EQ(std::isnan(dst[0]), pads);
  });
}

}  // namespace

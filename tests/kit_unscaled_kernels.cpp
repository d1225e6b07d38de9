// The arithmetic kernels that need no scale.
#include "kit/arith/unscaled_kernels.h"

#include <bit>
#include <cmath>
#include <functional>
#include <limits>

#include "kit_test.h"

namespace {

// How a kernel is called. It may leave out the second source.
template <class S, class D>
using form =
    std::function<void(test_image<S>& src1, test_image<S>& src2, test_image<D>& dst, ruk_size roi)>;

// The trailing constants are deduced both from the kernel's type and from the arguments, so the
// two must agree exactly: an int would not match an int64_t parameter. A pointer is captured as a
// pointer, so what it points to must live until the form has run.
template <class S, class D, class Result, class... Constant>
form<S, D> form_of(Result (*kernel)(const S*, int64_t, D*, int64_t, int64_t, int64_t, Constant...),
                   Constant... constant) {
  return [=](auto& src, auto&, auto& dst, ruk_size roi) {
    kernel(src.data(), src.step(), dst.data(), dst.step(), roi.height, roi.width, constant...);
  };
}

// A kernel with two sources cannot match the overload above, whose fifth parameter is an integer
// where this one has a pointer.
template <class S, class D, class Result>
form<S, D> form_of(Result (*kernel)(const S*, int64_t, const S*, int64_t, D*, int64_t, int64_t,
                                    int64_t)) {
  return [=](auto& src1, auto& src2, auto& dst, ruk_size roi) {
    kernel(src1.data(), src1.step(), src2.data(), src2.step(), dst.data(), dst.step(), roi.height,
           roi.width);
  };
}

// These kernels take no steps and so know nothing of rows; the form calls them once for each row.
// Length is deduced, so whatever type a kernel counts in will do.
template <class T, class Length>
form<T, T> form_of(void (*kernel)(const T*, T*, Length)) {
  return [=](auto& src, auto&, auto& dst, ruk_size roi) {
    for (int y = 0; y < roi.height; y++) kernel(src.row(y), dst.row(y), roi.width);
  };
}

// Numbers of every size: the lowest integers, and reals whose sums and products round, overflow or
// are not numbers.
template <class T>
struct number {
  static T any(dice& roll) {
    using range = std::numeric_limits<T>;
    // Six of the sixteen kinds choose an extreme real and one the lowest integer. The others give
    // ordinary numbers, such as 12.345 from a roll of 12345.
    const int kind = roll.between(0, 15);
    if constexpr (std::is_integral_v<T>) {
      return kind ? roll.any<T>() : range::min();
    } else {
      // In floats, 3e38 overflows when it is doubled or squared, 1e8 swallows an added 1, and
      // infinity less infinity is not a number.
      constexpr T extremes[] = {0,       T(1e-10),          T(1e8),
                                T(3e38), range::infinity(), range::quiet_NaN()};
      return kind < 6 ? extremes[kind] : T(roll.between(-99999, 99999)) / 1000;
    }
  }
  // Only NaN differs from itself, so two NaNs count as the same whatever their bits. Zeros of
  // either sign are equal too, so a wrong sign of zero passes here.
  static bool same(T a, T b) { return a == b || (a != a && b != b); }
};
template <class T>
struct number<ruk_complex<T>> {
  static ruk_complex<T> any(dice& roll) { return {number<T>::any(roll), number<T>::any(roll)}; }
  static bool same(ruk_complex<T> a, ruk_complex<T> b) {
    return number<T>::same(a.re, b.re) && number<T>::same(a.im, b.im);
  }
};

template <class T>
test_image<T> numbers(dice& roll, ruk_size size) {
  test_image<T> image(roll, size.width, size.height);
  image.fill(roll, number<T>::any);
  return image;
}

// Holds a kernel to rule(src1, src2, dst), into a source or not.
template <class S, class D>
void follows(const form<S, D>& kernel, std::type_identity_t<std::function<D(S, S, D)>> rule) {
  dice roll;
  for (int i = 0; i < 50; i++) {
    const ruk_size roi = {roll.between(1, 70), roll.between(1, 3)};
    test_image<S> src1 = numbers<S>(roll, roi);
    test_image<S> src2 = numbers<S>(roll, roi);
    test_image<D> apart = numbers<D>(roll, roi);
    test_image<D>* dst = &apart;
    if constexpr (std::is_same_v<S, D>) {
      // Every other round works in place, which needs equal types. The second source is never the
      // destination, so it needs no copy.
      if (i % 2) dst = &src1;
    }
    // Both copies must be taken before the call: in place the kernel overwrites src1, and a rule
    // that accumulates needs what the destination held.
    const test_image<S> first = src1;
    const test_image<D> before = *dst;
    kernel(src1, src2, *dst, roi);
    for (int y = 0; y < roi.height; y++) {
      for (int x = 0; x < roi.width; x++) {
        // The result is converted to D and then compared without tolerance, so a rule has to round
        // in the same steps as its kernel.
        const D expected = rule(first.at(x, y), src2.at(x, y), before.at(x, y));
        ASSERT_TRUE(number<D>::same(dst->at(x, y), expected)) << "at " << x << ", " << y;
      }
    }
    ASSERT_TRUE(dst->surroundings_are_untouched());
  }
}

KERNEL_TEST(kit_unscaled_kernels, add_to_floats) {
  const auto sum = [](float a, float, float before) { return before + a; };
  follows(form_of(ruk_add_8u32f_c1_ip_kernel), sum);
  follows(form_of(ruk_add_8s32f_c1_ip_kernel), sum);
  follows(form_of(ruk_add_16u32f_c1_ip_kernel), sum);

  const auto sum_of_squares = [](float a, float, float before) { return before + a * a; };
  follows(form_of(ruk_add_square_8u32f_c1_ip_kernel), sum_of_squares);
  follows(form_of(ruk_add_square_8s32f_c1_ip_kernel), sum_of_squares);
  follows(form_of(ruk_add_square_16u32f_c1_ip_kernel), sum_of_squares);
  follows(form_of(ruk_add_square_32f_c1_ip_kernel), sum_of_squares);

  const auto sum_of_products = [](float a, float b, float before) { return before + a * b; };
  follows(form_of(ruk_add_product_8u32f_c1_ip_kernel), sum_of_products);
  follows(form_of(ruk_add_product_8s32f_c1_ip_kernel), sum_of_products);
  follows(form_of(ruk_add_product_16u32f_c1_ip_kernel), sum_of_products);

  // The forms below keep the address of this local, which outlives them all.
  constexpr float weight = 0.3f;
  // With 10 before and a source of 20 this gives 10 + 0.3 * 10 = 13. Weighting both terms
  // separately would be equal on paper but could round differently.
  const auto average = [](float a, float, float before) { return before + weight * (a - before); };
  follows(form_of(ruk_add_weighted_8u32f_c1_ip_kernel, &weight), average);
  follows(form_of(ruk_add_weighted_8s32f_c1_ip_kernel, &weight), average);
  follows(form_of(ruk_add_weighted_16u32f_c1_ip_kernel, &weight), average);
  follows(form_of(ruk_add_weighted_32f_c1_ip_kernel, &weight), average);
}

KERNEL_TEST(kit_unscaled_kernels, find_distances_and_extremes) {
  // Bytes widen to int before the subtraction, so 3 and 200 give -197 and then 197, which fits a
  // byte again.
  const auto distance = [](auto a, auto b, auto) { return std::abs(a - b); };
  follows(form_of(ruk_abs_diff_8u_c1_kernel), distance);
  follows(form_of(ruk_abs_diff_32f_c1_kernel), distance);
  follows(form_of(ruk_abs_diff_32f_c1_kernel_nt), distance);

  const int64_t value = -56;  // its low byte is 200
  // Only the low byte of the constant counts: a pixel of 10 gives 190, not 66.
  follows(form_of(ruk_abs_diff_c_8u_c1_kernel, value),
          [](int a, int, int) { return std::abs(a - 200); });
  constexpr float origin = 0.3f;
  const auto from_origin = [](float a, float, float) { return std::abs(a - origin); };
  follows(form_of(ruk_abs_diff_c_32f_c1_kernel, &origin), from_origin);
  follows(form_of(ruk_abs_diff_c_32f_c1_kernel_nt, &origin), from_origin);

  // These kernels combine the source with what the destination holds, so the rule reads its third
  // argument.
  follows(form_of(ruk_min_every_16u_kernel), [](int a, int, int b) { return std::min(a, b); });
  follows(form_of(ruk_max_every_16u_kernel), [](int a, int, int b) { return std::max(a, b); });
}

KERNEL_TEST(kit_unscaled_kernels, find_magnitudes_and_squares) {
  // The lowest integer has no positive counterpart, so the rule saturates: -32768 becomes 32767.
  // Testing for it first also keeps std::abs from overflowing on 32 bits.
  const auto magnitude = []<class T>(T a, T, T) {
    return a == std::numeric_limits<T>::min() ? std::numeric_limits<T>::max() : std::abs(a);
  };
  follows(form_of(ruk_abs_16s_kernel), magnitude);
  follows(form_of(ruk_abs_32s_kernel), magnitude);

  const auto square = [](double a, double, double) { return a * a; };
  follows(form_of(ruk_sqr_64f_kernel), square);
  follows(form_of(ruk_sqr_64f_kernel_pf), square);
  const auto complex_square = []<class T>(ruk_complex<T> a, ruk_complex<T>, ruk_complex<T>) {
    return ruk_complex<T>{a.re * a.re - a.im * a.im, 2 * (a.re * a.im)};
  };
  follows(form_of(ruk_sqr_32fc_kernel), complex_square);
  follows(form_of(ruk_sqr_64fc_kernel), complex_square);
  // Equal to the rule above on paper, but it rounds after the sum and the difference instead of
  // after the two squares. The exact comparison therefore needs one rule for each kind of kernel.
  const auto factored_square = []<class T>(ruk_complex<T> a, ruk_complex<T>, ruk_complex<T>) {
    return ruk_complex<T>{(a.re + a.im) * (a.re - a.im), 2 * (a.re * a.im)};
  };
  follows(form_of(ruk_sqr_32fc_kernel_pf), factored_square);
  follows(form_of(ruk_sqr_64fc_kernel_pf), factored_square);
}

KERNEL_TEST(kit_unscaled_kernels, clear_the_sign_of_any_float) {
  const float values[] = {-0.0f, -2.5f, -INFINITY, -NAN};
  const double wide_values[] = {-0.0, -2.5, -INFINITY, -NAN};
  float found[4];
  double wide_found[4];
  ruk_abs_32f_kernel(values, found, 4);
  ruk_abs_64f_kernel(wide_values, wide_found, 4);
  for (int i = 0; i < 4; i++) {
    // Every input has its sign bit set, so negating it gives the expected bits, for the NaN too.
    // Comparing values could not tell -0 from 0.
    EXPECT_EQ(std::bit_cast<uint32_t>(found[i]), std::bit_cast<uint32_t>(-values[i]));
    EXPECT_EQ(std::bit_cast<uint64_t>(wide_found[i]), std::bit_cast<uint64_t>(-wide_values[i]));
  }
  // Subtracting the values from themselves gives NaN for the infinity, and on x86 that NaN has its
  // sign bit set unless the kernel clears it. The steps can be 0 because there is one row.
  ruk_abs_diff_32f_c1_kernel(values, 0, values, 0, found, 0, 1, 4);
  for (float difference : found) EXPECT_FALSE(std::signbit(difference));
}

}  // namespace

// The arithmetic kernels that need no scale: each is one rule over the elements.
#include "kit/arith/unscaled_rules.h"
#include "kit/core/rows.h"
#include "kit/core/types.h"

namespace LEVEL {
namespace {

// The general rule has to keep the lowest integer from overflowing. A float needs only its sign
// bit cleared, which covers -0 and NaN as well.
template <>
constexpr auto magnitude<float> = [](float x) { return __builtin_fabsf(x); };
template <>
constexpr auto magnitude<double> = [](double x) { return __builtin_fabs(x); };
template <>
constexpr auto distance<float> = [](float a, float b) { return magnitude<float>(a - b); };

constexpr auto square = [](double x) { return x * x; };

// Doubling the product by a sum adds no rounding: 3 + 2i gives 9 - 4 = 5 and 6 + 6 = 12.
constexpr auto complex_square = []<class T>(ruk_complex<T> x) {
  const T product = x.re * x.im;
  return ruk_complex<T>{x.re * x.re - x.im * x.im, product + product};
};

// The real part is formed without squares, which may overflow where it does not: for 1e20 + 1e20i
// in floats it is 0 * 2e20 = 0.
constexpr auto factored_square = []<class T>(ruk_complex<T> x) {
  const T product = x.re * x.im;
  return ruk_complex<T>{(x.re - x.im) * (x.re + x.im), product + product};
};

template <auto rule, class T>
void apply(const T* src, T* dst, int len) {
  map(len, 1, rule, rows(dst, 0), rows(src, 0));
}

// srcDst is the second source as well as the destination, so each result replaces the element it
// was made from.
template <auto rule>
void every(const uint16_t* src, uint16_t* srcDst, uint32_t len) {
  map(len, 1, rule, rows(srcDst, 0), rows(src, 0), rows<const uint16_t>(srcDst, 0));
}

template <class T>
ruk_status add(const T* src, int64_t srcStep, float* srcDst, int64_t srcDstStep, int64_t height,
               int64_t width) {
  const auto rule = [](float x, float sum) { return x + sum; };
  map(width, height, rule, rows(srcDst, srcDstStep), rows(src, srcStep),
      rows<const float>(srcDst, srcDstStep));
  return rukStsNoErr;
}

template <class T>
ruk_status add_product(const T* src1, int64_t src1Step, const T* src2, int64_t src2Step,
                       float* srcDst, int64_t srcDstStep, int64_t height, int64_t width) {
  // Of bytes only the product is converted. That of signed ones may be -0, which no integer is.
  using Factor = std::conditional_t<std::is_same_v<T, uint8_t>, int, float>;
  // Two bytes give at most 255 * 255 = 65025, exact in an int and in a float. Products of 16u may
  // pass the range of int, so their factors are floats. For signed bytes -5 * 0 must be -0: added
  // to a sum of -0 it leaves -0, where an integer 0 would give +0.
  const auto rule = [](Factor a, Factor b, float sum) { return a * b + sum; };
  map(width, height, rule, rows(srcDst, srcDstStep), rows(src1, src1Step), rows(src2, src2Step),
      rows<const float>(srcDst, srcDstStep));
  return rukStsNoErr;
}

template <class T>
ruk_status add_square(const T* src, int64_t srcStep, float* srcDst, int64_t srcDstStep,
                      int64_t height, int64_t width) {
  return add_product(src, srcStep, src, srcStep, srcDst, srcDstStep, height, width);
}

template <class T>
ruk_status add_weighted(const T* src, int64_t srcStep, float* srcDst, int64_t srcDstStep,
                        int64_t height, int64_t width, const float* alpha) {
  // The weight is formed once, ahead of the pixels. At 0.25, a source of 10 moves a mean of 2 to 8
  // * 0.25 + 2 = 4.
  const auto rule = [weight = constant_at(alpha)](float x, float mean) {
    return (x - mean) * weight + mean;
  };
  map(width, height, rule, rows(srcDst, srcDstStep), rows(src, srcStep),
      rows<const float>(srcDst, srcDstStep));
  return rukStsNoErr;
}

template <class T>
void abs_diff(const T* src1, int64_t src1Step, const T* src2, int64_t src2Step, T* dst,
              int64_t dstStep, int64_t height, int64_t width) {
  map(width, height, distance<T>, rows(dst, dstStep), rows(src1, src1Step), rows(src2, src2Step));
}

template <class T, class Constant>
void abs_diff_c(const T* src, int64_t srcStep, T* dst, int64_t dstStep, int64_t height,
                int64_t width, Constant value) {
  // The constant is cut to the pixel's type before the map: for bytes 300 becomes 44, and a pixel
  // of 40 then gives 4.
  const auto rule = [origin = T(per_channel<c1>(value).channel[0])](T x) {
    return distance<T>(x, origin);
  };
  map(width, height, rule, rows(dst, dstStep), rows(src, srcStep));
}

}  // namespace
}  // namespace LEVEL

#include "kit/arith/unscaled_kernels.h"

// Kernels that sum vectors of floating-point and complex numbers, in the lanes of vectors.
#include <type_traits>

#include "kit/core/control.h"
#include "kit/core/lane_sum.h"
#include "kit/core/rounding.h"
#include "kit/core/rows.h"
#include "kit/core/types.h"
#include "kit/stat/float_sums.h"
#include "kit/stat/reduce.h"

namespace LEVEL {
namespace {

struct norm_inf : maximum {
  static constexpr auto term = [](auto x) { return decltype(x)(__builtin_fabs(x)); };
};
struct norm_l1 : addition {
  static constexpr auto term = norm_inf::term;
};
struct norm_l2 : addition {
  static constexpr auto term = [](auto x) { return x * x; };
};

// The norm of the numbers component(i), which are made of `src`.
template <class Norm, class T, class Component>
T norm_of(Component component, const T* src, uint32_t len) {
  const auto term = [=](ptrdiff_t i) { return Norm::term(component(i)); };
  const auto [left, right] = norm_lanes<Norm>(term, src, len).lane;
  // Which of them comes last matters where one is not a number.
  return sizeof(T) == sizeof(float) ? Norm::join(right, left) : Norm::join(left, right);
}

template <class Norm, class T>
void norm(const T* src, uint32_t len, T* norm) {
  *norm = norm_of<Norm>(terms_at<T>(src), src, len);
}

template <class Norm, class T>
void norm_diff(const T* src1, const T* src2, uint32_t len, T* norm) {
  const auto first = terms_at<T>(src1);
  const auto second = terms_at<T>(src2);
  *norm = norm_of<Norm>([=](ptrdiff_t i) { return first(i) - second(i); }, src1, len);
}

// Whether a vector of doubles starts in the second half of 16 bytes.
bool starts_halfway(const void* src) { return reinterpret_cast<uintptr_t>(src) / 8 % 2 != 0; }

void sum_64f(const double* src, int len, double* sum) {
  const auto term = terms_at<double>(src);
  lanes<double, 8> all;
  ptrdiff_t next = all.add<1>(term, 0, starts_halfway(src));
  next = all.add<8>(term, next, len);
  auto pair = all.paired<2>();
  pair.add<2, 1>(term, next, len);
  *sum = pair.total();
}

// The parts of complex numbers, one after the other.
template <class T>
const element<T>* parts_of(const void* src) {
  return static_cast<const element<T>*>(src);
}

// The lanes of a vector that starts halfway hold the parts the other way round.
void store_parts(lanes<double, 2> sums, bool reversed, double* sum) {
  sum[0] = sums.lane[reversed];
  sum[1] = sums.lane[!reversed];
}

void sum_64fc(const ruk_complex<double>* src, int len, double* sum) {
  const auto term = terms_at<double>(parts_of<double>(src));
  const ptrdiff_t length = 2 * ptrdiff_t(len);
  const bool reversed = starts_halfway(src);
  lanes<double, 8> all;
  if (reversed) all.lane[1] = term(0);
  ptrdiff_t next = reversed;
  if (head_length<double>(src, 8) == 0) next = all.add<8>(term, next, length);
  auto sums = all.folded<2>();
  sums.add<2, 1>(term, next, length);
  store_parts(sums, reversed, sum);
}

void fast_sum_32fc(const ruk_complex<float>* src, int len, double* sum) {
  const element<float>* const parts = parts_of<float>(src);
  const ptrdiff_t length = 2 * ptrdiff_t(len);
  const ptrdiff_t head = head_of_blocks(parts, length);
  const bool reversed = head % 2 != 0;
  lanes<double, 2> sums;
  sums.add<2, 1>(terms_at<double>(parts), 0, head);
  if (reversed) sums = {{sums.lane[1], sums.lane[0]}};
  store_parts(add_blocks(sums, parts, head, length), reversed, sum);
}

void accurate_sum_32fc(const ruk_complex<float>* src, int64_t len, double* sum) {
  store_parts(accurate_sums(parts_of<float>(src), 2 * len, 0), false, sum);
}

int32_t scaled(double sum, double factor) {
  return int_by_mode(confine<double>(sum * factor, lowest<int32_t>, highest<int32_t>));
}

int32_t scale_sum(const double* src, int scale) {
  const int64_t exponent = clamp<int64_t>(1023 - int64_t(scale), 0, 2047);
  return scaled(*src, __builtin_bit_cast(double, exponent << 52));
}
void scale_complex_sum(const double* src, int32_t* dst, int scale) {
  for (int part = 0; part < 2; part++) dst[part] = scale_sum(src + part, scale);
}

// Term j of a group goes to lane j mod `lanes`, and what is left after the last whole group to the
// lane `rest`. At the end the lanes are paired as vectors of `width`.
struct dot_order {
  int group = 1, lanes = 1, width = 1, rest = 0;
};
constexpr dot_order in_order;
constexpr dot_order pairs = {.group = 2, .lanes = 2};
constexpr dot_order taking_turns = {.group = 4, .lanes = 2, .rest = 1};
constexpr dot_order four_turns = {.group = 4, .lanes = 4};
constexpr dot_order pairs_of_pairs = {.group = 6, .lanes = 4, .width = 2, .rest = 2};
constexpr dot_order many_pairs = {.group = 12, .lanes = 4, .width = 2};

template <class T>
T part(T number, int) {
  return number;
}
template <class T>
T part(ruk_complex<T> number, int k) {
  return k == 0 ? number.re : number.im;
}

// The products of the numbers' parts are summed side by side: of a pair of numbers, product k is
// that of part k / 2 of the first and part k % 2 of the second.
template <class Real, dot_order order, class A, class B>
auto dot_product(const A* src1, const B* src2, int len) {
  constexpr int parts = (std::is_class_v<A> ? 2 : 1) * (std::is_class_v<B> ? 2 : 1);
  // The numbers go by the index of their product 0: if it had to be divided, the compiler would not
  // see which of them lie side by side.
  const rows left(src1, sizeof(A) / parts);
  const rows right(src2, sizeof(B) / parts);
  const auto product = [=](ptrdiff_t i) {
    const int k = i % parts;
    return Real(part(*left[i - k], k / 2)) * Real(part(*right[i - k], k % 2));
  };
  const ptrdiff_t length = parts * ptrdiff_t(len);
  lanes<Real, parts * order.lanes> all;
  ptrdiff_t next = all.template add<parts * order.group>(product, 0, length);
  for (; next < length; next += parts) {
    keep_scalar();
    for (int k = 0; k < parts; k++) all.lane[parts * order.rest + k] += product(next + k);
  }
  const auto sums = all.template paired<parts * order.width>().template folded<parts>();
  const auto& sum = sums.lane;
  if constexpr (parts == 4) {
    return ruk_complex<Real>{sum[0] - sum[3], sum[2] + sum[1]};
  } else if constexpr (parts == 2) {
    return ruk_complex<Real>{sum[0], sum[1]};
  } else {
    return sum[0];
  }
}

template <class Real, dot_order order, class A, class B, class Result>
void dot(const A* src1, const B* src2, int len, Result* dotProd) {
  *dotProd = dot_product<Real, order>(src1, src2, len);
}

// Integers may be added in any order. The products with the two bytes of a factor are so small that
// 32 bits hold the sums of many.
void dot_16s(const int16_t* src1, const int16_t* src2, int len, int64_t* dotProd) {
  using products = sum<highest<int32_t> / 256>;
  const auto by_bytes = [](int16_t a, int16_t b) {
    return pair{a * int16_t(b & 0xFF), a * int16_t(b >> 8)};
  };
  const auto [low, high] =
      reduce<both<products, products>>(len, 1, by_bytes, rows(src1, 0), rows(src2, 0));
  *dotProd = low + 256 * high;
}

template <class A>
void dot_16sc(const A* src1, const ruk_complex<int16_t>* src2, int len,
              ruk_complex<int64_t>* dotProd) {
  using products = sum<int64_t(1) << 31>;
  const auto product = [](A a, ruk_complex<int16_t> b) {
    const int64_t re = part(a, 0);
    const int64_t im = std::is_class_v<A> ? part(a, 1) : 0;
    return pair{re * b.re - im * b.im, re * b.im + im * b.re};
  };
  const auto [re, im] =
      reduce<both<products, products>>(len, 1, product, rows(src1, 0), rows(src2, 0));
  *dotProd = {re, im};
}

// The address of `src2` decides the head, or that of `src1` if only its numbers lie at multiples of
// their size.
void dot_64f(const double* src1, const double* src2, int len, double* dotProd) {
  const auto first = terms_at<double>(src1);
  const auto second = terms_at<double>(src2);
  const auto product = [=](ptrdiff_t i) { return first(i) * second(i); };
  const ptrdiff_t head1 = head_length<double>(src1, 16);
  const ptrdiff_t head2 = head_length<double>(src2, 16);
  lanes<double, 8> all;
  const ptrdiff_t next = all.add<1>(product, 0, min<ptrdiff_t>(head2 < 2 ? head2 : head1, len));
  if (head1 == head2) {
    all.add<8, 2, 1>(product, next, len);
  } else {
    all.add<6, 1>(product, next, len);
  }
  *dotProd = all.paired<2>().total();
}

template <class A, class B, class Result>
void scaled_dot(const A* src1, const B* src2, int len, Result* dotProd, const double* scale) {
  with_control({.cleared = rounding_bits}, [=] {
    const auto sum = dot_product<double, in_order>(src1, src2, len);
    if constexpr (std::is_class_v<Result>) {
      *dotProd = {scaled(sum.re, *scale), scaled(sum.im, *scale)};
    } else {
      *dotProd = scaled(sum, *scale);
    }
  });
}

}  // namespace
}  // namespace LEVEL

#include "kit/stat/vector_kernels.h"

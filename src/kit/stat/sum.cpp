// Sums and norms of float vectors, in the order of additions that each level has.
#include "kit/stat/sum.h"

#include <type_traits>

#include "kit/core/lane_sum.h"
#include "kit/core/level.h"
#include "kit/core/rows.h"

namespace LEVEL {
namespace {

template <class Real>
auto terms_at(const element<float>* src) {
  return [=](ptrdiff_t i) { return Real(src[i]); };
}

double accurate_sum(const element<float>* src, ptrdiff_t length) {
  const auto term = terms_at<double>(src);
  if constexpr (is_baseline) {
    lanes<double, 16> all;
    ptrdiff_t next = all.add<16>(term, 0, length);
    auto pair = all.paired<2>();
    next = pair.add<2>(term, next, length);
    return running_sum(pair.total(), term, next, length);
  } else if constexpr (!has_wide_floats) {
    lanes<double, 8> all;
    ptrdiff_t next = all.add<1>(term, 0, head_length(src, 8) == 1 ? 1 : 0);
    next = all.add<8>(term, next, length);
    auto half = all.folded<4>();
    half.add<4, 2, 1>(term, next, length);
    return half.total();
  } else {
    constexpr sum_order order = {
        .width = 4, .vectors = 2, .tail = sum_tail::second_pass, .group = 32};
    return lane_sum<order>(term, length,
                           length < fewest_terms_with_head ? 0 : head_length(src, 32));
  }
}

// The fast sums add blocks in single precision, and the blocks' results in double precision.

double fast_sum_sse2(const element<float>* src, ptrdiff_t length) {
  constexpr ptrdiff_t block = 1024;
  constexpr sum_order of_block = {.width = 4, .vectors = 8, .tail = sum_tail::apart};
  constexpr sum_order of_rest = {.width = 4, .vectors = 8, .tail = sum_tail::second_pass};
  const ptrdiff_t head = head_length(src, 16);
  double total = 0;
  for (; length >= block; src += block, length -= block) {
    total += lane_sum<of_block>(terms_at<float>(src), block, head);
  }
  return total + lane_sum<of_rest>(terms_at<float>(src), length, head);
}

double fast_sum_sse3(const element<float>* src, ptrdiff_t length) {
  constexpr ptrdiff_t block = 32768;
  // The head counts from the multiple of four at or below the address.
  const ptrdiff_t head = -(reinterpret_cast<uintptr_t>(src) / sizeof(float)) % 4;
  lanes<double, 2> total;
  ptrdiff_t next = total.add<1>(terms_at<double>(src), 0, min(head, length));
  while (next < length) {
    const ptrdiff_t end = min(next + block, length);
    lanes<float, 16> all;
    next = all.add<16>(terms_at<float>(src), next, end);
    auto vector = all.folded<4>();
    next = vector.add<4, 2, 1>(terms_at<float>(src), next, end);
    total.add<2>(terms_at<double>(vector.folded<2>().lane), 0, 2);
  }
  return total.total();
}

double fast_sum_avx(const element<float>* src, ptrdiff_t length) {
  constexpr ptrdiff_t block = 8192;
  if (reinterpret_cast<uintptr_t>(src) % sizeof(float) != 0) return accurate_sum(src, length);
  const auto term = terms_at<float>(src);
  ptrdiff_t next = min(head_length(src, 32), length);
  double total[4] = {running_sum(0.0f, term, 0, next)};
  while (next < length) {
    const ptrdiff_t end = min(next + block, length);
    lanes<float, 32> all;
    next = all.add<32>(term, next, end);
    auto half = all.folded<16>();
    next = half.add<16>(term, next, end);
    auto vector = half.folded<8>();
    next = vector.add<8, 4, 2, 1>(term, next, end);
    for (int k = 0; k < 4; k++) total[k] += double(vector.lane[k]) + vector.lane[k + 4];
  }
  return (total[0] + total[1]) + (total[2] + total[3]);
}

using norm_precision = std::conditional_t<is_baseline, double, float>;

// The root of the sum of the squared components. The address of `src` decides the head. Level sse2
// has none, and spreads each group of 8 over `Pairs` pairs of lanes.
template <int Pairs, class Component>
float norm_of(Component component, const float* src, ptrdiff_t length) {
  const auto square = [=](ptrdiff_t i) { return component(i) * component(i); };
  if constexpr (is_baseline) {
    constexpr sum_order order = {.width = 2, .vectors = Pairs, .group = 8};
    return __builtin_sqrt(lane_sum<order>(square, length, 0));
  } else {
    const ptrdiff_t head = head_length(src, 16);
    lanes<float, 8> all;
    const ptrdiff_t next = all.add<2, 1>(square, 0, head < length ? head : 0);
    all.add<8, 4, 2, 1>(square, next, length);
    return __builtin_sqrtf(all.total());
  }
}

}  // namespace

ruk_status ruk_sum_32f(const float* src, int len, float* sum, ruk_hint hint) {
  if (!src || !sum) return rukStsNullPtrErr;
  if (len <= 0) return rukStsSizeErr;
  constexpr auto fast_sum = is_baseline        ? fast_sum_sse2
                            : !has_wide_floats ? fast_sum_sse3
                                               : fast_sum_avx;
  *sum = hint == ruk_hint_fast ? fast_sum(src, len) : accurate_sum(src, len);
  return rukStsNoErr;
}

ruk_status ruk_norm_l2_32f(const float* src, int len, float* norm) {
  if (!src || !norm) return rukStsNullPtrErr;
  if (len <= 0) return rukStsSizeErr;
  *norm = norm_of<4>(terms_at<norm_precision>(src), src, len);
  return rukStsNoErr;
}

ruk_status ruk_norm_diff_l2_32f(const float* src1, const float* src2, int len, float* norm) {
  if (!src1 || !src2 || !norm) return rukStsNullPtrErr;
  if (len <= 0) return rukStsSizeErr;
  const auto first = terms_at<norm_precision>(src1);
  const auto second = terms_at<norm_precision>(src2);
  *norm = norm_of<2>([=](ptrdiff_t i) { return first(i) - second(i); }, src1, len);
  return rukStsNoErr;
}

}  // namespace LEVEL

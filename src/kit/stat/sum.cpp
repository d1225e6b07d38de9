// Sums and norms of float vectors, in the order of additions that each level has.
#include "kit/stat/sum.h"

#include <type_traits>

#include "kit/core/lane_sum.h"
#include "kit/core/level.h"
#include "kit/core/rows.h"
#include "kit/stat/float_sums.h"

namespace LEVEL {
namespace {

// Every level adds in double precision, but over its own number of lanes. Floating-point addition
// is not associative, so another lane count, head or order of folding would change the last bits
// of the result.
double accurate_sum(const element<float>* src, ptrdiff_t length) {
  const auto term = terms_at<double>(src);
  if constexpr (is_baseline) {
    // Each step goes on at the index where the one before stopped. Of 37 terms the 16 lanes take
    // 32, the pair they are folded into takes 4 more, and the running sum adds term 36.
    lanes<double, 16> all;
    ptrdiff_t next = all.add<16>(term, 0, length);
    auto pair = all.paired<2>();
    next = pair.add<2>(term, next, length);
    return running_sum(pair.total(), term, next, length);
  } else if constexpr (!has_wide_floats) {
    // One float is split off as a head only where that brings the address to a multiple of 8
    // bytes. For any other result of head_length there is no head.
    return accurate_sums(src, length, head_length(src, 8) == 1 ? 1 : 0).total();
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
  // The head is measured once and serves every block: 1024 floats are 4096 bytes, a multiple of
  // 16, so each block is as far from such an address as the first.
  const ptrdiff_t head = head_length(src, 16);
  double total = 0;
  for (; length >= block; src += block, length -= block) {
    total += lane_sum<of_block>(terms_at<float>(src), block, head);
  }
  // The rest has 0 to 1023 terms: of 2500 terms, two blocks take 2048 and this call takes 452.
  return total + lane_sum<of_rest>(terms_at<float>(src), length, head);
}

double fast_sum_sse3(const element<float>* src, ptrdiff_t length) {
  lanes<double, 2> sums;
  // The head is added in double precision, and add_blocks goes on from there with the same two
  // lanes, so its total includes the head.
  const ptrdiff_t next = sums.add<1>(terms_at<double>(src), 0, head_of_blocks(src, length));
  return add_blocks(sums, src, next, length).total();
}

double fast_sum_avx(const element<float>* src, ptrdiff_t length) {
  constexpr ptrdiff_t block = 8192;
  // From an address that is no multiple of 4, no number of whole floats leads to a multiple of 32
  // bytes, so such a vector is summed in double precision even under the fast hint.
  if (reinterpret_cast<uintptr_t>(src) % sizeof(float) != 0) return accurate_sum(src, length);
  const auto term = terms_at<float>(src);
  // If the head would be longer than the vector, it is cut to the whole vector. The loop is then
  // skipped, and total[0] alone holds the result.
  ptrdiff_t next = min(head_length(src, 32), length);
  double total[4] = {running_sum(0.0f, term, 0, next)};
  while (next < length) {
    // A block of 8192 floats fills whole groups of 32, so only the last one leaves terms for the
    // smaller groups: 61 terms go as 32, 16, 8, 4 and 1. The groups of 1 make `next` reach `end`,
    // without which the loop would not finish.
    const ptrdiff_t end = min(next + block, length);
    lanes<float, 32> all;
    next = all.add<32>(term, next, end);
    auto half = all.folded<16>();
    next = half.add<16>(term, next, end);
    auto vector = half.folded<8>();
    next = vector.add<8, 4, 2, 1>(term, next, end);
    // The cast widens lane k first, so that its addition to lane k + 4 is already done in double
    // precision.
    for (int k = 0; k < 4; k++) total[k] += double(vector.lane[k]) + vector.lane[k + 4];
  }
  return (total[0] + total[1]) + (total[2] + total[3]);
}

float rounded_sum(const float* src, ptrdiff_t length, ruk_hint hint) {
  constexpr auto fast_sum = is_baseline        ? fast_sum_sse2
                            : !has_wide_floats ? fast_sum_sse3
                                               : fast_sum_avx;
  // Both kinds of sum return a double, which is rounded to float only here.
  return hint == ruk_hint_fast ? fast_sum(src, length) : accurate_sum(src, length);
}

// The products of a dot product at the levels between. The heads are those of its two vectors.
template <class Product>
float sum_of_products(Product product, ptrdiff_t length, ptrdiff_t head1, ptrdiff_t head2) {
  // Short vectors ignore the heads. Of 7 products the pair takes 6, and the last one is added to
  // lane 1, not to lane 0.
  if (length < 16) {
    lanes<float, 2> pair;
    const ptrdiff_t next = pair.add<2>(product, 0, length);
    pair.lane[1] = running_sum(pair.lane[1], product, next, length);
    return pair.total();
  }
  lanes<float, 16> all;
  ptrdiff_t next = 0;
  // The second vector decides the head unless its own is 4 or more; then the first one does. The
  // minimum keeps the head within the vectors.
  if (cpu == ruk_cpu_sse3) {
    next = all.add<1>(product, 0, min(head2 < 4 ? head2 : head1, length));
    next = all.add<16>(product, next, length);
  } else if (head1 < 4 && head2 < 4) {
    // Heads of 1 and 1 give one single product and then groups of 16. Heads of 0 and 3 give no
    // single products and groups of 12.
    next = all.add<1>(product, 0, head1 == 0 ? 0 : head2);
    next = head1 == head2 ? all.add<16>(product, next, length) : all.add<12>(product, next, length);
  }
  // Where a head is 4 or more and the level is not sse3, neither branch above has run: `next` is
  // still 0, and all products are added here.
  all.add<2, 1>(product, next, length);
  return all.paired<4>().total();
}

float dot_product(const float* src1, const float* src2, ptrdiff_t length) {
  const auto left = terms_at<float>(src1);
  const auto right = terms_at<float>(src2);
  const auto product = [=](ptrdiff_t i) { return left(i) * right(i); };
  if constexpr (is_baseline) {
    constexpr sum_order order = {.width = 4, .vectors = 2};
    // Only the address of `src2` counts, so exchanging the two vectors can change the last bits.
    return lane_sum<order>(product, length, head_length(src2, 16));
  } else if constexpr (cpu == ruk_cpu_avx2) {
    constexpr sum_order order = {.width = 8, .vectors = 2, .tail = sum_tail::second_pass};
    return lane_sum<order>(product, length,
                           length < fewest_terms_with_head ? 0 : head_length(src2, 32));
  } else {
    return sum_of_products(product, length, head_length(src1, 16), head_length(src2, 16));
  }
}

using norm_precision = std::conditional_t<is_baseline, double, float>;

// The root of the sum of the squared components. The address of `src` decides the head. Level sse2
// has none, and spreads each group of 8 over `Pairs` pairs of lanes.
template <int Pairs, class Component>
float norm_of(Component component, const float* src, ptrdiff_t length) {
  // The component is computed twice for each index, so it must give the same value both times.
  const auto square = [=](ptrdiff_t i) { return component(i) * component(i); };
  if constexpr (is_baseline) {
    // With 4 pairs a group of 8 fills 8 lanes once; with 2 pairs it goes round 4 lanes twice.
    constexpr sum_order order = {.width = 2, .vectors = Pairs, .group = 8};
    return __builtin_sqrt(lane_sum<order>(square, length, 0));
  } else {
    // In single precision a component of 2e19 already has an infinite square, since 4e38 is above
    // the largest float, about 3.4e38.
    return __builtin_sqrtf(norm_lanes<addition>(square, src, length).total());
  }
}

}  // namespace

// Pointers are tested before the length, here and in the functions below, so a null pointer with
// length 0 gives rukStsNullPtrErr. On an error nothing is written.
ruk_status ruk_sum_32f(const float* src, int len, float* sum, ruk_hint hint) {
  if (!src || !sum) return rukStsNullPtrErr;
  if (len <= 0) return rukStsSizeErr;
  *sum = rounded_sum(src, len, hint);
  return rukStsNoErr;
}

ruk_status ruk_mean_32f(const float* src, int len, float* mean, ruk_hint hint) {
  if (!src || !mean) return rukStsNullPtrErr;
  // This also keeps the division below from having a divisor of 0.
  if (len <= 0) return rukStsSizeErr;
  *mean = (is_baseline ? accurate_sum(src, len) : double(rounded_sum(src, len, hint))) / len;
  return rukStsNoErr;
}

ruk_status ruk_dot_prod_32f(const float* src1, const float* src2, int len, float* dotProd) {
  if (!src1 || !src2 || !dotProd) return rukStsNullPtrErr;
  if (len <= 0) return rukStsSizeErr;
  *dotProd = dot_product(src1, src2, len);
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
  // The numbers are widened before they are subtracted: at level sse2 the difference of 1 and
  // 2^-30 is exact, while in single precision it rounds to 1.
  const auto first = terms_at<norm_precision>(src1);
  const auto second = terms_at<norm_precision>(src2);
  *norm = norm_of<2>([=](ptrdiff_t i) { return first(i) - second(i); }, src1, len);
  return rukStsNoErr;
}

}  // namespace LEVEL

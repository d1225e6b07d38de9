// The threshold kernels: the rules of the public functions, channel by channel.
#include "kit/arith/float_bits.h"
#include "kit/core/rows.h"
#include "kit/stat/threshold_rules.h"

namespace LEVEL {
namespace {

// The result is a pattern of bits, not a number between the two: 1.0f is 0x3F800000 and 2.0f is
// 0x40000000, which together make 0x7F800000, infinity.
float bitwise_or(float a, float b) { return from_bits(bits_of(a) | bits_of(b)); }
template <class T>
T bitwise_or(T a, T b) {
  return a | b;
}

// As replace_outside, for thresholds in any order: a pixel beyond both takes both values.
template <class T>
auto replace_outside_any(T low, T low_value, T high, T high_value) {
  // With low 10 and value 1, high 5 and value 4, a 7 is beyond both and becomes 1 | 4 = 5, a 12
  // becomes 4 and a 3 becomes 1. With thresholds in the usual order, a pixel above `high` is also
  // at least `low`, so `both` is not used for it.
  const T both = bitwise_or(low_value, high_value);
  return
      [=](T x) { return replace_outside(low, low_value, high, low <= x ? high_value : both)(x); };
}

// The rule is a template argument, from which channel_rules makes the rules with the constants
// given. No status comes back, and sizes and steps are passed on without a check here.
template <layout pixels, auto make_rule, class T, class... Constant>
void apply(const T* src, int srcStep, T* dst, int dstStep, int width, int height,
           Constant... constants) {
  map_channels<pixels>(width, height, channel_rules<pixels, make_rule>(constants...),
                       rows(dst, dstStep), rows(src, srcStep));
}

// The pack at the end takes the additional argument of the hinted kernels and drops it, so that
// one template fits both signatures.
template <layout pixels, class T, class Constant, class... Hint>
void limit(const T* src, int srcStep, T* dst, int dstStep, int width, int height,
           Constant threshold, int greater, Hint...) {
  // The direction is chosen once for an image, not for each pixel. Both forms have the same type,
  // as the choice between them needs.
  const auto form =
      greater ? apply<pixels, at_most<T>, T, Constant> : apply<pixels, at_least<T>, T, Constant>;
  form(src, srcStep, dst, dstStep, width, height, threshold);
}

template <layout pixels, class T, class Constant, class... Hint>
void above(const T* src, int srcStep, T* dst, int dstStep, int width, int height,
           Constant threshold, Constant value, Hint...) {
  apply<pixels, replace_above<T>>(src, srcStep, dst, dstStep, width, height, threshold, value);
}

template <layout pixels, class T, class Constant, class... Hint>
void below(const T* src, int srcStep, T* dst, int dstStep, int width, int height,
           Constant threshold, Constant value, Hint...) {
  apply<pixels, replace_below<T>>(src, srcStep, dst, dstStep, width, height, threshold, value);
}

template <layout pixels, class T, class Constant, class... Hint>
void beyond(const T* src, int srcStep, T* dst, int dstStep, int width, int height,
            Constant threshold, Constant value, int greater, Hint...) {
  // The hint is not passed on, so the forms are named with an empty pack.
  const auto form = greater ? above<pixels, T, Constant> : below<pixels, T, Constant>;
  form(src, srcStep, dst, dstStep, width, height, threshold, value);
}

// The upper pair arrives first but the rule wants the lower one first, so the pairs change places
// in this call. Their types are the same, and the compiler would not notice a mistake.
template <layout pixels, class T, class Constant, class... Hint>
void outside(const T* src, int srcStep, T* dst, int dstStep, int width, int height, Constant high,
             Constant high_value, Constant low, Constant low_value, Hint...) {
  apply<pixels, replace_outside_any<T>>(src, srcStep, dst, dstStep, width, height, low, low_value,
                                        high, high_value);
}

}  // namespace
}  // namespace LEVEL

#include "kit/stat/threshold_kernels.h"

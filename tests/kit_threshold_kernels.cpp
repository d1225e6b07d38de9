// The threshold kernels.
#include <array>
#include <bit>
#include <cmath>
#include <functional>
#include <limits>
#include <tuple>

#include "kit/stat/threshold_kernels.h"
#include "kit_test.h"

namespace {

// Runs each threshold kernel on small random images and compares every element, bit for bit, with
// a rule for one value. `follow` and `follows` take a kernel's argument types from its signature
// and wrap it in a call of one common form, for which `arguments` hands out constants and flags by
// type. `check` then makes the images, calls the kernel and applies the rule with the constants of
// each element's channel. Comparing bits, as this integer type allows, tells -0.0 from 0.0 and
// lets a NaN equal itself.
template <class T>
using bits = std::conditional_t<std::is_integral_v<T>, T, uint32_t>;

// So few values that pixels often equal their thresholds, and thresholds are often reversed.
template <class T>
T any_value(dice& roll) {
  using range = std::numeric_limits<T>;
  if constexpr (std::is_integral_v<T>) {
    // For unsigned types T(-16) wraps to a large value, 240 in 8 bits, and min() is a second 0.
    return std::array<T, 6>{range::min(), range::max(), 0, 15, 100, T(-16)}[roll.between(0, 5)];
  } else {
    return std::array<T, 8>{NAN, -NAN, INFINITY, -INFINITY, 0.0, -0.0, 1, 2}[roll.between(0, 7)];
  }
}

// The rules take a pixel, the flag `greater`, and the constants in the order of the arguments.
constexpr auto limited = [](auto x, bool greater, auto k) {
  // Written so that k[0] wins when the comparison fails: a NaN pixel becomes the threshold, and
  // -0.0 against a threshold of 0.0 becomes 0.0. std::min and std::max would keep the pixel in
  // some of these cases.
  return (greater ? x < k[0] : x > k[0]) ? x : k[0];
};
constexpr auto replaced = [](auto x, bool greater, auto k) {
  // The sides treat NaN differently: x > k[0] is false and keeps the pixel, while !(x >= k[0]) is
  // true and replaces it. For integers the latter is just x < k[0].
  return (greater ? x > k[0] : !(x >= k[0])) ? k[1] : x;
};
constexpr auto above = [](auto x, bool, auto k) { return replaced(x, true, k); };
constexpr auto below = [](auto x, bool, auto k) { return replaced(x, false, k); };
// k[0] and k[1] are the upper threshold and its value, k[2] and k[3] the lower ones. Reversed
// thresholds can put a pixel beyond both, which gives the OR of the two values: with thresholds 0
// and 100, a pixel of 15 and values 15 and 100, the result is 111. A NaN pixel counts as below
// only, unless it is replaced by no other side.
constexpr auto two_sided = []<class T>(T x, bool, auto k) {
  const bool is_above = x > k[0];
  const bool is_below = !(x >= k[2]);
  const bits<T> both = std::bit_cast<bits<T>>(k[1]) | std::bit_cast<bits<T>>(k[3]);
  return is_above && is_below ? std::bit_cast<T>(both) : is_above ? k[1] : is_below ? k[3] : x;
};

// The arguments of a kernel after the size, whichever it has: constants, then flags.
template <class T>
struct arguments {
  T constants[4][4];  // by role and channel
  int flags[2];
  int next_constant = 0, next_flag = 0;

  // The type alone decides: an int is the next flag, a pointer gets a whole row of constants, one
  // per channel, and a plain value gets the constant of channel 0. Each call moves on, so the
  // calls must follow the order of the kernel's parameters.
  template <class Argument>
  Argument next() {
    if constexpr (std::is_same_v<Argument, int>) {
      return flags[next_flag++];
    } else if constexpr (std::is_pointer_v<Argument>) {
      return constants[next_constant++];
    } else {
      return constants[next_constant++][0];
    }
  }
};

template <class T>
using any_kernel =
    std::function<void(test_image<T>& src, test_image<T>& dst, ruk_size, arguments<T>)>;

template <class T>
void check(const any_kernel<T>& kernel, layout pixels, T (*rule)(T, bool, std::array<T, 4>)) {
  dice roll;
  for (int i = 0; i < 100; i++) {
    const ruk_size roi = {roll.between(1, 50), roll.between(1, 3)};
    // The images are made of single elements, not pixels, so their width is multiplied by the
    // stride.
    const int length = roi.width * pixels.stride;
    test_image<T> src(roll, length, roi.height);
    test_image<T> apart(roll, length, roi.height);
    src.fill(roll, any_value<T>);
    // The first flag may be -1 or 2, as any nonzero value means `greater` to the rules. The second
    // never reaches a rule, so no result may depend on it.
    arguments<T> given = {{}, {roll.between(-1, 2), roll.between(0, 1)}};
    for (int n = 0; n < 16; n++) given.constants[n / 4][n % 4] = any_value<T>(roll);
    test_image<T>& dst = i % 2 ? src : apart;
    const test_image<T> source = src;
    // Needed for the channel that a {3, 4} layout skips: it must keep what dst held, which differs
    // from the source unless the call is in place.
    const test_image<T> before = dst;
    kernel(src, dst, roi, given);
    for (int y = 0; y < roi.height; y++) {
      for (int x = 0; x < length; x++) {
        const int c = x % pixels.stride;
        const auto& k = given.constants;
        const T result =
            rule(source.at(x, y), given.flags[0], {k[0][c], k[1][c], k[2][c], k[3][c]});
        const T expected = c < pixels.channels ? result : before.at(x, y);
        ASSERT_EQ(std::bit_cast<bits<T>>(dst.at(x, y)), std::bit_cast<bits<T>>(expected))
            << "from " << +source.at(x, y) << " in channel " << c << " of " << pixels.stride;
      }
    }
    ASSERT_TRUE(dst.surroundings_are_untouched());
  }
}

template <class T, class... Rest>
void follows(auto rule, layout pixels, void (*kernel)(const T*, int, T*, int, int, int, Rest...)) {
  const auto call = [=](test_image<T>& src, test_image<T>& dst, ruk_size roi, arguments<T> given) {
    // The braces matter: they make the next() calls run from left to right, which parentheses
    // would not promise. Pointers among them lead into `given`, which lives until the kernel
    // returns.
    const std::tuple<Rest...> rest{given.template next<Rest>()...};
    std::apply(
        [&](Rest... more) {
          kernel(src.data(), src.step(), dst.data(), dst.step(), roi.width, roi.height, more...);
        },
        rest);
  };
  check<T>(call, pixels, rule);
}

// The parameters c1, c3 and ac4 hide the layouts of the same names, so the layouts are spelled out
// here.
void follow(auto rule, auto c1, auto c3, auto ac4) {
  follows(rule, {1, 1}, c1);
  follows(rule, {3, 3}, c3);
  follows(rule, {3, 4}, ac4);
}

KERNEL_TEST(kit_threshold, kernels_follow_their_rule_in_each_channel) {
  follow(limited, ruk_threshold_8u_c1_kernel, ruk_threshold_8u_c3_kernel,
         ruk_threshold_8u_ac4_kernel);
  follow(limited, ruk_threshold_16u_c1_kernel, ruk_threshold_16u_c3_kernel,
         ruk_threshold_16u_ac4_kernel);
  follow(limited, ruk_threshold_16s_c1_kernel, ruk_threshold_16s_c3_kernel,
         ruk_threshold_16s_ac4_kernel);
  follow(limited, ruk_threshold_32f_c1_kernel, ruk_threshold_32f_c3_kernel,
         ruk_threshold_32f_ac4_kernel);
  follow(replaced, ruk_threshold_val_8u_c1_kernel, ruk_threshold_val_8u_c3_kernel,
         ruk_threshold_val_8u_ac4_kernel);
  follow(replaced, ruk_threshold_val_16u_c1_kernel, ruk_threshold_val_16u_c3_kernel,
         ruk_threshold_val_16u_ac4_kernel);
  follow(replaced, ruk_threshold_val_16s_c1_kernel, ruk_threshold_val_16s_c3_kernel,
         ruk_threshold_val_16s_ac4_kernel);
  follow(replaced, ruk_threshold_val_32f_c1_kernel, ruk_threshold_val_32f_c3_kernel,
         ruk_threshold_val_32f_ac4_kernel);
  follow(two_sided, ruk_threshold_lt_val_gt_val_8u_c1_kernel,
         ruk_threshold_lt_val_gt_val_8u_c3_kernel, ruk_threshold_lt_val_gt_val_8u_ac4_kernel);
  follow(two_sided, ruk_threshold_lt_val_gt_val_16u_c1_kernel,
         ruk_threshold_lt_val_gt_val_16u_c3_kernel, ruk_threshold_lt_val_gt_val_16u_ac4_kernel);
  follow(two_sided, ruk_threshold_lt_val_gt_val_16s_c1_kernel,
         ruk_threshold_lt_val_gt_val_16s_c3_kernel, ruk_threshold_lt_val_gt_val_16s_ac4_kernel);
  follow(two_sided, ruk_threshold_lt_val_gt_val_32f_c1_kernel,
         ruk_threshold_lt_val_gt_val_32f_c3_kernel, ruk_threshold_lt_val_gt_val_32f_ac4_kernel);
  // These kernels replace on one fixed side, so their rules ignore the flag that was drawn. All
  // four channels are worked on, each with its own constants if the kernel takes pointers.
  follows(above, c4, ruk_threshold_gt_val_8u_c4_kernel);
  follows(above, c4, ruk_threshold_gt_val_16u_c4_kernel);
  follows(above, c4, ruk_threshold_gt_val_16s_c4_kernel);
  follows(above, c4, ruk_threshold_gt_val_32f_c4_kernel);
  follows(below, c4, ruk_threshold_lt_val_8u_c4_kernel);
  follows(below, c4, ruk_threshold_lt_val_16u_c4_kernel);
  follows(below, c4, ruk_threshold_lt_val_16s_c4_kernel);
  follows(below, c4, ruk_threshold_lt_val_32f_c4_kernel);
}

}  // namespace

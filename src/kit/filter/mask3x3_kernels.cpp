// The masks over three by three pixels. A sum takes the cells above, at and below the pixel or, of
// a row buffer, those on its left, at it and on its right.
#include "kit/filter/masks.h"

namespace LEVEL {
namespace {

// Defines the arithmetic of 3x3 filters, split in two unless the pixels are 16u: a loader mask
// reduces three source rows to a buffer row, and a row mask combines three neighbouring cells of
// it, then scales, rounds or saturates. One constant may serve several filters and both steps.
// Sums of 16s pixels are raised in proportion to the loader's weights, and the row mask has to
// undo that. Float masks also fix the order of additions, which affects rounding.
constexpr mask sum = {total};
constexpr mask raised_sum = {total, raised{3}};
constexpr mask saturated_sum = {total, saturated()};
constexpr mask mean = {total, divided{9}};
constexpr mask mean_16s = {total, divided_by_mode<float>{9, 9}};

constexpr mask binomial = {weighted_sum<1, 2, 1>};
constexpr mask raised_binomial = {weighted_sum<1, 2, 1>, raised{4}};
constexpr mask saturated_binomial = {weighted_sum<1, 2, 1>, saturated()};
constexpr mask gauss_8u = {weighted_sum<1, 2, 1>, shifted<int16_t>{4}};
// The loader's weights raise each sum by 4 units and this row's weights add up to 4, so 16 units
// must go.
constexpr mask gauss_16s = {weighted_sum<1, 2, 1>, shifted{4, 16}};
// Nine weights, because this one works on source pixels, not on a buffer of column sums.
constexpr mask gauss_16u = {weighted_sum<1, 2, 1, 2, 4, 2, 1, 2, 1>, shifted{4}};

// The weights cancel, so equally raised sums need no lowering: (a + 4) - (b + 4) = a - b.
constexpr mask first_less_last = {weighted_sum<1, 0, -1>, saturated()};
constexpr mask last_less_first = {weighted_sum<-1, 0, 1>, saturated()};
constexpr mask curvature = {weighted_sum<1, -2, 1>};
constexpr mask scharr = {weighted_sum<3, 10, 3>};

constexpr mask hipass = {weighted_sum<9, -1, -1, -1>, saturated()};
// Subtracting a nine-pixel sum raised by 9 units leaves the result 9 too low, hence the negative
// count.
constexpr mask hipass_16s = {weighted_sum<9, -1, -1, -1>, saturated{-9}};
constexpr mask sharpen = {weighted_sum<17, -1, -1, -1>, shifted<int16_t>{3}};
constexpr mask sharpen_16s = {weighted_sum<17, -1, -1, -1>, shifted{3, -9}};

// Those of floats, each in the order of its additions.
constexpr auto right_first = [](float l, float m, float r) { return l + (m + r); };
// Rounding to nearest, 2^24, 1, 1 gives 2^24 here but 2^24 + 2 with right_first.
constexpr auto middle_last = [](float l, float m, float r) { return l + r + m; };
template <auto sum_of>
constexpr auto middle_twice = [](float l, float m, float r) { return sum_of(l, m + m, r); };

constexpr auto sum_in_pairs = in_pairs(right_first, in_turn, middle_last);
constexpr auto binomial_in_fours = in_fours(middle_twice<in_turn>, middle_twice<middle_last>);
constexpr auto binomial_c4 = [](float l, float m, float r) { return (l + m) + (m + r); };

constexpr mask sum_32f = {in_turn};
constexpr mask sum_32f_in_pairs = {sum_in_pairs};
constexpr mask mean_32f = {in_turn, scaled{1 / 9.0f}};
constexpr mask mean_32f_in_pairs = {sum_in_pairs, scaled{1 / 9.0f}};
constexpr mask binomial_32f = {binomial_in_fours};
constexpr mask binomial_32f_c4 = {binomial_c4};
constexpr mask gauss_32f = {binomial_in_fours, scaled{1 / 16.0f}};
constexpr mask gauss_32f_c4 = {binomial_c4, scaled{1 / 16.0f}};

constexpr mask first_less_last_32f = {[](float l, float, float r) { return l - r; }};
constexpr mask last_less_first_32f = {[](float l, float, float r) { return r - l; }};
constexpr mask curvature_32f = {[](float l, float m, float r) { return l + r - (m + m); }};
constexpr mask scharr_32f = {[](float l, float m, float r) { return 3 * (l + r) + 10 * m; }};

void load_binomial_32f(const float* src, float* buffer, int count, int step) {
  // An aligned last row does not imply whole floats: src % 16 = 2 with a step of 7 also reaches a
  // multiple of 16.
  const bool whole = reinterpret_cast<uintptr_t>(src) % 4 == 0 && step % 4 == 0;
  // From 8 bytes past a 16-byte boundary, a step of 20 ends at 48, aligned, and one of 24 at 56,
  // not.
  const uintptr_t last = reinterpret_cast<uintptr_t>(src) + 2 * ptrdiff_t(step);
  constexpr auto aligned = middle_twice<middle_last>;
  constexpr auto unaligned = in_eights(middle_twice<in_turn>, aligned);
  const auto form = whole && last % 16 == 0 ? load<mask{aligned}, 3, float, float>
                                            : load<mask{unaligned}, 3, float, float>;
  form(src, buffer, count, step);
}

// The centre, `Times` over, less the three sums.
template <int Times>
struct centre_less {
  // The sums l, m and r include the centre c. In a flat image of ones, 9 - 3 - 3 - 3 = 0, while 17
  // times leaves 8, which the scale of 1/8 brings back to 1. The forms below differ only in
  // rounding, so they are not interchangeable.
  static constexpr auto in_turn = [](float c, float l, float m, float r) {
    return Times * c - l - m - r;
  };
  static constexpr auto left_first = [](float c, float l, float m, float r) {
    return Times * c - (l + m) - r;
  };
  static constexpr auto right_first = [](float c, float l, float m, float r) {
    return Times * c - l - (m + r);
  };
  static constexpr auto all = [](float c, float l, float m, float r) {
    return Times * c - (l + m + r);
  };
  static constexpr auto all_from_right = [](float c, float l, float m, float r) {
    return Times * c - (l + (m + r));
  };
  static constexpr placed c3 = {left_first, in_turn, all, in_turn, in_turn};
  static constexpr placed c4 = in_pairs(all_from_right, all, all);
  static constexpr placed ac4 = in_pairs(right_first, left_first, all);
};

constexpr mask hipass_32f_c1 = {centre_less<9>::in_turn};
constexpr mask hipass_32f_c3 = {centre_less<9>::c3};
constexpr mask hipass_32f_c4 = {centre_less<9>::c4};
constexpr mask hipass_32f_ac4 = {centre_less<9>::ac4};
constexpr mask sharpen_32f_c1 = {centre_less<17>::in_turn, scaled{1 / 8.0f}};
constexpr mask sharpen_32f_c3 = {centre_less<17>::c3, scaled{1 / 8.0f}};
constexpr mask sharpen_32f_c4 = {centre_less<17>::c4, scaled{1 / 8.0f}};
constexpr mask sharpen_32f_ac4 = {centre_less<17>::ac4, scaled{1 / 8.0f}};

}  // namespace
}  // namespace LEVEL

#include "kit/filter/mask3x3_kernels.h"

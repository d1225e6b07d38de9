// Scaled sums, differences and products: one row function over an operation, and the three places
// that its second operand comes from.
#include "kit/arith/scaled.h"

#include <type_traits>

#include "kit/arith/words.h"
#include "kit/core/checks.h"
#include "kit/core/control.h"
#include "kit/core/level.h"
#include "kit/core/rounding.h"
#include "kit/core/rows.h"

namespace LEVEL {
namespace {

template <class T>
constexpr int bits = 8 * sizeof(T);

// Results of 32 bits, in two registers.
template <class Words>
struct halves {
  Words high;
  unsigned_words low;
};

// An operation gives its `exact` result for two numbers of a type wide enough for it. For registers
// of 16-bit elements it also gives it `saturated`, and exact `in_halves`.
struct addition {
  static constexpr auto exact = [](auto a, auto b) { return a + b; };
  static constexpr auto saturated = [](auto a, auto b) { return saturated_sum(a, b); };

  static halves<signed_words> in_halves(signed_words a, signed_words b) {
    return {saturated(a, b) >> 15, unsigned_words(a) + unsigned_words(b)};
  }
  static halves<unsigned_words> in_halves(unsigned_words a, unsigned_words b) {
    return {unsigned_words(saturated(a, b) == a + b) + 1, a + b};
  }
};

struct subtraction {
  static constexpr auto exact = [](auto a, auto b) { return a - b; };
  static constexpr auto saturated = [](auto a, auto b) { return saturated_difference(a, b); };

  static halves<signed_words> in_halves(signed_words a, signed_words b) {
    return {saturated(a, b) >> 15, unsigned_words(a) - unsigned_words(b)};
  }
  // A negative difference ends as 0 at every scale.
  static halves<unsigned_words> in_halves(unsigned_words a, unsigned_words b) {
    return {unsigned_words{}, saturated(a, b)};
  }
};

struct multiplication {
  static constexpr auto exact = [](auto a, auto b) { return a * b; };

  template <class Words>
  static halves<Words> in_halves(Words a, Words b) {
    return {high_product(a, b), unsigned_words(a) * unsigned_words(b)};
  }
  static constexpr auto saturated = []<class Words>(Words a, Words b) {
    const auto [high, low] = in_halves(a, b);
    if constexpr (std::is_same_v<Words, signed_words>) {
      const raw_words first = KIT_WIDEST(unpacklo_epi16)(raw_words(low), raw_words(high));
      const raw_words second = KIT_WIDEST(unpackhi_epi16)(raw_words(low), raw_words(high));
      return Words(KIT_WIDEST(packs_epi32)(first, second));
    } else {
      return low | Words(high != 0);
    }
  };
};

// The rule for all elements and scales.
template <class Operation, class T>
void plain_row(ptrdiff_t length, element<T>* to, const element<T>* left, const element<T>* right,
               int scale) {
  constexpr int widest_operand = std::is_same_v<Operation, multiplication> ? INT16_MAX : UINT16_MAX;
  using Wide = std::conditional_t<highest<T> <= widest_operand, int32_t, int64_t>;
  const auto store = [=](auto rescale) {
    const auto rule = [=](T a, T b) {
      if constexpr (std::is_same_v<Operation, subtraction> && std::is_unsigned_v<T>) {
        // A negative difference ends as 0 at every scale, and all others fit a T.
        return saturate<T>(rescale(T(max(a, b) - b)));
      } else {
        return saturate<T>(rescale(Operation::exact(Wide(a), Wide(b))));
      }
    };
    map(length, 1, rule, rows<T>(to, 0), rows<const T>(left, 0), rows<const T>(right, 0));
  };
  if (bits<T> == 8 && scale > 0 && scale <= 16) {
    // All exact results of bytes fit 16 bits. The compiler would shift them in 32, so they are
    // multiplied, as by rounded_words below.
    uint16_t factor = 1 << (16 - scale);
    asm("" : "+r"(factor));  // as a known power of two it would become a shift again
    store([=](uint16_t exact) {
      const uint16_t below = uint32_t(exact) * factor >> 16;
      const uint16_t fraction = exact * factor;
      const uint16_t half = 0x8000 - (below & 1);
      return uint16_t(below + (fraction > half));
    });
  } else if (scale > 0) {
    const int shift = min(scale, bits<Wide> - 1);
    store([=](Wide exact) { return round_half_even(exact, shift); });
  } else if (scale == 0 && bits<T> != 16) {  // rows of 16 bits come here only if they are short
    store(itself);
  } else {
    // Saturated before the shift as well, a result stays within twice its width.
    using Shifted = std::conditional_t<std::is_signed_v<T>, Wide, uint32_t>;
    const int shift = -max(scale, -bits<T>);
    store([=](Wide exact) { return Shifted(saturate<T>(exact)) << shift; });
  }
}

// The same results for 16-bit elements at the scales 1 to 16. Times 2^(16 - scale), a number has
// what is kept of it in its middle 16 bits, and its fraction in the lowest.
template <class Operation, class T>
auto rounded_words(int scale) {
  const unsigned_words factor = in_all_words(1 << (16 - scale));
  const unsigned_words half = in_all_words(0x8000);
  const T least_high = lowest<T> >> (16 - scale);
  const T most_high = highest<T> >> (16 - scale);
  return [=](words<T> a, words<T> b) {
    const auto [high, low] = Operation::in_halves(a, b);
    const unsigned_words below = unsigned_words(high) * factor | high_product(low, factor);
    // The lowest bit of an odd number lifts a tie, and only a tie, over the half.
    const unsigned_words fraction = low * factor | (below & 1);
    const raw_words over = raw_words(saturated_difference(fraction, half));
    const raw_words up = KIT_WIDEST(min_epi16)(over, raw_words(in_all_words(1)));
    const words<T> nearest = saturated_sum(words<T>(below), words<T>(up));
    if constexpr (!std::is_same_v<Operation, multiplication>) return nearest;  // half a sum fits
    const words<T> limited = high > most_high ? highest<T> : nearest;
    return high < least_high ? lowest<T> : limited;
  };
}

template <class Operation, class T>
__attribute__((noinline)) void scaled_row(ptrdiff_t length, element<T>* to, const element<T>* left,
                                          const element<T>* right, int scale) {
  if constexpr (bits<T> == 16) {
    if (length >= word_count && scale == 0) {
      return map_words<T>(length, Operation::saturated, to, left, right);
    }
    if (length >= word_count && scale > 0 && scale <= 16) {
      return map_words<T>(length, rounded_words<Operation, T>(scale), to, left, right);
    }
  }
  plain_row<Operation, T>(length, to, left, right, scale);
}

// With a second image.
template <class Operation, class T>
ruk_status scaled(rows<const T> left, rows<const T> right, rows<T> dst, ruk_size roi, int scale) {
  if (ruk_status status = check_images<steps::any>(roi, left, right, dst)) return status;
  const auto row = [=](ptrdiff_t length, element<T>* to, const element<T>* a, const element<T>* b) {
    scaled_row<Operation, T>(length, to, a, b, scale);
  };
  each_row(roi.width, roi.height, row, dst, left, right);
  return rukStsNoErr;
}

// With a constant for each channel. Repeated along a piece of a row, which stays in the first-level
// cache, they stand in for the second image.
template <class Operation, int Channels = 1, class T>
ruk_status scaled(rows<const T> src, const T* value, rows<T> dst, ruk_size roi, int scale) {
  if (!value) return rukStsNullPtrErr;
  if (ruk_status status = check_images<steps::any>(roi, src, dst)) return status;
  constexpr ptrdiff_t piece = 2048 * Channels;
  alignas(64) T repeated[piece];
  const ptrdiff_t needed = min(ptrdiff_t(roi.width) * roi.height, piece / Channels);
  for (ptrdiff_t x = 0; x < needed; x++) {
    for (int c = 0; c < Channels; c++) repeated[x * Channels + c] = value[c];
  }
  const auto row = [&](ptrdiff_t length, element<T>* to, const element<T>* from) {
    for (ptrdiff_t x = 0; x < length; x += piece) {
      scaled_row<Operation, T>(min(length - x, piece), to + x, from + x, repeated, scale);
    }
  };
  each_row(ptrdiff_t(roi.width) * Channels, roi.height, row, dst, src);
  return rukStsNoErr;
}

// With the first image again.
template <class T>
ruk_status square(rows<const T> src, rows<T> dst, ruk_size roi, int scale) {
  if (ruk_status status = check_images<steps::positive>(roi, src, dst)) return status;
  return scaled<multiplication>(whole_step(src), whole_step(src), whole_step(dst), roi, scale);
}

}  // namespace

ruk_status ruk_add_16s_c1_sfs(const int16_t* src1, int src1Step, const int16_t* src2, int src2Step,
                              int16_t* dst, int dstStep, ruk_size roi, int scale) {
  return scaled<addition>(rows(src1, src1Step), rows(src2, src2Step), rows(dst, dstStep), roi,
                          scale);
}
ruk_status ruk_add_16u_c1_sfs(const uint16_t* src1, int src1Step, const uint16_t* src2,
                              int src2Step, uint16_t* dst, int dstStep, ruk_size roi, int scale) {
  return scaled<addition>(rows(src1, src1Step), rows(src2, src2Step), rows(dst, dstStep), roi,
                          scale);
}
ruk_status ruk_add_c_16s_c1_sfs(const int16_t* src, int srcStep, int16_t value, int16_t* dst,
                                int dstStep, ruk_size roi, int scale) {
  return scaled<addition>(rows(src, srcStep), &value, rows(dst, dstStep), roi, scale);
}
ruk_status ruk_add_c_16u_c1_sfs(const uint16_t* src, int srcStep, uint16_t value, uint16_t* dst,
                                int dstStep, ruk_size roi, int scale) {
  return scaled<addition>(rows(src, srcStep), &value, rows(dst, dstStep), roi, scale);
}
ruk_status ruk_add_c_16u_c3_sfs(const uint16_t* src, int srcStep, const uint16_t value[3],
                                uint16_t* dst, int dstStep, ruk_size roi, int scale) {
  return scaled<addition, 3>(rows(src, srcStep), value, rows(dst, dstStep), roi, scale);
}

ruk_status ruk_sub_8u_c1_sfs(const uint8_t* src1, int src1Step, const uint8_t* src2, int src2Step,
                             uint8_t* dst, int dstStep, ruk_size roi, int scale) {
  return scaled<subtraction>(rows(src2, src2Step), rows(src1, src1Step), rows(dst, dstStep), roi,
                             scale);
}
ruk_status ruk_sub_16s_c1_sfs(const int16_t* src1, int src1Step, const int16_t* src2, int src2Step,
                              int16_t* dst, int dstStep, ruk_size roi, int scale) {
  return scaled<subtraction>(rows(src2, src2Step), rows(src1, src1Step), rows(dst, dstStep), roi,
                             scale);
}
ruk_status ruk_sub_16u_c1_sfs(const uint16_t* src1, int src1Step, const uint16_t* src2,
                              int src2Step, uint16_t* dst, int dstStep, ruk_size roi, int scale) {
  return scaled<subtraction>(rows(src2, src2Step), rows(src1, src1Step), rows(dst, dstStep), roi,
                             scale);
}
ruk_status ruk_sub_c_16s_c1_sfs(const int16_t* src, int srcStep, int16_t value, int16_t* dst,
                                int dstStep, ruk_size roi, int scale) {
  return scaled<subtraction>(rows(src, srcStep), &value, rows(dst, dstStep), roi, scale);
}

ruk_status ruk_mul_8u_c1_sfs(const uint8_t* src1, int src1Step, const uint8_t* src2, int src2Step,
                             uint8_t* dst, int dstStep, ruk_size roi, int scale) {
  return scaled<multiplication>(rows(src1, src1Step), rows(src2, src2Step), rows(dst, dstStep), roi,
                                scale);
}
ruk_status ruk_mul_16s_c1_sfs(const int16_t* src1, int src1Step, const int16_t* src2, int src2Step,
                              int16_t* dst, int dstStep, ruk_size roi, int scale) {
  return scaled<multiplication>(rows(src1, src1Step), rows(src2, src2Step), rows(dst, dstStep), roi,
                                scale);
}
ruk_status ruk_mul_16u_c1_sfs(const uint16_t* src1, int src1Step, const uint16_t* src2,
                              int src2Step, uint16_t* dst, int dstStep, ruk_size roi, int scale) {
  return scaled<multiplication>(rows(src1, src1Step), rows(src2, src2Step), rows(dst, dstStep), roi,
                                scale);
}
ruk_status ruk_mul_c_8u_c1_sfs(const uint8_t* src, int srcStep, uint8_t value, uint8_t* dst,
                               int dstStep, ruk_size roi, int scale) {
  return scaled<multiplication>(rows(src, srcStep), &value, rows(dst, dstStep), roi, scale);
}
ruk_status ruk_mul_c_16s_c1_sfs(const int16_t* src, int srcStep, int16_t value, int16_t* dst,
                                int dstStep, ruk_size roi, int scale) {
  return scaled<multiplication>(rows(src, srcStep), &value, rows(dst, dstStep), roi, scale);
}
ruk_status ruk_mul_c_16u_c1_sfs(const uint16_t* src, int srcStep, uint16_t value, uint16_t* dst,
                                int dstStep, ruk_size roi, int scale) {
  return scaled<multiplication>(rows(src, srcStep), &value, rows(dst, dstStep), roi, scale);
}
ruk_status ruk_mul_c_32s_sfs(const int32_t* src, int32_t value, int32_t* dst, int len, int scale) {
  if (scale > 22) {
    return scaled<multiplication>(rows(src, 0), &value, rows(dst, 0), {len, 1}, scale);
  }
  // Up to this scale, a double holds every product that does not saturate, and takes less time.
  const double factor = __builtin_ldexp(value, -max(scale, -32));
  const double most = hidden<double>(highest<int32_t>);
  const auto product = [=](int32_t x) { return pixel_by_mode<int32_t>(x * factor, most); };
  return with_control(as_integers, [=] {
    return checked_map<steps::any>({len, 1}, product, rows(dst, 0), rows(src, 0));
  });
}

ruk_status ruk_sqr_16s_c1_sfs(const int16_t* src, int srcStep, int16_t* dst, int dstStep,
                              ruk_size roi, int scale) {
  return square(rows(src, srcStep), rows(dst, dstStep), roi, scale);
}
ruk_status ruk_sqr_16u_c1_sfs(const uint16_t* src, int srcStep, uint16_t* dst, int dstStep,
                              ruk_size roi, int scale) {
  return square(rows(src, srcStep), rows(dst, dstStep), roi, scale);
}

}  // namespace LEVEL

// The registers of pixel loops, as wide as their build allows. Arithmetic is that of C++, lane by
// lane; a comparison gives -1 where it holds.
//
// A register of bytes holds a run of pixels. To compute with them they are parted into the words of
// the even and of the odd pixels, which line up with each other and with their chroma samples.
#pragma once

#include "base/pixel_loop.h"
#include "kit/core/level.h"
#include "kit/core/rounding.h"
#include "kit/core/rows.h"
#include "kit/core/widest.h"

namespace LEVEL {
namespace {

constexpr int register_size = sizeof(widest_register);
constexpr int lanes = register_size / 2;  // of words
constexpr int float_lanes = register_size / sizeof(float);

typedef uint8_t bytes __attribute__((vector_size(register_size)));
typedef int16_t words __attribute__((vector_size(register_size)));
typedef uint16_t unsigned_words __attribute__((vector_size(register_size)));
typedef int32_t ints __attribute__((vector_size(register_size)));
typedef float floats __attribute__((vector_size(register_size)));

template <class Register>
LX_INLINE widest_register raw(Register value) {
  return widest_register(value);
}

LX_INLINE words all(int value) { return words{} + int16_t(value); }

LX_INLINE floats absolute(floats value) { return floats(ints(value) & INT32_MAX); }

// value / 2^shift to the nearest, ties to even. The lanes have room for half of 2^shift more.
template <class Register>
LX_INLINE Register round_shift(Register value, int shift) {
  using lane = std::remove_reference_t<decltype(value[0])>;
  const lane below_half = (1 << (shift - 1)) - 1;
  return (value + below_half + ((value >> shift) & 1)) >> shift;
}

// value * share / 2^shift to the nearest, of two bytes in words and a shift of 1 to 8.
LX_INLINE words part_of(words value, words share, int shift) {
  return words(round_shift(unsigned_words(value) * unsigned_words(share), shift));
}

// `base` with such a part of it replaced by that of `other`.
LX_INLINE words blended(words base, words other, words share, int shift) {
  return base + part_of(other, share, shift) - part_of(base, share, shift);
}

// Bytes and words ---------------------------------------------------------------------------------

// The even pixels for a parity of 0, the odd ones for 1.
LX_INLINE words of_parity(bytes pixels, int parity) {
  return parity == 0 ? words(pixels) & 0xff : words(unsigned_words(pixels) >> 8);
}

// The reverse, saturated.
LX_INLINE bytes interleaved(words even, words odd) {
  return bytes(KIT_WIDEST(unpacklo_epi8)(KIT_WIDEST(packus_epi16)(raw(even), raw(even)),
                                         KIT_WIDEST(packus_epi16)(raw(odd), raw(odd))));
}

// Lanes of 32 bits --------------------------------------------------------------------------------

// As many lanes as words have, in two registers.
template <class Register>
struct doubled {
  Register low, high;
};
using longs = doubled<ints>;
using reals = doubled<floats>;

#define LX_LANE_BY_LANE(op)                                                           \
  template <class Register>                                                           \
  LX_INLINE doubled<Register> operator op(doubled<Register> a, doubled<Register> b) { \
    return {a.low op b.low, a.high op b.high};                                        \
  }                                                                                   \
  LX_INLINE reals operator op(reals a, float b) { return {a.low op b, a.high op b}; }
LX_LANE_BY_LANE(+)
LX_LANE_BY_LANE(-)
LX_LANE_BY_LANE(*)
LX_LANE_BY_LANE(/)
#undef LX_LANE_BY_LANE

LX_INLINE longs from_halves(words lower, words upper) {
  return {ints(KIT_WIDEST(unpacklo_epi16)(raw(lower), raw(upper))),
          ints(KIT_WIDEST(unpackhi_epi16)(raw(lower), raw(upper)))};
}

LX_INLINE longs product(words a, words b) {
  return from_halves(words(unsigned_words(a) * unsigned_words(b)),
                     words(KIT_WIDEST(mulhi_epi16)(raw(a), raw(b))));
}

LX_INLINE longs round_shift(longs value, int shift) {
  return {round_shift(value.low, shift), round_shift(value.high, shift)};
}

// Saturates.
LX_INLINE words as_words(longs value) {
  return words(KIT_WIDEST(packs_epi32)(raw(value.low), raw(value.high)));
}

LX_INLINE reals as_reals(longs value) {
  return {__builtin_convertvector(value.low, floats), __builtin_convertvector(value.high, floats)};
}

LX_INLINE longs as_longs(words value) { return from_halves(value, value >> 15); }
LX_INLINE reals as_reals(words value) { return as_reals(as_longs(value)); }

LX_INLINE reals min(reals a, reals b) {
  return {KIT_WIDEST(min_ps)(a.low, b.low), KIT_WIDEST(min_ps)(a.high, b.high)};
}
LX_INLINE reals max(reals a, reals b) {
  return {KIT_WIDEST(max_ps)(a.low, b.low), KIT_WIDEST(max_ps)(a.high, b.high)};
}

// `mask` is the result of a comparison.
LX_INLINE reals chosen(longs mask, reals where_set, reals elsewhere) {
  return {mask.low < 0 ? where_set.low : elsewhere.low,
          mask.high < 0 ? where_set.high : elsewhere.high};
}

// To the nearest, ties to even.
LX_INLINE longs rounded(reals value) {
  return {ints(KIT_WIDEST(cvtps_epi32)(value.low)), ints(KIT_WIDEST(cvtps_epi32)(value.high))};
}

// Memory ------------------------------------------------------------------------------------------

// The columns that one step of a loop takes. Only the last run of a row may be short, and nothing
// behind it is read or written.
struct run {
  ptrdiff_t first;
  int count;

  // The same place in a row of twice the width.
  LX_INLINE run twice() const { return {2 * first, 2 * count}; }
};

// Calls step(run) along a row, `Length` columns at a time.
template <int Length = lanes, class Step>
LX_INLINE void along(ptrdiff_t width, const Step& step) {
  for (ptrdiff_t x = 0; x < width; x += Length) {
    step(run{x, int(min<ptrdiff_t>(width - x, Length))});
  }
}

template <class Register>
LX_INLINE Register load(const void* from) {
  Register value;
  std::memcpy(&value, from, sizeof value);
  return value;
}

template <class Register>
LX_INLINE void store(void* to, Register value) {
  std::memcpy(to, &value, sizeof value);
}

template <class Register>
[[gnu::cold, gnu::noinline]] Register load_short(const uint8_t* from, int count) {
  Register value = {};
  std::memcpy(&value, from, count);
  return value;
}

template <class Register>
[[gnu::cold, gnu::noinline]] void store_short(uint8_t* to, int count, Register value) {
  std::memcpy(to, &value, count);
}

template <class Register = bytes>
LX_INLINE Register load(const uint8_t* row, run at) {
  const uint8_t* const from = row + at.first;
  return at.count == sizeof(Register) ? load<Register>(from) : load_short<Register>(from, at.count);
}

template <class Register>
LX_INLINE void store(uint8_t* row, run at, Register value) {
  uint8_t* const to = row + at.first;
  at.count == sizeof(Register) ? store(to, value) : store_short(to, at.count, value);
}

// A run of bytes, one in each word.
LX_INLINE words load_words(const uint8_t* row, run at) {
#ifdef __AVX2__
  return words(_mm256_cvtepu8_epi16(load<__m128i>(row, at)));
#else
  return words(_mm_unpacklo_epi8(_mm_cvtsi64_si128(load<int64_t>(row, at)), __m128i{}));
#endif
}

// The reverse, saturated.
LX_INLINE void store_words(uint8_t* row, run at, words value) {
  const widest_register packed = KIT_WIDEST(packus_epi16)(raw(value), raw(value));
#ifdef __AVX2__
  store(row, at, _mm256_castsi256_si128(_mm256_permute4x64_epi64(packed, 0b1000)));
#else
  store(row, at, _mm_cvtsi128_si64(packed));
#endif
}

LX_INLINE bool any(words value) { return KIT_WIDEST(movemask_epi8)(raw(value != 0)) != 0; }

}  // namespace
}  // namespace LEVEL

// Pixels of interleaved channels as single elements of an image. So a warp finds the taps and
// weights of a pixel once, and blends its channels in the lanes of a register.
#pragma once

#include <emmintrin.h>

#include <type_traits>

#include "kit/core/level.h"
#include "kit/core/rounding.h"
#include "kit/core/rows.h"
#include "kit/core/terms.h"

namespace LEVEL {
namespace {

typedef int32_t four_ints __attribute__((vector_size(16)));
typedef int16_t eight_shorts __attribute__((vector_size(16)));

// A pixel of which only the channels that the layout works on are written.
template <class T, layout pixels>
struct packed : pixel<T, pixels.stride> {
  void operator=(const packed& from) {
    __builtin_memcpy(this->channel, from.channel, pixels.channels * sizeof(T));
  }
  // From lanes in the range of T. Those of bytes may lie beyond it.
  template <class Lanes>
  void operator=(Lanes lanes) {
    if constexpr (sizeof(T) == 1) {
      const __m128i words = _mm_packs_epi32(__m128i(lanes), __m128i(lanes));
      const int bytes = _mm_cvtsi128_si32(_mm_packus_epi16(words, words));
      __builtin_memcpy(this->channel, &bytes, pixels.channels);
    } else {
      for (int c = 0; c < pixels.channels; c++) this->channel[c] = T(lanes[c]);
    }
  }
};

// The type of the channels of an element.
template <class T>
struct channel_type {
  using type = T;
};
template <class T, layout pixels>
struct channel_type<packed<T, pixels>> {
  using type = T;
};

template <class T>
constexpr bool is_packed = !std::is_same_v<T, typename channel_type<T>::type>;

// Four elements, one in each lane.
inline four_ints load_lanes(const element<uint8_t>* from) {
  const __m128i bytes = _mm_cvtsi32_si128(*reinterpret_cast<const element<int>*>(from));
  return four_ints(_mm_unpacklo_epi16(_mm_unpacklo_epi8(bytes, __m128i()), __m128i()));
}
inline four_ints load_lanes(const element<uint16_t>* from) {
  const __m128i words = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(from));
  return four_ints(_mm_unpacklo_epi16(words, __m128i()));
}
inline four_floats load_lanes(const element<float>* from) {
  return _mm_loadu_ps(reinterpret_cast<const float*>(from));
}

// Tap x of a row, as a Real or as one for each channel.
template <class Real, class Row>
Real tap(const Row& row, int x) {
  return Real(row[x]);
}
template <class Real, class T, layout pixels>
auto tap(const packed<T, pixels>* row, int x) {
  typedef Real lanes __attribute__((vector_size(4 * sizeof(Real))));
  // Three channels come with an element of the tap before them or, for the first, after.
  const bool is_behind = pixels.stride == 3 && x > 0;
  const auto loaded = load_lanes(row[x].channel - is_behind);
  const auto ordered = is_behind ? __builtin_shuffle(loaded, four_ints{1, 2, 3, 0}) : loaded;
  return __builtin_convertvector(ordered, lanes);
}

// The first two taps of a row as the halves of a lane: the first lane, or one for each channel.
template <class Row>
four_ints tap_pair(const Row& row) {
  return four_ints{row[0] | row[1] << 16};
}
template <layout pixels>
four_ints tap_pair(const packed<uint8_t, pixels>* row) {
  const auto load = [row](int at) {
    return _mm_cvtsi32_si128(*reinterpret_cast<const element<int>*>(row->channel + at));
  };
  // Of three channels, the second tap comes with an element of the first.
  const __m128i second = pixels.stride == 3 ? _mm_srli_epi32(load(2), 8) : load(4);
  return four_ints(_mm_unpacklo_epi8(_mm_unpacklo_epi8(load(0), second), __m128i()));
}

// A weight as it is, or in every lane.
template <class Weights, class Real>
Weights spread(Real weight) {
  if constexpr (std::is_arithmetic_v<Weights>) {
    return weight;
  } else {
    return Weights{weight, weight, weight, weight};
  }
}

template <class T>
four_ints saturate(four_ints lanes) {
  if (sizeof(T) == 1) return lanes;  // a packed pixel saturates them
  return clamp(lanes, spread<four_ints>(lowest<T>), spread<four_ints>(highest<T>));
}

}  // namespace
}  // namespace LEVEL

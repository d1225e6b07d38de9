// Tables that a pixel loop reads with a whole register of indices.
#pragma once

#include "util/lanes.h"

namespace LEVEL {
namespace {

// The words of the even and of the odd pixels of a run.
struct pixel_words {
  words of_parity[2];
};

#ifdef __AVX2__

// 256 entries of `Count` bytes. A shuffle looks into 16 bytes and gives 0 for a negative index. So
// with an index that drops by 16 from slice to slice, all slices up to its own answer: each holds
// how it differs from the one before, and the answers add up to the entry.
template <int Count>
class sliced_table {
 public:
  struct entry {
    bytes of[Count];
  };

  // Byte k of each entry becomes the one that begins at bit `shift` of a given one.
  template <class Given>
  void assign(int k, const Given* given, int shift = 0) {
    uint8_t differences[256];
    for (int i = 0; i < 256; i++) {
      differences[i] = uint8_t((given[i] ^ (i % 128 < 16 ? 0 : given[i - 16])) >> shift);
    }
    for (int i = 0; i < 16; i++) {
      slices[i].of[k] = bytes(_mm256_broadcastsi128_si256(load<__m128i>(differences + 16 * i)));
    }
  }

  // Each half of the table serves the indices that are not negative there. Pixels side by side
  // mostly need one half or less; to ask before every slice would take longer where there is noise.
  LX_INLINE entry operator[](bytes index) const {
    entry found = {};
    for (int half = 0; half < 16; half += 8, index ^= 128) {
      __m256i rest = raw(index);
#pragma GCC unroll 8
      for (int i = half; i < half + 8; i++) {
        if (i % 4 == 0 && _mm256_movemask_epi8(rest) == -1) break;
        for (int k = 0; k < Count; k++) {
          found.of[k] ^= bytes(_mm256_shuffle_epi8(raw(slices[i].of[k]), rest));
        }
        rest = _mm256_subs_epi8(rest, _mm256_set1_epi8(16));
      }
    }
    return found;
  }

 private:
  entry slices[16];
};

// 256 bytes.
class byte_table {
 public:
  void assign(const uint8_t* given) { entries.assign(0, given); }

  LX_INLINE bytes operator[](bytes index) const { return entries[index].of[0]; }

 private:
  sliced_table<1> entries;
};

LX_INLINE pixel_words joined(bytes low_bytes, bytes high_bytes) {
  const unsigned_words low = unsigned_words(low_bytes), high = unsigned_words(high_bytes);
  return {{words((low & 0xff) | high << 8), words(low >> 8 | (high & 0xff00))}};
}

// 256 words.
class word_table {
 public:
  void assign(const uint16_t* given) {
    entries.assign(0, given);
    entries.assign(1, given, 8);
  }

  LX_INLINE pixel_words operator[](bytes index) const {
    const auto [low_bytes, high_bytes] = entries[index].of;
    return joined(low_bytes, high_bytes);
  }

 private:
  sliced_table<2> entries;
};

// 768 bytes.
class long_table {
 public:
  void assign(const uint8_t* given) {
    for (int k = 0; k < 3; k++) thirds.assign(k, given + 256 * k);
  }

  LX_INLINE bytes operator[](pixel_words index) const {
    const auto [even, odd] = index.of_parity;
    const bytes within = bytes((even & 0xff) | odd << 8);
    const bytes third = bytes(even >> 8 | (odd & 0x300));
    const auto [first, second, last] = thirds[within].of;
    return third == 0 ? first : third == 1 ? second : last;
  }

 private:
  sliced_table<3> thirds;
};

#else

// The same without shuffles, lane by lane.
template <class Entry, int Count>
class plain_table {
 public:
  template <class Given>
  void assign(const Given* given) {
    for (int i = 0; i < Count; i++) entries[i] = Entry(given[i]);
  }

 protected:
  LX_INLINE words at(words index) const {
    const auto& e = entries;  // an array, whose bounds a sanitizer knows
    return words(_mm_setr_epi16(e[index[0]], e[index[1]], e[index[2]], e[index[3]], e[index[4]],
                                e[index[5]], e[index[6]], e[index[7]]));
  }

 private:
  Entry entries[Count];
};

struct byte_table : plain_table<uint8_t, 256> {
  LX_INLINE bytes operator[](bytes index) const {
    return interleaved(at(of_parity(index, 0)), at(of_parity(index, 1)));
  }
};

struct word_table : plain_table<uint16_t, 256> {
  LX_INLINE pixel_words operator[](bytes index) const {
    return {{at(of_parity(index, 0)), at(of_parity(index, 1))}};
  }
};

struct long_table : plain_table<uint8_t, 768> {
  LX_INLINE bytes operator[](pixel_words index) const {
    return interleaved(at(index.of_parity[0]), at(index.of_parity[1]));
  }
};

#endif

}  // namespace
}  // namespace LEVEL

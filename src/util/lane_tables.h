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

// 256 bytes. A shuffle looks into 16 of them and gives 0 for a negative index. So with an index
// that drops by 16 from slice to slice, all slices up to its own answer: each holds how it differs
// from the one before, and the answers add up to the entry.
class byte_table {
 public:
  // Takes the byte that begins at bit `shift` of each entry.
  template <class Entry>
  void assign(const Entry* entries, int shift = 0) {
    uint8_t differences[256];
    for (int i = 0; i < 256; i++) {
      differences[i] = uint8_t((entries[i] ^ (i % 128 < 16 ? 0 : entries[i - 16])) >> shift);
    }
    for (int i = 0; i < 16; i++) {
      slices[i] = bytes(_mm256_broadcastsi128_si256(load<__m128i>(differences + 16 * i)));
    }
  }

  LX_INLINE bytes operator[](bytes index) const {
    bytes lower = {}, upper = {};  // the answers of the two halves of the table
    bytes rest = index & 127;
#pragma GCC unroll 2
    for (int i = 0; i < 8; i++, rest -= 16) {
      lower ^= bytes(_mm256_shuffle_epi8(raw(slices[i]), raw(rest)));
      upper ^= bytes(_mm256_shuffle_epi8(raw(slices[8 + i]), raw(rest)));
    }
    return bytes(_mm256_blendv_epi8(raw(lower), raw(upper), raw(index)));
  }

 private:
  bytes slices[16];
};

LX_INLINE pixel_words joined(bytes low_bytes, bytes high_bytes) {
  const unsigned_words low = unsigned_words(low_bytes), high = unsigned_words(high_bytes);
  return {{words((low & 0xff) | high << 8), words(low >> 8 | (high & 0xff00))}};
}

// 256 words.
class word_table {
 public:
  void assign(const uint16_t* entries) {
    low_bytes.assign(entries);
    high_bytes.assign(entries, 8);
  }

  LX_INLINE pixel_words operator[](bytes index) const {
    return joined(low_bytes[index], high_bytes[index]);
  }

 private:
  byte_table low_bytes, high_bytes;
};

// 768 bytes.
class long_table {
 public:
  void assign(const uint8_t* entries) {
    for (int i = 0; i < 3; i++) thirds[i].assign(entries + 256 * i);
  }

  LX_INLINE bytes operator[](pixel_words index) const {
    const auto [even, odd] = index.of_parity;
    const bytes within = bytes((even & 0xff) | odd << 8);
    const bytes third = bytes(even >> 8 | (odd & 0x300));
    const bytes lower = third == 0 ? thirds[0][within] : thirds[1][within];
    return third == 2 ? thirds[2][within] : lower;
  }

 private:
  byte_table thirds[3];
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

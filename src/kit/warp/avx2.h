// Linear interpolation eight pixels at a time, for level avx2: the hottest loop of a composition.
// It gives the very bytes of the plain maps and samplers, which take the end of each span and
// the groups that the clip rule cuts.
#pragma once

#include <type_traits>

#include "kit/core/level.h"
#include "kit/core/rounding.h"
#include "kit/core/rows.h"
#include "kit/core/widest.h"
#include "kit/warp/walk.h"

#ifdef __AVX2__

namespace LEVEL {
namespace {

constexpr int group = 8;  // pixels

// One channel of bytes.
struct byte_source {
  rows<const uint8_t> pixels;
  ruk_point last;
  clip_rule clip;
};

void locate(affine_map<affine_sums{.lanes = 4}>& mapping, batch<float>& positions) {
  const int count = positions.count;
  const auto run = [=](double sums[4], double across, float* to) {
    __m256d four = _mm256_loadu_pd(sums);
    for (int i = 0; i < count; i += 4) {
      _mm_store_ps(to + i, _mm256_cvtpd_ps(four));
      four += 4 * across;
    }
    _mm256_storeu_pd(sums, four);
  };
  run(mapping.x, mapping.across.x, positions.x);
  run(mapping.y, mapping.across.y, positions.y);
}

// One of the three sums of a paired map, for the next four pixels.
class four_sums {
 public:
  four_sums(double even, double odd, double across)
      : step(_mm256_set1_pd(across + across)), sums(_mm256_setr_pd(even, odd, even, odd)) {
    sums = _mm256_blend_pd(sums, sums + step, 0b1100);
  }

  // Moves on in two steps, which round as those of the plain map do.
  __m256d take() {
    const __m256d taken = sums;
    sums = sums + step + step;
    return taken;
  }

  double even() const { return sums[0]; }
  double odd() const { return sums[1]; }

 private:
  __m256d step, sums;
};

void locate(paired_perspective_map& mapping, batch<float>& positions) {
  four_sums x(mapping.even.x, mapping.odd.x, mapping.across.x);
  four_sums y(mapping.even.y, mapping.odd.y, mapping.across.y);
  four_sums w(mapping.even.w, mapping.odd.w, mapping.across.w);
  const auto put_four = [&](int i, __m256d reciprocals) {
    _mm_store_ps(positions.x + i, _mm256_cvtpd_ps(x.take() * reciprocals));
    _mm_store_ps(positions.y + i, _mm256_cvtpd_ps(y.take() * reciprocals));
  };
  const int grouped = positions.count / group * group;
  for (int i = 0; i < grouped; i += group) {
    const __m256d low = w.take();
    const __m256d high = w.take();
    const __m256d even = _mm256_unpacklo_pd(low, high);
    const __m256d odd = _mm256_unpackhi_pd(low, high);
    const __m256d shared = 1 / (even * odd);
    put_four(i, _mm256_unpacklo_pd(shared * odd, shared * even));
    put_four(i + 4, _mm256_unpackhi_pd(shared * odd, shared * even));
  }
  mapping.even = {x.even(), y.even(), w.even()};
  mapping.odd = {x.odd(), y.odd(), w.odd()};
  mapping.locate(positions, grouped);
}

typedef int32_t eight_ints __attribute__((vector_size(32)));

eight_ints as_ints(__m256i lanes) { return eight_ints(lanes); }
__m256 as_floats(eight_ints lanes) { return _mm256_cvtepi32_ps(__m256i(lanes)); }
eight_ints int_toward_zero(__m256 lanes) { return as_ints(_mm256_cvttps_epi32(lanes)); }
eight_ints everywhere(int value) { return eight_ints{} + value; }

// Along one axis: the first of two taps, and how far the position lies past it.
struct eight_taps {
  eight_ints first;
  __m256 fraction;
};

eight_taps place(__m256 at, int last) {
  const eight_ints first = clamp(int_toward_zero(at), everywhere(0), everywhere(last - 1));
  return {first, at - as_floats(first)};
}

// The taps of eight pixels in two rows. A lane holds the left one in its low 16 bits and the right
// one in its high 16 bits.
struct tap_pairs {
  eight_ints top, bottom;
};

// The processor does not foresee the short rows of a tile.
void prefetch_below(const byte_source& src, int x, int y) {
  constexpr int rows_ahead = 5;
  __builtin_prefetch(src.pixels[min(y, src.last.y - rows_ahead) + rows_ahead] + x);
}

// Wherever the taps lie. A gather is slower, and would read past the end of the image.
tap_pairs fetch_scattered(const byte_source& src, eight_ints x, eight_ints y) {
  const auto pairs_in = [&](int row) {
    const auto pair = [&](int i) {
      const rows<const uint8_t> corner(src.pixels[y[i]] + x[i], src.pixels.step);
      return *reinterpret_cast<const element<int16_t>*>(corner[row]);
    };
    return as_ints(_mm256_cvtepu8_epi16(
        _mm_setr_epi16(pair(0), pair(1), pair(2), pair(3), pair(4), pair(5), pair(6), pair(7))));
  };
  return {pairs_in(0), pairs_in(1)};
}

// The first and last columns and rows in which a patch may lie.
struct patch_limits {
  ruk_point first, last;
};

// Frames of a burst differ by little, so the taps of eight pixels nearly always lie in one patch of
// 16 columns and 3 rows. Then three loads bring them all; false if they lie in none.
bool fetch_patch(const byte_source& src, patch_limits limits, eight_ints x, eight_ints y,
                 tap_pairs& pairs) {
  constexpr ruk_point reach = {15, 2};  // from the patch's first pixel to its last
  const int left = min(x[0], limits.last.x - reach.x);
  const int top = min(min(y[0], y[group - 1]), limits.last.y - reach.y);
  if (left < limits.first.x || top < limits.first.y) [[unlikely]]
    return false;
  const eight_ints dx = x - left;
  const eight_ints dy = y - top;
  // Negative in a lane whose taps leave the patch.
  const eight_ints room = dx | (reach.x - 1 - dx) | dy | (reach.y - 1 - dy);
  if (_mm256_movemask_ps(__m256(room)) != 0) [[unlikely]]
    return false;
  prefetch_below(src, left, top);

  // Bytes dx and dx + 1, each followed by the index 0x80, which picks a zero.
  const __m256i picks = __m256i((dx | dx << 16) + int(0x8001'8000));
  const auto pairs_in = [&](int row) {
    const auto* const patch_row = reinterpret_cast<const __m128i*>(src.pixels[row] + left);
    return as_ints(
        _mm256_shuffle_epi8(_mm256_broadcastsi128_si256(_mm_loadu_si128(patch_row)), picks));
  };
  const eight_ints upper = pairs_in(top);
  const eight_ints middle = pairs_in(top + 1);
  const eight_ints lower = pairs_in(top + 2);
  pairs = {dy == 0 ? upper : middle, dy == 0 ? middle : lower};
  return true;
}

tap_pairs fetch(const byte_source& src, eight_ints x, eight_ints y) {
  tap_pairs pairs;
  if (fetch_patch(src, {{0, 0}, src.last}, x, y, pairs)) [[likely]]
    return pairs;
  prefetch_below(src, x[0], y[0]);
  return fetch_scattered(src, x, y);
}

eight_ints blend(linear_in_float, tap_pairs p, __m256 fx, __m256 fy) {
  const auto between = [](__m256 a, __m256 b, __m256 f) { return _mm256_fmadd_ps(b - a, f, a); };
  const __m256 top = between(as_floats(p.top & 0xffff), as_floats(p.top >> 16), fx);
  const __m256 bottom = between(as_floats(p.bottom & 0xffff), as_floats(p.bottom >> 16), fx);
  return int_toward_zero(between(top, bottom, fy) + 0.5f);
}

eight_ints paired(eight_ints low, eight_ints high) {
  return as_ints(_mm256_blend_epi16(__m256i(low), __m256i(high << 16), 0b1010'1010));
}

// In units of the fixed-point weights, to the nearest.
eight_ints in_fixed_point(__m256 value) {
  return as_ints(_mm256_cvtps_epi32(value * float(weight_one)));
}

// A lane of weights holds those of two taps, as a lane of `p` holds the taps.
eight_ints blend_fixed(fixed_rounding rounding, tap_pairs p, eight_ints wx, eight_ints wy) {
  const auto weighted = [](eight_ints pairs, eight_ints by) {
    return as_ints(_mm256_madd_epi16(__m256i(pairs), __m256i(by)));
  };
  const eight_ints top = weighted(p.top, wx) >> row_sum_shift;
  const eight_ints bottom = weighted(p.bottom, wx) >> row_sum_shift;
  return (weighted(paired(top, bottom), wy) + int(rounding)) >> total_shift;
}

eight_ints blend(linear_fixed sampler, tap_pairs p, __m256 fx, __m256 fy) {
  const auto weights = [](__m256 fraction) {
    const eight_ints second = in_fixed_point(
        _mm256_min_ps(_mm256_max_ps(fraction, _mm256_set1_ps(-1)), _mm256_set1_ps(1)));
    return paired(min(weight_one - second, everywhere(highest<int16_t>)), second);
  };
  return blend_fixed(sampler.rounding, p, weights(fx), weights(fy));
}

void store_saturated(uint8_t* to, eight_ints values) {
  const __m128i words = _mm_packs_epi32(_mm256_castsi256_si128(__m256i(values)),
                                        _mm256_extracti128_si256(__m256i(values), 1));
  _mm_storeu_si64(to, _mm_packus_epi16(words, words));
}

constexpr int whole_group = (1 << group) - 1;

// A bit for each pixel of the group from pixel `i` on that the clip rule lets through.
int unclipped(const byte_source& src, const batch<float>& positions, int i) {
  if (!src.clip.tests) return whole_group;
  const auto [left, top, right, bottom] = src.clip.window;
  const __m256 x = _mm256_load_ps(positions.x + i);
  const __m256 y = _mm256_load_ps(positions.y + i);
  const eight_ints inside =
      (x >= float(left)) & (x <= float(right)) & (y >= float(top)) & (y <= float(bottom));
  return _mm256_movemask_ps(__m256(inside));
}

// Where a patch needs no clip rule. That leaves out the window's first column and row, onto which
// rounding may carry a position from outside.
patch_limits interior_of(const byte_source& src) {
  if (!src.clip.tests) return {{0, 0}, src.last};
  const auto [left, top, right, bottom] = src.clip.window;
  return {{max(int(left) + 1, 0), max(int(top) + 1, 0)},
          {min(src.last.x, int(right)), min(src.last.y, int(bottom))}};
}

// The short way of linear_fixed, on which nothing is clamped: makes the groups from pixel `i` on
// for as long as they lie in patches, and returns where that ends. One rounding gives a tap and its
// weight; where it carries into the next tap, that had all the weight anyway. Not inlined, so that
// its constants stay in registers.
[[gnu::noinline, gnu::flatten]] int sample_interior(linear_fixed sampler, const byte_source src,
                                                    const batch<float>& positions, uint8_t* to,
                                                    int i) {
  const auto weights = [](eight_ints at) {
    const eight_ints second = at & (weight_one - 1);
    return paired(weight_one - second, second);
  };
  const patch_limits interior = interior_of(src);
  for (const int count = positions.count; i + group <= count; i += group) {
    const eight_ints x = in_fixed_point(_mm256_load_ps(positions.x + i));
    const eight_ints y = in_fixed_point(_mm256_load_ps(positions.y + i));
    tap_pairs pairs;
    if (!fetch_patch(src, interior, x >> weight_bits, y >> weight_bits, pairs)) break;
    store_saturated(to + i, blend_fixed(sampler.rounding, pairs, weights(x), weights(y)));
  }
  return i;
}

// The images are copies, which no store can change.
template <class Sampler>
  requires std::is_same_v<Sampler, linear_in_float> || std::is_same_v<Sampler, linear_fixed>
[[gnu::flatten]] void sample(Sampler sampler, source<uint8_t> from, destination<uint8_t> dst,
                             const batch<float>& positions) {
  const byte_source src = {from.pixels[{c1, 0}], from.last, from.clip};
  uint8_t* const to = dst.pixels[{c1, 0}][positions.row] + positions.column;
  const int grouped = positions.count / group * group;
  for (int i = 0; i < grouped; i += group) {
    if (unclipped(src, positions, i) == 0) continue;
    if constexpr (std::is_same_v<Sampler, linear_fixed>) {
      i = sample_interior(sampler, src, positions, to, i);
      if (i == grouped) break;
    }
    if (unclipped(src, positions, i) != whole_group) [[unlikely]] {
      sample_each(sampler, from, dst, positions, i, i + group);
      continue;
    }
    const __m256 x = _mm256_load_ps(positions.x + i);
    const __m256 y = _mm256_load_ps(positions.y + i);
    const eight_taps across = place(x, src.last.x);
    const eight_taps down = place(y, src.last.y);
    const tap_pairs pairs = fetch(src, across.first, down.first);
    store_saturated(to + i, blend(sampler, pairs, across.fraction, down.fraction));
  }
  sample_each(sampler, from, dst, positions, grouped, positions.count);
}

// Interleaved channels come to this sampler packed, so a channel by itself is a plane.
template <class Position>
[[gnu::flatten]] int blend_groups(linear_in_integers<Position> sampler, const taps<int>& found,
                                  channel_rows<const uint8_t> from, ruk_point last,
                                  channel_row<uint8_t> to, int i, int end) {
  const byte_source src = {from, last, {}};
  const auto eight_of = [&](const int* all) {
    return as_ints(_mm256_loadu_si256(reinterpret_cast<const __m256i*>(all + i)));
  };
  for (; i + group <= end; i += group) {
    const tap_pairs pairs = fetch(src, eight_of(found.x), eight_of(found.y));
    const eight_ints across = eight_of(found.across);
    const eight_ints down = eight_of(found.down);
    store_saturated(to.first + i, blend_fixed(sampler.rounding, pairs, across, down));
  }
  return i;
}

}  // namespace
}  // namespace LEVEL

#endif

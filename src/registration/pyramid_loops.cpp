// Reductions by two. All sums fit lanes of 16 bits, and a row is read as pairs of samples, so that
// its even and odd columns come apart without a shuffle.
#include "registration/pyramid_loops.h"

#include "kit/core/level.h"
#include "kit/core/rows.h"

namespace LEVEL {
namespace {

struct sample_pair {
  uint16_t left, right;
};

// Reads two samples at once, so the one after `samples` must exist too. The low byte is the left
// sample, as on a little-endian processor.
sample_pair pair_at(const uint8_t* samples) {
  const uint16_t both = *reinterpret_cast<const element<uint16_t>*>(samples);
  return {uint16_t(both & 0xFF), uint16_t(both >> 8)};
}

// The sum is at most 4 * 255 = 1020. The shift rounds down: 1, 2, 2 add up to 7 and give 1.
uint16_t mean_121(uint16_t before, uint16_t centre, uint16_t after) {
  return uint16_t(before + 2 * centre + after) >> 2;
}

// An index that may lie one beyond either end, mirrored there. Under the taps 1 2 1 this makes the
// mean of the two samples that exist.
int mirrored(int index, int length) {
  // For a length of 5, -1 becomes 1 and 5 becomes 3. For a length of 1 the clamp turns both into
  // 0, the only sample.
  return clamp(index < 0 ? 1 : index < length ? index : length - 2, 0, length - 1);
}

uint8_t smoothed(binomial_taps taps, uint16_t a, uint16_t b, uint16_t c, uint16_t d, uint16_t e) {
  const uint16_t sum =
      taps.outer * uint16_t(a + e) + taps.inner * uint16_t(b + d) + taps.centre * c;
  // Ties go to the even value through the lowest bit of the quotient. A sum of 24, or 1.5, gets 8
  // added and gives 2; a sum of 40, or 2.5, gets only 7 and gives 2 as well. The taps must add up
  // to 16.
  return uint16_t(sum + 7 + (sum >> 4 & 1)) >> 4;
}

}  // namespace

// Each row of `dst` depends on `src` alone, so separate ranges of rows can be made in any order.
void reduce_121_rows(plane<const uint8_t> src, plane<uint8_t> dst, int first, int last) {
  // Reads samples 2x - 2 to 2x + 1 without a test, so it serves only where these lie in the row.
  const auto inside = [](const uint8_t* row, ptrdiff_t x) {
    const sample_pair from_centre = pair_at(row + 2 * x);
    return mean_121(pair_at(row + 2 * x - 2).right, from_centre.left, from_centre.right);
  };
  const auto at_edge = [&](const uint8_t* row, int x) {
    return mean_121(row[mirrored(2 * x - 1, src.width)], row[2 * x],
                    row[mirrored(2 * x + 1, src.width)]);
  };
  for (int y = first; y < last; y++) {
    const uint8_t* const above = src[mirrored(2 * y - 1, src.height)];
    const uint8_t* const middle = src[2 * y];
    const uint8_t* const below = src[mirrored(2 * y + 1, src.height)];
    uint8_t* const to = dst[y];
    // Three rows are averaged along x, then their results down the column. Both steps round down,
    // so swapping them could change pixels.
    const auto reduce = [&](auto along, ptrdiff_t x) {
      to[x] = mean_121(along(above, x), along(middle, x), along(below, x));
    };
    reduce(at_edge, 0);
#pragma GCC ivdep
    for (ptrdiff_t x = 1; x < src.width / 2; x++) reduce(inside, x);
    // For an even width this repeats the last column with the same value. For an odd width rounded
    // up, such as 9 to 5, column 4 is centred on the last sample and needs the mirrored neighbour.
    reduce(at_edge, dst.width - 1);
  }
}

void smooth_down(plane<const uint8_t> src, int y, binomial_taps taps, uint8_t* __restrict to) {
  // Rows beyond the top or bottom repeat the edge row, so any height from 1 on works.
  const auto row = [&](int offset) { return src[clamp(y + offset, 0, src.height - 1)]; };
  const uint8_t *const a = row(-2), *const b = row(-1), *const c = row(0);
  const uint8_t *const d = row(1), *const e = row(2);
  for (ptrdiff_t x = 0; x < src.width; x++) to[x] = smoothed(taps, a[x], b[x], c[x], d[x], e[x]);
}

void smooth_and_halve(const uint8_t* from, int width, int first, binomial_taps taps,
                      uint8_t* __restrict to, int count) {
  const auto at_edge = [&](int x) {
    const auto at = [&](int offset) { return from[clamp(first + 2 * x + offset, 0, width - 1)]; };
    to[x] = smoothed(taps, at(-2), at(-1), at(0), at(1), at(2));
  };
  // The inner loop reads up to sample first + 2x + 3, as the last pair is loaded whole. With a
  // width of 10 and `first` at 0 it may run for x = 1 to 3, and x = 3 reads samples 4 to 9. The
  // lower limit of 1 keeps column 0, already written, from being done again.
  const int inside_end = clamp((width - first) / 2 - 1, 1, count);
  // Written without a test, so `count` must be at least 1.
  at_edge(0);
  for (ptrdiff_t x = 1; x < inside_end; x++) {
    const uint8_t* const centre = from + first + 2 * x;
    const sample_pair before = pair_at(centre - 2);
    const sample_pair here = pair_at(centre);
    to[x] =
        smoothed(taps, before.left, before.right, here.left, here.right, pair_at(centre + 2).left);
  }
  for (int x = inside_end; x < count; x++) at_edge(x);
}

}  // namespace LEVEL

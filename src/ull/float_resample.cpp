// Resampling along a row takes a sample at a time, and down the columns whole rows. So the first
// runs on the fewer rows: before the second in enlarging, after it in shrinking.
#include "ull/float_resample.h"

#include <cmath>

#include "ull/float_resample_loops.h"
#include "util/plane_ops.h"

namespace {

// `Count` is that of the taps, for the compiler to unroll them, or 0.
template <int Count>
void resample_row(const resample_taps& taps, const float* from, int from_count,
                  float* __restrict to, int to_count) {
  const int count = Count ? Count : taps.count;
  // Positions that are `phases` apart share their weights, so each phase is a run of its own, and
  // the weights are looked up once for it.
  for (int phase = 0; phase < taps.phases; phase++) {
    const float* const weights = taps.weights(phase);
    const auto weighted = [&](auto sample) {
      float sum = 0;
      // Stepping by two needs an even count, which resample_taps gives: 2 or 4, or a multiple of
      // these.
      for (int tap = 0; tap < count; tap += 2) {
        sum += weights[tap] * sample(tap) + weights[tap + 1] * sample(tap + 1);
      }
      return sum;
    };
    int first = taps.first(phase);
    const auto inside = [&](int tap) { return from[first + tap]; };
    const auto nearest = [&](int tap) { return from[std::clamp(first + tap, 0, from_count - 1)]; };
    for (int x = phase; x < to_count; x += taps.phases, first += taps.advance) {
      // Only positions near the ends of the row pay for clamping each tap. There the first or last
      // sample stands in for those beyond.
      to[x] = first >= 0 && first + count <= from_count ? weighted(inside) : weighted(nearest);
    }
  }
}

void qz_lx_float_resample_rows(const resample_taps& taps, const float* from, int from_count,
                               float* to, int to_count) {
  // Enlarging takes 2 taps if linear and 4 if cubic, and shrinking by 2 linearly also takes 4.
  // Other counts use the loop with a count known at run time.
  const auto resample = taps.count == 2   ? resample_row<2>
                        : taps.count == 4 ? resample_row<4>
                                          : resample_row<0>;
  resample(taps, from, from_count, to, to_count);
}

// Row y, from those that row(index) gives of a plane of `height` rows.
template <class Row, class Weigh>
void resample_columns(const resample_taps& taps, int y, int height, Row row, Weigh weigh,
                      plane<float> result) {
  const auto row_of = [&](int tap) { return row(std::clamp(taps.first(y) + tap, 0, height - 1)); };
  // The first pair begins the sums and later ones add to them, so the result row need not be
  // cleared.
  for (int tap = 0; tap < taps.count; tap += 2) {
    weigh(row_of(tap), row_of(tap + 1), taps.weights(y) + tap, tap > 0, result.data, result.width);
  }
}

template <class T, class Weigh>
qz_lx_algo_status shrink(plane<const T> src, plane<float> dst, resampling how, Weigh weigh) {
  const resample_taps taps(how);
  if (!taps) return QZ_LX_ALGO_NO_MEMORY;
  // One row as wide as the source is enough, because each sum down the columns is shrunk along its
  // length before the next begins.
  const auto make = [&] { return owned_plane<float>(src.width, 1); };
  const auto shrink_band = [&](plane<float> wide, int first, int last) {
    const auto source_row = [&](int y) { return src[y]; };
    for (int y = first; y < last; y++) {
      resample_columns(taps, y, src.height, source_row, weigh, wide);
      qz_lx_float_resample_rows(taps, wide.data, src.width, dst[y], dst.width);
    }
  };
  return all_bands_or_none(dst.height, 16, make, shrink_band) ? QZ_LX_ALGO_OK
                                                              : QZ_LX_ALGO_NO_MEMORY;
}

qz_lx_algo_status enlarge(plane<const float> src, plane<float> dst, resampling how) {
  // Each call makes its own enlarged_rows, since the ring inside changes with every row asked for.
  const auto make = [&] { return enlarged_rows(src, dst.width, how); };
  const auto copy_band = [&](enlarged_rows& rows, int first, int last) {
    for (int y = first; y < last; y++) std::copy_n(rows[y], dst.width, dst[y]);
  };
  return all_bands_or_none(dst.height, 64, make, copy_band) ? QZ_LX_ALGO_OK : QZ_LX_ALGO_NO_MEMORY;
}

}  // namespace

float qz_lx_kernel_linear(float x) { return std::max(1 - std::abs(x), 0.0f); }

float qz_lx_kernel_cubic(float x) {
  const double distance = std::abs(x);
  const double square = x * x;
  const double cube = distance * distance * distance;
  // Both pieces are 0 at distance 1, so the curve has no jump there. Between 1 and 2 it is
  // negative, for example -0.0625 at 1.5.
  if (distance <= 1) return float(1 - 2.5 * square + 1.5 * cube);
  return distance <= 2 ? float(2 - 4 * distance + 2.5 * square - 0.5 * cube) : 0;
}

resample_taps::resample_taps(resampling how) {
  const int ratio = how.ratio;
  const int reach = how.cubic ? 4 : 2;  // of the kernel, in samples of the coarser plane
  // With an even ratio the centre of a coarse sample falls between two fine ones: at ratio 2 it
  // covers fine samples 0 and 1, and its centre is 0.5.
  const float centre = how.offset + (ratio % 2 == 0 ? 0.5f : 0);
  const int whole = int(std::floor(centre));
  // The distance is in coarse samples. For linear shrinking by 2, k from 0 to 3 gives -0.75,
  // -0.25, 0.25 and 0.75.
  const auto kernel = [&](int k) {
    const float distance = (k + 1 - (centre - whole) - ratio * reach / 2) * (1.0f / ratio);
    return how.cubic ? qz_lx_kernel_cubic(distance) : qz_lx_kernel_linear(distance);
  };

  count = how.up ? reach : reach * ratio;
  phases = how.up ? ratio : 1;
  advance = how.up ? 1 : ratio;
  first_tap = how.up ? -reach / 2 : whole - count / 2 + (ratio + 1) / 2;
  // The phase from which the fine sample has passed the centre of its coarse one, so that its taps
  // begin one sample later. When shrinking, no phase reaches this value.
  later_phase = how.up ? ratio / 2 - whole : phases;
  // The size fits both directions: `ratio` phases of `reach` taps, or one phase of reach * ratio
  // taps.
  table = new_array<float>(reach * ratio);
  for (int phase = 0; table && phase < phases; phase++) {
    // The second remainder keeps the start from being negative, as % takes the sign of its left
    // operand.
    const int start = ((later_phase - 1 - phase) % ratio + ratio) % ratio;
    for (int tap = 0; tap < count; tap++) {
      // Enlarging takes every ratio-th value of the kernel, shrinking all of them. The division
      // makes the weights sum to 1: linear at ratio 2, they are 0.125, 0.375, 0.375 and 0.125.
      table[phase * count + tap] = how.up ? kernel(start + tap * ratio) : kernel(tap) / ratio;
    }
  }
}

int resample_taps::first(int position) const {
  // Linear enlarging by 2 without an offset has first_tap -1 and later_phase 1, so positions 0 to
  // 3 begin at samples -1, 0, 0 and 1.
  return first_tap + position / phases * advance + (position % phases >= later_phase);
}

enlarged_rows::enlarged_rows(plane<const float> src, int width, resampling how)
    : src(src), taps(how), rows(width, ring_size + 1) {}

const float* enlarged_rows::operator[](int y) {
  const auto widened = [&](int row) {
    const int place = row % ring_size;
    // Notes the new row in its place and widens it only if another was there. Up to four
    // neighbouring rows never share a place, so a sum cannot lose a row that it still needs.
    if (std::exchange(in_ring[place], row) != row) {
      qz_lx_float_resample_rows(taps, src[row], src.width, rows[place], rows.width);
    }
    return rows[place];
  };
  resample_columns(taps, y, src.height, widened, weigh_float_rows,
                   rows.band(ring_size, ring_size + 1));
  return rows[ring_size];
}

qz_lx_algo_status qz_lx_float_resample(plane<const float> src, plane<float> dst, resampling how) {
  if (how.ratio < 2 || src.empty() || dst.empty()) return QZ_LX_ALGO_BAD_ARGUMENT;
  return how.up ? enlarge(src, dst, how) : shrink(src, dst, how, weigh_float_rows);
}

qz_lx_algo_status qz_lx_float_resample(plane<const uint8_t> src, plane<float> dst, resampling how) {
  if (how.ratio < 2 || how.up || src.empty() || dst.empty()) return QZ_LX_ALGO_BAD_ARGUMENT;
  return shrink(src, dst, how, weigh_byte_rows);
}

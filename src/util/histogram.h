// Histograms of planes, their cumulative tables, and the matching of one table to another.
#pragma once

#include <array>
#include <optional>
#include <span>

#include "base/owned.h"
#include "base/status.h"
#include "util/plane.h"

// Counts the samples from levels[k] up to levels[k + 1] into bins[k]. The levels are written too:
// evenly spread from `lower` to `upper`, rounded toward zero, one more than there are bins.
ruk_status compute_histogram(plane<const uint8_t> image, int32_t lower, int32_t upper,
                             int32_t* bins, std::span<int32_t> levels);
ruk_status compute_histogram_16u(plane<const uint16_t> image, int32_t lower, int32_t upper,
                                 int32_t* bins, std::span<int32_t> levels);

// A bin for each 8-bit value. A plain value: it is copied by assignment.
struct qz_lx_hist256 {
  int32_t bins[256];
  int32_t lut[256];  // the share of the pixels up to each value, of 2^bits - 1
  int32_t levels[257];
  int32_t total;  // pixels counted
  int32_t bits;
};

// Writes bins, levels and total: 0 or -1. With `half`, which only tests ask for, it is the top
// left pixel of each block of 2 x 2 that counts.
int qz_lx_compute_histogram(plane<const uint8_t> image, qz_lx_hist256& out, bool half = false);

// Write lut and bits. The sums run in single precision, so a table of 8 bits ends at 255 or at 254.
void qz_lx_hist256_cdf_lut_bits(qz_lx_hist256& histogram, int bits);
inline void qz_lx_hist256_cdf_lut(qz_lx_hist256& histogram) {
  qz_lx_hist256_cdf_lut_bits(histogram, 8);
}

// Takes as many pixels off the dark end of both histograms as the one with more has below `low`, in
// whole bins, and piles them into the first bin that is left; then the same above `high`. Returns
// the first and the last bin that are left of `a`.
std::array<uint8_t, 2> qz_lx_hist256_clip_tails(std::span<int32_t, 256> a,
                                                std::span<int32_t, 256> b, uint8_t low,
                                                uint8_t high);

// A histogram of any number of bins, for the irradiance map.
struct qz_lx_histogram {
  owned_array<int32_t> bins;
  owned_array<int32_t> cdf;     // like the lut above
  owned_array<int32_t> levels;  // count + 1
  int32_t count;
  int32_t bits;
};

// Its arrays have any content. None without memory.
std::optional<qz_lx_histogram> qz_lx_histogram_alloc(int bits, int count);

// Writes cdf and bits, for `total` pixels.
void qz_lx_histogram_cdf(qz_lx_histogram& histogram, int bits, int32_t total);

struct nearest_level {
  int index;  // the first of the nearest entries; the table's last if none was left to look at
  int next;   // the first entry that was not looked at
};

// Searches a rising table from `start` up to the first entry that reaches `target`, or to its end.
nearest_level find_nearest_level(std::span<const int32_t> table, int32_t target, int start);

// map[i] is the index of the entry of `b` that is nearest to a[i], or the last index where a[i] is
// above all of them. Both tables rise.
void qz_lx_histogram_match(std::span<const int32_t> a, std::span<const int32_t> b, int32_t* map);

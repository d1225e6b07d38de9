// Counting for histograms: one counter for each pixel value, and then the counters into the bins.
#include "kit/stat/histogram.h"

#include <cstring>

#include "kit/core/checks.h"
#include "kit/core/level.h"
#include "kit/core/rounding.h"
#include "kit/core/rows.h"
#include "kit/stat/histogram_bins.h"

namespace LEVEL {
namespace {

// Counts the pixels of a one-channel image into the bins that a filled spec describes. After the
// checks, the usual way has two stages: a counter for each pixel value is filled in the caller's
// buffer, and then each bin sums the counters between its two levels. A 16-bit image with fewer
// pixels than there are counters skips the buffer if its levels are evenly spaced, and finds the
// bin of each pixel by a division. Both ways overwrite the bins, so nothing carries over from an
// earlier call.
template <class T>
constexpr int value_count = highest<T> + 1;

// A view of the caller's counts and of the first channel's levels; it owns neither. There is one
// bin fewer than levels: 5 levels bound 4 bins.
struct bins {
  uint32_t* hist;
  const element<int32_t>* levels;
  int count;

  bins(uint32_t* counts, const ruk_histogram_spec* spec)
      : hist(counts),
        levels(static_cast<const element<int32_t>*>(spec->levels[0])),
        count(spec->nLevels[0] - 1) {}

  // In 64 bits, because two levels far apart, such as INT32_MIN and INT32_MAX, differ by more than
  // 32 signed bits hold.
  int64_t width(int bin) const { return int64_t(levels[bin + 1]) - levels[bin]; }

  // Levels that were rounded may lie unevenly.
  bool have_one_width() const {
    // Levels 0, 3, 6 and 10, which are 0 to 10 in three truncated steps, have widths 3, 3 and 4
    // and fail here. A single bin always passes.
    for (int bin = 1; bin < count; bin++) {
      if (width(bin) != width(0)) return false;
    }
    return true;
  }
};

template <class T>
ruk_status check(rows<const T> src, ruk_size roi, const uint32_t* hist,
                 const ruk_histogram_spec* spec, const uint8_t* buffer) {
  // The pointers come first, because the tag below is read through `spec`.
  if (!hist || !spec || !buffer) return rukStsNullPtrErr;
  if (ruk_status status = check_images<steps::any>(roi, src)) return status;
  // The step is in bytes and must cover a whole row. The cast keeps the product signed, so that a
  // negative step counts as too small instead of as a huge number.
  if (src.step < roi.width * ptrdiff_t(sizeof(T))) return rukStsStepErr;
  return spec->tag == ruk_histogram_tag ? rukStsNoErr : rukStsBadArgErr;
}

void fold(const element<uint32_t>* counters, int values, bins out) {
  for (int bin = 0; bin < out.count; bin++) {
    // Levels may lie beyond the pixel values, so both ends are cut to the counters that exist: for
    // 8-bit pixels a bin from -5 to 300 sums counters 0 to 255. A bin whose end is not above its
    // start gets 0.
    const int end = min<int>(out.levels[bin + 1], values);
    uint32_t sum = 0;
    for (int value = max<int>(out.levels[bin], 0); value < end; value++) sum += counters[value];
    out.hist[bin] = sum;
  }
}

// Neighbouring pixels take turns on four counters of their value: on a flat image each count would
// otherwise wait for the one before. Counters of 16 bits lie in few cache lines, which is faster
// still; they are emptied before they can overflow.
void count_values(rows<const uint8_t> src, ruk_size roi, element<uint32_t>* totals) {
  constexpr int turns = 4;
  // The limit is on pixels, not on a share of them for each turn: even if all of them raise the
  // same counter, it reaches 65535 and does not wrap.
  constexpr ptrdiff_t capacity = highest<uint16_t>;
  uint16_t counters[value_count<uint8_t>][turns] = {};
  ptrdiff_t counted = 0;
  // Adds to the totals and does not store them, so the caller must have cleared them.
  const auto empty = [&] {
    for (int value = 0; value < value_count<uint8_t>; value++) {
      for (uint16_t count : counters[value]) totals[value] += count;
    }
    std::memset(counters, 0, sizeof counters);
    counted = 0;
  };
  for (int y = 0; y < roi.height; y++) {
    // A row longer than the capacity is cut, since no emptying in between could help a single
    // piece: 70000 pixels become 65535 and 4465.
    for (ptrdiff_t first = 0; first < roi.width; first += capacity) {
      const ptrdiff_t length = min(roi.width - first, capacity);
      // Must come before the piece is counted. With rows of 1000 pixels, 65 rows fit; the next
      // would make 66000, so the counters are emptied first.
      if (counted + length > capacity) empty();
      counted += length;
      const uint8_t* const pixels = src[y] + first;
      ptrdiff_t x = 0;
      // Leaves at most 7 pixels to the loop below, which gives them all to the first turn.
      for (; x + 2 * turns <= length; x += 2 * turns) {
        for (int i = 0; i < 2 * turns; i++) counters[pixels[x + i]][i % turns]++;
      }
      for (; x < length; x++) counters[pixels[x]][0]++;
    }
  }
  // What was counted since the last emptying is still only in the small counters.
  empty();
}

void count_values(rows<const uint16_t> src, ruk_size roi, element<uint32_t>* totals) {
  for (int y = 0; y < roi.height; y++) {
    for (int x = 0; x < roi.width; x++) totals[src[y][x]]++;
  }
}

// The buffer needs no preparation, but must hold 4 bytes for each value: 1024 for 8-bit pixels and
// 262144 for 16-bit ones.
template <class T>
void count_by_value(rows<const T> src, ruk_size roi, uint8_t* buffer, bins out) {
  element<uint32_t>* const totals = reinterpret_cast<element<uint32_t>*>(buffer);
  std::memset(totals, 0, value_count<T> * sizeof(uint32_t));
  count_values(src, roi, totals);
  fold(totals, value_count<T>, out);
}

// Counts straight into bins of one width.
void count_by_bin(rows<const uint16_t> src, ruk_size roi, bins out) {
  // Cleared here because `uniform.count` only adds, whereas `fold` stores.
  std::memset(out.hist, 0, out.count * sizeof(uint32_t));
  // Right only if `have_one_width` holds, as the first width stands for all. With levels 0, 100
  // and 200, pixel 150 goes to bin 1 and pixel 200 to none.
  const uniform_bins uniform = {out.hist, out.levels[0], out.levels[out.count],
                                uint32_t(out.width(0))};
  for (int y = 0; y < roi.height; y++) {
    for (int x = 0; x < roi.width; x++) uniform.count(src[y][x]);
  }
}

}  // namespace

ruk_status ruk_histogram_8u_c1(const uint8_t* src, int srcStep, ruk_size roi, uint32_t* hist,
                               const ruk_histogram_spec* spec, uint8_t* buffer) {
  const rows from(src, srcStep);
  if (ruk_status status = check(from, roi, hist, spec, buffer)) return status;
  count_by_value(from, roi, buffer, bins(hist, spec));
  return rukStsNoErr;
}

ruk_status ruk_histogram_16u_c1(const uint16_t* src, int srcStep, ruk_size roi, uint32_t* hist,
                                const ruk_histogram_spec* spec, uint8_t* buffer) {
  const rows from(src, srcStep);
  if (ruk_status status = check(from, roi, hist, spec, buffer)) return status;
  // Only after the check, because the constructor reads through `spec`.
  const bins out(hist, spec);
  // 256 by 255 pixels are 65280 and qualify; 256 by 256 do not. The product is taken in 64 bits,
  // so that large sizes cannot wrap and seem small.
  const bool fewer_pixels_than_counters = int64_t(roi.width) * roi.height < value_count<uint16_t>;
  if (fewer_pixels_than_counters && out.have_one_width()) {
    count_by_bin(from, roi, out);
  } else {
    count_by_value(from, roi, buffer, out);
  }
  return rukStsNoErr;
}

}  // namespace LEVEL

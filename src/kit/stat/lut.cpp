// Look-up tables: a curve is written into a table, interval by interval, and the pixels index it.
#include "kit/stat/lut.h"

#include "kit/core/checks.h"
#include "kit/core/level.h"
#include "kit/core/rounding.h"
#include "kit/core/rows.h"
#include "kit/core/scratch.h"

namespace LEVEL {
namespace {

// Up to so many pixels a search among the levels can take the place of a 16u table, and does where
// levels decrease: there the two disagree.
constexpr int64_t most_pixels_searched = is_baseline ? 6400 : 4096;

struct curve {
  const int32_t* values;
  const int32_t* levels;
  int count;

  int32_t last_level() const { return levels[count - 1]; }
};

template <class T>
ruk_status check(rows<const T> src, rows<T> dst, ruk_size roi, curve points) {
  if (!points.values || !points.levels) return rukStsNullPtrErr;
  if (ruk_status status = check_images<steps::positive>(roi, src, dst)) return status;
  return points.count < 2 ? rukStsLUTNofLevelsErr : rukStsNoErr;
}

// The two shapes of interval k. They write the entries from `begin` up to `end`, at least one.
template <class T>
void flat(T* table, int begin, int end, curve points, int k) {
  const T value = saturate<T>(points.values[k]);
  for (int x = begin; x < end; x++) table[x] = value;
}

void sloped(uint8_t* table, int begin, int end, curve points, int k) {
  if (end - begin == 1) return flat(table, begin, end, points, k);
  const double level = points.levels[k];
  const double value = points.values[k];
  const double slope = (points.values[k + 1] - value) / (points.levels[k + 1] - level);
  const double offset = multiply_add(-level, slope, value + 0.5);
  for (int x = begin; x < end; x++) {
    table[x] = saturate<uint8_t>(multiply_add<double>(x, slope, offset));
  }
}

// Outside all intervals. Counting in T fills a register with one addition.
template <class T>
void unchanged(T* table, int begin, int end) {
  T value = begin;
  for (int x = begin; x < end; x++) table[x] = value++;
}

template <class T>
constexpr int table_size = highest<T> + 1;

// Where levels decrease, a later interval wins, and from the last level on no interval does.
template <class T, class Shape>
void tabulate(T* table, curve points, Shape shape) {
  const auto entry = [](int32_t level) { return clamp(level, 0, table_size<T>); };
  unchanged(table, 0, entry(points.levels[0]));
  for (int k = 0; k < points.count - 1; k++) {
    const int begin = entry(points.levels[k]);
    const int end = entry(points.levels[k + 1]);
    if (begin < end) shape(table, begin, end, points, k);
  }
  unchanged(table, entry(points.last_level()), table_size<T>);
}

uint16_t search(curve points, uint16_t x) {
  if (x < points.levels[0] || x >= points.last_level()) return x;
  int first = 0;
  for (int intervals = points.count - 1; intervals > 1;) {
    const int half = intervals / 2;
    const bool lower = x < points.levels[first + half];
    first += lower ? 0 : half;
    intervals = lower ? half : intervals - half;
  }
  return saturate<uint16_t>(points.values[first]);
}

// Whether a table gives what searches do, and sooner: it takes as long as some 2000 comparisons and
// one for each level.
bool is_worth_a_table(curve points, int64_t pixels) {
  const int comparisons = 31 - __builtin_clz(points.count - 1);  // of one search
  if (pixels * comparisons - points.count < 2000) return false;
  bool decrease = false;
  for (int k = 1; k < points.count; k++) decrease |= points.levels[k] < points.levels[k - 1];
  return !decrease;
}

template <class Shape>
ruk_status look_up_8u(rows<const uint8_t> src, rows<uint8_t> dst, ruk_size roi, curve points,
                      Shape shape) {
  if (ruk_status status = check(src, dst, roi, points)) return status;
  uint8_t table[table_size<uint8_t>];
  tabulate(table, points, shape);
  const auto look_up = [&table](uint8_t x) { return table[x]; };
  map(roi.width, roi.height, look_up, dst, src);
  return rukStsNoErr;
}

ruk_status look_up_16u(rows<const uint16_t> src, rows<uint16_t> dst, ruk_size roi, curve points) {
  const scratch<uint16_t> memory(table_size<uint16_t>);
  uint16_t* const table = memory.get();
  if (!table) return rukStsMemAllocErr;
  tabulate(table, points, flat<uint16_t>);
  const auto look_up = [=](ptrdiff_t length, element<uint16_t>* to, const element<uint16_t>* from) {
#pragma GCC unroll 8
    for (ptrdiff_t x = 0; x < length; x++) to[x] = table[from[x]];
  };
  each_row(roi.width, roi.height, look_up, dst, src);
  return rukStsNoErr;
}

}  // namespace

ruk_status ruk_lut_8u_c1(const uint8_t* src, int srcStep, uint8_t* dst, int dstStep, ruk_size roi,
                         const int32_t* values, const int32_t* levels, int nLevels) {
  return look_up_8u(rows(src, srcStep), rows(dst, dstStep), roi, {values, levels, nLevels},
                    flat<uint8_t>);
}

ruk_status ruk_lut_linear_8u_c1(const uint8_t* src, int srcStep, uint8_t* dst, int dstStep,
                                ruk_size roi, const int32_t* values, const int32_t* levels,
                                int nLevels) {
  return look_up_8u(rows(src, srcStep), rows(dst, dstStep), roi, {values, levels, nLevels}, sloped);
}

ruk_status ruk_lut_16u_c1(const uint16_t* src, int srcStep, uint16_t* dst, int dstStep,
                          ruk_size roi, const int32_t* values, const int32_t* levels, int nLevels) {
  const rows from(src, srcStep);
  const rows to(dst, dstStep);
  const curve points = {values, levels, nLevels};
  if (ruk_status status = check(from, to, roi, points)) return status;
  const int64_t pixels = int64_t(roi.width) * roi.height;
  const bool can_search = pixels <= most_pixels_searched;
  if (!can_search || is_worth_a_table(points, pixels)) {
    const ruk_status status = look_up_16u(from, to, roi, points);
    if (!can_search || !status) return status;
  }
  const auto searched = [=](uint16_t x) { return search(points, x); };
  map(roi.width, roi.height, searched, to, from);
  return rukStsNoErr;
}

}  // namespace LEVEL

// Supersampling across: a row of sums, one for each source column, becomes a row of means. The
// order of the additions depends on the level, the ratio and the place of a pixel in its tile.
#pragma once

#include "kit/core/align.h"
#include "kit/core/lane_sum.h"
#include "kit/core/level.h"
#include "kit/core/terms.h"
#include "kit/resize/super_ratios.h"
#include "kit/resize/tile.h"

namespace LEVEL {
namespace {

// The row is reduced in place: no pixel reads a value that lies before its own.
struct reduction {
  float* row;
  ruk_resize_span pixels;
  ptrdiff_t origin;  // the source column of row[0]
  int32_t taps;
  float norm;  // one over the area of a destination pixel
  bool movbe;  // whether the level that runs is ssse3_movbe
};

// A form gives the mean of the pixel at `phase` of its cycle from the terms of the table.
using table_form = float(terms<float> t, const reduction& step, int phase);

// Many taps are added in lanes, as the vectors of each level hold them.
float any_taps(terms<float> t, const reduction& step, int) {
  if constexpr (cpu < ruk_cpu_sse41) {
    return unrolled_sum(t, step.taps, step.movbe) * step.norm;
  } else {
    constexpr sum_order order = {.width = register_lanes, .vectors = 2};
    const ptrdiff_t head = head_length(t.weights, order.width * sizeof(float));
    return lane_sum<order>(t, step.taps, step.taps < fewest_terms_with_head ? 0 : head) * step.norm;
  }
}

float two_taps(terms<float> t, const reduction& step, int) { return t.chain(1, 0) * step.norm; }

float three_taps(terms<float> t, const reduction& step, int) {
  if (!fuses) return t.chain(0, 1, 2) * step.norm;
  return add((step.norm * t.weights[0]) * t.samples[0], t.chain(2, 1), step.norm);
}

float four_taps(terms<float> t, const reduction& step, int) {
  if (cpu == ruk_cpu_avx) return t.in_pairs() * step.norm;
  return t.chain(1, 0, 2, 3) * step.norm;
}

// Four of the known ratios have forms of their own for the ends of a row.

float five_to_two_end(terms<float> t, const reduction& step, int phase) {
  if (!fuses) return three_taps(t, step, phase);
  if (phase == 0) return add(step.norm * t(1), t(2) + t(0), step.norm);
  return add(step.norm * t(2), t(0) + t(1), step.norm);
}

float seven_to_two_end(terms<float> t, const reduction& step, int phase) {
  if (!fuses) return t.chain(0, 1, 2, 3) * step.norm;
  if (phase == 0) return ((t(3) + t(0)) + (t(1) + t(2))) * step.norm;
  return t.in_pairs() * step.norm;
}

float eight_to_three_end(terms<float> t, const reduction& step, int) {
  return (fuses ? t.chain(2, 3, 0, 1) : t.in_pairs()) * step.norm;
}

float eight_to_one_end(terms<float> t, const reduction& step, int) {
  if (!fuses && !step.movbe) return t.chain(0, 1, 2, 3, 4, 5, 6, 7) * step.norm;
  return (t.in_pairs() + ((t(4) + t(5)) + (t(6) + t(7)))) * step.norm;
}

// The pixels from `begin` to `end` of the tile. A spare tap reads the value after the pixel's last
// one in place of repeating that: its weight is 0.
template <table_form form>
__attribute__((noinline)) void by_table(const reduction step, ptrdiff_t begin, ptrdiff_t end) {
  const ruk_resize_axis axis = *step.pixels.axis;
  const ptrdiff_t first = step.pixels.first + begin;
  ptrdiff_t cycle = first / axis.dstReduced * axis.srcReduced - step.origin;
  int phase = first % axis.dstReduced;
  for (ptrdiff_t x = begin; x < end; x++) {
    const ptrdiff_t entry = ptrdiff_t(phase) * step.taps;
    const terms<float> t = {step.row + (cycle + axis.index[entry]), axis.weights + entry};
    step.row[x] = form(t, step, phase);
    if (++phase == axis.dstReduced) {
      phase = 0;
      cycle += axis.srcReduced;
    }
  }
}

template <table_form form>
void all_by_table(const reduction& step) {
  by_table<form>(step, 0, step.pixels.count);
}

void scale_only(const reduction& step) {
  const float norm = step.norm;
  for (ptrdiff_t x = 0; x < step.pixels.count; x++) step.row[x] *= norm;
}

// So many cycles of `Src` values, `Group` of them at a time; with a group of 0, as left over.
template <int Src, int Dst, int Group, cycle_form form>
void whole_cycles(float* to, const float* from, ptrdiff_t cycles, float norm) {
  constexpr int together = max(Group, 1);
#pragma GCC ivdep
  for (ptrdiff_t cycle = 0; cycle < cycles; cycle += together) {
    if (Dst > 1 || Group != 1) keep_scalar();  // only 2:1 and 3:1 gain from vectors
    float sums[together * Dst];
#pragma GCC unroll 4
    for (int place = 0; place < together; place++) {
      form(sums + place * Dst, from + (cycle + place) * Src, Group > 0 ? place : left_over);
    }
    for (int j = 0; j < together * Dst; j++) to[cycle * Dst + j] = sums[j] * norm;
  }
}

// The whole cycles of the row, as far as they come in multiples of `Unit`, take the ratio's
// constants; the pixels before and after them take the table.
template <int Src, int Dst, int Group, cycle_form form, table_form end_form, int Unit>
void by_constants(const reduction& step) {
  const ptrdiff_t first = step.pixels.first;
  const ptrdiff_t count = step.pixels.count;
  const ptrdiff_t head = min<ptrdiff_t>(round_up(first, Dst) - first, count);
  const ptrdiff_t cycles = (count - head) / (Dst * Unit) * Unit;
  const ptrdiff_t rest = cycles % Group;
  const ptrdiff_t grouped = cycles - rest;
  by_table<end_form>(step, 0, head);
  if (cycles > 0) {
    float* const to = step.row + head;
    const float* const from = step.row + ((first + head) / Dst * Src - step.origin);
    whole_cycles<Src, Dst, Group, form>(to, from, grouped, step.norm);
    if constexpr (Group > 1) {  // a form that is called in two places may not be inlined
      whole_cycles<Src, Dst, 0, form>(to + grouped * Dst, from + grouped * Src, rest, step.norm);
    }
  }
  by_table<end_form>(step, head + cycles * Dst, count);
}

using reducer = void(const reduction&);

struct known_ratio {
  int src, dst;
  reducer* reduce;
};

template <int Src, int Dst, int Group, cycle_form form, table_form end_form, int Unit = 1>
constexpr known_ratio ratio = {Src, Dst, by_constants<Src, Dst, Group, form, end_form, Unit>};

// Source and destination pixels of a cycle, cycles of a group, the two forms, and the unit.
template <class T>
constexpr known_ratio known_ratios[] = {
    ratio<2, 1, 1, two_to_one, two_taps>,
    ratio<3, 1, 1, three_to_one, three_taps, 4>,
    ratio<4, 1, 4, four_to_one, four_taps>,
    ratio<8, 1, 4, eight_to_one, eight_to_one_end, 2>,
    ratio<3, 2, 1, three_to_two, two_taps>,
    ratio<5, 2, 2, five_to_two, five_to_two_end>,
    ratio<7, 2, 2, seven_to_two, seven_to_two_end>,
    ratio<4, 3, 4, one_fewer<3>, two_taps>,
    ratio<5, 4, 2, one_fewer<4>, two_taps>,
    ratio<6, 5, 2, one_fewer<5>, two_taps>,
    ratio<9, 8, 1, one_fewer<8>, two_taps>,
    ratio<5, 3, 2, five_to_three<T>, three_taps>,
    ratio<10, 7, 1, ten_to_seven, three_taps>,
    ratio<7, 3, 2, seven_to_three, three_taps>,
    ratio<9, 4, 2, nine_to_four, three_taps>,
    ratio<8, 3, 2, eight_to_three, eight_to_three_end>,
};

// The two lowest levels treat all sizes alike.
constexpr bool tells_ratios_apart = cpu >= ruk_cpu_ssse3;

bool is_reduced(const ruk_resize_axis& axis) { return axis.srcLen != axis.dstLen; }

template <class T>
reducer* reducer_for(const ruk_resize_axis& x, const ruk_resize_axis& y) {
  if (!is_reduced(x)) return scale_only;
  // Weights that are multiples of 1/2, 1/4 or 1/8 make exact sums, whatever their order. At level
  // avx2 the ends of a row scale before they have added everything if the ratio is 3:1, 5:2 or 9:4.
  // That is not exact, but none of these means is a tie. With 6:1, some would be.
  const bool is_exact = 8 % x.dstReduced == 0;
  if (tells_ratios_apart && (is_reduced(y) || is_exact)) {
    for (const known_ratio& known : known_ratios<T>) {
      if (known.src == x.srcReduced && known.dst == x.dstReduced) return known.reduce;
    }
  }
  if (tells_ratios_apart && is_reduced(y)) {
    const int32_t taps = ruk_resize_super_taps(x);
    if (taps == 2) return all_by_table<two_taps>;
    if (taps == 3) return all_by_table<three_taps>;
    if (taps == 4) return all_by_table<four_taps>;
  }
  return all_by_table<any_taps>;
}

}  // namespace
}  // namespace LEVEL

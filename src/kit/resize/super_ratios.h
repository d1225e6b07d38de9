// The sixteen ratios of widths for which supersampling has constant weights, used in whole cycles.
// Each pixel has its own order of sums, which decides the many exact halves of such ratios.
#pragma once

#include "kit/core/level.h"

namespace LEVEL {
namespace {

// The whole cycles of a row are taken in groups. A cycle's place is its number in its group, or:
constexpr int left_over = -1;

// One unit in the last place below the nearest floats.
constexpr float one_third = 0.3333333f;
constexpr float two_thirds = 0.6666666f;

// sum + value * weight, rounded once at level avx2.
float add(float sum, float value, float weight) { return multiply_add(value, weight, sum); }

// A form turns the values `a` of one cycle into the sums of its pixels.
using cycle_form = void(float* sum, const float* a, int place);

void two_to_one(float* sum, const float* a, int) { sum[0] = a[0] + a[1]; }

void three_to_one(float* sum, const float* a, int) { sum[0] = (a[0] + a[1]) + a[2]; }

void four_to_one(float* sum, const float* a, int place) {
  sum[0] = place == left_over ? ((a[0] + a[1]) + a[2]) + a[3] : (a[0] + a[1]) + (a[2] + a[3]);
}

void eight_to_one(float* sum, const float* a, int place) {
  if (place == 0 || place == 1) {
    sum[0] = ((a[0] + a[4]) + (a[2] + a[6])) + ((a[1] + a[5]) + (a[3] + a[7]));
  } else {
    sum[0] = ((a[0] + a[2]) + (a[4] + a[6])) + ((a[1] + a[3]) + (a[5] + a[7]));
  }
}

void three_to_two(float* sum, const float* a, int) {
  sum[0] = a[0] + a[1] / 2;
  sum[1] = a[2] + a[1] / 2;
}

void five_to_two(float* sum, const float* a, int place) {
  const float half = a[2] / 2;
  const bool half_first = place == left_over && fuses;
  sum[0] = half_first ? (half + a[1]) + a[0] : (a[0] + a[1]) + half;
  sum[1] = half_first ? (half + a[4]) + a[3] : (a[3] + a[4]) + half;
}

void seven_to_two(float* sum, const float* a, int place) {
  const float half = a[3] / 2;
  if (place != left_over) {
    sum[0] = (a[0] + a[1]) + (a[2] + half);
    sum[1] = (a[4] + a[5]) + (a[6] + half);
  } else if (fuses) {
    sum[0] = (half + a[0]) + (a[1] + a[2]);
    sum[1] = (half + a[6]) + (a[5] + a[4]);
  } else {
    sum[0] = ((a[0] + a[1]) + a[2]) + half;
    sum[1] = ((a[6] + a[5]) + a[4]) + half;
  }
}

// 4:3, 5:4, 6:5 and 9:8: every pixel lies between two values.
template <int Pixels>
void one_fewer(float* sum, const float* a, int place) {
  const auto share = [](int parts) {
    if (Pixels == 3 && parts < 3) return parts == 1 ? one_third : two_thirds;
    return float(parts) / Pixels;
  };
  for (int j = 0; j < Pixels; j++) {
    const float left = share(Pixels - j);
    const float right = share(j + 1);
    if (place == left_over && left == right) {
      sum[j] = (a[j] + a[j + 1]) * left;
    } else if (place == left_over && (j == 0 || (Pixels == 4 && j == 2))) {
      sum[j] = add(a[j] * left, a[j + 1], right);
    } else {
      sum[j] = add(a[j + 1] * right, a[j], left);
    }
  }
}

template <class T>
void five_to_three(float* sum, const float* a, int place) {
  const bool in_group = place != left_over;
  const bool is_8u = sizeof(T) == 1;
  sum[0] = in_group && is_8u ? a[0] + a[1] * two_thirds : add(a[0], a[1], two_thirds);
  if (in_group && !(is_8u && fuses)) {
    sum[1] = add(add(a[2], a[1], one_third), a[3], one_third);
  } else {
    sum[1] = add(a[2], a[1] + a[3], one_third);
  }
  sum[2] = add(a[4], a[3], two_thirds);
}

void ten_to_seven(float* sum, const float* a, int) {
  sum[0] = add(a[0], a[1], 3.0f / 7);
  sum[1] = add(a[1] * (4.0f / 7), a[2], 6.0f / 7);
  sum[2] = add(a[4] * (2.0f / 7), a[2], 1.0f / 7) + a[3];
  sum[3] = add(a[4] * (5.0f / 7), a[5], 5.0f / 7);
  sum[4] = add(a[7] * (1.0f / 7), a[5], 2.0f / 7) + a[6];
  sum[5] = add(a[7] * (6.0f / 7), a[8], 4.0f / 7);
  sum[6] = a[8] * (3.0f / 7) + a[9];
}

void seven_to_three(float* sum, const float* a, int place) {
  sum[0] = add(a[0] + a[1], a[2], one_third);
  if (place == left_over) {
    sum[1] = add(a[3], a[2] + a[4], two_thirds);
    sum[2] = add(a[5] + a[6], a[4], one_third);
  } else {
    sum[1] = add(add(a[3], a[2], two_thirds), a[4], two_thirds);
    sum[2] = add(a[5], a[4], one_third) + a[6];
  }
}

void nine_to_four(float* sum, const float* a, int place) {
  sum[0] = add(a[0] + a[1], a[2], 0.25f);
  sum[1] = add(add(a[3], a[2], 0.75f), a[4], 0.5f);
  if (place == left_over) {
    sum[2] = add(add(a[5], a[6], 0.75f), a[4], 0.5f);
    sum[3] = add(a[7] + a[8], a[6], 0.25f);
  } else {
    sum[2] = add(add(a[5], a[4], 0.5f), a[6], 0.75f);
    sum[3] = add(a[7], a[6], 0.25f) + a[8];
  }
}

void eight_to_three(float* sum, const float* a, int place) {
  const bool fused_group = place != left_over && fuses;
  sum[0] = fused_group ? add(a[0], a[2], two_thirds) + a[1] : add(a[0] + a[1], a[2], two_thirds);
  if (place == left_over) {
    sum[1] = add(a[3] + a[4], a[2] + a[5], one_third);
    sum[2] = add(a[6] + a[7], a[5], two_thirds);
  } else if (place == 1) {
    sum[1] = (a[2] * one_third + a[3]) + (a[4] + a[5] * one_third);
    sum[2] = (a[5] * two_thirds + a[6]) + a[7];
  } else if (fuses) {
    sum[1] = add(a[3], a[5], one_third) + add(a[4], a[2], one_third);
    sum[2] = add(a[6], a[5], two_thirds) + a[7];
  } else {
    sum[1] = (a[3] + a[4]) + (a[5] * one_third + a[2] * one_third);
    sum[2] = (a[6] + a[7]) + a[5] * two_thirds;
  }
}

}  // namespace
}  // namespace LEVEL

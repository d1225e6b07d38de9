// The weights of the five interpolations. The precision and the order of every operation are part
// of the result: they decide which way a pixel rounds.
#include "kit/resize/tables.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstddef>
#include <numbers>

#include "kit/core/entry.h"

namespace {

// Finds where the centre of each destination position lies in the source: fills the index table,
// counts the edges and calls weigh(position, the fraction by which the centre lies past the index).
template <class Weigh>
void ruk_resize_axis_build(ruk_resize_axis& axis, int lobes, Weigh weigh) {
  const double scale = ruk_resize_scale(axis);
  for (ptrdiff_t i = 0; i < axis.dstLen; i++) {
    const double centre = (i + 0.5) * scale - 0.5;
    axis.index[i] = int32_t(std::floor(centre));
    axis.edgeBefore += centre < lobes - 1;
    axis.edgeAfter += centre >= axis.srcLen - lobes;
    weigh(i, centre - axis.index[i]);
  }
}

// A cubic kernel: the coefficients, highest first, for distances below 1 and from 1 to 2.
struct cubic_kernel {
  double inner[4];
  double outer[4];

  double operator()(double distance) const {
    const double* const c = distance < 1 ? inner : outer;
    return ((c[0] * distance + c[1]) * distance + c[2]) * distance + c[3];
  }
};

cubic_kernel mitchell_netravali(double b, double c) {
  return {{(2 - 1.5 * b) - c, ((b - 3) + b) + c, 0, 1 - (1.0 / 3) * b},
          {(-1.0 / 6) * b - c, 5 * c + b, -((b + b) + 8 * c), (4.0 / 3) * b + 4 * c}};
}

// For C = 0.3 exactly, which no float is.
constexpr cubic_kernel b05_c03 = {{0.95, -1.7, 0, 5.0 / 6}, {-23.0 / 60, 2, -3.4, 28.0 / 15}};

double b_spline(double d) {
  if (d < 1) return ((0.5 * d) * d - d) * d + 2.0 / 3;
  return (((-1.0 / 6) * d) * d + d) * d + ((4.0 / 3 - d) - d);
}

template <class Kernel>
void cubic_table(ruk_resize_axis& axis, Kernel kernel) {
  ruk_resize_axis_build(axis, 2, [&](ptrdiff_t i, double fraction) {
    float offset = -1 - float(fraction);
    for (int tap = 0; tap < 4; tap++, offset += 1) {
      const double distance = std::fabs(offset);
      axis.weights[4 * i + tap] = distance < 2 ? float(kernel(distance)) : 0;
    }
  });
}

// The Lanczos kernel as straight lines between samples, `Density` of them to a pixel.
template <int Lobes, int Density>
float lanczos(float offset) {
  constexpr int end = Lobes * Density;
  static constexpr auto samples = [] {
    std::array<float, end + 2> table = {1};  // a distance may round up to the end
    for (int k = 1; k < end; k++) {
      if (k % Density == 0) continue;  // zero at whole distances
      const double x = std::numbers::pi * k / Density;
      table[k] = Lobes * __builtin_sin(x) * __builtin_sin(x / Lobes) / (x * x);
    }
    return table;
  }();
  const float distance = std::fabs(offset);
  if (distance >= Lobes) return 0;
  const float place = Density * distance;
  const int k = int(place);
  return samples[k] + (samples[k + 1] - samples[k]) * (place - k);
}

// How much of its source pixel an entry of a supersampling table covers, exactly.
double coverage(const ruk_resize_axis& axis, int taps, int64_t entry) {
  const int64_t position = entry / taps;
  const int64_t pixel = ruk_resize_first_covered(axis, position) + entry % taps;
  const int64_t begin = std::max(position * axis.srcReduced, pixel * axis.dstReduced);
  const int64_t end = std::min((position + 1) * axis.srcReduced, (pixel + 1) * axis.dstReduced);
  return double(std::max<int64_t>(end - begin, 0)) / axis.dstReduced;
}

// A relative loss or gain of coverage that no pixel shows, even along both axes.
constexpr float unseen = 0.2f / 65535;

// Each position takes its share of the source in single precision and hands what it leaves of its
// last pixel to the next one. The error of that grows along the cycle.
void carry_coverage(ruk_resize_axis& axis, int taps) {
  constexpr double negligible = 1e-7;
  const float share = float(axis.srcReduced) / float(axis.dstReduced);
  float carried = 1;
  for (int64_t position = 0; position < axis.dstReduced; position++) {
    float* const weights = axis.weights + position * taps;
    const int64_t first = ruk_resize_first_covered(axis, position);
    std::fill_n(weights, taps, 0);
    weights[0] = carried > negligible ? carried : 0;
    float rest = share - carried;
    int last = 1;
    for (; last < taps - 1 && rest >= 1; last++, rest -= 1) weights[last] = 1;
    if (first + last < axis.srcReduced) {
      weights[last] = rest > negligible ? rest : 0;
    } else if (rest > share * unseen) {
      // The error has run past the cycle's end, and dropping so much would darken the pixel.
      weights[last - 1] += rest;
    }
    carried = 1 - rest;
  }
}

// In a long cycle carried weights may be off by a whole pixel, or add up to more than the share of
// their position, which would brighten it.
bool has_drifted(const ruk_resize_axis& axis, int taps) {
  constexpr double tolerance = 1e-3;
  for (int64_t position = 0; position < axis.dstReduced; position++) {
    double total = 0;
    for (int64_t entry = position * taps; entry < (position + 1) * taps; entry++) {
      if (std::fabs(axis.weights[entry] - coverage(axis, taps, entry)) > tolerance) return true;
      total += axis.weights[entry];
    }
    if (total > ruk_resize_scale(axis) * (1.0 + unseen)) return true;
  }
  return false;
}

}  // namespace

void ruk_resize_nearest_table(ruk_resize_axis& axis) {
  constexpr double nudge = -1e-10;  // a centre between two pixels takes the first
  const bool fused = ruk_dispatch_index == ruk_cpu_avx2;
  const double scale = ruk_resize_scale(axis);
  for (ptrdiff_t i = 0; i < axis.dstLen; i++) {
    axis.index[i] = int32_t(fused ? std::fma(i + 0.5, scale, nudge) : (i + 0.5) * scale + nudge);
  }
}

void ruk_resize_linear_table(ruk_resize_axis& axis) {
  ruk_resize_axis_build(axis, 1,
                        [&](ptrdiff_t i, double fraction) { axis.weights[i] = float(fraction); });
}

void ruk_resize_linear_table_8u(ruk_resize_axis& axis, bool isX) {
  constexpr int one = 1 << ruk_resize_weight_bits;
  constexpr double nudge = 1e-7;  // what falls just short of a whole unit counts as one
  int16_t* next = axis.weights16;
  ruk_resize_axis_build(axis, 1, [&](ptrdiff_t, double fraction) {
    const int16_t second = int16_t(fraction * one + nudge);
    if (isX) *next++ = one - second;
    *next++ = second;
  });
}

void ruk_resize_cubic_table(ruk_resize_axis& axis, float valueB, float valueC) {
  if (valueB == 1 && valueC == 0) {
    cubic_table(axis, b_spline);
  } else if (valueB == 0.5f && valueC == 0.3f) {
    cubic_table(axis, b05_c03);
  } else {
    cubic_table(axis, mitchell_netravali(valueB, valueC));
  }
}

void ruk_resize_lanczos_table(ruk_resize_axis& axis, int lobes) {
  const auto kernel = lobes == 2 ? lanczos<2, 200> : lanczos<3, 100>;
  const int taps = 2 * lobes;
  ruk_resize_axis_build(axis, lobes, [&](ptrdiff_t i, double fraction) {
    float* const weights = axis.weights + taps * i;
    float offset = float(1 - lobes) - float(fraction);
    float sum = 0;
    for (int tap = 0; tap < taps; tap++, offset += 1) {
      weights[tap] = kernel(offset);
      sum += weights[tap];
    }
    const float reciprocal = 1 / sum;
    for (int tap = 0; tap < 4; tap++) weights[tap] *= reciprocal;
    for (int tap = 4; tap < taps; tap++) weights[tap] /= sum;
  });
}

// The carried weights stay as long as they are close to the exact ones: their last bits decide the
// ties at ratios such as 4:3.
void ruk_resize_super_table(ruk_resize_axis& axis) {
  const int taps = ruk_resize_super_taps(axis);
  carry_coverage(axis, taps);
  const bool drifted = has_drifted(axis, taps);
  for (int64_t entry = 0; entry < int64_t(axis.dstReduced) * taps; entry++) {
    const int64_t position = entry / taps;
    const int64_t pixel = ruk_resize_first_covered(axis, position) + entry % taps;
    axis.index[entry] = int32_t(std::min(pixel, ruk_resize_last_covered(axis, position)));
    if (drifted) axis.weights[entry] = float(coverage(axis, taps, entry));
  }
}

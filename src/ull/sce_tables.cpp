// The tone curve of the unit's SCE, its gain, and the reciprocals that stand in for a division.
#include "ull/sce_tables.h"

#include <algorithm>
#include <cmath>

#include "util/scalar_math.h"

sce_ref_gce_luts qz_lx_sce_ref_gce_luts(int32_t p, int32_t y_high) {
  const double origin = std::max(p, 1);
  const auto rise = [&](int i) { return std::log(origin + i) - std::log(origin); };
  const auto curve = [&](int i) {
    return i < y_high ? round_half_away(y_high * rise(i) / rise(y_high)) : i;
  };
  const auto gain = [&](int i) {
    return i == 0 ? sce_ref_largest_factor : round_half_away(1024.0 * curve(i) / i);
  };
  return {tabulate<256>(curve), tabulate<256>(gain)};
}

std::array<uint16_t, 256> qz_lx_sce_ref_reciprocal_lut() {
  return tabulate<256>([](int i) {
    const double one = 1 << sce_ref_reciprocal_bits(i);
    return std::min(round_half_away(one / std::max(i, 1)), sce_ref_largest_factor);
  });
}

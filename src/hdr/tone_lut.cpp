// The tone curves, the host's and that of BT.709, and the reciprocals that firmware divides by.
#include "hdr/tone_lut.h"

#include <algorithm>
#include <cmath>

#include "base/log.h"
#include "util/plane_ops.h"

namespace {

constexpr int code_levels = 256;

// A curve of real values at 0 ... Count - 1, rounded and limited to the bits.
template <int Count, class Curve>
std::array<uint16_t, Count> sample_rounded(int bits, Curve y) {
  return tabulate<Count>([=](int i) { return std::min(round_half_away(y(i)), (1 << bits) - 1); });
}

}  // namespace

std::optional<forward_lut> qz_lx_lut_from_table(const uint16_t* table, uint32_t count) {
  if (!table || count < linear_levels || table[0] >= table[linear_levels - 1]) return std::nullopt;
  return tabulate<linear_levels>([=](int i) { return table[i]; });
}

forward_lut qz_lx_lut_gamma_bt709() {
  return sample_rounded<linear_levels>(8, [](double i) {
    const double light = i / linear_levels;
    return (light < 0.018 ? 4.5 * light : 1.099 * std::pow(light, 0.45) - 0.099) * code_levels;
  });
}

inverse_lut qz_lx_lut_inverse_gamma_bt709() {
  return sample_rounded<code_levels>(10, [](double i) {
    const double code = i / code_levels;
    return (code < 0.0812 ? code / 4.5 : std::pow((code + 0.099) / 1.099, 2.22)) * linear_levels;
  });
}

// A code gets the last linear value that has it, and one that the curve skips gets the value whose
// code is nearest.
inverse_lut qz_lx_lut_invert(const forward_lut& forward) {
  int next = 1;  // the first value with a higher code
  return tabulate<code_levels>([&](int code) {
    while (next < linear_levels && forward[next] <= code) next++;
    const bool is_nearer = next < linear_levels && forward[next] - code < code - forward[next - 1];
    return is_nearer ? next : next - 1;
  });
}

void linearise(plane<const uint8_t> codes, const inverse_lut& inverse, plane<uint16_t> linear) {
  const auto look_up = [&](uint8_t code) { return inverse[code]; };
  transform_plane(linear, look_up, codes);
}

reciprocal_lut qz_lx_hdr_reciprocal_lut() {
  return sample_rounded<linear_levels>(
      14, [](int i) { return double(2048 << quotient_bits(i)) / std::max(i, 1); });
}

tone_luts build_tone_luts(const uint16_t* table, uint32_t count, log_source caller) {
  if (const auto forward = qz_lx_lut_from_table(table, count)) {
    return {*forward, qz_lx_lut_invert(*forward)};
  }
  LX_LOG(ERROR, caller, "%30s: Using default gamma!!!\n", caller.function);
  return {qz_lx_lut_gamma_bt709(), qz_lx_lut_inverse_gamma_bt709()};
}

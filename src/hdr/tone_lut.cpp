// The tone curves, the host's and that of BT.709, and the reciprocals that firmware divides by.
#include "hdr/tone_lut.h"

#include <algorithm>
#include <cmath>

#include "base/log.h"
#include "util/plane_ops.h"

namespace {

constexpr int code_levels = 256;

// A curve of real values at 0 ... last, rounded and limited to the bits.
template <class Curve>
qz_lx_lut sample_rounded(int last, int bits, Curve y) {
  return tabulate(last, bits, qz_lx_lut_uniform,
                  [=](int i) { return std::min(round_half_away(y(i)), (1 << bits) - 1); });
}

}  // namespace

std::optional<qz_lx_lut> qz_lx_lut_from_table(const uint16_t* table, uint32_t count) {
  if (!table || count < linear_levels) return std::nullopt;
  return tabulate(linear_levels, 8, qz_lx_lut_uniform,
                  [=](int i) { return table[std::min(i, linear_levels - 1)]; });
}

qz_lx_lut qz_lx_lut_gamma_bt709() {
  return sample_rounded(linear_levels, 8, [](double i) {
    const double light = i / linear_levels;
    return (light < 0.018 ? 4.5 * light : 1.099 * std::pow(light, 0.45) - 0.099) * code_levels;
  });
}

qz_lx_lut qz_lx_lut_inverse_gamma_bt709() {
  return sample_rounded(code_levels, 10, [](double i) {
    const double code = i / code_levels;
    return (code < 0.0812 ? code / 4.5 : std::pow((code + 0.099) / 1.099, 2.22)) * linear_levels;
  });
}

// A code gets the last linear value that has it. Where the curve skips codes, the walk takes one
// of them with each further value until it has caught up.
qz_lx_lut qz_lx_lut_invert(const qz_lx_lut& forward) {
  qz_lx_lut inverse = tabulate(code_levels, 10, qz_lx_lut_uniform,
                               [](int i) { return i > 0 ? linear_levels - 1 : 0; });
  for (int value = 1, code = 0; value < linear_levels && code < code_levels; value++) {
    if (forward.y[value] > code) code++;
    inverse.y[code] = value;
  }
  inverse.y[code_levels] = inverse.y[code_levels - 1];
  return inverse;
}

void linearise(plane<const uint8_t> codes, const qz_lx_lut& inverse, plane<uint16_t> linear) {
  const auto look_up = [&](uint8_t code) { return inverse.y[code]; };
  transform_plane(linear, look_up, codes);
}

qz_lx_lut qz_lx_hdr_reciprocal_lut() {
  return sample_rounded(linear_levels, 14,
                        [](int i) { return double(2048 << quotient_bits(i)) / std::max(i, 1); });
}

qz_lx_lut qz_lx_mfnr_reciprocal_lut() {
  return sample_rounded(383, 13, [](int i) {
    return i < 128 ? 8192.0 / std::max(i, 1) : 16384.0 / std::max(i - 128, 1);
  });
}

tone_luts build_tone_luts(const uint16_t* table, uint32_t count, log_source caller) {
  if (const auto forward = qz_lx_lut_from_table(table, count)) {
    return {*forward, qz_lx_lut_invert(*forward)};
  }
  LX_LOG(ERROR, caller, "%30s: Using default gamma!!!\n", caller.function);
  return {qz_lx_lut_gamma_bt709(), qz_lx_lut_inverse_gamma_bt709()};
}

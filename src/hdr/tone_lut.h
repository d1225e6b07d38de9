// Tables between the 8-bit codes of the frames and linear values of 10 bits.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <optional>

#include "base/log.h"
#include "util/plane.h"
#include "util/scalar_math.h"

constexpr int linear_levels = 1024;

using forward_lut = std::array<uint16_t, linear_levels>;  // from a linear value to its code
using inverse_lut = std::array<uint16_t, 256>;            // and from a code to its linear value

// The first copies the host's table, codes above 255 too. It is none, and reads nothing, if that is
// null or has fewer than 1024 entries, and none if the table does not rise: nobody has filled it.
std::optional<forward_lut> qz_lx_lut_from_table(const uint16_t* table, uint32_t count);
forward_lut qz_lx_lut_gamma_bt709();

inverse_lut qz_lx_lut_invert(const forward_lut& forward);
inverse_lut qz_lx_lut_inverse_gamma_bt709();

// Looks codes up in such a table, over the size of `linear`.
void linearise(plane<const uint8_t> codes, const inverse_lut& inverse, plane<uint16_t> linear);

// The bits of fraction in the firmware's quotients by a luminance: 3 up to a luminance of 2, 4 up
// to 4, and so on to 7 above 16.
constexpr int quotient_bits(int luminance) {
  return std::bit_width(unsigned(std::clamp(luminance - 1, 1, 16))) + 2;
}

// 1 / luminance with 11 bits of fraction more than that, in 14 bits.
using reciprocal_lut = std::array<uint16_t, linear_levels>;
reciprocal_lut qz_lx_hdr_reciprocal_lut();

struct tone_luts {
  forward_lut forward;
  inverse_lut inverse;
};

// Both directions of the host's curve. Without a usable table they are those of BT.709, which an
// error line notes in the name of the caller.
tone_luts build_tone_luts(const uint16_t* table, uint32_t count, log_source caller);

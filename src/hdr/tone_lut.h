// Tables between the 8-bit codes of the frames and linear values of 10 bits. In all of them
// x[i] = i, so y is indexed directly.
#pragma once

#include <optional>

#include "util/scalar_math.h"

constexpr int linear_levels = 1024;

// Forward, from a linear value to its code: 1025 points. The first copies the host's table, codes
// above 255 too; it is none, and reads nothing, if that is null or has fewer than 1024 entries.
std::optional<qz_lx_lut> qz_lx_lut_from_table(const uint16_t* table, uint32_t count);
qz_lx_lut qz_lx_lut_gamma_bt709();

// Inverse, from a code to its linear value: 257 points.
qz_lx_lut qz_lx_lut_invert(const qz_lx_lut& forward);
qz_lx_lut qz_lx_lut_inverse_gamma_bt709();

// 1024 / luminance in 1025 points of 14 bits: times 16 up to a luminance of 2, times 32 up to 4,
// and so on to 256 above 16.
qz_lx_lut qz_lx_hdr_reciprocal_lut();

struct tone_luts {
  qz_lx_lut forward;
  qz_lx_lut inverse;
};

// Both directions of the host's curve. Without a usable table they are those of BT.709, which an
// error line notes in the name of the caller's module and function.
tone_luts build_tone_luts(const uint16_t* table, uint32_t count, const char* module,
                          const char* function);

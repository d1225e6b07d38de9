// The pixel loops of sfnr_chroma.h.
#pragma once

#include "ull/sfnr_chroma.h"

// The filter works on whole registers, and so on up to this many positions behind a row.
constexpr int sfnr_chroma_overrun = 7;

// Filters row y of the grid into multiples of 1/256. To the left and right of the guide lie its
// nearest samples; `noise` holds the variance of a pixel at each position.
PIXEL_LOOP(void, sfnr_chroma_row, const qz_lx_sfnr_chroma_settings& settings,
           const yuv_planes<const float>& guide, int y, const float* noise, float* u, float* v);

PIXEL_LOOP(void, round_to_bytes, const float* samples, uint8_t* rounded, int count);

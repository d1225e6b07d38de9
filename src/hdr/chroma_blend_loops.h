// The pixel loop of chroma_blend.h.
#pragma once

#include <bit>

#include "util/plane.h"

// Here lights are square roots, from 0 to `most_light`: they keep their ratios, and like codes they
// lie closer where it is dark. So do the entries of the table that leads back to codes, 256 for
// each doubling of light + light_offset: the upper bits of these floats count them.
constexpr int light_offset = 4096;
constexpr int entry_shift = 15;
constexpr int first_entry = std::bit_cast<int>(float(light_offset)) >> entry_shift;
constexpr int light_entries = 768;
constexpr int most_light = 7 * light_offset - 1;

// What a light adds to the doubt in a colour: (light - start) * slope, but nothing below 0.
struct doubt_ramp {
  float start, slope;
};

struct chroma_blend_job {
  static constexpr int most_frames = 10;

  int frame_count;
  yuv_planes<const uint8_t> frames[most_frames];
  // Of each later frame, out of 256, by its brightest channel.
  uint8_t shares[most_frames - 1][256];
  plane<const uint8_t> luma;  // may be that of the output
  yuv_planes<uint8_t> output;
  uint16_t lights[256];  // of each code, rising
  uint8_t codes[light_entries];
  float black;             // what is no lighter has no colour
  doubt_ramp dark, glare;  // of a pixel's luminance, and of its brightest channel
};

// Makes the chroma rows from `first` up to `last`, and their luma.
PIXEL_LOOP(void, qz_lx_chroma_blend_host_row, const chroma_blend_job& job, int first, int last);

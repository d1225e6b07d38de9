// The pixel loop of chroma_blend.h.
#pragma once

#include <array>

#include "util/plane.h"

// Here light runs from 0 to `most_light`. The darker it is, the closer lie its codes, and so do the
// entries of the table that leads back to them: entry i is that of the floats light + light_offset
// whose upper half is first_entry + i.
constexpr int light_offset = 512;
constexpr int first_entry = 0x4400;  // of 512.0f
constexpr int light_entries = 768;   // 128 for each doubling, up to 64 times that
constexpr int most_light = 63 * light_offset - 1;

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
  // What the first frame's levels become where the second one's brightest channel is `near_white`
  // or more.
  int near_white;
  std::array<uint8_t, 256> matched;
  plane<const uint8_t> luma;  // may be that of the output
  yuv_planes<uint8_t> output;
  uint16_t lights[256];  // of each code, rising
  uint8_t codes[light_entries];
  float black;             // what is no lighter has no colour
  doubt_ramp dark, glare;  // of a pixel's luminance, and of its brightest channel
};

// Makes the chroma rows from `first` up to `last`, and their luma.
PIXEL_LOOP(void, qz_lx_chroma_blend_host_row, const chroma_blend_job& job, int first, int last);

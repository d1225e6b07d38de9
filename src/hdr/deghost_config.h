// How an exposure is searched for ghosts against the reference: defaults and tuning.
#pragma once

#include <array>
#include <cstdint>
#include <span>

struct level_range {
  int32_t low;
  int32_t high;
};

struct qz_lx_deghost_config {
  int32_t direction;  // negative for the dark frame, positive for the bright one

  // A difference below `low` is no ghost, one above `high` is wholly one.
  uint8_t luma_low;
  uint8_t luma_high;
  uint8_t chroma_low;
  uint8_t chroma_high;

  // In sixteenths: of the 3 x 3 erosion and the 9 x 9 dilation of the ghost maps. A dilation gain
  // of 0 switches a map off.
  uint8_t luma_erode_gain;
  uint8_t chroma_erode_gain;
  uint8_t luma_dilate_gain = 150;
  uint8_t chroma_dilate_gain = 150;

  std::array<level_range, 3> channel_ranges;    // where the reference's R, G, B are well exposed
  std::array<int32_t, 3> channel_margins = {};  // off one of a channel's high bounds; only in tests
  int32_t joint_saturation = 0;                 // a channel saturated in both frames mutes all
  int32_t reliability_map = 0;                  // weighs ghosts by how little is saturated around
  int32_t highlight_ramp = 0;                   // exactly 1: the matching tables end in a grey
  int32_t highlight_ramp_count = 0;             // over so many entries, at most 255
  int32_t selection_mode = 0;                   // see deghost_ref.h; only tests set it

  // Whether what has moved gets the luma of the reference, and not its colour alone.
  bool replaces_luma() const { return luma_dilate_gain != 0; }
};

qz_lx_deghost_config qz_lx_deghost_default_config(int32_t direction);

// The higher the byte, the more of a difference is let pass; 145 gives the defaults. From 250 on
// the map is switched off, and no later tuning switches it on again.
void qz_lx_deghost_tune_luma(uint8_t dg_luma_thr, std::span<qz_lx_deghost_config> configs);
void qz_lx_deghost_tune_chroma(uint8_t dg_chroma_thr, std::span<qz_lx_deghost_config> configs);

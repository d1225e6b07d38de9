// What the dark frame usually shows where the reference has lost a colour to strong light.
#pragma once

#include "hdr/block_colour.h"
#include "hdr/deghost_loops.h"

// A full channel has lost its level, so no table tells what the dark frame has there. But where the
// same colour stands still nearby, or has moved, that frame shows it. So the frames are cut into
// parts, and each corner of these has a grid over the colours of the reference, finest near white.
//
// Places are those of blocks of 2 x 2 pixels.
class usual_colours {
 public:
  // Learns from what stands still nearby, and from what has moved anywhere. The tables of levels
  // speak for a colour that none of it has. False without memory.
  bool learn(const frame_pair& frames, const ghost_maps<uint8_t>& ghosts,
             const uint8_t (&tables)[3][256]);

  // How far a colour of the dark frame lies above white: 1 is full.
  float above_white(colour dark) const;

  // For a colour of the reference. The fourth lane has the spread of the other three.
  colour at(int x, int y, colour reference) const;

  // By how much a colour may differ from the usual one.
  struct tolerance {
    float levels, spreads;  // in sum
  };

  // Whether the dark frame shows another colour in a block than it usually does. Lamps may.
  bool is_unusual(const frame_pair& frames, int x, int y, tolerance allowed) const;

 private:
  static constexpr int parts = 4;  // of either side
  static constexpr int corners = parts + 1;
  static constexpr int nodes = 5;  // for each channel
  static constexpr int colours = nodes * nodes * nodes;

  struct part_colours;

  template <class Step>
  static void around(colour reference, const Step& step);

  void settle_corners(const part_colours* learned, const uint8_t (&tables)[3][256]);

  float parts_across, parts_down;  // for each block
  float white;                     // its level in the dark frame
  colour grids[colours][corners * corners];
};

// The pyramids on which motion is estimated: each level is the one before it, reduced with the taps
// 1 2 1 in both directions and rounded down.
#pragma once

#include "kit/filter/pyramid.h"
#include "registration/pyramid_layout.h"
#include "util/owned_plane.h"

struct qz_lx_hist256;

// dst(x, y) is centred on src(2x, 2y); its sides are half those of `src`, rounded either way. A
// sample that lacks a neighbour is averaged with the other one.
void qz_lx_pyr_down_2x_8u(plane<const uint8_t> src, plane<uint8_t> dst);

// Writes 1 to 16 levels into a pyramid frame of the layout three_taps. Level 0 is the first plane
// of `source`, passed through the table of `mapping` if there is one.
ruk_status qz_lx_build_multires_pyramid(const qz_frame* source, const qz_lx_hist256* mapping,
                                        int depth, qz_frame* pyramid);

// Notes `level0` in the record and makes the further levels, at the record's sizes and as far as it
// has them. `buffer` holds those in the packed layout, level 1 first.
ruk_status qz_lx_fill_multires_pyramid(plane<const uint8_t> level0, int depth,
                                       plane<uint8_t> buffer, ruk_pyramid& record);

// The pyramid over a plane that stays the caller's. It owns the levels from 1 on, whose sides are
// rounded up, and ends early at one pixel. One that could not be made has a depth of 0.
class multires_pyramid : public pyramid_levels<const uint8_t> {
 public:
  multires_pyramid() = default;
  multires_pyramid(plane<const uint8_t> luma, int wanted_depth);

  explicit operator bool() const { return depth > 0; }

  // Of one that tests false: whether there was no memory for the levels. Otherwise the kit gave no
  // record, which it also refuses for a depth of 1.
  bool lacks_buffer() const { return !buffer; }

 private:
  owned_plane<uint8_t> buffer;
};

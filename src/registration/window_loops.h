// What an image shows through a window of 5 x 5 pixels: the pixel loops of the motion estimate.
#pragma once

#include "registration/motion.h"
#include "util/plane.h"

// From the centre of a window to its edge.
inline constexpr int window_radius = 2;

// Whether the window around `centre` fits into a side. What is not a number does not.
LX_INLINE bool window_fits(double centre, int side) {
  return centre >= window_radius && centre < side - window_radius;
}

// Smoothed, in 128ths of a grey level.
struct window_values {
  int value, dx, dy;
};

// The window lies inside the image.
PIXEL_LOOP(window_values, qz_lx_window_derivatives, plane<const uint8_t> image, ruk_point centre);

// The same for a window of the reference as `frame` shows it under a motion, interpolated and
// rounded down. False where that needs pixels which the frame does not have.
PIXEL_LOOP(bool, qz_lx_window_projective, plane<const uint8_t> frame, ruk_point centre,
           const qz_lx_motion& motion, window_values& seen);
// Of the motion only its shift counts.
PIXEL_LOOP(bool, qz_lx_window_translated, plane<const uint8_t> frame, ruk_point centre,
           const qz_lx_motion& motion, window_values& seen);
using window_reader = decltype(qz_lx_window_projective);

// How flat a camera's tone curve becomes towards white.
//
// The flatter it is, the paler are bright colours: a sky that is blue in the dark exposure is
// nearly white in the middle one. Curves like that of BT.709 have no such shoulder, and what is
// brought to another exposure by them alone gets colours that no exposure has. But how much they
// miss, two exposures tell.
#pragma once

#include <algorithm>
#include <cmath>
#include <span>

#include "util/plane.h"

// By what the light of a code at this part of white is to be multiplied: white keeps its light, and
// the darker codes have less.
inline double light_gain(double shoulder, double part) {
  return std::exp(shoulder * (std::pow(std::min(part, 1.0), 3) - 1));
}

// From 0 for none to 2: with more, skies get dull. Both frames have one size. `white` is the code
// of white, and `lights` has the light of each code by the curve, as its square root.
double find_shoulder(yuv_planes<const uint8_t> dark, yuv_planes<const uint8_t> middle, int white,
                     std::span<const uint16_t, 256> lights);

// Gives the dark exposure colours that are as strong as the middle one's.
//
// A camera's tone curve is steep in the middle, where it draws the channels apart, and flat towards
// white. So where the middle exposure nears white, the same things have stronger colours in the
// dark one, and an edge would show where they take over.
#pragma once

#include <array>
#include <span>

#include "util/plane.h"

// Returns what each level of the dark frame becomes. Both frames have one size. `near_white` is the
// level of the middle frame's brightest channel from which on the dark one's colours count, `white`
// the level of white, and `lights` has the light of each.
std::array<uint8_t, 256> match_colours(yuv_planes<const uint8_t> dark,
                                       yuv_planes<const uint8_t> middle, int near_white, int white,
                                       std::span<const uint16_t, 256> lights);

// Luma between the steps of SCE: bytes hold whole levels, and words hold eighths. What its layers
// differ by is multiplied, and whole levels would leave streaks in a smooth sky.
#pragma once

#include "base/pixel_loop.h"

LX_INLINE constexpr int in_eighths(uint8_t level) { return 8 * level; }
LX_INLINE constexpr int in_eighths(uint16_t eighths) { return eighths; }

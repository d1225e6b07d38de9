// The light of the drawn room, before any camera has seen it.
#pragma once

#include "paint.h"

namespace scene {

// What the unmoved camera sees, from the top left. The room goes on beyond it.
constexpr float room_width = 4, room_height = 3;

constexpr box open_sky = {1.92, 0.34, 2.58, 0.78};
constexpr box shaded_books = {0.55, 1.5, 1.05, 2.05};
constexpr box poster_edge = {3.53, 0.92, 3.77, 1.2};
constexpr box poster_field = {3.39, 0.92, 3.61, 1.2};

// The light that a pixel of the given width gathers at a place. 1 is white at 0 EV.
rgb room_light(point place, float pixel, circle ball);

}  // namespace scene

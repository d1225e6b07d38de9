// One drawn scene, photographed at will: a dim room with a bright window and a ball that rolls
// through it. It serves the demo, the tests and the benchmarks.
//
// The scene is stretched to fill a picture of any size; it looks right at 4 : 3. Its light is a
// smooth function of the place, with texture down to a few pixels and nothing finer, so that a
// motion by a fraction of a pixel is drawn truly. The same shot always gives the same bytes.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "picture.h"

namespace scene {

// A projective transform, row by row. It takes a pixel of the unmoved picture to its position in a
// shot. The centres of pixels lie at whole numbers.
using matrix = std::array<double, 9>;

// What a hand does to a camera, about the centre of the picture.
struct shake {
  double right = 0, down = 0;  // the shift of the scene, in pixels
  double turn = 0;             // clockwise, in degrees
  double zoom = 1;
  // Perspective: how much further away the right and the lower border are than the centre. 0.01
  // makes things there 1% smaller.
  double lean_right = 0, lean_down = 0;
};
matrix motion_of(const shake& shake, int width, int height);

// The thing that moves. Its shadow lies below it, within two radii of its centre.
struct ball {
  double x = 0.66, y = 0.83;  // in widths and heights of the unmoved picture
  double radius = 0.075;      // in heights: 0.206 covers a tenth of the picture, 0 is no ball
};

// Of red, green and blue alike: a linear value v, where 1 is white, has the variance
// photon^2 v + read^2. {0.004, 0.0005} is a good camera in bright light, {0.04, 0.006} in little.
struct noise {
  double photon = 0, read = 0;
  uint32_t seed = 0;
};

struct shot {
  int width, height;
  double ev = 0;  // each step doubles the light
  matrix motion = {1, 0, 0, 0, 1, 0, 0, 0, 1};
  scene::ball ball = {};
  scene::noise noise = {};
};

// Through the tone curve of BT.709 to full-range BT.601. A stride of 0 stands for the width.
example::picture draw(const shot& shot, int stride = 0);

// Shots at -2, 0 and +2 EV with a little noise. The middle one is unmoved; the others are shaken by
// about 1% of a side, and have the ball wholly to the left and to the right of where it has it.
std::array<shot, 3> bracket(int width, int height);

// Shots at -2 EV with the noise of little light. The first is unmoved; the others are shaken by
// about 0.5% of a side, and have the ball further and further to the left.
std::vector<shot> dark_burst(int width, int height, int count);

// Places worth a look -----------------------------------------------------------------------------

struct area {
  int x, y, width, height;
};

// In the unmoved picture.
struct landmarks {
  area window;       // sky and clouds: all white at 0 EV, nowhere white at -2 EV
  area dark_corner;  // books in the shade
  area edge;         // two even mid-tones; a sharp upright edge parts them in the middle
  area flat;         // one even mid-tone
};
landmarks landmarks_of(int width, int height);

// The box around a shot's ball in the unmoved picture, cut to that picture.
area ball_area(const shot& shot);

}  // namespace scene

// JPEG files as NV12 pictures. Both hold full-range BT.601, so no colour is converted.
// What fails throws a std::runtime_error whose text is a line for the user.
#pragma once

#include <string>

#include "picture.h"

namespace example {

// A part of a file that holds no pixels.
struct segment {
  int marker;
  std::vector<uint8_t> data;
};

struct photograph {
  std::string path;
  int width, height;              // in the file
  picture pixels;                 // without an odd last row or column
  std::vector<segment> metadata;  // the Exif data without their thumbnail, and the colour profile
};

// Takes grey files, and colour files of any subsampling.
photograph read_jpeg(const std::string& path);

// Writes over an old file, which stays as it was if the disk is full. The picture's sides are even;
// `quality` is 1 to 100.
void write_jpeg(const std::string& path, const picture& pixels, int quality,
                const std::vector<segment>& metadata = {});

}  // namespace example

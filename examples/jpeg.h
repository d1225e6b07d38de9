// JPEG files as NV12 pictures. Both hold full-range BT.601, so no colour is converted.
// What fails throws a std::runtime_error whose text is a line for the user.
#pragma once

#include <string>

#include "picture.h"

namespace example {

struct photograph {
  int width, height;          // in the file
  picture pixels;             // without an odd last row or column
  std::vector<uint8_t> exif;  // empty if the file has none
};

// Takes grey files, and colour files of any subsampling.
photograph read_jpeg(const std::string& path);

// The file appears whole or not at all. The picture's sides are even; `quality` is 1 to 100.
void write_jpeg(const std::string& path, const picture& pixels, int quality,
                const std::vector<uint8_t>& exif = {});

}  // namespace example

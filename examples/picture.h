// An NV12 picture that owns its pixels: what a host hands to the library.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "lx.h"

namespace example {

struct picture {
  // All bytes are 0. A stride of 0 stands for the width. An odd last row or column has no chroma.
  picture(int width, int height, int stride = 0);

  uint8_t* luma(int y) { return bytes.data() + size_t(y) * stride; }
  const uint8_t* luma(int y) const { return bytes.data() + size_t(y) * stride; }
  // U V U V ... for the rows 2y and 2y + 1.
  uint8_t* chroma(int y) { return luma(height + y); }
  const uint8_t* chroma(int y) const { return luma(height + y); }

  // The library's view of these pixels.
  qz_frame frame() {
    return {bytes.data(), int32_t(bytes.size()), width, height, qz_frame_format_nv12, stride, 0};
  }

  bool operator==(const picture&) const = default;

  int width, height, stride;
  std::vector<uint8_t> bytes;
};

// A smaller copy, each of whose samples is the mean of those that it stands for.
picture post_view(const picture& large, int width, int height);

}  // namespace example

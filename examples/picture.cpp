// Making pictures and their post-views.
#include "picture.h"

#include <algorithm>

namespace example {
namespace {

struct range {
  int begin, end;
};

// The samples, out of `large`, that sample `i` out of `small` stands for: at least one.
range share(int i, int small, int large) {
  const int begin = int64_t(i) * large / small;
  return {begin, std::max<int>(begin + 1, int64_t(i + 1) * large / small)};
}

// The mean of a box of samples that lie `pitch` bytes apart in their rows.
uint8_t mean(const uint8_t* samples, size_t stride, int pitch, range columns, range rows) {
  int64_t sum = 0;
  for (int y = rows.begin; y < rows.end; ++y) {
    for (int x = columns.begin; x < columns.end; ++x) sum += samples[y * stride + x * pitch];
  }
  const int64_t count = int64_t(columns.end - columns.begin) * (rows.end - rows.begin);
  return (sum + count / 2) / count;
}

}  // namespace

picture::picture(int width, int height, int stride)
    : width(width),
      height(height),
      stride(stride ? stride : width),
      bytes(size_t(3) * height * this->stride / 2) {}

picture post_view(const picture& large, int width, int height) {
  picture small(width, height);
  for (int y = 0; y < height; ++y) {
    const range rows = share(y, height, large.height);
    for (int x = 0; x < width; ++x) {
      small.luma(y)[x] = mean(large.luma(0), large.stride, 1, share(x, width, large.width), rows);
    }
  }
  for (int y = 0; y < height / 2; ++y) {
    const range rows = share(y, height / 2, large.height / 2);
    for (int x = 0; x < width / 2; ++x) {
      const range columns = share(x, width / 2, large.width / 2);
      small.chroma(y)[2 * x] = mean(large.chroma(0), large.stride, 2, columns, rows);
      small.chroma(y)[2 * x + 1] = mean(large.chroma(0) + 1, large.stride, 2, columns, rows);
    }
  }
  return small;
}

}  // namespace example

// The fixed guided filter goes down a strip of the plane with two rows of coefficients. A sample is
// a pixel of an even row and column; coefficients lie on the samples.
#include "ull/single_frame_filter.h"
#include "util/lanes.h"

namespace LEVEL {
namespace {

constexpr int strip_width = 256;  // pixels
// The samples of a strip and the one after them, in whole registers.
constexpr int strip_samples = strip_width / 2 + lanes;
constexpr float one = 1 << 15;  // of a gain

// To the nearest, ties to even.
LX_INLINE int32_t nearest(float value) { return __builtin_irintf(value); }

// A pixel becomes gain * pixel + offset.
struct coefficients {
  int32_t gain[strip_samples];
  int32_t offset[strip_samples];
};

class strip {
 public:
  strip(int epsilon, plane<const uint8_t> src, int left)
      : half_epsilon(max(epsilon >> 1, 0)), src(src), left(left) {}

  // Rows come in pairs. One that is left over takes the coefficients of the row above it.
  void filter(int top, plane<uint8_t> dst) const {
    coefficients rows[2];  // by parity
    int next = min(top, last_row) / 2;
    for (int y = 0; y < dst.height; y++) {
      const int row = min(top + y, last_row);
      const int above = row / 2, below = (row + 1) / 2;
      for (; next <= below; next++) find_coefficients(next, rows[next % 2]);
      apply(rows[above % 2], rows[below % 2], src[top + y] + left, dst[y], dst.width);
    }
  }

 private:
  static constexpr int sample_count = strip_samples + lanes;

  // A row of samples, from the one before the strip on. The plane's first and last are repeated.
  void take_samples(int sample_row, uint16_t* samples) const {
    const uint8_t* const pixels = src[clamp(2 * sample_row, 0, last_row)];
    const int width = min(src.width - left, 2 * sample_count);
    samples[0] = pixels[max(left - 2, 0)];
    along<register_size>(width, [&](run at) {
      store(samples + 1 + at.first / 2, of_parity(load(pixels + left, at), 0));
    });
    const int known = (width + 1) / 2;
    fill_row(sample_count - known, samples + 1 + known, samples[known]);
  }

  void find_coefficients(int sample_row, coefficients& found) const {
    uint16_t samples[3][1 + sample_count];
    for (int i = 0; i < 3; i++) take_samples(sample_row - 1 + i, samples[i]);

    int32_t sums[sample_count], squares[sample_count];  // of a column: its sum and mean square
    for (int x = 0; x < sample_count; x++) {
      const uint16_t a = samples[0][x], b = samples[1][x], c = samples[2][x];
      sums[x] = a + b + c;
      squares[x] = nearest((uint16_t(a * a) + uint16_t(b * b) + uint16_t(c * c)) * (1.0f / 3));
    }
    for (int x = 0; x < strip_samples; x++) {
      const int32_t mean = nearest((sums[x] + sums[x + 1] + sums[x + 2]) * (1.0f / 9));
      const int32_t square = nearest((squares[x] + squares[x + 1] + squares[x + 2]) * (1.0f / 3));
      const int32_t half_variance = nearest(max(square - mean * mean, 0) * 0.5f);
      const float gain = half_variance * one / max(half_variance + half_epsilon, 1);
      found.gain[x] = nearest(gain);
      found.offset[x] = mean - nearest(nearest(mean * gain) / one);
    }
    // Behind the plane's last sample its coefficients are repeated.
    if (const int known = (src.width - left + 1) / 2; known < strip_samples) {
      found.gain[known] = found.gain[known - 1];
      found.offset[known] = found.offset[known - 1];
    }
  }

  // A coefficient of each pixel of the row that lies midway between two rows of samples, or on one.
  static void enlarge(const int32_t* above, const int32_t* below, int32_t* __restrict row) {
    for (int x = 0; x < strip_width / 2; x++) {
      const int32_t here = above[x] + below[x], next = above[x + 1] + below[x + 1];
      row[2 * x] = nearest(here * 0.5f);
      row[2 * x + 1] = nearest((here + next) * 0.25f);
    }
  }

  static void apply(const coefficients& above, const coefficients& below, const uint8_t* from,
                    uint8_t* __restrict to, int width) {
    int32_t gain[strip_width], offset[strip_width];
    enlarge(above.gain, below.gain, gain);
    enlarge(above.offset, below.offset, offset);
    for (int x = 0; x < width; x++) {
      to[x] = min(offset[x] + nearest(float(gain[x]) * from[x] / one), 255);
    }
  }

  const int half_epsilon;
  const plane<const uint8_t> src;
  const int left;
  const int last_row = max(src.height / 2 * 2 - 1, 0);  // of the whole pairs
};

}  // namespace

void guided_filter_sfnr_rows(int epsilon, plane<const uint8_t> src, ruk_point corner,
                             plane<uint8_t> dst) {
  for (int x = 0; x < dst.width; x += strip_width) {
    const plane<uint8_t> part = dst.region(x, 0, min(dst.width - x, strip_width), dst.height);
    strip(epsilon, src, corner.x + x).filter(corner.y, part);
  }
}

}  // namespace LEVEL

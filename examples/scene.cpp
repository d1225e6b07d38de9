// The camera that photographs the room: its motion, exposure, noise and tone curve.
#include "scene.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <numbers>
#include <thread>
#include <vector>

#include "room.h"

namespace scene {
namespace {

// Matrices act on column vectors, so the right factor takes effect first. Element 5, for instance,
// is row 1 times column 2.
matrix operator*(const matrix& a, const matrix& b) {
  matrix product = {};
  for (int i = 0; i < 9; ++i) {
    for (int k = 0; k < 3; ++k) product[i] += a[i / 3 * 3 + k] * b[k * 3 + i % 3];
  }
  return product;
}

// The inverse but for a factor, which means nothing to a projective transform.
matrix adjugate(const matrix& m) {
  // Wrapping the indices modulo 3 gives every cofactor its sign without a separate sign table.
  const auto at = [&](int row, int column) { return m[row % 3 * 3 + column % 3]; };
  matrix result;
  for (int i = 0; i < 9; ++i) {
    // Row and column are swapped on purpose: the adjugate is the transpose of the cofactors.
    const int row = i % 3, column = i / 3;
    result[i] = at(row + 1, column + 1) * at(row + 2, column + 2) -
                at(row + 1, column + 2) * at(row + 2, column + 1);
  }
  return result;
}

matrix shift(double x, double y) { return {1, 0, x, 0, 1, y, 0, 0, 1}; }

// Nearly normal, with a deviation of 1: the sum of four uniform numbers.
float normal(uint64_t key) {
  const uint64_t bits = scramble(key);
  int sum = 0;
  for (int i = 0; i < 64; i += 16) sum += uint16_t(bits >> i);
  // Each 16-bit number has mean 65535 / 2 and variance of about 65536^2 / 12. Four of them deviate
  // by 65536 / sqrt(3), which the factor brings to 1. No result lies beyond about 3.47.
  return (sum - 2 * 65535) * (std::numbers::sqrt3_v<float> / 65536);
}

// The code, 0 to 255, that BT.709 gives a linear value.
float tone(float linear) {
  constexpr int steps = 1 << 14;
  // Built once, on first use. Initialisation of a local static is thread-safe, which matters
  // because the threads of draw() all get here.
  static const auto codes = [] {
    std::array<float, steps + 1> table;
    for (int i = 0; i <= steps; ++i) {
      const double value = double(i) / steps;
      table[i] = 255 * (value < 0.018 ? 4.5 * value : 1.099 * std::pow(value, 0.45) - 0.099);
    }
    return table;
  }();
  // Takes the nearest entry. Even near black, where the curve is steepest, entries are only 4.5 *
  // 255 / 16384, or 0.07 codes, apart.
  return codes[int(saturate(linear) * steps + 0.5f)];
}

// The cap is needed: pure blue has a chroma of 128 + 127.5, which rounds to 256 and would wrap to
// 0. Codes must not be negative.
uint8_t rounded(float code) { return std::min(int(code + 0.5f), 255); }

float luma_of(rgb codes) { return 0.299f * codes[0] + 0.587f * codes[1] + 0.114f * codes[2]; }

class camera {
 public:
  explicit camera(const shot& shot) : shot_(shot), gain_(std::exp2(shot.ev)) {
    const double across = room_width / shot.width, down = room_height / shot.height;
    // Read from the right: a pixel of the shot goes back to the unmoved picture, moves by half a
    // pixel because centres lie at whole numbers, and is scaled to room units.
    to_room_ = matrix{across, 0, 0, 0, down, 0, 0, 0, 1} * shift(0.5, 0.5) * adjugate(shot.motion);
    pixel_ = std::max(across, down);
    ball_ = {{float(shot.ball.x * room_width), float(shot.ball.y * room_height)},
             float(shot.ball.radius * room_height)};
  }

  // Writes two rows of luma and the row of chroma that they share.
  void expose(example::picture& picture, int pair) const {
    for (int left = 0; left < picture.width; left += 2) {
      rgb sum = {};
      for (int y = 2 * pair; y < std::min(2 * pair + 2, picture.height); ++y) {
        for (int x = left; x < std::min(left + 2, picture.width); ++x) {
          const rgb codes = codes_at(x, y);
          picture.luma(y)[x] = rounded(luma_of(codes));
          sum += codes;
        }
      }
      // Chroma exists only for whole 2 x 2 blocks. With a height of 5, pair 2 is a lone row that
      // gets luma only; so does the last column of an odd width.
      if (pair == picture.height / 2 || left + 1 == picture.width) continue;
      const rgb mean = sum / 4;
      // 1.772 is 2 * (1 - 0.114), and 1.402 below is 2 * (1 - 0.299): they fit both differences
      // into 127.5 either way. Blue comes first, as NV12 has it.
      picture.chroma(pair)[left] = rounded(128 + (mean[2] - luma_of(mean)) / 1.772f);
      picture.chroma(pair)[left + 1] = rounded(128 + (mean[0] - luma_of(mean)) / 1.402f);
    }
  }

 private:
  rgb codes_at(int x, int y) const {
    const matrix& m = to_room_;
    // The projective division. It also cancels the factor that adjugate() leaves in the matrix.
    const double scale = 1 / (m[6] * x + m[7] * y + m[8]);
    const point place = {float((m[0] * x + m[1] * y + m[2]) * scale),
                         float((m[3] * x + m[4] * y + m[5]) * scale)};
    rgb light = gain_ * room_light(place, pixel_, ball_);

    const auto [photon, read, seed] = shot_.noise;
    if (photon > 0 || read > 0) {
      // The key depends only on seed, place and channel, so the noise is the same whichever thread
      // draws the pixel. Three keys a pixel keep the channels independent.
      const uint64_t key = (uint64_t(seed) << 32) + 3 * (uint64_t(y) * shot_.width + x);
      for (int c = 0; c < 3; ++c) {
        // The variance follows the light after the gain. With {0.04, 0.006}, a value of 0.25 gets
        // 0.0016 * 0.25 + 0.000036, a deviation of about 0.021.
        light[c] += normal(key + c) * std::sqrt(float(photon * photon * light[c] + read * read));
      }
    }
    return rgb{tone(light[0]), tone(light[1]), tone(light[2])};
  }

  shot shot_;
  float gain_;
  matrix to_room_;
  float pixel_;
  circle ball_;
};

// The pixels of a picture that lie in a box of the room.
area area_of(box box, int width, int height) {
  const auto column = [&](float x) { return int(std::lround(saturate(x / room_width) * width)); };
  const auto row = [&](float y) { return int(std::lround(saturate(y / room_height) * height)); };
  const int x = column(box.left), y = row(box.top);
  // The edges are rounded, not the size, so boxes that share an edge in the room also meet in
  // pixels.
  return {x, y, column(box.right) - x, row(box.bottom) - y};
}

}  // namespace

matrix motion_of(const shake& shake, int width, int height) {
  const double x = (width - 1) / 2.0, y = (height - 1) / 2.0;
  const double angle = shake.turn * std::numbers::pi / 180;
  const double c = shake.zoom * std::cos(angle), s = shake.zoom * std::sin(angle);
  // The lean is divided by half a side: at the right border, width / 2 from the centre, the
  // divisor becomes 1 + lean_right.
  const matrix about_centre = {
      c, -s, 0, s, c, 0, 2 * shake.lean_right / width, 2 * shake.lean_down / height, 1};
  // From the right: the centre moves to the origin, the scene is turned, zoomed and leaned there,
  // then moved back along with the shift.
  matrix motion = shift(x + shake.right, y + shake.down) * about_centre * shift(-x, -y);
  const double last = motion[8];
  for (double& element : motion) element /= last;
  return motion;
}

example::picture draw(const shot& shot, int stride) {
  example::picture picture(shot.width, shot.height, stride);
  const camera camera(shot);
  std::atomic<int> next_pair = 0;
  const auto work = [&] {
    // The atomic counter hands out each pair of rows once. Pairs share no luma or chroma row, so
    // the threads write without a lock. Rounding up includes the last row of an odd height.
    for (int pair; (pair = next_pair++) < (shot.height + 1) / 2;) camera.expose(picture, pair);
  };
  std::vector<std::thread> threads;
  // Counts from 1 because the calling thread works too. If the number of processors is unknown, it
  // is 0 and the caller draws alone.
  for (unsigned i = 1; i < std::thread::hardware_concurrency(); ++i) threads.emplace_back(work);
  work();
  // The threads use picture, camera and next_pair by reference, so they must end before this
  // function returns.
  for (std::thread& thread : threads) thread.join();
  return picture;
}

std::array<shot, 3> bracket(int width, int height) {
  const shake shakes[] = {{-0.0061 * width, 0.0043 * height, -0.25, 1.002, 0.001, 0},
                          {},
                          {0.0052 * width, -0.0069 * height, 0.3, 0.998, 0, -0.001}};
  std::array<shot, 3> shots = {};
  for (int i = 0; i < 3; ++i) {
    // The ball moves by 0.125 * 4 = 0.5 room units between shots, more than its diameter of 0.45,
    // so its places do not overlap.
    shots[i] = {.width = width,
                .height = height,
                .ev = 2.0 * (i - 1),
                .motion = motion_of(shakes[i], width, height),
                .ball = {.x = ball().x + 0.125 * (i - 1)},
                .noise = {0.004, 0.0005, uint32_t(i)}};
  }
  return shots;
}

std::vector<shot> dark_burst(int width, int height, int count) {
  std::vector<shot> shots;
  for (int i = 0; i < count; ++i) {
    // The sine is 0 for the first shot, which leaves it unmoved. Different paces keep the shifts
    // and the turn from moving in step.
    const auto sway = [=](double pace) { return std::sin(pace * i); };
    const shake shake = {0.005 * width * sway(1.9), 0.005 * height * sway(4.1), 0.15 * sway(2.6)};
    shots.push_back({.width = width,
                     .height = height,
                     .ev = -2,
                     .motion = motion_of(shake, width, height),
                     .ball = {.x = ball().x - 0.04 * i},
                     .noise = {0.04, 0.006, uint32_t(i)}});
  }
  return shots;
}

landmarks landmarks_of(int width, int height) {
  return {.window = area_of(open_sky, width, height),
          .dark_corner = area_of(shaded_books, width, height),
          .edge = area_of(poster_edge, width, height),
          .flat = area_of(poster_field, width, height)};
}

// Converts the ball as the constructor of camera does; change both together. The default ball in
// 800 x 600 gives {483, 453, 90, 90}.
area ball_area(const shot& shot) {
  const float x = shot.ball.x * room_width, y = shot.ball.y * room_height;
  const float radius = shot.ball.radius * room_height;
  return area_of({x - radius, y - radius, x + radius, y + radius}, shot.width, shot.height);
}

}  // namespace scene

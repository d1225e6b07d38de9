#include "hdr/noise_levels.h"

#include <algorithm>
#include <cstdlib>

namespace {

// By how many levels of the other frame a table falls and rises within a few of the reference's.
struct leaps {
  int below, above;

  leaps(const uint8_t (&table)[256], int level, int few) {
    const int darker = std::max(level - few, 0);
    const bool is_empty = darker > 0 && table[darker] == 0;  // nothing else is that dark
    below = is_empty ? 0 : table[level] - table[darker];
    above = table[std::min(level + few, 255)] - table[level];
  }
};

constexpr int bright = 128;  // as a sky is, and there the tables err more

// How much of a difference a few levels explain: where the table leaps, less 2 for each, since the
// ramps of ghosts let as much pass (1 hides what is dim, 3 leaves stains). Hardly anything else may
// be as bright as a sky. Then a table leaps there from one thing to another, and may be wrong by
// all of that.
uint8_t explained_by(const uint8_t (&table)[256], int level, int few) {
  const auto [below, above] = leaps(table, level, few);
  const int leap = std::max(below, above), rest = std::max(leap - 2 * few, 0);
  return uint8_t(level < bright ? rest : std::min(2 * rest, leap));
}

constexpr int most_noise = 8;  // less leaves specks, more leaves what has moved

// What is nearly black is cut off and hides its noise.
bool is_measured(int level) { return level >= 20 && level < bright; }

// How many levels of a frame are noise: three times its deviation in a block. That is what sets
// blocks apart from those beside them in the most even quarter of the frame.
int noise_in(yuv_planes<const uint8_t> frame) {
  constexpr int rows = 64, apart = 5;  // coarse grain hardly shows from one block to the next
  constexpr int least = 2;             // what rounding may do
  int counts[most_noise + 1] = {}, blocks = 0;
  for (int i = 0; i < rows; i++) {
    const int y = 2 * (i * frame.u.height / rows);
    const uint8_t *const top = frame.y[y], *const bottom = frame.y[y + 1];
    const auto sum = [=](int x) {
      return top[2 * x] + top[2 * x + 1] + bottom[2 * x] + bottom[2 * x + 1];
    };
    for (int x = apart; x < frame.u.width - apart; x += apart) {
      if (!is_measured(sum(x) / 4)) continue;
      const int difference = std::abs(2 * sum(x) - sum(x - apart) - sum(x + apart));
      counts[std::clamp(difference, least, most_noise)]++;
      blocks++;
    }
  }
  int noise = least, calmer = counts[least];
  while (4 * calmer <= blocks && noise < most_noise) calmer += counts[++noise];
  return noise;
}

}  // namespace

noise_levels noise_of(yuv_planes<const uint8_t> reference, const qz_lx_deghost_params& params) {
  const int measured = noise_in(reference);
  const auto& green = params.luts[1];  // a luma is mostly that
  noise_levels noise = {};
  for (int level = 0; level < 256; level++) {
    const int few = is_measured(level) ? measured : most_noise;
    noise.luma[level] = explained_by(green, level, few);
    for (const auto& table : params.luts) {
      noise.colour[level] = std::max(noise.colour[level], explained_by(table, level, few));
    }
    // Half as much again as the noise becomes, and 1 for rounding. More leaves pale ghosts.
    const auto [below, above] = leaps(green, level, measured);
    noise.edge[level] = uint8_t(std::min(1 + 3 * (below + above) / 4, 255));
  }
  return noise;
}

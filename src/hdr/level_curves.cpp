#include "hdr/level_curves.h"

#include "hdr/block_colour.h"

namespace {

constexpr int step = 8, steps = 256 / step;  // of the reference's levels
constexpr int parts = 64;                    // of a level

using level_table = uint8_t[256];

// For each step, how many blocks show each part of their level in the dark frame.
using block_counts = std::array<std::array<uint16_t, parts>, steps>;

float dark_level(float level, int part) { return level * (float(part) + 0.5f) / parts; }

// Of a sample of the blocks, in R, G and B.
void count_blocks(const frame_pair& frames, block_counts (&counts)[3]) {
  constexpr int sampled = 128, edge = sampled / 16;  // where the frames may not show the same
  const ruk_size map = frames.reference.u.size();
  for (int row = edge; row < sampled - edge; row++) {
    for (int column = edge; column < sampled - edge; column++) {
      const int x = map.width * column / sampled, y = map.height * row / sampled;
      const auto reference = block_at(frames.reference, x, y).rgb;
      const auto dark = block_at(frames.other, x, y).rgb;
      // What is lighter in the dark frame has moved.
      if (dark[0] > reference[0] || dark[1] > reference[1] || dark[2] > reference[2]) continue;
      for (int c = 0; c < 3; c++) {
        const int level = reference[c];
        if (level < full_from) counts[c][level / step][dark[c] * parts / (level + 1)]++;
      }
    }
  }
}

// The part at each step of the curve on which most blocks lie. It never falls, and rises only where
// that is worth it.
std::array<int, steps> best_curve(const block_counts& counts) {
  constexpr float toll = 0.5f;   // of a rise by one
  float best[parts] = {};        // the score of the best curve to a part,
  uint8_t before[steps][parts];  // and the part from which it comes
  for (int i = 0; i < steps; i++) {
    float score = best[0];
    int from = 0;
    for (int part = 0; part < parts; part++) {
      score -= toll;
      if (best[part] > score) {
        score = best[part];
        from = part;
      }
      before[i][part] = uint8_t(from);
      best[part] = score + std::sqrt(float(counts[i][part]));
    }
  }
  std::array<int, steps> curve;
  curve[steps - 1] = int(std::max_element(best, best + parts) - best);
  for (int i = steps - 1; i > 0; i--) curve[i - 1] = before[i][curve[i]];
  return curve;
}

void keep_near(const std::array<int, steps>& curve, level_table& table) {
  constexpr float tolerated = 6;
  for (int level = 0; level <= full_from; level++) {
    const float place = std::max(float(level) / step - 0.5f, 0.0f);  // between middles of steps
    const int i = int(place);
    const float on_curve = std::lerp(dark_level(float(level), curve[i]),
                                     dark_level(float(level), curve[i + 1]), place - float(i));
    table[level] =
        uint8_t(std::clamp(float(table[level]), on_curve - tolerated, on_curve + tolerated));
  }
}

// How well the blocks agree with a table. Many at one step tell little more than a few.
float agreement(const block_counts& counts, const level_table& table) {
  float sum = 0;
  for (int i = 0; i < steps; i++) {
    const int level = step * i + step / 2;
    int blocks = 0;
    for (int part = 0; part < parts; part++) {
      const bool agrees = std::abs(dark_level(float(level), part) - table[level]) < 12;
      if (agrees) blocks += counts[i][part];
    }
    sum += std::sqrt(float(blocks));
  }
  return sum;
}

}  // namespace

void keep_near_curves(const frame_pair& frames, qz_lx_deghost_params& params) {
  block_counts counts[3] = {};
  count_blocks(frames, counts);
  level_table mended[3];
  const int grey = params.highlight_ramp_count;
  int top = 0;
  for (int c = 0; c < 3; c++) {
    std::ranges::copy(params.luts[c], mended[c]);
    keep_near(best_curve(counts[c]), mended[c]);
    top = std::max<int>({top, mended[c][255 - grey], mended[c][255]});
  }
  lead_to_grey(mended, grey, top);
  // Where the camera has mapped tones by place, no curve is right, and the tables do better.
  float before = 0, after = 0;
  for (int c = 0; c < 3; c++) {
    before += agreement(counts[c], params.luts[c]);
    after += agreement(counts[c], mended[c]);
  }
  if (after <= 1.01f * before) return;
  for (int c = 0; c < 3; c++) {
    std::ranges::copy(mended[c], params.luts[c]);
    bound_highlights(params, c, mended[c][params.channel_ranges[c].high]);
  }
}

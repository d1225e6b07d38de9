// The details of a level, what each frame has there beyond its coarser level, are weighted and
// added to the fused coarser level. Values carry two bits after the point.
#include "hdr/luma_blend_loops.h"

#include "hdr/luma_weights.h"
#include "util/lane_tables.h"

namespace LEVEL {
namespace {

// Of a row, so many coarse columns are expanded at a time.
constexpr int stretch = 512;

// A stretch of one row of a coarse level at twice its size: zeros between its samples, and then the
// taps 1 4 6 4 1 down and across. Beyond its sides the level repeats its last samples.
class expansion {
 public:
  // Filters down, for fine row y and `count` coarse columns from `first` on.
  void prepare(plane<const uint8_t> coarse, int y, int first, int count) {
    const auto row = [&](int offset) {
      return coarse[clamp(y / 2 + offset, 0, coarse.height - 1)];
    };
    const uint8_t *above = row(-1), *here = row(0), *below = row(1);
    const auto down = [=](words a, words b, words c) {
      return y % 2 == 0 ? round_shift(a + 6 * b + c, 1) : 2 * (b + c);
    };
    const int inside = max(min(count, coarse.width - first), 0);
    along(inside, [&](run at) {
      const auto samples = [&](const uint8_t* from) { return load_words(from + first, at); };
      store(columns + 1 + at.first, down(samples(above), samples(here), samples(below)));
    });
    const auto put_nearest = [&](int k) {
      const int x = clamp(first + k, 0, coarse.width - 1);
      columns[1 + k] = down(all(above[x]), all(here[x]), all(below[x]))[0];
    };
    put_nearest(-1);
    for (int k = inside; k <= count; k++) put_nearest(k);
  }

  // Filters across, for the fine pixels of a register of those columns, from `first` on.
  LX_INLINE pixel_words at(ptrdiff_t first) const {
    const auto column = [&](int offset) { return load<words>(columns + 1 + first + offset); };
    return {{round_shift(column(-1) + 6 * column(0) + column(1), 3),
             round_shift(column(0) + column(1), 1)}};
  }

 private:
  int16_t columns[1 + stretch + lanes] = {};
};

class fusion {
 public:
  explicit fusion(const fusion_level& level) : level(level), most_dark(level.dark_weights[255]) {
    dark_weights.assign(level.dark_weights);
    middle_weights.assign(level.middle_weights);
  }

  void make_row(int y) {
    for (int left = 0; left < level.fused.width; left += 2 * stretch) {
      const int width = min(level.fused.width - left, 2 * stretch);
      const int count = (width + 1) / 2;
      for (int i = 0; i < 3; i++) coarser[i].prepare(level.coarser[i], y, left / 2, count);
      fused_coarser.prepare(level.fused_coarser, y, left / 2, count);
      if (level.highlights.data) highlights.prepare(level.highlights, y, left / 2, count);
      const uint8_t* const rows[3] = {level.frames[0][y] + left, level.frames[1][y] + left,
                                      level.frames[2][y] + left};
      uint8_t* const to = level.fused[y] + left;
      along<register_size>(width, [&](run at) { store(to, at, fuse(rows, at)); });
    }
  }

 private:
  LX_INLINE bytes fuse(const uint8_t* const (&rows)[3], run at) const {
    const ptrdiff_t coarse = at.first / 2;
    const bytes luma[3] = {load(rows[0], at), load(rows[1], at), load(rows[2], at)};
    const pixel_words dark = dark_weights[luma[0]];
    const pixel_words middle = middle_weights[luma[1]];
    words fused[2];
    for (int parity = 0; parity < 2; parity++) {
      const auto detail = [&](int i) {
        return 4 * of_parity(luma[i], parity) - coarser[i].at(coarse).of_parity[parity];
      };
      // Where the middle frame nears white, all details are the dark one's.
      const words whiteness = max(of_parity(luma[1], parity) - 239, all(0));  // up to 16
      const words w0 = max(dark.of_parity[parity], whiteness * all(most_dark / 16));
      // The dark frame takes from the middle one alone: the weights may add up to more than 1.
      const words w1 =
          scaled(product(middle.of_parity[parity], full_luma_weight - w0), luma_weight_bits);
      const words w2 = full_luma_weight - middle.of_parity[parity];
      const longs sum = product(detail(0), w0) + product(detail(1), w1) + product(detail(2), w2);
      const words mixed = scaled(product(scaled(sum, luma_weight_bits), all(level.detail_gain)), 4);
      const words light = round_shift(fused_coarser.at(coarse).of_parity[parity] + mixed, 2);
      const words own = of_parity(luma[0], parity);
      words rise = {};  // to the highlights near it
      if (level.highlights.data) {
        rise = max(round_shift(highlights.at(coarse).of_parity[parity], 2) - own, all(0));
      }
      fused[parity] = with_room(light, own, rise);
    }
    // In a bright scene the coarse levels are the dark frame's, and the details of shadows would
    // pull them down to black. Held up on every level, the shadows keep their texture.
    return max(interleaved(fused[0], fused[1]), min(luma[1], bytes{} + level.shadows));
  }

  // What would lift the highlights near it to white gives up half of what is too much, but nothing
  // becomes darker than in the dark frame. An excess that is too large for part_of ends white
  // anyway.
  LX_INLINE words with_room(words light, words dark, words rise) const {
    const words excess = max(light - max(nearly_white(dark) - rise, dark), all(0));
    return light - part_of(excess, all(qz_lx_round_shift(most_dark, 7)), 7);
  }

  LX_INLINE static words scaled(longs value, int shift) {
    return as_words(round_shift(value, shift));
  }

  const fusion_level level;
  const int most_dark;  // the greatest of dark_weights
  word_table dark_weights, middle_weights;
  expansion coarser[3], fused_coarser, highlights;
};

}  // namespace

[[gnu::flatten]] void luma_blend_gauss_level_sse(const fusion_level& level, int first, int last) {
  fusion rows(level);
  for (int y = first; y < last; y++) rows.make_row(y);
}

}  // namespace LEVEL

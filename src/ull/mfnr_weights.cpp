// The weights of a burst, a row of blocks at a time, and the ghost map that follows from them.
#include "ull/mfnr_weights.h"

#include <array>
#include <cmath>
#include <numeric>

#include "kit/kit.h"
#include "ull/mfnr_loops.h"
#include "util/plane_ops.h"
#include "util/resize_plane.h"
#include "util/tiles.h"

namespace {

constexpr uint16_t full_weight = 1 << mfnr_weight_bits;

// Along an axis of `length` pixels, the one around which a block is measured. Blocks lie in tiles
// of 40. Those of the last tile share the pixels that are left over, so their centres drift.
int centre_of(int block, int length) {
  constexpr int tile = 40;
  const int blocks = length / mfnr_block_size;
  const int regular = (blocks - 1) / tile * tile;
  if (block < regular) return block * mfnr_block_size + mfnr_block_size / 2 - 1;
  const int start = regular * mfnr_block_size;
  return start + ((2 * (block - regular) + 1) * (length - start) - 1) / (2 * (blocks - regular));
}

// What turns a mean squared difference into the exponent of a weight, in units of 2^-13.
int16_t exponent_factor(const qz_lx_noise_levels& levels, int frame) {
  const double own = levels.level[frame], base = levels.level[0];
  const float variance = std::ceil(own * own + base * base);
  if (!(variance > 0)) return 0;
  return std::clamp<float>(-levels.weight_scale * full_weight / variance, INT16_MIN, INT16_MAX);
}

// What a worker needs to compare a row of blocks.
struct comparison_scratch {
  owned_array<int32_t> centres;
  owned_array<int32_t> squares;
  owned_array<int16_t> differences;

  comparison_scratch(int width, int blocks)
      : centres(new_array<int32_t>(blocks)),
        squares(new_array<int32_t>(width + 2 * difference_radius)),
        differences(new_array<int16_t>(width + 2 * difference_radius)) {
    for (int i = 0; centres && i < blocks; i++) centres[i] = centre_of(i, width);
  }

  explicit operator bool() const { return centres && squares && differences; }
};

constexpr int tones = 9;
using tolerance = std::array<float, tones>;

// What the blocks of each frame and of the base frame differ by in sum, and what they may.
struct block_differences {
  block_planes sums;
  tolerance tolerated[mfnr_most_frames] = {};
};

// The pixel in the middle of a block tells its tone. Nearly black is one of its own: it often has
// no noise where a dark face has much.
int tone_of(uint8_t middle) { return (middle >= 4) + middle / 32; }

bool is_clipped(uint8_t level) { return level == 0 || level == 255; }

// For each tone of either frame, by how much the pixels of a block may differ in sum and still
// show the same. Noise changes from pixel to pixel and hardly changes a sum. What moves does, even
// if it is only a little darker or of another colour than what lies behind. Coarse grain and a lamp
// that flickers do, too, but they change most blocks of a tone: six times what a quarter of these
// stay below is no motion. Nor is 3% of the level. Black and white have no grain, and say nothing
// about the rest. Nor does what turns into them: it has moved, unless it was so near that noise
// alone may have turned it.
tolerance tolerated_sums(plane<const uint8_t> base, plane<const uint8_t> other,
                         plane<const uint16_t> sums) {
  constexpr int step = 16;   // of the histograms
  constexpr int least = 70;  // 3% of the darkest tone but nearly black, for 81 pixels
  int32_t histograms[tones][256] = {};
  for (int row = 0; row < sums.height; row += 4) {  // a sample is enough
    for (int column = 0; column < sums.width; column++) {
      const uint8_t level = base[row][column], other_level = other[row][column];
      if (is_clipped(level)) continue;
      if (is_clipped(other_level) && std::abs(level - other_level) >= 4) continue;
      for (const int tone : {tone_of(level), tone_of(other_level)}) {
        histograms[tone][std::min(sums[row][column] / step, 255)]++;
      }
    }
  }
  tolerance tolerated;
  for (int tone = 0; tone < tones; tone++) {
    const auto& histogram = histograms[tone];
    const int total = std::accumulate(histogram, std::end(histogram), 0);
    int quartile = 1;
    for (int blocks = histogram[0]; 4 * blocks < total; quartile++) blocks += histogram[quartile];
    tolerated[tone] = std::max(6 * step * quartile, least * tone);
  }
  return tolerated;
}

// The kit's calls cannot fail: the row is not empty, and no total is below the base frame's weight.
void calculate_weights_row(const qz_lx_noise_levels& levels, const plane_stack<uint8_t>& middles,
                           const block_differences& luma, const block_differences& chroma,
                           const block_planes& weights, int row) {
  const ruk_size size = {weights[0].width, 1};
  const int step = weights[0].step;
  // Free, as the base frame is not compared with itself.
  uint16_t* const totals = luma.sums[0][row];
  std::fill_n(weights[0][row], size.width, full_weight);
  std::fill_n(totals, size.width, full_weight);

  // Noise alone takes the luma of some blocks a little too far. With two frames each would be a
  // ghost, while with more the others have to agree. So two frames skip the weight 1 / e: from 1.42
  // on, whose square is 2, it is 1 / e^2.
  const float by_noise = weights.count() == 2 ? 1.42f : 1;
  for (int i = 1; i < weights.count(); i++) {
    int16_t* const values = reinterpret_cast<int16_t*>(weights[i][row]);
    (void)ruk_mul_c_16s_c1_sfs(values, step, exponent_factor(levels, i), values, step, size,
                               mfnr_weight_bits);
    for (int column = 0; column < size.width; column++) {
      // Someone who moves may be all there is of a tone, but hardly of that behind him, too: the
      // stricter of both holds.
      const int tone = tone_of(middles[0][row][column]);
      const int other_tone = tone_of(middles[i][row][column]);
      const auto excess_of = [&](const block_differences& differences) {
        const tolerance& tolerated = differences.tolerated[i];
        return differences.sums[i][row][column] / std::min(tolerated[tone], tolerated[other_tone]);
      };
      const float by_luma = excess_of(luma);
      const float excess = std::max(by_luma < by_noise ? 0 : by_luma, excess_of(chroma));
      values[column] = std::clamp<int>(-int(excess * excess), INT16_MIN, values[column]);
    }
    (void)ruk_exp_16s_c1_sfs(values, step, values, step, size, -mfnr_weight_bits);
    (void)ruk_add_16u_c1_sfs(totals, step, weights[i][row], step, totals, step, size, 0);
  }
  for (int i = 0; i < weights.count(); i++) {
    uint16_t* const values = weights[i][row];
    (void)ruk_div_16u_c1_sfs(totals, step, values, step, values, step, size, -mfnr_weight_bits);
  }
}

}  // namespace

qz_lx_algo_status calculate_weights(const qz_lx_noise_levels& levels,
                                    std::span<const yuv_planes<uint8_t>> frames,
                                    const block_planes& weights) {
  const plane<const uint8_t> base = frames[0].y;
  const auto [columns, rows] = weights[0].size();
  const int count = frames.size();
  block_differences luma = {block_planes({columns, rows}, count)};
  block_differences chroma = {block_planes({columns, rows}, count)};
  const plane_stack<uint8_t> middles({columns, rows}, count);
  const auto make_scratch = [&] { return comparison_scratch(base.width, columns); };
  const auto compare = [&](const comparison_scratch& scratch, int row) {
    for (int i = 1; i < count; i++) {
      compare_blocks(frames[i], frames[0], centre_of(row, base.height), scratch.centres.get(),
                     columns, weights[i][row], luma.sums[i][row], chroma.sums[i][row],
                     scratch.squares.get(), scratch.differences.get());
    }
    for (int i = 0; i < count; i++) {
      constexpr int middle = mfnr_block_size / 2;
      const uint8_t* const from = frames[i].y[row * mfnr_block_size + middle] + middle;
      uint8_t* const to = middles[i][row];
      for (int column = 0; column < columns; column++) to[column] = from[column * mfnr_block_size];
    }
  };
  if (!luma.sums || !chroma.sums || !middles ||
      !platform::all_or_none(rows, make_scratch, compare)) {
    return QZ_LX_ALGO_NO_MEMORY;
  }

  platform::parallel_each(count - 1, [&](int i) {
    for (block_differences* differences : {&luma, &chroma}) {
      differences->tolerated[i + 1] =
          tolerated_sums(middles[0], middles[i + 1], differences->sums[i + 1]);
    }
  });
  platform::parallel_each(
      rows, [&](int row) { calculate_weights_row(levels, middles, luma, chroma, weights, row); });
  return QZ_LX_ALGO_OK;
}

qz_lx_algo_status qz_lx_ghost_map_weights(const qz_lx_ghost_map_params& params,
                                          plane<const uint16_t> base_weight,
                                          plane<uint8_t> ghosts) {
  const ruk_size size = base_weight.size();
  const ruk_size box = square_mask(params.box_radius);
  int buffer_size;
  const ruk_status query =
      ruk_filter_box_border_get_buffer_size(size, box, ruk_8u, 1, &buffer_size);
  LX_CHECK(query == rukStsNoErr, QZ_LX_ALGO_FAILED, QZ_LX_MFNR_DEGHOSTING, "%s",
           ruk_get_status_string(query));

  const int reach = params.min_radius;
  const owned_array<uint8_t> buffer = new_array<uint8_t>(buffer_size);
  const owned_plane<uint8_t> marks(size);
  const owned_plane<uint8_t> bordered(size.width + 2 * reach, size.height + 2 * reach);
  LX_CHECK(buffer && marks && bordered, QZ_LX_ALGO_NO_MEMORY, QZ_LX_MFNR_DEGHOSTING,
           "Memory allocation failed.");

  const uint16_t limit = int32_t(params.deghost_factor * (full_weight / 2));
  // Where the base frame weighs more than the limit, the others disagree with it.
  const auto mark = [=](uint16_t weight) -> uint8_t { return weight > limit ? 0 : no_ghost; };
  transform_plane(marks, mark, base_weight);
  copy_window(marks, {-reach, -reach}, bordered);
  const bool failed =
      ruk_filter_min_8u_c1(bordered.data, bordered.step, marks.data, marks.step, size,
                           square_mask(reach), {0, 0}) ||
      ruk_filter_box_border_8u_c1(marks.data, marks.step, marks.data, marks.step, size, box,
                                  ruk_border_repl, nullptr, buffer.get()) ||
      qz_lx_resize_plane_8u(marks, ghosts, ruk_interp_linear, ruk_border_repl);
  return failed ? QZ_LX_ALGO_FAILED : QZ_LX_ALGO_OK;
}

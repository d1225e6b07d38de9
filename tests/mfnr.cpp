// Multi-frame noise reduction against its steps taken one by one, on whole planes.
#include "ull/mfnr.h"

#include <cmath>
#include <functional>
#include <map>

#include "library_test.h"
#include "ull/mfnr_weights.h"
#include "ull/single_frame_filter.h"
#include "util/plane_filters.h"
#include "util/resize_plane.h"
#include "util/tiles.h"

namespace {

using bytes = owned_plane<uint8_t>;
using words = owned_plane<uint16_t>;

template <class T, class Rule>
owned_plane<T> drawn(ruk_size size, Rule rule) {
  owned_plane<T> image(size);
  for (int y = 0; y < size.height; y++) {
    for (int x = 0; x < size.width; x++) image[y][x] = rule(x, y);
  }
  return image;
}

// Repeats the border samples outwards, so windows and interpolation may reach beyond the image.
template <class T>
int nearest_sample(plane<T> image, int x, int y) {
  return image[std::clamp(y, 0, image.height - 1)][std::clamp(x, 0, image.width - 1)];
}

// Frames that share a texture. Their noise grows downwards, and on the right of the base frame
// lies something that the others lack. At the top it is only of another colour.
struct burst {
  // Three for each frame, in the order Y, U, V. The planes in frames are views of the same
  // samples, so what a merge writes there shows up in samples().
  std::vector<test_plane<>> planes;
  std::vector<yuv_planes<uint8_t>> frames;

  burst(ruk_size size, int count) {
    dice roll;
    for (int i = 0; i < 3 * count; i++) {
      const int shift = i % 3 != 0;
      const plane<uint8_t> p = planes.emplace_back(roll, size.width >> shift, size.height >> shift);
      for (int y = 0; y < p.height; y++) {
        for (int x = 0; x < p.width; x++) {
          // Only in the base frame, right of two thirds of the width. Luma leaves out the top
          // quarter, chroma does not, so up there only the colour sums can give the motion away.
          const bool moved = i < 3 && x > p.width * 2 / 3 && (shift || y > p.height / 4);
          const int level = (x / 5 + y / 3) % 4 * 12 + (moved ? 200 : 0);
          // The plane's first samples, cut by the modulus, serve as noise: 0 to 5 at the top, and
          // 0 to 13 halfway down, where 32 / 4 is added to 6. Texture, object and noise together
          // can pass 255, hence the limit.
          p[y][x] = std::min(level + p[y][x] % (6 + 32 * y * y / (p.height * p.height)), 255);
        }
      }
      if (i % 3 == 2) frames.push_back({planes[i - 2], planes[i - 1], p});
    }
  }

  void fill(uint8_t value) const {
    for (const plane<uint8_t> p : planes) fill_plane(p, value);
  }

  std::vector<std::vector<uint8_t>> samples() const {
    std::vector<std::vector<uint8_t>> all;
    for (const plane<uint8_t> p : planes) all.push_back(samples_of(p));
    return all;
  }
};

mfnr_params usual_params() {
  mfnr_params params;
  // One level for each of up to eight frames. The 41.5 gives a fraction to round up: 41.5 and 50
  // squared make 4222.25, and the variance becomes 4223.
  params.luma_noise_levels.level = {50, 50, 41.5, 60, 33, 50, 70, 55};
  return params;
}

// The kit's nearest samples, tile by tile, for each block of 8 x 8.
words at_blocks(const words& pixels) {
  words blocks(pixels.width / 8, pixels.height / 8);
  const tile_grid grid = {blocks.size(), {40, 40}};
  for (int i = 0; i < grid.count(); i++) {
    const auto [x, y, width, height] = grid[i];
    // The last tile also takes the pixels that fill no block. At a width of 335 there are 41
    // blocks, and the tile of the last one spans 15 pixels, not 8. This changes the scale, and
    // with it which sample is nearest, so one resize of the whole plane would not do.
    const int right = x + width == blocks.width ? pixels.width : 8 * (x + width);
    const int bottom = y + height == blocks.height ? pixels.height : 8 * (y + height);
    qz_lx_resize_plane_16u(pixels.region(8 * x, 8 * y, right - 8 * x, bottom - 8 * y),
                           blocks.region(grid[i]), ruk_interp_nearest, ruk_border_repl);
  }
  return blocks;
}

// Of rule(difference to the base frame), over the 9 x 9 samples around each pixel.
template <class Rule>
words plain_sums(const burst& shots, int frame, int channel, Rule rule, double divisor) {
  const plane<uint8_t> a = shots.frames[frame][channel], b = shots.frames[0][channel];
  const int scale = channel == 0 ? 1 : 2;
  // Runs over luma pixels for chroma too, so all channels yield the same blocks. The window is 9 x
  // 9 of the channel's own samples, which in chroma covers twice the width and height.
  return at_blocks(drawn<uint16_t>(shots.frames[0].y.size(), [&](int x, int y) {
    int sum = 0;
    for (int i = 0; i < 81; i++) {
      const int column = x / scale + i % 9 - 4, row = y / scale + i / 9 - 4;
      // The difference keeps its sign. With std::identity noise largely cancels out, while a shift
      // of the whole window adds up: 8 levels make 648. No sum passes 81 x 255 = 20655, which fits
      // into 16 bits.
      sum += rule(nearest_sample(a, column, row) - nearest_sample(b, column, row));
    }
    return std::rint(std::abs(sum) / divisor);
  }));
}

// Nearly black, and the eighths of all levels.
int plain_tone(plane<uint8_t> luma, int x, int y) {
  // The sample at the middle of the block stands for all of it. There are nine tones: 0 below
  // level 4, then 1 to 8; level 40 has tone 40 / 32 + 1 = 2.
  const int level = luma[8 * y + 4][8 * x + 4];
  return level < 4 ? 0 : level / 32 + 1;
}

// By the tone of either frame, what a sum may be without motion.
std::array<float, 9> plain_tolerance(const words& sums, plane<uint8_t> base, plane<uint8_t> other) {
  std::vector<int> steps[9];
  // Only every fourth row of blocks is looked at.
  for (int y = 0; y < sums.height; y += 4) {
    for (int x = 0; x < sums.width; x++) {
      const int level = base[8 * y + 4][8 * x + 4], other_level = other[8 * y + 4][8 * x + 4];
      // A block that is clipped in the other frame and differs by more than 3 counts as motion,
      // and would otherwise raise the tolerance that should reveal it. Smaller differences stay
      // in, since noise around black makes them.
      const bool has_moved = other_level % 255 == 0 && std::abs(level - other_level) > 3;
      if (level % 255 == 0 || has_moved) continue;
      // A sum is entered under the tone of both frames, twice if they agree. It is kept in steps
      // of 16, the last of which takes everything from 4080 up.
      for (const plane<uint8_t> frame : {base, other}) {
        steps[plain_tone(frame, x, y)].push_back(std::min(sums[y][x] / 16, 255));
      }
    }
  }
  std::array<float, 9> tolerance;
  for (int tone = 0; tone < 9; tone++) {
    std::vector<int>& sorted = steps[tone];
    std::ranges::sort(sorted);
    // The lower quartile, so that motion in up to about three quarters of a tone's blocks does not
    // set its tolerance. A tone without blocks counts as step 0.
    const int quartile = sorted.empty() ? 0 : sorted[(sorted.size() - 1) / 4];
    // Six times the upper end of the quartile's step: step 2 gives 96 x 3 = 288. The lower bound
    // grows with the tone and matters from tone 2 on, where 140 exceeds the 96 of step 0.
    tolerance[tone] = std::max(96 * (quartile + 1), 70 * tone);
  }
  return tolerance;
}

std::vector<words> plain_weights(const qz_lx_noise_levels& noise, const burst& shots) {
  std::vector<words> weights;
  // Starts with the base frame against itself. All its sums are 0, so its weight is 8192 before
  // the division, and no total can be 0.
  for (size_t i = 0; i < shots.frames.size(); i++) {
    const plane<uint8_t> base = shots.frames[0].y, other = shots.frames[i].y;
    // Squares are limited one by one, from a difference of 182 on, before the mean is taken.
    const words means = plain_sums(shots, i, 0, [](int d) { return std::min(d * d, 32767); }, 81);
    const words luma = plain_sums(shots, i, 0, std::identity(), 1);
    const words u = plain_sums(shots, i, 1, std::identity(), 1);
    const words v = plain_sums(shots, i, 2, std::identity(), 1);
    const words chroma = drawn<uint16_t>(u.size(), [&](int x, int y) { return u[y][x] + v[y][x]; });
    const auto luma_tolerance = plain_tolerance(luma, base, other);
    const auto chroma_tolerance = plain_tolerance(chroma, base, other);
    const float variance = std::ceil(std::pow(noise.level[i], 2) + std::pow(noise.level[0], 2));
    // Cut to a whole number, as a fraction of 8192. With a scale of 60 and two levels of 50 it is
    // -491520 / 5000, so -98.
    const int factor = -noise.weight_scale * 8192 / variance;
    weights.push_back(drawn<uint16_t>(means.size(), [&](int x, int y) {
      const double by_noise = std::rint(means[y][x] * factor / 8192.0);
      const int tone = plain_tone(base, x, y), other_tone = plain_tone(other, x, y);
      // The stricter tolerance of the two tones decides. Something that is all there is of its
      // tone sets a wide tolerance there, but in the other frame it meets another tone.
      float excess = luma[y][x] / std::min(luma_tolerance[tone], luma_tolerance[other_tone]);
      // With two frames a slight excess in luma is forgiven. As 1.42 squared is just above 2, the
      // exponent from luma then goes from 0 straight to -2. Chroma is not forgiven.
      if (shots.frames.size() == 2 && excess < 1.42f) excess = 0;
      excess = std::max(
          excess, chroma[y][x] / std::min(chroma_tolerance[tone], chroma_tolerance[other_tone]));
      // The stronger of the two exponents counts, not their sum. An excess below 1 has a square
      // that is rounded down to 0 and leaves the weight to the noise; an excess of 3 gives -9 and
      // a weight of 1.
      return std::round(8192 * std::exp(std::min(by_noise, -std::floor(1.0 * excess * excess))));
    }));
  }
  const words totals = drawn<uint16_t>(weights[0].size(), [&](int x, int y) {
    int total = 0;
    for (const words& w : weights) total += w[y][x];
    // Eight equal frames make 8 x 8192 = 65536, one more than 16 bits hold.
    return std::min(total, 65535);
  });
  for (const words& w : weights) {
    // Divides each weight by the total in place, scaled by 2 to the 13th, so that the weights of a
    // block add up to about 8192.
    ruk_div_16u_c1_sfs(totals.data, totals.step, w.data, w.step, w.data, w.step, w.size(), -13);
  }
  return weights;
}

// For the usual radii.
bytes plain_ghost_map(double factor, plane<uint16_t> base_weight, ruk_size size) {
  const int limit = factor * 4096;
  const bytes widened = drawn<uint8_t>(base_weight.size(), [&](int x, int y) {
    // 128 means no ghost and 0 a ghost. The minimum over 7 x 7 blocks spreads a ghost by three
    // blocks to every side.
    int least = 128;
    for (int i = 0; i < 49; i++) {
      const int weight = nearest_sample(base_weight, x + i % 7 - 3, y + i / 7 - 3);
      least = std::min(least, weight > limit ? 0 : 128);
    }
    return least;
  });
  // The 5 x 5 mean makes the edge gradual: with one of five columns in the ghost, 128 x 20 / 25 is
  // rounded to 102.
  const bytes softened = drawn<uint8_t>(base_weight.size(), [&](int x, int y) {
    int sum = 0;
    for (int i = 0; i < 25; i++) sum += nearest_sample(widened, x + i % 5 - 2, y + i / 5 - 2);
    return std::rint(sum / 25.0);
  });
  bytes ghosts(size);
  qz_lx_resize_plane_8u(softened, ghosts, ruk_interp_linear, ruk_border_repl);
  return ghosts;
}

// An image between its samples.
template <class T>
double bilinear(plane<T> image, double x, double y) {
  // Rounded down, not towards zero, as positions left of the first centre are negative: -0.4375
  // lies between samples -1 and 0, which are both the border sample.
  const int left = std::floor(x), top = std::floor(y);
  const auto across = [&](int row) {
    return std::lerp(nearest_sample(image, left, row), nearest_sample(image, left + 1, row),
                     x - left);
  };
  return across(top) + (across(top + 1) - across(top)) * (y - top);
}

bytes plain_blend(const burst& shots, int channel, const std::vector<words>& weights) {
  const double scale = channel == 0 ? 8 : 4;
  return drawn<uint8_t>(shots.frames[0][channel].size(), [&](int x, int y) {
    double sum = 0;
    for (size_t i = 0; i < weights.size(); i++) {
      // Aligns the centres of pixels and blocks. Luma pixel 0 lies at 0.5 / 8 - 0.5 = -0.4375, and
      // pixels 3 and 4 lie on either side of the centre of block 0. The weight is rounded before
      // it is multiplied.
      const double weight = bilinear(weights[i], (x + 0.5) / scale - 0.5, (y + 0.5) / scale - 0.5);
      sum += std::rint(weight) * shots.frames[i][channel][y][x];
    }
    return std::rint(sum / 8192);
  });
}

bytes plain_filter(int epsilon, plane<uint8_t> src) {
  // Coefficients exist for every second column and row. last_row is the last row of a full pair,
  // such as 3 for a height of 4 or 5, and 0 for a single row.
  const int columns = (src.width + 1) / 2, last_row = std::max(src.height / 2 * 2 - 1, 0);
  // One row more than the pairs of rows, because an odd last_row is interpolated between two of
  // them: row 3 lies at 1.5 and needs rows 1 and 2.
  const words offsets(columns, last_row / 2 + 2);
  // The rule also fills offsets as it goes, so both planes are complete once gains is drawn.
  const words gains = drawn<uint16_t>(offsets.size(), [&](int j, int k) {
    int sum = 0, squares = 0;
    for (int column : {j - 1, j, j + 1}) {
      int column_squares = 0;
      for (int row : {k - 1, k, k + 1}) {
        // Rows are limited after doubling and columns before it. Beyond the bottom the window
        // therefore repeats the odd last_row, but on the right the last even column.
        const int p = src[std::clamp(2 * row, 0, last_row)][2 * std::clamp(column, 0, columns - 1)];
        sum += p;
        column_squares += p * p;
      }
      // Rounded for each column and again over the three. One division by 9 would round
      // differently and break the equality.
      squares += std::rint(column_squares / 3.0);
    }
    const int mean = std::rint(sum / 9.0);
    // Half the variance. The rounded mean can make the difference negative, hence the limit at 0.
    const int half = std::rint(std::max(std::rint(squares / 3.0) - mean * mean, 0.0) / 2);
    // In units of 1 / 32768. Without variance the gain is 0 and the pixel becomes the mean, which
    // also avoids 0 / 0 where epsilon is 0. A half of 41 with an epsilon of 41 gives 41 / 61, or
    // 22024.
    const float gain = half == 0 ? 0 : half * 32768.0f / (half + epsilon / 2);
    offsets[k][j] = mean - std::rint(std::rint(mean * gain) / 32768);
    return std::rint(gain);
  });
  return drawn<uint8_t>(src.size(), [&](int x, int y) {
    const auto at = [&](const words& of) {
      // In an odd height the row below last_row uses the coefficients of last_row.
      return std::rint(bilinear(of, x / 2.0, std::min(y, last_row) / 2.0));
    };
    return std::min(at(offsets) + std::rint(at(gains) * src[y][x] / 32768), 255.0);
  });
}

// Every picture of a merge, by the name of its dump.
std::map<std::string, bytes> plain_mfnr(const mfnr_params& params, const burst& shots) {
  std::map<std::string, bytes> made;
  const std::vector<words> weights = plain_weights(params.luma_noise_levels, shots);
  // The dump holds the 16-bit weights as bytes, the low one first, hence the double width: 4096
  // appears as 0 and 16.
  made["WEIGHT_MAP"] = drawn<uint8_t>({2 * weights[0].width, weights[0].height}, [&](int x, int y) {
    return weights[0][y][x / 2] >> x % 2 * 8;
  });
  made["GHOST_MAP"] =
      plain_ghost_map(params.deghost_params.deghost_factor, weights[0], shots.frames[0].y.size());
  made["GHOST_UV"] = bytes(shots.frames[0].u.size());
  // Taken from the finished luma map, not computed from the weights again.
  qz_lx_resize_plane_8u(made["GHOST_MAP"], made["GHOST_UV"], ruk_interp_nearest, ruk_border_repl);

  for (int c = 0; const std::string name : {"Luma", "ChromaU", "ChromaV"}) {
    const int epsilon = (c == 0 ? params.mfnr_luma_filter : params.mfnr_chroma_filter).epsilon;
    made["Mfnr" + name] = plain_blend(shots, c, weights);
    made["Sfnr" + name] = plain_filter(epsilon, shots.frames[0][c]);
    made["Deghost" + name] = bytes(shots.frames[0][c].size());
    qz_lx_blend_8u(made["Mfnr" + name], made["Sfnr" + name], made[c ? "GHOST_UV" : "GHOST_MAP"],
                   made["Deghost" + name], 7);
    c++;
  }
  return made;
}

TEST(mfnr, equals_its_plain_steps_and_writes_only_the_second_frame) {
  // A last tile of one block, of five, and of forty with pixels left over; rows of several pieces.
  const std::pair<ruk_size, int> cases[] = {{{16, 16}, 2},   {{17, 35}, 3},  {{200, 136}, 6},
                                            {{335, 67}, 4},  {{70, 327}, 8}, {{1004, 16}, 2},
                                            {{1027, 25}, 3}, {{2118, 17}, 2}};
  for (const auto& [size, count] : cases) {
    with_both_builds([&] {
      const burst shots(size, count);
      // Before the merge, which overwrites the second frame that the model still has to read. For
      // the same reason each build gets a new burst.
      auto made = plain_mfnr(usual_params(), shots);
      auto expected = shots.samples();
      // Planes 3 to 5 are the second frame's. All others must come out as they went in, the base
      // frame included.
      expected[3] = samples_of(made["DeghostLuma"]);
      expected[4] = samples_of(made["DeghostChromaU"]);
      expected[5] = samples_of(made["DeghostChromaV"]);
      ASSERT_EQ(qz_lx_mfnr(usual_params(), shots.frames), QZ_LX_ALGO_OK);
      EXPECT_TRUE(shots.samples() == expected) << size.width << " x " << size.height;
    });
  }
}

TEST(mfnr, dumps_every_step) {
  const test_folder folder;
  const test_log log(dumping_into(folder, 1));
  const burst shots({204, 130}, 3);
  const auto made = plain_mfnr(usual_params(), shots);
  ASSERT_EQ(qz_lx_mfnr(usual_params(), shots.frames), QZ_LX_ALGO_OK);

  for (const auto& [name, image] : made) {
    std::vector<uint8_t> expected = samples_of(image);
    // A dump is a whole 4:2:0 picture, so a single plane is followed by two chroma planes of 127,
    // their sizes rounded down.
    expected.resize(expected.size() + 2 * (image.width / 2) * (image.height / 2), 127);
    const std::string file = dump_prefix() + name + "_" + std::to_string(image.width) + "x" +
                             std::to_string(image.height);
    EXPECT_TRUE(content_of(folder.file(file + "_P420.yuv")) ==
                std::string(expected.begin(), expected.end()))
        << name;
  }
  // Makes sure that the burst has both clear ghosts and places without one; otherwise the
  // comparison would leave one side of the mix untried.
  EXPECT_EQ(std::ranges::max(samples_of(made.at("GHOST_MAP"))), 128);
  EXPECT_EQ(std::ranges::min(samples_of(made.at("GHOST_MAP"))), 0);
}

TEST(mfnr, is_the_same_for_any_workers) {
  is_the_same_for_any_workers([] {
    const burst shots({401, 203}, 4);
    qz_lx_mfnr(usual_params(), shots.frames);
    return shots.samples();
  });
}

TEST(mfnr, keeps_every_level_of_equal_frames) {
  for (int count = 1; count <= mfnr_most_frames; count++) {
    const burst shots({16, 16}, count);
    for (int level = 0; level < 256; level++) {
      // The rounded weights need not add up to 8192. Three equal frames weigh 2731 each, 8193 in
      // all, and that must not shift any level.
      shots.fill(level);
      ASSERT_EQ(qz_lx_mfnr(usual_params(), shots.frames), QZ_LX_ALGO_OK);
      // The result is in the second frame, or in the only one there is.
      EXPECT_EQ(samples_of(shots.frames[count > 1].v), std::vector<uint8_t>(8 * 8, level));
    }
  }
}

// The weights of the second of two frames, at one level of noise. Without chroma they are grey.
words second_weights(int level, plane<uint8_t> base, plane<uint8_t> other,
                     plane<uint8_t> other_u = {}) {
  const bytes grey =
      drawn<uint8_t>({base.width / 2, base.height / 2}, [](int, int) { return 128; });
  if (other_u.empty()) other_u = grey;
  const yuv_planes<uint8_t> frames[] = {{base, grey, grey}, {other, other_u, grey}};
  qz_lx_noise_levels noise = {.weight_scale = 60};
  noise.level.fill(level);
  const block_planes weights({base.width / 8, base.height / 8}, 2);
  EXPECT_EQ(calculate_weights(noise, frames, weights), QZ_LX_ALGO_OK);
  return drawn<uint16_t>(weights[1].size(), [&](int x, int y) { return weights[1][y][x]; });
}

TEST(mfnr, weighs_a_difference_against_the_noise) {
  // The noise level, the difference between two frames, and the weight of the second.
  const int cases[][3] = {
      {50, 6, 4096},    // the exponent is rounded to 0,
      {50, 7, 2203},    // to -1,
      {50, 29, 0},      // to -10
      {0, 253, 4096},   // without noise a plain mean
      {200, 27, 2203},  // the noise of a very high gain
      {200, 128, 0},    // four squares would not fit into 16 bits
      {1, 1, 147},      // the exponent's factor saturates
  };
  // Seven levels apart at noise 50, the mean square 49 times -98 / 8192 is rounded to -1. The
  // weight 8192 / e = 3014 then becomes 3014 x 8192 / 11206 = 2203. At noise 1 the factor stops at
  // -32768, an exponent of -4 for each unit of the mean square.
  for (const auto& [level, difference, weight] : cases) {
    const auto flat = [](int luma) {
      return drawn<uint8_t>({8, 8}, [=](int, int) { return luma; });
    };
    // Levels from 1 to 254 keep clear of the clipped ends. The only block sets its own tolerance,
    // which its sum cannot reach, so the noise alone decides here.
    const words weights = second_weights(level, flat(1), flat(1 + difference));
    EXPECT_EQ(weights[0][0], weight) << level << ", " << difference;
  }
}

// Someone before a dark wall differs from it by less than the noise does.
TEST(mfnr, takes_for_motion_what_changes_a_few_blocks) {
  dice roll;
  // The wall's luma, its grain, and by how much someone is darker and of another colour.
  const int cases[][4] = {{40, 8, 8, 0}, {12, 2, 3, 0}, {40, 8, 0, 8}};
  for (const auto& [wall, grain, shade, tint] : cases) {
    const auto photograph = [&](int size, int level, int change) {
      return drawn<uint8_t>({size, size}, [&](int x, int y) {
        // The middle fifth each way, blocks 8 to 11 of 20. These are 16 of 400 blocks, too few to
        // move the quartile of the wall.
        const bool is_someone = std::min(x, y) >= size * 2 / 5 && std::max(x, y) < size * 3 / 5;
        return level + roll.between(-grain, grain) - (is_someone ? change : 0);
      });
    };
    const words weights = second_weights(74, photograph(160, wall, 0), photograph(160, wall, shade),
                                         photograph(80, 128, tint));
    // Below 200 takes an exponent of -4 or less, as -3 would still leave 389. The wall keeps 4096,
    // the full half of two frames.
    EXPECT_LT(weights[9][9], 200) << wall << ", " << shade << ", " << tint;
    EXPECT_EQ(weights[3][3], 4096) << wall << ", " << shade << ", " << tint;
  }
}

TEST(mfnr, takes_for_motion_what_is_all_there_is_of_a_tone) {
  // The level of most parts, and that of the others in each frame: a lamp before black is switched
  // on, someone in black goes away from a dark wall, someone in dim light from a black one, and
  // someone pale from a white one.
  const int cases[][3] = {{0, 0, 255}, {40, 28, 40}, {0, 8, 0}, {255, 230, 255}};
  for (const auto& [most, first, second] : cases) {
    const auto photograph = [&](int level) {
      return drawn<uint8_t>({160, 160}, [&](int x, int) { return x < 128 ? most : level; });
    };
    // Column 18 lies well inside the changed strip, which starts at block 16. For 28 against 40
    // the sum is 12 x 81 = 972. Tone 1 has only such blocks and would allow 5856, but tone 2 also
    // has the still wall and allows 140.
    EXPECT_EQ(second_weights(74, photograph(first), photograph(second))[9][18], 0) << most;
  }
}

// By night only the lit parts have grain, and there it changes most blocks. Against the light only
// the others do, and before a bright wall it is faint.
TEST(mfnr, takes_coarse_grain_for_no_motion_where_a_few_parts_have_it) {
  dice roll;
  // The level of most parts, and the least and the highest of the grain.
  const int cases[][3] = {{0, 132, 168}, {0, 1, 31}, {3, 4, 31}, {255, 224, 254}, {240, 236, 244}};
  for (const auto& [most, least, highest] : cases) {
    const auto photograph = [&] {
      // Each call draws new grain, in patches of 4 x 4 pixels. Within a 9 x 9 window such patches
      // cancel out far less than single pixels do.
      const bytes grain =
          drawn<uint8_t>({40, 160}, [&](int, int) { return roll.between(least, highest); });
      return drawn<uint8_t>({160, 640},
                            [&](int x, int y) { return x < 128 ? most : grain[y / 4][x / 4]; });
    };
    const words weights = second_weights(150, photograph(), photograph());
    int merged = 0;
    // Columns 17 to 19 of the first 20 rows. Column 16 is left out, as it borders on the even
    // part.
    for (int y = 0; y < 20; y++) merged += std::count(weights[y] + 17, weights[y] + 20, 4096);
    EXPECT_GT(merged, 50) << most << ", " << least;  // of 60
  }
}

// With two frames, each block that noise alone takes too far would be a ghost. Around black it
// leaves blocks black in one frame and not in the other.
TEST(mfnr, takes_noise_alone_for_no_motion) {
  dice roll;
  // The level, how far the noise goes, and the size of its grain.
  for (const auto& [level, most, size] : {std::array{80, 14, 1}, {0, 2, 16}}) {
    const auto photograph = [&] {
      const bytes grain = drawn<uint8_t>({320 / size, 320 / size}, [&](int, int) {
        // Around black the limit at 0 yields many zeros. A block of 1 against 0 has a sum of 81,
        // step 5; if that is the quartile, the tolerance is 576, not 96.
        return std::max(level + roll.between(-most, most), 0);
      });
      return drawn<uint8_t>({320, 320}, [&](int x, int y) { return grain[y / size][x / size]; });
    };
    const words weights = second_weights(150, photograph(), photograph());
    EXPECT_EQ(samples_of<uint16_t>(weights), std::vector<uint16_t>(1600, 4096)) << level;
  }
}

TEST(mfnr, marks_a_ghost_where_the_base_frame_weighs_more_than_the_limit) {
  // With a factor of 1 the limit is 4096, the base frame's weight beside one equal frame. Only a
  // weight above it is a ghost.
  for (const auto& [weight, mark] : {std::pair{4096, 128}, {4097, 0}}) {
    const words base_weight = drawn<uint16_t>({2, 2}, [&](int, int) { return weight; });
    const bytes ghosts(16, 16);
    ASSERT_EQ(qz_lx_ghost_map_weights({.deghost_factor = 1}, base_weight, ghosts), QZ_LX_ALGO_OK);
    EXPECT_EQ(samples_of(ghosts), std::vector<uint8_t>(256, mark));
  }
}

TEST(mfnr, refuses_what_it_cannot_merge) {
  test_log log;
  const auto refuses = [&](ruk_size size, const mfnr_params& params, int status, lines expected) {
    const burst shots(size, 2);
    const auto before = shots.samples();
    EXPECT_EQ(qz_lx_mfnr(params, shots.frames), status);
    EXPECT_EQ(log.take(), expected);
    EXPECT_TRUE(shots.samples() == before);
  };
  const std::string y_failed = "[QZ_LX_MFNR:qz_lx_mfnr:] Core MFNR failed on Y plane.";
  // Less than one block in a direction, so there are no weights to allocate.
  for (const ruk_size size : {ruk_size{1, 1}, {64, 7}}) {
    refuses(size, {}, 2, {"[QZ_LX_MFNR:qz_lx_mfnr:] Memory allocation failed."});
  }
  refuses({64, 15}, {}, 1, {"[QZ_LX_MFNR:qz_lx_mfnr:] Ghost map estimation failed."});
  // 63 columns over 7 blocks are 9 to a block, neither 4 nor 8.
  refuses({63, 64}, {}, 3,
          {"[QZ_LX_MFNR:qz_lx_mfnr_blend:] Weight planes can only be upscaled 4 or 8 times.",
           "[QZ_LX_MFNR:qz_lx_mfnr_core:] MFNR failed.", y_failed});
  mfnr_params wide;
  // Gets past the ghost map and fails in the filter of the Y plane, when nothing may have been
  // written to the second frame yet.
  wide.mfnr_luma_filter.radius = 2;
  refuses({64, 64}, wide, -5,
          {"[QZ_LX_GUIDED_FILTER:qz_lx_guided_filter_sfnr_sse:] Bad configuration for SFNR filter",
           "[QZ_LX_MFNR:qz_lx_mfnr_core:] SFNR failed.", y_failed});
}

TEST(mfnr, reports_every_lack_of_memory) {
  for (int index = 0;; index++) {
    // Made before the failure is armed, so that this can only strike within the merge.
    const burst shots({64, 16}, 2);
    const failing_allocation failure(index);
    const qz_lx_algo_status status = qz_lx_mfnr(usual_params(), shots.frames);
    ASSERT_EQ(status != QZ_LX_ALGO_OK, failure.happened()) << index;
    // The index has passed the last allocation, so every one before it has failed once.
    if (!failure.happened()) break;
  }
}

TEST(single_frame_filter, equals_its_plain_form_at_any_size) {
  dice roll;
  for (const int width : {1, 2, 3, 33, 255, 256, 257, 258, 259, 546}) {
    for (const int epsilon : {0, 41, 3000}) {
      const test_plane src(roll, width, roll.between(1, 9)), dst(roll, width, src.height);
      // Leads to the gain of 0, even where epsilon is 0 too. At widths 1 and 2 the region is
      // empty.
      fill_plane(src.region(0, 0, width / 3, src.height), 255);  // no variance
      const bytes expected = plain_filter(epsilon, src);
      with_both_builds([&] {
        ASSERT_EQ(qz_lx_guided_filter_sfnr_sse({1, 1, epsilon}, src, dst), rukStsNoErr);
        EXPECT_EQ(samples_of(dst), samples_of(expected)) << width << ", " << epsilon;
      });
    }
  }
}

}  // namespace

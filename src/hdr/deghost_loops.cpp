// Ghosts are found in RGB, where a table for each channel bridges the two exposures.
#include "hdr/deghost_loops.h"

#include "hdr/uneven_light.h"
#include "hdr/usual_colours.h"
#include "util/bt601.h"
#include "util/lane_tables.h"

namespace LEVEL {
namespace {

// Gives the reference the exposure of the other frame, and its light.
class exposure_match {
 public:
  explicit exposure_match(const qz_lx_deghost_params& params) {
    for (int c = 0; c < 3; c++) tables[c].assign(params.luts[c]);
  }

  LX_INLINE rgb_block operator()(rgb_block block, const uneven_light::row& light, run at) const {
    for (int c = 0; c < 3; c++) {
      const words above = load_words(light.courses[c], at) - 128;
      const words below = load_words(light.courses[c + 3], at) - 128;
      const words lighter = above + ((below - above) * int16_t(light.share) >> 7);
      for (auto& row : block.of) {
        const bytes matched = tables[c][row[c]];
        row[c] = interleaved(of_parity(matched, 0) - lighter, of_parity(matched, 1) - lighter);
      }
    }
    return block;
  }

 private:
  byte_table tables[3];
};

// Finding ghosts ----------------------------------------------------------------------------------

LX_INLINE words block_mean(const rgb_block& block, int channel) {
  const auto pair = [](bytes row) { return of_parity(row, 0) + of_parity(row, 1); };
  return round_shift(pair(block.of[0][channel]) + pair(block.of[1][channel]), 2);
}

struct comparison {
  reals difference[3];  // 0 in a channel that cannot tell
  words reliable, doubtful;
};

LX_INLINE comparison compare(const qz_lx_deghost_params& params, const rgb_block& matched,
                             const rgb_block& other) {
  words difference[3], not_dark[3], not_saturated[3];
  words brightest = {};  // of the other frame's channels
  for (int c = 0; c < 3; c++) {
    const auto bound = [](int32_t level) { return all(uint8_t(level)); };
    const words m = block_mean(matched, c);
    const words o = block_mean(other, c);
    difference[c] = m - o;
    not_dark[c] = (o >= bound(params.other_bounds[c].low)) | (m >= bound(params.ref_bounds[c].low));
    not_saturated[c] =
        (o < bound(params.other_bounds[c].high)) | (m < bound(params.ref_bounds[c].high));
    brightest = max(brightest, o);
  }
  const words none_saturated = not_saturated[0] & not_saturated[1] & not_saturated[2];
  // Beside a saturated channel the others tell little: strong light has paled the reference. But
  // that lifts a channel and never lowers it, so one that is clearly lighter in the other frame has
  // moved, and only one that is darker is in doubt. Where that frame is full, too, its own colour
  // has paled. And where lumas stay, a lost colour would only tint them.
  constexpr int clearly = 20;  // less takes lamps and carvings for motion, more leaves ghosts
  const words is_mute = params.replaces_luma() ? brightest >= all(full_from) : all(-1);
  const auto tells = [&](int c) {
    if (!params.joint_saturation) return not_saturated[c];
    return none_saturated | (not_saturated[c] & ~is_mute & (difference[c] < all(-clearly)));
  };
  const auto is_darker = [&](int c) {
    return not_saturated[c] & (difference[c] > all(2 * clearly));
  };
  const auto used = [&](int c) { return as_reals(difference[c] & not_dark[c] & tells(c)); };
  return {{used(0), used(1), used(2)},
          params.joint_saturation ? tells(0) | tells(1) | tells(2) : not_dark[1] & tells(1),
          ~is_mute & (is_darker(0) | is_darker(1) | is_darker(2))};
}

LX_INLINE words distance(const comparison& found, colour_weights by) {
  const words signed_distance = weighted(found.difference, by);
  return min(max(signed_distance, -signed_distance), all(255));
}

// Between its ends a ramp's gain keeps the product below 2^15.
LX_INLINE words on_ramp(words distance, const ghost_ramp& ramp) {
  const unsigned_words rise = unsigned_words(max(distance - all(ramp.low), all(0)));
  const words value = words(round_shift(rise * uint16_t(ramp.gain), ramp.shift));
  return distance > all(ramp.high) ? all(255) : value;
}

// Smoothing ---------------------------------------------------------------------------------------

// Stores finish(mean of the square). The sums of its columns run down a stretch of the map.
template <int Side, class Finish>
void box_filter(plane<const uint8_t> src, plane<uint8_t> dst, Finish finish) {
  constexpr int stretch = 1024;
  constexpr uint16_t area = Side * Side;
  for (int left = 0; left < dst.width; left += stretch) {
    const int width = min(dst.width - left, stretch);
    uint16_t sums[stretch + Side + lanes] = {};
    for (int y = 0; y < Side - 1; y++) {
      for (int x = 0; x < width + Side - 1; x++) sums[x] += src[y][left + x];
    }
    for (int y = 0; y < dst.height; y++) {
      const uint8_t* const coming = src[y + Side - 1] + left;
      const uint8_t* const leaving = src[y] + left;
      uint8_t* const to = dst[y] + left;
      for (int x = 0; x < width + Side - 1; x++) sums[x] += coming[x];
      along(width, [&](run at) {
        unsigned_words sum = {};
        for (int i = 0; i < Side; i++) sum += load<unsigned_words>(sums + at.first + i);
        store_words(to, at, finish((sum + uint16_t(area / 2)) / area));
      });
      for (int x = 0; x < width + Side - 1; x++) sums[x] -= leaving[x];
    }
  }
}

LX_INLINE words times(unsigned_words mean, int gain) {
  return words(round_shift(mean * uint16_t(gain), 4));
}

// Mixing ------------------------------------------------------------------------------------------

constexpr int share_bits = 8;

// The shares of the reference in a block: those of luma by row and parity.
struct block_shares {
  words y[2][2];
  words chroma;
};

LX_INLINE block_shares shares_at(const ghost_maps<const uint8_t>& maps, int row, run at) {
  const auto share = [&](plane<const uint8_t> ghosts, int right, int down) {
    const auto from = [&](plane<const uint8_t> map) {
      return load_words(map[row + down] + right, at);
    };
    return part_of(from(ghosts), maps.reliability.data ? from(maps.reliability) : all(255),
                   share_bits);
  };
  const words a = share(maps.luma, 0, 0), b = share(maps.luma, 1, 0);
  const words c = share(maps.luma, 0, 1), d = share(maps.luma, 1, 1);
  return {{{a, round_shift(a + b, 1)}, {round_shift(a + c, 1), round_shift(a + b + c + d, 2)}},
          share(maps.chroma, 0, 0)};
}

LX_INLINE yuv_block mixed(const yuv_block& other, const yuv_block& matched,
                          const block_shares& shares) {
  const auto luma = [&](int row) {
    const auto half = [&](int parity) {
      return blended(of_parity(other.y[row], parity), of_parity(matched.y[row], parity),
                     shares.y[row][parity], share_bits);
    };
    return interleaved(half(0), half(1));
  };
  return {{luma(0), luma(1)},
          blended(other.u, matched.u, shares.chroma, share_bits),
          blended(other.v, matched.v, shares.chroma, share_bits)};
}

// A run of blocks: two rows of luma, and one in which U and V take turns.
struct byte_block {
  bytes of[3];
};

// The run that lies so many blocks down and to the right. Beyond the frame its edge repeats.
LX_INLINE byte_block block_near(const yuv_planes<const uint8_t>& frame, int row, run at, int down,
                                int right) {
  const run there = {at.first + right, at.count};
  const bool is_inside = there.first >= 0 && there.first + there.count <= frame.u.width;
  const auto [y, u, v] =
      load_block(frame, clamp(row + down, 0, frame.u.height - 1), is_inside ? there : at);
  byte_block block = {y[0], y[1], bytes(u | v << 8)};
  if (!is_inside) {
    words from = {};
    for (int i = 0; i < at.count; i++) from[i] = int16_t(clamp(i + right, 0, at.count - 1));
    for (bytes& samples : block.of) samples = bytes(__builtin_shuffle(words(samples), from));
  }
  return block;
}

// Blocks of the reference for a brighter frame. Their grain would be many times as strong there, so
// they are blurred with those around them, as far as these are alike.
LX_INLINE yuv_block without_grain(const yuv_planes<const uint8_t>& frame, int row, run at) {
  typedef int8_t signed_bytes __attribute__((vector_size(register_size)));
  byte_block block = block_near(frame, row, at, 0, 0);
  // The darker, the grainier. More takes texture, less leaves grain.
  const bytes alike = 8 - min(block.of[0] / 16, bytes{} + 8);
  signed_bytes sums[3] = {};  // of 12 differences
  for (int i = 0; i < 9; i++) {
    if (i == 4) continue;
    const byte_block near = block_near(frame, row, at, i / 3 - 1, i % 3 - 1);
    for (int k = 0; k < 3; k++) {
      const bytes a = near.of[k], b = block.of[k];
      const auto difference = signed_bytes((a - b) & bytes(max(a, b) - min(a, b) <= alike));
      sums[k] += i % 2 == 0 ? difference : 2 * difference;  // a side counts more than a corner
    }
  }
  for (int k = 0; k < 3; k++) block.of[k] += bytes(round_shift(sums[k], 4));
  const auto& [top, bottom, chroma] = block.of;
  return {{top, bottom}, of_parity(chroma, 0), of_parity(chroma, 1)};
}

LX_INLINE colour colour_of(const bytes (&rgb)[3], int pixel) {
  return colour{float(rgb[0][pixel]), float(rgb[1][pixel]), float(rgb[2][pixel])};
}

// Gives that share of what is full in the reference the level that is usual there. Few blocks need
// it: inlined, it would slow down the others.
[[gnu::noinline]] void restore_full(rgb_block& matched, const rgb_block& reference, words share,
                                    const usual_colours& usual, int row, run at) {
  constexpr int ramp = 16;
  for (int i = 0; i < at.count; i++) {
    if (share[i] == 0) continue;
    colour last = {}, there = {};  // one look-up does for a white block
    for (int k = 0; k < 4; k++) {
      auto& rgb = matched.of[k / 2];
      const int x = 2 * i + k % 2;
      const colour pixel = colour_of(reference.of[k / 2], x), level = colour_of(rgb, x);
      const colour fullness = clamp(pixel - (nearly_full - ramp), colour{}, colour{} + ramp);
      if (fullness[0] + fullness[1] + fullness[2] == 0) continue;
      if (pixel[0] != last[0] || pixel[1] != last[1] || pixel[2] != last[2]) {
        there = usual.at(int(at.first) + i, row, pixel);
        last = pixel;
      }
      const colour part = fullness * (float(share[i]) / (ramp * 255));
      const colour restored = level + part * (there - level) + 0.5f;
      for (int c = 0; c < 3; c++) rgb[c][x] = uint8_t(restored[c]);
    }
  }
}

}  // namespace

[[gnu::flatten]] void deghost_roi_match_row(const qz_lx_deghost_params& params,
                                            const noise_levels& noise, const uneven_light& light,
                                            int first, const frame_pair& frames,
                                            const ghost_maps<uint8_t>& raw) {
  const exposure_match match(params);
  byte_table luma_noise, colour_noise;
  luma_noise.assign(noise.luma);
  colour_noise.assign(noise.colour);
  for (int row = 0; row < raw.luma.height; row++) {
    const uneven_light::row around = light.at(first + row);
    along(raw.luma.width, [&](run at) {
      const rgb_block rgb = to_rgb(load_block(frames.reference, first + row, at));
      const rgb_block other = to_rgb(load_block(frames.other, first + row, at));
      const comparison found = compare(params, match(rgb, around, at), other);
      const words luma = distance(found, luma_of_rgb);
      // These weights end a digit earlier than those of the conversion.
      const words chroma = max(distance(found, {-0.16874f, -0.33126f, 0.5f}),
                               distance(found, {0.5f, -0.41869f, -0.08131f}));
      // The first pixel of a block speaks for it.
      const auto& [r, g, b] = rgb.of[0];
      const words moved = max(luma - of_parity(luma_noise[g], 0), all(0));
      const bytes least = min(min(r, g), b);
      const words colour = of_parity(colour_noise[least], 0);
      const words luma_ghosts = on_ramp(moved, params.luma_ramp);
      store_words(raw.luma[row], at, luma_ghosts);
      // Where lumas agree, a colour that the reference may have lost proves nothing.
      words chroma_ghosts = on_ramp(chroma - max(colour - moved, all(0)), params.chroma_ramp);
      if (raw.has_colour.data) {
        const bytes second = max(min(r, g), min(max(r, g), b));
        const words has_colour = of_parity(second, 0) < nearly_full;
        store_words(raw.has_colour[row], at, has_colour & 255);
        // What fills a ghost there is more than the table's grey, so its colour goes with its luma.
        chroma_ghosts = max(chroma_ghosts, luma_ghosts & ~has_colour);
      }
      store_words(raw.chroma[row], at, chroma_ghosts);
      if (raw.reliability.data) {
        // Where the table leaps so far, it is but a guess, which would stain a still sky beside a
        // ghost. What is clearly darker may have moved all the same.
        constexpr int leap = 48;  // more leaves stains
        const words is_guess =
            (luma_ghosts == 0) & (of_parity(luma_noise[g], 0) > all(leap)) & ~found.doubtful;
        store_words(raw.reliability[row], at,
                    found.reliable & ~is_guess ? all(255) : found.doubtful & in_doubt);
      }
    });
  }
}

// No mean lies halfway between two integers, so the complement of a mean is the mean of
// complements.
void qz_lx_ghost_map_erode(plane<const uint8_t> src, plane<uint8_t> dst, int gain) {
  box_filter<3>(src, dst, [=](unsigned_words mean) { return 255 - times(255 - mean, gain); });
}

void qz_lx_ghost_map_dilate5(plane<const uint8_t> src, plane<uint8_t> dst, int gain) {
  box_filter<5>(src, dst, [=](unsigned_words mean) { return times(mean, gain); });
}

void qz_lx_ghost_map_dilate(plane<const uint8_t> src, plane<uint8_t> dst, int gain) {
  box_filter<9>(src, dst, [=](unsigned_words mean) { return times(mean, gain); });
}

[[gnu::flatten]] void deghost_roi_blend_row(const qz_lx_deghost_params& params,
                                            const usual_colours* usual, const uneven_light& light,
                                            int first, const frame_pair& frames,
                                            const ghost_maps<const uint8_t>& smoothed,
                                            const yuv_planes<uint8_t>& dst) {
  const exposure_match match(params);
  for (int row = 0; row < dst.u.height; row++) {
    const uneven_light::row around = light.at(first + row);
    along(dst.u.width, [&](run at) {
      const block_shares shares = shares_at(smoothed, row, at);
      const auto& [top, bottom] = shares.y;
      yuv_block block = load_block(frames.other, first + row, at);
      // Most blocks hold no ghost.
      const words ghosts = top[0] | top[1] | bottom[0] | bottom[1] | shares.chroma;
      if (any(ghosts)) {
        const rgb_block reference =
            to_rgb(params.direction > 0 ? without_grain(frames.reference, first + row, at)
                                        : load_block(frames.reference, first + row, at));
        rgb_block matched = match(reference, around, at);
        if (usual) {
          const words lost = (ghosts != 0) & (255 - load_words(smoothed.has_colour[row], at));
          if (any(lost)) restore_full(matched, reference, lost, *usual, first + row, at);
        }
        block = mixed(block, to_yuv(matched), shares);
      }
      store_block(dst, row, at, block);
    });
  }
}

}  // namespace LEVEL

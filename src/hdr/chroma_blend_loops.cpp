// The colours of every frame, in linear light, are brought to the fused luminance and mixed. A
// block of pixels runs through the whole chain at once.
//
// With linear values up to 1023 no product below reaches 2^24, so that floats hold them exactly and
// their conversion is a rounding shift.
#include "hdr/chroma_blend_loops.h"

#include "util/bt601.h"
#include "util/lane_tables.h"

namespace LEVEL {
namespace {

struct linear_rgb {
  longs of[3];
  words doubt;  // whether the scene has this colour: none at 0, the more the higher
};

// The colour of `rgb` at another luminance. What is nearly black has none, and becomes grey.
LX_INLINE linear_rgb with_luminance(const reals (&rgb)[3], words wanted, words brightest) {
  constexpr float r = 1742 / 1024.0f, g = 5859 / 1024.0f, b = 591 / 1024.0f;  // BT.709, times 8
  const words own = as_words(rounded(rgb[0] * r) + rounded(rgb[1] * g) + rounded(rgb[2] * b)) >> 3;
  const words is_grey = own <= 8;
  const longs dark = as_longs(is_grey);
  const reals grey = as_reals(wanted);
  const reals quotient = grey * 1024 / as_reals(max(own, all(1)));
  const reals gain = as_reals(rounded(at_most(quotient, 65535))) * (1.0f / 1024);
  const auto channel = [&](int c) {
    return chosen(dark, as_longs(wanted), rounded(rgb[c] * gain));
  };
  // Few levels of light hold no hue, and a channel that is nearly saturated shifts it.
  const words doubt = max(all(40) - own, all(0)) * 8 + max(brightest - all(240), all(0)) * 16;
  return {{channel(0), channel(1), channel(2)}, doubt + (is_grey & 256)};
}

// A doubtful colour yields to a surer one, however small the share of that is. Each of the two
// products is rounded by itself.
LX_INLINE void mix_in(linear_rgb& mix, const linear_rgb& colour, words share) {
  const words surer = min(mix.doubt - colour.doubt, all(256));
  const reals fraction = as_reals(max(share, surer)) * (1.0f / 256);
  mix.doubt = min(mix.doubt, colour.doubt);
  for (int c = 0; c < 3; c++) {
    mix.of[c] = mix.of[c] + rounded(as_reals(colour.of[c]) * fraction) -
                rounded(as_reals(mix.of[c]) * fraction);
  }
}

class chroma_blend {
 public:
  explicit chroma_blend(const chroma_blend_job& job) : job(job) {
    to_linear.assign(job.to_linear);
    to_code.assign(job.to_code);
    for (int i = 0; i < job.frame_count - 1; i++) shares[i].assign(job.shares[i]);
  }

  LX_INLINE void make_block(int chroma_row, run at) const {
    const pixel_words luminance[2] = {to_linear[load(job.luma[2 * chroma_row], at.twice())],
                                      to_linear[load(job.luma[2 * chroma_row + 1], at.twice())]};
    mixed_row mix[2];  // the first frame fills it
    for (int frame = 0; frame < job.frame_count; frame++) {
      const rgb_block codes = to_rgb(load_block(job.frames[frame], chroma_row, at));
      for (int row = 0; row < 2; row++) add(frame, codes.of[row], luminance[row], mix[row]);
    }
    rgb_block result;
    for (int row = 0; row < 2; row++) {
      for (int c = 0; c < 3; c++) {
        const auto index = [&](int parity) {
          return min(as_words(mix[row][parity].of[c]), all(1023));
        };
        result.of[row][c] = to_code[{{index(0), index(1)}}];
      }
    }
    store_block(job.output, chroma_row, at, to_yuv(result));
  }

 private:
  using mixed_row = linear_rgb[2];  // by parity

  LX_INLINE void add(int frame, const bytes (&codes)[3], pixel_words luminance,
                     mixed_row& mix) const {
    const pixel_words linear[3] = {to_linear[codes[0]], to_linear[codes[1]], to_linear[codes[2]]};
    const bytes brightest = max(max(codes[0], codes[1]), codes[2]);
    const bytes share = frame == 0 ? bytes{} : shares[frame - 1][brightest];
    for (int parity = 0; parity < 2; parity++) {
      const auto channel = [&](int c) { return as_reals(linear[c].of_parity[parity]); };
      const linear_rgb colour =
          with_luminance({channel(0), channel(1), channel(2)}, luminance.of_parity[parity],
                         of_parity(brightest, parity));
      if (frame == 0) {
        mix[parity] = colour;
      } else {
        mix_in(mix[parity], colour, of_parity(share, parity));
      }
    }
  }

  const chroma_blend_job& job;
  rising_table to_linear;
  long_table to_code;
  byte_table shares[chroma_blend_job::most_frames - 1];
};

}  // namespace

[[gnu::flatten]] void qz_lx_chroma_blend_host_row(const chroma_blend_job& job, int first,
                                                  int last) {
  const chroma_blend blend(job);
  for (int row = first; row < last; row++) {
    along(job.luma.width / 2, [&](run at) { blend.make_block(row, at); });
  }
}

}  // namespace LEVEL

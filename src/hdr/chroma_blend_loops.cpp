// The colours of every frame, as lights, are brought to the fused luminance and mixed. A block of
// pixels runs through the whole chain at once.
#include "hdr/chroma_blend_loops.h"

#include "util/bt601.h"
#include "util/lane_tables.h"

namespace LEVEL {
namespace {

struct rgb_light {
  reals of[3];
  reals doubt;  // whether the scene has this colour: none at 0, the more the higher
};

// A doubtful colour yields to a surer one, however small the share of that is.
LX_INLINE void mix_in(rgb_light& mix, const rgb_light& colour, reals share) {
  const reals part = min(max(share, mix.doubt - colour.doubt), reals{} + 1);
  mix.doubt = min(mix.doubt, colour.doubt);
  for (int c = 0; c < 3; c++) mix.of[c] = mix.of[c] + (colour.of[c] - mix.of[c]) * part;
}

// Cameras make colours about this much stronger after their tone curve. In warm light that clips
// red and leaves next to no blue, and a cream wall would turn lemon at another exposure.
constexpr float colour_boost = 1.25f;

class chroma_blend {
 public:
  explicit chroma_blend(const chroma_blend_job& job) : job(job) {
    lights.assign(job.lights);
    codes.assign(job.codes);
    for (int i = 0; i < job.frame_count - 1; i++) shares[i].assign(job.shares[i]);
  }

  LX_INLINE void make_block(int chroma_row, run at) const {
    const pixel_words luminance[2] = {lights[load(job.luma[2 * chroma_row], at.twice())],
                                      lights[load(job.luma[2 * chroma_row + 1], at.twice())]};
    mixed_row mix[2];  // the first frame fills it
    for (int frame = 0; frame < job.frame_count; frame++) {
      const yuv_block yuv = load_block(job.frames[frame], chroma_row, at);
      const rgb_block rgb = to_rgb(yuv, 1 / colour_boost);
      const bytes least = luma_of_black(yuv.u, yuv.v);
      for (int row = 0; row < 2; row++) {
        add(frame, rgb.of[row], max(yuv.y[row], least), luminance[row], mix[row]);
      }
    }
    rgb_block result;
    for (int row = 0; row < 2; row++) {
      for (int c = 0; c < 3; c++) {
        result.of[row][c] = codes[{{entry_of(mix[row][0].of[c]), entry_of(mix[row][1].of[c])}}];
      }
    }
    store_block(job.output, chroma_row, at, boosted(result));
  }

 private:
  using mixed_row = rgb_light[2];  // by parity

  // What black with this chroma has as RGB. A dark gap shares the chroma of its bright sides, and
  // is lighter then than its own luma says.
  LX_INLINE static bytes luma_of_black(words u, words v) {
    // In 1/256: V adds 1.402 * 0.299 by red, U 1.772 * 0.114 by blue, and green takes both back.
    // But no channel falls below 0.
    const words red = (v - 128) * 107, blue = (u - 128) * 52, green = -(red + blue);
    const words luma = (max(red, all(0)) + max(green, all(0)) + max(blue, all(0))) >> 8;
    return interleaved(luma, luma);
  }

  LX_INLINE static words entry_of(reals light) {
    const reals raised = min(light, reals{} + most_light) + light_offset;
    const auto entry = [](floats value) { return (ints(value) >> entry_shift) - first_entry; };
    return as_words(longs{entry(raised.low), entry(raised.high)});
  }

  LX_INLINE void add(int frame, const bytes (&rgb)[3], bytes luma, pixel_words wanted,
                     mixed_row& mix) const {
    bytes share = {};
    if (frame > 0) {
      share = shares[frame - 1][max(max(rgb[0], rgb[1]), rgb[2])];
      // Most pixels take nothing of the brightest frame.
      const reals doubt = mix[0].doubt + mix[1].doubt;
      if (!any(words(share) | words(doubt.low) | words(doubt.high))) return;
    }
    const pixel_words present = lights[luma];
    const pixel_words light[3] = {lights[rgb[0]], lights[rgb[1]], lights[rgb[2]]};
    for (int parity = 0; parity < 2; parity++) {
      const auto channel = [&](int c) { return as_reals(light[c].of_parity[parity]); };
      const rgb_light colour =
          with_luminance({channel(0), channel(1), channel(2)}, as_reals(present.of_parity[parity]),
                         as_reals(wanted.of_parity[parity]));
      if (frame == 0) {
        mix[parity] = colour;
      } else {
        mix_in(mix[parity], colour, as_reals(of_parity(share, parity)) * (1.0f / 256));
      }
    }
  }

  // The colour of `rgb` at another luminance. Both are those of lumas: measured by its own light,
  // which is more than its luma says, a strong colour would turn dark. What is nearly black has no
  // colour, and becomes grey.
  LX_INLINE rgb_light with_luminance(const reals (&rgb)[3], reals present, reals wanted) const {
    const reals own = rgb[0] * 0.2126f + rgb[1] * 0.7152f + rgb[2] * 0.0722f;  // BT.709
    const longs is_grey = {own.low <= job.black, own.high <= job.black};
    const reals gain = wanted / max(present, reals{} + 1);
    const auto channel = [&](int c) { return chosen(is_grey, wanted, rgb[c] * gain); };
    // Few codes hold no hue, and a channel that is nearly saturated shifts it.
    const reals brightest = max(max(rgb[0], rgb[1]), rgb[2]);
    const reals doubt = doubt_of(own, job.dark) + doubt_of(brightest, job.glare);
    return {{channel(0), channel(1), channel(2)}, chosen(is_grey, reals{} + 2, doubt)};
  }

  LX_INLINE static reals doubt_of(reals light, doubt_ramp ramp) {
    return max((light - ramp.start) * ramp.slope, reals{});
  }

  // Gives the colours their boost back. As in a camera, it clips some.
  LX_INLINE static yuv_block boosted(const rgb_block& block) {
    yuv_block yuv;
    reals mean[3] = {};
    for (int row = 0; row < 2; row++) {
      words y[2];
      for (int parity = 0; parity < 2; parity++) {
        const auto channel = [&](int c) { return as_reals(of_parity(block.of[row][c], parity)); };
        reals rgb[3] = {channel(0), channel(1), channel(2)};
        const reals luma = rgb[0] * luma_of_rgb.r + rgb[1] * luma_of_rgb.g + rgb[2] * luma_of_rgb.b;
        for (int c = 0; c < 3; c++) {
          const reals strong = luma + (rgb[c] - luma) * colour_boost;
          rgb[c] = min(max(strong, reals{}), reals{} + 255);
          mean[c] = mean[c] + rgb[c] * 0.25f;
        }
        y[parity] = weighted(rgb, luma_of_rgb);
      }
      yuv.y[row] = interleaved(y[0], y[1]);
    }
    yuv.u = weighted(mean, u_of_rgb) + 128;
    yuv.v = weighted(mean, v_of_rgb) + 128;
    return yuv;
  }

  const chroma_blend_job& job;
  word_table lights;
  long_table codes;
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

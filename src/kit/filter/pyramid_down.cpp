// The next level of a pyramid from a smoothed image. Its pixels lie `rate` apart there, each
// between two rows and two columns.
#include "kit/filter/pyramid_down.h"

#include "kit/core/checks.h"
#include "kit/core/level.h"
#include "kit/core/rounding.h"
#include "kit/core/rows.h"
#include "kit/filter/pyramid.h"
#include "kit/filter/pyramid_smooth.h"

namespace LEVEL {
namespace {

// A position along a side of the source: a sample, and how far it is from there to the next one.
struct place {
  int sample;
  float fraction;
};

// A processor that fuses takes the fraction before the product is rounded, but for the last pixel.
place place_of(int pixel, int count, float rate) {
  const float position = float(pixel) * rate;
  const int sample = int(position);
  const bool is_last = pixel == count - 1;
  return {sample,
          is_last ? position - float(sample) : multiply_add(float(pixel), rate, -float(sample))};
}

int16_t blend(int16_t first, int16_t second, float fraction) {
  const float share = multiply_add(float(second), fraction, 0.5f);
  return int16_t(multiply_add(float(first), 1 - fraction, share));
}

uint8_t to_pixel(int16_t smoothed) {
  constexpr int half = 1 << (fraction_bits - 1);
  return saturate<uint8_t>((smoothed + half) >> fraction_bits);
}

// The rows of a smoothed image, reduced across. They are asked for from the top, and two are kept.
class reduced_rows {
 public:
  reduced_rows(smoothed_image<smoothing> image, int width, float rate)
      : image(image), state(image.state), last(image.size.width - 1), width(width) {
    for (; between < width; between++) {
      const place at = place_of(between, width, rate);
      if (at.sample >= last) break;
      state.columns[between] = at.sample;
      state.column_fractions[between] = at.fraction;
    }
  }

  const int16_t* operator[](int y) {
    const int slot = y % 2;
    int16_t* const row = state.reduced_rows + ptrdiff_t(slot) * state.src_width;
    if (kept[slot] != y) {
      image.make(y, state.smoothed_row);
      reduce_across(row, state.smoothed_row, state.columns, state.column_fractions);
      kept[slot] = y;
    }
    return row;
  }

 private:
  void reduce_across(int16_t* to, const int16_t* from, const int32_t* columns,
                     const float* fractions) const {
#pragma GCC ivdep
    for (int x = 0; x < between; x++) {
      // One word holds both samples, so that registers can gather them.
      const uint32_t samples = *reinterpret_cast<const element<uint32_t>*>(from + columns[x]);
      to[x] = blend(int16_t(samples), int16_t(samples >> 16), fractions[x]);
    }
    fill_row<int16_t>(width - between, to + between, from[last]);
  }

  smoothed_image<smoothing> image;
  const ruk_pyramid_down_state& state;
  int last;  // the last sample of a smoothed row
  int width;
  int between = 0;  // the pixels that lie between two samples; the others take the last one
  int kept[2] = {-1, -1};
};

void reduce(const smoothed_image<smoothing>& image, rows<uint8_t> dst, ruk_size size, float rate) {
  reduced_rows source(image, size.width, rate);
  const int last = image.size.height - 1;
  for (int y = 0; y < size.height; y++) {
    const place at = place_of(y, size.height, rate);
    const int16_t* const upper = source[min(at.sample, last)];
    element<uint8_t>* const to = dst[y];
    if (at.sample >= last || at.fraction == 0) {
      for (int x = 0; x < size.width; x++) to[x] = to_pixel(upper[x]);
    } else {
      const int16_t* const lower = source[at.sample + 1];
      for (int x = 0; x < size.width; x++) {
        to[x] = to_pixel(blend(upper[x], lower[x], at.fraction));
      }
    }
  }
}

bool operator==(ruk_size a, ruk_size b) { return a.width == b.width && a.height == b.height; }

// The size that counts as the source's: its own if that is a level of the pyramid, else that of the
// first level which is as high, if there is one.
ruk_size counted_size(const ruk_pyramid_down_state& state, ruk_size size) {
  ruk_size level = {state.src_width, state.src_height};
  if (is_baseline || state.kernel_size >= min(level.width, level.height)) return size;
  const auto go_down = [&] { ruk_pyramid_get_down_roi(level, &level, state.rate); };
  while (level.height > size.height) go_down();
  if (level.height < size.height || max(level.width, level.height) == 1) return size;
  const ruk_size first = level;
  while (level.height == size.height && level.width > size.width) go_down();
  return level == size ? size : first;
}

}  // namespace

ruk_status ruk_pyramid_layer_down_8u_c1(const uint8_t* src, int srcStep, ruk_size srcRoi,
                                        uint8_t* dst, int dstStep, ruk_size dstRoi,
                                        ruk_pyramid_down_state* state) {
  const rows from(src, srcStep);
  const rows to(dst, dstStep);
  if (!state) return rukStsNullPtrErr;
  if (ruk_status status = check_images<steps::any>(srcRoi, from, to)) return status;
  if (srcStep < srcRoi.width || dstStep < dstRoi.width) return rukStsStepErr;
  const ruk_size largest = {state->src_width, state->src_height};
  ruk_size next;  // which a damaged state may not have
  if (ruk_status status = ruk_pyramid_get_down_roi(largest, &next, state->rate)) return status;
  if (srcRoi.width > largest.width || srcRoi.height > largest.height) return rukStsSizeErr;
  ruk_pyramid_get_down_roi(counted_size(*state, srcRoi), &next, state->rate);
  if (dstRoi != next) return rukStsSizeErr;

  const int reach = state->kernel_size / 2;
  const symmetric_kernel taps = {static_cast<const int16_t*>(state->taps) + reach, reach};
  const bool is_small = state->kernel_size >= min(srcRoi.width, srcRoi.height);
  const bool halves = state->rate > 1.99998 && state->rate < 2.00002;
  const ruk_size half = {(srcRoi.width + 1) / 2, (srcRoi.height + 1) / 2};
  if (!is_baseline && !is_small && halves && reach == halving::reach && dstRoi == half) {
    smoothed_image<halving> image = {from, srcRoi, *state, {taps}};
    for (int y = 0; y < half.height; y++) image.make(2 * y, to[y]);
  } else {
    reduce({from, srcRoi, *state, {taps, is_small}}, to, dstRoi, halves ? 2 : state->rate);
  }
  return rukStsNoErr;
}

}  // namespace LEVEL

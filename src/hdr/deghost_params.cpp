// The colour histograms of a frame, and the tables, bounds and ramps that follow from two of them.
#include "hdr/deghost_params.h"

#include <algorithm>
#include <atomic>
#include <mutex>

#include "util/color_planes.h"
#include "util/frame.h"
#include "util/owned_plane.h"
#include "util/planar_image.h"
#include "util/plane_ops.h"

namespace {

// Both frames' luts must be made with the same precision, because entries of one are looked up in
// the other.
constexpr int cdf_bits = 28;

// A 4:2:0 picture. Where `v` is empty, `u` holds pairs of U and V.
using picture = yuv_planes<const uint8_t>;

// Takes bands of a picture through RGB to their histograms while they are in the cache.
class band_counter {
 public:
  // `chroma` is as high as a band's luma, which leaves half of its rows for U and half for V.
  explicit band_counter(ruk_size size) : rgb(size), chroma(size.width / 2, size.height) {}
  explicit operator bool() const { return rgb && chroma; }

  // False without memory.
  bool count(picture from, int first, int last, rgb_histograms& out) const {
    const int rows = last - first;
    // Chroma rows are half the luma rows, so `first` and `last` must be even.
    picture band = {from.y.band(first, last), from.u.band(first / 2, last / 2), {}};
    if (!from.v.empty()) {
      band.v = from.v.band(first / 2, last / 2);
    } else {
      // V starts right below the U of this band, so its place moves up when the band is shorter.
      const plane<uint8_t> u = chroma.band(0, rows / 2);
      const plane<uint8_t> v = chroma.band(rows / 2, rows);
      split_chroma(band.u, u, v);
      band = {band.y, u, v};
    }
    qz_lx_yuv420_to_rgb_sse(band, rgb);
    for (int c = 0; c < 3; c++) {
      // The last band may be shorter than the planes. The rows below it don't belong to it and
      // must not be counted.
      if (qz_lx_compute_histogram(rgb[c].band(0, rows), out[c]) != 0) return false;
    }
    return true;
  }

 private:
  // `count` overwrites both buffers although it is const, so a counter can serve only one band at
  // a time.
  owned_rgb_planes<uint8_t> rgb;
  owned_plane<uint8_t> chroma;  // U above V
};

// Bins and totals add up, but `levels` is replaced by that of the part added last.
void add_to(qz_lx_hist256& sum, const qz_lx_hist256& part) {
  for (int v = 0; v < 256; v++) sum.bins[v] += part.bins[v];
  std::ranges::copy(part.levels, sum.levels);
  sum.total += part.total;
}

ruk_status rgb_cdf(picture from, rgb_histograms& out) {
  constexpr int band_pixels = 32 << 10;
  const int width = from.y.width & ~1;
  const int height = from.y.height & ~1;
  if (width <= 0 || height <= 0) return rukStsSizeErr;
  // At a width of 1920 this gives 32768 / 1920 = 17, made even: 16 rows. Above 16384 columns the
  // quotient rounds down to 0, and the clamp keeps one row of chroma.
  const int rows = std::clamp(band_pixels / width & ~1, 2, height);

  out = {};
  std::mutex adding;
  std::atomic<bool> counted = true;
  const auto make = [&] { return band_counter({width, rows}); };
  const auto count = [&](const band_counter& counter, int first, int last) {
    // Each band counts into its own histograms, so the lock is held only while they are added.
    rgb_histograms part;
    if (!counter.count(from, first, last, part)) {
      counted = false;
      return;
    }
    const std::lock_guard lock(adding);
    for (int c = 0; c < 3; c++) add_to(out[c], part[c]);
  };
  // After a failure `out` may hold some of the bands and has no luts yet, so it must not be used.
  if (!all_bands_or_none(height, rows, make, count) || !counted) return rukStsNoMemErr;
  // Only now, since a cumulative table needs the bins of all bands.
  for (qz_lx_hist256& channel : out) qz_lx_hist256_cdf_lut_bits(channel, cdf_bits);
  return rukStsNoErr;
}

// For each level of the reference, the other frame's that has as many pixels up to it.
void match_levels(const qz_lx_hist256& reference, const qz_lx_hist256& other,
                  uint8_t (&table)[256]) {
  int found = 0;
  for (int level = 0; level < 256; level++) {
    // Cumulative counts never fall from one level to the next, so each search goes on from the
    // last level found.
    table[level] = found = find_nearest_level(other.lut, reference.lut[level], found).index;
  }
}

// The bounds of the matched reference and of the other frame: their range, and no more of it than
// what the reference's levels within it become.
void find_bounds(qz_lx_deghost_params& params, int channel, const qz_lx_hist256& reference,
                 const qz_lx_hist256& other) {
  // Both ends of the range index a lut, so they must lie within 0 to 255.
  const level_range range = params.channel_ranges[channel];
  const nearest_level lowest = find_nearest_level(other.lut, reference.lut[range.low], 0);
  const int highest = find_nearest_level(other.lut, reference.lut[range.high], lowest.next).index;
  // Both frames share the low bound: a range from 3 whose low end matches level 8 starts at 8, but
  // one that matches level 1 stays at 3.
  params.ref_bounds[channel].low = params.other_bounds[channel].low =
      std::max(range.low, lowest.index);
  bound_highlights(params, channel, highest);
}

void ramp_highlights(uint8_t (&luts)[3][256], int count) {
  constexpr log_source source = QZ_LX_DEGHOST.as("qz_lx_init_deghost_params");
  int starts[3];
  for (int c = 0; c < 3; c++) starts[c] = luts[c][255 - count];
  LX_LOG(DEBUG, source, "max_r=%d, max_g=%d, max_b=%d\n", starts[0], starts[1], starts[2]);
  // The highest start is the common end, so no channel gets darker along its ramp.
  const int top = std::ranges::max(starts);
  lead_to_grey(luts, count, top);
  const auto step = [&](int c) { return float(top - starts[c]) / float(count); };
  LX_LOG(DEBUG, source, "step_r=%.1f, step_g=%.1f, step_b=%.1f\n", step(0), step(1), step(2));
  for (int v = 0; v < 256; v++) {
    LX_LOG(TRACE, source, "%d:....lut_r=%d, lut_g=%d, lut_b=%d\n", v, luts[0][v], luts[1][v],
           luts[2][v]);
  }
}

// From 5 to 17 the gain is 255 / 12 * 128 = 2720, so a distance of 11 gives 6 * 2720 / 128, about
// 128. The cap takes effect when the ends are 3 or fewer levels apart. If `high` is not above
// `low`, the gain is 0 and the ramp becomes a step: nothing up to `high`, 255 beyond it.
ghost_ramp ramp_between(int low, int high) {
  constexpr int shift = 7;
  const int gain = high > low ? int(255.0f / float(high - low) * (1 << shift)) : 0;
  return {low, high, std::min(gain, 8191), shift};
}

}  // namespace

ruk_status qz_lx_calc_deghost_rgb_cdf_qz(const qz_frame& frame, rgb_histograms& out) {
  return qz_lx_calc_deghost_rgb_cdf_qz(frame, {0, 0, frame.width, frame.height}, out);
}

ruk_status qz_lx_calc_deghost_rgb_cdf_qz(const qz_frame& frame, ruk_rect part,
                                         rgb_histograms& out) {
  const bool nv12 = frame.format == qz_frame_format_nv12;
  if (!nv12 && frame.format != qz_frame_format_yuv420) return rukStsBadArgErr;
  // A pair takes two bytes for two columns of luma, so x and width stay as they are while y and
  // height are halved. An odd x would start on a V and swap the two.
  const ruk_rect pairs = {part.x, part.y / 2, part.width / 2 * 2, part.height / 2};
  const picture counted =
      nv12 ? picture{luma_of(frame).region(part), chroma_pairs_of(frame).region(pairs), {}}
           : planes_of(frame).region(part);
  const ruk_status status = rgb_cdf(counted, out);
  LX_CHECK(status != rukStsNoMemErr, status, QZ_LX_DEGHOST, "Out of memory!");
  LX_CHECK_KIT(status, QZ_LX_DEGHOST);
  return rukStsNoErr;
}

qz_lx_algo_status qz_lx_calc_deghost_rgb_cdf(const qz_lx_planar_image& image, rgb_histograms& out) {
  if (image.type != qz_lx_planar_nv12 && image.type != qz_lx_planar_yuv420) {
    return QZ_LX_ALGO_BAD_ARGUMENT;
  }
  // An odd size is refused here, whereas `rgb_cdf` would round it down.
  const bool even = (image.width | image.height) % 2 == 0;
  const ruk_status status = even ? rgb_cdf(planes_of(image), out) : rukStsDoubleSize;
  LX_CHECK(status != rukStsNoMemErr, QZ_LX_ALGO_NO_MEMORY, QZ_LX_DEGHOST,
           "Memory allocation error");
  if (status == rukStsNoErr) return QZ_LX_ALGO_OK;
  LX_LOG_KIT(status, QZ_LX_DEGHOST);
  return QZ_LX_ALGO_FAILED;
}

// Without a margin both bounds are the lesser of `matched` and the range's end. A margin lowers
// just one: with an end of 245 and a margin of 4, a match of 200 gives 200 for the reference and
// 196 for the other frame, while a match of 250 gives 241 and 245.
void bound_highlights(qz_lx_deghost_params& params, int channel, int matched) {
  const int highest = params.channel_ranges[channel].high, margin = params.channel_margins[channel];
  const bool is_lower = matched < highest;
  params.ref_bounds[channel].high = is_lower ? matched : highest - margin;
  params.other_bounds[channel].high = is_lower ? matched - margin : highest;
}

// With a count of 5, a top of 200 and 180 at entry 250, the step is 4: entries 251 to 255 become
// 184, 188, 192, 196 and 200. Entry 250 is only read. `count` must not be 0, as it divides.
void lead_to_grey(uint8_t (&luts)[3][256], int count, int top) {
  for (auto& table : luts) {
    const float step = float(top - table[255 - count]) / float(count);
    for (int k = 0; k < count; k++) table[255 - k] = uint8_t(top - step * k);
  }
}

qz_lx_deghost_params qz_lx_init_deghost_params(const qz_lx_deghost_config& config,
                                               const rgb_histograms& reference,
                                               const rgb_histograms& other, int32_t form) {
  qz_lx_deghost_params params;
  // This comes before the loop, because `find_bounds` reads the ranges and margins from `params`.
  static_cast<qz_lx_deghost_config&>(params) = config;
  params.form = form;
  params.luma_ramp = ramp_between(config.luma_low, config.luma_high);
  params.chroma_ramp = ramp_between(config.chroma_low, config.chroma_high);
  for (int c = 0; c < 3; c++) {
    match_levels(reference[c], other[c], params.luts[c]);
    find_bounds(params, c, reference[c], other[c]);
  }
  // The ramp needs all three tables finished. It doesn't move the bounds, which come from the
  // histograms.
  if (config.highlight_ramp == 1 && config.highlight_ramp_count != 0) {
    ramp_highlights(params.luts, config.highlight_ramp_count);
  }
  return params;
}

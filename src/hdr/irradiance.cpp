// The map so far is scaled to the next exposure, and takes from that what it shows well.
#include "hdr/irradiance.h"

#include <algorithm>
#include <numeric>

#include "kit/arith/scaled.h"
#include "kit/stat/lut.h"
#include "util/color_planes.h"
#include "util/dumps.h"
#include "util/frame.h"
#include "util/histogram.h"
#include "util/owned_plane.h"
#include "util/plane_ops.h"

namespace {

// Ratios of exposures have 8 bits of fraction.
constexpr int ratio_bits = 8;
constexpr int unit_ratio = 1 << ratio_bits;

// The channels lie below each other in one buffer: with 100 rows, G starts at row 100 and B at row
// 200.
rgb_planes<uint16_t> channels_of(const qz_frame& map) {
  const plane<uint16_t> all = {static_cast<uint16_t*>(map.data), map.stride, map.width, 0};
  const int rows = map.height;
  return {all.band(0, rows), all.band(rows, 2 * rows), all.band(2 * rows, 3 * rows)};
}

void dump(rgb_planes<const uint16_t> image, const dump_name& wide, const dump_name& narrow,
          int wide_level = 2) {
  qz_lx_log_ppm16_frame_16u_p3(wide_level, image, wide);
  qz_lx_log_ppm_frame_16u_p3(2, image, 2, narrow);
}

// Green stands for the whole frame here. The cumulative counts are made only if the histogram
// succeeded, and `exposure_ratio` needs them of two frames.
ruk_status measure(plane<const uint16_t> green, std::optional<qz_lx_histogram>& out) {
  out = qz_lx_histogram_alloc(10, linear_levels);
  if (!out) return rukStsNoMemErr;
  const ruk_status status = compute_histogram_16u(green, 0, linear_levels, out->bins.get(),
                                                  {out->levels.get(), linear_levels + 1});
  if (status == rukStsNoErr) qz_lx_histogram_cdf(*out, 10, green.width * green.height);
  return status;
}

// The median of what the levels of one frame are multiplied by in the next, short of saturation.
int exposure_ratio(const qz_lx_histogram& before, const qz_lx_histogram& after) {
  constexpr int saturated = 1008;
  int32_t match[linear_levels];
  // Pairs levels of equal rank, so no pixel has to lie at the same place in both frames.
  qz_lx_histogram_match({before.cdf.get(), linear_levels}, {after.cdf.get(), linear_levels}, match);
  float ratios[linear_levels];
  int count = 0;
  for (; count < linear_levels && match[count] < saturated; count++) {
    // Level 0 is divided by 1, as it cannot be divided by itself.
    ratios[count] = float(match[count]) / float(std::max(count, 1));
  }
  // Even level 0 meets a saturated one, so there is no ratio to take a median of, and the map
  // keeps its scale.
  if (count == 0) return unit_ratio;
  std::nth_element(ratios, ratios + count / 2, ratios + count);
  // Kept between 1 and 7, since exposures rise: a median of 2.0 gives 512, one of 0.8 gives 256,
  // and one of 9.0 gives 1792.
  return std::clamp(round_half_away(unit_ratio * ratios[count / 2]), unit_ratio, 7 * unit_ratio);
}

// Makes a table from code to weight: `below` up to `start`, `above` from `end` on, and a straight
// ramp between. From 0 at 100 to 200 at 200, code 150 weighs 100.
weight_table weights_of(const qz_lx_chroma_stage& stage, chroma_mode mode) {
  if (mode == chroma_mode::firmware) {
    qz_lx_chroma_segment segment;
    qz_lx_chroma_stages_to_segments({&stage, 1}, &segment);
    return ramp_weights(segment);
  }
  const auto [start, end, below, above] = stage;
  const int32_t levels[] = {0, start, end, 256};
  const int32_t values[] = {below, below, above, above};
  weight_table table;
  // Each entry first holds its own index, so that mapping the table in place leaves the weight of
  // every code.
  std::iota(table.begin(), table.end(), 0);
  (void)ruk_lut_linear_8u_c1(table.data(), 256, table.data(), 256, {256, 1}, values, levels, 4);
  return table;
}

bool convert(yuv_planes<const uint8_t> yuv, rgb_planes<uint8_t> codes, chroma_mode mode) {
  const int width = codes.r.width, height = codes.r.height;
  const auto in_fixed_point_from = [&](int x, int y) {
    const ruk_rect rest = {x, y, width - x, height - y};
    return qz_lx_yuv420_to_rgb(yuv.region(rest), codes.region(rest)) == QZ_LX_ALGO_OK;
  };
  // One conversion for the whole frame, odd edges included.
  if (mode == chroma_mode::firmware) return in_fixed_point_from(0, 0);
  // Only that conversion reaches an odd last column or row, by the chroma of the two before it.
  if (width % 2 != 0 && !in_fixed_point_from(std::max(width - 3, 0), 0)) return false;
  // An odd height less 3 is even, so the strip starts on a row of chroma: of 7 rows it covers 4 to
  // 6. Below 3 rows it starts at 0.
  if (height % 2 != 0 && !in_fixed_point_from(0, std::max(height - 3, 0))) return false;
  // Comes after the strips, so that where both write, the pixels match the rest of the frame and
  // just the odd edge keeps the fixed-point result.
  qz_lx_yuv420_to_rgb_sse(yuv.region({0, 0, width, height}), codes);
  return true;
}

// The frame whose turn it is.
struct exposure {
  // The buffers are allocated once and filled anew for each frame. Whoever makes one must check
  // all three for lack of memory.
  explicit exposure(ruk_size size) : codes(size), linear(size), weights(size) {}

  owned_rgb_planes<uint8_t> codes;
  owned_rgb_planes<uint16_t> linear;
  owned_plane<uint8_t> weights;
};

// Takes frame `t` into the map, which is on the scale of the frame before it.
ruk_status blend_in(const exposure& frame, int t, int ratio, rgb_planes<uint16_t> map) {
  // Brings the map to the scale of frame `t` before the two are mixed: at a ratio of 512, level
  // 100 becomes 100 * 512 / 256 = 200.
  for (const plane<uint16_t> channel : {map.r, map.g, map.b}) {
    const ruk_status status = ruk_mul_c_16u_c1_sfs(channel.data, channel.step, ratio, channel.data,
                                                   channel.step, channel.size(), ratio_bits);
    LX_CHECK(status == rukStsNoErr, status, QZ_LX_CHROMA.as("qz_lx_irradiance_map_creation"),
             "Multiplication failed.");
  }
  // At this point the map is still the first frame alone, scaled but not yet blended.
  if (t == 1) dump(map, "irradiance_map_16bit_1", "irradiance_map_8bit_1");
  // One plane of weights serves all three channels, so that a pixel is mixed in the same
  // proportion in R, G and B.
  for (int c = 0; c < 3; c++) {
    qz_lx_chroma_alpha_blend(frame.linear[c], map[c], frame.weights, map[c]);
  }
  // Serves just the names of the dumps, where a ratio of 512 reads 2.00.
  const double factor = double(ratio) / unit_ratio;
  dump(map, {"irradiance_map_16bit_%d_exp_%1.2f", t + 1, factor},
       {"irradiance_map_8bit_%d_exp_%1.2f", t + 1, factor});
  return rukStsNoErr;
}

}  // namespace

ruk_status qz_lx_irradiance_map_creation(std::span<const qz_frame> inputs,
                                         const qz_frame& irradiance,
                                         std::span<const qz_lx_chroma_stage> stages,
                                         const inverse_lut& inverse, chroma_mode mode) {
  // All inputs are checked before the map is touched. A later failure may leave it half made.
  for (const qz_frame& input : inputs) {
    LX_CHECK(qz_frame_get_planes(input), ruk_status(-1), QZ_LX_CHROMA,
             "Extraction of planes failed.");
  }
  const rgb_planes<uint16_t> map = channels_of(irradiance);
  // `const` holds for the buffers, not their samples, which the loop below overwrites for each
  // frame.
  const exposure frame(map.r.size());
  LX_CHECK(frame.codes && frame.linear && frame.weights, rukStsMemAllocErr, QZ_LX_CHROMA,
           "Allocation failed.");

  const int count = inputs.size();
  std::optional<qz_lx_histogram> before, green;
  for (int t = 0; t < count; t++) {
    LX_CHECK(convert(planes_of(inputs[t]), frame.codes, mode), rukStsErr, QZ_LX_CHROMA,
             "yuv420 to rgb conversion failed.");
    for (int c = 0; c < 3; c++) linearise(frame.codes[c], inverse, frame.linear[c]);
    dump(frame.linear, {"lin_RGB_16bit_frm_%d", t}, {"lin_RGB_8bit_frm_%d", t});
    if (count == 1) break;

    // What was measured of the last frame moves aside before `green` is filled again. In the first
    // round there is nothing to move, and `before` is not read.
    before = std::move(green);
    const ruk_status measured = measure(frame.linear.g, green);
    LX_CHECK(measured == rukStsNoErr, measured, QZ_LX_CHROMA, "Compute exposure diff failed.");
    if (t == 0) {
      // The first frame is the map to begin with, and sets its scale. Its histogram had to be
      // measured already, as the second frame is compared with it.
      for (int c = 0; c < 3; c++) copy_plane(frame.linear[c], map[c]);
      continue;
    }
    // The weights follow from the 8-bit codes, not from linear light. Stages start at the second
    // frame, hence `t - 1`.
    weigh(frame.codes, weights_of(stages[t - 1], mode), frame.weights);
    qz_lx_log_pgm_frame_8u_p1(2, frame.weights, {"chroma_mask_%d", t});
    // The ratio between neighbouring frames is enough, as the map is already on the scale of the
    // last one. With ratios of 2 and then 4, the light of the first frame ends up multiplied by 8.
    if (const ruk_status failure = blend_in(frame, t, exposure_ratio(*before, *green), map)) {
      return failure;
    }
  }
  dump(map, "irradiance_map_16bit_final", "irradiance_map_8bit_final", 1);
  return rukStsNoErr;
}

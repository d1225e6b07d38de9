// The two curves of the luma weights as tables, and the weights of whole planes.
#include "hdr/luma_weights.h"

#include <algorithm>

#include "util/plane_ops.h"

namespace {

// Makes weights out of 8192 from luma, first as tables and then for planes. `qz_lx_weights_init`
// turns the tuning into two ramps, and `qz_lx_weights_compute` looks up the dark and middle frames
// in them and derives the rest. The tables must be set before any plane is weighed. Shares are
// clamped, so 1.0 becomes 8191 rather than 8192.
uint16_t weight_of(float share) {
  return std::clamp(round_half_away(share * (1 << luma_weight_bits)), 0, full_luma_weight);
}

// Level up to the first knee, straight to the second and level from there, at every luma.
std::array<uint16_t, 256> ramp_table(uint16_t low_knee, uint16_t high_knee, uint16_t below,
                                     uint16_t above) {
  // The last point lies beyond luma 255, so every luma falls between two points. With knees at 88
  // and 128, luma 108 gets the mean of `below` and `above`.
  const curve_point knees[] = {{0, below}, {low_knee, below}, {high_knee, above}, {256, above}};
  return tabulate<256>([&](int luma) { return qz_lx_lut_eval({knees, qz_lx_lut_searched}, luma); });
}

void single_weight_compute(plane<const uint8_t> lumas, const std::array<uint16_t, 256>& table,
                           plane<uint16_t> weights) {
  const auto look_up = [&](uint8_t luma) { return table[luma]; };
  transform_plane(weights, look_up, lumas);
}

}  // namespace

qz_lx_algo_status qz_lx_weights_init(qz_lx_luma_weights& out, int frame_count,
                                     const qz_lx_luma_config& config) {
  LX_CHECK(frame_count <= 3, QZ_LX_ALGO_BAD_ARGUMENT, QZ_LX_LUMA_BLEND_ENGINE_CPU,
           "Lumaproc weight initialization: Unsupported number of frames!!!");
  LX_CHECK(frame_count == 3, QZ_LX_ALGO_BAD_ARGUMENT, QZ_LX_LUMA_BLEND_ENGINE_CPU,
           "Currently unsupported number of frames!");
  // These knees are given at twice the dark frame's luma, so 176 becomes 88. The limit keeps them
  // from passing the curve's last point.
  out.tables[0] = ramp_table(std::min(config.mid_tones_knee_low / 2, 256),
                             std::min(config.mid_tones_knee_high / 2, 256), 0,
                             weight_of(config.highlights_weight));
  out.tables[1] = ramp_table(config.shadows_knee_low, config.shadows_knee_high,
                             weight_of(1 - config.shadows_weight), full_luma_weight);
  return QZ_LX_ALGO_OK;
}

void qz_lx_weights_compute(plane<const uint8_t> dark, plane<const uint8_t> middle,
                           const qz_lx_luma_weights& tables,
                           const std::array<plane<uint16_t>, 3>& weights) {
  const auto of_frame = [&](int i) { return weights[i].region(0, 0, dark.width, dark.height); };
  const auto of_bright = [](int32_t raw) { return bright_weight(raw); };
  const auto of_middle = [](int32_t of_dark, int32_t raw) { return middle_weight(of_dark, raw); };
  single_weight_compute(dark, tables.tables[0], of_frame(0));
  single_weight_compute(middle, tables.tables[1], of_frame(1));
  // Must run before the next line, which overwrites the raw middle weight that this one reads. A
  // raw weight of 3277 leaves 4914 for the bright frame, however much the dark one takes.
  transform_plane(of_frame(2), of_bright, weights[1]);
  transform_plane(of_frame(1), of_middle, weights[0], weights[1]);
}

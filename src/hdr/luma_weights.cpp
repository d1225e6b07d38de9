// The two curves of the luma weights as tables, and the weights of whole pyramids.
#include "hdr/luma_weights.h"

#include <algorithm>

#include "registration/gaussian_pyramid.h"
#include "util/dumps.h"
#include "util/plane_ops.h"

namespace {

uint16_t weight_of(float share) {
  return std::clamp(round_half_away(share * (1 << luma_weight_bits)), 0, full_luma_weight);
}

// Level up to the first knee, straight to the second and level from there, at every luma.
qz_lx_lut ramp_table(uint16_t low_knee, uint16_t high_knee, uint16_t below, uint16_t above) {
  const qz_lx_lut curve = {{0, low_knee, high_knee, 256},
                           {below, below, above, above},
                           4,
                           luma_weight_bits,
                           qz_lx_lut_searched};
  return tabulate(256, luma_weight_bits, qz_lx_lut_searched,
                  [&](int luma) { return qz_lx_lut_eval(curve, luma); });
}

plane<uint16_t> words_of(const qz_frame& frame) {
  return pyramid_base<uint16_t>(frame, {frame.width, frame.height});
}

// The levels of a small pyramid reach beyond the size that its frame states.
qz_frame grown_to(qz_frame frame, ruk_size extent) {
  frame.width = std::max(frame.width, extent.width);
  frame.height = std::max(frame.height, extent.height);
  return frame;
}

}  // namespace

qz_lx_algo_status qz_lx_weights_init(qz_lx_luma_weights& out, int frame_count,
                                     const qz_lx_luma_config& config) {
  LX_CHECK(frame_count <= 3, QZ_LX_ALGO_BAD_ARGUMENT, QZ_LX_LUMA_BLEND_ENGINE_CPU,
           "Lumaproc weight initialization: Unsupported number of frames!!!");
  LX_CHECK(frame_count == 3, QZ_LX_ALGO_BAD_ARGUMENT, QZ_LX_LUMA_BLEND_ENGINE_CPU,
           "Currently unsupported number of frames!");
  out.tables[0] = ramp_table(std::min(config.mid_tones_knee_low / 2, 256),
                             std::min(config.mid_tones_knee_high / 2, 256), 0,
                             weight_of(config.highlights_weight));
  out.tables[1] = ramp_table(config.shadows_knee_low, config.shadows_knee_high,
                             weight_of(1 - config.shadows_weight), full_luma_weight);
  return QZ_LX_ALGO_OK;
}

ruk_status single_weight_compute(const qz_frame& in, const qz_lx_lut& table, const qz_frame& out) {
  LX_CHECK(in.format >= qz_frame_format_nv12 && in.format <= qz_frame_format_raw, rukStsBadArgErr,
           QZ_LX_LUMA_BLEND_ENGINE_CPU, "Invalid in frame format.");
  LX_CHECK(out.format == qz_frame_format_raw16, rukStsBadArgErr, QZ_LX_LUMA_BLEND_ENGINE_CPU,
           "Out frame has to be qz_frame_format_raw16.");
  LX_CHECK(in.width == out.width && in.height == out.height, rukStsBadArgErr,
           QZ_LX_LUMA_BLEND_ENGINE_CPU, "Invalid input arguments.");
  const auto look_up = [&](uint8_t luma) { return table.y[luma]; };
  transform_plane(words_of(out), look_up, luma_of(in));
  return rukStsNoErr;
}

ruk_status qz_lx_weights_compute(std::span<const qz_frame, 3> inputs, int levels, int kernel_size,
                                 std::span<const qz_frame, 3> pyramids,
                                 std::span<const qz_frame, 3> weights,
                                 const qz_lx_luma_weights& tables) {
  shared_status built, looked_up;
  for (int i = 0; i < 3; i++) {
    built.report(qz_lx_build_gaussian_pyramid(inputs[i], levels, kernel_size, 0, pyramids[i]));
  }
  const pyramid_kernel kernel(kernel_size);
  const int depth = built.get() == rukStsNoErr && kernel.known ? levels : 1;
  const ruk_size extent = pyramid_extent(luma_of(inputs[0]).size(), depth, kernel.layout);
  const auto whole = [=](const qz_frame& frame) { return grown_to(frame, extent); };

  for (int i = 0; i < 2; i++) {
    looked_up.report(
        single_weight_compute(whole(pyramids[i]), tables.tables[i], whole(weights[i])));
  }
  if (looked_up.get() == rukStsNoErr) {
    const plane<uint16_t> middle = words_of(whole(weights[1]));
    const auto of_bright = [](int32_t raw) { return bright_weight(raw); };
    const auto of_middle = [](int32_t dark, int32_t raw) { return middle_weight(dark, raw); };
    transform_plane(words_of(whole(weights[2])), of_bright, middle);
    transform_plane(middle, of_middle, words_of(weights[0]), middle);
    for (int i = 0; i < 3; i++) {
      qz_lx_log_pgm_frame_16u_p1(3, words_of(weights[i]), 5, {"luma_weight_%d", i});
    }
  }
  return ruk_status(built.get() | looked_up.get());
}

// Motions are estimated on pyramids of the equalised lumas, the two pairs side by side.
#include "hdr/v1_alignment.h"

#include "hdr/alignment_config.h"
#include "registration/multires_pyramid.h"
#include "registration/plane_warp.h"
#include "util/dumps.h"
#include "util/frame_convert.h"
#include "util/planar_image.h"
#include "util/plane_ops.h"

namespace {

owned_frame new_pyramid_frame(const qz_frame& frame, int depth) {
  owned_frame pyramid =
      alloc_pyramid_frame(luma_of(frame).size(), depth, pyramid_layout::three_taps);
  // A dump also shows what lies between the levels.
  if (pyramid && wanted(hdr_dump_inputs)) fill_plane(luma_of(*pyramid), 0);
  return pyramid;
}

void dump_pyramid(const qz_frame& pyramid, int slot) {
  const owned_frame picture = qz_convert_frame(pyramid, qz_frame_format_yuv420);
  if (picture) qz_lx_log_qz_frame(1, {picture.get(), 1}, {"pyramid_%02d", slot + 1});
}

// For the pair whose slots begin at `slot`, with a frame for each of its two pyramids.
ruk_status qz_lx_hdr_multires_and_alignment_host(const hdr_frames& frames, int slot, int depth,
                                                 const owned_frame* pyramids,
                                                 exposure_pairs& pairs) {
  const qz_frame sides[2] = {frames[slot], frames[hdr_reference]};
  LX_CHECK(pyramids[0] && pyramids[1], rukStsNoMemErr, QZ_LX_HDR_CPU, "Out of memory");

  shared_status built;
  platform::parallel_each(2, [&](int i) {
    built.report(qz_lx_build_multires_pyramid(&sides[i], &pairs.histograms[slot + i], depth,
                                              pyramids[i].get()));
  });
  LX_CHECK(built.get() == rukStsNoErr, built.get(), QZ_LX_HDR_CPU,
           "Error building multiresolution pyramids");
  for (int i = 0; i < 2 && wanted(hdr_dump_inputs); i++) dump_pyramid(*pyramids[i], slot + i);

  const qz_lx_planar_image views[2] = {*qz_lx_planar_image_from_frame(*pyramids[0]),
                                       *qz_lx_planar_image_from_frame(*pyramids[1])};
  pairs.configs[slot].ref_pyramid = 1;  // counted within the pair
  const int status = qz_lx_estimate_alignment(views, {&pairs.depths[slot], 2},
                                              {&pairs.configs[slot], 2}, {&pairs.motions[slot], 2});
  LX_CHECK(status == 0, rukStsErr, QZ_LX_HDR_CPU, "Error in alignment estimation");
  return rukStsNoErr;
}

// `room` takes the plane with its borders.
ruk_status warp_plane(plane<const uint8_t> src, ruk_point margin, plane<uint8_t> room,
                      const qz_lx_motion& motion, plane<uint8_t> dst) {
  copy_window(src, {-margin.x, -margin.y}, room, mirrored_end());
  return qz_lx_warp_plane_tiles(room, margin, dst, motion);
}

}  // namespace

bool measure_exposures(const hdr_frames& post_views, exposure_pairs& pairs) {
  std::atomic<bool> measured = true;
  platform::parallel_each(hdr_frame_count, [&](int k) {
    if (qz_lx_compute_histogram(luma_of(post_views[k]), pairs.histograms[k]) == 0) {
      qz_lx_hist256_cdf_lut(pairs.histograms[k]);
    } else {
      measured = false;
    }
  });
  return measured;
}

bool configure_alignment(ruk_size size, exposure_pairs& pairs) {
  const std::span<qz_lx_me_config> configs(pairs.configs.data(), hdr_frame_count);
  qz_lx_hdr_alignment_config(size.width, size.height, configs);
  if (qz_lx_alignment_pyramid_depths(configs, pairs.depths) != 0) return false;

  for (int k = 0; k < hdr_frame_count; k++) {
    qz_lx_me_config& config = configs[k];
    if (!config.enabled) continue;
    qz_lx_hist256& own = pairs.histograms[k];
    qz_lx_hist256& partner = pairs.histograms[config.ref_pyramid];
    partner = pairs.histograms[hdr_reference];
    pairs.configs[config.ref_pyramid] = configs[hdr_reference];
    if (config.sampling == QZ_LX_ME_GRID) continue;
    // What one frame of the pair cannot tell apart must be flat in the other too.
    const auto [low, high] =
        qz_lx_hist256_clip_tails(own.bins, partner.bins, config.ref_low, config.ref_high);
    config.sample_low = low;
    config.sample_high = high;
    qz_lx_hist256_cdf_lut(own);
    qz_lx_hist256_cdf_lut(partner);
  }
  return true;
}

ruk_status estimate_motions(const hdr_frames& frames, exposure_pairs& pairs) {
  const int depth =
      std::ranges::max(pairs.configs, {}, &qz_lx_me_config::sample_levels).sample_levels;
  // All are taken here: the heap keeps what a worker took for that worker, and the later stages
  // could not have it.
  owned_frame pyramids[exposure_pairs::slot_count];
  for (owned_frame& pyramid : pyramids) pyramid = new_pyramid_frame(frames[hdr_reference], depth);
  shared_status status;
  platform::parallel_each(pairs.slot_count / 2, [&](int pair) {
    const int slot = 2 * pair;
    status.report(
        qz_lx_hdr_multires_and_alignment_host(frames, slot, depth, &pyramids[slot], pairs));
  });
  return status.get();
}

ruk_status warp_onto_reference(yuv_planes<const uint8_t> picture, const qz_lx_motion& motion,
                               yuv_planes<uint8_t> aligned) {
  const auto [padded, margin] = qz_lx_warp_margins(picture.y.width, picture.y.height);
  const owned_plane<uint8_t> room(padded);
  LX_CHECK(room, rukStsNoMemErr, QZ_LX_HDR_CPU.as(""), "Out of memory!");
  LX_CHECK_KIT(warp_plane(picture.y, margin, room, motion, aligned.y), QZ_LX_HDR_CPU.as(""));

  const ruk_size half = {padded.width / 2, padded.height / 2};
  const ruk_point half_margin = {margin.x / 2, margin.y / 2};
  shared_status status;
  platform::parallel_each(2, [&](int i) {
    const plane<uint8_t> own_room = room.region(0, i * half.height, half.width, half.height);
    status.report(
        warp_plane(picture[1 + i], half_margin, own_room, motion.scaled(0.5), aligned[1 + i]));
  });
  return status.get();
}

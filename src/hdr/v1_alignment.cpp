// Motions are estimated on pyramids of the equalised lumas, the two pairs side by side.
#include "hdr/v1_alignment.h"

#include "registration/multires_pyramid.h"
#include "registration/plane_warp.h"
#include "util/dumps.h"
#include "util/frame_convert.h"
#include "util/plane_ops.h"

namespace {

owned_frame new_pyramid_frame(const qz_frame& frame, int depth) {
  owned_frame pyramid =
      alloc_pyramid_frame(luma_of(frame).size(), depth, pyramid_layout::three_taps);
  // A dump also shows what lies between the levels.
  if (pyramid && wanted(hdr_dump_inputs)) fill_plane(luma_of(*pyramid), 0);
  return pyramid;
}

// `index` is that of the pair.
ruk_status qz_lx_hdr_multires_and_alignment_host(const hdr_frames& frames, int index,
                                                 exposure_pair& pair) {
  // The other frame comes first and the reference second. The histograms of the pair and the
  // arguments of estimate_motion below keep that order, so it cannot change in one place alone.
  const qz_frame partners[] = {frames[other_frames[index]], frames[hdr_reference]};
  const int depth = pair.config.search_levels;
  const owned_frame pyramids[] = {new_pyramid_frame(partners[0], depth),
                                  new_pyramid_frame(partners[1], depth)};
  LX_CHECK(pyramids[0] && pyramids[1], rukStsNoMemErr, QZ_LX_HDR_CPU, "Out of memory");

  // Each of the two builds reports from its own thread, so the status is read only after both are
  // done.
  shared_status built;
  platform::parallel_each(2, [&](int i) {
    built.report(
        qz_lx_build_multires_pyramid(&partners[i], &pair.histograms[i], depth, pyramids[i].get()));
  });
  LX_CHECK(built.get() == rukStsNoErr, built.get(), QZ_LX_HDR_CPU,
           "Error building multiresolution pyramids");
  // The pictures are numbered through both pairs: pair 0 writes 1 and 2, pair 1 writes 3 and 4.
  for (int i = 0; i < 2 && wanted(hdr_dump_inputs); i++) {
    const owned_frame picture = qz_convert_frame(*pyramids[i], qz_frame_format_yuv420);
    if (picture) qz_lx_log_qz_frame(1, {picture.get(), 1}, {"pyramid_%02d", 2 * index + i + 1});
  }
  // Only a lack of memory counts as a failure here. A pair without a motion is logged and keeps
  // its flag `left_out`, and warp() in the composition then puts the reference in its place.
  const qz_lx_me_result result = estimate_motion(*pyramids[0], *pyramids[1], pair);
  if (pair.left_out) LX_LOG(ERROR, QZ_LX_HDR_CPU, "Error in alignment estimation");
  return result == QZ_LX_ME_NO_MEMORY ? rukStsNoMemErr : rukStsNoErr;
}

// `room` takes the plane with its borders.
ruk_status warp_plane(plane<const uint8_t> src, ruk_point margin, plane<uint8_t> room,
                      const qz_lx_motion& motion, plane<uint8_t> dst) {
  // The window starts at minus the margin, so the picture lies at `margin` within the room, with
  // its mirror image around it. The warp can then read beyond the sides of the picture.
  copy_window(src, {-margin.x, -margin.y}, room, mirrored_end());
  return qz_lx_warp_plane_tiles(room, margin, dst, motion);
}

}  // namespace

ruk_status estimate_motions(const hdr_frames& frames, exposure_pairs& pairs) {
  shared_status status;
  platform::parallel_each(hdr_pair_count, [&](int i) {
    status.report(qz_lx_hdr_multires_and_alignment_host(frames, i, pairs[i]));
  });
  return status.get();
}

ruk_status warp_onto_reference(yuv_planes<const uint8_t> picture, const qz_lx_motion& motion,
                               yuv_planes<uint8_t> aligned) {
  const auto [padded, margin] = qz_lx_warp_margins(picture.y.width, picture.y.height);
  // The room is made for the luma and used again for both chroma planes, so the luma must be
  // warped before they start.
  const owned_plane<uint8_t> room(padded);
  LX_CHECK(room, rukStsNoMemErr, QZ_LX_HDR_CPU.as(""), "Out of memory!");
  LX_CHECK_KIT(warp_plane(picture.y, margin, room, motion, aligned.y), QZ_LX_HDR_CPU.as(""));

  // Each chroma plane needs half the width and half the height. With a room of 1000 x 800 they
  // take 500 x 400 each, one from row 0 and one from row 400, so the two threads never share a
  // byte.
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

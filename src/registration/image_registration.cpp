// Registration builds pyramids, estimates motions and warps. Only the warp needs planar chroma, and
// gets it in planes of its own, so that no frame is ever seen in another format than its own.
#include "registration/image_registration.h"

#include <algorithm>

#include "base/status.h"
#include "registration/motion_estimator.h"
#include "registration/multires_pyramid.h"
#include "registration/plane_warp.h"
#include "util/frame.h"
#include "util/plane_ops.h"

namespace {

constexpr log_source entry = QZ_LX_LOGGER.as("qz_lx_image_registration");

bool is_nv12(const qz_frame& frame) { return frame.format == qz_frame_format_nv12; }

bool fits_its_buffer(const qz_frame& frame) {
  return qz_frame_alloc_container(frame.width, frame.height, frame.stride, frame.data, frame.size,
                                  qz_frame_format_yuv420)
      .has_value();
}

qz_lx_err check_frames(std::span<const qz_frame> frames, ruk_size size) {
  for (int i = 0; i < std::ssize(frames); i++) {
    const qz_frame& frame = frames[i];
    LX_CHECK(is_nv12(frame) || frame.format == qz_frame_format_yuv420, QZ_LX_ERR_BAD_ARGUMENT,
             entry, "Input frame format not supported!");
    LX_CHECK(frame.width >= size.width && frame.height >= size.height, QZ_LX_ERR_BAD_ARGUMENT,
             entry, "Frame (%d) does not match the base frame.", i);
    LX_CHECK(fits_its_buffer(frame), QZ_LX_ERR_NO_MEMORY, entry,
             "Failed to allocate input (%d). frame container.", i);
  }
  return QZ_LX_ERR_NONE;
}

// None if it was not found or exceeds the margins.
std::optional<qz_lx_motion> motion_between(const multires_pyramid& base,
                                           const multires_pyramid& other) {
  const qz_lx_me_config config = {.sample_levels = base.depth, .search_levels = base.depth};
  qz_lx_motion motion;
  const qz_lx_me_result result = qz_lx_estimate_frame_motion(base, other, config, motion);
  if (result == QZ_LX_ME_NO_MEMORY) LX_LOG(ERROR, entry, "Out of memory");
  if (result != QZ_LX_ME_FOUND) return {};
  if (qz_lx_motion_exceeds_margins(base[0].width, base[0].height, motion)) return {};
  return motion;
}

// Finds the motions that a warp can undo. False if there was no memory for the pyramids.
bool find_motions(std::span<const qz_frame> frames, int base, ruk_size size,
                  std::optional<qz_lx_motion>* motions) {
  const int count = int(frames.size());
  // The kit makes no pyramid of one level.
  const int depth = std::max(search_depth(size), 2);
  const std::unique_ptr<multires_pyramid[]> pyramids(new (std::nothrow) multires_pyramid[count]);
  if (!pyramids) return false;

  stopwatch watch;
  for (int i = 0; i < count; i++) {
    pyramids[i] = {luma_of(frames[i]).region(0, 0, size.width, size.height), depth};
    if (!pyramids[i]) return false;
  }
  watch.lap("Multires        ", 0);

  platform::parallel_each(count, [&](int i) {
    if (i != base) motions[i] = motion_between(pyramids[base], pyramids[i]);
  });
  watch.lap("AlignEst        ", 1);
  return true;
}

// The planes of a picture that has `luma`, and U and V side by side at the top of `chroma`.
yuv_planes<uint8_t> picture_of(plane<uint8_t> luma, plane<uint8_t> chroma) {
  const int width = luma.width / 2;
  const int height = luma.height / 2;
  return {luma, chroma.region(0, 0, width, height), chroma.region(width, 0, width, height)};
}

plane<uint8_t> chroma_pairs_within(const qz_frame& frame, ruk_size size) {
  return chroma_pairs_of(frame).region(0, 0, size.width / 2 * 2, size.height / 2);
}

// The top left of a frame as three planes. The chroma of an NV12 frame is split into `spare`.
yuv_planes<const uint8_t> read_picture(const qz_frame& frame, ruk_size size, plane<uint8_t> spare) {
  const ruk_rect part = {0, 0, size.width, size.height};
  if (!is_nv12(frame)) return planes_of(frame).region(part);
  const yuv_planes picture = picture_of(luma_of(frame).region(part), spare);
  split_chroma(chroma_pairs_within(frame, size), picture.u, picture.v);
  return picture;
}

void write_picture(yuv_planes<const uint8_t> picture, const qz_frame& frame) {
  copy_plane(picture.y, luma_of(frame));
  if (is_nv12(frame)) {
    return merge_chroma(picture.u, picture.v, chroma_pairs_within(frame, picture.y.size()));
  }
  copy_plane(picture.u, planes_of(frame).u);
  copy_plane(picture.v, planes_of(frame).v);
}

// Warps frame after frame through one work picture; the workers share the tiles of each.
class frame_warper {
 public:
  explicit frame_warper(ruk_size size) : size(size) {}

  // Takes what reading this frame needs.
  bool prepare_for(const qz_frame& frame) {
    if (is_nv12(frame) && !split) split = {size.width, (size.height + 1) / 2};
    return !is_nv12(frame) || split;
  }

  // A failure leaves the frame as it was.
  bool warp(const qz_frame& frame, const qz_lx_motion& motion) {
    if (!work) work = {size.width, size.height + size.height / 2};
    if (!work) return false;
    const yuv_planes warped =
        picture_of(work.band(0, size.height), work.band(size.height, work.height));
    if (warp_picture(read_picture(frame, size, split), warped, motion) < 0) return false;
    write_picture(warped, frame);
    return true;
  }

 private:
  ruk_size size;
  owned_plane<uint8_t> split, work;
};

}  // namespace

qz_lx_err qz_lx_image_registration(int base, std::span<const qz_frame> frames,
                                   std::span<int32_t> flags) {
  const int count = int(frames.size());
  const ruk_size size = luma_of(frames[base]).size();
  for (int i = 0; i < count; i++) flags[i] = i != base;
  if (const qz_lx_err status = check_frames(frames, size)) return status;
  frame_warper warper(size);
  for (int i = 0; i < count; i++) {
    LX_CHECK(warper.prepare_for(frames[i]), QZ_LX_ERR_INTERNAL, entry,
             "Failed to convert (%d). input frame format to YUV420.", i);
  }
  const std::unique_ptr<std::optional<qz_lx_motion>[]> motions(
      new (std::nothrow) std::optional<qz_lx_motion>[count]);
  LX_CHECK(motions && find_motions(frames, base, size, motions.get()), QZ_LX_ERR_NO_MEMORY, entry,
           "Out of memory");

  stopwatch watch;
  std::optional<uint32_t> failed;  // a bit for each of the first 32 frames
  for (int i = 0; i < count; i++) {
    if (!motions[i]) continue;
    flags[i] = !warper.warp(frames[i], *motions[i]);
    if (flags[i]) failed = failed.value_or(0) | (i < 32 ? 1u << i : 0);
  }
  watch.lap("Warping        ", 2);
  LX_CHECK(!failed, QZ_LX_ERR_INTERNAL, entry, "Image registration failed for frame(s) 0x%02x.",
           *failed);
  return QZ_LX_ERR_NONE;
}

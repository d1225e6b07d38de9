// Float images, made and converted band by band.
#include "util/float_image.h"

#include "util/float_image_loops.h"
#include "util/frame.h"
#include "util/plane_ops.h"

namespace {

// Makes float images, copies them and converts them from and to frames. Both conversions make the
// same checks and then call convert_rows, which finds the planes by the frame's format; the
// direction lies only in the two row functions it is given. Rows are independent of each other and
// run in parallel. An image without planes passes the checks if its size matches, and nothing is
// converted.
bool is_convertible(const qz_frame& frame) {
  return frame.format == qz_frame_format_nv12 || frame.format == qz_frame_format_yuv420 ||
         frame.format == qz_frame_format_raw;
}

// An image that was made without chroma has no luma either, and is as good as none.
bool exists(const ovz_yuv_image* image) { return image && (image->y.data || image->y.empty()); }

// Runs single(bytes, floats, count) on the rows of the frame's own planes, and paired(pairs, u, v,
// count) on those of interleaved chroma.
template <class Single, class Paired>
void convert_rows(const qz_frame& frame, yuv_planes<float> image, Single single, Paired paired) {
  if (!image.y.data) return;
  const auto convert_plane = [=](plane<uint8_t> bytes, plane<float> floats) {
    // The size comes from the floats, so of a larger chroma in the frame only the top left part is
    // used.
    parallel_rows(floats.size(), [=](int y) { single(bytes[y], floats[y], floats.width); });
  };
  convert_plane(luma_of(frame), image.y);
  // A raw frame takes neither branch, and the image's chroma keeps its values.
  if (frame.format == qz_frame_format_yuv420) {
    convert_plane(planes_of(frame).u, image.u);
    convert_plane(planes_of(frame).v, image.v);
  } else if (frame.format == qz_frame_format_nv12) {
    // One row of pairs serves the same row of both u and v, so the two must have one size.
    const plane<uint8_t> pairs = chroma_pairs_of(frame);
    parallel_rows(image.u.size(),
                  [=](int y) { paired(pairs[y], image.u[y], image.v[y], image.u.width); });
  }
}

}  // namespace

std::optional<ovz_yuv_image> qz_lx_ovz_yuv_image_alloc(int32_t width, int32_t height,
                                                       int32_t c_width, int32_t c_height) {
  const plane<float> chroma = {nullptr, 0, c_width, c_height};
  ovz_yuv_image image = {{{nullptr, 0, width, height}, chroma, chroma}, {}};
  // The sizes are kept with null planes, which callers can tell from the empty result for a lack
  // of memory.
  if (image.y.empty() || chroma.empty()) return image;
  owned_array<float>* memory = image.memory;
  for (plane<float>* const samples : {&image.y, &image.u, &image.v}) {
    *memory = new_array<float>(int64_t(samples->width) * samples->height);
    // Takes the pointer of the current owner, then moves on to the next of the three.
    samples->data = memory++->get();
    // What was allocated for earlier planes is released with `image`.
    if (!samples->data) return {};
    // Steps are in bytes: 5 floats make 20.
    samples->step = samples->width * int(sizeof(float));
    fill_plane(*samples, 0);
  }
  return image;
}

qz_lx_algo_status qz_lx_ovz_yuv_image_copy(const ovz_yuv_image& src, ovz_yuv_image& dst) {
  // Testing the luma is enough for images made above, which have all three planes or none.
  if (!src.y.data || !dst.y.data) return QZ_LX_ALGO_BAD_ARGUMENT;
  for (int channel = 0; channel < 3; channel++) copy_plane(src[channel], dst[channel]);
  return QZ_LX_ALGO_OK;
}

qz_lx_err qz_lx_convert_qz_frame_to_ovz_yuv_image(const qz_frame* frame, ovz_yuv_image* image) {
  constexpr qz_lx_err refused = QZ_LX_ERR_BAD_ARGUMENT;
  LX_CHECK(frame, refused, QZ_RQN_CONVERTER, "Pointer to input qz_frame is NULL");
  LX_CHECK(exists(image), refused, QZ_RQN_CONVERTER, "Pointer to output ovz_yuv_image is NULL");
  // Only the luma is compared; that the frame has enough chroma is up to the caller.
  LX_CHECK(have_one_size(*frame, image->y), refused, QZ_RQN_CONVERTER,
           "Input and output image should be of equal dimensions.");
  LX_CHECK(is_convertible(*frame), refused, QZ_RQN_CONVERTER, "Input frame format not supported");
  convert_rows(*frame, *image, row_to_floats, pairs_to_floats);
  return QZ_LX_ERR_NONE;
}

// The frame is const, but its pixels are written: const covers the record, not the memory it
// points to.
qz_lx_err qz_lx_convert_ovz_yuv_image_to_qz_frame(const ovz_yuv_image* image,
                                                  const qz_frame* frame) {
  constexpr qz_lx_err refused = QZ_LX_ERR_BAD_ARGUMENT;
  LX_CHECK(exists(image), refused, QZ_RQN_CONVERTER, "Pointer to input ovz_yuv_image is NULL");
  LX_CHECK(frame, refused, QZ_RQN_CONVERTER, "Pointer to output qz_frame is NULL");
  LX_CHECK(have_one_size(*frame, image->y), refused, QZ_RQN_CONVERTER,
           "Input and output image should be of equal dimensions.");
  LX_CHECK(is_convertible(*frame), refused, QZ_RQN_CONVERTER, "Output frame format not supported");
  convert_rows(*frame, *image, row_from_floats, pairs_from_floats);
  return QZ_LX_ERR_NONE;
}

// Frames: where their planes lie, and frames with a buffer of their own or over another's.
#pragma once

#include <optional>

#include "base/context.h"
#include "base/owned.h"
#include "lx.h"
#include "util/plane.h"

// Whether a record from outside describes at least one pixel, and a buffer that has room for all.
bool holds_its_pixels(const qz_frame& frame);

// Whether there are pixels, and each sample of 4:2:0 chroma has four of them.
inline bool has_even_sides(const qz_frame& frame) {
  return frame.width > 0 && frame.height > 0 && frame.width % 2 == 0 && frame.height % 2 == 0;
}

// How many squares with sides of so many pixels cover a frame.
inline ruk_size grid_of(const qz_frame& frame, int side) {
  return {(frame.width + side - 1) / side, (frame.height + side - 1) / side};
}

// The first plane of a frame of 8-bit samples.
plane<uint8_t> luma_of(const qz_frame& frame);

// The bytes of a frame that lie in rows of its full stride: of yuv420 and yuv420_16 the luma, of
// any other format all planes. Empty for an unknown one.
plane<uint8_t> full_rows_of(const qz_frame& frame);

// The second plane of an NV12 frame. Its width counts bytes, two for each pair of U and V.
plane<uint8_t> chroma_pairs_of(const qz_frame& frame);

// The planes of a frame that is known to be yuv420 or yuv444.
yuv_planes<uint8_t> planes_of(const qz_frame& frame);

// The same for any frame: none if it has another format.
std::optional<yuv_planes<uint8_t>> qz_frame_get_planes(const qz_frame& frame);

// The record of the same bytes, read as yuv420.
inline qz_frame as_planar(qz_frame frame) {
  frame.format = qz_frame_format_yuv420;
  return frame;
}

// A frame that starts on a page, of any content. Null, silently, for a format or size that cannot
// be or without memory.
qz_frame* qz_alloc_frame(int32_t width, int32_t height, int32_t format);
void qz_free_frame(qz_frame* frame);
using owned_frame = owned<qz_frame, qz_free_frame>;

// A frame over the buffer of `source`, with a stride that is a multiple of 32: nv12, yuv420, raw or
// raw16. None if it does not fit.
std::optional<qz_frame> qz_frame_alloc_view(const qz_frame& source, int32_t width, int32_t height,
                                            int32_t format);

// A frame of one of these formats over `len` bytes of the caller; a stride of 0 has one chosen.
// None if it does not fit, unless `data` is null and still to be filled in.
std::optional<qz_frame> qz_frame_alloc_container(int32_t width, int32_t height, int32_t stride,
                                                 void* data, int32_t len, int32_t format);

// The buffer of a frame that the image processing unit can reach.
struct qz_frame_ext {
  int32_t width;
  int32_t rows;
  int32_t stride;
  int32_t reserved;
  int32_t size;
  void* buffer;
};

// An nv12, yuv420 or raw frame in such a buffer, which belongs to the record stored through `out`.
std::optional<qz_frame> qz_alloc_frame_ext(const qz_lx_context* ctx, int32_t width, int32_t height,
                                           int32_t format, qz_frame_ext** out);
void qz_free_frame_ext(const qz_lx_context* ctx, qz_frame_ext* rec);

// One table of the formats gives the strides, the sizes and the rows of all frames.
#include "util/frame.h"

#include "base/page_memory.h"
#include "base/status.h"
#include "kit/core/align.h"

namespace {

// Derives strides, sizes and the places of planes from one table of formats, and with them
// allocates frames, lays frames over existing memory and checks them. New records come from
// describe, which refuses numbers beyond 32 bits; for existing memory, place then attaches the
// data if it is long enough. All planes of a frame share one block with the luma first, and the
// chroma is found from the luma's stride and height. Memory must therefore be filled and read with
// the same stride and height.
struct format_layout {
  int pixel_size;  // bytes in the first plane
  int halves;      // of the height: so many rows of the full stride hold all planes
  bool half_stride_chroma = false;
};

// The format's number is the index, so the order must be that of the numbers. As an example of
// `halves`, an nv12 frame 480 high takes 3 * 480 / 2 = 720 rows.
constexpr format_layout layouts[] = {
    /* nv12 */ {1, 3},
    /* yuv420 */ {1, 3, true},
    /* yuv444 */ {1, 6},
    /* raw */ {1, 2},
    /* rgba32 */ {4, 2},
    /* yuy2 */ {2, 2},
    /* nv12_16 */ {2, 3},
    /* yuv420_16 */ {2, 3, true},
    /* planar16 */ {2, 6},
    /* raw16 */ {2, 2},
    /* yuv444_16 */ {2, 6},
};

bool is_known(int32_t format) { return format >= 0 && format < int(std::size(layouts)); }

bool is_viewable(int32_t format) {
  return format == qz_frame_format_nv12 || format == qz_frame_format_yuv420 ||
         format == qz_frame_format_raw || format == qz_frame_format_raw16;
}

// The least stride with which the rows of every plane lie a multiple of `alignment` apart.
int64_t aligned_stride(int32_t width, const format_layout& layout, int alignment) {
  // Chroma rows of half the stride need twice the alignment. For a width of 130 and an alignment
  // of 64 the stride is 256; 192 would put chroma rows 96 bytes apart, which is no multiple of 64.
  return round_up(int64_t(width) * layout.pixel_size,
                  layout.half_stride_chroma ? 2 * alignment : alignment);
}

// Views and buffers of the unit give planar 4:2:0 two rows for each of its height.
int generous_halves(int32_t format) {
  return format == qz_frame_format_yuv420 ? 4 : layouts[format].halves;
}

// A record without data; none if its numbers do not fit their fields.
std::optional<qz_frame> describe(int32_t width, int32_t height, int32_t format, int64_t stride,
                                 int halves) {
  if (width < 0 || height < 0 || stride < 0 || stride > INT32_MAX) return {};
  // Bounding this product first keeps the next one, up to six times as large, well within 64 bits.
  if (stride * height > INT32_MAX) return {};
  const int64_t size = halves * stride * height / 2;
  if (size > INT32_MAX) return {};
  return qz_frame{nullptr, int32_t(size), width, height, format, int32_t(stride), 0};
}

std::optional<qz_frame> place(std::optional<qz_frame> frame, void* data, int32_t len) {
  // Null data passes with any length and gives a record that only describes a frame. An empty
  // record passes through, so the result of describe needs no test before.
  if (!frame || (data && len < frame->size)) return {};
  frame->data = data;
  return frame;
}

}  // namespace

bool holds_its_pixels(const qz_frame& frame) {
  if (!frame.data || !is_known(frame.format) || frame.width <= 0 || frame.height <= 0) return false;
  const format_layout& layout = layouts[frame.format];
  // Compared in 64 bits, as a width times 4 may exceed 32.
  if (frame.stride < int64_t(frame.width) * layout.pixel_size) return false;
  const auto needed =
      describe(frame.width, frame.height, frame.format, frame.stride, layout.halves);
  return needed && needed->size <= frame.size;
}

plane<uint8_t> luma_of(const qz_frame& frame) {
  return {static_cast<uint8_t*>(frame.data), frame.stride, frame.width, frame.height};
}

plane<uint8_t> full_rows_of(const qz_frame& frame) {
  if (!is_known(frame.format)) return {};
  const auto [pixel_size, halves, half_stride_chroma] = layouts[frame.format];
  // Where chroma rows have half the stride, only the luma consists of full rows. For nv12 the
  // region goes on below the luma, over the pairs.
  const int rows = half_stride_chroma ? frame.height : int(int64_t(halves) * frame.height / 2);
  return luma_of(frame).region(0, 0, pixel_size * frame.width, rows);
}

plane<uint8_t> chroma_pairs_of(const qz_frame& frame) {
  // The pairs start right below the luma and keep its stride. An odd width of 5 leaves 4 bytes,
  // which are two pairs.
  return luma_of(frame).region(0, frame.height, frame.width / 2 * 2, frame.height / 2);
}

// Any format but yuv444 is treated as planar 4:2:0 with 8-bit samples, so callers have to test the
// format first.
yuv_planes<uint8_t> planes_of(const qz_frame& frame) {
  const plane<uint8_t> y = luma_of(frame);
  const int64_t luma_size = int64_t(y.height) * y.step;
  if (frame.format == qz_frame_format_yuv444) {
    const auto full = [&](int64_t offset) {
      return plane{y.data + offset, y.step, y.width, y.height};
    };
    return {y, full(luma_size), full(2 * luma_size)};
  }
  const auto half = [&](int64_t offset) {
    return plane{y.data + offset, y.step / 2, y.width / 2, y.height / 2};
  };
  // U takes a quarter of the luma's size. With a stride of 64 and 4 rows the luma has 256 bytes, U
  // starts at 256 and V at 320.
  return {y, half(luma_size), half(5 * luma_size / 4)};
}

std::optional<yuv_planes<uint8_t>> qz_frame_get_planes(const qz_frame& frame) {
  if (frame.format != qz_frame_format_yuv420 && frame.format != qz_frame_format_yuv444) return {};
  return planes_of(frame);
}

qz_frame* qz_alloc_frame(int32_t width, int32_t height, int32_t format) {
  if (!is_known(format) || width <= 0) return nullptr;
  const format_layout& layout = layouts[format];
  std::optional<qz_frame> frame =
      describe(width, height, format, aligned_stride(width, layout, 64), layout.halves);
  if (!frame) return nullptr;
  // Rounded up: with an odd height of 3, nv12 needs 4.5 rows and gets 5.
  const int rows = (layout.halves * height + 1) / 2;
  qz_lx_alloc_plane(&frame->data, frame->stride, rows, 1, &frame->stride);
  if (!frame->data) return nullptr;
  qz_frame* const record = new (std::nothrow) qz_frame(*frame);
  // Without a record nobody could free the plane later.
  if (!record) qz_lx_free_plane(frame->data);
  return record;
}

void qz_free_frame(qz_frame* frame) {
  if (frame) qz_lx_free_plane(frame->data);
  delete frame;
}

std::optional<qz_frame> qz_frame_alloc_view(const qz_frame& source, int32_t width, int32_t height,
                                            int32_t format) {
  if (!is_viewable(format)) return {};
  const int64_t stride = round_up(int64_t(width) * layouts[format].pixel_size, 32);
  // The view shares the memory of `source` and must not outlive it. It is refused if it needs more
  // than source.size.
  return place(describe(width, height, format, stride, generous_halves(format)), source.data,
               source.size);
}

std::optional<qz_frame> qz_frame_alloc_container(int32_t width, int32_t height, int32_t stride,
                                                 void* data, int32_t len, int32_t format) {
  LX_CHECK(is_viewable(format), std::nullopt, QZ_LX_FRAME, "Invalid input args.");
  const format_layout& layout = layouts[format];
  // A stride of 0 asks for the least aligned one; any other is used as given.
  const int64_t chosen = stride != 0 ? stride : aligned_stride(width, layout, 32);
  return place(describe(width, height, format, chosen, layout.halves), data, len);
}

std::optional<qz_frame> qz_alloc_frame_ext(const qz_lx_context* ctx, int32_t width, int32_t height,
                                           int32_t format, qz_frame_ext** out) {
  LX_CHECK(ctx, std::nullopt, QZ_LX_FRAME, "LX context not set");
  LX_CHECK(out, std::nullopt, QZ_LX_FRAME, "LX frame pointer is NULL");
  *out = nullptr;
  // The stride below counts one byte per pixel, which would be too short for raw16.
  if (!is_viewable(format) || format == qz_frame_format_raw16) return {};
  const int halves = generous_halves(format);
  std::optional<qz_frame> frame = describe(width, height, format, round_up(width, 64), halves);
  std::unique_ptr<qz_frame_ext> record = new_record<qz_frame_ext>();
  LX_CHECK(frame && frame->size > 0 && record, std::nullopt, QZ_LX_FRAME, "Out of memory!");

  const int32_t rows = halves * height / 2;
  // Cuts the size to whole rows: nv12 of height 5 has 7.5 rows by describe and 7 here, so that the
  // record's rows and size agree.
  frame->size = rows * frame->stride;
  qz_lx_alloc_buffer(ctx, &frame->data, frame->size);
  LX_CHECK(frame->data, std::nullopt, QZ_LX_FRAME, "Out of memory!");
  *record = {width, rows, frame->stride, 0, frame->size, frame->data};
  *out = record.release();
  // The frame and the record in `out` point to one buffer, which is released by passing the record
  // to qz_free_frame_ext.
  return frame;
}

void qz_free_frame_ext(const qz_lx_context* ctx, qz_frame_ext* rec) {
  LX_CHECK(ctx, , QZ_LX_FRAME, "LX context not set");
  LX_CHECK(rec, , QZ_LX_FRAME, "LX frame pointer is NULL");
  // The buffer goes first, because its address and size are in the record.
  qz_lx_free_buffer(ctx, rec->buffer, rec->size);
  delete rec;
}

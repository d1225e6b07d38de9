// Frames copied and converted plane by plane, and 4:2:0 chroma rearranged where it lies.
#include "util/frame_convert.h"

#include <cassert>

#include "base/status.h"
#include "kit/stat/color.h"
#include "util/color_layouts.h"
#include "util/plane_loops.h"
#include "util/plane_ops.h"

namespace {

// False where there is nothing to copy or nowhere to put it.
bool try_copy(plane<const uint8_t> src, plane<uint8_t> dst) {
  if (!src.data || !dst.data || src.empty()) return false;
  copy_plane(src, dst);
  return true;
}

bool is_copied(int32_t format) {
  return (format >= qz_frame_format_nv12 && format <= qz_frame_format_yuy2) ||
         format == qz_frame_format_raw16 || format == qz_frame_format_yuv444_16;
}

bool copy_pixels(const qz_frame& src, const qz_frame& dst) {
  if (!try_copy(full_rows_of(src), luma_of(dst))) return false;
  if (src.format != qz_frame_format_yuv420) return true;
  const yuv_planes from = planes_of(src);
  const yuv_planes to = planes_of(dst);
  return try_copy(from.u, to.u) && try_copy(from.v, to.v);
}

// Copies samples that lie SrcPitch bytes apart to places DstPitch bytes apart.
template <int SrcPitch, int DstPitch>
void copy_spaced(plane<const uint8_t> src, plane<uint8_t> dst) {
  parallel_rows(src.size(), [=](int y) {
    const uint8_t* const from = src[y];
    uint8_t* const to = dst[y];
    for (ptrdiff_t x = 0, width = src.width; x < width; x++) to[x * DstPitch] = from[x * SrcPitch];
  });
}

// A part of a channel of an NV12 frame, from its first byte. Its width counts samples.
plane<uint8_t> nv12_channel(const qz_frame& frame, int channel, ruk_size size) {
  if (channel == 0) return luma_of(frame).region(0, 0, size.width, size.height);
  return chroma_pairs_of(frame).region(channel - 1, 0, size.width, size.height);
}

// In place, chroma passes through a form in which every row of pairs has become a row of U and a
// row of V, half a stride each. From there only whole rows move, and one spare row is enough.
class half_rows {
 public:
  explicit half_rows(const qz_frame& frame) : pairs(chroma_pairs_of(frame)) {
    v = planes_of(as_planar(frame)).v;
    rows = {pairs.data, v.step, v.width, 2 * v.height};
  }

  // Gives each row the content of row source(index), cycle by cycle.
  template <class Source>
  void permute(Source source, uint8_t* spare) const {
    for (int start = 0; start < rows.height; start++) {
      int lower = source(start);
      while (lower > start) lower = source(lower);
      if (lower < start) continue;  // this cycle began there
      std::memcpy(spare, rows[start], rows.width);
      int row = start;
      for (; source(row) != start; row = source(row)) {
        std::memcpy(rows[row], rows[source(row)], rows.width);
      }
      std::memcpy(rows[row], spare, rows.width);
    }
  }

  // With an odd stride or height, the V plane begins some bytes behind the end of the U plane.
  void move_v(const uint8_t* from, uint8_t* to) const {
    if (from != to) std::memmove(to, from, size_t(v.height) * v.step);
  }

  plane<uint8_t> pairs;
  plane<uint8_t> rows;
  plane<uint8_t> v;
};

// Between nv12 and yuv420, either way.
int convert_420(const qz_frame& src, const qz_frame& dst) {
  const bool splits = src.format == qz_frame_format_nv12;
  const log_source source =
      QZ_LX_FRAME.as(splits ? "convert_nv12_to_yuv420" : "convert_yuv420_to_nv12");
  LX_CHECK(src.data && dst.data && have_one_size(src, dst), -1, source, "Invalid input arguments.");
  if (src.data == dst.data) {
    const owned_array<uint8_t> spare_row = new_array<uint8_t>(src.width);
    LX_CHECK(spare_row, -1, source, "Out of memory");
    (splits ? split_chroma_in_place : merge_chroma_in_place)(src, spare_row.get());
    return 0;
  }
  LX_CHECK(try_copy(luma_of(src), luma_of(dst)), -1, source, "Failed to copy luma plain.");
  if (splits) {
    split_chroma(chroma_pairs_of(src), planes_of(dst).u, planes_of(dst).v);
  } else {
    merge_chroma(planes_of(src).u, planes_of(src).v, chroma_pairs_of(dst));
  }
  return 0;
}

bool convert_444_to_420(const qz_frame& src, const qz_frame& dst) {
  const yuv_planes from = planes_of(src);
  const yuv_planes to = planes_of(dst);
  if (!try_copy(from.y, to.y)) return false;
  average_blocks(from.u, to.u);
  average_blocks(from.v, to.v);
  return true;
}

color_view yuv_view_of(const qz_frame& frame) {
  const auto [y, u, v] = planes_of(frame);
  return {colors::yuv, {y, u, v}};
}

constexpr int64_t from_to(int32_t from, int32_t to) { return int64_t(from) << 32 | uint32_t(to); }

// The kit converts whole blocks of 2 x 2 pixels. An odd last column or row has its luma copied, and
// the byte behind the last pair of U and V, which whole rows carry along, is grey.
bool unpack_422(plane<const uint8_t> from, plane<uint8_t> to) {
  const ruk_status status = ruk_ycbcr422_to_ycbcr420_8u_c2p2(from.data, from.step, to.data, to.step,
                                                             to[to.height], to.step, from.size());
  if (status < 0) return false;
  for (int y = 0; y < from.height; y++) {
    const int converted = y < from.height / 2 * 2 ? from.width / 2 * 2 : 0;
    for (int x = converted; x < from.width; x++) to[y][x] = from[y][2 * x];
  }
  if (from.width % 2 != 0) {
    fill_plane(to.region(from.width - 1, to.height, 1, from.height / 2), 128);
  }
  return true;
}

// All other pairs of formats.
bool convert_pixels(const qz_frame& src, const qz_frame& dst) {
  const plane<uint8_t> from = luma_of(src);
  const plane<uint8_t> to = luma_of(dst);
  switch (from_to(src.format, dst.format)) {
    case from_to(qz_frame_format_nv12, qz_frame_format_nv12):
    case from_to(qz_frame_format_yuv420, qz_frame_format_yuv420):
    case from_to(qz_frame_format_yuv444, qz_frame_format_yuv444):
      return copy_pixels(src, dst);
    case from_to(qz_frame_format_raw, qz_frame_format_nv12):
    case from_to(qz_frame_format_raw, qz_frame_format_yuv420):
      std::memset(dst.data, 0, dst.size);
      return try_copy(from, to);
    case from_to(qz_frame_format_yuv444, qz_frame_format_yuv420):
      return convert_444_to_420(src, dst);
    case from_to(qz_frame_format_yuv420, qz_frame_format_yuv444):
      convert_colors(yuv_view_of(src), yuv_view_of(dst));
      return true;
    case from_to(qz_frame_format_rgba32, qz_frame_format_yuv444):
      convert_colors({colors::packed_bgra, {from}}, yuv_view_of(dst));
      return true;
    case from_to(qz_frame_format_yuv444, qz_frame_format_rgba32):
      convert_colors(yuv_view_of(src), {colors::packed_rgba, {to}});
      return true;
    case from_to(qz_frame_format_yuy2, qz_frame_format_nv12):
      return unpack_422(from, to);
    case from_to(qz_frame_format_nv12, qz_frame_format_yuy2):
      return ruk_ycbcr420_to_ycbcr422_8u_p2c2(from.data, from.step, from[from.height], from.step,
                                              to.data, to.step, from.size()) >= 0;
    default:
      return false;
  }
}

}  // namespace

int qz_copy_frame(const qz_frame* src, const qz_frame* dst) {
  LX_CHECK(src, -1, QZ_LX_FRAME, "Input frame is NULL.");
  LX_CHECK(dst, -1, QZ_LX_FRAME, "Output frame is NULL.");
  LX_CHECK(src->format == dst->format, -1, QZ_LX_FRAME,
           "Frame format of the both frames should be the same.");
  LX_CHECK(src->width == dst->width, -1, QZ_LX_FRAME,
           "Width of the both frames should be the same.");
  LX_CHECK(src->height == dst->height, -1, QZ_LX_FRAME,
           "Height of the both frames should be the same.");
  LX_CHECK(is_copied(src->format), -1, QZ_LX_FRAME, "Unsupported frame format (%d)!", src->format);
  LX_CHECK(copy_pixels(*src, *dst), -1, QZ_LX_FRAME, "Failed to copy image plane.");
  return 0;
}

int qz_copy_nv12_channel(const qz_frame* src, plane<uint8_t> dst, int channel) {
  LX_CHECK(src, -1, QZ_LX_FRAME, "Input frame is NULL.");
  LX_CHECK(src->format == qz_frame_format_nv12, -1, QZ_LX_FRAME, "Incorrect frame format.");
  LX_CHECK(dst.data, -1, QZ_LX_FRAME, "Ouput plane is NULL.");
  LX_CHECK(channel >= 0 && channel <= 2, -1, QZ_LX_FRAME, "Invalid YUV channel.");
  const plane<uint8_t> samples = nv12_channel(*src, channel, dst.size());
  if (channel == 0) {
    LX_CHECK(try_copy(samples, dst), -1, QZ_LX_FRAME, "Failed to copy Y plane.");
  } else {
    copy_spaced<2, 1>(samples, dst);
  }
  return 0;
}

int qz_copy_to_nv12_channel(plane<const uint8_t> src, const qz_frame* dst, int channel) {
  LX_CHECK(src.data, -1, QZ_LX_FRAME, "Input plane is NULL.");
  LX_CHECK(dst, -1, QZ_LX_FRAME, "Ouput frame is NULL.");
  LX_CHECK(dst->format == qz_frame_format_nv12, -1, QZ_LX_FRAME, "Incorrect frame format.");
  LX_CHECK(channel >= 0 && channel <= 2, -1, QZ_LX_FRAME, "Invalid YUV channel.");
  const plane<uint8_t> samples = nv12_channel(*dst, channel, src.size());
  if (channel == 0) {
    LX_CHECK(try_copy(src, samples), -1, QZ_LX_FRAME, "Failed to copy Y plane.");
  } else {
    copy_spaced<1, 2>(src, samples);
  }
  return 0;
}

int convert_nv12_to_yuv420(const qz_frame* src, const qz_frame* dst) {
  if (!src || !dst) return -1;
  const int64_t formats = from_to(src->format, dst->format);
  if (formats == from_to(qz_frame_format_nv12, qz_frame_format_yuv420) ||
      formats == from_to(qz_frame_format_yuv420, qz_frame_format_nv12)) {
    return convert_420(*src, *dst);
  }
  assert(src->width <= dst->width && src->height <= dst->height);
  return src->data && dst->data && convert_pixels(*src, *dst) ? 0 : -1;
}

owned_frame qz_convert_frame(const qz_frame& src, int32_t format) {
  owned_frame frame(qz_alloc_frame(src.width, src.height, format));
  if (convert_nv12_to_yuv420(&src, frame.get()) != 0) return nullptr;
  return frame;
}

void split_chroma_in_place(const qz_frame& frame, uint8_t* spare_row) {
  const half_rows chroma(frame);
  const int height = chroma.pairs.height;
  for (int y = 0; y < height; y++) {
    std::memcpy(spare_row, chroma.pairs[y], chroma.pairs.width);
    split_row(spare_row, chroma.rows[2 * y], chroma.rows[2 * y + 1], chroma.rows.width);
  }
  chroma.permute([=](int row) { return row < height ? 2 * row : 2 * (row - height) + 1; },
                 spare_row);
  chroma.move_v(chroma.rows[height], chroma.v.data);
}

void merge_chroma_in_place(const qz_frame& frame, uint8_t* spare_row) {
  const half_rows chroma(frame);
  const int height = chroma.pairs.height;
  chroma.move_v(chroma.v.data, chroma.rows[height]);
  chroma.permute([=](int row) { return row / 2 + row % 2 * height; }, spare_row);
  // From the bottom: with an odd stride, a row of pairs lies behind its two halves.
  for (int y = height - 1; y >= 0; y--) {
    merge_row(chroma.rows[2 * y], chroma.rows[2 * y + 1], spare_row, chroma.rows.width);
    std::memcpy(chroma.pairs[y], spare_row, chroma.pairs.width);
  }
}

// One table of the types gives the planes that are allocated, copied and cropped.
#include "util/planar_image.h"

#include "base/page_memory.h"
#include "kit/core/align.h"
#include "util/frame.h"
#include "util/plane_ops.h"

namespace {

// A unit of 0 marks a plane that the type does not have. The reduction applies to columns and rows
// alike.
struct plane_layout {
  int unit = 0;       // bytes that belong together: a pixel, or a pair of U and V
  int reduction = 1;  // 2 where the plane has a unit for every 2 x 2 pixels
};

// Indexed by the type's value, so the rows must keep the order of the enum. Planes are filled from
// the front, which lets loops stop at the first one missing.
constexpr plane_layout layouts[][3] = {
    /* gray */ {{1}},
    /* tagged16 */ {{2}},
    /* raw16 */ {{2}},
    /* yuv444 */ {{1}, {1}, {1}},
    /* yuv420 */ {{1}, {1, 2}, {1, 2}},
    /* nv12 */ {{1}, {2, 2}},
    /* two_planes */ {{1}, {2, 2}},
    /* rgb */ {{1}, {1}, {1}},
    /* rgb_packed */ {{3}},
    /* bgra_packed */ {{4}},
};

constexpr void* qz_lx_planar_image::* pointers[] = {
    &qz_lx_planar_image::plane0, &qz_lx_planar_image::plane1, &qz_lx_planar_image::plane2};

bool is_known(int32_t type) { return type >= 0 && type < int(std::size(layouts)); }

// The type is tested first, as an unknown one would index outside the table.
bool has_plane(int32_t type, int index) { return is_known(type) && layouts[type][index].unit != 0; }

// Both images must have one type, and `dst` must not be larger, or the offsets would turn
// negative. With equal sizes they are 0 and the whole image is copied.
void copy_centre(const qz_lx_planar_image& src, const qz_lx_planar_image& dst) {
  for (int index = 0; index < 3 && has_plane(src.type, index); index++) {
    const plane<uint8_t> from = plane_of(src, index);
    const plane<uint8_t> to = plane_of(dst, index);
    const int unit = layouts[src.type][index].unit;
    // Dividing by the unit first keeps pixels and pairs whole. With 10 spare bytes of NV12 chroma,
    // 5 pairs, it skips 2 pairs and starts at byte 4; half of 10 would split a pair.
    const int left = (from.width - to.width) / unit / 2 * unit;
    const int top = (from.height - to.height) / 2;
    copy_plane(from.region(left, top, to.width, to.height), to);
  }
}

}  // namespace

// All planes share the one stride, even the halved ones of yuv420. Halves round down: the chroma
// of a 5 x 5 nv12 image is 4 bytes by 2 rows.
plane<uint8_t> plane_of(const qz_lx_planar_image& image, int index) {
  if (!has_plane(image.type, index)) return {};
  const auto [unit, reduction] = layouts[image.type][index];
  return {static_cast<uint8_t*>(image.*pointers[index]), image.stride,
          image.width / reduction * unit, image.height / reduction};
}

yuv_planes<uint8_t> planes_of(const qz_lx_planar_image& image) {
  return {plane_of(image, 0), plane_of(image, 1), plane_of(image, 2)};
}

qz_lx_planar_image* qz_lx_planar_image_alloc(int32_t width, int32_t height, int32_t type) {
  if (!is_known(type) || width <= 0 || height <= 0) return nullptr;
  const int64_t stride = round_up(int64_t(width) * layouts[type][0].unit, 64);
  // Bounds stride times height without computing it, and so the stride too, which is narrowed to
  // 32 bits below.
  if (stride > INT32_MAX / height) return nullptr;
  int halves = 0;  // of the first plane: so much do all planes hold
  // A full plane counts 2 and a reduced one 1, as it has half the rows at the same stride. So
  // yuv420 gives 4 halves, twice the first plane, and nv12 gives 3.
  for (const auto [unit, reduction] : layouts[type]) halves += unit != 0 ? 2 / reduction : 0;
  const int64_t size = halves * stride * height / 2;
  if (size > INT32_MAX) return nullptr;

  // The pointers start as null so that, if a later plane fails, the owner can free the image with
  // only some of its planes made.
  owned_planar_image image(new (std::nothrow) qz_lx_planar_image{
      width, height, int32_t(stride), type, int32_t(size), nullptr, nullptr, nullptr});
  if (!image) return nullptr;
  for (int index = 0; index < 3 && has_plane(type, index); index++) {
    const int reduction = layouts[type][index].reduction;
    void*& data = (*image).*pointers[index];
    // Rows round up here: 5 rows of luma get 3 of chroma.
    qz_lx_alloc_plane(&data, image->stride, (height + reduction - 1) / reduction, 1,
                      &image->stride);
    if (!data) return nullptr;
  }
  return image.release();
}

void qz_lx_planar_image_free(qz_lx_planar_image* image) {
  if (!image) return;
  // Finds the planes through the image's type, which must therefore still be the one it was
  // allocated with.
  for (int index = 0; index < 3; index++) qz_lx_free_plane(plane_of(*image, index).data);
  delete image;
}

// The result borrows the frame's pixels, so it must not outlive them or be passed to
// qz_lx_planar_image_free.
std::optional<qz_lx_planar_image> qz_lx_planar_image_from_frame(const qz_frame& frame) {
  const auto view = [&](qz_lx_planar_type type, void* chroma) {
    return qz_lx_planar_image{frame.width, frame.height, frame.stride, type,
                              frame.size,  frame.data,   chroma,       nullptr};
  };
  switch (frame.format) {
    case qz_frame_format_nv12:
      return view(qz_lx_planar_nv12, chroma_pairs_of(frame).data);
    case qz_frame_format_raw:
      return view(qz_lx_planar_gray, nullptr);
    case qz_frame_format_raw16:
      return view(qz_lx_planar_raw16, nullptr);
    default:
      return {};
  }
}

int qz_lx_planar_image_copy(const qz_lx_planar_image& src, const qz_lx_planar_image& dst) {
  if (src.type != dst.type || !is_known(src.type) || src.type == qz_lx_planar_two_planes) return 1;
  if (!have_one_size(src, dst) || src.stride != dst.stride) return 1;
  copy_centre(src, dst);
  return 0;
}

int qz_lx_planar_image_crop_copy(const qz_lx_planar_image& src, const qz_lx_planar_image& dst) {
  if (src.type != dst.type || !is_known(src.type) || src.type == qz_lx_planar_bgra_packed) return 1;
  // Strides may differ here, since each plane is copied with its own step.
  if (src.width < dst.width || src.height < dst.height) return 1;
  copy_centre(src, dst);
  return 0;
}

// Planar images from one type to another.
#include "util/color_layouts.h"
#include "util/planar_image.h"
#include "util/plane_ops.h"

namespace {

// Gates every conversion, and the code behind it relies on this list: colors_of has no case for
// gray or NV12, and convert_yuv takes whatever its tests leave over as yuv420 to nv12. A pair
// added here needs a branch there. Of equal types only yuv420 and nv12 pass, as plain copies.
bool converts(int32_t from, int32_t to) {
  const auto from_any = [=](auto... types) { return ((from == types) || ...); };
  switch (to) {
    case qz_lx_planar_yuv444:
      return from_any(qz_lx_planar_yuv420, qz_lx_planar_rgb, qz_lx_planar_rgb_packed,
                      qz_lx_planar_bgra_packed);
    case qz_lx_planar_yuv420:
      return from_any(qz_lx_planar_gray, qz_lx_planar_yuv444, qz_lx_planar_yuv420,
                      qz_lx_planar_nv12);
    case qz_lx_planar_nv12:
      return from_any(qz_lx_planar_gray, qz_lx_planar_yuv420, qz_lx_planar_nv12);
    case qz_lx_planar_rgb:
      return from_any(qz_lx_planar_yuv444, qz_lx_planar_rgb_packed, qz_lx_planar_bgra_packed);
    case qz_lx_planar_rgb_packed:
      return from_any(qz_lx_planar_yuv444, qz_lx_planar_yuv420, qz_lx_planar_rgb,
                      qz_lx_planar_bgra_packed);
    case qz_lx_planar_bgra_packed:
      return from_any(qz_lx_planar_yuv444, qz_lx_planar_rgb, qz_lx_planar_rgb_packed);
    default:
      return false;
  }
}

// Whether each plane that has samples is there, with rows that do not overlap.
bool holds_its_samples(const qz_lx_planar_image& image) {
  for (int index = 0; index < 3; index++) {
    const plane<uint8_t> it = plane_of(image, index);
    // An empty plane may have a null pointer. This also covers the chroma of a yuv420 image one
    // pixel wide, as 1 / 2 gives a width of 0.
    if (it.width <= 0 || it.height <= 0) continue;
    if (!it.data || it.step < it.width) return false;
  }
  return true;
}

// Depends on the order of the types: the three RGB ones come last, so a type numbered after them
// would count as RGB too.
bool is_rgb(const qz_lx_planar_image& image) { return image.type >= qz_lx_planar_rgb; }

color_view colors_of(const qz_lx_planar_image& image) {
  const auto [first, second, third] = planes_of(image);
  // plane_of counts bytes, but a packed view is given its width in pixels: 640 for 640 pixels of
  // bgra, not 2560.
  const plane<uint8_t> pixels = first.region(0, 0, image.width, image.height);
  if (image.type == qz_lx_planar_rgb_packed) return {colors::packed_rgb, {pixels}};
  if (image.type == qz_lx_planar_bgra_packed) return {colors::packed_bgra, {pixels}};
  return {is_rgb(image) ? colors::rgb : colors::yuv, {first, second, third}};
}

// Of NV12, `u` is the plane of pairs and `v` is empty.
void convert_yuv(const qz_lx_planar_image& src, const qz_lx_planar_image& dst) {
  const yuv_planes from = planes_of(src);
  const yuv_planes to = planes_of(dst);
  copy_plane(from.y, to.y);
  if (src.type == qz_lx_planar_gray) {
    for (int k : {1, 2}) fill_plane(to[k], 0);
  } else if (src.type == dst.type) {
    for (int k : {1, 2}) copy_plane(from[k], to[k]);
  } else if (src.type == qz_lx_planar_yuv444) {
    for (int k : {1, 2}) average_blocks(from[k], to[k]);
  } else if (src.type == qz_lx_planar_nv12) {
    split_chroma(from.u, to.u, to.v);
  } else {
    merge_chroma(from.u, from.v, to.u);
  }
}

}  // namespace

int32_t qz_lx_planar_image_convert(const qz_lx_planar_image* src, qz_lx_planar_image* dst) {
  if (!src || !dst || !converts(src->type, dst->type)) return -1;
  if (dst->width < src->width || dst->height < src->height) return -1;
  // A shallow copy with the size of the source. It has the pointers and stride of `dst`, so a
  // larger destination is written only in its top left corner and keeps its own width and height.
  qz_lx_planar_image top_left = *dst;
  top_left.width = src->width;
  top_left.height = src->height;
  if (!holds_its_samples(*src) || !holds_its_samples(top_left)) return -1;
  // yuv420 to yuv444 goes this way as well, because convert_yuv cannot enlarge chroma.
  if (is_rgb(*src) || is_rgb(*dst) || dst->type == qz_lx_planar_yuv444) {
    convert_colors(colors_of(*src), colors_of(top_left));
  } else {
    convert_yuv(*src, top_left);
  }
  return 0;
}

owned_planar_image qz_lx_planar_image_clone(const qz_lx_planar_image& src, int32_t type) {
  owned_planar_image image(qz_lx_planar_image_alloc(src.width, src.height, type));
  // A failed allocation arrives here as a null destination, which the conversion refuses, so one
  // test covers both failures.
  if (qz_lx_planar_image_convert(&src, image.get()) != 0) return nullptr;
  return image;
}

// Planar images: their planes, their memory, copies, and conversions between their types. Nothing
// here logs.
#pragma once

#include <optional>

#include "base/owned.h"
#include "lx.h"
#include "util/plane.h"

// Plane 0, 1 or 2, with a width that counts bytes. It is empty where the type has no such plane.
plane<uint8_t> plane_of(const qz_lx_planar_image& image, int index);

// All three.
yuv_planes<uint8_t> planes_of(const qz_lx_planar_image& image);

// An image whose planes start on a page, of any content. Null for a type or size that cannot be or
// without memory.
qz_lx_planar_image* qz_lx_planar_image_alloc(int32_t width, int32_t height, int32_t type);
void qz_lx_planar_image_free(qz_lx_planar_image* image);
using owned_planar_image = owned<qz_lx_planar_image, qz_lx_planar_image_free>;

// An image over the pixels of an nv12, raw or raw16 frame; none for another format.
std::optional<qz_lx_planar_image> qz_lx_planar_image_from_frame(const qz_frame& frame);

// Only tests copy images. Between those of one type, size and stride: 0, or 1 if they differ or are
// two_planes.
int qz_lx_planar_image_copy(const qz_lx_planar_image& src, const qz_lx_planar_image& dst);

// Fills `dst` with the centre of `src`: 0, or 1 if that is smaller, of another type or bgra_packed.
int qz_lx_planar_image_crop_copy(const qz_lx_planar_image& src, const qz_lx_planar_image& dst);

// The conversion of the operations table (see lx.h). Two YUV images may share their luma.
int32_t qz_lx_planar_image_convert(const qz_lx_planar_image* src, qz_lx_planar_image* dst);

// The same into a new image; null on failure.
owned_planar_image qz_lx_planar_image_clone(const qz_lx_planar_image& src, int32_t type);

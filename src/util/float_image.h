// A picture of floats, and the way from a frame and back. Only tests have one, to check the noise
// filters against plain ones.
#pragma once

#include <optional>

#include "base/owned.h"
#include "base/status.h"
#include "util/plane.h"

// A sample is a byte of a frame divided by 256. The rows of a plane follow each other without a
// gap.
struct ovz_yuv_image : yuv_planes<float> {
  owned_array<float> memory[3];
};

// An image of zeros; none without memory. Unless all four sides are positive, its planes are null.
std::optional<ovz_yuv_image> qz_lx_ovz_yuv_image_alloc(int32_t width, int32_t height,
                                                       int32_t c_width, int32_t c_height);

// Between images of one size. One without planes is QZ_LX_ALGO_BAD_ARGUMENT.
qz_lx_algo_status qz_lx_ovz_yuv_image_copy(const ovz_yuv_image& src, ovz_yuv_image& dst);

// From and to an nv12, yuv420 or raw frame of the image's size, whose chroma is at least as large
// as the image's. With a raw frame only the luma is converted. On the way back, samples are rounded
// down and held to 0 ... 255.
qz_lx_err qz_lx_convert_qz_frame_to_ovz_yuv_image(const qz_frame* frame, ovz_yuv_image* image);
qz_lx_err qz_lx_convert_ovz_yuv_image_to_qz_frame(const ovz_yuv_image* image,
                                                  const qz_frame* frame);

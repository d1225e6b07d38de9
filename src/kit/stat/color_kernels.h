// Colour-matrix kernels, for one row of pixels at any address. Integers saturate and are rounded in
// the caller's mode; what is not a number becomes the highest one. `dst` may be `src`, and the
// alpha of ac4 pixels is not touched.
#pragma once

#include <cstdint>

#include "kit/core/kernel.h"

// The weights of the three source channels and, last, the offsets. Number k of each column is for
// channel k of the result, and the fourth is ignored. Packed, so that it may start at any address.
struct [[gnu::packed]] ruk_color_matrix_block {
  float column[4][4];
};

// The bytes from plane 0 to planes 1 and 2, of the source and of the destination.
struct ruk_plane_offsets {
  int64_t src1, src2, dst1, dst2;
};

// `src` and `dst` lie in plane 0.
template <class T>
using color_planes_kernel = void(const T* src, T* dst, const ruk_plane_offsets* planeOffsets,
                                 uint32_t width, const ruk_color_matrix_block* matrixBlock);

KIT_KERNEL(ruk_color_matrix32f_8u_p3_kernel, color_planes_kernel<uint8_t>, transform_planes);
KIT_KERNEL(ruk_color_matrix32f_16u_p3_kernel, color_planes_kernel<uint16_t>, transform_planes);
KIT_KERNEL(ruk_color_matrix32f_32f_p3_kernel, color_planes_kernel<float>, transform_planes);

// `width` counts samples, alpha included.
template <class T>
using color_pixels_kernel = void(const T* src, T* dst, uint32_t width,
                                 const ruk_color_matrix_block* matrixBlock);

KIT_KERNEL(ruk_color_matrix32f_8u_c3_kernel, color_pixels_kernel<uint8_t>, transform_pixels<c3>);
KIT_KERNEL(ruk_color_matrix32f_8u_ac4_kernel, color_pixels_kernel<uint8_t>, transform_pixels<ac4>);
KIT_KERNEL(ruk_color_matrix32f_16u_c3_kernel, color_pixels_kernel<uint16_t>, transform_pixels<c3>);
KIT_KERNEL(ruk_color_matrix32f_16u_ac4_kernel, color_pixels_kernel<uint16_t>,
           transform_pixels<ac4>);
KIT_KERNEL(ruk_color_matrix32f_16s_c3_kernel, color_pixels_kernel<int16_t>, transform_pixels<c3>);
KIT_KERNEL(ruk_color_matrix32f_16s_ac4_kernel, color_pixels_kernel<int16_t>, transform_pixels<ac4>);
KIT_KERNEL(ruk_color_matrix32f_32f_c3_kernel, color_pixels_kernel<float>, transform_pixels<c3>);
KIT_KERNEL(ruk_color_matrix32f_32f_ac4_kernel, color_pixels_kernel<float>, transform_pixels<ac4>);

// Other names of kernels above.
KIT_KERNEL(ruk_color_matrix32f_16s_c3_kernel_simple, color_pixels_kernel<int16_t>,
           transform_pixels<c3>);
KIT_KERNEL(ruk_color_matrix32f_32f_c3_kernel_aligned, color_pixels_kernel<float>,
           transform_pixels<c3>);
KIT_KERNEL(ruk_color_matrix32f_32f_c3_kernel_nt, color_pixels_kernel<float>, transform_pixels<c3>);

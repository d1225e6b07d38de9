// Source positions advance in equal steps of fixed point from the first sample of each plane.
#include "registration/gdc_scale.h"

#include <algorithm>

#include "registration/gdc_sampler.h"
#include "util/planar_image.h"
#include "util/plane_ops.h"

namespace {

// For look-up the identity, for bicubic the Catmull-Rom spline, whose first weight takes what
// truncating the others has left.
qz_lx_gdc_coeff_table table_for(int32_t interpolation, gdc_precision precision) {
  const int count = precision.fractions();
  const int32_t one = 1 << precision.weight_bits;
  qz_lx_gdc_coeff_table table = {};
  for (int index = 0; index < count; index++) {
    const auto entry = [&](int array) -> int32_t& { return table[array * count + index]; };
    if (interpolation == qz_lx_scale_interp_lookup) {
      for (int array = 0; array < 4; array++) entry(array) = 4 * index + array;
    } else if (interpolation == qz_lx_scale_interp_bicubic) {
      const float t = float(index) / count;
      const float square = t * t;
      const float cube = square * t;
      entry(0) = int32_t(one * (0.5f * cube - 0.5f * square));
      entry(1) = int32_t(one * (-1.5f * cube + 2 * square + 0.5f * t));
      entry(2) = int32_t(one * (1.5f * cube - 2.5f * square + 1));
      entry(3) = one - (entry(0) + entry(1) + entry(2));
    }
  }
  return table;
}

// As many steps as the destination has samples lead from the first sample of the source to its
// last. An odd last row or column of luma does not count.
void scale_picture(yuv_planes<const uint8_t> src, yuv_planes<uint8_t> dst,
                   const gdc_sampler& sampler) {
  const int64_t pixel = sampler.precision.fractions();
  for (int channel = 0; channel < 3; channel++) {
    const plane<uint8_t> to = dst[channel];
    const int per_chroma = channel == 0 ? 2 : 1;
    const int64_t step_x = (per_chroma * src.u.width - 1) * pixel / to.width;
    const int64_t step_y = (per_chroma * src.u.height - 1) * pixel / to.height;
    generate_plane(to, heavy_work,
                   [&](int x, int y) { return sampler(src[channel], {x * step_x, y * step_y}); });
  }
}

// Whether each of its planes is there and has a sample.
bool is_complete(const qz_lx_planar_image& image) {
  return std::min(image.width, image.height) >= 2 && image.plane0 && image.plane1 &&
         (image.plane2 || image.type == qz_lx_planar_nv12);
}

}  // namespace

qz_lx_algo_status scale_frame_gdc(const qz_lx_planar_image& src, qz_lx_planar_image& dst,
                                  int32_t interpolation, int32_t gdc_model) {
  LX_LOG_AT(2756, TRACE, QZ_LX_WARP_ENGINE_REF, "{ %s", __func__);
  LX_CHECK_AT(2768, src.type == dst.type, QZ_LX_ALGO_BAD_ARGUMENT, QZ_LX_WARP_ENGINE_REF,
              "Formats of input and output frame differs!");
  LX_CHECK_AT(2775, src.type == qz_lx_planar_yuv420 || src.type == qz_lx_planar_nv12,
              QZ_LX_ALGO_BAD_ARGUMENT, QZ_LX_WARP_ENGINE_REF,
              "Frame format for gdc scaling unsupported!");
  LX_CHECK_AT(2644, interpolation != qz_lx_scale_interp_lookup || gdc_model == 2, QZ_LX_ALGO_FAILED,
              QZ_LX_WARP_ENGINE_REF.as("get_scaled_pixel_gdc"),
              "Invalid interpolation type for gdc!");
  LX_CHECK_AT(2714, interpolation >= 0 && interpolation <= qz_lx_scale_interp_bicubic,
              QZ_LX_ALGO_FAILED, QZ_LX_WARP_ENGINE_REF.as("get_scaled_pixel_gdc"),
              "Invalid interpolation type for gdc!");
  LX_CHECK(is_complete(src) && is_complete(dst), QZ_LX_ALGO_BAD_ARGUMENT, QZ_LX_WARP_ENGINE_REF,
           "Invalid input args!");

  const owned_planar_image from = qz_lx_planar_image_clone(src, qz_lx_planar_yuv420);
  const owned_planar_image to(qz_lx_planar_image_alloc(dst.width, dst.height, qz_lx_planar_yuv420));
  LX_CHECK_AT(2784, from && to, QZ_LX_ALGO_NO_MEMORY, QZ_LX_WARP_ENGINE_REF,
              "Conversion frames could not be allocated!");
  const gdc_precision precision = gdc_model == 1 ? gdc_v1 : gdc_v2;
  const qz_lx_gdc_coeff_table table = table_for(interpolation, precision);
  scale_picture(planes_of(*from), planes_of(*to), {precision, interpolation, &table});
  qz_lx_planar_image_convert(to.get(), &dst);
  LX_LOG_AT(2857, TRACE, QZ_LX_WARP_ENGINE_REF, "  %s : %d }", __func__, 2857);
  return QZ_LX_ALGO_OK;
}

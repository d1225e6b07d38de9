// Each level of two Laplacian pyramids is mixed by that level of the weight's Gaussian pyramid.
#include "hdr/pyramid_blend.h"

#include "base/status.h"
#include "registration/gaussian_pyramid.h"
#include "registration/laplacian_pyramid.h"
#include "util/plane_ops.h"
#include "util/scalar_math.h"

namespace {

// Blends two planes by mixing their details level by level, then collapsing the result.
// `pyramid_blend_8u_p1` builds Laplacian pyramids of both and a Gaussian one of the weight, and
// `mix_levels` writes the mixture over the second's details. All three share one depth and layout,
// so one rectangle finds a level in each of them.
constexpr int depth = 8;
constexpr int kernel_size = 5;
constexpr pyramid_layout layout = pyramid_layout::five_taps;

// For the pyramids, which do not read its size in bytes.
qz_frame as_frame(plane<const uint8_t> image) {
  // The frame has no const pointer, hence the cast. The same wrapper also serves `dst`, which is
  // written through it.
  const auto [data, step, width, height] = image;
  return {const_cast<uint8_t*>(data), 0, width, height, qz_frame_format_raw, step, 0};
}

// Mixes `first` into `second`. Details have 11 bits, so nothing saturates.
void mix_levels(const qz_frame& first, const qz_frame& second, const qz_frame& weights,
                ruk_size size) {
  // `b` goes first so that a weight of 0 keeps the second plane. With 40 in the first, 8 in the
  // second and a weight of 64, the result is 8 + 32 * 64 / 256 = 16.
  const auto mix = [](int a, int b, int weight) { return blended_sample(b, a, weight, 8); };
  for (int level = 0; level < depth; level++) {
    const ruk_rect place = pyramid_place(size, level, layout);
    const plane<int16_t> mixed = pyramid_base<int16_t>(second, size).region(place);
    transform_plane(mixed, mix, pyramid_base<int16_t>(first, size).region(place), mixed,
                    pyramid_base<uint8_t>(weights, size).region(place));
  }
}

}  // namespace

ruk_status pyramid_blend_8u_p1(plane<const uint8_t> first, plane<const uint8_t> second,
                               plane<const uint8_t> weight, plane<uint8_t> dst,
                               int depth_allowance) {
  owned_frame details = alloc_pyramid_frame(dst.size(), depth, layout, qz_frame_format_raw16);
  const owned_frame mixed = alloc_pyramid_frame(dst.size(), depth, layout, qz_frame_format_raw16);
  const owned_frame weights = alloc_pyramid_frame(dst.size(), depth, layout);
  LX_CHECK(details && mixed && weights, rukStsMemAllocErr, QZ_LX_DEGHOST, "Allocation failed");

  // The second pyramid is built only if the first succeeded, so the one check below reports either
  // failure.
  ruk_status status = qz_lx_build_laplacian_pyramid(as_frame(first), depth, kernel_size, *details);
  if (status == rukStsNoErr) {
    status = qz_lx_build_laplacian_pyramid(as_frame(second), depth, kernel_size, *mixed);
  }
  LX_CHECK(status == rukStsNoErr, status, QZ_LX_DEGHOST, "Building Laplacian pyramid failed.");
  status =
      qz_lx_build_gaussian_pyramid(as_frame(weight), depth, kernel_size, depth_allowance, *weights);
  LX_CHECK(status == rukStsNoErr, status, QZ_LX_DEGHOST, "Building Gaussian pyramid failed.");

  mix_levels(*details, *mixed, *weights, dst.size());
  details.reset();  // room for the reconstruction
  // `dst` is first written here, when the inputs live on only in the pyramids. That is why it may
  // be one of them.
  status = qz_lx_reconstruct_laplacian_pyramid(*mixed, depth, kernel_size, as_frame(dst));
  LX_CHECK(status == rukStsNoErr, status, QZ_LX_DEGHOST,
           "Laplacian pyramid reconstruction failed.");
  return rukStsNoErr;
}

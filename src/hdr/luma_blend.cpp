// One walk from the coarsest level to the finest. No Laplacian pyramid is ever stored.
#include "hdr/luma_blend.h"

#include "hdr/luma_blend_loops.h"
#include "registration/gaussian_pyramid.h"
#include "util/owned_plane.h"
#include "util/plane_ops.h"

namespace {

// What lies above the top of a pyramid. Like any level it repeats its last sample.
constexpr uint8_t zero = 0;
constexpr plane<const uint8_t> nothing = {&zero, 1, 1, 1};

void fuse(const fusion_level& level) {
  parallel_bands(level.fused.size(), heavy_work,
                 [&](int first, int last) { luma_blend_gauss_level_sse(level, first, last); });
}

}  // namespace

ruk_status qz_lx_luma_processing_host(const std::array<plane<const uint8_t>, 3>& frames,
                                      plane<uint8_t> fused, const qz_lx_lumaproc_params& params,
                                      const qz_lx_luma_weights& weights) {
  gaussian_pyramid pyramids[3];
  shared_status status;
  platform::parallel_each(3, [&](int i) {
    status.report(qz_lx_build_gaussian_pyramid_sse(frames[i], params.levels, pyramids[i]));
  });
  LX_CHECK(status.get() == rukStsNoErr, rukStsErr, QZ_LX_LUMA_BLEND_ENGINE_CPU,
           "Building gaussian pyramids failed");
  // Fused levels take turns: the even ones lie in the corner of the output, the odd ones here.
  const owned_plane<uint8_t> odd_levels(pyramids[0][1].size());
  if (!odd_levels) return rukStsNoMemErr;

  fusion_level level = {};
  level.dark_weights = weights.tables[0].data();
  level.middle_weights = weights.tables[1].data();
  const int top = pyramids[0].depth - 1;
  for (int k = top; k >= 0; k--) {
    for (int i = 0; i < 3; i++) {
      level.frames[i] = pyramids[i][k];
      level.coarser[i] = k == top ? nothing : pyramids[i][k + 1];
    }
    const auto [width, height] = level.frames[0].size();
    level.fused_coarser = k == top ? nothing : level.fused;
    level.fused = (k % 2 == 0 ? fused : plane(odd_levels)).region(0, 0, width, height);
    level.detail_gain = k < params.sharpening_levels ? 16 + params.sharpness : 16;
    // This limit would make one flat grey of what lies about it, such as dark hair in the sun. The
    // two finest levels bring the texture, and get room for it.
    level.shadows = k < 2 ? params.shadows * 4 / 5 : params.shadows;
    fuse(level);
  }
  return rukStsNoErr;
}

// One walk from the coarsest level to the finest. No Laplacian pyramid is ever stored.
#include "hdr/luma_blend.h"

#include <algorithm>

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

// The highlights of a frame, on its coarser levels: each has the lightest samples of the one before
// it, and the first those of the frame's own. Empty without memory.
struct highlight_pyramid : pyramid_levels<uint8_t> {
  explicit highlight_pyramid(const gaussian_pyramid& frame);

  int first = 1;
  owned_plane<uint8_t> buffer;
};

highlight_pyramid::highlight_pyramid(const gaussian_pyramid& frame) {
  // By the samples of a level, not its number: so a picture looks the same at any size. Fewer let
  // highlights pale, more dim what lies about them.
  constexpr int most_samples = 28000;
  const auto samples = [&](int level) { return frame[level].width * frame[level].height; };
  while (first < frame.depth - 1 && samples(first) > most_samples) first++;

  constexpr pyramid_layout layout = pyramid_layout::reaching;
  const ruk_size size = frame[first].size();
  buffer = owned_plane<uint8_t>(pyramid_extent(size, frame.depth - first, layout));
  if (!buffer) return;
  depth = frame.depth;
  for (int k = first; k < depth; k++) {
    const plane<const uint8_t> finer = k == first ? frame[k - 1] : planes[k - 1];
    const auto sample = [&](int x, int y) {
      return finer[std::clamp(y, 0, finer.height - 1)][std::clamp(x, 0, finer.width - 1)];
    };
    planes[k] = buffer.region(pyramid_place(size, k - first, layout));
    generate_plane(planes[k], [&](int x, int y) {
      uint8_t lightest = 0;
      for (int i = 0; i < 9; i++) {
        lightest = std::max(lightest, sample(2 * x - 1 + i % 3, 2 * y - 1 + i / 3));
      }
      return lightest;
    });
  }
}

// Where a sky nears white the dark frame takes over, in which it is much darker, and the part
// beside the sun would end up darker than the rest. So each place of the coarsest level is lifted
// to the lightest one that has no more light, but not beyond the middle frame, and as far as its
// highlights stay below white.
void keep_order_of_light(const fusion_level& top, plane<const uint8_t> highlights) {
  const auto& [dark, middle, bright] = top.frames;
  const auto light_at = [&](int x, int y) { return dark[y][x] + middle[y][x] + bright[y][x]; };
  std::array<uint8_t, 3 * 255 + 1> lightest = {};  // by light
  for (int y = 0; y < top.fused.height; y++) {
    for (int x = 0; x < top.fused.width; x++) {
      uint8_t& luma = lightest[light_at(x, y)];
      luma = std::max(luma, top.fused[y][x]);
    }
  }
  for (size_t i = 1; i < lightest.size(); i++) lightest[i] = std::max(lightest[i], lightest[i - 1]);
  generate_plane(top.fused, [&](int x, int y) {
    const int most = nearly_white<int>(dark[y][x]) - (highlights[y][x] - dark[y][x]);
    return std::max<int>(top.fused[y][x],
                         std::min<int>({lightest[light_at(x, y)], middle[y][x], most}));
  });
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
  highlight_pyramid highlights(pyramids[0]);
  if (!odd_levels || !highlights.buffer) return rukStsNoMemErr;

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
    // What lies about a highlight makes room for it, but not on the finest levels, which bring the
    // texture, nor on the coarsest, which hold the light of whole rooms.
    level.highlights = {};
    if (k >= highlights.first && k <= top - 3) {
      pyr_down_gauss_8u_sse(highlights[k], highlights[k + 1]);  // which has served
      level.highlights = highlights[k + 1];
    }
    fuse(level);
    if (k == top) keep_order_of_light(level, highlights[k]);
  }
  return rukStsNoErr;
}

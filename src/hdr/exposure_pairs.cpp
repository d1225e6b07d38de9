// Exposures are compared by the ranks of their pixels, which the cumulative histograms tell.
#include "hdr/exposure_pairs.h"

#include <numeric>

#include "hdr/alignment_config.h"
#include "platform/parallel.h"
#include "util/planar_image.h"

namespace {

// Whether an exposure is black or white all over, but for noise and specks. On a plain scene the
// motion search would find that it fits.
bool is_blank(const qz_lx_hist256& exposure) {
  const auto among = [&](int first, int last) {
    return std::accumulate(exposure.bins + first, exposure.bins + last + 1, 0);
  };
  const int nearly_all = exposure.total - exposure.total / 1000;
  return among(0, 2) >= nearly_all || among(250, 255) >= nearly_all;
}

// Whether what should be the darker of two exposures is the brighter one, as when the host mixed
// them up, or the other is half empty: sorted, its pixels are then lighter by more than this limit
// on average. A black coat before a third of one exposure makes half of that.
bool are_swapped(const qz_lx_hist256& darker, const qz_lx_hist256& brighter) {
  constexpr int limit = 5;
  int excess = 0;
  for (int level = 0; level < 256; level++) {
    excess += std::max(brighter.lut[level] - darker.lut[level], 0);
  }
  return excess > limit * 255;
}

// How many pixels wide the black edge of an exposure is.
int black_edge(plane<const uint8_t> exposure, plane<const uint8_t> darker) {
  const auto [width, height] = exposure.size();
  // Of levels that lie less far apart, noise might decide.
  const auto is_black = [&](int x, int y) { return exposure[y][x] < 8 && darker[y][x] >= 16; };
  int edge = 0;
  // Exposures in a wrong order may look so all over, and enough must be left to tell.
  for (; edge < std::min(width, height) / 8; edge += 2) {
    const int right = width - 1 - edge, bottom = height - 1 - edge;
    int black = 0;
    for (int x = edge; x <= right; x++) black += is_black(x, edge) + is_black(x, bottom);
    for (int y = edge; y <= bottom; y++) black += is_black(edge, y) + is_black(right, y);
    if (16 * black < width + height) break;  // less than one pixel in 32, which may have moved
  }
  return edge;
}

}  // namespace

ruk_rect inside_black_edges(const hdr_frames& post_views) {
  const auto [width, height] = luma_of(post_views[0]).size();
  ruk_rect inside = {0, 0, width, height};
  for (int k = 1; k < hdr_frame_count; k++) {
    const int edge = black_edge(luma_of(post_views[k]).region(inside),
                                luma_of(post_views[k - 1]).region(inside));
    inside = {inside.x + edge, inside.y + edge, inside.width - 2 * edge, inside.height - 2 * edge};
  }
  return inside;
}

bool measure_exposures(const hdr_frames& post_views, ruk_rect part,
                       exposure_histograms& histograms) {
  std::atomic<bool> measured = true;
  platform::parallel_each(hdr_frame_count, [&](int k) {
    if (qz_lx_compute_histogram(luma_of(post_views[k]).region(part), histograms[k]) == 0) {
      qz_lx_hist256_cdf_lut(histograms[k]);
    } else {
      measured = false;
    }
  });
  return measured;
}

void pair_exposures(ruk_size size, const exposure_histograms& histograms, exposure_pairs& pairs) {
  qz_lx_me_config configs[hdr_frame_count];
  qz_lx_hdr_alignment_config(size.width, size.height, configs);
  for (int i = 0; i < hdr_pair_count; i++) {
    const int k = other_frames[i];
    exposure_pair& pair = pairs[i];
    const bool is_useless =
        is_blank(histograms[k]) || are_swapped(histograms[i], histograms[i + 1]);
    pair = {{histograms[k], histograms[hdr_reference]}, configs[k], {}, is_useless};
    qz_lx_me_config& config = pair.config;
    config.ref_pyramid = 1;  // of the pair's own two; the settings number those of a whole burst
    if (config.sampling == QZ_LX_ME_GRID) continue;
    // What one frame of the pair cannot tell apart must be flat in the other too.
    auto& [own, partner] = pair.histograms;
    const auto [low, high] =
        qz_lx_hist256_clip_tails(own.bins, partner.bins, config.ref_low, config.ref_high);
    qz_lx_hist256_cdf_lut(own);
    qz_lx_hist256_cdf_lut(partner);
    config.sample_low = low;
    config.sample_high = high;
  }
}

qz_lx_me_result estimate_motion(const qz_frame& other, const qz_frame& reference,
                                exposure_pair& pair) {
  if (pair.left_out) return QZ_LX_ME_NONE;
  const qz_lx_planar_image pyramids[] = {*qz_lx_planar_image_from_frame(other),
                                         *qz_lx_planar_image_from_frame(reference)};
  const int32_t depths[] = {pair.config.search_levels, pair.config.search_levels};
  const qz_lx_me_result result =
      qz_lx_estimate_alignment(pyramids, depths, {&pair.config, 1}, {&pair.motion, 1});
  if (result == QZ_LX_ME_NO_MEMORY) LX_LOG(ERROR, QZ_LX_HDR, "Out of memory");
  pair.left_out = result != QZ_LX_ME_FOUND;
  return result;
}

// The settings of the alignment, and the slots and depths of its pyramids.
#include "hdr/alignment_config.h"

#include <algorithm>

namespace {

// Chooses the alignment settings of each exposure and works out which pyramid slot it is searched
// in and how many levels the slots need. The settings come first and have their slots assigned at
// once; the depths are computed from those slots, so the assignment must have run before. The
// functions share one numbering, in which only the reference and enabled frames count.
constexpr size_t most_frames = 10;

bool has_slot(const qz_lx_me_config& frame) { return frame.is_reference || frame.enabled; }

}  // namespace

void qz_lx_hdr_alignment_config(int32_t width, int32_t height, std::span<qz_lx_me_config> configs) {
  const int levels = search_depth({width, height});
  for (size_t k = 0; k < configs.size(); k++) {
    const bool bright = k >= 2;
    configs[k] = {.is_reference = k == 1,
                  .enabled = k != 1,
                  .sampling = bright ? QZ_LX_ME_SPARSE : QZ_LX_ME_GRID,
                  .sample_levels = levels,
                  .search_levels = levels,
                  .ref_high = uint8_t(bright ? 250 : 255)};
  }
  qz_lx_alignment_pyramid_indices(configs);
}

// The first enabled frame takes the reference's own pyramid. Frames on a grid share theirs: that
// one if the first is among them, else the first further one that they ask for.
std::optional<reference_pyramids> qz_lx_alignment_pyramid_indices(
    std::span<qz_lx_me_config> configs) {
  const auto is_reference = [](const qz_lx_me_config& frame) { return frame.is_reference != 0; };
  if (std::ranges::count_if(configs, is_reference) != 1) return std::nullopt;
  // Counts the slots in front of the reference, which is the index of its own: 1 for three frames.
  const int own =
      std::count_if(configs.begin(), std::ranges::find_if(configs, is_reference), has_slot);
  const int first_further = std::ranges::count_if(configs, has_slot);

  int handed_out = 0;
  const auto next_pyramid = [&] {
    // The counter has already moved on here, so the second request gives `first_further` itself.
    // With three frames the requests yield 1, 3, 4.
    return handed_out++ == 0 ? own : first_further + handed_out - 2;
  };
  std::optional<int> of_grids;
  for (qz_lx_me_config& frame : configs) {
    if (!frame.enabled) {
      if (frame.is_reference) frame.ref_pyramid = own;
    } else if (frame.sampling != QZ_LX_ME_GRID) {
      frame.ref_pyramid = next_pyramid();
    } else {
      // Taken only when a grid frame turns up, so a sparse frame ahead of it gets the reference's
      // own pyramid.
      if (!of_grids) of_grids = next_pyramid();
      frame.ref_pyramid = *of_grids;
    }
  }
  // The reference's own pyramid counts even if no frame asked for one.
  return reference_pyramids{own, std::max(handed_out, 1)};
}

int qz_lx_alignment_pyramid_depths(std::span<const qz_lx_me_config> configs,
                                   std::span<int32_t> depths) {
  const auto too_shallow = [](const qz_lx_me_config& frame) {
    return frame.enabled && frame.sample_levels < frame.search_levels;
  };
  if (configs.size() > most_frames || std::ranges::any_of(configs, too_shallow)) return 1;

  int slot = 0;
  for (const qz_lx_me_config& frame : configs) {
    // Resets the slots that are searched, and that of a disabled reference, to 1, so that the
    // maxima below don't pick up old content.
    if (has_slot(frame)) depths[frame.enabled ? frame.ref_pyramid : slot] = 1;
    slot += has_slot(frame);
  }
  slot = 0;
  for (const qz_lx_me_config& frame : configs) {
    if (frame.enabled) {
      int32_t& searched = depths[frame.ref_pyramid];
      const bool shared = frame.sampling == QZ_LX_ME_GRID;
      // Grid frames share a pyramid, which must suit the deepest search; a sparse frame has its
      // own.
      searched = shared ? std::max(searched, frame.search_levels) : frame.search_levels;
      int32_t& own = depths[slot];
      // The reference's slot may already hold the depth of a search, which must not shrink.
      own = frame.is_reference ? std::max(own, frame.sample_levels) : frame.sample_levels;
    }
    slot += has_slot(frame);
  }
  return 0;
}

// The frames of a burst are estimated one after the other, each against the pyramid that it names.
#include "registration/global_motion.h"

#include <algorithm>
#include <bit>

#include "base/owned.h"
#include "registration/motion_estimator.h"
#include "registration/motion_model.h"

// log2(side / 64), rounded up.
int deepest_search(int side) { return int(std::bit_width(unsigned(std::max(side, 1) - 1))) - 6; }

int search_depth(ruk_size size) {
  constexpr unsigned least_rows = 8;
  const auto [shorter, longer] = std::minmax({size.width, size.height});
  // Each level halves the sides, so this counts the levels whose shorter side still has eight
  // pixels: 100 / 8 = 12 gives four levels, with 100, 50, 25 and 12.
  const int levels_with_rows = std::bit_width(unsigned(std::max(shorter, 0)) / least_rows);
  // Up to some 6000 pixels six find the most motions, up to twice as many seven, and so on.
  const int most_levels = 6 + std::bit_width(unsigned(longer) / 6144);
  // For 4000 x 3000 pixels the three limits are 6, 6 and 9, so the search gets 6 levels.
  return std::min({deepest_search(longer), most_levels, levels_with_rows});
}

qz_lx_me_result qz_lx_global_me_pyramids(std::span<const pyramid_levels<const uint8_t>> pyramids,
                                         std::span<const qz_lx_me_config> config,
                                         std::span<qz_lx_motion> motions) {
  qz_lx_me_result worst = QZ_LX_ME_FOUND;
  for (size_t i = 0; i < config.size(); i++) {
    // A negative index becomes a huge one in this conversion, so the range check below rejects it
    // along with those past the end.
    const size_t reference = config[i].ref_pyramid;
    if (!config[i].enabled) {
      if (config[i].is_reference) qz_lx_motion_set_identity(motions[i]);
    } else if (std::max(reference, i) >= pyramids.size()) {
      worst = std::max(worst, QZ_LX_ME_NONE);
    } else {
      // The results are numbered by severity, so the maximum keeps the worst while the loop goes
      // on to the next frame.
      worst = std::max(worst, qz_lx_estimate_frame_motion(pyramids[reference], pyramids[i],
                                                          config[i], motions[i]));
    }
  }
  return worst;
}

qz_lx_me_result qz_lx_estimate_alignment(std::span<const qz_lx_planar_image> pyramids,
                                         std::span<const int32_t> depths,
                                         std::span<const qz_lx_me_config> config,
                                         std::span<qz_lx_motion> motions) {
  const auto levels = new_array<pyramid_levels<const uint8_t>>(pyramids.size());
  const auto found = new_array<qz_lx_motion>(config.size());
  if (!levels || !found) return QZ_LX_ME_NO_MEMORY;

  // The first view sets the size for all; only the pointer and the stride are taken from each.
  const ruk_size size = pyramid_base_size(pyramids[0].width, pyramids[0].height);
  for (size_t p = 0; p < pyramids.size(); p++) {
    if (depths[p] < 1) return QZ_LX_ME_NONE;
    const plane<const uint8_t> base = {static_cast<const uint8_t*>(pyramids[p].plane0),
                                       pyramids[p].stride, size.width, size.height};
    const int depth = std::min(depths[p], max_pyramid_depth);
    levels[p] = levels_from(base, depth, pyramid_layout::three_taps);
  }

  // The estimates go to an array of their own first, so that a failure of one leaves all of the
  // caller's motions untouched.
  const std::span results(found.get(), config.size());
  const qz_lx_me_result result =
      qz_lx_global_me_pyramids({levels.get(), pyramids.size()}, config, results);
  if (result != QZ_LX_ME_FOUND) return result;
  for (size_t i = 0; i < config.size(); i++) {
    // A disabled frame that is no reference got no result above, so its entry must not be copied.
    // An unknown model was estimated all the same, but its result is dropped here.
    const bool wanted =
        config[i].enabled ? is_known_model(config[i].model) : config[i].is_reference;
    if (wanted) motions[i] = results[i];
  }
  return QZ_LX_ME_FOUND;
}

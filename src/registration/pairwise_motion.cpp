// The first frame of a pair is the reference.
#include "registration/pairwise_motion.h"

#include <algorithm>

#include "base/status.h"
#include "platform/parallel.h"
#include "registration/motion_estimator.h"
#include "registration/multires_pyramid.h"

namespace {

using pyramid = pyramid_levels<const uint8_t>;

// In the order of qz_lx_global_me_model.
constexpr qz_lx_me_model models[] = {QZ_LX_ME_TRANSLATION, QZ_LX_ME_RIGID, QZ_LX_ME_AFFINE,
                                     QZ_LX_ME_PROJECTIVE};

// Compares the step and both sides of each level the search will use. The cap at max_pyramid_depth
// keeps a huge level count from indexing past the array of planes, so the caller can run this
// before it tests the count against the width.
bool have_one_geometry(const pyramid& first, const pyramid& second, int levels) {
  for (int level = 0; level < std::min(levels, max_pyramid_depth); level++) {
    const plane<const uint8_t> a = first[level], b = second[level];
    if (a.step != b.step || !have_one_size(a, b)) return false;
  }
  return true;
}

}  // namespace

qz_lx_err qz_lx_global_me_multires(qz_lx_global_me_output* output, const pyramid* first,
                                   const pyramid* second, const qz_lx_global_me_params* params) {
  stopwatch watch;
  // The guard notes the time on every way out, the refused calls included. It is declared after
  // the stopwatch and so is destroyed before it.
  const scope_guard timing([&] { watch.lap("MotionEstMultiresolution"); });
  // The pointers are tested first, as the next lines dereference them.
  LX_CHECK(first && second && params && output, QZ_LX_ERR_BAD_ARGUMENT, QZ_LX_WARP_ENGINE_REF,
           "Uninitialized input/output arguments");
  const auto [levels, model] = *params;
  LX_CHECK(levels >= 1, QZ_LX_ERR_BAD_ARGUMENT, QZ_LX_WARP_ENGINE_REF,
           "Number of provided pyramid levels must be at least 1");
  LX_CHECK(have_one_geometry(*first, *second, levels), QZ_LX_ERR_BAD_ARGUMENT,
           QZ_LX_WARP_ENGINE_REF, "Mismatch in the input container dimensions");
  const auto [width, height] = (*first)[0].size();
  LX_CHECK(levels <= deepest_search(width), QZ_LX_ERR_BAD_ARGUMENT, QZ_LX_WARP_ENGINE_REF,
           "Search pyramid depth too large, maximum is %d", deepest_search(width));

  // The model is a plain integer from the caller, so both ends are tested before it indexes the
  // table. Here 0 to 3 pass.
  const bool is_supported = model >= 0 && model < std::ssize(models);
  // An unknown model is searched as a translation and is refused only once a motion has been
  // found. If none is found, the call ends with QZ_LX_ERR_NONE like any other.
  const qz_lx_me_config config = {.sample_levels = levels,
                                  .search_levels = levels,
                                  .model = is_supported ? models[model] : QZ_LX_ME_TRANSLATION};
  qz_lx_motion motion;
  *output = {};
  // Any result but QZ_LX_ME_FOUND leaves the output as it was just reset, to the identity that
  // exceeds the margins, and still counts as success.
  if (qz_lx_estimate_frame_motion(*first, *second, config, motion) != QZ_LX_ME_FOUND) {
    LX_LOG(INFO, QZ_LX_WARP_ENGINE_REF, "Failed to estimate global motion using gaussian pyramids");
    return QZ_LX_ERR_NONE;
  }
  LX_CHECK(is_supported, QZ_LX_ERR_BAD_ARGUMENT, QZ_LX_WARP_ENGINE_REF,
           "Unsupported motion model specified");
  *output = {motion, qz_lx_motion_exceeds_margins(width, height, motion)};
  return QZ_LX_ERR_NONE;
}

// Builds a pyramid over each luma and hands both to qz_lx_global_me_multires, the only step here
// that writes the output. An error returned before that call leaves the output untouched.
qz_lx_err qz_lx_global_me(qz_lx_global_me_output* output, const qz_frame* first,
                          const qz_frame* second, const qz_lx_global_me_params* params) {
  if (!output) return QZ_LX_ERR_BAD_ARGUMENT;
  stopwatch watch;
  const scope_guard timing([&] { watch.lap("MotionEst"); });
  LX_CHECK(first && second && params, QZ_LX_ERR_BAD_ARGUMENT, QZ_LX_WARP_ENGINE_REF,
           "Uninitialized input/output arguments");
  LX_CHECK(first->size == second->size && have_one_size(*first, *second), QZ_LX_ERR_BAD_ARGUMENT,
           QZ_LX_WARP_ENGINE_REF, "Mismatch in the input container dimensions");
  // Tested before the pyramids are built. Left to the inner call, the same refusal would come back
  // as QZ_LX_ERR_INTERNAL.
  LX_CHECK(params->levels <= deepest_search(first->width), QZ_LX_ERR_BAD_ARGUMENT,
           QZ_LX_WARP_ENGINE_REF, "Search pyramid depth too large, maximum is %d",
           deepest_search(first->width));

  const plane<const uint8_t> lumas[] = {luma_of(*first), luma_of(*second)};
  multires_pyramid pyramids[2];
  // Each task assigns only its own element, so the two need no lock.
  platform::parallel_each(2, [&](int i) { pyramids[i] = {lumas[i], params->levels}; });
  const auto& [a, b] = pyramids;
  // The buffers are asked about first, since a pyramid without one tests false too and would be
  // reported as a lack of structures.
  LX_CHECK(!a.lacks_buffer() && !b.lacks_buffer(), QZ_LX_ERR_NO_MEMORY, QZ_LX_WARP_ENGINE_REF,
           "Failed to allocate gaussian pyramids");
  LX_CHECK(a && b, QZ_LX_ERR_NO_MEMORY, QZ_LX_WARP_ENGINE_REF,
           "Failed to allocate pyramid structures");
  // Whatever error the inner call gives becomes QZ_LX_ERR_INTERNAL, also the bad argument of an
  // unknown model. Finding no motion is no error there and passes as success.
  LX_CHECK(qz_lx_global_me_multires(output, &a, &b, params) == QZ_LX_ERR_NONE, QZ_LX_ERR_INTERNAL,
           QZ_LX_WARP_ENGINE_REF, "Failed to estimate global motion");
  return QZ_LX_ERR_NONE;
}

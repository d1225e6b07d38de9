// Two ways to judge a motion, and what follows from the verdict.
#include "registration/fallback_engine.h"

#include "registration/warp_coords.h"
#include "util/frame_convert.h"

// Judges whether a motion is small enough to warp by, then carries out the verdict on the frames
// and, where given, on the post-views. Creation picks one of two starts: one tests the margins and
// the mapped frame, the other computes the coordinates of a whole warp. Both end in reject or
// accept, which write the flag and fill the outputs. A start needs a successful fallback_init
// before it, since that is where the pointers are checked.
#define CHECK_SET(condition, message) \
  LX_CHECK(condition, QZ_LX_ERR_BAD_ARGUMENT, QZ_LX_WARP_ENGINE_REF, message)

namespace {

// Holds only pointers to the caller's frames, motion, flag and configuration, so these must
// outlive the engine's last start.
struct fallback_engine : qz_lx_engine {
  static constexpr engine_texts texts = {
      QZ_LX_WARP_ENGINE_REF, "Failed to start warping processing",
      "Failed while waiting warping processing", "fallback_process"};
  const qz_lx_context* ctx;
  fallback_frames frames;
  fallback_frames post_views;
  qz_lx_motion* motion;
  int32_t* flag;
  const qz_lx_fallback_config* config;
  bool initialised = false;
};

// The post-views go unchecked because they are optional; reject and accept skip a pair that lacks
// a frame they need. A failed check leaves `initialised` as it was.
qz_lx_err fallback_init(fallback_engine* engine) {
  CHECK_SET(engine, "Pointer to engine instance is NULL.");
  CHECK_SET(engine->ctx, "LX context isn't set.");
  CHECK_SET(engine->frames.input, "Input frame is NULL.");
  CHECK_SET(engine->frames.base, "Base frame is NULL.");
  CHECK_SET(engine->frames.output, "Output frame is NULL.");
  CHECK_SET(engine->motion, "Motion matrix is NULL.");
  CHECK_SET(engine->flag, "Fallback flag is NULL.");
  CHECK_SET(engine->config, "Fallback configuration is NULL.");
  engine->initialised = true;
  return QZ_LX_ERR_NONE;
}

qz_lx_err qz_lx_fallback_uninit(fallback_engine* engine) {
  if (engine) engine->initialised = false;
  return QZ_LX_ERR_NONE;
}

// Both verdicts speak in the name of the start that has reached them.
qz_lx_err reject(log_source start, const fallback_engine& engine) {
  LX_LOG(INFO, start, "Global motion is too large.");
  // Identity and flag are set before the action, so they stand even if the action is unknown or a
  // copy fails.
  qz_lx_motion_set_identity(*engine.motion);
  *engine.flag = 1;
  if (engine.config->action == fallback_leave_frames) return QZ_LX_ERR_NONE;
  LX_CHECK(engine.config->action == fallback_use_base, QZ_LX_ERR_INTERNAL, start,
           "Unknown fallback action required.");

  // A missing base or output counts as success. Where the output is the input, the copy overwrites
  // the input.
  const auto replace = [](const fallback_frames& it) {
    return !it.base || !it.output || qz_copy_frame(it.base, it.output) == 0;
  };
  LX_CHECK(replace(engine.frames), QZ_LX_ERR_INTERNAL, start,
           "Failed to replace an input frame with a base frame.");
  LX_CHECK(replace(engine.post_views), QZ_LX_ERR_INTERNAL, start,
           "Failed to replace an input pv frame with a base pv frame.");
  return QZ_LX_ERR_NONE;
}

qz_lx_err accept(log_source start, const fallback_engine& engine) {
  *engine.flag = 0;
  // An output that shares the input's data already holds the right picture, so nothing is copied.
  const auto pass_on = [](const fallback_frames& it) {
    if (!it.input || !it.output || it.input->data == it.output->data) return true;
    return qz_copy_frame(it.input, it.output) == 0;
  };
  LX_CHECK(pass_on(engine.frames), QZ_LX_ERR_INTERNAL, start,
           "Failed to copy an input frame to an output frame.");
  LX_CHECK(pass_on(engine.post_views), QZ_LX_ERR_INTERNAL, start,
           "Failed to copy an input pv frame to an output pv frame.");
  return QZ_LX_ERR_NONE;
}

qz_lx_err fallback_process_start(fallback_engine* engine) {
  CHECK_SET(engine, "Pointer to engine instance is NULL");
  CHECK_SET(engine->initialised, "Engine isn't initialized.");
  const auto [width, height] = luma_of(*engine->frames.input).size();
  const qz_lx_motion& motion = *engine->motion;
  // A motion within the margins is still rejected if mapping the whole frame by it gives a
  // coordinate that is infinite or not a number.
  const bool too_large = qz_lx_motion_exceeds_margins(width, height, motion) ||
                         !qz_lx_motion_map_block(0, 0, width, height, motion).are_finite();
  return (too_large ? reject : accept)(QZ_LX_WARP_ENGINE_REF.as(__func__), *engine);
}

// The descriptor serves only the verdict and is released on return. If it cannot be allocated,
// flag, motion and outputs stay as they were.
qz_lx_err fallback_process_start_qve(fallback_engine* engine) {
  CHECK_SET(engine, "Pointer to engine instance is NULL");
  CHECK_SET(engine->initialised, "Engine isn't initialized.");
  const auto [width, height] = luma_of(*engine->frames.input).size();
  const owned_warp_descr descr = qz_lx_warp_descr_alloc(engine->ctx, width, height);
  LX_CHECK(descr, QZ_LX_ERR_NO_MEMORY, QZ_LX_WARP_ENGINE_REF, "Out of memory.");
  const int variant = qz_lx_warp_fw_variant(engine->ctx->acc, engine->config->mode);
  const bool too_large = qz_lx_calc_warp_coords(
      *descr, {width, height}, qz_lx_warp_margins(width, height), *engine->motion, variant);
  // Both functions have one signature, so the verdict just selects which to call; __func__ makes
  // their messages name this start.
  return (too_large ? reject : accept)(QZ_LX_WARP_ENGINE_REF.as(__func__), *engine);
}

}  // namespace

owned_engine qz_lx_fallback_create(const qz_lx_context* ctx, fallback_frames frames,
                                   fallback_frames post_views, qz_lx_motion* motion,
                                   int32_t* fallback_flag, const qz_lx_fallback_config* config) {
  // A null configuration must not be read here; fallback_init is what reports it. Later changes of
  // the mode have no effect, while the action is read at each rejection.
  const bool by_nodes = config && config->mode == 1;
  const qz_lx_engine_ops ops = {
      .init = slot<fallback_init>,
      .uninit = slot<qz_lx_fallback_uninit>,
      .process_start = by_nodes ? slot<fallback_process_start_qve> : slot<fallback_process_start>};
  return create_engine<fallback_engine>(__func__, ops, ctx, frames, post_views, motion,
                                        fallback_flag, config);
}

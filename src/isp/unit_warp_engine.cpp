// The operations of the unit's warping engine.
#include "isp/unit_warp_engine.h"

#include "isp/fw_runner.h"
#include "isp/warp_args.h"
#include "registration/warp_coords.h"

// Runs the warping firmware in four steps. Init allocates and maps what the runs need and keeps it
// in a warp_work. Unless the motion is the identity, process_start turns it into node coordinates,
// fills the firmware's block and starts it, and process_wait collects that run. Uninit unmaps the
// memory before it is freed.
#define CHECK(condition, status, ...) \
  LX_CHECK(condition, QZ_LX_ERR_##status, QZ_LX_WARP_ENGINE_QVE, __VA_ARGS__)

namespace {

// What init makes.
struct warp_work {
  firmware<warping_params> warping;
  warp_nodes nodes;
  unit_frame own_output;
};

struct unit_warp_engine : qz_lx_engine {
  static constexpr engine_texts texts = {QZ_LX_WARP_ENGINE_QVE, "Failed to start firmware",
                                         "Failed while waiting for firmware"};
  const qz_lx_context* ctx;
  const device_frame* input;
  const device_frame* output;
  const qz_lx_motion* motion;
  std::unique_ptr<warp_work> work = nullptr;
};

qz_lx_err init(unit_warp_engine* engine) {
  CHECK(engine, BAD_ARGUMENT, "Pointer to arguments instance is not set");
  CHECK(engine->ctx && engine->input && engine->motion, BAD_ARGUMENT,
        "Engine arguments are not set");
  const qz_lx_context& ctx = *engine->ctx;
  // The tables and the engine's own output get their size here, once. process_start does not
  // enlarge them, so the input must keep this size.
  const ruk_size size = luma_of(*engine->input).size();
  std::unique_ptr work = new_record<warp_work>();
  CHECK(work && work->warping.args.allocate(ctx), NO_MEMORY, "Failed to allocate warping args.");
  CHECK(work->nodes.allocate(&ctx, size), NO_MEMORY, "Out of memory.");
  // Null if the caller gave an output, which skips both the allocation below and the mapping.
  unit_frame* const own_output = engine->output ? nullptr : &work->own_output;
  CHECK(
      !own_output || own_output->allocate(&ctx, qz_lx_warp_margins(size.width, size.height).padded),
      NO_MEMORY, "Out of memory.");
  if (fw_init_map_args_warping(ctx.acc, {&work->nodes, 1}, own_output) != QZ_LX_ALGO_OK) {
    return QZ_LX_ERR_INTERNAL;
  }
  // Handed over last: after a failure above, the local record is destroyed and a fresh engine
  // still has no work, so check_run refuses to run it.
  engine->work = std::move(work);
  return QZ_LX_ERR_NONE;
}

qz_lx_err uninit(unit_warp_engine* engine) {
  CHECK(engine, BAD_ARGUMENT, "Pointer to argument instance is not set");
  // Taken out of the engine first, so a second uninit finds nothing and succeeds. The record lives
  // until this function ends, past the unmapping that needs it.
  const std::unique_ptr work = std::move(engine->work);
  if (!work) return QZ_LX_ERR_NONE;
  const bool unmapped = fw_init_unmap_args_warping({&work->nodes, 1}, &work->own_output) == 0;
  return unmapped ? QZ_LX_ERR_NONE : QZ_LX_ERR_INTERNAL;
}

// The calling step's name goes into the log source, so an error line points to that step. Input
// and motion are not tested here, since work exists only after init has tested them.
qz_lx_err check_run(const unit_warp_engine* engine, const char* function) {
  const log_source source = QZ_LX_WARP_ENGINE_QVE.as(function);
  LX_CHECK(engine, QZ_LX_ERR_BAD_ARGUMENT, source, "Arguments instance not set");
  LX_CHECK(engine->ctx, QZ_LX_ERR_BAD_ARGUMENT, source, "LX context not set");
  LX_CHECK(engine->work, QZ_LX_ERR_INTERNAL, source, "Engine isn't initialized.");
  return QZ_LX_ERR_NONE;
}

qz_lx_err process_start(unit_warp_engine* engine) {
  if (const qz_lx_err refusal = check_run(engine, __func__)) return refusal;
  if (qz_lx_motion_is_identity(*engine->motion)) return QZ_LX_ERR_NONE;
  auto& [warping, nodes, own_output] = *engine->work;
  const qz_lx_acc_api* const acc = engine->ctx->acc;
  const device_frame& input = *engine->input;
  const device_frame output = engine->output ? *engine->output : own_output.view();

  const warp_margins margins = {luma_of(output).size(),
                                qz_lx_warp_margins(input.width, input.height).margin};
  // The tables were mapped by init and are rewritten for each motion, so this must be complete
  // before the firmware starts.
  CHECK(qz_lx_calc_warp_coords(*nodes.descr, luma_of(input).size(), margins, *engine->motion,
                               qz_lx_warp_fw_variant(acc, QZ_LX_TARGET_QVE)) == 0,
        INTERNAL, "Warping coordinates calculation failed.");
  stopwatch watch;
  const frame_to_warp frame = {input.address, &nodes};
  if (!fw_init_set_args_warping(warping.args, input, {&frame, 1}, output, margins.margin)) {
    return QZ_LX_ERR_INTERNAL;
  }
  watch.lap("fw_init_set_args_warping", 0);
  if (qz_lx_start_isp_firmware(*acc, warping.args, qz_lx_fw_warping, warping.slot) < 0) {
    return QZ_LX_ERR_INTERNAL;
  }
  watch.lap("start_isp_firmware", 1);
  return QZ_LX_ERR_NONE;
}

qz_lx_err process_wait(unit_warp_engine* engine) {
  if (const qz_lx_err refusal = check_run(engine, __func__)) return refusal;
  // The same test as in process_start, where the identity started nothing. If the motion changed
  // in between, this could wait for a run that never began or leave one uncollected.
  if (qz_lx_motion_is_identity(*engine->motion)) return QZ_LX_ERR_NONE;
  auto& [slot, args] = engine->work->warping;
  stopwatch watch;
  if (qz_lx_wait_for_isp_firmware(*engine->ctx->acc, args, qz_lx_fw_warping, slot) < 0) {
    return QZ_LX_ERR_INTERNAL;
  }
  // A wait without an error is not enough: the run counts as finished only if completed is no
  // longer 0.
  CHECK(args.header().completed != 0, INTERNAL, "Warping firmware stalled");
  watch.lap("wait_for_isp_firmware", 0);
  return QZ_LX_ERR_NONE;
}

}  // namespace

owned_engine qz_lx_warp_create_qve(const qz_lx_context* ctx, const device_frame* input,
                                   const device_frame* output, const qz_lx_motion* motion) {
  constexpr qz_lx_engine_ops ops = {.init = slot<init>,
                                    .uninit = slot<uninit>,
                                    .process_start = slot<process_start>,
                                    .process_wait = slot<process_wait>};
  return create_engine<unit_warp_engine>(__func__, ops, ctx, input, output, motion);
}

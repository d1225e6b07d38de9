// One sequence of steps serves the three extensions.
#include "isp/ull_runs.h"

#include "base/trace.h"

namespace {

// Runs one firmware extension of the context and reports how it ended. The public functions differ
// only in their texts, in the member pointer that picks the extension, and in the lambda that
// fills its arguments; run() does the rest in a fixed order. The arguments live in the shared
// ctx.extensions and no lock is taken here, so callers must keep runs apart, as ull_compose does
// with in_use.
struct run_texts {
  const char* function;
  const char* name;
  const char* title;
  const char* timing;
};

// fill(args) says whether it has written them.
template <class Params, class Fill>
qz_lx_algo_status run(const run_texts& texts, const qz_lx_context& ctx,
                      firmware<Params> fw_extensions::* which, Fill fill) {
  const log_source source = QZ_LX_ULL_ENGINES.as(texts.function);
  LX_CHECK(ctx.extensions && (ctx.extensions->*which).args.is_handed_over(),
           QZ_LX_ALGO_BAD_ARGUMENT, source, "%s firmware is not loaded.", texts.title);
  // Bound by reference, so that the fill writes into the extension's own arguments and not into a
  // copy.
  auto& [slot, args] = ctx.extensions->*which;
  stopwatch watch;
  // A refused fill may leave the block half written, so it returns before the firmware is started.
  LX_CHECK(fill(args), QZ_LX_ALGO_BAD_ARGUMENT, source, "Setting arguments failed!");
  // Only now can the regions be counted, as they follow from what the fill has written.
  LX_LOG(TRACE, source, "Number of ROIs in the %s engine (%d)", texts.name, args.block().regions());
  // The firmware's own word decides: a run that has finished counts, whatever failed after it.
  qz_lx_run_isp_firmware_em(ctx.acc, slot);
  LX_CHECK(args.header().completed == 1, QZ_LX_ALGO_FAILED, source, "%s firmware stalled",
           texts.title);
  watch.lap(texts.timing);
  return QZ_LX_ALGO_OK;
}

}  // namespace

qz_lx_algo_status qz_lx_ull_warping_run(const qz_lx_context& ctx, const qz_frame& base,
                                        std::span<const frame_to_warp> frames,
                                        const device_frame& warp_out, ruk_point margin) {
  LX_TRACE(QZ_LX_ULL_ENGINES);
  const auto fill = [&](fw_args<warping_params>& args) {
    return fw_init_set_args_warping(args, base, frames, warp_out, margin);
  };
  // __func__ is taken here and not in run(), so that log lines carry the public function's name.
  // The lambda may capture by reference because run() calls it before returning.
  return run({__func__, "warping", "Warping", "Warping        "}, ctx, &fw_extensions::warping,
             fill);
}

qz_lx_algo_status qz_lx_ull_mfnr_run(const qz_lx_context& ctx, const mfnr_params& params,
                                     std::span<const device_frame> frames,
                                     const extension_frames& result) {
  LX_TRACE(QZ_LX_ULL_ENGINES);
  const auto fill = [&](fw_args<mfnr_fw_params>& args) {
    return fw_init_set_args_mfnr(args, params, frames, result);
  };
  return run({__func__, "MFNR", "MFNR", "MFNR    "}, ctx, &fw_extensions::mfnr, fill);
}

qz_lx_algo_status qz_lx_ull_sce_run(const qz_lx_context& ctx, const qz_lx_sce_settings& settings,
                                    const device_frame& input, const extension_frames& result) {
  LX_TRACE(QZ_LX_ULL_ENGINES);
  const auto fill = [&](fw_args<sce_fw_params>& args) {
    return fw_init_set_args_sce(args, settings, input, result);
  };
  return run({__func__, "SCE", "SCE", "SCE    "}, ctx, &fw_extensions::sce, fill);
}

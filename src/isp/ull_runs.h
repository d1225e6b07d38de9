// The runs of the three extensions: fill the arguments, run, see that it has finished.
//
// A stall is QZ_LX_ALGO_FAILED. An extension that is not loaded, or a frame that is not mapped, is
// QZ_LX_ALGO_BAD_ARGUMENT, and nothing is run.
#pragma once

#include "isp/extensions.h"

qz_lx_algo_status qz_lx_ull_warping_run(const qz_lx_context& ctx, const qz_frame& base,
                                        std::span<const frame_to_warp> frames,
                                        const device_frame& warp_out, ruk_point margin);

qz_lx_algo_status qz_lx_ull_mfnr_run(const qz_lx_context& ctx, const mfnr_params& params,
                                     std::span<const device_frame> frames,
                                     const extension_frames& result);

qz_lx_algo_status qz_lx_ull_sce_run(const qz_lx_context& ctx, const qz_lx_sce_settings& settings,
                                    const device_frame& input, const extension_frames& result);

// The stages of HDR version 2 as firmware: fill the arguments, run, see that it has finished.
#include "isp/hdr_pipeline.h"

namespace {

template <class Params>
int run(const char* function, hdr_pipeline& pipeline, firmware<Params>& program, qz_lx_fw_id id,
        const char* stalled) {
  stopwatch watch;
  if (qz_lx_run_isp_firmware(*pipeline.ctx->acc, program.args, id, program.slot) < 0) return -1;
  LX_CHECK(program.args.header().completed != 0, -1, QZ_LX_HDR_V2.as(function), "%s", stalled);
  watch.lap("run_isp_firmware", 1);
  return 0;
}

int qz_lx_hdr_multires_start_acc(hdr_pipeline& pipeline, int levels,
                                 std::span<const pyramid_job> jobs) {
  auto& [slot, args] = pipeline.multires;
  stopwatch watch;
  fw_init_set_args_multires(args, levels, jobs);
  watch.lap("fw_init_set_args_multires", 0);
  if (qz_lx_start_isp_firmware(*pipeline.ctx->acc, args, qz_lx_fw_multires, slot) < 0) return -1;
  watch.lap("start_isp_firmware", 1);
  return 0;
}

int wait_for_multires(const char* function, hdr_pipeline& pipeline, int stage_number) {
  auto& [slot, args] = pipeline.multires;
  stopwatch watch;
  if (qz_lx_wait_for_isp_firmware(*pipeline.ctx->acc, args, qz_lx_fw_multires, slot) < 0) return -1;
  watch.lap("wait_for_isp_firmware", stage_number);
  LX_CHECK(args.header().completed != 0, -1, QZ_LX_HDR_V2.as(function),
           "Multiresolution firmware stalled");
  return 0;
}

int qz_lx_hdr_multires_wait_acc(hdr_pipeline& pipeline) {
  return wait_for_multires(__func__, pipeline, 0);
}

int qz_lx_hdr_multires_run_acc(hdr_pipeline& pipeline, int levels,
                               std::span<const pyramid_job> jobs) {
  if (qz_lx_hdr_multires_start_acc(pipeline, levels, jobs) < 0) return -1;
  return wait_for_multires(__func__, pipeline, 2);
}

int qz_lx_hdr_deghosting_run_acc(hdr_pipeline& pipeline, const device_frame& reference,
                                 std::span<const deghost_job> jobs) {
  stopwatch watch;
  fw_init_set_args_deghost(pipeline.deghosting.args, reference, jobs);
  watch.lap("fw_init_set_args_deghost");
  return run(__func__, pipeline, pipeline.deghosting, qz_lx_fw_deghosting,
             "Deghosting firmware stalled");
}

int qz_lx_hdr_lumaproc_run_acc(hdr_pipeline& pipeline, const lumaproc_job& job) {
  stopwatch watch;
  fw_init_set_args_lumaproc(pipeline.lumaproc.args, job);
  watch.lap("fw_init_set_args_lumaproc");
  return run(__func__, pipeline, pipeline.lumaproc, qz_lx_fw_lumaproc, "Lumaproc firmware stalled");
}

int qz_lx_hdr_chromaproc_run_acc(hdr_pipeline& pipeline, const chromaproc_job& job) {
  stopwatch watch;
  fw_init_set_args_chromaproc(pipeline.chromaproc.args, job);
  watch.lap("fw_init_set_args_chromaproc");
  return run(__func__, pipeline, pipeline.chromaproc, qz_lx_fw_chromaproc,
             "Chromaproc firmware stalled");
}

}  // namespace

constexpr qz_lx_hdr_stage_runners hdr_firmware_runners = {
    qz_lx_hdr_multires_run_acc,   qz_lx_hdr_multires_start_acc, qz_lx_hdr_multires_wait_acc,
    qz_lx_hdr_deghosting_run_acc, qz_lx_hdr_lumaproc_run_acc,   qz_lx_hdr_chromaproc_run_acc};

// The stages of HDR version 2 on the processor. Those that work on chroma take planar frames.
#include "hdr/chroma_blend_ref.h"
#include "hdr/deghost_ref.h"
#include "hdr/luma_blend_ref.h"
#include "isp/hdr_pipeline.h"
#include "registration/multires_pyramid.h"
#include "util/frame_convert.h"

namespace {

owned_frame planar_like(const qz_frame& frame) {
  return owned_frame(qz_alloc_frame(frame.width, frame.height, qz_frame_format_yuv420));
}

int qz_lx_hdr_multires_run_no_acc(hdr_pipeline&, int levels, std::span<const pyramid_job> jobs) {
  shared_status status;
  for (pyramid_job job : jobs) {
    status.report(qz_lx_build_multires_pyramid(&job.frame, job.mapping, levels, &job.pyramid));
  }
  LX_CHECK(status.get() == rukStsNoErr, -1, QZ_LX_HDR_V2, "Failed to compute multires output");
  return 0;
}

bool deghost(const qz_frame& reference_frame, std::span<const deghost_job> jobs,
             log_source runner) {
  const owned_frame reference = qz_convert_frame(reference_frame, qz_frame_format_yuv420);
  const owned_frame other = planar_like(reference_frame);
  const owned_frame result = planar_like(reference_frame);
  LX_CHECK(reference && other && result, false, runner, "YUV420 deghost frames allocation failed");
  return std::ranges::all_of(jobs, [&](const deghost_job& job) {
    return convert_nv12_to_yuv420(&job.aligned, other.get()) == 0 &&
           qz_lx_deghost_selection_blend(planes_of(*reference), planes_of(*other),
                                         planes_of(*result), *job.params) == QZ_LX_ALGO_OK &&
           convert_nv12_to_yuv420(result.get(), &job.output) == 0;
  });
}

int qz_lx_hdr_deghosting_run_no_acc(hdr_pipeline&, const device_frame& reference,
                                    std::span<const deghost_job> jobs) {
  LX_CHECK(deghost(reference, jobs, QZ_LX_HDR_V2.as(__func__)), -1, QZ_LX_HDR_V2,
           "Failed to compute deghosting output");
  return 0;
}

int qz_lx_hdr_lumaproc_run_no_acc(hdr_pipeline&, const lumaproc_job& job) {
  constexpr int kernel_size = 5;
  const hdr_frames inputs = {job.inputs[0], job.inputs[1], job.inputs[2]};
  const ruk_status status = qz_lx_luma_blend(inputs, job.levels, kernel_size, job.sharpening_levels,
                                             job.sharpness, job.weights, job.output);
  LX_CHECK(status == rukStsNoErr, -1, QZ_LX_HDR_V2, "Failed to compute lumaproc output");
  return 0;
}

bool blend_chroma(const chromaproc_job& job, log_source runner) {
  owned_frame owners[hdr_frame_count];
  hdr_frames inputs;
  for (int k = 0; k < hdr_frame_count; k++) {
    owners[k] = planar_like(job.inputs[k]);
    LX_CHECK(owners[k], false, runner, "YUV420 chromaproc input allocation failed.");
    inputs[k] = *owners[k];
    LX_CHECK(convert_nv12_to_yuv420(&job.inputs[k], &inputs[k]) == 0, false, runner,
             "Conversion of input frames failed.");
  }
  const owned_frame result = planar_like(job.output);
  LX_CHECK(result, false, runner, "YUV420 chromaproc output allocation failed.");
  LX_CHECK(qz_lx_chroma_blend(inputs, luma_of(job.output), *result, job.segments, job.tone) == 0,
           false, runner, "Chroma blending failed.");
  LX_CHECK(convert_nv12_to_yuv420(result.get(), &job.output) == 0, false, runner,
           "Conversion of output frame failed.");
  return true;
}

int qz_lx_hdr_chromaproc_run_no_acc(hdr_pipeline&, const chromaproc_job& job) {
  LX_CHECK(blend_chroma(job, QZ_LX_HDR_V2.as(__func__)), -1, QZ_LX_HDR_V2,
           "Failed to compute chromaproc output.");
  return 0;
}

}  // namespace

// The start has done all the work.
constexpr qz_lx_hdr_stage_runners hdr_processor_runners = {
    qz_lx_hdr_multires_run_no_acc,   qz_lx_hdr_multires_run_no_acc,
    [](hdr_pipeline&) { return 0; }, qz_lx_hdr_deghosting_run_no_acc,
    qz_lx_hdr_lumaproc_run_no_acc,   qz_lx_hdr_chromaproc_run_no_acc};

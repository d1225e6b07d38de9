// The checks of a call of version 1, its raw dumps and its outputs.
#include "ull/call.h"

#include <algorithm>

#include "registration/frame_scaling.h"
#include "util/dumps.h"
#include "util/frame_convert.h"

namespace {

bool raw_dumps_are_wanted() { return qz_lx_get_dump_mask() & 0x4000; }

// An empty list passes whatever its pointer, while a null pointer with a positive count fails.
// accept_call relies on the latter for the two outputs, and turns down an empty call further on.
bool are_nv12(const qz_frame* frames, int count) {
  const auto is_nv12 = [](const qz_frame& frame) { return frame.format == qz_frame_format_nv12; };
  return count <= 0 || (frames && std::all_of(frames, frames + count, is_nv12));
}

}  // namespace

void ull_call::limit_to(int most_frames, log_source source) {
  if (count <= most_frames) return;
  LX_LOG(WARNING, source,
         "Maximum number of input frames (%d) has been exceeded. Excess frames will be ignored.",
         most_frames);
  // Only the count changes, so the first frames are the ones kept: of 10 with a limit of 8, the
  // last two are dropped.
  count = most_frames;
}

// The formats are checked before the limit applies, so even a frame that would be dropped must be
// NV12. That check also rules out null outputs before they are dereferenced.
qz_lx_err accept_call(ull_call& call, int most_frames, log_source source) {
  LX_CHECK(are_nv12(call.in, call.count) && are_nv12(call.in_pv, call.count) &&
               are_nv12(call.out, 1) && are_nv12(call.out_pv, 1),
           QZ_LX_ERR_BAD_ARGUMENT, source,
           "Unsupported frame format. NV12 is the only acceptable format.");
  const qz_frame& out = *call.out;
  LX_CHECK(call.out_pv->width <= out.width && call.out_pv->height <= out.height,
           QZ_LX_ERR_BAD_ARGUMENT, source, "Postview frame is larger than output frame.");
  LX_LOG(INFO, source, "Ultra Low Light");
  call.limit_to(most_frames, source);

  // The count is tested first because `inputs()` casts it to an unsigned size, and because `in[0]`
  // is read below.
  LX_CHECK(call.count > 0 && std::ranges::all_of(call.inputs(), holds_its_pixels) &&
               holds_its_pixels(out) && holds_its_pixels(*call.out_pv),
           QZ_LX_ERR_BAD_ARGUMENT, source, "Invalid input args.");
  // Strides are compared with that of the first input only; the output may have another one.
  const auto matches = [&](const qz_frame& frame) {
    return have_one_size(frame, out) && frame.stride == call.in[0].stride;
  };
  LX_CHECK(std::ranges::all_of(call.inputs(), matches), QZ_LX_ERR_SIZE_MISMATCH, source,
           "Input and output sizes do not match.");
  return QZ_LX_ERR_NONE;
}

void dump_inputs(const ull_call& call, const qz_lx_ull_config& config) {
  if (!raw_dumps_are_wanted()) return;
  // Runs over the count as accept_call has limited it, provided that was called first.
  for (int i = 0; i < call.count; i++) {
    log_frame_with_trailer(call.in[i], config.runtime_copy, {"in%d", i});
  }
}

void dump_output(const ull_call& call, const qz_lx_ull_config& config) {
  if (raw_dumps_are_wanted()) log_frame_with_trailer(*call.out, config.runtime_copy, "out");
}

qz_lx_err write_outputs(const qz_frame& result, const ull_call& call, log_source source) {
  stopwatch watch;
  const qz_frame post_view = as_planar(*call.out_pv);
  // The post view is scaled from the planar result, not from the converted output. A failure here
  // is reported only after the main output has been converted, so that one is still written.
  const bool scaled = qz_lx_scale_qz_frame(&result, &post_view, qz_lx_scale_interp_bilinear) == 0;
  LX_CHECK(convert_nv12_to_yuv420(&result, call.out) == 0, QZ_LX_ERR_PROCESSING, source,
           "Failed to convert out frame.");
  LX_CHECK(scaled && convert_nv12_to_yuv420(&post_view, call.out_pv) == 0, QZ_LX_ERR_PROCESSING,
           source, "Failed to convert out_pv frame.");
  watch.lap("OutputConv    ", 6);
  return QZ_LX_ERR_NONE;
}

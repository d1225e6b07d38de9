// The front of HDR: instances, the checks of a call, and the bypass.
#include "api/frame_traces.h"
#include "api/tuning.h"
#include "base/status.h"
#include "hdr/fallback.h"
#include "isp/hdr_v2_compose.h"
#include "platform/platform.h"
#include "util/frame_convert.h"

namespace {

constexpr uint16_t hdr_record = 708;

// Instances ---------------------------------------------------------------------------------------

const qz_lx_hdr_version_ops* operations_of(int target) {
  // QVE and REF share one set of operations. An unknown target gives null, which
  // qz_lx_hdr_init_priv turns into QZ_LX_ERR_BAD_ARGUMENT.
  if (target == QZ_LX_TARGET_HOST) return qz_lx_hdr_cpu_get_ops();
  return target == QZ_LX_TARGET_QVE || target == QZ_LX_TARGET_REF ? qz_lx_hdr_v2_get_ops()
                                                                  : nullptr;
}

qz_lx_err qz_lx_hdr_init_config(qz_lx_hdr_instance& instance) {
  LX_CHECK(instance.ops->init_config(&instance.config) == QZ_LX_ERR_NONE, QZ_LX_ERR_INTERNAL,
           QZ_LX_HDR, "HDR configuration initialization failed.");
  return QZ_LX_ERR_NONE;
}

// A failure ends just this helper, so free_instance still goes on to delete the instance.
void qz_lx_hdr_uninit_config(qz_lx_hdr_instance& instance) {
  LX_CHECK(instance.ops->uninit_config(&instance.config) == QZ_LX_ERR_NONE, , QZ_LX_HDR,
           "HDR configuration uninit failed.");
}

// Without ops the configuration was never initialised, so there is nothing to undo but the
// allocation. This doesn't run ops->uninit; qz_lx_hdr_uninit does that beforehand.
void free_instance(qz_lx_hdr_instance* instance) {
  if (instance->ops) qz_lx_hdr_uninit_config(*instance);
  delete instance;
}

// Builds the instance in steps and hands it over at the very end. Until then *out is null and the
// local owner frees the instance on each early return, so a caller never sees a half-built one.
qz_lx_err qz_lx_hdr_init_priv(qz_lx_hdr_instance** out, qz_lx_context* ctx, int width, int height,
                              const qz_lx_binary_data* tuning, int target) {
  LX_CHECK(out, QZ_LX_ERR_BAD_ARGUMENT, QZ_LX_HDR, "NULL pointer passed as argument to function.");
  *out = nullptr;
  // The record moves to an owner whose deleter is free_instance, since a plain delete would skip
  // uninit_config.
  owned<qz_lx_hdr_instance, free_instance> instance(new_record<qz_lx_hdr_instance>().release());
  LX_CHECK(instance, QZ_LX_ERR_NO_MEMORY, QZ_LX_HDR, "Failed to allocate HDR instance.");
  instance->ops = operations_of(target);
  LX_CHECK(instance->ops, QZ_LX_ERR_BAD_ARGUMENT, QZ_LX_HDR, "Target not supported.");
  qz_lx_err status = qz_lx_hdr_init_config(*instance);
  LX_CHECK(status == QZ_LX_ERR_NONE, status, QZ_LX_HDR, "HDR configuration initialization failed.");

  qz_lx_hdr_data& data = instance->hdr_data;
  read_tuning(tuning, hdr_record, data);
  // The order matters: tuning works on the data just read and the configuration set up above, and
  // ops->init then receives the instance with both in place.
  qz_lx_hdr_tune(data, instance->config);
  status = instance->ops->init(*instance, ctx, width, height, target);
  LX_CHECK(status == QZ_LX_ERR_NONE, status, QZ_LX_HDR, "HDR initialization failed.");

  LX_LOG(INFO, QZ_LX_HDR,
         "HDR data: hdr_level (%u), dg_luma_thr (%u), dg_chroma_thr (%u), luma_highlights (%u), "
         "luma_mid_tones (%u), luma_shadows (%u), luma_sharpness (%u), chroma_highlights_sat (%u), "
         "chroma_transient_width (%u).",
         data.hdr_level, data.dg_luma_thr, data.dg_chroma_thr, data.luma_highlights,
         data.luma_mid_tones, data.luma_shadows, data.luma_sharpness, data.chroma_highlights_sat,
         data.chroma_transient_width);
  *out = instance.release();
  return QZ_LX_ERR_NONE;
}

// Checks ------------------------------------------------------------------------------------------

constexpr log_source checks = QZ_LX_HDR.as("hdr_validate_inputs");
// Returns false from the function it stands in, so a helper's caller has to test the result and
// pass the refusal on.
#define REQUIRE(condition, ...) LX_CHECK(condition, false, checks, __VA_ARGS__)

bool is_nv12(const qz_frame& frame) {
  REQUIRE(frame.format == qz_frame_format_nv12,
          "Unsupported frame format (%d), only NV12 acceptable\n", frame.format);
  return true;
}

// An input may be larger than the output but not smaller: 4096x3072 passes for an output of
// 4000x3000, while 4096x2992 fails on height.
bool covers_output(int i, const qz_frame& input, const qz_frame& output) {
  REQUIRE(input.width >= output.width,
          "Input frame %d width (%d) is less than output frame width (%d)\n", i, input.width,
          output.width);
  REQUIRE(input.height >= output.height,
          "Input frame %d height (%d) is less than output frame height (%d)\n", i, input.height,
          output.height);
  REQUIRE(input.stride >= output.stride,
          "Input frame %d stride (%d) is less than output frame stride (%d)\n", i, input.stride,
          output.stride);
  REQUIRE(input.size >= output.size,
          "Input frame %d size (%d) is less than output frame size (%d)\n", i, input.size,
          output.size);
  return true;
}

// Post views must match the output's width and height exactly. YUY2 is let through because
// qz_lx_hdr_compose converts it to NV12 before use.
bool matches_post_view(int i, const qz_frame& input, const qz_frame& output) {
  REQUIRE(input.format == qz_frame_format_nv12 || input.format == qz_frame_format_yuy2,
          "Unsupported postview frame format (%d)\n", input.format);
  REQUIRE(input.width == output.width,
          "Input postview frame %d has different width (%d) than output postview frame (%d)\n", i,
          input.width, output.width);
  REQUIRE(input.height == output.height,
          "Input postview frame %d has different height (%d) than output postview frame (%d)\n", i,
          input.height, output.height);
  return true;
}

// Null pointers and the count are settled first, as everything after them dereferences the frames
// and indexes the arrays up to count.
bool hdr_validate_inputs(const qz_lx_hdr_instance* instance, const qz_frame* output,
                         const qz_frame* output_pv, const qz_frame* inputs,
                         const qz_frame* input_pvs, int count,
                         const qz_lx_hdr_runtime_params* params) {
  REQUIRE(instance, "HDR instance not set.");
  REQUIRE(params, "HDR configuration not set.");
  REQUIRE(output && output_pv && inputs && input_pvs, "Invalid input args.");
  REQUIRE(count == hdr_frame_count, "Unsupported number of input frames (MAX = %d)",
          hdr_frame_count);
  if (!is_nv12(*output) || !is_nv12(*output_pv)) return false;
  LX_LOG(TRACE, checks, "HDR handle (%p) for %d input frames.", instance, count);
  trace_outputs(checks, *output, *output_pv);
  // NV12 halves chroma in both directions, so a post view one pixel wide or high has no whole
  // chroma sample (1 / 2 = 0), while 2x2 has one. Testing the output is enough, since the input
  // post views must have its size.
  const bool has_chroma = output_pv->width > 1 && output_pv->height > 1;
  // A failure here is remembered, not returned at once, so the loop can still trace the frames and
  // report a more specific mismatch first.
  bool whole = has_chroma && holds_its_pixels(*output) && holds_its_pixels(*output_pv);
  for (int i = 0; i < count; i++) {
    // Traced before its checks, so a refused frame's values are in the log next to the reason.
    trace_input(checks, i, inputs[i], input_pvs[i]);
    if (!is_nv12(inputs[i]) || !covers_output(i, inputs[i], *output)) return false;
    if (!matches_post_view(i, input_pvs[i], *output_pv)) return false;
    whole = whole && holds_its_pixels(inputs[i]) && holds_its_pixels(input_pvs[i]);
  }
  REQUIRE(whole, "Invalid input args.");
  return true;
}

#undef REQUIRE

// The bypass --------------------------------------------------------------------------------------

qz_lx_err qz_lx_hdr_bypass(const qz_frame& input, const qz_frame& input_pv, const qz_frame& output,
                           const qz_frame& output_pv) {
  // Stricter than covers_output, which accepts a larger input: a frame that passed validation can
  // still end here with QZ_LX_ERR_SIZE_MISMATCH.
  LX_CHECK(input.size == output.size, QZ_LX_ERR_SIZE_MISMATCH, QZ_LX_HDR,
           "Input and output sizes do not match.");
  copy_centre(input, output);
  LX_CHECK(qz_copy_frame(&input_pv, &output_pv) == 0, QZ_LX_ERR_INTERNAL, QZ_LX_HDR,
           "HDR bypass copy failed.");
  return QZ_LX_ERR_NONE;
}

}  // namespace

qz_lx_err qz_lx_hdr_init(qz_lx_hdr_instance** out, qz_lx_context* ctx, int width, int height,
                         const qz_lx_binary_data* tuning, int target) {
  const platform::default_arithmetic arithmetic;
  stopwatch watch;
  // The status is kept so that the lap is recorded for failed starts as well.
  const qz_lx_err status = qz_lx_hdr_init_priv(out, ctx, width, height, tuning, target);
  watch.lap("qz_lx_hdr_init");
  return status;
}

// ops->uninit must run while the instance and its configuration still exist; free_instance then
// undoes the configuration and deletes the instance, leaving the caller's pointer dangling.
qz_lx_err qz_lx_hdr_uninit(qz_lx_hdr_instance* instance) {
  LX_CHECK(instance, QZ_LX_ERR_BAD_ARGUMENT, QZ_LX_HDR, "HDR instance not set.");
  LX_CHECK(instance->ops, QZ_LX_ERR_BAD_ARGUMENT, QZ_LX_HDR, "HDR isn't properly initialized.");
  instance->ops->uninit(*instance);
  free_instance(instance);
  return QZ_LX_ERR_NONE;
}

qz_lx_err qz_lx_hdr_compose(qz_lx_hdr_instance* instance, qz_frame* output, qz_frame* output_pv,
                            const qz_frame* inputs, const qz_frame* input_pvs, int count,
                            const qz_lx_hdr_runtime_params* params) {
  const platform::default_arithmetic arithmetic;
  // Has to come first: the lines below read three post views and dereference the outputs, the
  // instance and params without further tests.
  LX_CHECK(hdr_validate_inputs(instance, output, output_pv, inputs, input_pvs, count, params),
           QZ_LX_ERR_BAD_ARGUMENT, QZ_LX_HDR, "Invalid HDR inputs.");

  // These are copies, so replacing one with its converted frame leaves the caller's array alone.
  hdr_frames post_views = {input_pvs[0], input_pvs[1], input_pvs[2]};
  // Owns the converted pixels, which post_views merely points to, and so must live until compose
  // or the bypass has returned.
  owned_frame unpacked[hdr_frame_count];
  for (int i = 0; i < hdr_frame_count; i++) {
    if (post_views[i].format == qz_frame_format_nv12) continue;
    unpacked[i] = qz_convert_frame(post_views[i], qz_frame_format_nv12);
    LX_CHECK(unpacked[i], QZ_LX_ERR_NO_MEMORY, QZ_LX_HDR, "Failed to convert HDR inputs.");
    post_views[i] = *unpacked[i];
  }

  // At level 0 the result is the reference frame alone, and params goes unused. Conversion comes
  // earlier because the bypass copies the post view to an NV12 output.
  if (instance->hdr_data.hdr_level == 0) {
    LX_LOG(INFO, QZ_LX_HDR, "Bypassing HDR.");
    return qz_lx_hdr_bypass(inputs[hdr_reference], post_views[hdr_reference], *output, *output_pv);
  }
  instance->config.gamma_table = params->gamma_table;
  instance->config.gamma_count = params->gamma_count;
  // The table belongs to the caller and is borrowed for this call, so the pointer is cleared on
  // return; gamma_count keeps its old value and means nothing without it. As the configuration is
  // shared by calls on one instance, they must not overlap.
  const scope_guard give_back([&] { instance->config.gamma_table = nullptr; });
  return instance->ops->compose(*instance, *output, *output_pv, nullptr,
                                {inputs[0], inputs[1], inputs[2]}, post_views);
}

// The instance isn't looked at, so null succeeds too.
qz_lx_err qz_lx_hdr_abort(qz_lx_hdr_instance*) { return QZ_LX_ERR_NONE; }

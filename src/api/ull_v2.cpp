// The front of ULL version 2: instances, the checks of a call, what the gain decides, and the
// bypass, in which every failure ends.
#include "api/frame_traces.h"
#include "api/tuning.h"
#include "api/ull.h"
#include "kit/stat/alpha.h"
#include "registration/frame_scaling.h"
#include "ull/v2_instance.h"
#include "util/dumps.h"
#include "util/frame_convert.h"
#include "util/plane_ops.h"

namespace {

// Composes several NV12 frames into one, and tries to leave the host a picture even when that
// fails. Init lays a tuning record over the built-in values and deals them out to the stages'
// settings in the instance. Compose then checks the call, stores the gain in the instance, lets
// the operations merge the frames, blends by gain and scales the output into its postview. When a
// step fails or the level is 0, the first input and its postview are copied out instead; a
// failure's status is still returned.
constexpr qz_lx_ull_data built_in = {.ULL_Level = 1,
                                     .deghost_strength = 128,
                                     .luma_denoising = 144,
                                     .chroma_denoising = 255,
                                     .enhancement_strength = 128,
                                     .noise = {26, -33}};

constexpr log_source front = QZ_LX_ULL_V2.as("qz_lx_ull_v2_compose");

// The binding follows the order of the members of qz_lx_ull_data, so a change there must be
// matched here. The level is not dealt out, since qz_lx_ull_v2_compose reads it from the data
// itself.
void tune(qz_lx_ull_v2_instance& instance) {
  const auto [level, deghost, luma, chroma, enhancement, noise] = instance.data;
  instance.wfb_tuning = {deghost, noise};
  instance.sfnr_luma_tuning = {luma, enhancement};
  instance.sfnr_chroma_tuning = {chroma, enhancement, noise};
  instance.sce_tuning = {luma, chroma, enhancement};
}

void dump(uint32_t bit, const qz_frame* frames, int count, const char* name) {
  // Outputs are dumped after failed calls too, so null and frames without pixels must be expected.
  // A single frame without its pixels drops the whole list.
  if (!(qz_lx_get_dump_mask() & bit) || !frames) return;
  const std::span list(frames, count);
  if (std::ranges::all_of(list, holds_its_pixels)) qz_lx_log_qz_frame(1, list, {"%s", name});
}

// Checks ------------------------------------------------------------------------------------------

#define REQUIRE(condition, ...) LX_CHECK(condition, false, QZ_LX_ULL_V2, __VA_ARGS__)

bool qz_lx_ull_check_frames(const ull_call& call) {
  const log_source checks = QZ_LX_ULL_V2.as(__func__);
  const auto& [out, out_pv, in, in_pv, count] = call;
  REQUIRE(in && out && in_pv && out_pv, "NULL pointer passed as function argument.");
  for (int i = 0; i < count; i++) {
    trace_input(checks, i, in[i], in_pv[i]);
    REQUIRE(in[i].format == qz_frame_format_nv12,
            "Unsupported input frame format (%d), only NV12 acceptable\n", in[i].format);
    REQUIRE(in_pv[i].format == qz_frame_format_nv12,
            "Unsupported input post-view frame format (%d), only NV12 acceptable\n",
            in_pv[i].format);
  }
  trace_outputs(checks, *out, *out_pv);
  REQUIRE(out->format == qz_frame_format_nv12,
          "Unsupported output frame format (%d), only NV12 acceptable\n", out->format);
  REQUIRE(out_pv->format == qz_frame_format_nv12,
          "Unsupported output post-view frame format (%d), only NV12 acceptable\n", out_pv->format);
  for (int i = 0; i < count; i++) {
    REQUIRE(have_one_size(in[i], *out),
            "All input and output frames should be of the same dimensions\n");
    REQUIRE(have_one_size(in_pv[i], *out_pv) && in_pv[i].width <= in[i].width &&
                in_pv[i].height <= in[i].height,
            "All input and output post-view frames should be of the same dimensions\n");
  }
  // The loops above do nothing for a count of 0 or less, so that is caught here. Of the input
  // postviews only the first must hold pixels: compose reads none of them, and the bypass just
  // that one.
  REQUIRE(count > 0 && std::ranges::all_of(call.inputs(), holds_its_pixels) &&
              holds_its_pixels(*in_pv) && holds_its_pixels(*out) && holds_its_pixels(*out_pv),
          "Invalid input args.");
  return true;
}

#undef REQUIRE

// The gain ----------------------------------------------------------------------------------------

// Returns the total gain: 0 if it is negative or no number.
float qz_lx_ull_apply_runtime_settings(const qz_lx_runtime_params& params,
                                       qz_lx_ull_v2_instance& instance) {
  // The order of the arguments matters: std::max returns its first one when the comparison is
  // false, as it is with a NaN.
  const float gain = std::max(0.0f, params.gain_a * params.gain_b);
  // Capped before the conversion, as a larger float might not fit the integer. A gain of 2.5 gives
  // 640 here and 3 in sce_runtime below; a gain of 300 gives 65535 and 255.
  instance.gain_in_256ths = uint32_t(std::min(gain * 256, 65535.0f));
  instance.sce_runtime = {.sce_fallback = 0,
                          .chroma_denoise = 0,  // SFNR-UV has done that
                          .chroma_epsilon = 120,
                          .roi_ratio = 4,
                          .gain = uint8_t(round_half_away(std::min(gain, 255.0f)))};
  LX_LOG(INFO, QZ_LX_ULL_V2, "ULL: total_gain = %f", gain);
  return gain;
}

// At a low gain the luma of the first frame is kept, wholly or in part.
ruk_status blend_by_gain(float gain, plane<const uint8_t> first_frame, plane<uint8_t> result) {
  // The weight of the composed result, out of 255; the first frame gets the rest. A gain of 12,
  // halfway between 8 and 16, splits them about evenly. At 255 the result would not change, so the
  // pass is skipped.
  const uint8_t strength = uint8_t(qz_lx_interp_linear(8, 16, 0, 255, gain));
  if (strength == 255) return rukStsNoErr;
  LX_LOG(INFO, front, "Blending strength is %f", strength / 255.0);
  shared_status status;
  parallel_bands(result.size(), [&](int first, int last) {
    status.report(ruk_alpha_comp_c_8u_c1(
        first_frame[first], first_frame.step, 255 - strength, result[first], result.step, strength,
        result[first], result.step, {result.width, last - first}, ruk_alpha_plus));
  });
  return status.get();
}

// A call ------------------------------------------------------------------------------------------

qz_lx_err accept(const qz_lx_ull_v2_instance& instance, ull_call& call,
                 const qz_lx_runtime_params* params) {
  LX_CHECK(params, QZ_LX_ERR_BAD_ARGUMENT, front, "ULL configuration not set.");
  LX_LOG(TRACE, front, "ULL handle (%p) for %d input frames.", &instance, call.count);
  LX_CHECK(qz_lx_ull_check_frames(call), QZ_LX_ERR_INTERNAL, front,
           "Input/output frames check failed.");
  // Shortens the caller's copy of the call, so the dumps and compose see the same list. The checks
  // have covered all frames by then, so a bad one beyond the limit still fails the call.
  call.limit_to(ull_v2_most_frames, front);
  dump(0x1, call.in, call.count, "INPUT");
  dump(0x2, call.in_pv, call.count, "INPUT_PV");
  return QZ_LX_ERR_NONE;
}

qz_lx_err compose(qz_lx_ull_v2_instance& instance, const ull_call& call,
                  const qz_lx_runtime_params& params) {
  // The operations are given no runtime parameters, so the gain must be in the instance before
  // they run.
  const float gain = qz_lx_ull_apply_runtime_settings(params, instance);
  const qz_lx_err status = instance.ops->compose(instance, call.inputs(), *call.out);
  LX_CHECK(status == QZ_LX_ERR_NONE, status, front, "ULL platform specific compose failed.");
  LX_CHECK(blend_by_gain(gain, luma_of(*call.in), luma_of(*call.out)) == rukStsNoErr,
           QZ_LX_ERR_INTERNAL, front, "Failed to blend input and output frames");
  // Comes after the blend, so that the postview shows the finished picture.
  LX_CHECK(qz_lx_scale_qz_frame(call.out, call.out_pv, qz_lx_scale_interp_bilinear) == 0,
           QZ_LX_ERR_INTERNAL, front, "Scaling of the postview frame failed.");
  return QZ_LX_ERR_NONE;
}

// The frames may be those that failed the checks.
void copy_or_log(const qz_frame* input, const qz_frame* output, const char* failure) {
  const auto is_safe = [](const qz_frame* frame) { return !frame || holds_its_pixels(*frame); };
  LX_CHECK(is_safe(input) && is_safe(output) && qz_copy_frame(input, output) == 0, , front, "%s",
           failure);
}

// Both copies are tried even if the first one fails. A failure is only logged, as the status of
// the call is already settled.
void bypass(const ull_call& call) {
  LX_LOG(INFO, front, "Bypassing ULL.");
  if (call.count <= 0) return;
  copy_or_log(call.in, call.out, "Copying input to output frame failed.");
  copy_or_log(call.in_pv, call.out_pv, "Copying input postview to output postview frame failed. ");
}

}  // namespace

qz_lx_err qz_lx_ull_v2_init(qz_lx_ull_v2_instance*& out, qz_lx_context* ctx, int width, int height,
                            const qz_lx_binary_data* tuning, int target) {
  std::unique_ptr instance = new_record<qz_lx_ull_v2_instance>();
  LX_CHECK(instance, QZ_LX_ERR_NO_MEMORY, QZ_LX_ULL_V2, "Failed to allocate ULL instance.");
  if (target != QZ_LX_TARGET_V2_REF) qz_lx_log_plain("Target device not supported.");
  LX_CHECK(target == QZ_LX_TARGET_V2_REF, QZ_LX_ERR_BAD_ARGUMENT, QZ_LX_ULL_V2,
           "Target not supported.");
  instance->ops = qz_lx_ull_v2_ref_get_ops();

  // A reference into the instance, so read_tuning writes straight into it, and tune must wait
  // until that is done. Unlike in version 1, a record of level 1 is taken whole.
  qz_lx_ull_data& data = instance->data = built_in;
  read_tuning(tuning, ull_record, data);
  LX_LOG(INFO, QZ_LX_ULL_V2,
         "deghost_strength = %u, luma_nr_strength = %u, chroma_nr_strength = %u, "
         "enhancement_strength = %u",
         data.deghost_strength, data.luma_denoising, data.chroma_denoising,
         data.enhancement_strength);
  LX_LOG(INFO, QZ_LX_ULL_V2, "noise_dev_slope = %u, noise_dev_offset = %d",
         data.noise.noise_dev_slope, data.noise.noise_dev_offset);
  tune(*instance);

  const qz_lx_err status = instance->ops->init(*instance, ctx, width, height);
  LX_CHECK(status == QZ_LX_ERR_NONE, status, QZ_LX_ULL_V2, "ULL initialization failed.");
  out = instance.release();
  return QZ_LX_ERR_NONE;
}

qz_lx_err qz_lx_ull_v2_uninit(qz_lx_ull_v2_instance* instance) {
  instance->ops->uninit(*instance);
  delete instance;
  return QZ_LX_ERR_NONE;
}

qz_lx_err qz_lx_ull_v2_compose(qz_lx_ull_v2_instance& instance, ull_call call,
                               const qz_lx_runtime_params* params) {
  qz_lx_err status = accept(instance, call, params);
  const bool composes = status == QZ_LX_ERR_NONE && instance.data.ULL_Level != 0;
  if (composes) status = compose(instance, call, *params);
  // At level 0 the status is still success, so a bypass by choice reports no error. After a failed
  // compose the copy replaces whatever had been written to the outputs.
  if (!composes || status != QZ_LX_ERR_NONE) bypass(call);
  dump(0x100, call.out, 1, "OUTPUT");
  dump(0x200, call.out_pv, 1, "OUTPUT_PV");
  return status;
}

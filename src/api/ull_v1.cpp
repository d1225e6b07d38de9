// The front of ULL version 1: instances, the bypass, and the configuration of a call.
#include "api/tuning.h"
#include "api/ull.h"
#include "isp/ull_v1_compose.h"
#include "util/frame_convert.h"

namespace {

// Turns tuning data and a target into an instance, and each compose into a call of that target's
// operations. The tuning is settled at init; the runtime parameters come with each call and are
// joined with it in a config that lives no longer than the call. At level 0 the operations are
// left out, and the first frame and its postview are copied instead. Any failure is returned as it
// is, without falling back to that copy.
constexpr qz_lx_ull_data built_in = {.ULL_Level = 1,
                                     .deghost_strength = 110,
                                     .luma_denoising = 100,
                                     .chroma_denoising = 127,
                                     .enhancement_strength = 200,
                                     .noise = {162, 6831}};

// Null for any other target, which init turns into a bad argument. Of the targets 0 to 4 that a
// handle sends here, at most two are therefore accepted.
const qz_lx_ull_version_ops* operations_of(int target) {
  if (target == QZ_LX_TARGET_HOST) return qz_lx_ull_host_get_ops();
  return target == QZ_LX_TARGET_QVE ? qz_lx_ull_qve_get_ops() : nullptr;
}

// A record of level 1 tunes only the first three strengths.
qz_lx_ull_data data_of(const qz_lx_binary_data* tuning) {
  qz_lx_ull_data data = built_in;
  read_tuning(tuning, ull_record, data);
  // read_tuning replaces the whole struct, so the last two members are put back below: a level 1
  // record with an enhancement_strength of 50 still ends up with 200. With other levels the record
  // stays as it came.
  if (data.ULL_Level != 1) return data;
  data.enhancement_strength = built_in.enhancement_strength;
  data.noise = built_in.noise;
  return data;
}

constexpr log_source front = QZ_LX_ULL_V1.as("qz_lx_ull_v1_compose");

qz_lx_err pass_by(const qz_frame& input, const qz_frame& output, const char* mismatch) {
  // Input and output share their pixels, so there is nothing to copy, and the sizes are not
  // compared.
  if (input.data == output.data) return QZ_LX_ERR_NONE;
  LX_CHECK(input.size == output.size, QZ_LX_ERR_SIZE_MISMATCH, front, "%s", mismatch);
  LX_CHECK(
      holds_its_pixels(input) && holds_its_pixels(output) && qz_copy_frame(&input, &output) == 0,
      QZ_LX_ERR_INTERNAL, front, "ULL bypass copy failed.");
  return QZ_LX_ERR_NONE;
}

qz_lx_err bypass(const ull_call& call) {
  LX_LOG(INFO, front, "Bypassing ULL.");
  LX_CHECK(call.in && call.out && call.in_pv && call.out_pv && call.count > 0,
           QZ_LX_ERR_BAD_ARGUMENT, front, "Invalid input data (NULL pointer).");
  const qz_lx_err status = pass_by(*call.in, *call.out, "Input and output sizes do not match.");
  if (status != QZ_LX_ERR_NONE) return status;
  return pass_by(*call.in_pv, *call.out_pv, "Preview and postview sizes do not match.");
}

}  // namespace

qz_lx_err qz_lx_ull_v1_init(qz_lx_ull_v1_instance*& out, qz_lx_context* ctx, int width, int height,
                            const qz_lx_binary_data* tuning, int target) {
  const qz_lx_ull_data data = data_of(tuning);
  std::unique_ptr instance = new_record<qz_lx_ull_v1_instance>();
  LX_CHECK(instance, QZ_LX_ERR_NO_MEMORY, QZ_LX_ULL_V1, "Failed to allocate ULL instance");
  instance->ops = operations_of(target);
  LX_CHECK(instance->ops, QZ_LX_ERR_BAD_ARGUMENT, QZ_LX_ULL_V1, "Target not supported.");
  instance->data = data;
  LX_LOG(INFO, QZ_LX_ULL_V1,
         "ULL data: ULL_Level (%u), deghost_strength (%u), luma_denoising (%u), "
         "chroma_denoising (%u).",
         data.ULL_Level, data.deghost_strength, data.luma_denoising, data.chroma_denoising);
  const qz_lx_err status = instance->ops->init(*instance, ctx, width, height);
  // A failed init is not followed by ops->uninit: the instance is just freed, and `out` stays as
  // it was.
  LX_CHECK(status == QZ_LX_ERR_NONE, status, QZ_LX_ULL_V1, "ULL initialization failed.");
  out = instance.release();
  return QZ_LX_ERR_NONE;
}

qz_lx_err qz_lx_ull_v1_uninit(qz_lx_ull_v1_instance* instance) {
  const std::unique_ptr<qz_lx_ull_v1_instance> owner(instance);
  return instance->ops->uninit(*instance);
}

qz_lx_err qz_lx_ull_v1_compose(qz_lx_ull_v1_instance& instance, const ull_call& call,
                               const qz_lx_runtime_params* params) {
  LX_CHECK(params, QZ_LX_ERR_BAD_ARGUMENT, QZ_LX_ULL_V1, "NULL pointer passed as an argument");
  if (instance.data.ULL_Level == 0) return bypass(call);

  qz_lx_ull_config config;
  // Set up before init_config, so uninit_config also runs when that fails and must cope with what
  // it leaves behind.
  const scope_guard release([&] { instance.ops->uninit_config(&config); });
  if (const qz_lx_err failure = instance.ops->init_config(&config)) return failure;
  if (const qz_lx_err refusal = qz_lx_config_ull_v1(instance.data, *params, config)) return refusal;
  return instance.ops->compose(instance, call, config);
}

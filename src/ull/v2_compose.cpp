// The story of a dark burst in version 2: register, merge, denoise, enhance the contrast.
#include "registration/image_registration.h"
#include "ull/v2_instance.h"
#include "util/dumps.h"
#include "util/frame_convert.h"

namespace {

// Engines: the first reads the registered burst, and each other the output of the one before.
constexpr struct {
  const char* name;
  qz_frame_format output;
  const char* dump;
} stages[] = {
    {"WFB", qz_frame_format_nv12, "WFB_OUT"},            // merges, and maps the noise that is left
    {"SFNR-Y", qz_frame_format_nv12, "SFNR_Y_OUT"},      // denoises the luma by that map
    {"SFNR-UV", qz_frame_format_yuv420, "SFNR_UV_OUT"},  // denoises the chroma by the same map
    {"SCE", qz_frame_format_yuv420, "SCE_OUT"},          // enhances the contrast
};
enum stage { wfb, sfnr_luma, sfnr_chroma, sce, stage_count };

}  // namespace

struct ull_v2_pipeline : immovable {
  bool allocate(int width, int height);
  owned_engine create(int stage, const qz_lx_ull_v2_instance& instance);

  std::span<const qz_frame> inputs;  // of the call that runs
  owned_frame outputs[stage_count];
  std::optional<qz_lx_matrix> noise_map;
  yuv_planes<uint8_t> denoised, enhanced;
  owned_engine engines[stage_count];
};

bool ull_v2_pipeline::allocate(int width, int height) {
  for (int i = 0; i < stage_count; i++) {
    outputs[i].reset(qz_alloc_frame(width, height, stages[i].output));
    if (!outputs[i]) return false;
  }
  denoised = planes_of(*outputs[sfnr_chroma]);
  enhanced = planes_of(*outputs[sce]);
  const auto [columns, rows] = grid_of(*outputs[wfb], qz_lx_wfb_get_downscale_ratio());
  noise_map = qz_lx_matrix_alloc(columns, rows);
  return noise_map.has_value();
}

owned_engine ull_v2_pipeline::create(int stage, const qz_lx_ull_v2_instance& instance) {
  const qz_frame* const output = outputs[stage].get();
  switch (stage) {
    case wfb:
      return qz_lx_wfb_create_cpu(&inputs, output, &*noise_map, &instance.wfb_tuning,
                                  &instance.gain_in_256ths);
    case sfnr_luma:
      return qz_lx_sfnr_luma_create_cpu(outputs[wfb].get(), &*noise_map, output,
                                        &instance.sfnr_luma_tuning);
    case sfnr_chroma:
      return qz_lx_sfnr_chroma_create_cpu(outputs[sfnr_luma].get(), &*noise_map, output,
                                          &instance.sfnr_chroma_tuning, &instance.gain_in_256ths);
    default:
      return qz_lx_sce_create_cpu(&denoised, &enhanced, &instance.sce_runtime,
                                  &instance.sce_tuning);
  }
}

namespace {

qz_lx_err ull_init(qz_lx_ull_v2_instance& instance, qz_lx_context* ctx, int width, int height) {
  LX_CHECK(ctx, QZ_LX_ERR_BAD_ARGUMENT, QZ_LX_ULL_V2_REF, "LX context not set");
  std::unique_ptr pipeline = new_record<ull_v2_pipeline>();
  LX_CHECK(pipeline && pipeline->allocate(width, height), QZ_LX_ERR_NO_MEMORY, QZ_LX_ULL_V2_REF,
           "Failed to allocate ULL pipe intermediate buffer");
  for (int i = 0; i < stage_count; i++) {
    pipeline->engines[i] = pipeline->create(i, instance);
    LX_CHECK(pipeline->engines[i], QZ_LX_ERR_NO_MEMORY, QZ_LX_ULL_V2_REF,
             "Failed to create %s engine", stages[i].name);
  }
  for (int i = 0; i < stage_count; i++) {
    LX_CHECK(pipeline->engines[i].init() == QZ_LX_ERR_NONE, QZ_LX_ERR_INTERNAL, QZ_LX_ULL_V2_REF,
             "Failed to initialize %s engine", stages[i].name);
  }
  instance.pipeline = pipeline.release();
  return QZ_LX_ERR_NONE;
}

qz_lx_err ull_uninit(qz_lx_ull_v2_instance& instance) {
  delete std::exchange(instance.pipeline, nullptr);
  return QZ_LX_ERR_NONE;
}

// A frame that cannot be registered is merged as it is: WFB finds that it differs.
void register_frames(std::span<const qz_frame> frames) {
  int32_t flags[ull_v2_most_frames];
  qz_lx_image_registration(0, frames, {flags, frames.size()});
}

qz_lx_err ull_compose(qz_lx_ull_v2_instance& instance, std::span<const qz_frame> inputs,
                      const qz_frame& output) {
  stopwatch whole, part;
  ull_v2_pipeline& pipeline = *instance.pipeline;
  // The engines refuse any other frames, and the host gets those back as they were.
  if (have_one_size(output, *pipeline.outputs[wfb]) && has_even_sides(output)) {
    register_frames(inputs);
  }
  part.lap("ImageRegistration", 1);

  pipeline.inputs = inputs;
  const scope_guard give_back([&] { pipeline.inputs = {}; });
  for (int i = 0; i < stage_count; i++) {
    if (const qz_lx_err failure = pipeline.engines[i].process()) return failure;
    part.lap(stages[i].name, 2 + i);
  }
  LX_CHECK(convert_nv12_to_yuv420(pipeline.outputs[sce].get(), &output) == 0, QZ_LX_ERR_INTERNAL,
           QZ_LX_ULL_V2_REF, "Couldn't convert SCE output frame.");
  whole.lap("ULLCompose", 0);

  qz_lx_log_qz_frame(1, inputs, "INPUT_WARPED");
  for (int i = 0; i < stage_count; i++) {
    qz_lx_log_qz_frame(1, {pipeline.outputs[i].get(), 1}, {"%s", stages[i].dump});
  }
  return QZ_LX_ERR_NONE;
}

constexpr qz_lx_ull_v2_ops operations = {ull_init, ull_uninit, ull_compose};

}  // namespace

const qz_lx_ull_v2_ops* qz_lx_ull_v2_ref_get_ops() { return &operations; }

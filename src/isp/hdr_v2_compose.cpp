// The story of a frame in version 2: measure, align, warp, deghost, fuse the luma, blend the
// chroma. While the unit builds pyramids and warps, the processor aligns the other frame and
// measures.
//
// It is told at the size of the middle frame. A frame of another size, and on the unit one of
// another stride than the pipeline's, is replaced by a copy.
#include "isp/hdr_v2_compose.h"

#include <bit>

#include "hdr/fallback.h"
#include "hdr/irradiance.h"
#include "isp/hdr_pipeline.h"
#include "registration/frame_scaling.h"
#include "util/dumps.h"
#include "util/frame_convert.h"
#include "util/warp_descr.h"

#define REQUIRE(condition, ...) LX_CHECK(condition, false, story, __VA_ARGS__)

namespace {

constexpr log_source story = QZ_LX_HDR_V2.as("compose_hdr_frame");

void dump(hdr_dump bit, const qz_frame& frame, const char* name, int index) {
  if (wanted(bit)) qz_lx_log_ppm_frame(frame, {"%s_%02d", name, index + 1});
}

template <class Frames>
void dump(hdr_dump bit, const Frames& frames, const char* name) {
  for (int i = 0; i < std::ssize(frames); i++) dump(bit, frames[i], name, i);
}

// Makes `frame` the host's, or a new one where the pipeline cannot work on that. False without
// memory.
bool adopt(const hdr_pipeline& pipeline, const qz_frame& of_the_host, unit_frame& frame) {
  frame.frame = of_the_host;
  const bool fits = have_one_size(of_the_host, pipeline.size) &&
                    (!pipeline.on_unit || of_the_host.stride == pipeline.stride);
  return fits || frame.allocate(pipeline.ctx, pipeline.size, pipeline.stride);
}

class composition {
 public:
  composition(hdr_pipeline& pipeline, const qz_lx_hdr_config& config, const hdr_frames& post_views,
              unit_frame& output)
      : pipeline(pipeline), config(config), post_views(post_views), output(output) {}
  ~composition() {
    fw_init_unmap_args_inout();
    frames = {};  // which are the host's
  }

  bool run(const hdr_frames& of_the_host, const qz_frame* irradiance);

 private:
  bool take_inputs(const hdr_frames& of_the_host);
  bool fw_init_map_args_inout();
  void fw_init_unmap_args_inout();
  bool align_and_warp();
  bool align(int pair);
  bool measure_ghosts();
  bool deghost();
  bool fuse_luma();
  bool blend_chroma(const qz_frame* irradiance);
  ruk_status qz_lx_hdr_irradiance(const qz_frame& irradiance, const inverse_lut& inverse) const;

  device_frames deghosted() const {
    return {pipeline.deghosted[0], frames[hdr_reference], pipeline.deghosted[1]};
  }

  hdr_pipeline& pipeline;
  const qz_lx_hdr_stage_runners& runners = *pipeline.runners;
  exposure_pairs& pairs = pipeline.pairs;
  device_frames& frames = pipeline.frames;
  const qz_lx_hdr_config& config;
  hdr_frames post_views;
  const ruk_rect measured = inside_black_edges(post_views);
  unit_frame& output;
  unit_frame inputs[hdr_frame_count];
  std::array<qz_lx_deghost_params, hdr_pair_count> deghost_params;
  stopwatch watch;
};

bool composition::run(const hdr_frames& of_the_host, const qz_frame* irradiance) {
  REQUIRE(pipeline.size.width <= qz_lx_warp_descr::widest_frame,
          "Frames of %d columns are too wide to be warped (MAX = %d)", pipeline.size.width,
          qz_lx_warp_descr::widest_frame);
  exposure_histograms histograms;
  REQUIRE(measure_exposures(post_views, measured, histograms), "Error while computing statistics");
  watch.lap("Statistics", 0);
  if (wanted(hdr_dump_histograms)) qz_lx_log_histogram(histograms);

  if (!take_inputs(of_the_host)) return false;
  REQUIRE(fw_init_map_args_inout(), "Failed to map input/output buffers.");
  for (int k = 0; k < hdr_frame_count; k++) frames[k] = inputs[k].view();
  pair_exposures(pipeline.size, histograms, pairs);
  for (exposure_pair& pair : pairs) {
    qz_lx_me_config& config = pair.config;
    config.sample_levels = config.search_levels = std::min(config.search_levels, most_unit_levels);
  }
  watch.lap("Init InOut", 1);
  dump(hdr_dump_inputs, of_the_host, "input");
  dump(hdr_dump_input_post_views, post_views, "input_pv");

  if (!align_and_warp()) return false;
  dump(hdr_dump_aligned, frames, "input_aligned");
  REQUIRE(!pairs[0].left_out || !pairs[1].left_out,
          "Camera shake too large for descent HDR composition");

  if (!deghost() || !fuse_luma() || !blend_chroma(irradiance)) return false;
  if (wanted(hdr_dump_output)) qz_lx_log_ppm_frame(output.frame, "output_lx");
  return true;
}

bool composition::take_inputs(const hdr_frames& of_the_host) {
  for (int k = 0; k < hdr_frame_count; k++) {
    const qz_frame& input = of_the_host[k];
    REQUIRE(input.width >= pipeline.size.width && input.height >= pipeline.size.height,
            "Input frame %d is smaller than the reference frame.", k);
    REQUIRE(adopt(pipeline, input, inputs[k]), "Out of memory.");
    if (inputs[k].is_allocated()) copy_centre(input, inputs[k].frame);
  }
  return true;
}

bool composition::fw_init_map_args_inout() {
  if (!pipeline.on_unit) return true;
  stopwatch own;
  const auto maps = [&](unit_frame& frame) { return frame.map(*pipeline.ctx->acc) == 0; };
  LX_CHECK(std::ranges::all_of(inputs, maps) && maps(output), false, QZ_LX_HDR_V2,
           "Failed to map fw args");
  own.lap(__func__);
  return true;
}

void composition::fw_init_unmap_args_inout() {
  if (!pipeline.on_unit) return;
  stopwatch own;
  int status = 0;
  for (unit_frame& frame : inputs) status |= frame.unmap();
  status |= output.unmap();
  if (status != 0) LX_LOG(ERROR, QZ_LX_HDR_V2, "Failed to unmap fw args");
  own.lap(__func__);
}

// What has been started is waited for, whatever has failed meanwhile.
bool composition::align_and_warp() {
  const int levels = std::max(pairs[0].config.search_levels, 1);  // frames may be too small for any
  const auto jobs_of = [&](int pair) {
    const auto& [of_other, of_reference] = pipeline.pyramids[pair];
    const qz_lx_hist256* const mappings = pairs[pair].histograms;
    return std::array{pyramid_job{frames[other_frames[pair]], &mappings[0], of_other},
                      pyramid_job{frames[hdr_reference], &mappings[1], of_reference}};
  };
  const auto dump_pyramids = [&](int pair) {
    for (int i : {0, 1}) {
      dump(hdr_dump_pyramids, pipeline.pyramids[pair][i], "luma_pyr", 2 * pair + i);
    }
  };

  REQUIRE(runners.multires_run(pipeline, levels, jobs_of(0)) == 0,
          "Failed to execute the 1st multiresolution firmware");
  watch.lap("Multires", 2);
  dump_pyramids(0);

  REQUIRE(runners.multires_start(pipeline, levels, jobs_of(1)) == 0,
          "Failed to start the 2nd multiresolution firmware");
  bool sound = align(0);
  REQUIRE(runners.multires_wait(pipeline) == 0,
          "Failed while waiting for the 2nd multiresolution firmware");
  if (!sound) return false;
  watch.lap("Multires+AlignEst", 3);
  dump_pyramids(1);

  const auto& [first_warp, second_warp] = pipeline.warp_engines;
  REQUIRE(first_warp.process_start() == 0, "Failed to start warping of the 1st frame.");
  sound = align(1);
  REQUIRE(first_warp.process_wait() == 0, "Failed while waiting for the 1st warping firmware");
  if (!sound) return false;
  watch.lap("Warping+AlignEst", 4);

  REQUIRE(second_warp.process_start() == 0, "Failed to start warping of the 2nd frame.");
  sound = measure_ghosts();
  REQUIRE(second_warp.process_wait() == 0, "Failed to execute the 2nd warping firmware");
  if (!sound) return false;
  watch.lap("Warping", 5);
  return true;
}

// The reference stands in for a frame whose motion is not found, or too large.
bool composition::align(int pair) {
  const int k = other_frames[pair];
  const auto& [of_other, of_reference] = pipeline.pyramids[pair];
  if (estimate_motion(of_other, of_reference, pairs[pair]) == QZ_LX_ME_FOUND) {
    REQUIRE(pipeline.fallback_engines[pair].process() == 0, "Fallback processing failed.");
  } else {
    LX_LOG(ERROR, story, "Alignment estimation for the %s frame failed.", ordinal(pair));
    frames[k] = frames[hdr_reference];
  }
  if (pairs[pair].left_out) post_views[k] = post_views[hdr_reference];
  return true;
}

bool composition::measure_ghosts() {
  rgb_histograms histograms[hdr_frame_count];
  for (int k = 0; k < hdr_frame_count; k++) {
    REQUIRE(qz_lx_calc_deghost_rgb_cdf_qz(post_views[k], measured, histograms[k]) == rukStsNoErr,
            "Error while computing statistics");
  }
  for (int pair = 0; pair < hdr_pair_count; pair++) {
    deghost_params[pair] = qz_lx_init_deghost_params(
        config.deghost_configs[pair], histograms[hdr_reference], histograms[other_frames[pair]]);
  }
  return true;
}

bool composition::deghost() {
  std::array<deghost_job, hdr_pair_count> jobs;
  for (int pair = 0; pair < hdr_pair_count; pair++) {
    jobs[pair] = {frames[other_frames[pair]], &deghost_params[pair], pipeline.deghosted[pair]};
  }
  REQUIRE(runners.deghosting(pipeline, frames[hdr_reference], jobs) == 0,
          "Failed to execute the deghosting firmware");
  watch.lap("Deghosting", 6);
  dump(hdr_dump_deghosted, pipeline.deghosted, "deghost");
  if (wanted(hdr_dump_gamma) && config.gamma_count >= linear_levels) {
    qz_lx_log_gamma({config.gamma_table, config.gamma_count});
  }
  return true;
}

// The firmware keeps its pyramids in frames that have done their work.
bool composition::fuse_luma() {
  const auto [width, height] = pipeline.size;
  const auto pyramid_in = [&](const unit_frame& spent) {
    device_frame pyramid = spent.view();
    pyramid.format = qz_frame_format_raw;
    pyramid.width = width;
    pyramid.height = 3 * height / 4;
    pyramid.stride = std::min(pipeline.stride, spent.frame.stride);
    return pyramid;
  };
  lumaproc_job job = {.inputs = deghosted(),
                      .output = output.view(),
                      .input_pyramids = {pyramid_in(inputs[0]), pyramid_in(inputs[2]),
                                         pyramid_in(pipeline.work[3])},
                      .output_pyramid = pyramid_in(pipeline.work[2]),
                      .levels = int(std::bit_width(unsigned(std::min(width, height)))) - 1,
                      .sharpening_levels = config.sharpening_levels,
                      .sharpness = config.sharpness,
                      .weights = {}};
  REQUIRE(qz_lx_weights_init(job.weights, hdr_frame_count, config.luma) == QZ_LX_ALGO_OK &&
              runners.lumaproc(pipeline, job) == 0,
          "Failed to execute the luma-processing firmware");
  watch.lap("Luma-Processing", 7);

  if (!wanted(hdr_dump_fused_luma)) return true;
  qz_lx_log_ppm_frame(job.output, "lumaproc");
  qz_lx_log_ppm_frame(job.output_pyramid, "lumaproc_out_pyr");
  dump(hdr_dump_fused_luma, job.inputs, "lumaproc_in_frame");
  dump(hdr_dump_fused_luma, job.input_pyramids, "lumaproc_in_pyr");
  return true;
}

bool composition::blend_chroma(const qz_frame* irradiance) {
  chromaproc_job job = {.inputs = deghosted(),
                        .output = output.view(),
                        .segments = {},
                        .tone = build_tone_luts(config.gamma_table, config.gamma_count, story)};
  qz_lx_chroma_stages_to_segments(config.chroma_stages, job.segments);
  REQUIRE(runners.chromaproc(pipeline, job) == 0,
          "Failed to execute the chroma-processing firmware");
  watch.lap("Chroma-Processing", 8);

  if (!irradiance) return true;
  REQUIRE(qz_lx_hdr_irradiance(*irradiance, job.tone.inverse) == rukStsNoErr,
          "Failed to create irradiance map");
  watch.lap("Irradiance map creation", 9);
  return true;
}

ruk_status composition::qz_lx_hdr_irradiance(const qz_frame& irradiance,
                                             const inverse_lut& inverse) const {
  owned_frame owners[hdr_frame_count];
  hdr_frames planar;
  for (int k = 0; k < hdr_frame_count; k++) {
    owners[k] = qz_convert_frame(deghosted()[k], qz_frame_format_yuv420);
    LX_CHECK(owners[k], rukStsNoMemErr, QZ_LX_HDR_V2,
             "Irradiance map input frame allocation failed.");
    planar[k] = *owners[k];
  }
  return qz_lx_irradiance_map_creation(planar, irradiance, config.chroma_stages, inverse,
                                       chroma_mode::firmware);
}

// Composes into `result`, which is `output` or is cut to it. After a failure `output` holds the
// reference.
void compose_hdr_frame(const qz_lx_hdr_instance& instance, const hdr_frames& inputs,
                       const hdr_frames& post_views, unit_frame& result, qz_frame& output,
                       const qz_frame* irradiance) {
  hdr_pipeline* const pipeline = instance.pipeline;
  if (!pipeline) LX_LOG(ERROR, story, "HDR is not initialized.");
  if (pipeline &&
      composition(*pipeline, instance.config, post_views, result).run(inputs, irradiance)) {
    LX_LOG(INFO, story, "HDR done!");
    if (result.is_allocated()) copy_centre(result.frame, output);
    return;
  }
  LX_LOG(INFO, story, "HDR fallback!");
  copy_reference(inputs[hdr_reference], output);
}

qz_lx_err hdr_init(qz_lx_hdr_instance& instance, qz_lx_context* ctx, int width, int height,
                   int target) {
  instance.ctx = ctx;
  instance.target = target;
  instance.pipeline = hdr_pipeline::make(ctx, {width, height}, target).release();
  return instance.pipeline ? QZ_LX_ERR_NONE : QZ_LX_ERR_INTERNAL;
}

qz_lx_err hdr_uninit(qz_lx_hdr_instance& instance) {
  const std::unique_ptr<hdr_pipeline> pipeline(std::exchange(instance.pipeline, nullptr));
  return !pipeline || pipeline->fw_init_unmap_args_interm() ? QZ_LX_ERR_NONE : QZ_LX_ERR_INTERNAL;
}

// Null if there is none for that size, and none can be made.
const hdr_pipeline* pipeline_for(qz_lx_hdr_instance& instance, ruk_size size) {
  const hdr_pipeline* const kept = instance.pipeline;
  if (kept && have_one_size(kept->size, size)) return kept;
  hdr_uninit(instance);
  hdr_init(instance, instance.ctx, size.width, size.height, instance.target);
  return instance.pipeline;
}

qz_lx_err hdr_compose(qz_lx_hdr_instance& instance, qz_frame& output, const qz_frame& output_pv,
                      const qz_frame* irradiance, const hdr_frames& inputs,
                      const hdr_frames& input_pvs) {
  stamp_diagnostics();
  stopwatch whole;
  const hdr_pipeline* const pipeline =
      pipeline_for(instance, luma_of(inputs[hdr_reference]).size());
  unit_frame result;
  LX_CHECK(!pipeline || adopt(*pipeline, output, result), QZ_LX_ERR_INTERNAL, QZ_LX_HDR_V2,
           "Failed to allocate output frame.");
  compose_hdr_frame(instance, inputs, input_pvs, result, output, irradiance);

  stopwatch part;
  const bool scaled = qz_lx_scale_qz_frame(&output, &output_pv, qz_lx_scale_interp_bilinear) == 0;
  LX_CHECK(scaled || qz_copy_frame(&input_pvs[hdr_reference], &output_pv) == 0, QZ_LX_ERR_INTERNAL,
           QZ_LX_HDR_V2, "Failed to copy pv frame.");
  if (wanted(hdr_dump_output_post_view)) qz_lx_log_ppm_frame(output_pv, "postview");
  part.lap("Postview", 1);
  whole.lap("hdr_compose", 0);
  return QZ_LX_ERR_NONE;
}

constexpr qz_lx_hdr_version_ops operations = {hdr_init, qz_lx_hdr_init_config_v2, hdr_uninit,
                                              qz_lx_hdr_uninit_config_v2, hdr_compose};

}  // namespace

const qz_lx_hdr_version_ops* qz_lx_hdr_v2_get_ops() { return &operations; }

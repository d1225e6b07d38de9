// The story of a dark burst on the unit: the processor finds the motions, and firmware warps,
// merges and enhances the contrast.
//
// It is told in the host's own buffers. The merge lands in the frame that follows the base frame,
// and the finished picture in the base frame.
#include "isp/ull_v1_compose.h"

#include "base/trace.h"
#include "isp/ull_runs.h"
#include "platform/parallel.h"
#include "registration/global_motion.h"
#include "registration/pairwise_motion.h"
#include "registration/warp_coords.h"
#include "ull/post_step.h"
#include "util/dumps.h"
#include "util/frame_convert.h"

constexpr int most_inputs = 4;

struct ull_unit {
  const qz_lx_context* ctx;
  ruk_size size;
  warp_margins margins;
  warp_nodes nodes[most_inputs];  // of each input
  unit_frame warp_out;            // also the work memory of the other firmware
  unit_frame sce_scratch;         // only where `warp_out` is too small for that
};

namespace {

constexpr log_source story = QZ_LX_ULL_QVE.as("ull_compose");
constexpr ruk_size sce_scratch_size = {384, 232};

std::optional<qz_frame> sce_scratch_in(const unit_frame& room) {
  return qz_frame_alloc_view(room.frame, sce_scratch_size.width, sce_scratch_size.height,
                             qz_frame_format_nv12);
}

class composition {
 public:
  composition(ull_unit& unit, const ull_call& call, const qz_lx_ull_config& config)
      : unit(unit), call(call), config(config) {}

  qz_lx_err run(stopwatch& watch);

 private:
  void align();
  void order_frames();
  qz_lx_err map_frames();
  bool warp() const;
  qz_lx_err merge(const mfnr_params& params);
  qz_lx_err enhance(qz_lx_sce_settings settings);
  qz_lx_err finish(const ull_algo_params& params) const;

  device_frame base() const { return frames[base_position].view(); }

  ull_unit& unit;
  const ull_call& call;
  const qz_lx_ull_config& config;
  int32_t ignored[most_inputs] = {};  // of each input

  // By position: first the `n_aligned` frames that are not ignored, then the others in reverse. A
  // frame behind the last takes the merge if there is no other.
  int input_at[most_inputs];
  unit_frame frames[most_inputs + 1];
  int n_aligned = 0;
  int base_position = 0;
  int mfnr_ix = 0;
};

qz_lx_err composition::run(stopwatch& watch) {
  dump_inputs(call, config);
  watch.lap("Init    ", 0);
  const ull_algo_params params = qz_lx_set_algo_params(config, call.count);
  watch.lap("Stats    ", 2);

  align();
  order_frames();
  if (const qz_lx_err failure = map_frames()) return failure;
  LX_LOG(TRACE, story, "num_aligned_frames(%d), base_ix(%d), mfnr_ix(%d)", n_aligned, base_position,
         mfnr_ix);
  LX_CHECK(warp(), QZ_LX_ERR_PROCESSING, story, "Warping of input frames failed.");
  watch.lap("ImReg    ", 1);
  qz_frame warped[most_inputs];
  for (int position = 0; position < call.count; position++)
    warped[position] = frames[position].frame;
  qz_lx_log_qz_frame(1, {warped, size_t(call.count)}, "WARPED");

  if (const qz_lx_err failure = merge(params)) return failure;
  qz_lx_log_qz_frame(1, {&frames[mfnr_ix].frame, 1}, "MFNR");
  if (const qz_lx_err failure = enhance(params.sce)) return failure;
  return finish(params);
}

// A frame is ignored if its motion is not found, or is one that the unit cannot warp.
void composition::align() {
  if (config.frames_to_ignore) {
    LX_LOG(TRACE, story,
           "List of frames to ignore provided, assuming input frames are already registered");
    std::copy_n(config.frames_to_ignore, call.count, ignored);
    return;
  }
  if (call.count < 2) return;
  stopwatch watch;
  platform::parallel_each(call.count - 1, [&](int index) {
    const int i = index + 1;
    // The estimate of a pair goes by the width, even where that is the shorter side, and refuses
    // more levels: without this limit, portrait frames would not be merged.
    const int levels =
        std::min({search_depth(unit.size), deepest_search(unit.size.width), most_unit_levels});
    const qz_lx_global_me_params search = {levels, QZ_LX_GLOBAL_ME_PROJECTIVE};
    constexpr uint32_t fine_nodes = 2;
    qz_lx_global_me_output found;
    ignored[i] = qz_lx_global_me(&found, &call.in[0], &call.in[i], &search) != 0 ||
                 found.exceeds_margins ||
                 qz_lx_calc_warp_coords(*unit.nodes[i].descr, unit.size, unit.margins, found.motion,
                                        fine_nodes) != 0;
  });
  watch.lap("Alignment        ");
}

void composition::order_frames() {
  int back = call.count;
  for (int i = 0; i < call.count; i++) {
    const int position = ignored[i] ? --back : n_aligned++;
    LX_LOG(TRACE, story,
           ignored[i] ? "Alignment estimation failed for frame %d, %p"
                      : "Alignment estimation succeded for frame %d, %p",
           i, call.in[i].data);
    input_at[position] = i;
    frames[position].frame = call.in[i];
  }
  // The first that takes part or, without any, the first of all.
  base_position = n_aligned > 0 ? 0 : call.count - 1;
  mfnr_ix = base_position + (config.post_mode != 0);
}

qz_lx_err composition::map_frames() {
  LX_CHECK(mfnr_ix < call.count || frames[mfnr_ix].allocate(unit.ctx, unit.size, call.in->stride),
           QZ_LX_ERR_NO_MEMORY, story, "Out of memory");
  for (unit_frame& frame : std::span(frames, std::max(call.count, mfnr_ix + 1))) {
    const int status = frame.map(*unit.ctx->acc);
    LX_CHECK(status == 0, qz_lx_err(status), story, "Mapping firmware arguments failed.");
    LX_LOG(TRACE, story, "Frame %p mapped on addr %p", frame.frame.data,
           reinterpret_cast<void*>(uintptr_t(frame.view().address)));
  }
  return QZ_LX_ERR_NONE;
}

bool composition::warp() const {
  if (config.frames_to_ignore || n_aligned < 2) return true;
  frame_to_warp others[most_inputs];
  for (int position = 1; position < n_aligned; position++) {
    others[position - 1] = {frames[position].view().address, &unit.nodes[input_at[position]]};
  }
  return qz_lx_ull_warping_run(*unit.ctx, base(), {others, size_t(n_aligned - 1)},
                               unit.warp_out.view(), unit.margins.margin) == QZ_LX_ALGO_OK;
}

// The base frame takes the place of each that is ignored.
qz_lx_err composition::merge(const mfnr_params& params) {
  if (n_aligned < 2) {
    qz_copy_frame(&frames[base_position].frame, &frames[mfnr_ix].frame);
    return QZ_LX_ERR_NONE;
  }
  device_frame merged[most_inputs];
  for (int position = 0; position < most_inputs; position++) {
    merged[position] = position < n_aligned ? frames[position].view() : base();
  }
  const qz_lx_algo_status status =
      qz_lx_ull_mfnr_run(*unit.ctx, params, {merged, size_t(call.count)},
                         {frames[mfnr_ix].view(), unit.warp_out.view()});
  LX_CHECK(status == QZ_LX_ALGO_OK, QZ_LX_ERR_PROCESSING, story, "MFNR failed.");
  return QZ_LX_ERR_NONE;
}

// The one post mode that the unit has firmware for.
qz_lx_err composition::enhance(qz_lx_sce_settings settings) {
  if (config.post_mode != ull_post_sce) return QZ_LX_ERR_NONE;
  const device_frame merged = frames[mfnr_ix].view();
  if (qz_lx_sce_is_scene_dark(luma_of(merged))) {
    LX_LOG(INFO, story, "The scene is dark enough to boost SCE's GCE parameter.");
    settings.gce_p = gce_p_of_dark_scenes;
  }
  const unit_frame& room = unit.sce_scratch.is_allocated() ? unit.sce_scratch : unit.warp_out;
  const qz_lx_algo_status status =
      qz_lx_ull_sce_run(*unit.ctx, settings, merged, {base(), room.view(*sce_scratch_in(room))});
  LX_CHECK(status == QZ_LX_ALGO_OK, QZ_LX_ERR_PROCESSING, story, "SCE failed.");
  return QZ_LX_ERR_NONE;
}

// What is left to the processor, on planar frames: any other post mode, and the outputs.
qz_lx_err composition::finish(const ull_algo_params& params) const {
  const auto becomes_planar = [&](int position) {
    const qz_frame planar = as_planar(frames[position].frame);
    return convert_nv12_to_yuv420(&frames[position].frame, &planar) == 0;
  };
  const bool needs_post_step = config.post_mode != ull_post_sce;
  LX_CHECK(becomes_planar(base_position) &&
               (!needs_post_step || mfnr_ix == base_position || becomes_planar(mfnr_ix)),
           QZ_LX_ERR_PROCESSING, story, "Failed to convert input frame.");
  const qz_frame result = as_planar(base());
  if (needs_post_step) {
    qz_lx_ull_sce_host(config.post_mode, params, as_planar(frames[mfnr_ix].frame), result);
  }

  if (const qz_lx_err failure = write_outputs(result, call, story)) return failure;
  qz_lx_log_qz_frame(1, {call.out, 1}, "out");
  qz_lx_log_qz_frame(1, {call.out_pv, 1}, "out_pv");
  dump_output(call, config);
  return QZ_LX_ERR_NONE;
}

qz_lx_err ull_compose(qz_lx_ull_v1_instance& instance, ull_call call,
                      const qz_lx_ull_config& config) {
  stopwatch whole, stage;
  if (const qz_lx_err refusal = accept_call(call, most_inputs, story)) return refusal;
  ull_unit& unit = *instance.unit;
  LX_CHECK(unit.ctx->acc, QZ_LX_ERR_BAD_ARGUMENT, story, "ACC API isn't set.");
  LX_CHECK(have_one_size(*call.out, unit.size), QZ_LX_ERR_SIZE_MISMATCH, story,
           "The frames are not of the instance's size.");

  std::unique_lock<std::mutex> lock;
  if (unit.ctx->extensions) lock = std::unique_lock(unit.ctx->extensions->in_use);
  if (const qz_lx_err failure = composition(unit, call, config).run(stage)) return failure;
  whole.lap("UllTotal", 99);
  return QZ_LX_ERR_NONE;
}

// Without a unit, or if it maps nothing, an instance can still pass a burst by. A composition
// fails.
bool ull_warping_init(ull_unit& unit) {
  const auto allocates = [&](warp_nodes& nodes) { return nodes.allocate(unit.ctx, unit.size); };
  // The frame comes first: it refuses a size whose nodes would take gigabytes.
  LX_CHECK(
      unit.size.width > 0 && unit.size.height > 0 &&
          unit.warp_out.allocate(unit.ctx, unit.margins.padded) &&
          std::ranges::all_of(unit.nodes, allocates) &&
          (sce_scratch_in(unit.warp_out) || unit.sce_scratch.allocate(unit.ctx, sce_scratch_size)),
      false, QZ_LX_ULL_QVE, "Out of memory.");
  const bool mapped = fw_init_map_args_warping(unit.ctx->acc, unit.nodes, &unit.warp_out) == 0;
  if (mapped && unit.sce_scratch.is_allocated()) {
    (void)fw_init_map_args_warping(unit.ctx->acc, {}, &unit.sce_scratch);
  }
  return true;
}

int ull_warping_uninit(ull_unit& unit) {
  const int status = fw_init_unmap_args_warping(unit.nodes, &unit.warp_out);
  return status | fw_init_unmap_args_warping({}, &unit.sce_scratch);
}

qz_lx_err ull_init(qz_lx_ull_v1_instance& instance, qz_lx_context* ctx, int width, int height) {
  LX_TRACE(QZ_LX_ULL_QVE);
  std::unique_ptr<ull_unit> unit(new (std::nothrow) ull_unit{
      ctx, {width, height}, qz_lx_warp_margins(width, height), {}, {}, {}});
  LX_CHECK(unit && ull_warping_init(*unit), QZ_LX_ERR_NO_MEMORY, QZ_LX_ULL_QVE,
           "Warping could not be initialized");
  instance.unit = unit.release();
  return QZ_LX_ERR_NONE;
}

qz_lx_err ull_uninit(qz_lx_ull_v1_instance& instance) {
  LX_TRACE(QZ_LX_ULL_QVE);
  const std::unique_ptr<ull_unit> unit(std::exchange(instance.unit, nullptr));
  const int status = ull_warping_uninit(*unit);
  LX_CHECK(status == 0, qz_lx_err(status), QZ_LX_ULL_QVE, "Warping uninit failed!");
  return QZ_LX_ERR_NONE;
}

qz_lx_err ull_init_config(qz_lx_ull_config* config) {
  const qz_lx_err status = qz_lx_ull_v1_init_config(config);
  LX_CHECK(status == QZ_LX_ERR_NONE, status, QZ_LX_ULL_QVE,
           "Initialization of the ULL configuration failed.");
  return QZ_LX_ERR_NONE;
}

qz_lx_err ull_uninit_config(qz_lx_ull_config* config) {
  LX_CHECK(config, QZ_LX_ERR_BAD_ARGUMENT, QZ_LX_ULL_QVE, "Wrong configuration argument!");
  return qz_lx_ull_v1_release_config(config);
}

constexpr qz_lx_ull_version_ops operations = {ull_init, ull_init_config, ull_uninit,
                                              ull_uninit_config, ull_compose};

}  // namespace

const qz_lx_ull_version_ops* qz_lx_ull_qve_get_ops() { return &operations; }

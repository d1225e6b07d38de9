// The story of a dark burst in version 1: register, merge, enhance the contrast.
//
// It is told in the host's own buffers, whose NV12 it makes planar first. The merge lands in the
// second of the frames that take part, and the finished picture in the base frame.
#include <algorithm>

#include "platform/parallel.h"
#include "registration/image_registration.h"
#include "ull/post_step.h"
#include "ull/v1_instance.h"
#include "util/dumps.h"
#include "util/frame_convert.h"
#include "util/plane_ops.h"

namespace {

constexpr log_source story = QZ_LX_ULL_V1.as("ull_compose");

class composition {
 public:
  composition(const ull_call& call, const qz_lx_ull_config& config) : call(call), config(config) {}

  qz_lx_err run(stopwatch& watch);

 private:
  bool qz_lx_ull_convert_input();
  void register_frames();
  void dump_registered() const;
  std::optional<qz_frame> merge(const mfnr_params& params);

  const ull_call& call;
  const qz_lx_ull_config& config;
  qz_frame frames[mfnr_most_frames];       // the base frame first
  int32_t ignored[mfnr_most_frames] = {};  // takes no part in the merge
  owned_frame spare;                       // for a burst of one frame
};

qz_lx_err composition::run(stopwatch& watch) {
  dump_inputs(call, config);
  LX_CHECK(qz_lx_ull_convert_input(), QZ_LX_ERR_INTERNAL, story, "Failed to convert input frame.");
  watch.lap("Init    ", 0);

  register_frames();
  watch.lap("ImReg    ", 1);
  dump_registered();

  // Without any frame that takes part, the base frame does.
  const int merged_frames = std::max<int>(std::count(ignored, ignored + call.count, 0), 1);
  const ull_algo_params params = qz_lx_set_algo_params(config, merged_frames);
  watch.lap("Stats    ", 2);

  const std::optional merged = merge(params);
  if (!merged) return QZ_LX_ERR_INTERNAL;
  watch.lap("MFNR    ", 3);
  qz_lx_log_qz_frame(1, {&*merged, 1}, "MFNR");

  qz_lx_ull_sce_host(config.post_mode, params, *merged, frames[0]);
  if (const qz_lx_err failure = write_outputs(frames[0], call, story)) return failure;
  dump_output(call, config);
  return QZ_LX_ERR_NONE;
}

// Without memory no frame is touched.
bool composition::qz_lx_ull_convert_input() {
  const int width = call.out->width;
  const owned_array<uint8_t> spare_rows = new_array<uint8_t>(int64_t(call.count) * width);
  if (call.count == 1) spare.reset(qz_alloc_frame(width, call.out->height, qz_frame_format_yuv420));
  if (!spare_rows || (call.count == 1 && !spare)) return false;
  platform::parallel_each(call.count, [&](int i) {
    split_chroma_in_place(call.in[i], &spare_rows[i * width]);
    frames[i] = as_planar(call.in[i]);
  });
  return true;
}

// Its status does not matter: whatever has failed, the frames that are not warped are ignored.
void composition::register_frames() {
  const size_t count = call.count;
  if (config.frames_to_ignore) {
    LX_LOG(TRACE, story,
           "List of frames to ignore provided, assuming input frames are already registered");
    std::copy_n(config.frames_to_ignore, count, ignored);
  } else {
    qz_lx_image_registration(0, {frames, count}, {ignored, count});
  }
}

// Who reads these dumps expects three frames or more: a blank one follows two.
void composition::dump_registered() const {
  if (qz_lx_log_get_frame_level() < 1) return;
  const owned_frame blank(call.count == 2
                              ? qz_alloc_frame(frames[0].width, frames[0].height, frames[0].format)
                              : nullptr);
  if (!blank) return qz_lx_log_qz_frame(1, {frames, size_t(call.count)}, "INPUT_WARPED");
  std::memset(blank->data, 0, blank->size);
  qz_lx_log_qz_frame(1, std::array{frames[0], frames[1], *blank}, "INPUT_WARPED");
}

// The frame that holds the result, which is never the base frame. Of fewer than two frames the
// result is the one that takes part, or else a copy of the base frame.
std::optional<qz_frame> composition::merge(const mfnr_params& params) {
  yuv_planes<uint8_t> pictures[mfnr_most_frames];
  size_t count = 0;
  int result = 0;
  for (int i = 0; i < call.count; i++) {
    if (ignored[i]) continue;
    if (count < 2) result = i;
    pictures[count++] = planes_of(frames[i]);
  }
  if (qz_lx_mfnr(params, {pictures, count}) != QZ_LX_ALGO_OK) return {};
  if (result != 0) return frames[result];

  const qz_frame copy = spare ? *spare : frames[1];
  copy_planes(planes_of(frames[0]), planes_of(copy));
  return copy;
}

qz_lx_err ull_compose(qz_lx_ull_v1_instance&, ull_call call, const qz_lx_ull_config& config) {
  stopwatch whole, stage;
  if (const qz_lx_err refusal = accept_call(call, mfnr_most_frames, story)) return refusal;
  if (const qz_lx_err failure = composition(call, config).run(stage)) return failure;
  whole.lap("UllTotal", 99);
  return QZ_LX_ERR_NONE;
}

// Nothing of this target outlives a call.
constexpr qz_lx_ull_version_ops operations = {
    .init = [](qz_lx_ull_v1_instance&, qz_lx_context*, int, int) { return QZ_LX_ERR_NONE; },
    .init_config = qz_lx_ull_v1_init_config,
    .uninit = [](qz_lx_ull_v1_instance&) { return QZ_LX_ERR_NONE; },
    .uninit_config = qz_lx_ull_v1_release_config,
    .compose = ull_compose,
};

}  // namespace

const qz_lx_ull_version_ops* qz_lx_ull_host_get_ops() { return &operations; }

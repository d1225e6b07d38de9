// The post modes, each with its name in timing lines and in dumps.
#include "ull/post_step.h"

#include "ull/guided_filter.h"
#include "ull/sce.h"
#include "ull/sce_ref.h"
#include "util/dumps.h"
#include "util/frame.h"
#include "util/plane_ops.h"

namespace {

using source = yuv_planes<const uint8_t>;
using destination = yuv_planes<uint8_t>;

// The planes may finish in any order, so the flag starts true and is only ever cleared. One failed
// plane fails the step, though the others may already be written to `dst`.
bool filter(const ull_algo_params& params, source src, destination dst) {
  std::atomic<bool> whole = true;
  platform::parallel_each(3, [&](int channel) {
    const auto& settings = channel == 0 ? params.pf_luma_filter : params.pf_chroma_filter;
    if (qz_lx_guided_filter(settings, src[channel], dst[channel]) != QZ_LX_ALGO_OK) whole = false;
  });
  return whole;
}

// A luma that could not be enhanced still counts as success here, since qz_lx_sce copies it
// itself. False means that the tiling or the chroma denoising failed.
bool enhance(const ull_algo_params& params, source src, destination dst) {
  return qz_lx_sce(params.sce, src, dst) == rukStsNoErr;
}

bool enhance_as_the_unit(const ull_algo_params& params, source src, destination dst) {
  return qz_lx_sce_qve_ref(params.sce, src, dst) == rukStsNoErr;
}

bool leave_alone(const ull_algo_params&, source, destination) { return true; }

constexpr struct {
  ull_post_mode mode;
  bool (*run)(const ull_algo_params& params, source src, destination dst);
  const char* label;
  const char* dump;
} steps[] = {{ull_post_pf, filter, "PF", "PF"},
             {ull_post_sce, enhance, "SCE    ", "SCE"},
             {ull_post_sce_qve, enhance_as_the_unit, "SCE-QVE    ", "SCE_QVE"},
             {ull_post_dhz, leave_alone, "DHZ", "DHZ"}};

}  // namespace

void qz_lx_ull_sce_host(int32_t post_mode, const ull_algo_params& params, const qz_frame& src,
                        const qz_frame& dst) {
  stopwatch watch;
  const auto step = std::ranges::find(steps, post_mode, [](auto& it) { return it.mode; });
  const bool is_known = step != std::end(steps);
  // The order of the test matters: for an unknown mode `step` is the end of the table and must not
  // be called. The copy covers whatever a failed step has left in `dst`.
  if (!is_known || !step->run(params, planes_of(src), planes_of(dst))) {
    copy_planes(planes_of(src), planes_of(dst));
  }
  // A known step that failed is still timed and dumped under its own name, with the copied frame.
  // An unknown mode has no row to take a name from.
  if (!is_known) return;
  watch.lap(step->label);
  qz_lx_log_qz_frame(1, {&dst, 1}, {"%s", step->dump});
}

// A host's ULL call on the drawn scene, through lx.h alone.
#pragma once

#include <algorithm>
#include <vector>

#include "lx.h"
#include "scene.h"

// The records of a call.
struct ull_arguments {
  // All of these refer to one ull_call: the ignore list in params points into its vector, so the
  // call must outlive the records and keep that vector unchanged.
  qz_frame output, output_pv;
  std::vector<qz_frame> inputs, input_pvs;
  qz_lx_runtime_params params;

  // One count is passed for both lists, so input_pvs must be as long as inputs.
  qz_lx_err pass_to(qz_lx_ull_handle* handle) {
    return qz_lx_ull_compose(handle, &output, &output_pv, inputs.data(), input_pvs.data(),
                             int(inputs.size()), &params);
  }
};

// Its pictures. Post-views have a quarter of the sides.
struct ull_call {
  // The post-view is sized from output, which is declared, and so made, before output_pv. Its
  // sides are even and at least 2: 160 gives 40, 66 gives 16, and 7 gives 2.
  explicit ull_call(const std::vector<scene::shot>& shots, int stride = 0)
      : output(shots[0].width, shots[0].height),
        output_pv(std::max(output.width / 8 * 2, 2), std::max(output.height / 8 * 2, 2)) {
    for (const scene::shot& shot : shots) {
      inputs.push_back(scene::draw(shot, stride));
      input_pvs.push_back(post_view(inputs.back(), output_pv.width, output_pv.height));
    }
  }

  ull_arguments arguments() {
    ull_arguments made = {output.frame(), output_pv.frame(), {}, {}, {}};
    for (example::picture& input : inputs) made.inputs.push_back(input.frame());
    for (example::picture& input : input_pvs) made.input_pvs.push_back(input.frame());
    // The two gains multiply to gain: 32 is passed as 16 and 2.
    made.params.gain_a = gain / 2;
    made.params.gain_b = 2;
    made.params.frames_to_ignore = ignored.empty() ? nullptr : ignored.data();
    return made;
  }

  qz_lx_err compose(qz_lx_ull_handle* handle) { return arguments().pass_to(handle); }

  example::picture output, output_pv;
  std::vector<example::picture> inputs, input_pvs;
  float gain = 32;
  // One entry for each input, where 1 leaves the frame out; if empty, a null pointer is passed.
  std::vector<int32_t> ignored;
};

// A context, and an instance for the frames of a call.
class ull_host {
 public:
  ull_host(const qz_lx_log_env& log, const ull_call& call, int target,
           const qz_lx_binary_data* tuning = nullptr) {
    qz_lx_init(&context, nullptr, &log, nullptr);
    qz_lx_ull_init(&handle, context, call.output.width, call.output.height, tuning, target);
  }
  // The instance was made in the context, so it goes first.
  ~ull_host() {
    qz_lx_ull_uninit(handle);
    qz_lx_uninit(context);
  }
  // A copy would release the same handle and context twice.
  ull_host(const ull_host&) = delete;

  qz_lx_context* context;
  qz_lx_ull_handle* handle;
};

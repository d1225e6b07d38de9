// A host's HDR call on the drawn scene, through lx.h alone.
#pragma once

#include <array>
#include <vector>

#include "lx.h"
#include "scene.h"

// A context and an instance, which also takes frames of another size than its own.
class hdr_host {
 public:
  explicit hdr_host(const qz_lx_log_env& log, const qz_lx_binary_data* tuning = nullptr,
                    int target = QZ_LX_TARGET_HOST, int width = 64, int height = 48) {
    qz_lx_init(&context, nullptr, &log, nullptr);
    qz_lx_hdr_init(&instance, context, width, height, tuning, target);
  }
  ~hdr_host() {
    qz_lx_hdr_uninit(instance);
    qz_lx_uninit(context);
  }
  hdr_host(const hdr_host&) = delete;

  qz_lx_context* context;
  qz_lx_hdr_instance* instance;
};

// The records of a call.
struct hdr_arguments {
  qz_frame output, output_pv;
  qz_frame inputs[3], input_pvs[3];
  int count = 3;
  qz_lx_hdr_runtime_params params = {};

  qz_lx_err pass_to(qz_lx_hdr_instance* instance) {
    return qz_lx_hdr_compose(instance, &output, &output_pv, inputs, input_pvs, count, &params);
  }
  qz_lx_err pass_to(const hdr_host& host) { return pass_to(host.instance); }
};

// Its pictures. Post-views have a quarter of the sides.
struct hdr_call {
  explicit hdr_call(const std::array<scene::shot, 3>& shots, std::array<int, 3> strides = {})
      : output(shots[1].width, shots[1].height),
        output_pv(std::max(output.width / 8 * 2, 2), std::max(output.height / 8 * 2, 2)) {
    for (int i = 0; i < 3; i++) {
      inputs.push_back(scene::draw(shots[i], strides[i]));
      input_pvs.push_back(post_view(inputs[i], output_pv.width, output_pv.height));
    }
  }

  hdr_arguments arguments() {
    return {output.frame(),
            output_pv.frame(),
            {inputs[0].frame(), inputs[1].frame(), inputs[2].frame()},
            {input_pvs[0].frame(), input_pvs[1].frame(), input_pvs[2].frame()}};
  }

  qz_lx_err compose(const hdr_host& host) { return arguments().pass_to(host); }

  example::picture output, output_pv;
  std::vector<example::picture> inputs, input_pvs;
};

// Moves a shot further than the library can undo, but not so far that it cannot tell.
inline void shake(scene::shot& shot) {
  shot.motion = scene::motion_of({.down = shot.height * 0.05}, shot.width, shot.height);
}

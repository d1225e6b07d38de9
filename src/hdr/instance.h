// An HDR instance, and the operations through which its front reaches the version of its target.
#pragma once

#include <array>

#include "hdr/config.h"
#include "lx.h"
#include "platform/platform.h"

constexpr int hdr_reference = 1;                      // the middle exposure
constexpr int other_frames[hdr_pair_count] = {0, 2};  // that of each pair

// A frame for each exposure, the darkest first.
using hdr_frames = std::array<qz_frame, hdr_frame_count>;

// The bits of the dump mask.
enum hdr_dump : uint32_t {
  hdr_dump_inputs = 0x1,  // and in version 1 their pyramids
  hdr_dump_input_post_views = 0x2,
  hdr_dump_pyramids = 0x4,
  hdr_dump_motions = 0x8,
  hdr_dump_aligned = 0x10,
  hdr_dump_deghosted = 0x20,
  hdr_dump_histograms = 0x100,
  hdr_dump_output = 0x200,
  hdr_dump_output_post_view = 0x400,
  hdr_dump_fused_luma = 0x800,
  hdr_dump_gamma = 0x2000,
};

inline bool wanted(hdr_dump dump) { return qz_lx_get_dump_mask() & dump; }

struct qz_lx_hdr_version_ops {
  qz_lx_err (*init)(qz_lx_hdr_instance& instance, qz_lx_context* ctx, int width, int height,
                    int target);
  qz_lx_err (*init_config)(qz_lx_hdr_config* config);
  qz_lx_err (*uninit)(qz_lx_hdr_instance& instance);
  qz_lx_err (*uninit_config)(qz_lx_hdr_config* config);
  // All frames are NV12 and have passed the front's checks. `irradiance` is null but in tests,
  // where it takes the irradiance map.
  qz_lx_err (*compose)(qz_lx_hdr_instance& instance, qz_frame& output, const qz_frame& output_pv,
                       const qz_frame* irradiance, const hdr_frames& inputs,
                       const hdr_frames& input_pvs);
};

// Those of version 1.
const qz_lx_hdr_version_ops* qz_lx_hdr_cpu_get_ops();

struct hdr_pipeline;

struct qz_lx_hdr_instance {
  platform::heap_user user;
  qz_lx_hdr_data hdr_data;
  const qz_lx_hdr_version_ops* ops;
  qz_lx_hdr_config config;

  // Version 2's. Its uninit ends the pipeline alone; the other two serve to make the next one.
  qz_lx_context* ctx;
  int32_t target;
  hdr_pipeline* pipeline;
};

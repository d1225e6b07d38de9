// An instance of ULL version 2, and the operations through which its front reaches its target.
#pragma once

#include "base/context.h"
#include "ull/config.h"
#include "ull/sce_engine.h"
#include "ull/sfnr_chroma_engine.h"
#include "ull/sfnr_luma_engine.h"
#include "ull/wfb_engine.h"

constexpr int ull_v2_most_frames = 10;

struct qz_lx_ull_v2_ops;
struct ull_v2_pipeline;

struct qz_lx_ull_v2_instance : immovable {
  const qz_lx_ull_v2_ops* ops;
  qz_lx_ull_data data;

  // What the engines read: their tuning, written once, and the gain of the call that runs.
  qz_lx_wfb_tuning wfb_tuning;
  qz_lx_sfnr_luma_tuning sfnr_luma_tuning;
  qz_lx_sfnr_chroma_tuning sfnr_chroma_tuning;
  qz_lx_sce_tuning sce_tuning;
  uint32_t gain_in_256ths;
  qz_lx_sce_runtime sce_runtime;

  ull_v2_pipeline* pipeline;  // the target's, from its init to its uninit
};

struct qz_lx_ull_v2_ops {
  qz_lx_err (*init)(qz_lx_ull_v2_instance& instance, qz_lx_context* ctx, int width, int height);
  qz_lx_err (*uninit)(qz_lx_ull_v2_instance& instance);
  // The frames have passed the front's checks. The first input stays as it is.
  qz_lx_err (*compose)(qz_lx_ull_v2_instance& instance, std::span<const qz_frame> inputs,
                       const qz_frame& output);
};

const qz_lx_ull_v2_ops* qz_lx_ull_v2_ref_get_ops();

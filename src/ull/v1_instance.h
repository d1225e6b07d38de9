// An instance of ULL version 1, and the operations through which its front reaches its target.
#pragma once

#include "base/context.h"
#include "ull/call.h"

struct qz_lx_ull_version_ops;
struct ull_unit;

struct qz_lx_ull_v1_instance {
  const qz_lx_ull_version_ops* ops;
  qz_lx_ull_data data;
  ull_unit* unit;  // what the image processing unit's target keeps from its init to its uninit
};

struct qz_lx_ull_version_ops {
  qz_lx_err (*init)(qz_lx_ull_v1_instance& instance, qz_lx_context* ctx, int width, int height);
  qz_lx_err (*init_config)(qz_lx_ull_config* config);
  qz_lx_err (*uninit)(qz_lx_ull_v1_instance& instance);
  qz_lx_err (*uninit_config)(qz_lx_ull_config* config);
  // The frames are still to be checked.
  qz_lx_err (*compose)(qz_lx_ull_v1_instance& instance, ull_call call,
                       const qz_lx_ull_config& config);
};

// Those of the processor.
const qz_lx_ull_version_ops* qz_lx_ull_host_get_ops();

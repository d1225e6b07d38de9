// The library's start and end.
#pragma once

#include "base/context.h"

// Reads the configuration, installs the logger and makes the context. Stores null when there is no
// memory for one.
void qz_lx_core_init(qz_lx_context** out, qz_lx_acc_api* acc, const qz_lx_log_env* env,
                     const qz_lx_mem_callbacks* mem);
void qz_lx_core_uninit(qz_lx_context* ctx);

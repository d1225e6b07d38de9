// What a host gives the library to work with.
#pragma once

#include "lx.h"

struct fw_extensions;

// Made by qz_lx_core_init. The host owns what it points to; any pointer may be null.
struct qz_lx_context {
  qz_lx_acc_api* acc;
  const qz_lx_log_env* env;
  const qz_lx_mem_callbacks* mem;
  fw_extensions* extensions = nullptr;  // the library's, while the host has them loaded
};

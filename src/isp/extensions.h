// The firmware of ULL on the unit, which stays loaded between the host's two calls.
#pragma once

#include <mutex>

#include "isp/fw_runner.h"
#include "isp/ull_args.h"
#include "isp/warp_args.h"

// One is ready to run if its arguments are handed over.
struct fw_extensions {
  firmware<warping_params> warping;
  firmware<mfnr_fw_params> mfnr;
  firmware<sce_fw_params> sce;
  std::mutex in_use;  // by one composition: all instances of a context share the arguments
};

// The operations of the table (see lx.h).
qz_lx_err qz_lx_load_extensions(qz_lx_context* ctx);
qz_lx_err qz_lx_unload_extensions(qz_lx_context* ctx);

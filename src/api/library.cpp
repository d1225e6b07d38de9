// The order of the library's start and of its end.
#include "api/library.h"

#include <new>

#include "api/config.h"
#include "kit/core/cpu.h"
#include "platform/platform.h"

// On loading, since some calls need no context, and must not depend on whether there was one. If a
// thread first looked at the caches when another forks the process, the child would wait for it.
[[gnu::constructor]] static void know_processor() {
  ruk_init_cpu_dispatch();
  ruk_cache_sizes_here();
}

void qz_lx_core_init(qz_lx_context** out, qz_lx_acc_api* acc, const qz_lx_log_env* env,
                     const qz_lx_mem_callbacks* mem) {
  qz_lx_settings settings = qz_lx_read_settings();
  settings.log.env = env;
  qz_lx_set_diagnostics(settings.timestamp_flag, settings.dump_mask);
  qz_lx_log_init(settings.log_dest, settings.log);  // without a logger all messages are dropped
  if (!out) {
    LX_LOG(ERROR, QZ_LX_INIT, "NULL pointer passed as argument.");
    return;
  }
  *out = new (std::nothrow) qz_lx_context{acc, env, mem};
  if (!*out) LX_LOG(ERROR, QZ_LX_INIT, "Failed to allocate LX context.");
}

void qz_lx_core_uninit(qz_lx_context* ctx) {
  qz_lx_set_diagnostics(false, 0);
  qz_lx_log_uninit();
  delete ctx;
}

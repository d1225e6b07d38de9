// The host's calls of ULL. A handle forwards them to the version that its target belongs to.
#include "api/ull.h"

#include "base/owned.h"
#include "platform/platform.h"

// Puts one handle in front of two implementations, so that a host need not know which of them
// serves its target. Init derives the version from the target and keeps it beside the instance;
// from then on the version alone says which member of the union may be read. Compose packs the
// host's frames into one ull_call for that version and returns its status, and uninit ends the
// version's instance before the handle goes.
struct qz_lx_ull_handle {
  platform::heap_user user;
  int32_t version;
  union {
    qz_lx_ull_v1_instance* v1;
    qz_lx_ull_v2_instance* v2;
  } impl;
};

namespace {

constexpr char no_handle[] = "Pointer to ULL instance is not set";

// Targets 0 to 4 give 1, targets 5 and 6 give 2, and the rest give 0, which init refuses. The
// parameter is unsigned, so a negative target becomes a huge number and gives 0 as well.
int32_t version_of(uint32_t target) { return target <= 4 ? 1 : target <= 6 ? 2 : 0; }

}  // namespace

qz_lx_err qz_lx_ull_init(qz_lx_ull_handle** out, qz_lx_context* ctx, int width, int height,
                         const qz_lx_binary_data* tuning, int target) {
  const platform::default_arithmetic arithmetic;
  LX_CHECK(out, QZ_LX_ERR_BAD_ARGUMENT, QZ_LX_ULL, no_handle);
  *out = nullptr;
  std::unique_ptr handle = new_record<qz_lx_ull_handle>();
  LX_CHECK(handle, QZ_LX_ERR_NO_MEMORY, QZ_LX_ULL, "Failed to allocate ULL instance");
  handle->version = version_of(target);
  LX_CHECK(handle->version != 0, QZ_LX_ERR_INTERNAL, QZ_LX_ULL,
           "Failed to initialize ULL - unknown version.");
  // If this fails, the handle is freed on return and the host's pointer keeps the null from above.
  const qz_lx_err status =
      handle->version == 1 ? qz_lx_ull_v1_init(handle->impl.v1, ctx, width, height, tuning, target)
                           : qz_lx_ull_v2_init(handle->impl.v2, ctx, width, height, tuning, target);
  LX_CHECK(status == QZ_LX_ERR_NONE, status, QZ_LX_ULL, "Failed to initialize ULL v%d.",
           handle->version);
  *out = handle.release();
  return QZ_LX_ERR_NONE;
}

qz_lx_err qz_lx_ull_uninit(qz_lx_ull_handle* handle) {
  LX_CHECK(handle, QZ_LX_ERR_BAD_ARGUMENT, QZ_LX_ULL, no_handle);
  // Frees the handle on every way out, but only after the version's uninit has returned.
  const std::unique_ptr<qz_lx_ull_handle> owner(handle);
  if (handle->version == 1) return qz_lx_ull_v1_uninit(handle->impl.v1);
  LX_CHECK(handle->version == 2, QZ_LX_ERR_INTERNAL, QZ_LX_ULL,
           "Failed to uninitialize ULL - unknown version.");
  return qz_lx_ull_v2_uninit(handle->impl.v2);
}

qz_lx_err qz_lx_ull_compose(qz_lx_ull_handle* handle, qz_frame* output, qz_frame* output_pv,
                            const qz_frame* inputs, const qz_frame* input_pvs, int count,
                            const qz_lx_runtime_params* params) {
  LX_CHECK(handle, QZ_LX_ERR_BAD_ARGUMENT, QZ_LX_ULL, no_handle);
  LX_CHECK(handle->version == 1 || handle->version == 2, QZ_LX_ERR_INTERNAL, QZ_LX_ULL,
           "ULL composition failed - unknown version.");
  const platform::default_arithmetic arithmetic;
  stamp_diagnostics();
  stopwatch watch;
  const ull_call call = {output, output_pv, inputs, input_pvs, count};
  const qz_lx_err status = handle->version == 1
                               ? qz_lx_ull_v1_compose(*handle->impl.v1, call, params)
                               : qz_lx_ull_v2_compose(*handle->impl.v2, call, params);
  watch.lap("TotalULL");
  return status;
}

qz_lx_err qz_lx_ull_abort(qz_lx_ull_handle*) { return QZ_LX_ERR_NONE; }

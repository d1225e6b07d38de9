// The library as a host finds it: its start and end, its operations table, the layout of its
// records.
#include <cstddef>

#include "api/library.h"
#include "base/status.h"
#include "isp/extensions.h"
#include "platform/platform.h"
#include "registration/frame_scaling.h"
#include "util/frame.h"
#include "util/planar_image.h"

// Hosts that are built already count on these.
static_assert(sizeof(qz_lx_err) == 4);
// Code compiled against this layout finds members by offset alone, so moving one fails the build
// here instead of letting a host read a width from the wrong bytes.
static_assert(sizeof(qz_frame) == 32 && offsetof(qz_frame, size) == 8 &&
              offsetof(qz_frame, width) == 12 && offsetof(qz_frame, format) == 20 &&
              offsetof(qz_frame, stride) == 24);
static_assert(sizeof(qz_lx_planar_image) == 48 && offsetof(qz_lx_planar_image, stride) == 8 &&
              offsetof(qz_lx_planar_image, size) == 16 &&
              offsetof(qz_lx_planar_image, plane0) == 24);
static_assert(sizeof(qz_lx_log_env) == 24 && offsetof(qz_lx_log_env, error) == 8 &&
              offsetof(qz_lx_log_env, info) == 16);
// In eight-byte slots, set_mapped_arg is slot 7 (56 / 8), isp_model slot 11 and
// set_firmware_enabled slot 13, out of 16.
static_assert(sizeof(qz_lx_acc_api) == 128 && offsetof(qz_lx_acc_api, isp) == 0 &&
              offsetof(qz_lx_acc_api, set_mapped_arg) == 56 &&
              offsetof(qz_lx_acc_api, isp_model) == 88 &&
              offsetof(qz_lx_acc_api, set_firmware_enabled) == 104);
static_assert(sizeof(qz_lx_mem_callbacks) == 16 && offsetof(qz_lx_mem_callbacks, free) == 8);
static_assert(sizeof(qz_lx_binary_data) == 16 && offsetof(qz_lx_binary_data, size) == 8);
static_assert(sizeof(qz_lx_runtime_params) == 48 && offsetof(qz_lx_runtime_params, gain_a) == 4 &&
              offsetof(qz_lx_runtime_params, reserved5) == 24 &&
              offsetof(qz_lx_runtime_params, frames_to_ignore) == 32);
// Pins just the two members that qz_lx_hdr_compose reads; the size is left open, so members can be
// added at the end.
static_assert(offsetof(qz_lx_hdr_runtime_params, gamma_table) == 0 &&
              offsetof(qz_lx_hdr_runtime_params, gamma_count) == 24);
static_assert(sizeof(qz_lx_ops_table) == 16 * 8 && offsetof(qz_lx_ops_table, hdr_init) == 4 * 8 &&
              offsetof(qz_lx_ops_table, ull_init) == 7 * 8 &&
              offsetof(qz_lx_ops_table, planar_image_alloc) == 10 * 8);

// For the table's functions that the library also calls itself.
template <auto Function, class... Arguments>
static int32_t in_default_arithmetic(Arguments... arguments) {
  // It needs a name to last until Function has returned; an unnamed temporary would be gone before
  // the call.
  const platform::default_arithmetic arithmetic;
  return Function(arguments...);
}

// There is no status to return, so a host learns of failure from a null *out. The test of out
// comes after the core's call and guards the dereference in LX_CHECK.
void qz_lx_init(qz_lx_context** out, qz_lx_acc_api* acc, const qz_lx_log_env* env,
                const qz_lx_mem_callbacks* mem) {
  qz_lx_core_init(out, acc, env, mem);
  if (!out) return;
  LX_CHECK(*out, , QZ_LX_LOGGER, "Failed to initialize LX context.");
  stopwatch().lap("qz_lx_opencl_init");
}

void qz_lx_uninit(qz_lx_context* ctx) { qz_lx_core_uninit(ctx); }

const qz_lx_ops_table* GetLxLibrary() {
  // Static storage keeps the returned pointer valid for the life of the library, and the host
  // frees nothing. Designated initialisers must follow the order of declaration. The two wrapped
  // entries get their argument types from the member they initialise, so a changed signature there
  // needs no edit here.
  static constexpr qz_lx_ops_table table = {
      .init = qz_lx_init,
      .uninit = qz_lx_uninit,
      .load_extensions = qz_lx_load_extensions,
      .unload_extensions = qz_lx_unload_extensions,
      .hdr_init = qz_lx_hdr_init,
      .hdr_uninit = qz_lx_hdr_uninit,
      .hdr_compose = qz_lx_hdr_compose,
      .ull_init = qz_lx_ull_init,
      .ull_uninit = qz_lx_ull_uninit,
      .ull_compose = qz_lx_ull_compose,
      .planar_image_alloc = qz_lx_planar_image_alloc,
      .frame_alloc = qz_alloc_frame,
      .planar_image_free = qz_lx_planar_image_free,
      .frame_free = qz_free_frame,
      .planar_image_convert = in_default_arithmetic<qz_lx_planar_image_convert>,
      .scale_frame = in_default_arithmetic<qz_lx_scale_frame>,
  };
  return &table;
}

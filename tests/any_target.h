// A host of either composition on any target, for what must hold on all six.
#pragma once

#include <utility>

#include "fake_unit.h"
#include "ull_call.h"

#ifdef __SANITIZE_THREAD__
inline constexpr bool under_thread_sanitizer = true;
#else
inline constexpr bool under_thread_sanitizer = false;
#endif

struct target {
  const char* name;
  bool is_hdr;
  int id;

  // GoogleTest finds this by the type of its argument and then shows the name of a target in its
  // messages instead of the bytes.
  friend void PrintTo(const target& it, std::ostream* out) { *out << it.name; }
};

// An id alone does not tell the targets apart, as both compositions use QZ_LX_TARGET_HOST and
// QZ_LX_TARGET_QVE; is_hdr has to go with it.
inline constexpr target targets[] = {{"hdr", true, QZ_LX_TARGET_HOST},
                                     {"hdr_reference", true, QZ_LX_TARGET_REF},
                                     {"hdr_on_the_unit", true, QZ_LX_TARGET_QVE},
                                     {"ull_1", false, QZ_LX_TARGET_HOST},
                                     {"ull_2", false, QZ_LX_TARGET_V2_REF},
                                     {"ull_on_the_unit", false, QZ_LX_TARGET_QVE}};

// About the smallest burst in which a target finds the motions, and so runs every stage.
inline ull_call small_burst_for(target where) {
  if (where.is_hdr) {
    const std::array shots = scene::bracket(128, 128);
    return ull_call({shots.begin(), shots.end()});
  }
  return ull_call(scene::dark_burst(where.id == QZ_LX_TARGET_QVE ? 520 : 128, 96, 2));
}

// What a call has written.
using outputs = std::pair<example::picture, example::picture>;

// A context on a unit of its own, and one instance in it.
class any_host {
 public:
  explicit any_host(const qz_lx_log_env& log = host_log,
                    const qz_lx_ops_table& library = *GetLxLibrary())
      : library(library) {
    // The members have been set up before this body runs, so the unit exists and the context is
    // null when the library gets their addresses.
    library.init(&context, &unit.api, &log, &unit.memory);
  }
  // Takes things down in the reverse of the order in which they were made: the instance, the
  // extensions, then the context. The unit is a member and so outlives all three calls.
  ~any_host() {
    end_instance();
    library.unload_extensions(context);
    library.uninit(context);
  }

  qz_lx_err make_instance(target where, int width, int height,
                          const qz_lx_binary_data* tuning = nullptr) {
    // One host holds at most one instance, so the old one goes before either kind is made.
    end_instance();
    is_hdr = where.is_hdr;
    if (is_hdr) return library.hdr_init(&hdr, context, width, height, tuning, where.id);
    // Just the low-light composition on the unit asks for the extensions here. If they fail to
    // load, that error is returned and there is no instance.
    if (where.id == QZ_LX_TARGET_QVE) {
      if (const qz_lx_err failure = library.load_extensions(context)) return failure;
    }
    return library.ull_init(&ull, context, width, height, tuning, where.id);
  }
  qz_lx_err make_instance(target where, const ull_call& call) {
    return make_instance(where, call.output.width, call.output.height);
  }
  bool has_instance() const { return hdr || ull; }

  void end_instance() {
    // The exchange clears the handle, so a second call, such as the destructor's after
    // make_instance, finds nothing to end.
    if (hdr) library.hdr_uninit(std::exchange(hdr, nullptr));
    if (ull) library.ull_uninit(std::exchange(ull, nullptr));
  }

  // Each composition takes its own record of parameters.
  qz_lx_err compose(qz_frame* output, qz_frame* output_pv, const qz_frame* inputs,
                    const qz_frame* input_pvs, int count, const qz_lx_hdr_runtime_params* of_hdr,
                    const qz_lx_runtime_params* of_ull) {
    // The choice follows is_hdr as make_instance left it, not the handles, so an instance must
    // have been made successfully before.
    return is_hdr ? library.hdr_compose(hdr, output, output_pv, inputs, input_pvs, count, of_hdr)
                  : library.ull_compose(ull, output, output_pv, inputs, input_pvs, count, of_ull);
  }
  qz_lx_err compose(ull_call& call) {
    ull_arguments given = call.arguments();
    // Both records are passed on, and the other compose picks the one that its composition takes.
    const qz_lx_hdr_runtime_params of_hdr = {};
    return compose(&given.output, &given.output_pv, given.inputs.data(), given.input_pvs.data(),
                   int(given.inputs.size()), &of_hdr, &given.params);
  }

  // Of a call that must succeed.
  outputs outputs_of(const ull_call& drawn) {
    // The call writes into the pictures of its argument, so it works on a copy; the drawn one
    // stays as it was, to show whether the post-views changed.
    ull_call call = drawn;
    EXPECT_EQ(compose(call), QZ_LX_ERR_NONE);
    EXPECT_TRUE(call.input_pvs == drawn.input_pvs) << "post-views are only read";
    return {call.output, call.output_pv};
  }

  fake_unit unit;
  qz_lx_context* context = nullptr;

 private:
  const qz_lx_ops_table& library;
  bool is_hdr = false;
  qz_lx_hdr_instance* hdr = nullptr;
  qz_lx_ull_handle* ull = nullptr;
};

// On a host that does nothing else.
inline outputs outputs_of(target where, const ull_call& call) {
  any_host host;
  EXPECT_EQ(host.make_instance(where, call), QZ_LX_ERR_NONE);
  return host.outputs_of(call);
}

// Both compositions on the stand-in for the image processing unit, as a host runs them.
#include <thread>

#include "failing_allocation.h"
#include "fake_unit.h"
#include "hdr_call.h"
#include "measures.h"
#include "ull_call.h"

namespace {

// Every call to the library for the unit goes through this table, as a host would make it. It is
// fetched before main, and a null pointer from GetLxLibrary would already fail here.
const qz_lx_ops_table& ops = *GetLxLibrary();

// A context, and the instance that a test makes in it.
struct unit_host {
  // The context is given pointers into the unit, so a test must declare its fake_unit before its
  // unit_host; the host is then destroyed first.
  explicit unit_host(fake_unit& unit) { ops.init(&context, &unit.api, &host_log, &unit.memory); }
  // Instances go before the extensions and the context that they use. Taking the log lines last
  // keeps them from the next host's checks.
  ~unit_host() {
    end_instances();
    ops.unload_extensions(context);
    ops.uninit(context);
    take_host_lines();
  }

  qz_lx_err make_hdr(const picture& output) {
    return ops.hdr_init(&hdr, context, output.width, output.height, nullptr, QZ_LX_TARGET_QVE);
  }
  qz_lx_err make_ull(const picture& output) {
    return ops.ull_init(&ull, context, output.width, output.height, nullptr, QZ_LX_TARGET_QVE);
  }
  // The member is cleared before the instance is ended, so the destructor does not end it again
  // after a test has done so, even if that failed. One call ends one instance, so a host should
  // hold either hdr or ull, not both.
  qz_lx_err end_instances() {
    if (hdr) return ops.hdr_uninit(std::exchange(hdr, nullptr));
    return ull ? ops.ull_uninit(std::exchange(ull, nullptr)) : QZ_LX_ERR_NONE;
  }

  qz_lx_context* context;
  qz_lx_hdr_instance* hdr = nullptr;
  qz_lx_ull_handle* ull = nullptr;
};

// This looks for part of a line and leaves the log as it is, so several checks can follow one
// step. The lines stay until take_host_lines is called.
bool was_logged(const std::string& text) {
  return std::ranges::any_of(host_lines, [&](auto& line) { return line.find(text) != line.npos; });
}

scene::area all_of(const picture& image) { return {0, 0, image.width, image.height}; }

// The parameter is what a failing call answers; with 0 a run stalls.
class faulty_unit : public testing::TestWithParam<int> {
 protected:
  // Runs live(unit) without a fault, and then with one in each call of its life in turn.
  template <class Live>
  static void with_every_fault(Live live) {
    // The first run lists the calls that the later runs fail one by one, so live must make the
    // same calls each time until the fault. The list is read after live has returned and its host
    // is gone, so calls of the teardown get their turn too.
    lines calls;
    {
      fake_unit unit;
      live(unit);
      calls = unit.calls;
    }
    for (size_t call = 0; call < calls.size(); call++) {
      // Only a call that waits can stall; for the others a code of 0 would be a plain success.
      if (GetParam() == 0 && !calls[call].starts_with("wait")) continue;
      fake_unit unit;
      SCOPED_TRACE(testing::Message() << "call " << call);
      unit.planned = {call, GetParam()};
      live(unit);
    }
  }
};

INSTANTIATE_TEST_SUITE_P(code, faulty_unit, testing::Values(-5, 7, 0));

// Whether the step has met the fault. It is then spent.
template <class Step>
bool fails_in(fake_unit& unit, Step step) {
  // Old lines are dropped first, so that was_logged speaks of this step alone afterwards.
  // Resetting has_failed does the same for the next call of fails_in.
  take_host_lines();
  step();
  return std::exchange(unit.has_failed, false);
}

// HDR ---------------------------------------------------------------------------------------------

picture on_the_reference(hdr_call call) {
  EXPECT_EQ(call.compose(hdr_host(host_log, nullptr, QZ_LX_TARGET_REF)), QZ_LX_ERR_NONE);
  // A fallback also answers with no error, so the log has to prove that this picture was really
  // composed.
  EXPECT_TRUE(was_logged("HDR done!"));
  return call.output;
}

TEST(hdr_on_the_unit, gives_the_picture_of_the_reference_target) {
  const struct {
    uint32_t model, stepping;
    std::string variant;
    int width, stride, cut;
  } cases[] = {{7731, 3, "_7731", 320, 320, 0},
               {77, 0, "_7731", 330, 337, 0},
               {77, 1, "_7730a2", 352, 352, 20},
               {7730, 0, "_7730a2", 320, 320, 0}};
  for (const auto& [model, stepping, variant, width, stride, cut] : cases) {
    // The cut makes the output smaller than the inputs and gives the middle input a stride of its
    // own. The third case has inputs 352 wide with strides of 352, 372 and 352, and an output of
    // 332 x 220.
    hdr_call call(scene::bracket(width, 240), {stride, stride + cut, stride});
    call.output = picture(width - cut, 240 - cut);
    const picture expected = on_the_reference(call);

    fake_unit unit(model, stepping);
    unit_host host(unit);
    ASSERT_EQ(host.make_hdr(call.output), QZ_LX_ERR_NONE);
    EXPECT_EQ(call.arguments().pass_to(host.hdr), QZ_LX_ERR_NONE);
    // Where the hand has uncovered the sides, the two fill them differently.
    const scene::area inside = {16, 16, expected.width - 32, expected.height - 32};
    EXPECT_LT(mean_difference(call.output, expected, inside), 0.5) << model;
    lines names;
    // The expected names are put together from stage, platform and variant, such as
    // multires_v2_rhm21_7731. Warping is there twice, once for each of the two frames that are
    // brought onto the middle one.
    for (const char* it :
         {"multires_v2", "warping_v2", "warping_v2", "deghosting_v2", "lumaproc", "chromaproc"}) {
      names.push_back(it + ("_rhm21" + variant));
    }
    EXPECT_EQ(unit.opened, names);
  }
}

TEST(hdr_on_the_unit, asks_for_six_levels_at_most) {
  hdr_call call(scene::bracket(6144, 512));
  fake_unit unit;
  unit_host host(unit);
  ASSERT_EQ(host.make_hdr(call.output), QZ_LX_ERR_NONE);
  EXPECT_EQ(call.arguments().pass_to(host.hdr), QZ_LX_ERR_NONE);
}

TEST(hdr_on_the_unit, is_the_reference_to_the_byte_where_nothing_is_warped) {
  std::array shots = scene::bracket(320, 240);
  // The first frame now equals the middle one, to which the others are aligned, and the third is
  // shaken. Neither is warped then, as the count of opened warping kernels confirms, and this
  // leaves no rounding by which the unit could differ from the reference.
  shots[0] = shots[1];
  shake(shots[2]);
  hdr_call call(shots);
  const picture expected = on_the_reference(call);
  fake_unit unit;
  unit_host host(unit);
  ASSERT_EQ(host.make_hdr(call.output), QZ_LX_ERR_NONE);
  EXPECT_EQ(call.arguments().pass_to(host.hdr), QZ_LX_ERR_NONE);
  EXPECT_TRUE(call.output == expected);
  EXPECT_EQ(std::ranges::count(unit.opened, "warping_v2_rhm21_7731"), 0);
}

TEST_P(faulty_unit, hdr_falls_back_whichever_call_fails_and_then_composes_again) {
  const hdr_call drawn(scene::bracket(160, 120));
  // Set by the first run, which has no fault, and then the measure for all later runs.
  std::optional<picture> whole;
  with_every_fault([&](fake_unit& unit) {
    unit_host host(unit);
    qz_lx_err status;
    hdr_call call = drawn;
    // Assigning drawn first restores the inputs and the output, so a second composition cannot
    // pass on the strength of what the first one wrote.
    const auto compose = [&] { status = (call = drawn).arguments().pass_to(host.hdr); };

    // When making the instance fails, the handle must stay null, or the host's destructor would
    // end an instance that does not exist.
    if (fails_in(unit, [&] { status = host.make_hdr(drawn.output); })) {
      EXPECT_TRUE(status == QZ_LX_ERR_INTERNAL && !host.hdr);
      return;
    }

    // The instance keeps some mappings for its whole life, so a composition is judged by whether
    // it returns to this number and not to zero.
    const size_t kept = unit.mapping_count();
    const bool has_failed = fails_in(unit, compose);
    if (!whole) whole = call.output;
    // A fault normally makes the middle input the result, still with no error for the host.
    // Failing to unmap the arguments is the exception: the picture is finished by then and must be
    // whole.
    const bool falls_back = has_failed && !was_logged("Failed to unmap fw args");
    EXPECT_EQ(status, QZ_LX_ERR_NONE);
    EXPECT_EQ(was_logged("HDR fallback!"), falls_back);
    EXPECT_TRUE(call.output == (falls_back ? drawn.inputs[1] : *whole));
    EXPECT_TRUE(unit.is_idle() && unit.mapping_count() == kept);
    // A fault that has not struck yet is left for the host's destructor, which runs on return.
    if (!has_failed) return;
    compose();
    EXPECT_TRUE(status == QZ_LX_ERR_NONE && call.output == *whole);
  });
}

TEST(hdr_on_the_unit, needs_a_unit_a_context_and_memory) {
  qz_lx_hdr_instance* instance;
  // This host has a context but no acceleration interface, which is enough for the reference
  // target and not for the unit.
  const hdr_host host(host_log);
  EXPECT_EQ(ops.hdr_init(&instance, host.context, 160, 120, nullptr, QZ_LX_TARGET_QVE), 16);
  EXPECT_TRUE(was_logged("Acceleration api not set") && was_logged("Failed to map fw args."));
  // The width alone is at the limit of int here, so an instance of this size must be refused
  // rather than made too small.
  EXPECT_EQ(ops.hdr_init(&instance, host.context, INT32_MAX, 120, nullptr, QZ_LX_TARGET_REF), 16);
  EXPECT_EQ(ops.hdr_init(&instance, nullptr, 160, 120, nullptr, QZ_LX_TARGET_REF), 16);
}

// ULL ---------------------------------------------------------------------------------------------

picture on_the_unit(ull_call call, fake_unit& unit) {
  // The extensions must be loaded before composing, or the call ends with QZ_LX_ERR_PROCESSING.
  // The call is a copy, so the caller's output stays as it was drawn.
  unit_host host(unit);
  EXPECT_EQ(ops.load_extensions(host.context), QZ_LX_ERR_NONE);
  EXPECT_EQ(host.make_ull(call.output), QZ_LX_ERR_NONE);
  EXPECT_EQ(call.compose(host.ull), QZ_LX_ERR_NONE);
  return call.output;
}

picture on_the_unit(const ull_call& call) {
  fake_unit unit;
  return on_the_unit(call, unit);
}

TEST(ull_on_the_unit, registers_denoises_and_brightens) {
  std::vector shots = scene::dark_burst(800, 600, 5);
  const auto [window, dark_corner, edge, flat] = scene::landmarks_of(800, 600);
  // A stride of 811 for a width of 800 puts 11 bytes of padding behind each row, which must not
  // get into the picture.
  const ull_call call(shots, 811);
  fake_unit unit(77, 1);
  const picture result = on_the_unit(call, unit);
  EXPECT_EQ(unit.opened,
            (lines{"warping_v2_em_rhm21_7730a2", "mfnr_em_rhm21_7730a2", "sce_em_rhm21_7730a2"}));

  // Against the first frame, merged with itself and so as noisy as it was.
  ull_call alone({shots[0], shots[0]}, 811);
  // Two frames without a list are not merged, so the zeros are needed to ask for it.
  alone.ignored = {0, 0};
  const picture single = on_the_unit(alone);
  EXPECT_LT(noise(result, flat), 0.7 * noise(single, flat));
  EXPECT_GT(sharpness(result, edge), 0.9 * sharpness(call.inputs[0], edge));
  // Without its noise the first shot shows the true scene. The merged picture must resemble it
  // more closely in the dark corner than the single frame does, so noise has not merely been
  // traded for blur.
  shots[0].noise = {};
  const picture truth = scene::draw(shots[0]);
  EXPECT_GT(correlation(result, truth, dark_corner), correlation(single, truth, dark_corner));
  EXPECT_GT(brightness(result, flat), 1.3 * brightness(call.inputs[0], flat));

  // A scene that is dark all over is lifted further.
  for (scene::shot& shot : shots) shot.ev -= 3;
  // The first shot has lost its noise above, so the burst is made of two others.
  const ull_call dark({shots[1], shots[2]});
  EXPECT_GT(brightness(on_the_unit(dark), flat), 2.7 * brightness(dark.inputs[0], flat));
}

TEST(ull_on_the_unit, serves_threads_that_share_a_context) {
  ull_call drawn(scene::dark_burst(200, 120, 2));
  drawn.ignored = {0, 0};
  const picture alone = on_the_unit(drawn);
  fake_unit unit;
  unit_host host(unit);
  EXPECT_EQ(ops.load_extensions(host.context), QZ_LX_ERR_NONE);
  qz_lx_ull_handle* handles[2];
  for (qz_lx_ull_handle*& handle : handles) {
    EXPECT_EQ(host.make_ull(drawn.output), QZ_LX_ERR_NONE);
    // Taking the handle out of the host makes room for the next one and leaves it to this test to
    // end both. That happens below, after the threads are done and before the host ends the
    // context.
    handle = std::exchange(host.ull, nullptr);
  }
  const auto serve = [&](qz_lx_ull_handle* handle) {
    for (int i = 0; i < 4; i++) {
      ull_call call = drawn;
      EXPECT_EQ(call.compose(handle), QZ_LX_ERR_NONE);
      // Any working memory shared between the instances without a lock could show here as a
      // difference from the picture made by one thread.
      EXPECT_TRUE(call.output == alone);
    }
  };
  std::thread other(serve, handles[0]);
  serve(handles[1]);
  other.join();
  for (qz_lx_ull_handle* const handle : handles) EXPECT_EQ(ops.ull_uninit(handle), 0);
}

TEST(ull_on_the_unit, undoes_a_turn_of_the_camera) {
  for (const auto& [width, height] : {std::pair{640, 480}, {480, 640}}) {
    scene::shot shot = scene::dark_burst(width, height, 1)[0];
    shot.noise = {};
    // Three equal frames without noise: whatever differs between the two results comes from the
    // turns.
    std::vector shots(3, shot);
    const picture still = on_the_unit(ull_call(shots));
    shots[1].motion = scene::motion_of({.turn = 1.5}, width, height);
    shots[2].motion = scene::motion_of({.turn = -1.5}, width, height);
    const picture turned = on_the_unit(ull_call(shots));
    EXPECT_LT(mean_difference(turned, still, all_of(still)), 2);
    // If the turned frames had been rejected, the first frame would have stood in for them and the
    // result would be the still picture exactly.
    EXPECT_FALSE(turned == still) << "it has merged nothing";
  }
}

TEST(ull_on_the_unit, lets_the_first_frame_stand_in_for_one_that_it_cannot_use) {
  std::vector shots = scene::dark_burst(640, 160, 3);
  const picture of_all = on_the_unit(ull_call(shots));
  shake(shots[1]);
  const picture of_two = on_the_unit(ull_call(shots));
  // New noise in the shaken frame changes its samples but must not change the result, which proves
  // that nothing of that frame gets in.
  shots[1].noise.seed++;
  EXPECT_TRUE(of_two == on_the_unit(ull_call(shots)));
  EXPECT_FALSE(of_two == of_all);
  EXPECT_GT(correlation(of_two, of_all, all_of(of_all)), 0.99);
}

TEST(ull_on_the_unit, leaves_out_a_first_frame_as_it_does_a_last) {
  for (const int count : {2, 3}) {
    std::vector shots = scene::dark_burst(64, 48, count);
    ull_call without_first(shots);
    // The first shot moves to the end: 0, 1, 2 becomes 1, 2, 0. Leaving out the first entry of one
    // call and the last of the other drops the same shot, and the rest keep their order.
    std::ranges::rotate(shots, shots.begin() + 1);
    ull_call without_last(shots);
    without_first.ignored = without_last.ignored = std::vector<int32_t>(count);
    without_first.ignored.front() = without_last.ignored.back() = 1;
    EXPECT_TRUE(on_the_unit(without_first) == on_the_unit(without_last)) << count;
  }
}

TEST(ull_on_the_unit, makes_whole_pictures_of_small_frames_and_of_any_that_are_left) {
  const std::pair<int, std::vector<int32_t>> cases[] = {
      {1, {}}, {2, {}}, {3, {0, 0, 0}}, {3, {1, 0, 0}}, {3, {0, 1, 1}}, {2, {1, 1}}};
  for (const auto& [count, ignored] : cases) {
    // All frames are the same picture, so the result should resemble the first input whichever of
    // them are left out, even when the list leaves none.
    ull_call call(std::vector(count, scene::dark_burst(64, 48, 1)[0]), 70);
    call.ignored = ignored;
    fake_unit unit;
    EXPECT_GT(correlation(on_the_unit(call, unit), call.inputs[0], all_of(call.output)), 0.9);
    // A merge adds a second wait to that of the final stage. It needs two frames that the list
    // keeps: {0, 0, 0} merges and {0, 1, 1} does not. Empty lists count no zeros, so one wait is
    // expected for them, with two frames as well.
    const bool merges = std::ranges::count(ignored, 0) > 1;
    EXPECT_EQ(std::ranges::count(unit.calls, "wait_extension"), merges ? 2 : 1);
  }
}

TEST_P(faulty_unit, ull_tells_whichever_call_fails_and_then_composes_again) {
  const ull_call drawn(scene::dark_burst(520, 96, 2));
  std::optional<picture> whole;
  with_every_fault([&](fake_unit& unit) {
    unit_host host(unit);
    qz_lx_err status;
    ull_call call = drawn;
    const auto compose = [&] { status = (call = drawn).compose(host.ull); };

    // What is not loaded or mapped is missed only when it is needed.
    const bool lacks = fails_in(unit, [&] {
      EXPECT_EQ(ops.load_extensions(host.context), QZ_LX_ERR_NONE);
      EXPECT_EQ(host.make_ull(drawn.output), QZ_LX_ERR_NONE);
    });
    const size_t kept = unit.mapping_count();
    const bool has_failed = fails_in(unit, compose);
    if (!whole) whole = call.output;
    // The name of the call that met the fault decides below which status is due. It stays empty if
    // the fault struck earlier or is still to come.
    const std::string fault = has_failed ? unit.calls[unit.planned->call] : "";
    // A failure to map reaches the host with the unit's own code, while stalls and missing
    // extensions become a processing error.
    if (fault == "map") {
      EXPECT_EQ(status, unit.planned->code);
    } else if (lacks || was_logged("stalled")) {
      EXPECT_EQ(status, QZ_LX_ERR_PROCESSING);
    } else {  // a run that has finished counts, even if it cannot be disabled afterwards
      EXPECT_TRUE(fault == "" || fault == "unmap" || fault == "disable") << fault;
      EXPECT_EQ(status, QZ_LX_ERR_NONE);
    }
    // A failed call must leave the output as it was and not half written.
    EXPECT_TRUE(call.output == (status == QZ_LX_ERR_NONE ? *whole : drawn.output));
    EXPECT_EQ(unit.mapping_count(), kept);
    // Composing again is tried only after a fault in the composition itself. What failed to load
    // or map earlier is still lacking, so a second attempt would fail too.
    if (has_failed) {
      compose();
      EXPECT_TRUE(status == QZ_LX_ERR_NONE && call.output == *whole);
    }

    // Ending the instance reports a fault but still gives up the handle, so the extensions can be
    // unloaded next, with a status of their own.
    const bool keeps_nodes = fails_in(unit, [&] { status = host.end_instances(); });
    EXPECT_EQ(status, keeps_nodes ? 3 : 0);
    const bool keeps_firmware =
        fails_in(unit, [&] { status = ops.unload_extensions(host.context); });
    EXPECT_EQ(status, keeps_firmware ? QZ_LX_ERR_INTERNAL : QZ_LX_ERR_NONE);
  });
}

TEST(ull_on_the_unit, keeps_no_extensions_after_it_had_no_memory_for_them) {
  bool has_failed = true;
  // Each round lets a later allocation fail, until loading gets through without meeting the
  // failure.
  for (int index = 0; has_failed; index++) {
    fake_unit unit;
    qz_lx_context* context;
    ops.init(&context, &unit.api, &host_log, &unit.memory);
    {
      const failing_allocation failure(index, failing_allocation::of_any_kind);
      has_failed = ops.load_extensions(context) != QZ_LX_ERR_NONE;
    }
    // After a failed load nothing is unloaded, so load_extensions itself must have released what
    // it had already taken.
    if (!has_failed) ops.unload_extensions(context);
    ops.uninit(context);
  }
}

TEST(ull_on_the_unit, needs_a_unit_its_extensions_and_frames_of_its_size) {
  ull_call call(scene::dark_burst(64, 48, 2)), other(scene::dark_burst(66, 48, 2));
  {
    const ull_host host(host_log, call, QZ_LX_TARGET_QVE);
    EXPECT_EQ(call.compose(host.handle), QZ_LX_ERR_BAD_ARGUMENT);
    // The cast gives both entries of the list the same type, which a bare nullptr would not.
    for (qz_lx_context* const context : {host.context, (qz_lx_context*)nullptr}) {
      EXPECT_EQ(ops.load_extensions(context), QZ_LX_ERR_BAD_ARGUMENT);
      EXPECT_EQ(ops.unload_extensions(context), QZ_LX_ERR_BAD_ARGUMENT);
    }
  }
  fake_unit unit;
  unit_host host(unit);
  ASSERT_EQ(host.make_ull(call.output), QZ_LX_ERR_NONE);
  EXPECT_EQ(call.compose(host.ull), QZ_LX_ERR_PROCESSING);
  EXPECT_TRUE(was_logged("SCE firmware is not loaded."));
  // Loading a second time must succeed as well, and the single unload at the end is enough for
  // both.
  for (int again = 0; again < 2; again++) EXPECT_EQ(ops.load_extensions(host.context), 0);
  // The frames are 66 wide and the instance is made for 64. The refusal must leave the instance
  // usable, as the next call shows.
  EXPECT_EQ(other.compose(host.ull), QZ_LX_ERR_SIZE_MISMATCH);
  EXPECT_EQ(call.compose(host.ull), QZ_LX_ERR_NONE);
  EXPECT_EQ(ops.unload_extensions(host.context), QZ_LX_ERR_NONE);
}

}  // namespace

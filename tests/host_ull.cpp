// ULL as a host meets it: through the dynamic library.
#include <gtest/gtest.h>

#include <functional>

#include "host.h"
#include "measures.h"
#include "tuning_blob.h"
#include "ull_call.h"

namespace {

constexpr int version_1 = QZ_LX_TARGET_HOST, version_2 = QZ_LX_TARGET_V2_REF;

// The call is taken by value, so the caller's pictures stay as they were and can be composed
// again. Lines logged while the instance is made are dropped, so that host_lines then tells of the
// composing.
picture composed(ull_call call, int target, const qz_lx_binary_data* tuning = nullptr) {
  const ull_host host(plain_log, call, target, tuning);
  take_host_lines();
  EXPECT_EQ(call.compose(host.handle), QZ_LX_ERR_NONE);
  return call.output;
}

bool was_logged(const std::string& line) { return std::ranges::count(host_lines, line) == 1; }

// The same shots, had neither the camera nor the ball moved.
std::vector<scene::shot> still(std::vector<scene::shot> shots) {
  for (scene::shot& shot : shots) {
    shot.motion = shots[0].motion;
    shot.ball = shots[0].ball;
  }
  return shots;
}

class ull : public testing::TestWithParam<int> {
 protected:
  const int target = GetParam();
};
INSTANTIATE_TEST_SUITE_P(target, ull, testing::Values(version_1, version_2),
                         testing::PrintToStringParamName());

TEST_P(ull, is_clean_and_sharp_and_shows_what_moved_once) {
  const std::vector shots = scene::dark_burst(1024, 768, 6);
  const auto [window, dark_corner, edge, flat] = scene::landmarks_of(1024, 768);
  ull_call call(shots);
  const picture first = call.inputs[0];
  ASSERT_EQ(call.compose(ull_host(plain_log, call, target).handle), QZ_LX_ERR_NONE);
  const picture& result = call.output;

  // Noise is taken relative to brightness because the result is lifted. Noise of 4 at a level of
  // 20 and of 8 at 40 both give 0.2, so a mere gain neither helps nor hurts.
  const auto roughness = [&, flat = flat](const picture& it) {
    return noise(it, flat) / brightness(it, flat);
  };
  EXPECT_LT(roughness(result), roughness(first) / 2);
  EXPECT_GT(brightness(result, dark_corner), 1.2 * brightness(first, dark_corner));
  EXPECT_GT(sharpness(result, edge), 0.9 * sharpness(first, edge));

  // Wherever a frame has the ball, the result looks as if nothing had moved.
  const picture ideal = composed(ull_call(still(shots)), target);
  // The ghost has the ball at the place of shot 4 in every frame, the first included. Against the
  // ideal it lacks the ball at the first place and has one too many at the other, which gives the
  // full error of a misplaced ball. The result must stay below a quarter of that at both.
  std::vector elsewhere = still(shots);
  for (scene::shot& shot : elsewhere) shot.ball = shots[4].ball;
  const picture ghost = composed(ull_call(elsewhere), target);
  for (const scene::area ball : {scene::ball_area(shots[0]), scene::ball_area(shots[4])}) {
    EXPECT_LT(mean_difference(result, ideal, ball), 0.25 * mean_difference(ghost, ideal, ball));
  }
  EXPECT_LT(mean_difference(call.output_pv, post_view(result, 256, 192), {0, 0, 256, 192}), 3);
}

TEST_P(ull, makes_a_uniform_picture_of_a_uniform_burst) {
  for (const auto& [width, height] : {std::pair{1080, 726}, {64, 48}, {322, 240}}) {
    ull_call call(scene::dark_burst(2, 2, 3));
    call.output = picture(width, height);
    for (picture& input : call.inputs) {
      input = call.output;
      std::fill(input.luma(0), input.chroma(0), 40);
      std::fill(input.chroma(0), input.chroma(height / 2), 140);
    }
    const picture result = composed(call, target);
    // Every luma byte must equal the first, so the count has to reach the whole plane, 64 * 48 =
    // 3072 for the second size. Chroma, with both components at 140, has to reach 1536.
    EXPECT_EQ(std::count(result.luma(0), result.chroma(0), *result.luma(0)), width * height);
    EXPECT_EQ(std::count(result.chroma(0), result.chroma(height / 2), *result.chroma(0)),
              width * height / 2);
    EXPECT_GE(*result.luma(0), 40);
    EXPECT_GE(*result.chroma(0), 140);
  }
}

TEST_P(ull, makes_whole_pictures_of_any_count_gain_size_and_stride) {
  // One thing varies at a time around 200 by 120, 3 frames and gain 32: the count, then the gain
  // from 0 to 300, then the size.
  const struct {
    int width, height, count;
    float gain;
  } cases[] = {{200, 120, 1, 32},  {200, 120, 2, 32}, {200, 120, 8, 32}, {200, 120, 11, 32},
               {200, 120, 3, 0},   {200, 120, 3, 1},  {200, 120, 3, 16}, {200, 120, 3, 97},
               {200, 120, 3, 300}, {64, 48, 3, 32},   {1080, 126, 3, 32}};
  for (const auto [width, height, count, gain] : cases) {
    SCOPED_TRACE(testing::Message() << width << " wide, " << count << " frames, gain " << gain);
    const std::vector shots = scene::dark_burst(width, height, count);
    ull_call call(shots), strided(shots, width + 7);
    call.gain = strided.gain = gain;
    const picture result = composed(call, target);
    const auto warns = [](const std::string& line) { return line.starts_with("[W]"); };
    // The comparison yields 1 or 0, so 11 frames must give exactly one warning and the smaller
    // counts none.
    EXPECT_EQ(std::ranges::count_if(host_lines, warns), count == 11);
    // The last 8 columns and rows are looked at on their own, since a spoilt edge would hardly
    // move the correlation of the whole picture.
    for (const scene::area part :
         {scene::area{width - 8, 0, 8, height}, {0, height - 8, width, 8}}) {
      const double lift = brightness(result, part) / brightness(call.inputs[0], part);
      EXPECT_TRUE(lift > 0.8 && lift < 3) << lift;
    }
    EXPECT_GT(correlation(result, call.inputs[0], {0, 0, width, height}), 0.9);

    // The output gets a stride of its own: at a width of 200 its rows are 201 bytes apart, against
    // the 207 asked for the inputs. Only pixels are compared, so neither padding may show in them.
    strided.output = picture(width, height, width + 1);
    std::ranges::fill(strided.output.bytes, 200);
    EXPECT_TRUE(pixels_of(composed(strided, target)) == pixels_of(result));
  }
}

TEST_P(ull, passes_the_first_frame_by_at_a_tuned_level_of_0) {
  const tuning_blob blob(707, {});
  ull_call call(scene::dark_burst(64, 48, 3), 70);
  call.output.bytes.resize(call.inputs[0].bytes.size());
  // The host is a temporary that ends with this statement, so the bypass message checked below has
  // to be the last line even after the instance is gone.
  EXPECT_EQ(call.compose(ull_host(plain_log, call, target, &blob.data).handle), QZ_LX_ERR_NONE);
  EXPECT_TRUE(pixels_of(call.output) == pixels_of(call.inputs[0]));
  EXPECT_TRUE(call.output_pv == call.input_pvs[0]);
  EXPECT_TRUE(take_host_lines().back().ends_with("] Bypassing ULL."));

  // An output two rows short cannot take a copy of the first frame, so even the bypass fails, with
  // a status that depends on the version.
  call.output = picture(64, 46);
  EXPECT_EQ(call.compose(ull_host(plain_log, call, target, &blob.data).handle),
            target == version_1 ? QZ_LX_ERR_SIZE_MISMATCH : QZ_LX_ERR_INTERNAL);
}

TEST_P(ull, composes_into_the_first_frame) {
  ull_call call(scene::dark_burst(200, 120, 3));
  const picture expected = composed(call, target);
  ull_arguments arguments = call.arguments();
  // The arguments point at the pictures held by call, so the result lands in call.inputs[0]. It
  // can equal the one from a separate output only if no pixel is overwritten while it is still
  // needed.
  arguments.output = arguments.inputs[0];
  EXPECT_EQ(arguments.pass_to(ull_host(plain_log, call, target).handle), QZ_LX_ERR_NONE);
  EXPECT_TRUE(call.inputs[0] == expected);
}

TEST(ull_version_1, leaves_out_what_a_camera_shows_that_swings_away) {
  constexpr int width = 512, height = 384;
  std::vector shots = scene::dark_burst(width, height, 4);
  // Exact equality with the burst of the first two shots means that the swung frames carry no
  // weight at all, not just a small one.
  const picture expected = composed(ull_call({shots[0], shots[1]}), version_1);
  for (const auto& [right, down] : {std::pair{0.12, 0.12}, {0.12, -0.12}, {-0.12, 0.12}}) {
    // The swing is 0.12 * 512 = 61.44 pixels across and 0.12 * 384 = 46.08 down.
    const scene::shake swing = {.right = right * width, .down = down * height};
    shots[2].motion = shots[3].motion = scene::motion_of(swing, width, height);
    EXPECT_TRUE(composed(ull_call(shots), version_1) == expected) << right << ", " << down;
  }
}

TEST(ull_version_1, takes_frames_as_aligned_and_leaves_out_those_to_ignore) {
  const ull_call all(still(scene::dark_burst(200, 120, 4)));
  const auto of = [&](std::vector<int> frames, std::vector<int32_t> ignored) {
    ull_call call = all;
    call.inputs.clear();
    for (const int i : frames) call.inputs.push_back(all.inputs[i]);
    call.ignored = ignored;
    return composed(call, version_1);
  };
  EXPECT_TRUE(of({0, 1, 2, 3}, {0, 1, 0, 0}) == of({0, 2, 3}, {0, 0, 0}));
  // A flag other than 0 counts, 7 as well as 1. When the first frame is flagged, the next one kept
  // takes its place.
  EXPECT_TRUE(of({0, 1, 2, 3}, {1, 0, 7, 0}) == of({1, 3}, {0, 0}));
  EXPECT_TRUE(of({0, 1, 2}, {1, 1, 0}) == of({2}, {0}));
  EXPECT_TRUE(of({0, 1}, {0, 1}) == of({0}, {0}));
  // Either side of the comparison above may run last, but both come down to a single frame, so the
  // line is there once whichever it was.
  EXPECT_TRUE(was_logged("[I][QZ_LX_ULL_V1::] SCE fallback"));
  // With every frame flagged the first is used after all, as if it were alone.
  EXPECT_TRUE(of({0, 1}, {1, 1}) == of({0}, {0}));
}

TEST(ull_version_1, takes_enhancement_and_noise_only_from_a_record_beyond_level_1) {
  const ull_call call(scene::dark_burst(200, 120, 2));
  // The two records differ in their first value alone. At level 1 the other values must change
  // nothing against a call without tuning; at level 2 they must show.
  const tuning_blob level_1(707, {1, 0, 110, 100, 127}), level_2(707, {2, 0, 110, 100, 127});
  EXPECT_TRUE(composed(call, version_1, &level_1.data) == composed(call, version_1));
  EXPECT_FALSE(composed(call, version_1, &level_2.data) == composed(call, version_1));
}

TEST(ull_version_2, keeps_the_luma_of_the_first_frame_at_a_low_gain) {
  ull_call call(scene::dark_burst(200, 120, 2));
  const auto luma_at = [&](float gain) {
    call.gain = gain;
    const picture result = composed(call, version_2);
    return std::vector(result.luma(0), result.chroma(0));
  };
  const std::vector first(call.inputs[0].luma(0), call.inputs[0].chroma(0));
  EXPECT_TRUE(luma_at(8) == first && luma_at(-3) == first);
  EXPECT_FALSE(luma_at(12) == first);
  // This reads the lines of the run at gain 12, so it must come before the next luma_at, which
  // drops them. The strength 0.498039 is 127 / 255.
  EXPECT_TRUE(was_logged("[I][QZ_LX_ULL_V2::] Blending strength is 0.498039"));
  // At high gains the strength no longer grows, so 300 and 1e30 must agree to the byte.
  EXPECT_TRUE(luma_at(300) == luma_at(1e30f));
}

using change = std::function<void(ull_arguments&)>;

TEST(ull_version_1, refuses_a_wrong_call_and_writes_nothing) {
  const std::string format = "Unsupported frame format. NV12 is the only acceptable format.";
  const std::string larger = "Postview frame is larger than output frame.";
  const std::string mismatch = "Input and output sizes do not match.";
  // Each case spoils one thing in a sound call and names the status and the last error line. An
  // empty message means that nothing may be logged.
  const std::tuple<change, int, std::string> cases[] = {
      {[](auto& a) { a.inputs[1].format = 1; }, 32, format},
      {[](auto& a) { a.input_pvs[2].format = 5; }, 32, format},
      {[](auto& a) { a.output_pv.format = 3; }, 32, format},
      {[](auto& a) { a.output_pv.width = 65; }, 32, larger},
      {[](auto& a) { a.output_pv.height = 49; }, 32, larger},
      {[](auto& a) { a.inputs.clear(); }, 32, "Invalid input args."},
      {[](auto& a) { a.inputs[2].size--; }, 32, "Invalid input args."},
      {[](auto& a) { a.output.data = nullptr; }, 32, "Invalid input args."},
      {[](auto& a) { a.inputs[2].height -= 2; }, 8, mismatch},
      {[](auto& a) { a.inputs[1].stride -= 2; }, 8, mismatch},
      {[](auto& a) { a.output.width -= 2; }, 8, mismatch},
      {[](auto& a) { a.params.gain_b = -0.5; }, 32, ""},
      {[](auto& a) { a.params.gain_a = NAN; }, 32, ""},
  };
  const ull_call before(scene::dark_burst(64, 48, 3), 70);
  ull_call call = before;
  const ull_host host(plain_log, call, version_1);
  for (const auto& [spoil, status, message] : cases) {
    ull_arguments arguments = call.arguments();
    spoil(arguments);
    take_host_lines();
    EXPECT_EQ(arguments.pass_to(host.handle), status) << message;
    EXPECT_EQ(host_lines.empty() ? "" : host_lines.back(),
              message.empty() ? "" : "[E][QZ_LX_ULL_V1::] " + message);
  }
  EXPECT_EQ(qz_lx_ull_compose(host.handle, {}, {}, {}, {}, 3, {}), QZ_LX_ERR_BAD_ARGUMENT);
  EXPECT_TRUE(call.inputs == before.inputs && call.output == before.output);
}

// is_passed_by tells whether the first frame still reaches the output, although the call reports a
// failure. A wrong size in the first frame or the output, or a lack of inputs, stops that copy
// too, and the output stays as it was made.
TEST(ull_version_2, passes_the_first_frame_by_after_a_failure) {
  const struct {
    change spoil;
    int status;
    std::string message;
    bool is_passed_by;
  } cases[] = {
      {[](auto& a) { a.inputs[1].format = 1; }, 16,
       "Unsupported input frame format (1), only NV12 acceptable\n", true},
      {[](auto& a) { a.inputs[2].height -= 2; }, 16,
       "All input and output frames should be of the same dimensions\n", true},
      {[](auto& a) { a.input_pvs[1].width++; }, 16,
       "All input and output post-view frames should be of the same dimensions\n", true},
      {[](auto& a) { a.inputs[2].size--; }, 16, "Invalid input args.", true},
      {[](auto& a) { a.inputs[0].size--; }, 16, "Copying input to output frame failed.", false},
      {[](auto& a) { a.output.size--; }, 16, "Copying input to output frame failed.", false},
      {[](auto& a) { a.inputs.clear(); }, 16, "Input/output frames check failed.", false},
  };
  for (const auto& [spoil, status, message, is_passed_by] : cases) {
    ull_call call(scene::dark_burst(64, 48, 3));
    const ull_host host(plain_log, call, version_2);
    ull_arguments arguments = call.arguments();
    spoil(arguments);
    take_host_lines();
    EXPECT_EQ(arguments.pass_to(host.handle), status) << message;
    EXPECT_TRUE(was_logged("[E][QZ_LX_ULL_V2::] " + message)) << message;
    EXPECT_TRUE(call.output == (is_passed_by ? call.inputs[0] : picture(64, 48))) << message;
  }

  // The engines refuse odd sides, and frames of another size than the instance's.
  ull_call odd(scene::dark_burst(65, 48, 2)), even(scene::dark_burst(64, 48, 2));
  const ull_host host(plain_log, odd, version_2);
  // Both calls go to the instance of 65 by 48. The first matches it but has an odd width; the
  // second is even but one column narrower.
  for (ull_call* const call : {&odd, &even}) {
    EXPECT_EQ(call->compose(host.handle), QZ_LX_ERR_BAD_ARGUMENT);
    EXPECT_TRUE(pixels_of(call->output) == pixels_of(call->inputs[0]));
  }
}

TEST(ull_handle, is_made_only_for_a_target_of_a_version) {
  const ull_host host(plain_log, ull_call(scene::dark_burst(16, 8, 1)), version_1);
  const std::tuple<int, int, std::string> cases[] = {{3, 32, " v1."},
                                                     {5, 32, " v2."},
                                                     {7, 16, " - unknown version."},
                                                     {-1, 16, " - unknown version."}};
  for (const auto& [target, status, ending] : cases) {
    // The handle starts as a valid pointer, so that finding null afterwards proves that a failed
    // init cleared it.
    qz_lx_ull_handle* handle = host.handle;
    EXPECT_EQ(qz_lx_ull_init(&handle, host.context, 16, 8, nullptr, target), status);
    EXPECT_EQ(handle, nullptr);
    EXPECT_EQ(take_host_lines().back(), "[E][QZ_LX_ULL::] Failed to initialize ULL" + ending);
  }
  qz_lx_ull_handle* handle;
  EXPECT_EQ(qz_lx_ull_init(&handle, nullptr, 16, 8, nullptr, version_2), QZ_LX_ERR_BAD_ARGUMENT);
  EXPECT_EQ(qz_lx_ull_init(&handle, host.context, 0, 8, nullptr, version_2), QZ_LX_ERR_NO_MEMORY);
  EXPECT_EQ(qz_lx_ull_init(nullptr, host.context, 16, 8, nullptr, 0), QZ_LX_ERR_BAD_ARGUMENT);
  EXPECT_EQ(qz_lx_ull_compose(nullptr, {}, {}, {}, {}, 3, {}), QZ_LX_ERR_BAD_ARGUMENT);
  EXPECT_EQ(qz_lx_ull_uninit(nullptr), QZ_LX_ERR_BAD_ARGUMENT);
  EXPECT_EQ(qz_lx_ull_abort(nullptr), QZ_LX_ERR_NONE);
}

}  // namespace

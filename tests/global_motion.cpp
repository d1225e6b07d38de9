// Motions that are known, found again: between two frames, in a burst, and between exposures.
#include "registration/global_motion.h"

#include <bit>
#include <cmath>

#include "hdr/exposure_pairs.h"
#include "library_test.h"
#include "registration/motion_model.h"
#include "registration/multires_pyramid.h"
#include "registration/pairwise_motion.h"
#include "scene.h"
#include "util/plane_ops.h"

namespace {

using example::picture;

// The cast compiles only if both types have the same size. That their nine entries also come in
// the same order is not checked by it.
qz_lx_motion motion_of(const scene::shake& shake, ruk_size size) {
  return std::bit_cast<qz_lx_motion>(scene::motion_of(shake, size.width, size.height));
}

// The largest distance, in pixels, between where the two motions send a corner. For affine motions
// no pixel inside can be further off than the worst corner.
double corner_error(const qz_lx_motion& found, const qz_lx_motion& truth, ruk_size size) {
  const double right = size.width - 1, bottom = size.height - 1;
  double worst = 0;
  for (const position corner : {position{0, 0}, {right, 0}, {0, bottom}, {right, bottom}}) {
    const position a = found.map(corner), b = truth.map(corner);
    worst = std::max(std::hypot(a.x - b.x, a.y - b.y), worst);
  }
  return worst;
}

// Waves of 170 to 11 pixels in all directions, from -1 to 1.
float waves_at(position place) {
  // Each pair is the phase in radians that one pixel across and one pixel down add. The first has
  // a length of 0.0369, and 2 pi / 0.0369 gives its 170 pixels.
  constexpr float waves[][2] = {{.031, .02}, {-.024, .047}, {.083, -.021}, {.04, .13},
                                {-.17, .12}, {.27, .14},    {-.07, .41},   {.5, -.26}};
  float sum = 0;
  for (const auto& [across, down] : waves) {
    sum += std::sin(float(across * place.x + down * place.y));
  }
  return sum / std::size(waves);
}

// A picture drawn with a motion shows at each pixel what a picture without one shows at the mapped
// place. So if the reference is drawn with the true motion and the frame without, that motion
// leads from the reference to the frame, which is what the estimate has to return.
struct view {
  qz_lx_motion motion = {};  // to the place in the waves that a pixel shows
  ruk_rect object = {};      // where they are six pixels further to the right
  double ev = 0;
};

// With noise of up to two grey levels.
picture draw_waves(dice& roll, ruk_size size, const view& view = {}) {
  picture image(size.width, size.height);
  const auto [left, top, width, height] = view.object;
  // A stop changes the grey levels by 2 to the power of 0.45, as after a gamma curve: two stops
  // more are a factor of 1.87, two less one of 0.54.
  const double gain = std::exp2(0.45 * view.ev);
  for (int y = 0; y < size.height; y++) {
    for (int x = 0; x < size.width; x++) {
      // The bounds are half open, so the empty rectangle of a default view contains no pixel.
      const bool on_object = x >= left && x < left + width && y >= top && y < top + height;
      const double level = 128 + 150 * waves_at(view.motion.map({x + 6. * on_object, double(y)}));
      // Noise is added before the clamp, so that parts far beyond white or black become flat, as
      // in a real exposure.
      image.luma(y)[x] = std::clamp(int(gain * level + 0.5) + roll.between(-2, 2), 0, 255);
    }
  }
  return image;
}

// Gives the motion from the reference to the frame, or nothing if the call returns any status but
// zero. The config is a copy, so the caller's stays as it was.
std::optional<qz_lx_motion> estimate(plane<const uint8_t> reference, plane<const uint8_t> frame,
                                     qz_lx_me_config config = {}, int levels = 4) {
  config.enabled = 1;
  // Points may be sampled on more levels than are searched, but not on fewer here. The pyramid of
  // the frame gets as many levels as the sampling uses.
  config.sample_levels = std::max(config.sample_levels, levels);
  config.search_levels = levels;
  const multires_pyramid a(reference, levels), b(frame, config.sample_levels);
  qz_lx_motion motions[2];
  if (qz_lx_global_me_pyramids({{a, b}}, {{{.is_reference = 1}, config}}, motions)) return {};
  return motions[1];
}

// How far the estimate between two pictures is off.
double error_of(picture reference, picture& frame, const qz_lx_motion& truth,
                const qz_lx_me_config& config = {}) {
  const auto found = estimate(luma_of(reference.frame()), luma_of(frame.frame()), config);
  // A failed estimate counts as infinitely wrong, so every upper bound on the error fails with it.
  return found ? corner_error(*found, truth, {frame.width, frame.height}) : INFINITY;
}

constexpr ruk_size large = {1024, 768};
constexpr ruk_size small = {320, 240};
// All members are set at once, so that a wrong sign or a missing term for any one of them shows up
// in the error.
constexpr scene::shake of_every_kind = {-9.3, 6.2, -0.6, 1.004, 0.004, -0.003};

TEST(global_motion, is_found_within_a_tenth_of_a_pixel) {
  dice roll;
  picture frame = draw_waves(roll, large);
  // In turn a shift by whole pixels, one by less than a pixel, and everything together.
  for (const scene::shake& shake : {{.right = 20}, {.down = -0.4}, of_every_kind}) {
    const qz_lx_motion truth = motion_of(shake, large);
    const picture reference = draw_waves(roll, large, {truth});
    for (const int sampling : {QZ_LX_ME_GRID, QZ_LX_ME_SPARSE}) {
      EXPECT_LT(error_of(reference, frame, truth, {.sampling = sampling}), 0.1);
    }
  }
}

TEST(global_motion, near_the_limit_is_found_in_large_frames) {
  // Of a camera that turns by two degrees: the middle moves by 100 pixels and the sides by 150.
  const double focal = 2950, c = std::cos(0.034), s = std::sin(0.034);
  // The matrix assumes an optical axis through the origin, so it is moved to the middle of the
  // frame below, at (4096 - 1) / 2 = 2047.5. The middle then goes to focal * s / c, about 100
  // pixels to the right.
  const qz_lx_motion pan = {{c, 0, focal * s, 0, 1, 0, -s / focal, 0, c}};
  const std::pair<ruk_size, qz_lx_motion> cases[] = {
      {{4096, 3072}, qz_lx_homography_recenter(pan, {2047.5, 1535.5})},
      {{8000, 512}, {{1, 0, 300, 0, 1, 0, 0, 0, 1}}}};
  for (const auto& [size, truth] : cases) {
    picture reference = scene::draw({size.width, size.height});
    picture frame = scene::draw({size.width, size.height, 0, std::bit_cast<scene::matrix>(truth)});
    // The depth follows from the size here, as these shifts are too long for the usual four
    // levels. If nothing is found, value() throws and the test fails.
    const auto found =
        estimate(luma_of(reference.frame()), luma_of(frame.frame()), {}, search_depth(size));
    EXPECT_LT(corner_error(found.value(), truth, size), 1) << size.width;
  }
}

// Too much for the coarse levels, which look for a shift alone.
TEST(global_motion, of_a_strong_zoom_or_turn_is_found) {
  dice roll;
  picture frame = draw_waves(roll, large);
  // A zoom of 1.06 puts points 100 pixels apart at a distance of 106, so one shift can only fit a
  // part of the picture, and the finer levels have to make up the rest.
  constexpr scene::shake strong[] = {{.turn = 2.2}, {.zoom = 1.06}, {.zoom = 0.94}};
  for (const scene::shake& shake : strong) {
    const qz_lx_motion truth = motion_of(shake, large);
    EXPECT_LT(error_of(draw_waves(roll, large, {truth}), frame, truth), 0.2);
  }
}

TEST(global_motion, is_found_in_a_strip) {
  // The long side moves by up to 50 pixels but the short one by just 2, as its 96 pixels leave
  // little to compare.
  const std::pair<ruk_size, scene::shake> cases[] = {{{2000, 96}, {.right = 50, .down = 2}},
                                                     {{96, 2000}, {.right = 2, .down = 30}}};
  for (const auto& [strip, shake] : cases) {
    dice roll;
    picture frame = draw_waves(roll, strip);
    const qz_lx_motion truth = motion_of(shake, strip);
    picture reference = draw_waves(roll, strip, {truth});
    const auto found =
        estimate(luma_of(reference.frame()), luma_of(frame.frame()), {}, search_depth(strip));
    EXPECT_LT(corner_error(found.value(), truth, strip), 0.2) << strip.width;
  }
}

TEST(global_motion, is_not_pulled_by_a_moving_tenth_of_the_picture) {
  dice roll;
  picture frame = draw_waves(roll, large);
  const qz_lx_motion truth = motion_of(of_every_kind, large);
  // The object covers 324 * 243 = 78732 of 786432 pixels, a tenth, and is drawn six pixels off the
  // rest. An estimate that gave it full weight would be dragged towards it.
  const picture reference = draw_waves(roll, large, {truth, {560, 380, 324, 243}});
  // A single pass already has to keep the object out.
  for (const int passes : {1, 5}) {
    EXPECT_LT(error_of(reference, frame, truth, {.irls_iterations = passes}), 0.1);
  }
}

TEST(global_motion, of_each_model_is_found_by_that_model) {
  // In a wide or a high frame, a turn may be found in spite of a wrong sign.
  constexpr ruk_size square = {240, 240};
  // A camera with a focal length of 400 pixels that turns by 0.01 sideways or upward.
  const double c = std::cos(0.01), s = std::sin(0.01);
  // Near the middle this is a shift of 400 * 0.01 = 4 pixels, but the last row makes it grow to
  // the sides, which tells a turning camera from a moving picture.
  const qz_lx_motion pan = {{c, 0, 400 * s, 0, 1, 0, -s / 400, 0, c}};
  const qz_lx_motion tilt = {{1, 0, 0, 0, c, 400 * s, 0, -s / 400, c}};
  // Each motion uses freedoms of its own model: a shift, then a turn, unequal scales and a shear,
  // then slants. The rotation gets three cases, one for each axis of the camera.
  const std::pair<qz_lx_me_model, qz_lx_motion> cases[] = {
      {QZ_LX_ME_TRANSLATION, motion_of({-5.5, 3.25}, square)},
      {QZ_LX_ME_RIGID, motion_of({3.4, -2.1, 1.2}, square)},
      {QZ_LX_ME_AFFINE, {{1.01, 0.015, -4, 0.005, 0.985, 3, 0, 0, 1}}},
      {QZ_LX_ME_PROJECTIVE, motion_of({2, 1, 0.5, 1.01, 0.015, -0.01}, square)},
      {QZ_LX_ME_ROTATION, qz_lx_homography_recenter(pan, {119.5, 119.5})},
      {QZ_LX_ME_ROTATION, motion_of({.turn = 1.5}, square)},
      {QZ_LX_ME_ROTATION, qz_lx_homography_recenter(tilt, {119.5, 119.5})},
  };
  dice roll;
  picture frame = draw_waves(roll, square);
  for (const auto& [model, truth] : cases) {
    const picture reference = draw_waves(roll, square, {truth});
    for (const int sampling : {QZ_LX_ME_GRID, QZ_LX_ME_SPARSE}) {
      // Both focal lengths are those from which the turns above were built, as a rotation in space
      // cannot be turned into pixels without them.
      const qz_lx_me_config config = {
          .sampling = sampling, .focal_current = 400, .focal_reference = 400, .model = model};
      with_both_builds([&] { EXPECT_LT(error_of(reference, frame, truth, config), 0.1) << model; });
    }
  }
}

// The motion of the dark (0) or the bright (2) exposure of a bracket, on levels that are mapped
// through the cumulative histograms of the post-views.
qz_lx_motion align_exposure(int exposure, picture frame, picture middle) {
  // Index 0 is the frame and index 1 the middle exposure in sides, histograms and pyramids alike.
  // The middle one is the reference, so the result leads from it to the frame.
  const ruk_size size = {frame.width, frame.height};
  picture* const sides[] = {&frame, &middle};
  exposure_histograms histograms;
  for (int i : {0, 1}) {
    // The histograms come from views of a quarter of the size, and each is turned into its
    // cumulative table in place. This has to be done before the exposures are paired.
    picture post_view = example::post_view(*sides[i], size.width / 4, size.height / 4);
    qz_lx_compute_histogram(luma_of(post_view.frame()), histograms[i]);
    qz_lx_hist256_cdf_lut(histograms[i]);
  }
  // The frame stands in for both outer exposures, so that either pair can be built. Only the one
  // that was asked for is used: exposure 0 takes pair 0, and exposure 2 takes pair 1.
  histograms[2] = histograms[0];
  exposure_pairs pairs;
  pair_exposures(size, histograms, pairs);
  exposure_pair& pair = pairs[exposure / 2];

  owned_frame pyramids[2];
  for (int i : {0, 1}) {
    const qz_frame source = sides[i]->frame();
    // The depth comes from the configuration that the pairing has filled in, and both pyramids
    // must have it. Each is built through the table of its own side, which makes the levels of the
    // two exposures comparable.
    pyramids[i] = alloc_pyramid_frame(size, pair.config.search_levels, pyramid_layout::three_taps);
    qz_lx_build_multires_pyramid(&source, &pair.histograms[i], pair.config.search_levels,
                                 pyramids[i].get());
  }
  EXPECT_EQ(estimate_motion(*pyramids[0], *pyramids[1], pair), QZ_LX_ME_FOUND);
  return pair.motion;
}

TEST(global_motion, between_exposures_is_found_within_a_quarter_of_a_pixel) {
  dice roll;
  const qz_lx_motion truth = motion_of(of_every_kind, large);
  const picture middle = draw_waves(roll, large, {truth});
  for (const int exposure : {0, 2}) {
    // Exposures 0 and 2 give -2 and +2 stops. At +2 every level above about 136 turns white, so
    // much of the texture is lost in the bright frame.
    const picture frame = draw_waves(roll, large, {.ev = 2. * (exposure - 1)});
    EXPECT_LT(corner_error(align_exposure(exposure, frame, middle), truth, large), 0.25);
  }
}

// Most of the room is dim and smooth, so that whole grey levels tell less, and the ball moves.
TEST(global_motion, between_exposures_of_the_room_is_found_within_half_a_pixel) {
  const auto shots = scene::bracket(large.width, large.height);
  const picture middle = scene::draw(shots[1]);
  // Each shot brings its own true motion relative to the middle one.
  for (const int exposure : {0, 2}) {
    const qz_lx_motion found = align_exposure(exposure, scene::draw(shots[exposure]), middle);
    EXPECT_LT(corner_error(found, std::bit_cast<qz_lx_motion>(shots[exposure].motion), large), 0.5);
  }
}

TEST(global_motion, between_exposures_says_if_there_is_no_memory) {
  // Allocated before memory is denied, so that only the estimate itself can run out of it.
  const owned_frame pyramid = alloc_pyramid_frame(small, 3, pyramid_layout::three_taps);
  exposure_pair pair = {{}, {.enabled = 1, .ref_pyramid = 1, .search_levels = 3}, {}, 0};
  test_log log;
  const without_memory none;
  EXPECT_EQ(estimate_motion(*pyramid, *pyramid, pair), QZ_LX_ME_NO_MEMORY);
  EXPECT_EQ(log.take(), lines{"[QZ_LX_HDR:estimate_motion:] Out of memory"});
}

TEST(global_motion, of_frames_without_texture_is_the_identity) {
  dice roll;
  test_plane reference(roll, 160, 120), frame(roll, 160, 120);
  // Black, white, and two greys that differ: a difference in brightness alone must not be taken
  // for motion.
  for (const auto& [first, second] : {std::pair{0, 0}, {255, 255}, {90, 140}}) {
    fill_plane<uint8_t>(reference, first);
    fill_plane<uint8_t>(frame, second);
    for (const int sampling : {QZ_LX_ME_GRID, QZ_LX_ME_SPARSE}) {
      // The comparison is exact, and an estimate that failed would not pass either, since an empty
      // optional equals no motion.
      EXPECT_EQ(estimate(reference, frame, {.sampling = sampling}), qz_lx_motion());
    }
  }
}

TEST(global_motion, of_a_frame_against_itself_is_exactly_the_identity) {
  dice roll;
  const test_plane frame(roll, 160, 120);
  for (const int sampling : {QZ_LX_ME_GRID, QZ_LX_ME_SPARSE}) {
    EXPECT_EQ(estimate(frame, frame, {.sampling = sampling}), qz_lx_motion());
  }
}

TEST(global_motion, of_pure_noise_does_not_run_away) {
  dice roll;
  const test_plane reference(roll, 1024, 768), frame(roll, 1024, 768);
  EXPECT_FALSE(qz_lx_motion_exceeds_margins(1024, 768, estimate(reference, frame).value()));
}

// Windows are sent all over the place, and sparse points of deeper and of finer levels are used.
TEST(global_motion, of_noise_of_any_size_is_finite_or_fails) {
  dice roll;
  int found_count = 0;
  // Counts the successes, so that the test cannot pass merely because every call fails.
  for (int i = 0; i < 400; i++) {
    // A hundred tiny pairs of at most 8 pixels a side come first, the very first being 2 by 2,
    // then larger ones up to 90.
    const int longest = i < 100 ? 8 : 90;
    const int width = i == 0 ? 2 : roll.between(2, longest);
    const int height = i == 0 ? 2 : roll.between(2, longest);
    const test_plane reference(roll, width, height), frame(roll, width, height);
    const multires_pyramid a(reference, 4), b(frame, 4);
    const qz_lx_me_config config = {.enabled = 1,
                                    .sampling = roll.between(0, 2),
                                    .ref_pyramid = 1,
                                    .irls_iterations = roll.between(0, 3),
                                    .sample_levels = roll.between(1, 4),
                                    .search_levels = roll.between(1, 4),
                                    .model = roll.between(-1, 5)};
    // Starts as the identity, so a call that fails without writing leaves finite entries.
    qz_lx_motion motion;
    // There is one configuration for two pyramids: ref_pyramid = 1 names the second, a, as the
    // reference, which needs no entry of its own.
    found_count += qz_lx_global_me_pyramids({{b, a}}, {&config, 1}, {&motion, 1}) == QZ_LX_ME_FOUND;
    for (const double entry : motion.m) ASSERT_TRUE(std::isfinite(entry)) << i;
  }
  EXPECT_GT(found_count, 100);
}

// The members build on each other and so must stay in this order: the dice draw the pictures, the
// frames refer to them, and the pyramids are made from the frames. The first picture is the
// reference, as it is drawn with the true motion.
class small_pair : public testing::Test {
 protected:
  dice roll;
  const qz_lx_motion truth = motion_of({4.5, -2.25}, small);
  picture pictures[2] = {draw_waves(roll, small, {truth}), draw_waves(roll, small)};
  const qz_frame first = pictures[0].frame(), second = pictures[1].frame();
  const multires_pyramid a{luma_of(first), 3}, b{luma_of(second), 3};
  const qz_lx_me_config usual = {.enabled = 1, .sample_levels = 3, .search_levels = 3};
  // A first entry of 7 and zeros elsewhere is no plausible result, so it shows whether a motion
  // has been written.
  const qz_lx_motion untouched = {{7}};
};

TEST_F(small_pair, a_bad_configuration_fails_its_own_frame_only) {
  using config = qz_lx_me_config;
  // Among the faults are levels beyond the three of the pyramids and a reference index of 4 in a
  // burst whose last index is 3.
  const std::pair<int32_t config::*, int> faults[] = {
      {&config::samples, 399},     {&config::samples, 1201},       {&config::sample_levels, 0},
      {&config::sample_levels, 4}, {&config::search_levels, 0},    {&config::search_levels, 4},
      {&config::sampling, 3},      {&config::sampling_variant, 1}, {&config::ref_pyramid, 4}};
  for (const auto& [field, value] : faults) {
    // The burst holds the reference, the faulty frame, a good frame, and one that is not enabled.
    config burst[] = {{.is_reference = 1}, usual, usual, {}};
    // Set before the faulty field, because one of the faults is in the sampling itself and must
    // not be overwritten.
    burst[1].sampling = QZ_LX_ME_SPARSE;
    burst[1].*field = value;
    qz_lx_motion motions[] = {untouched, untouched, untouched, untouched};
    // The call as a whole reports a failure, yet the good frame behind the faulty one still gets
    // its motion. The faulty and the disabled frame keep what they had.
    EXPECT_EQ(qz_lx_global_me_pyramids({{a, b, b, b}}, burst, motions), QZ_LX_ME_NONE);
    EXPECT_EQ(motions[0], qz_lx_motion());
    EXPECT_EQ(motions[1], untouched);
    EXPECT_LT(corner_error(motions[2], truth, small), 0.1);
    EXPECT_EQ(motions[3], untouched);
  }
}

TEST_F(small_pair, fails_without_points_or_memory) {
  // No value is both at least 9 and at most 8, so not a single point is left to estimate from.
  const qz_lx_me_config nothing = {.sampling = QZ_LX_ME_SPARSE, .sample_low = 9, .sample_high = 8};
  EXPECT_FALSE(estimate(a[0], b[0], nothing));
  qz_lx_motion motion;
  const without_memory none;
  EXPECT_EQ(qz_lx_global_me_pyramids({{a}}, {&usual, 1}, {&motion, 1}), QZ_LX_ME_NO_MEMORY);
}

TEST_F(small_pair, alignment_writes_no_motion_after_a_failure_or_of_an_unknown_model) {
  const qz_lx_planar_image views[] = {{320, 360, 320, qz_lx_planar_gray, 0, first.data, {}, {}},
                                      {320, 360, 320, qz_lx_planar_gray, 0, second.data, {}, {}}};
  // With no samples the first call fails. The unknown model 7 matters only in the last call, which
  // succeeds for the burst but writes no motion for that frame.
  qz_lx_me_config config[] = {{.is_reference = 1}, {.enabled = 1, .samples = 0, .model = 7}};
  qz_lx_motion motions[] = {untouched, untouched};
  EXPECT_EQ(qz_lx_estimate_alignment(views, {{1, 1}}, config, motions), QZ_LX_ME_NONE);
  config[1].samples = 400;
  // A 0 for one view is enough to fail the call, and then not even the identity of the reference
  // is written.
  EXPECT_EQ(qz_lx_estimate_alignment(views, {{1, 0}}, config, motions), QZ_LX_ME_NONE);
  EXPECT_EQ(motions[0], untouched);
  EXPECT_EQ(qz_lx_estimate_alignment(views, {{1, 1}}, config, motions), QZ_LX_ME_FOUND);
  EXPECT_EQ(motions[0], qz_lx_motion());
  EXPECT_EQ(motions[1], untouched);
}

TEST_F(small_pair, gets_its_motion_and_the_verdict_on_it_from_any_workers) {
  for (int model = QZ_LX_GLOBAL_ME_TRANSLATION; model <= QZ_LX_GLOBAL_ME_PROJECTIVE; model++) {
    const qz_lx_global_me_params params = {3, model};
    qz_lx_global_me_output output;
    is_the_same_for_any_workers([&] {
      EXPECT_EQ(qz_lx_global_me(&output, &first, &second, &params), QZ_LX_ERR_NONE);
      return output.motion;
    });
    const double* const m = output.motion.m;
    EXPECT_LT(corner_error(output.motion, truth, small), 0.1);
    EXPECT_EQ(output.exceeds_margins, 0);
    // Counts freedoms from the matrix: a shift gives 0, a turn has m[1] = -m[3] and gives 1, an
    // affine motion breaks that and gives 2, and a last row adds the third. The sum equals the
    // model's number. The true motion is a plain shift, so the extra entries are small but not
    // zero.
    EXPECT_EQ((m[1] != 0) + (m[1] != -m[3]) + (m[6] != 0), model) << "the freedoms that were used";
  }
}

TEST_F(small_pair, is_refused_with_a_reason) {
  test_log log;
  qz_lx_global_me_output output = {untouched, 0};
  // The call comes first and the log is taken after it, so each pair holds the status with the
  // lines of that call alone.
  const auto refusal = [&](const qz_frame* other, qz_lx_global_me_params params) {
    const qz_lx_err status = qz_lx_global_me(&output, &first, other, &params);
    return std::pair(status, log.take());
  };
  const auto because = [](qz_lx_err status, const std::string& reason) {
    return std::pair(status, lines{"[QZ_LX_WARP_ENGINE_REF:qz_lx_global_me:] " + reason});
  };
  qz_frame lower = second;
  lower.height--;
  EXPECT_EQ(refusal(nullptr, {3, 0}),
            because(QZ_LX_ERR_BAD_ARGUMENT, "Uninitialized input/output arguments"));
  EXPECT_EQ(refusal(&lower, {3, 0}),
            because(QZ_LX_ERR_BAD_ARGUMENT, "Mismatch in the input container dimensions"));
  EXPECT_EQ(refusal(&second, {4, 0}),
            because(QZ_LX_ERR_BAD_ARGUMENT, "Search pyramid depth too large, maximum is 3"));
  // Fewer than two levels are not reported as a bad argument but as a pyramid that could not be
  // allocated.
  for (const int levels : {-1, 0, 1}) {
    EXPECT_EQ(refusal(&second, {levels, 0}),
              because(QZ_LX_ERR_NO_MEMORY, "Failed to allocate pyramid structures"));
  }
  // None of the refusals so far has touched the output.
  EXPECT_EQ(output.motion, untouched);

  const lines unsupported = {
      "[QZ_LX_WARP_ENGINE_REF:qz_lx_global_me_multires:] Unsupported motion model specified",
      "[QZ_LX_WARP_ENGINE_REF:qz_lx_global_me:] Failed to estimate global motion"};
  // An unknown model is noticed later, in the inner function, so both functions log a line, the
  // inner one first. By then the output has been set to the identity and marked as beyond the
  // margins.
  EXPECT_EQ(refusal(&second, {3, 5}), std::pair(QZ_LX_ERR_INTERNAL, unsupported));
  EXPECT_EQ(output.motion, qz_lx_motion());
  EXPECT_EQ(output.exceeds_margins, 1);
}

TEST_F(small_pair, whose_estimate_fails_counts_as_moved_too_far) {
  test_log log;
  const qz_lx_global_me_params params = {3, QZ_LX_GLOBAL_ME_PROJECTIVE};
  qz_lx_global_me_output output = {untouched, 0};
  const without_memory none;
  // The status is that of a success although no motion could be estimated. A caller learns of it
  // only from exceeds_margins, which comes with the identity, so the status alone must not be
  // relied on.
  EXPECT_EQ(qz_lx_global_me_multires(&output, &a, &b, &params), QZ_LX_ERR_NONE);
  EXPECT_EQ(output.motion, qz_lx_motion());
  EXPECT_EQ(output.exceeds_margins, 1);
  EXPECT_EQ(log.take(), lines{"[QZ_LX_WARP_ENGINE_REF:qz_lx_global_me_multires:] Failed to "
                              "estimate global motion using gaussian pyramids"});
}

}  // namespace

// The merge of version 2 against its plain statement over whole images, and its engine.
#include "plain_floats.h"
#include "ull/wfb_engine.h"

namespace {

// A noisy ramp with a textured stripe, through which a square moves.
struct burst {
  burst(dice& roll, ruk_size size, int count) {
    for (int i = 0; i < count; i++) {
      // Position and contrast are drawn anew for each frame, so the square differs between frames
      // while ramp and stripe stay in place.
      const int left = roll.between(0, size.width), top = roll.between(0, size.height);
      const int contrast = roll.between(0, 40);
      owners.push_back(painted_frame(roll, size, [&](int x, int y) {
        const bool moves = std::abs(x - left) < 20 && std::abs(y - top) < 20;
        // A checkerboard of 8-pixel squares, alternating between 0 and 24, in the first 40
        // columns.
        const int texture = x < 40 ? (x / 8 + y / 8) % 2 * 24 : 0;
        return x + y + texture + (moves ? contrast : 0) + roll.between(-6, 6);
      }));
    }
    // Taken after the last push_back, since a growing vector moves its elements. The frames are
    // views on the owners' pixels and need them alive.
    frames.assign(owners.begin(), owners.end());
  }

  std::vector<test_frame> owners;
  std::vector<qz_frame> frames;
};

// Writes the output, and returns the noise map.
std::vector<float> plain_wfb(const qz_lx_wfb_settings& set, std::span<const qz_frame> frames,
                             const qz_frame& output) {
  // The base enters with weight 1 and every other frame with a mask per grid cell; the weighted
  // sum is then divided by the total weight. Rounding follows fixed-point steps, because the test
  // compares bytes exactly.
  const int r = set.downscale_ratio, count = int(frames.size());
  // Bits needed for a weight sum of up to count: 3 frames need 2, 4 frames need 3. The formats
  // below give up as many fraction bits for them.
  const int bits = int(std::ceil(std::log(count + 1) / std::log(2)));
  // Rounded up so that a partial block gets a cell: 20 x 10 at ratio 8 gives 3 x 2.
  const ruk_size grid = {int(std::ceil(output.width / float(r))),
                         int(std::ceil(output.height / float(r)))};
  // The mean of r * r pixels has 1 / (r * r) of their variance, and the difference of two such
  // means has twice that.
  const float limit = set.noise_threshold * (2 * set.noise_variance / (r * r));
  const auto texture_of = [&](float_source luma) {
    owned_plane<float> texture(grid);
    qz_lx_float_local_variance(luma, texture, set.shift_threshold_width);
    // Dividing by the limit here lets the vote multiply by it again, so a cell is allowed limit +
    // shift_threshold * local variance.
    qz_lx_float_scale(texture, set.shift_threshold / limit, texture);
    return texture;
  };
  ovz_yuv_image sum = image_for(output);
  const auto enlarged = [&](float_source weights, int c) {
    // Chroma planes have half the resolution, so the same weights are enlarged half as far.
    return resampled(weights, sum[c].size(), {c == 0 ? r : r / 2, true});
  };

  const ovz_yuv_image base = floats_of(frames[set.base_frame]);
  const owned_plane base_luma = resampled(base.y, grid, {r, false});
  // Computed before base_luma is quantized below; the other order would derive the texture from
  // rounded values.
  const owned_plane base_texture = texture_of(base_luma);
  // Starting at 1 counts the base frame, and keeps the divisor of the final division above zero.
  const owned_plane total = qz_lx_float_plane_alloc(grid, 1);
  qz_lx_ovz_yuv_image_copy(base, sum);
  qz_lx_float_plane_quantize(16, 16, base_luma);
  qz_lx_float_plane_quantize(16, 8, base_texture);
  for (int i = 0; i < count; i++) {
    if (i == set.base_frame) continue;
    const ovz_yuv_image image = floats_of(frames[i]);
    const owned_plane luma = resampled(image.y, grid, {r, false});
    const owned_plane mask = texture_of(luma);
    const auto vote = [&](float own, float other, float texture, float other_texture) {
      // The smaller texture counts, so a detail present in just one of the two frames does not
      // loosen the test.
      const float allowed = (std::min(texture, other_texture) + 1) * limit;
      // Yields 1 for a match and -1 for a mismatch, so that a sum of votes shows the majority by
      // its sign. Equality counts as a match, which keeps identical pixels even at a limit of
      // zero.
      return 2 * float((own - other) * (own - other) <= allowed) - 1;
    };
    transform_plane(mask, vote, luma, base_luma, mask, base_texture);
    box_filter(mask, mask, set.median_width, 1);
    // Computes 0 < sum, so a tie, possible with an even width, rejects the cell. With width 3,
    // five matches of nine sum to 1 and pass.
    transform_plane(mask, std::bind_front(std::less(), 0), mask);
    // The minimum removes small accepted islands, and the maximum then grows what is left;
    // swapping the two would enlarge the islands instead.
    qz_lx_float_min_max_filter(mask, mask, set.min_width, false);
    qz_lx_float_min_max_filter(mask, mask, set.max_width, true);
    box_filter(mask, mask, set.box_width, 1.0f / set.box_width);
    // Rounded before use, so that the sum and the total weight are built from the same values.
    qz_lx_float_plane_quantize(8, 8 - bits, mask);
    for (int c = 0; c < 3; c++) {
      qz_lx_float_mul(image[c], enlarged(mask, c), image[c]);
      qz_lx_float_add(sum[c], image[c], sum[c]);
      // Rounded after each frame, not once at the end, as the errors of the steps add up in the
      // result.
      qz_lx_float_plane_quantize(16, 16 - bits, sum[c]);
    }
    qz_lx_float_add(total, mask, total);
    qz_lx_float_plane_quantize(8, 8 - bits, total);
  }
  for (int c = 0; c < 3; c++) {
    // With one other frame at weight 0.5, a base of 0.4 and a sample of 0.6 give (0.4 + 0.3) / 1.5
    // = 0.467.
    qz_lx_float_div(sum[c], enlarged(total, c), sum[c]);
    qz_lx_float_plane_quantize(8, 8, sum[c]);
  }
  qz_lx_convert_ovz_yuv_image_to_qz_frame(&sum, &output);

  std::vector<float> map;
  for (int y = 0; y < grid.height; y++) {
    for (int x = 0; x < grid.width; x++) {
      // Luma below 1 keeps v below 16, so the two knots read are at most 15 and 16. A luma of 0.53
      // gives v = 8.48, which mixes 0.52 of knot 8 with 0.48 of knot 9.
      const double s = total[y][x], g = set.temporal_nr_strength, v = 16 * base_luma[y][x];
      const double by_luma =
          std::lerp(set.luma_noise_lut[int(v)], set.luma_noise_lut[int(v) + 1], v - std::floor(v));
      const double away = std::hypot(x - (grid.width - 1) / 2.0, y - (grid.height - 1) / 2.0);
      const double q = std::pow(away / grid.width, 2) * set.radial_noise_gain + 1;
      // The strength g moves the divisor from s to s * s: for a total weight of 4 it is 4 at g =
      // 0, 10 at 0.5 and 16 at 1. A cell that got nothing but the base has s = 1 and keeps the
      // full variance.
      map.push_back(set.noise_variance / (s * (g * s + 1 - g)) * by_luma * q * q);
    }
  }
  return map;
}

qz_lx_wfb_settings any_settings(dice& roll, int count) {
  // The lower bounds of ratio and filter widths are the smallest values that the refusal test
  // leaves open, and min_width and max_width stay odd. Initializers in braces run from left to
  // right, so the rolls have a fixed order.
  qz_lx_wfb_settings settings = {.base_frame = roll.between(0, count - 1),
                                 .downscale_ratio = roll.between(4, 9),
                                 .shift_threshold = roll.between(1, 9) / 8.0f,
                                 .shift_threshold_width = roll.between(3, 5),
                                 .median_width = roll.between(3, 5),
                                 .min_width = 2 * roll.between(0, 2) + 1,
                                 .max_width = 2 * roll.between(0, 2) + 1,
                                 .box_width = roll.between(3, 6),
                                 .temporal_nr_strength = roll.between(0, 4) / 4.0f,
                                 .radial_noise_gain = roll.between(0, 4) / 2.0f};
  for (float& knot : settings.luma_noise_lut) knot = roll.between(4, 16) / 8.0f;
  return settings;
}

TEST(wfb, equals_its_plain_statement) {
  dice roll;
  for (int round = 0; round < 20; round++) {
    SCOPED_TRACE(round);
    // Each count from 1 to 10 is met twice, first with default and then with random settings.
    // Round 3 shrinks the picture to 2 x 2, less than one block.
    const int count = round / 2 + 1, least = round == 3 ? 1 : 20, most = round == 3 ? 1 : 70;
    const ruk_size size = {2 * roll.between(least, most), 2 * roll.between(least, most)};
    const burst shots(roll, size, count);
    const qz_lx_wfb_settings settings =
        round % 2 ? any_settings(roll, count) : qz_lx_init_wfb_settings();
    const test_frame blank(roll, size.width, size.height, size.width + roll.between(0, 9));
    // Both outputs start as copies of one frame, so their row padding matches and whole buffers
    // can be compared.
    const test_frame expected = blank;
    const std::vector expected_map = plain_wfb(settings, shots.frames, expected);
    with_both_builds([&] {
      const test_frame output = blank;
      // Large enough for any round: 140 pixels at ratio 4 make 35 cells.
      qz_lx_matrix map = *qz_lx_matrix_alloc(40, 40);
      ASSERT_EQ(qz_lx_wfb_run(settings, shots.frames, output, map), QZ_LX_ALGO_OK);
      EXPECT_EQ(output.bytes, expected.bytes);
      const std::vector variances = samples_of(variances_of(map));
      ASSERT_EQ(variances.size(), expected_map.size());
      for (size_t i = 0; i < variances.size(); i++) {
        // The ratio is compared because the variances are far smaller than any useful absolute
        // tolerance.
        ASSERT_NEAR(variances[i] / expected_map[i], 1, 1e-5) << i;
      }
    });
  }
}

TEST(wfb, refuses_settings_that_its_filters_cannot_follow) {
  dice roll;
  const burst shots(roll, {20, 10}, 2);
  const test_frame output(roll, 20, 10, 20), before = output;
  qz_lx_matrix map = *qz_lx_matrix_alloc(8, 8), only_size = {};
  // Each entry breaks one setting and leaves the others at their defaults; base_frame 2 is just
  // past the two frames.
  for (const qz_lx_wfb_settings& settings : {qz_lx_wfb_settings{.base_frame = 2},
                                             {.downscale_ratio = 3},
                                             {.shift_threshold_width = 2},
                                             {.median_width = 2},
                                             {.min_width = 4},
                                             {.max_width = 4},
                                             {.box_width = 2}}) {
    EXPECT_EQ(qz_lx_wfb_run(settings, shots.frames, output, map), QZ_LX_ALGO_BAD_ARGUMENT);
  }
  // A matrix without storage asks for the size alone: the call succeeds, sets cols and rows, and
  // leaves the output untouched.
  EXPECT_EQ(qz_lx_wfb_run({}, shots.frames, output, only_size), QZ_LX_ALGO_OK);
  EXPECT_EQ(std::pair(only_size.cols, only_size.rows), std::pair(3, 2));
  EXPECT_EQ(output.bytes, before.bytes);
}

TEST(wfb, takes_its_thresholds_from_tuning_and_gain) {
  const struct {
    uint8_t strength;
    uint32_t gain_in_256ths;
    float noise_threshold, shift_threshold, noise_variance;
  } cases[] = {{0, 0, 4096, 4, 9.5367e-7},
               {255, 256, 64, 0.0625, 3.8147e-6},
               {128, 16 * 256, 46.8782, 0.49594, 2.7561e-4}};
  for (const auto& expected : cases) {
    const qz_lx_wfb_tuning tuning = {expected.strength, {64, 32}};
    qz_lx_wfb_settings settings = qz_lx_init_wfb_settings();
    qz_lx_tune_wfb(tuning, settings);
    qz_lx_wfb_apply_runtime_settings(tuning, expected.gain_in_256ths, settings);
    EXPECT_NEAR(settings.noise_threshold / expected.noise_threshold, 1, 1e-4);
    EXPECT_NEAR(settings.shift_threshold / expected.shift_threshold, 1, 1e-4);
    EXPECT_NEAR(settings.noise_variance / expected.noise_variance, 1, 1e-4);
  }
}

struct wfb_engine : testing::Test {
  dice roll;
  burst shots{roll, {90, 200}, 4};
  std::span<const qz_frame> inputs = shots.frames;
  test_frame output{roll, 90, 200, 96};
  qz_lx_matrix map = *qz_lx_matrix_alloc(12, 25);
  qz_lx_wfb_tuning tuning = {128, {26, -33}};
  uint32_t gain_in_256ths = 32 * 256;
  // The engine gets the addresses of the members above, so it is declared last and destroyed
  // first. Tests change those members afterwards and expect the next run to see it.
  owned_engine engine = qz_lx_wfb_create_cpu(&inputs, &output, &map, &tuning, &gain_in_256ths);

  void SetUp() override { ASSERT_EQ(engine.init(), QZ_LX_ERR_NONE); }
};

TEST_F(wfb_engine, gives_one_result_on_every_run_or_none) {
  fails_cleanly_without_memory(output, [&] { return engine.process(); });
  is_the_same_for_any_workers([&] {
    EXPECT_EQ(engine.process(), QZ_LX_ERR_NONE);
    // Returns the map along with the picture, so that both must be independent of the workers.
    return std::pair(output.bytes, samples_of(variances_of(map)));
  });
}

TEST_F(wfb_engine, keeps_a_still_picture_where_the_noise_model_is_zero) {
  // Every input becomes a view of the first frame, so any weights must give back that frame.
  std::ranges::fill(shots.frames, shots.frames[0]);
  for (const noise_model noise : {noise_model{0, 0}, {26, -33}, {2, -3}}) {
    // Reading a model as the tuning test suggests, (64 * gain + 2 * 32) / 65536 for {64, 32}, its
    // noise vanishes for {2, -3} at gain 3, which is 768, and for {26, -33} near 2.54, which is
    // about 650.
    for (const uint32_t word : {0, 650, 768, 2122, 65535}) {
      tuning.noise = noise;
      gain_in_256ths = word;
      ASSERT_EQ(engine.process(), QZ_LX_ERR_NONE);
      EXPECT_EQ(samples_of(luma_of(output)), samples_of(luma_of(inputs[0])));
      // The map must stay above zero even there.
      for (const float variance : samples_of(variances_of(map))) ASSERT_GT(variance, 1e-11);
    }
  }
}

TEST_F(wfb_engine, says_why_it_refuses) {
  test_log log({.log_level = QZ_LX_LOG_ERROR});
  const auto refuses = [&](const std::string& why, qz_lx_err status = QZ_LX_ERR_BAD_ARGUMENT) {
    EXPECT_EQ(engine.process_start(), status);
    EXPECT_EQ(log.take(), lines{"[QZ_LX_WFB_ENGINE_REF:process_start:] " + why});
  };
  // The faults pile up without being undone, and each new one is reported in place of the last.
  // This pins the order of the checks, from the latest to the earliest.
  output.height = 199;
  refuses("Output and input frames should be of the same dimensions.");
  // All heights agree again, so the engine's own checks pass and the error comes from the merge
  // itself.
  for (qz_frame& frame : shots.frames) frame.height = 199;
  refuses("Failed to run WFB algorihm.");
  output.format = qz_frame_format_yuv420;
  refuses("WFB requires output frame in nv12 format.");
  shots.frames[3].width = 88;
  refuses("All input frames should be of equal dimensions");
  shots.frames[2].format = qz_frame_format_raw;
  refuses("WFB requires input frames in nv12 format.");
  // The engine holds the address of the span, so it sees the emptied one.
  inputs = {};
  refuses("Engine argument(s) not properly set");
  engine.get()->uninit(engine.get());
  refuses("Engine not initialized.", QZ_LX_ERR_PROCESSING);
  EXPECT_EQ(qz_lx_wfb_create_cpu(&inputs, &output, &map, &tuning, nullptr).init(),
            QZ_LX_ERR_BAD_ARGUMENT);
}

}  // namespace

// The chroma filter of version 2 against its plain statement over whole images, and its engine.
#include "plain_floats.h"
#include "ull/sfnr_chroma_engine.h"

namespace {

// Noisy patches of any colour, black and white among them.
test_frame patches(dice& roll, ruk_size size) {
  // Cells of 22 x 14 step through 23 levels from -20 to 266, with odd columns shifted by five
  // steps. The ends lie outside 0 to 255, and the noise adds up to 12 either way.
  return painted_frame(roll, size, [&](int x, int y) {
    return (x / 22 * 7 + y / 14 * 13 + x % 2 * 5) % 23 * 13 - 20 + roll.between(-12, 12);
  });
}

// The filtered U and V of one position.
std::pair<double, double> plain_mean(const qz_lx_sfnr_chroma_settings& set, yuv_planes<float> small,
                                     int x, int y, double variance) {
  // The variance widens the bell as the square of sigma does. At a variance of 0 the centre would
  // be 0 / 0, so any_noise gives this model positive values; zeros are tried on the engine alone.
  const auto bell = [](double distance, double sigma, double variance) {
    return std::exp(-distance * distance / (2 * sigma * sigma * variance));
  };
  const double yc = small.y[y][x], uc = small.u[y][x], vc = small.v[y][x];
  // Close to 1 for dark pixels without colour, and falling as they get brighter or more colourful.
  // The negative lobe below is therefore weakest in dark grey areas.
  const double mask =
      bell(yc, set.edge_sigma_y, 1) * bell(std::hypot(uc - 0.5, vc - 0.5), set.edge_sigma_uv, 1);
  const double lobe = (1 - mask) * set.edge_enhancement;
  double sum_u = 0, sum_v = 0, total = 0;
  for (int k = -set.filter_radius; k <= set.filter_radius; k++) {
    for (int l = -set.filter_radius; l <= set.filter_radius; l++) {
      // Outside the plane the nearest edge sample is repeated, so each window has its full count
      // of samples.
      const int i = std::clamp(y + k, 0, small.y.height - 1);
      const int j = std::clamp(x + l, 0, small.y.width - 1);
      const double du = small.u[i][j] - uc, dv = small.v[i][j] - vc;
      const double q = bell(small.y[i][j] - yc, set.sigma_y, variance) *
                       bell(std::hypot(du, dv), set.sigma_uv, variance);
      // A sample like the centre (q = 1) keeps its full weight, and an unlike one (q = 0) gets
      // -lobe, which pushes the result away from it and sharpens edges. With a lobe of 0.1 and q =
      // 0.5 the factor is 0.45.
      const double weight = bell(std::hypot(k, l), set.sigma_d, variance) * (q * (1 + lobe) - lobe);
      sum_u += weight * du;
      sum_v += weight * dv;
      // Absolute weights keep the divisor from cancelling out. The centre itself adds 1, so the
      // total is at least 1.
      total += std::abs(weight);
    }
  }
  return {sum_u / total + uc, sum_v / total + vc};
}

// The whole chain in floats: reduce, quantize to 8 bits, filter, quantize, enlarge, quantize. Each
// quantization is part of the expected result and cannot be merged with another.
void plain_sfnr_chroma(const qz_lx_sfnr_chroma_settings& set, const qz_frame& input,
                       float_source map, const qz_frame& output) {
  const int d = set.ds_ratio;
  // The filter runs on one cell per 2 * d luma pixels, rounded up: a width of 42 with d = 2 gives
  // 11 columns.
  const ruk_size grid = {int(std::ceil(input.width / (2.0 * d))),
                         int(std::ceil(input.height / (2.0 * d)))};
  const ovz_yuv_image image = floats_of(input);
  const owned_plane noise = resampled(map, grid, {set.var_ds_ratio / (2 * d), true});
  owned_plane<float> small[3];
  for (int c = 0; c < 3; c++) {
    // Chroma already has half the luma's resolution, so d instead of 2 * d brings it to the same
    // grid.
    small[c] = resampled(image[c], grid, {c == 0 ? 2 * d : d, false, true});
    qz_lx_float_plane_quantize(8, 8, small[c]);
  }
  const plane_stack<float, 2> filtered(grid);
  for (int y = 0; y < grid.height; y++) {
    for (int x = 0; x < grid.width; x++) {
      // A cell is the mean of (2 * d) squared pixels, which divides the variance of independent
      // noise by that number, 16 for d = 2.
      std::tie(filtered[0][y][x], filtered[1][y][x]) =
          plain_mean(set, {small[0], small[1], small[2]}, x, y, noise[y][x] / (4.0 * d * d));
    }
  }
  ovz_yuv_image result = image_for(input);
  // The copy carries the luma through unchanged; the loop then replaces the two chroma planes.
  qz_lx_ovz_yuv_image_copy(image, result);
  for (int c = 1; c < 3; c++) {
    qz_lx_float_plane_quantize(8, 8, filtered[c - 1]);
    qz_lx_float_resample(filtered[c - 1], result[c], {d, true, true});
    qz_lx_float_plane_quantize(8, 8, result[c]);
  }
  qz_lx_convert_ovz_yuv_image_to_qz_frame(&result, &output);
}

qz_lx_matrix any_noise(dice& roll, ruk_size grid) {
  qz_lx_matrix map = *qz_lx_matrix_alloc(grid.width, grid.height);
  std::generate_n(variances_of(map).data, map.stride * map.rows,
                  [&] { return roll.between(1, 300) * 1e-5f; });
  return map;
}

qz_lx_sfnr_chroma_settings any_settings(dice& roll) {
  const int ratio = roll.between(2, 3);
  return {.ds_ratio = ratio,
          .var_ds_ratio = roll.between(4 * ratio, 20),
          .filter_radius = roll.between(0, 5),
          .sigma_d = float(roll.between(50, 900)),
          .sigma_y = float(roll.between(1, 30)),
          .sigma_uv = float(roll.between(1, 30)),
          .edge_enhancement = roll.between(0, 3) / 10.0f,
          .edge_sigma_y = roll.between(2, 10) / 10.0f,
          .edge_sigma_uv = roll.between(1, 5) / 10.0f};
}

// A mean within a rounding error of a tie may go either way, and its pixels with it.
TEST(sfnr_chroma, equals_its_plain_statement) {
  dice roll;
  int differing = 0;
  for (int round = 0; round < 20; round++) {
    SCOPED_TRACE(round);
    // The first two rounds use a picture of 2 x 2, once with the default settings and once with
    // random ones. That is the smallest even size, where the window hangs over all edges.
    const int most = round < 2 ? 1 : 70;
    const ruk_size size = {2 * roll.between(1, most), 2 * roll.between(1, most)};
    const qz_lx_sfnr_chroma_settings settings =
        round % 2 ? any_settings(roll) : qz_lx_init_sfnr_chroma_settings();
    const test_frame input = patches(roll, size);
    const qz_lx_matrix map = any_noise(roll, grid_of(input, settings.var_ds_ratio));
    const test_frame blank(roll, size.width, size.height, size.width + 2 * roll.between(0, 4),
                           qz_frame_format_yuv420);
    // Both results start as copies of one blank frame, so the bytes between the rows agree unless
    // a filter writes there.
    const test_frame expected = blank;
    plain_sfnr_chroma(settings, input, variances_of(map), expected);
    std::vector<std::vector<uint8_t>> results;
    with_both_builds([&] {
      const test_frame output = blank;
      ASSERT_EQ(qz_lx_sfnr_chroma_run(settings, input, variances_of(map), output), QZ_LX_ALGO_OK);
      results.push_back(output.bytes);
    });
    // The builds must agree with each other exactly, while the plain statement, in doubles, may
    // differ by one level.
    ASSERT_EQ(results.front(), results.back());
    for (size_t i = 0; i < expected.bytes.size(); i++) {
      ASSERT_NEAR(results[0][i], expected.bytes[i], 1) << i;
      differing += results[0][i] != expected.bytes[i];
    }
  }
  // A limit over all 20 rounds together, so that a general shift by one level cannot hide behind
  // the tolerance above.
  EXPECT_LE(differing, 12);
}

TEST(sfnr_chroma, takes_its_widths_from_tuning_and_gain) {
  const qz_lx_sfnr_chroma_tuning tuning = {255, 0, {64, 32}};
  qz_lx_sfnr_chroma_settings settings = qz_lx_init_sfnr_chroma_settings();
  qz_lx_tune_sfnr_chroma(tuning, settings);
  EXPECT_NEAR(settings.sigma_d, 4000, 1e-2);
  EXPECT_NEAR(settings.edge_enhancement, 0.035355, 1e-6);
  qz_lx_sfnr_chroma_apply_runtime_settings(tuning, 16 * 256, settings);
  // The 8 comes from the strength of 255, since 4000 = 8 * 500; the rest comes from the gain and
  // the noise model. Dividing it out shows that all three widths are scaled by the same factor.
  const double factor = 8 * 4 * (2 + 15 * 0.3692) / 17;
  EXPECT_NEAR(settings.sigma_d / factor, 500, 1e-2);
  EXPECT_NEAR(settings.sigma_y / factor, 5, 1e-4);
  EXPECT_NEAR(settings.sigma_uv / factor, 2.5, 1e-4);
}

// The engine is given the addresses of the members above it, so it must be declared last: it is
// then created after them and destroyed before them. The tests change those members to steer it.
struct sfnr_chroma_engine : testing::Test {
  dice roll;
  test_frame input = patches(roll, {42, 300});
  test_frame output{roll, 42, 300, 48, qz_frame_format_yuv420};
  qz_lx_matrix map = any_noise(roll, {6, 38});
  qz_lx_sfnr_chroma_tuning tuning = {128, 128, {26, -33}};
  uint32_t gain_in_256ths = 32 * 256;
  owned_engine engine =
      qz_lx_sfnr_chroma_create_cpu(&input, &map, &output, &tuning, &gain_in_256ths);

  void SetUp() override { ASSERT_EQ(engine.init(), QZ_LX_ERR_NONE); }
};

TEST_F(sfnr_chroma_engine, gives_one_result_on_every_run_or_none) {
  fails_cleanly_without_memory(output, [&] { return engine.process(); });
  is_the_same_for_any_workers([&] {
    EXPECT_EQ(engine.process(), QZ_LX_ERR_NONE);
    return output.bytes;
  });
}

// With equal neighbours all differences are 0 and the mean is the centre, whatever the widths.
// Another value than 77 would mean that a zero or extreme variance had spoiled the weights.
TEST_F(sfnr_chroma_engine, keeps_an_even_colour_where_the_noise_model_is_zero) {
  fill_plane(chroma_pairs_of(input), 77);
  for (const float variance : {0.0f, 1e-10f, 1.0f}) {
    fill_plane(variances_of(map), variance);
    for (const noise_model noise : {noise_model{0, 0}, {26, -33}, {2, -3}}) {
      // The gain word and the noise model are changed between runs without a new init.
      for (const uint32_t word : {0, 650, 768, 1323, 65535}) {
        tuning.noise = noise;
        gain_in_256ths = word;
        ASSERT_EQ(engine.process(), QZ_LX_ERR_NONE);
        ASSERT_EQ(samples_of(planes_of(output).v), std::vector<uint8_t>(21 * 150, 77));
      }
    }
  }
}

// The faults pile up and are not undone: each new one must be reported ahead of those already
// there. That fixes the order of the checks, from the engine's state through the formats to the
// sizes.
TEST_F(sfnr_chroma_engine, says_why_it_refuses) {
  for (const qz_lx_sfnr_chroma_settings& settings :
       {qz_lx_sfnr_chroma_settings{.ds_ratio = 1}, {.var_ds_ratio = 7}}) {
    EXPECT_EQ(qz_lx_sfnr_chroma_run(settings, input, variances_of(map), output),
              QZ_LX_ALGO_BAD_ARGUMENT);
  }
  test_log log({.log_level = QZ_LX_LOG_ERROR});
  const auto refuses = [&](const std::string& why, qz_lx_err status = QZ_LX_ERR_BAD_ARGUMENT) {
    EXPECT_EQ(engine.process_start(), status);
    EXPECT_EQ(log.take(), lines{"[QZ_LX_SFNR_CHROMA_ENGINE_REF:process_start:] " + why});
  };
  output.width = 41;
  refuses("Output and input frames should be of the same dimensions.");
  // Both widths are now 41, so the sizes agree again and the odd width gets as far as the filter
  // itself, which refuses it.
  input.width = 41;
  refuses("Failed to run SFNR-UV algorihm.");
  output.format = qz_frame_format_nv12;
  refuses("CHROMA SFNR requires output frame in yuv420 format.");
  input.format = qz_frame_format_yuv420;
  refuses("CHROMA SFNR requires input frame in nv12 format.");
  engine.get()->uninit(engine.get());
  refuses("Engine not initialized.", QZ_LX_ERR_PROCESSING);
  EXPECT_EQ(qz_lx_sfnr_chroma_create_cpu(&input, nullptr, &output, &tuning, &gain_in_256ths).init(),
            QZ_LX_ERR_BAD_ARGUMENT);
}

}  // namespace

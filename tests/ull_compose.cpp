// What a host cannot choose for a ULL call: the workers, the configuration file, the post mode.
#include "configured.h"
#include "measures.h"
#include "ull/post_step.h"
#include "ull_call.h"

namespace {

constexpr int version_1 = QZ_LX_TARGET_HOST, version_2 = QZ_LX_TARGET_V2_REF;

class ull_compose : public configured {
 protected:
  // The call is taken by value, as composing writes to its pictures and the fixture's burst is
  // const. The temporary host lives until compose has returned, and is gone before this function
  // returns, so whatever wraps this function sees a whole life of an instance.
  static void compose(ull_call call, int target) {
    EXPECT_EQ(call.compose(ull_host(host_log, call, target).handle), QZ_LX_ERR_NONE);
  }

  const ull_call drawn{scene::dark_burst(160, 120, 2)};
};

TEST_F(ull_compose, gives_the_same_bytes_for_any_workers_and_on_every_call) {
  const ull_call large(scene::dark_burst(1080, 528, 3));
  for (const int target : {version_1, version_2}) {
    const ull_host host(host_log, large, target);
    is_the_same_for_any_workers([&] {
      // Each run starts from untouched pictures but uses the same instance, so anything that one
      // call leaves behind in it would show as a difference in the next.
      ull_call call = large;
      EXPECT_EQ(call.compose(host.handle), QZ_LX_ERR_NONE);
      return std::pair(call.output, call.output_pv);
    });
  }
}

TEST_F(ull_compose, halves_the_noise_by_the_merge_alone) {
  const ull_call call(scene::dark_burst(640, 480, 6));
  const scene::area flat = scene::landmarks_of(640, 480).flat;
  for (const auto& [target, name] : {std::pair{version_1, "MFNR"}, {version_2, "WFB_OUT"}}) {
    const files dumped = files_dumped_by(0x8000, [&, target = target] { compose(call, target); });
    picture merged(640, 480);
    // The dump holds planes without padding: 640 x 480 luma samples and half as many for chroma,
    // 460800 bytes, which are copied in one go from the first luma row on.
    std::ranges::copy(dumped.at(std::string("IMG_") + name + "_640x480_P420.yuv"), merged.luma(0));
    // Averaging six frames with independent noise would leave 1 / sqrt(6), about 0.41 of it, so a
    // half allows for some loss.
    EXPECT_LT(noise(merged, flat), noise(call.inputs[0], flat) / 2) << name;
  }
}

TEST_F(ull_compose, times_its_stages) {
  const auto stages_of = [&](int target) {
    std::string stages;
    for (const std::string& it : stages_timed_by([&] { compose(drawn, target); }))
      stages += it + ",";
    // This drops the first entry. Without a comma, find returns npos, and npos + 1 wraps to 0,
    // which keeps the text as it is.
    return stages.substr(stages.find(',') + 1);
  };
  const std::string registration =
      "Multires         (00),AlignEst         (01),Warping         (02),";
  // The stages are compared in the order of the list, which is not that of their numbers: SCE (00)
  // comes after MFNR (03).
  EXPECT_EQ(stages_of(version_1), "Init     (00)," + registration +
                                      "ImReg     (01),Stats     (02),MFNR     (03),SCE     (00),"
                                      "OutputConv     (06),UllTotal (99),TotalULL (00),");
  EXPECT_EQ(stages_of(version_2), registration +
                                      "ImageRegistration (01),WFB (02),SFNR-Y (03),SFNR-UV (04),"
                                      "SCE (05),ULLCompose (00),TotalULL (00),");
}

TEST_F(ull_compose, dumps_its_stages_and_what_each_bit_asks_for) {
  const auto dumps_of = [&](int target, uint32_t mask) {
    return files_dumped_by(mask, [&] { compose(drawn, target); });
  };
  const files of_version_1 = dumps_of(version_1, 0x4000);
  EXPECT_EQ(names_of(of_version_1),
            "DeghostChromaU DeghostChromaV DeghostLuma GHOST_MAP GHOST_UV INPUT_WARPED_01 "
            "INPUT_WARPED_02 INPUT_WARPED_03 MFNR MfnrChromaU MfnrChromaV MfnrLuma SCE SfnrChromaU "
            "SfnrChromaV SfnrLuma WEIGHT_MAP ull_in0 ull_in1 ull_out");
  // The file of the output must hold the very bytes of the SCE stage, with the trailer directly
  // behind them.
  const std::string raw = of_version_1.at("ull_160x120_P420_out.yuv");
  EXPECT_TRUE(raw.starts_with(of_version_1.at("IMG_SCE_160x120_P420.yuv") + "FTRNV2"));

  const std::string stages = "SCE_OUT SFNR_UV_OUT SFNR_Y_OUT WFB_OUT";
  // Mask 0x101 yields the full inputs and output, and 0x202 below yields their post-views instead.
  // The warped inputs and the stages come with either.
  EXPECT_EQ(names_of(dumps_of(version_2, 0x101)),
            "INPUT_01 INPUT_02 INPUT_WARPED_01 INPUT_WARPED_02 OUTPUT " + stages);
  EXPECT_EQ(names_of(dumps_of(version_2, 0x202)),
            "INPUT_PV_01 INPUT_PV_02 INPUT_WARPED_01 INPUT_WARPED_02 OUTPUT_PV " + stages);
}

TEST(ull_config, follows_the_tuning_and_the_gain) {
  // One configuration serves both halves of the test, so the second call has to replace whatever
  // the first has set.
  qz_lx_ull_config config;
  qz_lx_runtime_params params = {};
  params.gain_a = 10;
  params.gain_b = 2.999f;
  ASSERT_EQ(qz_lx_config_ull_v1({2, 255, 255, 0, 0, {162, 6831}}, params, config), QZ_LX_ERR_NONE);
  const ull_algo_params algorithms = qz_lx_set_algo_params(config, 2);
  EXPECT_FLOAT_EQ(algorithms.deghost_params.deghost_factor, 1);
  EXPECT_FLOAT_EQ(algorithms.sce.de_thr_high, 15.9);
  EXPECT_NEAR(algorithms.luma_noise_levels.level[1], 72.35, 0.01);
  EXPECT_EQ(algorithms.luma_noise_levels.level[2], 0);
  EXPECT_EQ(algorithms.mfnr_chroma_filter.epsilon, 72);
  EXPECT_EQ(algorithms.pf_luma_filter.epsilon, 122);
  EXPECT_EQ(algorithms.sce.chroma_epsilon, 22);
  EXPECT_EQ(algorithms.sce.gce_y_high, 0.9f);

  // The product of the gains goes from 29.99 to 30 while the tuning bytes change too, so the
  // values below belong to the two changes together.
  params.gain_b = 3;
  ASSERT_EQ(qz_lx_config_ull_v1({2, 0, 0, 0, 0, {0, -33}}, params, config), QZ_LX_ERR_NONE);
  EXPECT_EQ(qz_lx_set_algo_params(config, 2).sce.gce_y_high, 0.004f);
  EXPECT_EQ(qz_lx_set_algo_params(config, 2).sce.chroma_epsilon, 2);
}

TEST(ull_post_step, runs_in_every_mode) {
  picture noisy = scene::draw(scene::dark_burst(320, 240, 1)[0]);
  // Neutral chroma. A picture of 240 rows has 120 rows of chroma, so chroma(120) is the end of the
  // last one.
  std::fill(noisy.chroma(0), noisy.chroma(120), 128);
  const scene::area flat = scene::landmarks_of(320, 240).flat;
  const auto after = [&](int mode) {
    picture result(320, 240);
    qz_lx_ull_sce_host(mode, {}, as_planar(noisy.frame()), as_planar(result.frame()));
    return result;
  };
  // Modes 0 and 5 pass the picture on as it is, whereas ull_post_dhz below leaves the result equal
  // to a new picture.
  EXPECT_TRUE(after(0) == noisy && after(5) == noisy);
  EXPECT_TRUE(after(ull_post_dhz) == picture(320, 240));
  // The filter must change samples and yet keep the mean of a flat area, which tells smoothing
  // from brightening. The SCE mode after it has to raise that mean.
  EXPECT_NEAR(brightness(after(ull_post_pf), flat), brightness(noisy, flat), 1);
  EXPECT_FALSE(after(ull_post_pf) == noisy);
  EXPECT_GT(brightness(after(ull_post_sce), flat), 1.3 * brightness(noisy, flat));
  EXPECT_NEAR(brightness(after(ull_post_sce_qve), flat), brightness(after(ull_post_sce), flat), 6);

  ull_algo_params broken;
  // With this upper limit at 0 the filter cannot work, and the step must then hand on its input
  // instead of leaving the result unwritten.
  broken.pf_luma_filter.detail_high = 0;
  picture result(320, 240);
  qz_lx_ull_sce_host(ull_post_pf, broken, as_planar(noisy.frame()), as_planar(result.frame()));
  EXPECT_TRUE(result == noisy);
}

}  // namespace

// The HDR configuration: its defaults, the tuning bytes, the chroma ramps and the alignment.
#include "hdr/alignment_config.h"
#include "hdr/config.h"
#include "library_test.h"

namespace {

using numbers = std::vector<int>;

// Pins the numbers that the HDR configuration starts from and those that tuning turns them into.
// tuned() applies tuning data to fresh defaults, and the small functions below flatten parts of a
// configuration into lists, so that a mismatch prints as numbers. The remaining tests follow the
// settings one step further, from chroma stages to integer ramps and from alignment records to
// pyramid depths and indices.
qz_lx_hdr_config tuned(const qz_lx_hdr_data& data) {
  qz_lx_hdr_config config;
  qz_lx_hdr_init_config_v2(&config);
  qz_lx_hdr_tune(data, config);
  return config;
}

// Of the channel ranges only the low bound of channel 2 goes into the list, as its fifth number.
numbers luma_of(const qz_lx_deghost_config& c) {
  return {c.luma_low, c.luma_high, c.luma_erode_gain, c.luma_dilate_gain, c.channel_ranges[2].low};
}
numbers chroma_of(const qz_lx_deghost_config& c) {
  return {c.chroma_low, c.chroma_high, c.chroma_erode_gain, c.chroma_dilate_gain};
}
// In this order {230, 250, 255, 50} reads: weight 255 up to a brightness of 230, then falling to
// 50 at 250.
numbers numbers_of(const qz_lx_chroma_stage& s) {
  return {s.ramp_start, s.ramp_end, s.weight_below, s.weight_above};
}

TEST(hdr_config, built_in_tuning_moves_only_the_first_chroma_ramp) {
  qz_lx_hdr_config plain;
  ASSERT_EQ(qz_lx_hdr_init_config_v2(&plain), QZ_LX_ERR_NONE);
  const qz_lx_hdr_config usual = tuned({});
  // What is checked in this loop must hold with and without the built-in tuning. The start of the
  // first ramp, 230 or 234, is compared after it.
  for (const qz_lx_hdr_config& config : {plain, usual}) {
    const auto& [dark, bright] = config.deghost_configs;
    EXPECT_EQ(luma_of(dark), (numbers{5, 12, 20, 150, 0}));
    EXPECT_EQ(luma_of(bright), (numbers{5, 17, 40, 150, 3}));
    EXPECT_EQ(chroma_of(dark), (numbers{5, 10, 30, 150}));
    EXPECT_EQ(chroma_of(bright), (numbers{5, 10, 64, 150}));
    EXPECT_TRUE(dark.channel_ranges[1].high == 230 && bright.channel_ranges[1].high == 245);
    EXPECT_TRUE(dark.reliability_map && !bright.reliability_map);
    EXPECT_EQ(numbers_of(config.chroma_stages[1]), (numbers{80, 120, 255, 0}));
  }
  EXPECT_EQ(std::memcmp(&plain.luma, &usual.luma, sizeof plain.luma), 0);
  EXPECT_EQ(numbers_of(plain.chroma_stages[0]), (numbers{230, 250, 255, 50}));
  EXPECT_EQ(numbers_of(usual.chroma_stages[0]), (numbers{234, 250, 255, 50}));

  EXPECT_EQ(qz_lx_hdr_uninit_config_v2(&plain), QZ_LX_ERR_NONE);
  EXPECT_EQ(qz_lx_hdr_init_config_v2(nullptr), QZ_LX_ERR_BAD_ARGUMENT);
  EXPECT_EQ(qz_lx_hdr_uninit_config_v2(nullptr), QZ_LX_ERR_BAD_ARGUMENT);
}

TEST(hdr_config, tuning_bytes_choose_by_bands) {
  // Bands are 50 values wide, but the last has just 250 to 255. The ramp's start moves away from
  // 250 by 8, 16, 32, 64 and 128, and the weight above it drops by 25 per band. The last band
  // keeps the start of 122 and sets the dilate gains to 0.
  const struct {
    int first, last;
    numbers luma, chroma, ramp;  // the deghosting is that of the bright frame
  } bands[] = {
      {0, 49, {0, 5, 16, 150, 0}, {0, 5, 16, 150}, {242, 250, 255, 125}},
      {50, 99, {5, 12, 30, 150, 0}, {2, 8, 40, 150}, {234, 250, 255, 100}},
      {100, 149, {5, 17, 40, 150, 3}, {5, 10, 64, 150}, {218, 250, 255, 75}},
      {150, 199, {5, 17, 64, 150, 5}, {5, 15, 64, 150}, {186, 250, 255, 50}},
      {200, 249, {10, 20, 64, 150, 10}, {10, 30, 64, 150}, {122, 250, 255, 25}},
      {250, 255, {5, 17, 40, 0, 3}, {5, 10, 64, 0}, {122, 250, 255, 0}},
  };
  for (const auto& [first, last, luma, chroma, ramp] : bands) {
    // The two ends of a band are enough to catch a limit that is off by one.
    for (const uint8_t b : {first, last}) {
      // One value goes into all eight bytes after the leading 1, so a row can state what several
      // settings become.
      const qz_lx_hdr_config config = tuned({1, b, b, b, b, b, b, b, b});
      EXPECT_EQ(luma_of(config.deghost_configs[1]), luma);
      EXPECT_EQ(chroma_of(config.deghost_configs[1]), chroma);
      // The dark frame's bound stays at 0 in every band.
      EXPECT_EQ(config.deghost_configs[0].channel_ranges[0].low, 0);
      EXPECT_EQ(numbers_of(config.chroma_stages[0]), ramp);
    }
  }
}

TEST(hdr_config, tuning_bytes_span_the_luma_settings) {
  // Bytes at the ends of their range must reach the ends of the settings.
  const qz_lx_hdr_config config = tuned({1, 0, 0, 0, 255, 255, 255, 0, 0});
  EXPECT_TRUE(config.luma.highlights_weight == 0 && config.luma.shadows_weight == 1);
  EXPECT_TRUE(config.luma.mid_tones_knee_low == 192 && config.luma.mid_tones_knee_high == 288);
  EXPECT_EQ(config.sharpness, 32);
}

TEST(chroma_stage, has_defaults_for_two_to_five_frames) {
  qz_lx_chroma_stage stages[5] = {};
  EXPECT_EQ(qz_lx_chroma_blend_default_config({}), QZ_LX_ALGO_FAILED);
  // Three frames have two stages, one fewer than frames. Five stages would thus need six frames,
  // and an empty span means a single one, so both are refused.
  EXPECT_EQ(qz_lx_chroma_blend_default_config(stages), QZ_LX_ALGO_FAILED);
  EXPECT_EQ(qz_lx_chroma_blend_default_config({stages, 3}), QZ_LX_ALGO_OK);
  EXPECT_EQ(numbers_of(stages[1]), (numbers{230, 250, 255, 50}));
}

TEST(chroma_stage, ramp_is_shortened_to_a_power_of_two) {
  // The first ramp is 20 long. The largest power of two within that is 16, so it ends at 246 with
  // a shift of 4 and a slope of 50 - 255 = -205. The second shrinks from 40 to 32 and ends at 112.
  const qz_lx_chroma_stage stages[] = {{230, 250, 255, 50}, {80, 120, 255, 0}, {234, 250, 255, 50}};
  const qz_lx_chroma_segment expected[] = {
      {230, 255, 50, 246, -205, 4}, {80, 255, 0, 112, -255, 5}, {234, 255, 50, 250, -205, 4}};
  qz_lx_chroma_segment segments[3];
  qz_lx_chroma_stages_to_segments(stages, segments);
  EXPECT_EQ(std::memcmp(segments, expected, sizeof segments), 0);
  // Halfway along, at 238, the weight is 255 - 8 * 205 / 16 = 152.5, which becomes 153. Both ends
  // belong to the ramp.
  for (const auto& [brightness, weight] :
       {std::pair{229, 255}, {230, 255}, {238, 153}, {246, 50}}) {
    EXPECT_EQ(ramp_weights(segments[0])[brightness], weight);
  }
}

TEST(alignment_config, depths_follow_the_longer_side) {
  const struct {
    int side, levels;
  } cases[] = {{4160, 6}, {4096, 6}, {2048, 5}, {1920, 5}, {1000, 4}, {65, 1}};
  for (const auto [side, levels] : cases) {
    qz_lx_me_config configs[3];
    qz_lx_hdr_alignment_config(side, side, configs);
    // Three frames and one further pyramid need four places, since the sparse frame refers to
    // index 3.
    numbers depths(4);
    ASSERT_EQ(qz_lx_alignment_pyramid_depths(configs, depths), 0);
    EXPECT_EQ(depths, numbers(4, levels)) << side;
    EXPECT_TRUE(configs[0].ref_pyramid == 1 && configs[2].ref_pyramid == 3);
    EXPECT_TRUE(configs[2].sampling == QZ_LX_ME_SPARSE && configs[2].ref_high == 250);

    // A single frame that asks for another depth than the rest makes the call fail.
    configs[2].sample_levels = levels - 1;
    EXPECT_EQ(qz_lx_alignment_pyramid_depths(configs, depths), 1);
  }
  // There is room for 20 depths, so it is the eleven records that are refused.
  numbers depths(20);
  EXPECT_EQ(qz_lx_alignment_pyramid_depths(std::vector<qz_lx_me_config>(11), depths), 1);
}

TEST(alignment_config, only_frames_on_a_grid_share_a_pyramid) {
  const struct {
    std::string frames;  // reference, grid, sparse or left out
    numbers pyramids;
    int count;
  } cases[] = {
      {"grs", {1, 1, 3}, 2},
      {"-rgsg", {0, 0, 0, 4, 0}, 2},
      {"srsgsg", {1, 1, 6, 7, 8, 7}, 4},
      {"r", {0}, 1},
      {"gs", {0, 0}, 0},
      {"rgr", {0, 0, 0}, 0},
  };
  // In "srsgsg" the reference is frame 1. The first sparse frame uses its pyramid 1, and further
  // pyramids are numbered from 6, the number of frames: 6 for a sparse frame, 7 for both on the
  // grid, 8 for the last sparse one. That makes 4. A frame left out does not count, so "-rgsg" has
  // its reference at 0 and starts at 4.
  for (const auto& [frames, pyramids, count] : cases) {
    std::vector<qz_lx_me_config> configs;
    for (const char c : frames) configs.push_back({c == 'r', c == 'g' || c == 's', 2 * (c == 's')});
    const auto found = qz_lx_alignment_pyramid_indices(configs);
    // A count of 0 stands for no result, as without a reference or with two. The records then
    // still have index 0.
    EXPECT_EQ(found ? found->pyramid_count : 0, count) << frames;
    for (size_t k = 0; k < frames.size(); k++) EXPECT_EQ(configs[k].ref_pyramid, pyramids[k]);
  }
}

}  // namespace

// The runner's order of calls, and the words of the blocks that no picture depends on.
#include "fake_unit.h"
#include "isp/extensions.h"
#include "isp/hdr_args.h"
#include "isp/unit_warp_engine.h"
#include "library_test.h"

namespace {

using words = std::vector<int32_t>;

// The locals of a test are destroyed before the fixture, so what they own has been given back by
// the time the unit's destructor looks for leftovers.
class firmware_test : public testing::Test {
 protected:
  template <class Params>
  fw_args<Params>& allocated(fw_args<Params>& args) {
    EXPECT_TRUE(args.allocate(ctx));
    return args;
  }

  // `count` words of a block from a byte offset.
  static words at(const qz_lx_fw_args& args, int offset, int count) {
    // The offset is in bytes and must be a multiple of 4.
    const int32_t* const first = reinterpret_cast<const int32_t*>(&args.header()) + offset / 4;
    return {first, first + count};
  }

  // Entry i of the replicated table at a byte offset.
  template <class Params>
  static int entry(const fw_args<Params>& args, int offset, int i) {
    // Eight entries share a group of 128 words and are read from its last eight. Entry 201 is word
    // 25 * 128 + 120 + 1 = 3321, and entry 255 is word 4095, the last of an 8192 byte table.
    return reinterpret_cast<const uint16_t*>(
        &args.tables())[offset / 2 + i / 8 * 128 + 120 + i % 8];
  }

  // The frame has an address but no pixels, so it serves only to fill arguments. Its stride is the
  // width plus 2, which tells the two apart in the expected words: 7553 and 7555, for instance.
  static device_frame frame(int width, int height, uint32_t address) {
    return {{nullptr, 0, width, height, qz_frame_format_nv12, width + 2, 0}, address};
  }

  fake_unit unit;
  qz_lx_context ctx = {&unit.api, nullptr, &unit.memory};
  test_log log;
};

TEST_F(firmware_test, runs_in_order_and_opens_an_image_once) {
  firmware<multires_params> nothing_to_build;
  auto& [slot, args] = nothing_to_build;
  allocated(args);
  const lines run = {"load_firmware",
                     "map",
                     "set_mapped_arg",
                     "map",
                     "set_mapped_arg",
                     "start_firmware",
                     "wait_for_firmware",
                     "unmap",
                     "unmap",
                     "unload_firmware"};
  EXPECT_EQ(qz_lx_run_isp_firmware(unit.api, args, qz_lx_fw_multires, slot), 0);
  // The first run has one call more, the opening of the image. Emptying `calls` also restarts the
  // count that `planned` refers to.
  EXPECT_EQ(std::exchange(unit.calls, {}).size(), 1 + run.size());
  // The unit marks a block as done and expects an unmarked one at the next wait that does its
  // work.
  args.fresh_block();
  EXPECT_EQ(qz_lx_run_isp_firmware(unit.api, args, qz_lx_fw_multires, slot), 0);
  EXPECT_EQ(std::exchange(unit.calls, {}), run);

  // Counted from 0, call 6 of `run` is the wait. The same list is expected after its failure, so
  // both blocks are still unmapped and the firmware unloaded. The used block does no harm here, as
  // a failed wait returns before reading it.
  unit.planned = {6, -5};
  EXPECT_EQ(qz_lx_run_isp_firmware(unit.api, args, qz_lx_fw_multires, slot), -5);
  EXPECT_EQ(std::exchange(unit.calls, {}), run);
  EXPECT_EQ(log.take(), lines{"[QZ_LX_FW_INIT:qz_lx_run_isp_firmware:] Failed while waiting on "
                              "firmware 0 execution."});
}

TEST_F(firmware_test, is_not_run_without_a_name) {
  firmware<mfnr_fw_params> mfnr;
  // `qz_lx_fw_count` is one past the last firmware, and is refused before the unit is called.
  EXPECT_EQ(qz_lx_start_isp_firmware(unit.api, mfnr.args, qz_lx_fw_count, mfnr.slot), -1);
  unit.api.fw_version_minor = 0;
  // With minor version 0 the firmware has no name. The unit is still asked to open it, which is
  // the single call expected below.
  EXPECT_EQ(qz_lx_start_isp_firmware(unit.api, mfnr.args, qz_lx_fw_mfnr, mfnr.slot), -1);
  EXPECT_EQ(unit.calls, lines{"open_firmware"});
  const std::string runner = "[QZ_LX_FW_INIT:qz_lx_start_isp_firmware:] ";
  EXPECT_EQ(log.take(), (lines{runner + "Execution of an unknown firmware (num = 9) requested",
                               runner + "Failed to open firmware (no name)"}));
}

TEST_F(firmware_test, of_the_warp_is_run_by_an_engine_that_makes_its_own_work_frame) {
  dice roll;
  // `before` keeps the original samples, since the engine changes `pixels` in place.
  const test_frame before(roll, 256, 128, 256), pixels = before;
  unit_frame mapped(pixels);
  ASSERT_EQ(mapped.map(unit.api), 0);
  const device_frame input = mapped.view();
  qz_lx_motion motion;
  const owned_engine engine = qz_lx_warp_create_qve(&ctx, &input, nullptr, &motion);
  // Starting before `init` is an error, not a crash.
  EXPECT_EQ(engine.process_start(), QZ_LX_ERR_INTERNAL);
  ASSERT_EQ(engine.init(), QZ_LX_ERR_NONE);
  EXPECT_EQ(engine.process(), QZ_LX_ERR_NONE);
  // With the motion left at its default nothing is loaded or started: the calls are still just the
  // four mappings.
  EXPECT_EQ(unit.calls, lines(4, "map"));

  motion.m[2] = 3;
  EXPECT_EQ(engine.process(), QZ_LX_ERR_NONE);
  // A shift of 3 makes the sample at x = 100 the one that was at x = 103.
  EXPECT_EQ(samples_of(luma_of(pixels).region(100, 50, 8, 8)),
            samples_of(luma_of(before).region(103, 50, 8, 8)));
  motion.m[2] = 11;
  // Drops the lines logged so far, so that the comparison sees only those of the refused motion.
  log.take();
  EXPECT_EQ(engine.process(), QZ_LX_ERR_INTERNAL);
  EXPECT_EQ(log.take(),
            (lines{"[QZ_LX_WARP_ENGINE_QVE:process_start:] Warping coordinates calculation failed.",
                   "[QZ_LX_WARP_ENGINE_QVE:process:] Failed to start firmware"}));
}

TEST_F(firmware_test, of_hdr_is_told_its_stripes) {
  fw_args<deghost_fw_params> deghost;
  fw_init_set_args_deghost(allocated(deghost), frame(1792, 8, 1), {});
  // The words are the number of stripes and the width of the last. 1792 is exactly 2 * 896, so the
  // last is full rather than empty; 1920 leaves 128 for a third.
  EXPECT_EQ(at(deghost, 252, 2), (words{2, 896}));
  fw_init_set_args_deghost(deghost, frame(1920, 8, 1), {});
  EXPECT_EQ(at(deghost, 252, 2), (words{3, 128}));

  fw_args<lumaproc_params> lumaproc;
  lumaproc_job job = {};
  job.inputs[0] = frame(4096, 3072, 1);
  job.levels = 11;
  fw_init_set_args_lumaproc(allocated(lumaproc), job);
  EXPECT_EQ(at(lumaproc, 28, 17), (words{4128, 3, 2, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 0, 0, 0, 0}));

  fw_args<multires_params> multires;
  const pyramid_job unmapped = {frame(8, 8, 5), nullptr, frame(8, 12, 6)};
  fw_init_set_args_multires(allocated(multires), 3, {&unmapped, 1});
  // The frames can be followed by their numbers: 8, 8, 10, 5 are width, height, stride and address
  // of the first, and 6 is the address of the last.
  EXPECT_EQ(at(multires, 12, 13), (words{1, 3, 8, 8, 10, 5, 0, 0, 0, 6, 0, 0, 0}));
  // The first table maps 201 to itself, while the second holds 0 there.
  EXPECT_TRUE(entry(multires, 0, 201) == 201 && entry(multires, 8192, 201) == 0);
}

TEST_F(firmware_test, of_the_warp_is_told_its_regions) {
  warp_nodes nodes;
  ASSERT_TRUE(nodes.allocate(&ctx, {7553, 801}));
  nodes.descr->channel_height = 34;
  // Both frames share one set of nodes but have addresses of their own.
  const frame_to_warp two[] = {{7, &nodes}, {8, &nodes}};
  fw_args<warping_params> args;
  const auto fill = [&] {
    return fw_init_set_args_warping(args, frame(7553, 801, 0), two, frame(8320, 896, 9), {320, 32});
  };
  allocated(args);
  // The arguments cannot be filled until the nodes are mapped, because the firmware is given their
  // address.
  EXPECT_FALSE(fill());
  ASSERT_EQ(fw_init_map_args_warping(&unit.api, {&nodes, 1}, nullptr), QZ_LX_ALGO_OK);
  ASSERT_TRUE(fill());
  // 3120 is 120 * 26, the two words before it.
  EXPECT_EQ(at(args, 12, 16),
            (words{2, 7553, 801, 7555, 8320, 896, 8322, 0, 120, 26, 3120, 320, 32, 0, 0, 4}));
  EXPECT_EQ(at(args, 116, 8), (words{0, 0, 2, 2, 1, 2, 1, 1}));
  // The entries lie 40 bytes apart. 121 and 27 are one more than the 120 and 26 above, and 34 is
  // the channel height set at the start.
  for (const auto [offset, value] :
       {std::array{148, 121}, {188, 27}, {228, 34}, {268, 1}, {308, 33}}) {
    EXPECT_EQ(at(args, offset, 3), (words{value, value, 0}));
  }
  // Each of the two frames adds 13 regions, 26 in all.
  EXPECT_EQ(args.block().regions(), 2 * (4 + 2 + 7));
}

TEST_F(firmware_test, of_the_merge_is_told_its_regions_and_tables) {
  mfnr_params params;
  params.mfnr_luma_filter.epsilon = 100;
  params.mfnr_chroma_filter.epsilon = 0;
  params.luma_noise_levels.level = {0, 100, 0};
  const device_frame four[] = {frame(8, 8, 1), frame(8, 8, 2), frame(8, 8, 3), frame(8, 8, 4)};
  fw_args<mfnr_fw_params> args;
  ASSERT_TRUE(
      fw_init_set_args_mfnr(allocated(args), params, four, {frame(2048, 1084, 5), frame(8, 8, 6)}));
  // The last six words are addresses. The fourth frame comes before the first three, and 6 before
  // 5, so the order differs from that of the call.
  EXPECT_EQ(at(args, 12, 24), (words{2048, 1084, 2050, 3, 0, 5726, 0, 0, 2, 0, 1, 1,
                                     0,    8,    0,    1, 1, 256,  4, 1, 2, 3, 6, 5}));
  EXPECT_EQ(args.block().regions(), 10);
  // Each case is a byte offset, an entry and its value. The table at 32768 has 128 entries in 4096
  // bytes: its entry 127 is word 15 * 128 + 127 = 2047, right before the next table at 36864.
  // These two hold reciprocals limited to 8191: 8192 / 3 gives 2731 and 16384 / 3 gives 5461.
  const int cases[][3] = {{0, 0, 0},        {0, 25, 8192},     {8192, 0, 0},     {8192, 1, 16383},
                          {16384, 0, 8191}, {16384, 10, 6706}, {24576, 0, 8191}, {24576, 1, 0},
                          {32768, 0, 8191}, {32768, 3, 2731},  {32768, 127, 65}, {36864, 2, 8191},
                          {36864, 3, 5461}, {36864, 255, 64}};
  for (const auto& [offset, i, value] : cases) EXPECT_EQ(entry(args, offset, i), value) << offset;
  // An address of 0 stands for a frame that is not mapped, and is refused.
  EXPECT_FALSE(fw_init_set_args_mfnr(args, params, four, {frame(8, 8, 5), frame(8, 8, 0)}));
}

TEST_F(firmware_test, of_the_contrast_is_told_its_regions_and_settings) {
  fw_args<sce_fw_params> args;
  ASSERT_TRUE(fw_init_set_args_sce(allocated(args), {}, frame(1921, 3938, 1),
                                   {frame(8, 8, 2), frame(384, 232, 3)}));
  EXPECT_EQ(at(args, 12, 15), (words{1921, 3938, 1923, 384, 232, 386, 0, 0, 8, 2, 0, 2, 1, 1, 1}));
  // The row ends with the addresses 3, 1 and 2 of the frames given above.
  EXPECT_EQ(at(args, 120, 9), (words{204, 20, 4096, 204, 593, 741, 3, 1, 2}));
  EXPECT_EQ(args.block().regions(), 18);
  // One entry is sampled from each of three tables, which start 8192 bytes apart.
  EXPECT_TRUE(entry(args, 0, 64) == 101 && entry(args, 8192, 5) == 2253 &&
              entry(args, 16384, 129) == 2032);
}

}  // namespace

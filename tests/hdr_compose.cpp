// What a host cannot choose for an HDR call: the workers, the configuration file, the irradiance
// map.
#include "configured.h"
#include "hdr/instance.h"
#include "hdr_call.h"

namespace {

// Composes the drawn scene under settings that come from outside the call and checks what they
// change and what they must not. The pictures have to stay the same for any number of workers, the
// timed stages must have their names and order, and a dump mask must give just its files. Tests
// copy `drawn` before they compose, because a call writes into its own pictures. dumps_of()
// reduces the files of a mask to names and sizes, which can be stated by arithmetic.
class hdr_compose : public configured {
 protected:
  // The sizes of the pictures that a call dumps, and 0 for its texts.
  std::map<std::string, uintmax_t> dumps_of(uint32_t mask) {
    const files dumped = files_dumped_by(mask, [&] {
      const hdr_host host(host_log);
      hdr_call call = drawn;
      hdr_arguments arguments = call.arguments();
      // The table is passed for every mask, though gamma.log is expected for the bit 0x2000 alone.
      const std::vector<uint16_t> gamma(1024);
      arguments.params = {gamma.data(), {}, 1024};
      EXPECT_EQ(arguments.pass_to(host), QZ_LX_ERR_NONE);
    });
    std::map<std::string, uintmax_t> sizes;
    // The length of a text is not laid down, so 0 stands for it on both sides.
    for (const auto& [name, bytes] : dumped)
      sizes[name] = name.ends_with(".log") ? 0 : bytes.size();
    return sizes;
  }

  const hdr_call drawn{scene::bracket(160, 120)};
};

TEST_F(hdr_compose, gives_the_same_bytes_for_any_workers_and_on_every_call) {
  const hdr_call large(scene::bracket(1080, 528));
  for (const int target : {QZ_LX_TARGET_HOST, QZ_LX_TARGET_REF}) {
    const hdr_host host(host_log, nullptr, target);
    is_the_same_for_any_workers([&] {
      // A fresh copy for each run, so that no run can pass on the output of the one before. The
      // host is kept, which tests repeated calls on one instance.
      hdr_call call = large;
      EXPECT_EQ(call.compose(host), QZ_LX_ERR_NONE);
      return std::pair(call.output, call.output_pv);
    });
  }
}

TEST_F(hdr_compose, times_its_stages) {
  const lines stages = stages_timed_by([&] { hdr_call(drawn).compose(hdr_host(host_log)); });
  EXPECT_EQ(stages, (lines{"qz_lx_opencl_init (00)", "qz_lx_hdr_init (00)", "Statistics (00)",
                           "InitInOut (01)", "Multires+alignment (02)", "Warping (03)",
                           "Deghosting (04)", "Lumaproc (05)", "Chromaproc (06)",
                           "compose_hdr_frame (01)", "Postview (02)", "hdr_compose (00)"}));
}

TEST_F(hdr_compose, times_and_dumps_the_stages_of_version_2) {
  const auto compose = [&] {
    hdr_call(drawn).compose(hdr_host(host_log, nullptr, QZ_LX_TARGET_REF));
  };
  EXPECT_EQ(
      stages_timed_by(compose),
      (lines{"qz_lx_opencl_init (00)", "qz_lx_hdr_init (00)", "Statistics (00)", "Init InOut (01)",
             "Multires (02)", "Multires+AlignEst (03)", "Warping+AlignEst (04)", "Warping (05)",
             "Deghosting (06)", "Luma-Processing (07)", "Chroma-Processing (08)", "Postview (01)",
             "hdr_compose (00)"}));
  // Most of these masks join several bits: 0x30 is 0x10 for the aligned inputs and 0x20 for the
  // deghosted frames. On this target 0x800 gives eight files, where the host's gives one.
  const std::pair<uint32_t, std::string> cases[] = {
      {0x3, "input_01 input_02 input_03 input_pv_01 input_pv_02 input_pv_03"},
      {0x4, "luma_pyr_01 luma_pyr_02 luma_pyr_03 luma_pyr_04"},
      {0x30, "deghost_01 deghost_02 input_aligned_01 input_aligned_02 input_aligned_03"},
      {0x700, "output_lx postview histogram"},
      {0x800,
       "lumaproc lumaproc_in_frame_01 lumaproc_in_frame_02 lumaproc_in_frame_03 "
       "lumaproc_in_pyr_01 lumaproc_in_pyr_02 lumaproc_in_pyr_03 lumaproc_out_pyr"}};
  for (const auto& [mask, names] : cases)
    EXPECT_EQ(names_of(files_dumped_by(mask, compose)), names);
}

TEST_F(hdr_compose, dumps_what_each_bit_asks_for) {
  using files = std::map<std::string, uintmax_t>;
  const auto numbered = [](std::string name, int count, std::string ending, uintmax_t size) {
    files all;
    // The names count from 1 with a fixed 0 before the digit, which holds for up to 9 files:
    // IMG_input_pv_01_40x30.ppm is the first post-view.
    for (int i = 1; i <= count; i++) all["IMG_" + name + "_0" + std::to_string(i) + ending] = size;
    return all;
  };
  // The header of a PPM takes 15 bytes for 160 x 120, "P6", "160 120" and "255" with their line
  // ends, and 13 for 40 x 30. A 4:2:0 picture has half as many chroma samples as luma, hence 180
  // rows for 120.
  constexpr int ppm = 15 + 160 * 120 * 3, small_ppm = 13 + 40 * 30 * 3, yuv = 160 * 180;
  files inputs = numbered("input", 3, "_160x120.ppm", ppm);
  inputs.merge(numbered("pyramid", 4, "_160x180_P420.yuv", 160 * 270));
  // The last mask is the complement of the others: they make 0x2f3b together, and with 0xffffd0c4
  // that covers all 32 bits. So no further bit, such as 0x4, may dump anything on this target.
  const std::pair<uint32_t, files> cases[] = {
      {0x1, inputs},
      {0x2, numbered("input_pv", 3, "_40x30.ppm", small_ppm)},
      {0x8, {{"warp_params.log", 0}}},
      {0x10, numbered("input_aligned", 3, "_160x120_P420.yuv", yuv)},
      {0x20, numbered("deghost", 2, "_160x120_P420.yuv", yuv)},
      {0x100, {{"histogram.log", 0}}},
      {0x200, {{"IMG_output_lx_160x120.ppm", ppm}}},
      {0x400, {{"IMG_Postview_40x30.ppm", small_ppm}}},
      {0x800, {{"IMG_lumaproc_160x120.pgm", 15 + 160 * 120}}},
      {0x2000, {{"gamma.log", 0}}},
      {0xffffd0c4, {}},
  };
  for (const auto& [mask, expected] : cases) {
    EXPECT_EQ(dumps_of(mask), expected) << std::hex << mask;
  }
}

TEST_F(hdr_compose, makes_an_irradiance_map_where_there_is_a_frame_for_it) {
  for (const int target : {QZ_LX_TARGET_HOST, QZ_LX_TARGET_REF}) {
    const hdr_host host(host_log, nullptr, target);
    hdr_call call = drawn;
    hdr_arguments a = call.arguments();
    const owned_frame map(qz_alloc_frame(160, 120, qz_frame_format_planar16));
    // Goes to the instance's own operation, because the arguments of qz_lx_hdr_compose() have no
    // place for a map.
    ASSERT_EQ(host.instance->ops->compose(*host.instance, a.output, a.output_pv, map.get(),
                                          std::to_array(a.inputs), std::to_array(a.input_pvs)),
              QZ_LX_ERR_NONE);
    const plane<const uint16_t> red = {static_cast<uint16_t*>(map->data), map->stride, 160, 120};
    // Has to be asked for the size that the scene was drawn in. The checks go 2 samples inwards
    // from a landmark's corner to keep off its edge.
    const scene::landmarks places = scene::landmarks_of(160, 120);
    // The sky lies far beyond the bright frame's white.
    EXPECT_GT(red[places.window.y + 2][places.window.x + 2], 2048);
    EXPECT_LT(red[places.dark_corner.y + 2][places.dark_corner.x + 2], 512);
  }
}

}  // namespace

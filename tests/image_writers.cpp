// The bytes of the files that frames and planes are written to, and how the writers fail.
#include "util/image_writers.h"

#include "library_test.h"

namespace {

using namespace std::string_literals;

// Every write to it fails.
constexpr char full_device[] = "/dev/full";

// Gives each test a folder of its own and one buffer of 60 letters, which all the frames and
// planar images made here point into. Row n of a stride of 10 starts at letter 10 * n: a, k, u, E,
// O, Y. An expected string therefore shows which bytes a writer read, and in what order.
class image_writers : public testing::Test {
 protected:
  // Rows of 10 letters.
  char letters[61] = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ01234567";
  const test_folder folder;
  // Depends on the folder declared above it, as the path below depends on this name. Members are
  // built in the order of declaration, so these three must keep theirs.
  const std::string name = folder.file("image");
  const char* const path = name.c_str();
  test_log log;

  qz_frame frame(int format, int width = 4) { return {letters, 60, width, 2, format, 10, 0}; }
  // Unlike in a frame, the chroma planes have pointers of their own, to u and to O. The third
  // plane of a yuv420 image thus starts at O, where that of a frame is worked out from the stride
  // and starts at z.
  qz_lx_planar_image image(int type) {
    return {4, 2, 10, type, 60, letters, letters + 20, letters + 40};
  }
  plane<uint8_t> bytes(int width) { return luma_of(frame(qz_frame_format_raw, width)); }
  std::string written() { return content_of(name); }
};

TEST_F(image_writers, raw_file_holds_the_visible_rows) {
  const char* const expected[] = {
      /* nv12 */ "abkluv",
      /* yuv420 */ "abkluz",
      /* yuv444 */ "abkluvEFOPYZ",
      /* raw */ "abkl",
      /* rgba32 */ "abcdefghklmnopqr",
      /* yuy2 */ "",
      /* nv12_16 */ "",
      /* yuv420_16 */ "abcdklmnuvzA",
      /* planar16 */ "",
      /* raw16 */ "abcdklmn",
      /* yuv444_16 */ "abcdklmnuvwxEFGHOPQRYZ01",
  };
  // The position in the table is the number of the format, so the rows must stay in that order. A
  // format with an empty string still returns 0 and leaves an empty file.
  for (int format = 0; format < std::ssize(expected); format++) {
    EXPECT_EQ(qz_write_to_file(frame(format, 2), path), 0);
    EXPECT_EQ(written(), expected[format]) << format;
  }
}

TEST_F(image_writers, raw_file_finds_chroma_in_frames_of_odd_strides_and_heights) {
  EXPECT_EQ(qz_write_to_file({letters, 60, 2, 4, qz_frame_format_yuv420, 9, 0}, path), 0);
  // The luma rows start at 0, 9, 18 and 27, and U follows at 36, the K. Chroma rows lie 9 / 2 = 4
  // apart, which gives O. V starts at 36 + 9 * 4 / 4 = 45, the T, and not at 36 + 2 * 4 = 44: the
  // size of a plane comes from the whole product, not from the halved stride.
  EXPECT_EQ(written(), "abjkstBCKOTX");
  EXPECT_EQ(qz_write_to_file({letters, 60, 2, 5, qz_frame_format_yuv420, 8, 0}, path), 0);
  EXPECT_EQ(written(), "abijqryzGHOSY24");
}

TEST_F(image_writers, trailer_follows_the_planes_or_stands_alone) {
  const qz_lx_runtime_params params = {1, 2.f, -2.f, 3, 4, 255, 6, nullptr, 7};
  // Six letters, then seven fields of 4 bytes, low byte first: 2.f ends in 0x40 and -2.f in 0xc0.
  // The pointer and the 7 after it do not reach the file. The suffix s keeps the zero bytes in the
  // string.
  const auto trailer = "FTRNV2\1\0\0\0\0\0\0\x40\0\0\0\xc0\3\0\0\0\4\0\0\0\xff\0\0\0\6\0\0\0"s;
  const struct {
    int format, status;
    const char* planes;
  } cases[] = {{qz_frame_format_nv12, 0, "abcdklmnuwvx"},
               {qz_frame_format_yuv420, 0, "abcdklmnuvzA"},
               {qz_frame_format_raw, -1, ""}};
  for (const auto [format, status, planes] : cases) {
    const qz_frame source = frame(format);
    EXPECT_EQ(qz_lx_write_to_file_with_ftrn(&source, path, &params), status);
    EXPECT_EQ(written(), planes + trailer);
  }
  EXPECT_EQ(log.take(),
            lines{"[QZ_LX_FRAME:qz_lx_write_to_file_with_ftrn:] A frame format isn't supported."});
}

TEST_F(image_writers, planar_image_is_tagged_or_raw_or_converted) {
  const std::pair<int, std::string> cases[] = {
      {qz_lx_planar_tagged16, "BHBY2 \4\0\2\0EHBPabcdefghklmnopqrEP"s},
      {qz_lx_planar_raw16, "abcdefghklmnopqr"},
      {qz_lx_planar_yuv420, "abcdklmnuvOP"},
      {qz_lx_planar_nv12, "abcdklmnuwvx"},
      {qz_lx_planar_gray, "abcdklmn\0\0\0\0"s},
      {qz_lx_planar_rgb, ""},
  };
  for (const auto& [type, expected] : cases) {
    // An empty expectation stands for a failure: the comparison turns into 1 for it and 0 for the
    // others.
    EXPECT_EQ(qz_lx_planar_image_write(image(type), path), expected.empty());
    EXPECT_EQ(written(), expected) << type;
  }
}

TEST_F(image_writers, pgm_holds_rows_of_any_length) {
  dice roll;
  const test_plane wide(roll, 2050, 3);
  EXPECT_EQ(qz_lx_write_to_pgm(path, wide), 0);
  const std::vector<uint8_t> samples = samples_of(wide);
  EXPECT_EQ(written(), "P5\n2050 3 255\n" + std::string(samples.begin(), samples.end()));
}

TEST_F(image_writers, samples_of_16_bits_are_rounded_or_stored_high_byte_first) {
  const uint16_t samples[] = {1000, 1016, 0x1234, 40000, 0, 24};
  const plane<const uint16_t> all = {samples, 4, 2, 3};
  const rgb_planes<const uint16_t> rgb = {all.band(0, 1), all.band(1, 2), all.band(2, 3)};
  EXPECT_EQ(qz_lx_write_to_pgm_16u(path, all, 4), 0);
  // A shift by 4 divides by 16 and rounds ties to the even number: 1000 gives 62.5 and so 0x3e,
  // 1016 gives 63.5 and so 0x40, 24 gives 1.5 and so 2. Values past 255 stay at 255.
  EXPECT_EQ(written(), "P5\n2 3 255\n\x3e\x40\xff\xff\0\2"s);
  EXPECT_EQ(qz_lx_write_to_ppm_16u_p3(path, rgb, 4), 0);
  EXPECT_EQ(written(), "P6\n2 1 255\n\x3e\xff\0\x40\xff\2"s);
  EXPECT_EQ(qz_lx_write_to_ppm_16u_p3(path, rgb, 0), 0);
  EXPECT_EQ(written(), "P6\n2 1 255\n\xff\xff\0\xff\xff\x18"s);
  EXPECT_EQ(qz_lx_write_to_ppm16_16u_p3(path, rgb), 0);
  EXPECT_EQ(written(), "P6\n2 1 65535\n\3\xe8\x12\x34\0\0\3\xf8\x9c\x40\0\x18"s);
}

TEST_F(image_writers, ppm_shows_yuv_in_colour_and_gray_as_pgm) {
  // Six luma samples, then one U and one V, so the third row has to share the chroma of the first
  // two. The same bytes serve as nv12 and as yuv420. Red is 124 + 1.402 * (182 - 128) = 199.7,
  // hence the 0xc8 below.
  uint8_t orange[] = {124, 124, 124, 124, 124, 124, 86, 182};
  std::string expected = "P6\n2 3 255\n";
  for (int pixel = 0; pixel < 6; pixel++) expected += "\xc8\x64\x32";
  for (int type : {qz_lx_planar_nv12, qz_lx_planar_yuv420}) {
    const qz_lx_planar_image source = {2, 3, 2, type, 8, orange, orange + 6, orange + 7};
    EXPECT_EQ(qz_lx_write_to_ppm(&source, path), QZ_LX_ALGO_OK);
    EXPECT_EQ(written(), expected);
    // Takes memory away until the end of this round, so the call that should succeed has to come
    // first.
    const without_memory none;
    EXPECT_EQ(qz_lx_write_to_ppm(&source, path), QZ_LX_ALGO_NO_MEMORY);
  }
  const qz_lx_planar_image gray = image(qz_lx_planar_gray), rgb = image(qz_lx_planar_rgb);
  EXPECT_EQ(qz_lx_write_to_ppm(&gray, path), QZ_LX_ALGO_OK);
  EXPECT_EQ(written(), "P5\n4 2 255\nabcdklmn");
  EXPECT_EQ(qz_lx_write_to_ppm(&rgb, path), QZ_LX_ALGO_FAILED);
  EXPECT_EQ(qz_lx_write_to_ppm(nullptr, path), QZ_LX_ALGO_BAD_ARGUMENT);
}

TEST_F(image_writers, fail_without_a_path_a_folder_or_room) {
  const std::string nowhere = folder.file("no/folder");
  const std::string pgm = "[QZ_LX_LOGGER:qz_lx_write_to_pgm:] ";
  const std::string ftrn = "[QZ_LX_FRAME:qz_lx_write_to_file_with_ftrn:] ";
  const std::pair<const char*, lines> cases[] = {
      {nullptr, {ftrn + "Bad input arguments.", pgm + "Invalid argument"}},
      {nowhere.c_str(), {ftrn + "Failed to open file.", pgm + "Couldn't open file"}},
      {full_device,
       {"[QZ_LX_FRAME:qz_write_to_file:] Failed to write to file.",
        "[QZ_LX_FRAME:qz_lx_write_nv12_frame_to_file:] Failed to write to file.",
        pgm + "Couldn't write data to PGM file"}},
  };
  const qz_frame nv12 = frame(qz_frame_format_nv12);
  const qz_lx_runtime_params params = {};
  // The complaints are listed in the order of the calls below. The writers that return 1 add none,
  // which the comparison of the whole log confirms.
  for (const auto& [bad_path, complaints] : cases) {
    EXPECT_EQ(qz_write_to_file(nv12, bad_path), -1);
    EXPECT_EQ(qz_lx_write_to_file_with_ftrn(&nv12, bad_path, &params), -1);
    EXPECT_EQ(qz_lx_planar_image_write(image(qz_lx_planar_yuv420), bad_path), 1);
    EXPECT_EQ(qz_lx_write_to_pgm(bad_path, bytes(4)), -1);
    EXPECT_EQ(qz_lx_write_to_ppm_8u_p3(bad_path, {bytes(4), bytes(4), bytes(4)}), 1);
    EXPECT_EQ(log.take(), complaints);
  }
}

TEST_F(image_writers, refuse_planes_that_cannot_be) {
  EXPECT_EQ(qz_lx_write_to_pgm(path, bytes(11)), -1);
  EXPECT_EQ(log.take(), lines{"[QZ_LX_LOGGER:qz_lx_write_to_pgm:] Invalid argument"});
  EXPECT_EQ(qz_lx_write_to_pgm_16u(path, {}, 0), 1);
  EXPECT_EQ(qz_lx_write_to_ppm_8u_p3(path, {bytes(4), {}, bytes(4)}), 1);
  // The planes are checked before the file is opened, so a refusal leaves nothing behind.
  EXPECT_FALSE(std::filesystem::exists(name));
}

}  // namespace

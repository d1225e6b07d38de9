// When dumps are written, what their files are called and what the tables hold.
#include "util/dumps.h"

#include <map>
#include <numeric>

#include "library_test.h"
#include "util/histogram.h"
#include "util/planar_image.h"
#include "util/warp_descr.h"

namespace {

using namespace std::string_literals;
using files = std::map<std::string, std::string>;

// Checks picture and table dumps by writing them into a folder with a long name and reading them
// back. A test starts a log with a frame level, calls the dump functions, then compares the files
// from written() and the messages in the log with what it expects. The pictures and the table are
// made of letters, so the expected files can be read as text. The constructor changes the numeric
// locale of the process and the destructor sets it to "C".
class dumps : public testing::Test {
 protected:
  const test_folder parent;
  // Paths of any length keep their ends.
  const std::string folder = parent.file(std::string(250, 'x'));
  std::optional<test_log> log;

  // As nv12 of 4x2, a to h are luma and ijkl are interleaved chroma, which a planar file splits
  // into ik and jl.
  char letters[13] = "abcdefghijkl";
  const qz_frame nv12 = {letters, 12, 4, 2, qz_frame_format_nv12, 4, 0};
  const qz_frame raw = {letters, 12, 4, 2, qz_frame_format_raw, 4, 0};
  const qz_frame yuy2 = {letters, 12, 2, 2, qz_frame_format_yuy2, 4, 0};
  // 388 and 392. A shift by 2 brings back 'a' and 'b', while 16-bit output shows the bytes 0x01
  // 0x84 and 0x01 0x88.
  const uint16_t table[2] = {4 * 'a', 4 * 'b'};

  // The host's language has a decimal comma, where the machine can make it.
  dumps() {
    std::filesystem::create_directory(folder);
    const std::string source = parent.file("source"), comma = parent.file("comma");
    std::ofstream(source) << "LC_NUMERIC\ndecimal_point \",\"\nthousands_sep \"\"\nEND LC_NUMERIC";
    // The result is ignored. If no locale comes of it, setlocale() below fails and leaves the
    // locale as it was, so the tests still run, with a decimal point.
    std::system(("localedef -c -i '" + source + "' '" + comma + "' 2>/dev/null").c_str());
    setenv("LOCPATH", parent.file("").c_str(), 1);
    std::setlocale(LC_NUMERIC, "comma");
  }
  ~dumps() override {
    // A dump that switches this thread's locale has to switch it back. Asking with nullptr changes
    // nothing.
    EXPECT_EQ(uselocale(nullptr), LC_GLOBAL_LOCALE);
    std::setlocale(LC_NUMERIC, "C");
  }

  void start_log(int frame_level) {
    qz_lx_log_config config;
    std::strcpy(config.dirname, folder.c_str());
    config.log_frame_level = frame_level;
    log.emplace(config);
  }

  // The files of the folder, with T for the time stamp in their names.
  files written() const {
    // The stamp is that of the current logger. A file without it makes find() return npos and
    // replace() throw, which fails the test.
    const std::string stamp = qz_lx_log_get_timestamp().text;
    files all;
    for (const auto& entry : std::filesystem::directory_iterator(folder)) {
      std::string name = entry.path().filename();
      all[name.replace(name.find(stamp), stamp.size(), 1, 'T')] = content_of(entry.path());
    }
    return all;
  }

  void dump_every_kind_of_picture(int level) {
    const plane<const uint8_t> bytes = luma_of(raw).region(0, 0, 1, 1);
    const plane<const uint16_t> words = {table, 4, 2, 1};
    const qz_lx_planar_image image = *qz_lx_planar_image_from_frame(nv12);
    qz_lx_log_qz_frame(level, {&nv12, 1}, "frame");
    qz_lx_log_yuv_frame(level, {&image, 1}, "image");
    qz_lx_log_pgm_frame_8u_p1(level, bytes, {"mask_%02d", 1});
    qz_lx_log_pgm_frame_16u_p1(level, words, 2, "weight");
    qz_lx_log_ppm_frame_8u_p3(level, {bytes, bytes, bytes}, "rgb");
    qz_lx_log_ppm_frame_16u_p3(level, {words, words, words}, 2, {"exp_%1.2f", 0.5});
    qz_lx_log_ppm16_frame_16u_p3(level, {words, words, words}, "deep");
  }
};

// Three stages share one folder: no logger, level 0 with pictures of level 1, and level 1 with
// pictures of level 2. A picture needs a level no higher than the log's, so the folder stays
// empty.
TEST_F(dumps, pictures_need_their_level_and_tables_a_logger) {
  dump_every_kind_of_picture(1);
  qz_lx_log_gamma(table);
  start_log(0);
  dump_every_kind_of_picture(1);
  qz_lx_log_ppm_frame(nv12, "input");
  EXPECT_STREQ(dump_name("input_%02d", 1).c_str(), "");
  start_log(1);
  dump_every_kind_of_picture(2);
  qz_lx_log_gamma({});
  EXPECT_EQ(written(), files{});
  EXPECT_EQ(log->take(), lines{});
}

TEST_F(dumps, pictures_are_named_by_their_size_and_kind) {
  start_log(1);
  dump_every_kind_of_picture(1);
  qz_lx_log_ppm_frame(raw, "input");
  qz_lx_log_ppm_frame(yuy2, "packed");
  // The yuy2 picture is missing here and leaves no message either. The raw one gives its 8 bytes
  // of luma, as P5.
  const files expected = {
      {"IMG_T_frame_4x2_P420.yuv", "abcdefghikjl"},
      {"IMG_T_image_4x2_P420.yuv", "abcdefghikjl"},
      {"IMG_T_mask_01_1x1.pgm", "P5\n1 1 255\na"},
      {"IMG_T_weight_2x1.pgm", "P5\n2 1 255\nab"},
      {"IMG_T_rgb_1x1.ppm", "P6\n1 1 255\naaa"},
      {"IMG_T_exp_0.50_2x1.ppm", "P6\n2 1 255\naaabbb"},
      {"IMG_T_deep_2x1.ppm", "P6\n2 1 65535\n\1\x84\1\x84\1\x84\1\x88\1\x88\1\x88"},
      {"IMG_T_input_4x2.ppm", "P5\n4 2 255\nabcdefgh"},
  };
  EXPECT_EQ(written(), expected);
  EXPECT_EQ(log->take(), lines{});
}

// A frame that cannot be converted ends its array: the third of a is yuy2, so files 01 and 02
// remain and the raw fourth is not written. An array of one, as in the test above, gets no number.
TEST_F(dumps, frames_are_numbered_up_to_one_that_cannot_be_written) {
  start_log(1);
  qz_lx_log_qz_frame(1, std::array{nv12, raw, yuy2, raw}, "a");
  qz_lx_log_qz_frame(1, std::array{raw, qz_frame{}, raw}, "b");
  qz_lx_log_qz_frame(1, {}, "c");
  const qz_lx_planar_image gray = *qz_lx_planar_image_from_frame(raw);
  qz_lx_planar_image rgb = gray;
  rgb.type = qz_lx_planar_rgb;
  qz_lx_log_yuv_frame(1, std::array{gray, rgb, gray}, "d");
  {
    // Lives for this block, so that the conversion of nv12 fails but written() below can allocate.
    // The raw frame after it is not reached.
    const without_memory none;
    qz_lx_log_qz_frame(1, std::array{nv12, raw}, "e");
  }
  // The gray image of d is filled up to 12 bytes with zeros. The s suffix keeps them, where a
  // plain literal would end at the first.
  EXPECT_EQ(written(), (files{{"IMG_T_a_4x2_P420_01.yuv", "abcdefghikjl"},
                              {"IMG_T_a_4x2_P400_02.yuv", "abcdefgh"},
                              {"IMG_T_b_4x2_P400_01.yuv", "abcdefgh"},
                              {"IMG_T_d_4x2_P400_01.yuv", "abcdefgh\0\0\0\0"s}}));
  const std::string who = "[QZ_LX_LOGGER:qz_lx_log_qz_frame:] ";
  EXPECT_EQ(log->take(),
            (lines{who + "Unsupported frame format", who + "Invalid 2. input frame (NULL pointer).",
                   who + "Invalid input frame array (NULL pointer).",
                   "[QZ_LX_LOGGER:qz_lx_log_yuv_frame:] Unsupported frame format",
                   who + "Failed to convert yuv420 frame to nv12 frame"}));
}

TEST_F(dumps, every_file_is_missed_without_the_folder) {
  start_log(1);
  std::filesystem::remove(folder);
  // A file that does not open does not end the array, unlike a frame that cannot be converted, so
  // both frames are reported.
  qz_lx_log_qz_frame(1, std::array{raw, raw}, "a");
  qz_lx_log_warp_params({});
  qz_lx_log_histogram({});
  qz_lx_log_gamma(table);
  const std::string stamp = qz_lx_log_get_timestamp().text;
  const std::string frame =
      "[QZ_LX_LOGGER:qz_lx_log_qz_frame:] Writing frame to file " + folder + "/IMG_" + stamp;
  const auto unopened = [&](const char* module, const char* kind) {
    return "["s + module + ":qz_lx_log_" + kind + ":] Failed to open file " + folder + "/" + kind +
           "_" + stamp + ".log";
  };
  EXPECT_EQ(log->take(),
            (lines{frame + "_a_4x2_P400_01.yuv failed.", frame + "_a_4x2_P400_02.yuv failed.",
                   unopened("QZ_LX_HDR", "warp_params"), unopened("QZ_LX_HDR", "histogram"),
                   unopened("QZ_LX_LOGGER", "gamma")}));
}

TEST_F(dumps, warp_parameters_list_motions_and_their_nodes) {
  start_log(0);
  const double motions[] = {1, 0, -2.5, 0, 1, 10, 1e-8, 0, 1};
  const std::string motion = R"(motion_params[0] = {
  1.00000000, 0.00000000, -2.50000000,
  0.00000000, 1.00000000, 10.00000000,
)"
                             "  0.00000001, 0.00000000, 1.00000000 \n};\n";
  qz_lx_log_warp_params(motions);
  EXPECT_EQ(written()["warp_params_T.log"], motion);

  // nodes[i] is i - 1. Rows of a table lie 128 nodes apart, whatever its width, so the second row
  // of x starts at nodes[128] = 127 and that of y at nodes[5 + 128] = 132.
  int32_t nodes[140];
  std::iota(nodes, nodes + 140, -1);
  const qz_lx_warp_descr descr = {3, 2, nodes, nodes + 5, 34, 0, 0, 0, 0, 0, 0, 0};
  // The file is written anew, not added to, so the motion stands in it once. The temporary array
  // lives until the call returns.
  qz_lx_log_warp_params(motions, std::array{&descr}.data());
  EXPECT_EQ(written()["warp_params_T.log"], motion + R"(warp_descr[0].table_width = 3
warp_descr[0].table_height = 2
warp_descr[0].channel_height = 34
warp_descr[0].x_coords = {
      -1,     0,     1,
     127,   128,   129,
};
warp_descr[0].y_coords = {
       4,     5,     6,
     132,   133,   134,
};

)");
}

// Rows of 16 rising numbers.
std::string counting(const std::string& indent, int digits, int first, int rows) {
  std::ostringstream text;
  for (int i = 0; i < 16 * rows; i++) {
    text << (i % 16 == 0 ? indent : "") << std::setw(digits) << first + i
         << (i % 16 == 15 ? ",\n" : ",");
  }
  return text.str();
}

TEST_F(dumps, histograms_and_gamma_stand_in_rows_of_16) {
  start_log(0);
  qz_lx_hist256 histograms[2];
  std::string counts;
  for (int i : {0, 1}) {
    std::iota(histograms[i].bins, histograms[i].bins + 256, 1000 + i);
    std::iota(histograms[i].lut, histograms[i].lut + 256, i);
    counts +=
        "histogram[" + std::to_string(i) + "] = {\n" + counting("  ", 8, 1000 + i, 16) + "};\n\n";
    counts += "cdf[" + std::to_string(i) + "] = {\n" + counting("  ", 4, i, 16) + "};\n\n";
  }
  qz_lx_log_histogram(histograms);

  // The 33rd value does not fit the two rows of 16 and appears only in the list below them, which
  // has one value to a line.
  uint16_t gamma[33];
  std::iota(gamma, gamma + 33, 0);
  std::string curve = "# gamma = {\n" + counting("#   ", 8, 0, 2) + "# };\n\n";
  for (int value : gamma) curve += std::to_string(value) + "\n";
  qz_lx_log_gamma(gamma);
  EXPECT_EQ(written(), (files{{"histogram_T.log", counts}, {"gamma_T.log", curve}}));
}

}  // namespace

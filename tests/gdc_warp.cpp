// The two emulations of the distortion correction, and the frame that they read.
#include "registration/gdc_warp.h"

#include <array>

#include "library_test.h"

namespace {

// Nodes whose source positions are place(column, row).
struct test_nodes : qz_lx_warp_descr {
  // The descriptor that the functions take holds bare pointers into the two vectors of this
  // object, so the nodes must outlive the call, and a copy would still point at the vectors of the
  // original. Rows lie row_entries apart whatever the number of columns, and entries past the last
  // column stay zero.
  template <class Place>
  test_nodes(int columns, int rows, Place place)
      : qz_lx_warp_descr{}, xs(rows * row_entries), ys(xs.size()) {
    table_width = columns;
    table_height = rows;
    x_coords = xs.data();
    y_coords = ys.data();
    for (int row = 0; row < rows; row++) {
      for (int column = 0; column < columns; column++) {
        const ruk_point at = place(column, row);
        xs[row * row_entries + column] = at.x;
        ys[row * row_entries + column] = at.y;
      }
    }
  }
  // The order matters: members are initialised as they are declared, and ys takes its size from
  // xs.
  std::vector<int32_t> xs, ys;
};

// Of the one line that has been logged, if any.
std::string message_in(test_log& log) {
  // What follows the first "] " is returned, without the prefix that names the function. For a
  // line without "] ", find gives npos, and npos + 2 wraps to 1, so only the first character is
  // lost.
  const lines taken = log.take();
  EXPECT_LE(taken.size(), 1u);
  return taken.empty() ? "" : taken[0].substr(taken[0].find("] ") + 2);
}

TEST(gdc_warp, border_surrounds_the_frame) {
  dice roll;
  const test_frame src(roll, 100, 60, 106, qz_frame_format_yuv420);
  owned_frame padded;
  for (gdc_border_mode mode : {gdc_border_zero, gdc_border_replicated}) {
    ASSERT_EQ(qz_frame_yuv420_copy_with_border(src, padded, mode), rukStsNoErr);
    // With 64 columns at each side of 100 and 32 rows above and below 60, 228 by 124 would do. The
    // other 28 columns and 4 rows lie at the right and the bottom, and the loops check them as
    // border too.
    ASSERT_TRUE(padded->width == 256 && padded->height == 128);
    for (int channel = 0; channel < 3; channel++) {
      const plane<uint8_t> from = planes_of(src)[channel], to = planes_of(*padded)[channel];
      // The luma border is 64 wide and 32 high, and that of both chroma planes half of it, 32 by
      // 16, so that the planes still match.
      const int top = channel == 0 ? 32 : 16, left = 2 * top;
      for (int y = -top; y < to.height - top; y++) {
        for (int x = -left; x < to.width - left; x++) {
          // Clamping gives the nearest pixel of the source, which is the place itself only inside
          // the frame. At x = -3 the column is 0, so a replicated border shows column 0 and a zero
          // border shows 0.
          const int row = std::clamp(y, 0, from.height - 1),
                    column = std::clamp(x, 0, from.width - 1);
          const bool shown = mode == gdc_border_replicated || (row == y && column == x);
          ASSERT_EQ(to[top + y][left + x], shown ? from[row][column] : 0);
        }
      }
    }
  }

  test_log log;
  // A mode beyond the two known ones is refused, and the frame that padded held from the loop is
  // given up as well.
  EXPECT_EQ(qz_frame_yuv420_copy_with_border(src, padded, gdc_border_mode(2)), -5);
  EXPECT_FALSE(padded);
  const test_frame without_chroma(roll, 1, 8, 2, qz_frame_format_yuv420);
  EXPECT_EQ(qz_frame_yuv420_copy_with_border(without_chroma, padded, gdc_border_zero),
            rukStsSizeErr);
  // This comes after both source frames, which have to be allocated before memory is denied.
  const without_memory none;
  EXPECT_EQ(qz_frame_yuv420_copy_with_border(src, padded, gdc_border_zero), -9);
  EXPECT_EQ(message_in(log), "Copy of planes failed.");
}

// The nodes lie on a skewed grid, so each pixel's position is known without them. The last blocks
// are cut by the destination, and their sources by the source.
TEST(gdc_warp, both_versions_follow_the_nodes) {
  dice roll;
  const test_plane src(roll, 130, 70);
  // With a shift of 1, a block covers 32 by 16 pixels instead of 64 by 32 and the positions are
  // halved. Twice the nodes per side then still cover the destination, and the doubled offsets (37
  // and 4 before) make the expected positions the same for both shifts.
  for (int shift : {0, 1}) {
    const auto nodes_in = [&](int sixteenth) {
      return test_nodes(3 << shift, 3 << shift, [&](int column, int row) {
        return ruk_point{sixteenth * (1050 * column + 22 * row + (37 << shift)),
                         sixteenth * (30 * column + 500 * row + (4 << shift))};
      });
    };
    // The two destinations start with different contents, so they can only agree where both
    // versions have written.
    const test_plane first(roll, 100, 50), second(roll, 100, 50);
    ASSERT_EQ(warp_block_gdc_v1(src, first, nodes_in(1), shift), 0);
    // Version 1 counts in sixteenths of a pixel and version 2 in 1024ths, hence the factor of 64
    // on the same nodes.
    ASSERT_EQ(warp_plane_gdc_v2(src, second, nodes_in(64), shift,
                                {qz_lx_scale_interp_bilinear, false, 0, nullptr}),
              0);
    EXPECT_EQ(samples_of(first), samples_of(second));
    for (int j = 0; j < first.height; j++) {
      for (int i = 0; i < first.width; i++) {
        // Positions are rounded down to sixteenths before they are split into pixel and weight.
        // For i = j = 0, x is 37, which is column 2 with a = 5, and y is 4, which is row 0 with b
        // = 4. The weights then sum to 256, and the division drops the rest.
        const int x = (1050 * i + 44 * j) / 64 + 37, a = x % 16;
        const int y = (30 * i + 1000 * j) / 64 + 4, b = y % 16;
        const uint8_t *upper = src[y / 16] + x / 16, *lower = src[y / 16 + 1] + x / 16;
        ASSERT_EQ(first[j][i], ((16 - b) * ((16 - a) * upper[0] + a * upper[1]) +
                                b * ((16 - a) * lower[0] + a * lower[1])) /
                                   256);
      }
    }
  }
}

TEST(gdc_warp, version_2_reads_the_table_of_the_caller) {
  dice roll;
  const test_plane src(roll, 67, 35), dst(roll, 64, 32);
  // Nodes 65536 and 32768 apart are 64 and 32 pixels, so every pixel moves by one, and all share
  // the fractions 5 across and 9 down. One table entry for each direction is thus enough. The
  // source has three more columns and rows than the destination, for a kernel of four by four.
  const test_nodes nodes(
      2, 2, [](int column, int row) { return ruk_point{(column << 16) + 5, (row << 15) + 9}; });
  qz_lx_gdc_coeff_table table = {};
  table[0 * 1024 + 5] = 8192;  // the last column, doubled
  table[1 * 1024 + 9] = 2048;  // the third row, halved
  ASSERT_EQ(warp_plane_gdc_v2(src, dst, nodes, 0, {qz_lx_scale_interp_bicubic, false, 0, &table}),
            0);
  // The kernel starts at the pixel itself, so its last column and third row are 3 and 2 further
  // on. The limit of 127 shows that the sum across is clipped before the one down: 200 doubles to
  // 400, is cut to 255 and halves to 127, while 100 comes back as 100.
  std::vector<uint8_t> expected = samples_of(src.region(3, 2, 64, 32));
  for (uint8_t& value : expected) value = std::min<int>(value, 127);
  EXPECT_EQ(samples_of(dst), expected);

  // Four successive levels lie in four different rows of the table: level 6 is entry 1 of row 2.
  // It holds ~6 = -7, whose low byte is 249, the inverted level. The fractions 5 and 9 play no
  // part in the lookup.
  for (int value = 0; value < 256; value++) table[value % 4 * 1024 + value / 4] = ~value;
  ASSERT_EQ(warp_plane_gdc_v2(src, dst, nodes, 0, {qz_lx_scale_interp_lookup, false, 0, &table}),
            0);
  expected = samples_of(src.region(0, 0, 64, 32));
  for (uint8_t& value : expected) value = ~value;
  EXPECT_EQ(samples_of(dst), expected);
}

TEST(gdc_warp, never_reads_outside_the_source) {
  // Not an interpolation of version 2, but a mark for the cases that go to version 1.
  constexpr int version_1 = -1;
  const struct {
    int interpolation, width, height;
    std::string message;
  } cases[] = {
      {version_1, 65, 33, ""},
      {version_1, 64, 33, "Index x of input pixel is out of range!"},
      {version_1, 65, 32, "Index y of input pixel is out of range!"},
      {0, 64, 32, ""},
      {0, 63, 32, "Index of input pixel is out of range!"},
      {1, 64, 31, "Index of input pixel is out of range!"},
      {2, 1, 1, "Index x of input pixel for is out of range!"},
      {2, 65, 32, "Index y of input pixel is out of range!"},
      {3, 66, 35, "Index x of input pixel for is out of range!"},
      {3, 67, 34, "Index y of input pixel is out of range!"},
      {4, 67, 35, "Invalid invalid interpolation type!"},
  };
  dice roll;
  test_log log;
  const test_plane dst(roll, 64, 32);
  const qz_lx_gdc_coeff_table table = {};
  for (const auto& it : cases) {
    const test_plane src(roll, it.width, it.height);
    const int pixel = it.interpolation == version_1 ? 16 : 1024;
    // The block is copied one to one, so its last pixel reads column 63 and row 31. Bilinear
    // weights also need the next column and row, even at fraction 0, hence 65 by 33. Four taps
    // need 67 by 35, and the nearest pixel just 64 by 32. If both directions fail, as with a
    // source of 1 by 1, x is reported.
    const test_nodes nodes(2, 2, [&](int column, int row) {
      return ruk_point{64 * pixel * column, 32 * pixel * row};
    });
    const int status =
        it.interpolation == version_1
            ? warp_block_gdc_v1(src, dst, nodes, 0)
            : warp_plane_gdc_v2(src, dst, nodes, 0, {it.interpolation, false, 0, &table});
    EXPECT_EQ(status, !it.message.empty());
    EXPECT_EQ(message_in(log), it.message);
    EXPECT_EQ(warp_block_gdc_v1(src, dst, nodes, 1), 0);  // too few nodes for chroma
  }

  // The positions run from column 64 down to column 1. Version 1 refuses such a block although the
  // source is 80 pixels wide.
  const test_nodes mirrored(
      2, 2, [](int column, int row) { return ruk_point{1024 - 1024 * column, 512 * row}; });
  EXPECT_EQ(warp_block_gdc_v1(test_plane(roll, 80, 40), dst, mirrored, 0), 1);
  EXPECT_EQ(message_in(log), "Index x of input pixel is out of range!");
}

TEST(gdc_warp, version_2_knows_the_limits_of_the_unit) {
  using four = std::array<double, 4>;  // in pixels: the top corners, then the bottom ones
  // For a block of 64 by 32, wide and high take one source pixel per pixel, while low packs the
  // rows into 8.
  constexpr four wide = {0, 64, 0, 64}, high = {0, 0, 32, 32}, low = {0, 0, 8, 8};
  constexpr bool by_lines = false, by_vectors = true;
  // Limits are tested by pairs just at and just beyond them. A height of 64 is 65536 units, or
  // 2048 per row, exactly two pixels; 64.03125 gives 2049, which point 2 refuses and point 1
  // accepts.
  const struct {
    four x, y;
    int interpolation;
    bool woi;
    int point;
    std::string message;  // how it begins
  } cases[] = {
      {wide, {0, 0, 64, 64}, 2, by_lines, 2, ""},
      {wide, {0, 0, 64.03125, 64}, 2, by_lines, 2, "Coordinates not allowed"},
      {wide, {0, 0, 64.03125, 64}, 2, by_lines, 1, ""},
      {wide, {0, 0, 96, 96}, 0, by_lines, 2, ""},
      {wide, {0, 66, 32, 98}, 2, by_lines, 3, "Coordinates not allowed"},
      {{0, 192.0625, 0, 192}, high, 0, by_lines, 1, "Coordinates not allowed"},
      {{0, 300, 0, 300}, high, 3, by_lines, 3, ""},
      {{0, 96, 17, 113}, high, 2, by_lines, 3, "Coordinates not allowed"},
      {wide, high, 1, by_lines, 3, "Coordinates not allowed"},
      {{0, 2047, 0, 2047}, high, 0, by_lines, 0, ""},
      {{0, 2048, 0, 2048}, high, 0, by_lines, 0, "WOI not configured"},
      {{1, 64, 0, 65}, high, 2, by_lines, 1, ""},
      {{1, 64, 0, 65}, high, 2, by_lines, 2, "X1:"},
      {{0, 64, 0, 63}, high, 2, by_lines, 3, "X0:"},
      {wide, {0, 16, 32, 48}, 0, by_lines, 0, ""},
      {wide, {16, 0, 48, 32}, 0, by_lines, 0, "Not enough lines"},
      {wide, {0, 13, 32, 45}, 0, by_lines, 7, ""},
      {wide, {0, 14, 32, 46}, 0, by_lines, 7, "Not enough lines"},
      {wide, high, 0, by_vectors, 0, "WOI not configured"},
      {{0, 62, 0, 62}, {0, 0, 30, 30}, 2, by_vectors, 0, ""},
      {{0, 63, 0, 63}, {0, 0, 30, 30}, 2, by_vectors, 0, "WOI configured to 64x32"},
      {wide, {1, 0, 8, 9}, 2, by_vectors, 2, ""},
      {wide, {1, 0, 8, 9}, 2, by_vectors, 1, "Y1:"},
      {wide, {0, 0, 8, 7}, 2, by_vectors, 3, "Y0:"},
      {{0, 64, 64, 128}, low, 0, by_vectors, 0, ""},
      {{64, 128, 0, 64}, low, 0, by_vectors, 0, "Not enough vectors"},
      {{64, 0, 0, 0}, {0, 0, 30, 30}, 0, by_vectors, 0, "Not enough vectors"},
  };
  test_log log;
  for (const auto& it : cases) {
    SCOPED_TRACE(&it - cases);
    // Away from zero, to show that only the place in the window counts.
    const test_nodes nodes(2, 2, [&](int column, int row) {
      return ruk_point{int(1024 * (96 + it.x[2 * row + column])),
                       int(1024 * (7 + it.y[2 * row + column]))};
    });
    // Source and destination are empty, so the verdict comes from the nodes alone.
    EXPECT_EQ(warp_plane_gdc_v2({}, {}, nodes, 0, {it.interpolation, it.woi, it.point, nullptr}),
              !it.message.empty());
    // An empty text begins any message, so for accepted cases it is the status above that decides.
    EXPECT_TRUE(message_in(log).starts_with(it.message));
  }
}

TEST(gdc_warp, version_2_describes_each_block) {
  test_log log({.log_level = QZ_LX_LOG_DEBUG, .print_module_name = false});
  // The steps follow from these factors: 64 / 32 = 2 and 32000 / 32 = 1000 per row, 65536 / 64 =
  // 1024 and 192 / 64 = 3 per column.
  const test_nodes nodes(2, 2, [](int column, int row) {
    return ruk_point{40000 + 65536 * column + 64 * row, 1030 + 192 * column + 32000 * row};
  });
  EXPECT_EQ(warp_plane_gdc_v2({}, {}, nodes, 0, {}), 0);
  const std::string check = "[:check_tetragon_coords_gdc_v2:] ", warp = "[:warp_plane_gdc_v2:] ";
  // The relative coordinates are those of the nodes less the corner of the window: 40000 - 32768 =
  // 7232 across and 1030 - 1024 = 6 down. The texts are compared to the character, odd spaces and
  // commas included.
  EXPECT_EQ(log.take(),
            (lines{check + "max_stepx=2 max_stepy=1000 max_deltax=1024 max_deltay=3",
                   check + "woix = 128 , woiy = 16",
                   warp + "Relative tetragon coordinates in the current block (bx, by)=(0, 0):",
                   warp + "P0.y = 6, P0.x = 7232, P1.y = 198, P1.x, = 72768 P2.y = 32006, P2.x = "
                          "7296, P3.y = 32198, P3.x = 72832",
                   warp + "Tetragon coordinates of the current block (bx, by)=(0, 0):",
                   warp + "P0.y, P0.x, P1.y, P1.x, P2.y, P2.x, P3.y, P3.x  = 1030 , 40000, 1222 , "
                          "105536, 33030 , 40064, 33222 , 105600"}));
}

}  // namespace

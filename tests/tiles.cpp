// Grids of tiles, and copies of tiles with their borders.
#include "util/tiles.h"

#include "library_test.h"

namespace {

// As vectors, a whole size or part is compared by one EXPECT_EQ, which prints the numbers on a
// mismatch.
std::vector<int> numbers(ruk_size size) { return {size.width, size.height}; }
std::vector<int> numbers(ruk_rect part) { return {part.x, part.y, part.width, part.height}; }

TEST(tiles, a_grid_covers_its_image) {
  const ruk_size image = {1920, 1080};
  EXPECT_EQ(numbers(qz_lx_roi_tile_size(image, 2, 4, 0x40000, 64)), std::vector({320, 320}));
  EXPECT_EQ(numbers(qz_lx_roi_tile_size({100, 900}, 1, 1, 0x40000, 64)), std::vector({100, 448}));

  const tile_grid grid = {image, qz_lx_roi_tile_size(image, 1, 0, 0x40000, 64)};
  // 1920 / 512 and 1080 / 512 round up to 4 columns and 3 rows. Tiles count row by row: 6 is
  // column 2 of row 1, and 11, the last, is cut to the 1920 - 1536 = 384 by 1080 - 1024 = 56
  // samples that remain.
  EXPECT_EQ(numbers(qz_lx_roi_grid_dims(image, grid.tile)), std::vector({4, 3}));
  EXPECT_EQ(grid.count(), 12);
  EXPECT_EQ(numbers(grid[6]), std::vector({1024, 512, 512, 512}));
  EXPECT_EQ(numbers(grid[11]), std::vector({1536, 1024, 384, 56}));
  // A tile without a width makes an empty grid rather than a division by zero.
  EXPECT_EQ((tile_grid{image, {0, 270}}.count()), 0);
}

// Borders are often wider than the tiles here, so that inner tiles reach beyond the image too.
TEST(tiles, a_border_shows_the_image_and_is_made_up_beyond_it) {
  dice roll;
  for (int i = 0; i < 200; i++) {
    const test_plane image(roll, roll.between(1, 40), roll.between(1, 12));
    const tile_grid grid = {image.size(), {roll.between(1, 30), roll.between(1, 8)}};
    const tile_border border = {roll.between(0, 9), ruk_border_type(i % 2), 44};
    // Tiles at the right and lower edges can be smaller than grid.tile, so this room is enough for
    // whichever tile is drawn below.
    const ruk_size room = border.around(grid.tile);
    const test_plane narrow(roll, room.width, room.height);
    const test_plane<uint16_t> wide(roll, room.width, room.height);

    const ruk_rect tile = grid[roll.between(0, grid.count() - 1)];
    const plane copy = qz_lx_get_roi(image, tile, border, narrow);
    const plane converted = qz_lx_get_convert_roi(image, tile, border, wide);
    ASSERT_EQ(numbers(copy.size()), std::vector({tile.width, tile.height}));
    // The returned plane begins at the tile's own first sample, so the border above and to the
    // left of it has negative indices.
    for (int y = -border.width; y < tile.height + border.width; y++) {
      for (int x = -border.width; x < tile.width + border.width; x++) {
        // Clamping gives the nearest sample of the image, and a coordinate that it has moved lies
        // beyond. With tile.x = 0 and x = -2 the column is 0, so the copy must show 44 or the
        // sample in column 0.
        const int column = std::clamp(tile.x + x, 0, image.width - 1);
        const int row = std::clamp(tile.y + y, 0, image.height - 1);
        const bool beyond = column != tile.x + x || row != tile.y + y;
        const int expected = beyond && border.type == ruk_border_const ? 44 : image[row][column];
        ASSERT_EQ(copy[y][x], expected);
        ASSERT_EQ(converted[y][x], expected);
      }
    }
  }
}

template <class To, class From>
int through_a_tile(From sample) {
  To result;
  qz_lx_get_convert_roi(plane{&sample, 0, 1, 1}, {0, 0, 1, 1}, {0}, plane{&result, 0, 1, 1});
  return result;
}

TEST(tiles, conversions_limit_and_extend_by_type) {
  EXPECT_EQ(through_a_tile<uint8_t>(uint16_t(40000)), 255);
  EXPECT_EQ(through_a_tile<uint8_t>(int16_t(-3)), 0);
  EXPECT_EQ(through_a_tile<int16_t>(uint8_t(200)), 200);
  EXPECT_EQ(through_a_tile<int16_t>(int8_t(-3)), -3);
  // The byte of -3 is read as 253 and then widened with zeros, so the result is not 65533.
  EXPECT_EQ(through_a_tile<uint16_t>(int8_t(-3)), 253);
  EXPECT_EQ(through_a_tile<uint16_t>(int16_t(-1)), 65535);
}

TEST(tiles, a_border_of_another_type_is_left_unfilled) {
  test_log log;
  uint8_t sample = 7;
  uint8_t scratch[9] = {};
  qz_lx_get_roi(plane{&sample, 1, 1, 1}, {0, 0, 1, 1}, {1, ruk_border_in_mem},
                plane{scratch, 3, 3, 3});
  EXPECT_EQ(samples_of(plane{scratch, 3, 3, 3}), std::vector<uint8_t>({0, 0, 0, 0, 7, 0, 0, 0, 0}));
  EXPECT_EQ(log.take(), lines{"[QZ_LX_LOGGER:qz_lx_get_roi:] Unsupported border type."});
}

}  // namespace

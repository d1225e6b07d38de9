// The tiled warps against plain interpolation, and the warps of whole frames.
#include "registration/plane_warp.h"

#include <cmath>

#include "library_test.h"
#include "registration/global_motion.h"

namespace {

// A motion of a hand-held camera. Every fourth is a shift by whole pixels, every second is affine.
qz_lx_motion shake(dice& roll, ruk_size size, int number) {
  // A random value between -most and most, in steps of a 9999th.
  const auto up_to = [&](double most) { return most * roll.between(-9999, 9999) / 9999; };
  const double x = up_to(0.03 * size.width);
  const double y = up_to(0.03 * size.height);
  if (number % 4 == 0) return {{1, 0, std::round(x), 0, 1, std::round(y), 0, 0, 1}};
  const double side = std::max(size.width, size.height);
  // Divided by the longer side, so that a turn moves the far end of a row or column by at most
  // 0.4% of the shorter side. In a plane of 1025 x 24 that is less than a tenth of a pixel.
  const double turn = up_to(0.004 * std::min(size.width, size.height) / side);
  const double zoom = 1 + up_to(0.002);
  // Zero for even numbers, which leaves the bottom row at 0, 0, 1 and the motion affine. For odd
  // ones, each of the two entries changes the divisor by up to 0.002 at the far end.
  const double tilt = number % 2 * 0.002 / side;
  return {{zoom, -turn, x, turn, zoom, y, up_to(tilt), up_to(tilt), 1}};
}

// How far a position lies inside a plane; negative outside.
double depth_in(plane<const uint8_t> src, position at) {
  // The last sample lies at width - 1, so that position has a depth of 0 and still counts as
  // inside.
  return std::min({at.x, at.y, src.width - 1 - at.x, src.height - 1 - at.y});
}

// Needs a position inside a plane of at least 2 x 2 samples. The limit of width - 2 keeps the
// right neighbour in the plane: at the last column the fraction becomes 1 and the last sample
// comes out unchanged.
double interpolated(plane<const uint8_t> src, position at) {
  const int x = std::min(int(at.x), src.width - 2);
  const int y = std::min(int(at.y), src.height - 2);
  const auto along = [&](int row) { return std::lerp(src[row][x], src[row][x + 1], at.x - x); };
  return std::lerp(along(y), along(y + 1), at.y - y);
}

constexpr double rounded_down = 1.2, rounded = 0.7;

// Holds every pixel to its source in `padded`, or to unreached(x, y) where it has none. Rounding
// decides about a position on the very edge, unless it is a whole pixel.
template <class Unreached>
void expect_warped(plane<const uint8_t> padded, ruk_point offset, plane<const uint8_t> dst,
                   const qz_lx_motion& motion, double tolerance, Unreached unreached) {
  // The motion leads from a destination pixel to its source, and the offset then shifts that into
  // the padded plane. Positions less than 0.001 from the edge are skipped unless the depth is
  // exactly 0, as with whole shifts. Pixels without a source have no tolerance: they must equal
  // unreached(x, y).
  for (int y = 0; y < dst.height; y++) {
    for (int x = 0; x < dst.width; x++) {
      const position moved = motion.map({double(x), double(y)});
      const position at = {moved.x + offset.x, moved.y + offset.y};
      const double depth = depth_in(padded, at);
      if (depth != 0 && std::abs(depth) < 1e-3) continue;
      const double expected = depth < 0 ? unreached(x, y) : interpolated(padded, at);
      ASSERT_NEAR(dst[y][x], expected, depth < 0 ? 0 : tolerance) << x << ", " << y;
    }
  }
}

// Several tiles along one side, the last of them as thin as can be; and a single tile.
constexpr ruk_size sizes[] = {{1025, 24}, {30, 1026}, {513, 40}, {70, 90}};

TEST(plane_warp, no_pixel_along_seams_and_edges_is_left_out) {
  at_every_level([](ruk_cpu_column) {
    dice roll;
    for (const ruk_size size : sizes) {
      const test_plane src(roll, size.width, size.height);
      // Four numbers in a row give each kind of motion: a whole shift, an affine one and two with
      // a tilt.
      for (int i = 0; i < 4; i++) {
        const test_plane dst(roll, size.width, size.height);
        const qz_lx_motion motion = shake(roll, size, i);
        ASSERT_EQ(qz_lx_registration_warp_tiles(src, dst, motion), rukStsNoErr);
        // Where a motion finds no source, the pixel at the same place in the source is expected.
        expect_warped(src, {0, 0}, dst, motion, rounded, [&](int x, int y) { return src[y][x]; });
      }
    }
  });
}

TEST(plane_warp, a_padded_plane_is_warped_into_one_without_borders) {
  with_both_builds([] {
    dice roll;
    for (const ruk_size size : sizes) {
      // Borders too narrow for some motions, so that pixels without a source occur.
      const ruk_point offset = {roll.between(0, 9), roll.between(0, 9)};
      const test_plane padded(roll, size.width + offset.x + 7, size.height + offset.y + 5);
      for (int i = 0; i < 4; i++) {
        test_image<uint8_t> image(roll, size.width, size.height, 12);
        const plane dst = {image.data(), image.step(), size.width, size.height};
        const qz_lx_motion motion = shake(roll, size, i);
        ASSERT_EQ(qz_lx_warp_plane_tiles(padded, offset, dst, motion), rukStsNoErr);
        // The destination has no borders, so a pixel without a source takes the padded sample at
        // its own place, moved by the offset.
        expect_warped(padded, offset, dst, motion, rounded_down,
                      [&](int x, int y) { return padded[y + offset.y][x + offset.x]; });
        EXPECT_TRUE(image.surroundings_are_untouched());
      }
    }
  });
}

TEST(plane_warp, a_source_is_looked_for_within_the_margins) {
  dice roll;
  const test_plane src(roll, 1920, 2), dst(roll, 1920, 2);
  // Column x asks for source column x - 80. The second tile starts at 512 and looks no further
  // left than 512 - 75 = 437. Columns 512 to 516 would need 432 to 436 and so keep their own
  // place, while 517 finds 437. Column 511 belongs to the first tile and gets 431.
  ASSERT_EQ(qz_lx_registration_warp_tiles(src, dst, {{1, 0, -80, 0, 1, 0, 0, 0, 1}}), rukStsNoErr);
  // 3.9% are 75 columns, so the first five of the second tile find none.
  EXPECT_EQ(samples_of(dst.region(511, 0, 7, 1)),
            std::vector<uint8_t>({src[0][431], src[0][512], src[0][513], src[0][514], src[0][515],
                                  src[0][516], src[0][437]}));
}

TEST(plane_warp, errors_of_the_kit_are_passed_on_and_its_warnings_are_not) {
  dice roll;
  const test_plane src(roll, 600, 8), dst(roll, 600, 8);
  // A shift of 5000 leaves no pixel with a source. That counts as success, and the destination
  // becomes a copy of the source.
  EXPECT_EQ(qz_lx_warp_plane_tiles(src, {0, 0}, dst, {{1, 0, 5000, 0, 1, 0, 0, 0, 1}}),
            rukStsNoErr);
  EXPECT_EQ(samples_of(dst), samples_of(src));
  EXPECT_EQ(qz_lx_warp_plane_tiles(src, {0, 0}, dst, {{1, 0, NAN, 0, 1, 0, 0, 0, 1}}),
            rukStsQuadErr);
  const without_memory none;
  EXPECT_EQ(qz_lx_registration_warp_tiles(src, dst, {}), rukStsMemAllocErr);
}

// Room for the three planes of either format.
test_frame planar_frame(dice& roll, int format) {
  // Built as a frame of 120 rows to get memory for three full planes, as 4:4:4 needs, and only
  // then declared to be 40 high. Setting the height first would leave the chroma without room.
  test_frame frame(roll, 60, 3 * 40, 66, qz_frame_format_raw);
  frame.height = 40;
  frame.format = format;
  return frame;
}

TEST(plane_warp, frames_are_warped_by_every_model) {
  dice roll;
  const qz_lx_motion projective = {{1.001, 0.002, 1.7, -0.002, 1, -1.2, 2e-5, -1e-5, 1}};
  const qz_lx_motion affine = {{1.001, 0.002, 1.7, -0.002, 1, -1.2, 0, 0, 1}};
  for (const int format : {qz_frame_format_yuv420, qz_frame_format_yuv444}) {
    for (uint32_t model = QZ_LX_ME_AFFINE; model <= QZ_LX_ME_ROTATION; model++) {
      const test_frame src = planar_frame(roll, format), dst = planar_frame(roll, format);
      ASSERT_EQ(qz_lx_warp_host(src, model, projective, dst), rukStsNoErr);
      // The call always receives the projective matrix. Models below QZ_LX_ME_PROJECTIVE must
      // ignore its bottom row, so their result is held against the affine one.
      const qz_lx_motion& motion = model < QZ_LX_ME_PROJECTIVE ? affine : projective;
      for (int channel = 0; channel < 3; channel++) {
        const bool halved = channel > 0 && format == qz_frame_format_yuv420;
        // Pixels without a source become 0, except in the halved chroma of models from
        // QZ_LX_ME_PROJECTIVE on, where they become 127. The chroma of 4:4:4 gets 0 with every
        // model.
        const int fill = halved && model >= QZ_LX_ME_PROJECTIVE ? 127 : 0;
        expect_warped(planes_of(src)[channel], {0, 0}, planes_of(dst)[channel],
                      motion.scaled(halved ? 0.5 : 1), rounded_down,
                      [&](int, int) { return fill; });
      }
    }
  }
}

TEST(plane_warp, frames_that_cannot_be_warped_are_refused) {
  dice roll;
  test_log log;
  const auto says = [&](const std::string& message) {
    EXPECT_EQ(log.take(), lines{"[QZ_LX_LOGGER:qz_lx_warp_host:] " + message});
  };
  const test_frame nv12 = planar_frame(roll, qz_frame_format_nv12);
  const test_frame src = planar_frame(roll, qz_frame_format_yuv420), dst = src;
  // Unequal formats are reported first, even though NV12 is not supported either. With NV12 on
  // both sides the second check is reached. Neither refusal writes to the destination.
  EXPECT_EQ(qz_lx_warp_host(nv12, 3, {}, dst), rukStsBadArgErr);
  says("In and out frames must have same format.");
  EXPECT_EQ(qz_lx_warp_host(nv12, 3, {}, nv12), rukStsBadArgErr);
  says("Unsupported frame format.");
  EXPECT_EQ(dst.bytes, src.bytes);

  EXPECT_EQ(qz_lx_warp_host(src, 5, {}, dst), rukStsBadArgErr);
  says("Unsupported alignment model.");
  // An unknown model is noticed only after the luma of the destination has been cleared, so this
  // refusal does change the frame. The chroma keeps its bytes.
  EXPECT_EQ(samples_of(luma_of(dst)), std::vector<uint8_t>(60 * 40));
  EXPECT_EQ(samples_of(planes_of(dst).u), samples_of(planes_of(src).u));

  const without_memory none;
  for (const uint32_t model : {QZ_LX_ME_AFFINE, QZ_LX_ME_PROJECTIVE}) {
    EXPECT_EQ(qz_lx_warp_host(src, model, {}, dst), rukStsMemAllocErr);
    says(std::string("RUK call failure ") + ruk_get_status_string(rukStsMemAllocErr));
  }
}

}  // namespace

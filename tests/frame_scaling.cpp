// Frames and planar images scaled by the kit and as the distortion correction does it.
#include "registration/frame_scaling.h"

#include "library_test.h"
#include "util/frame_convert.h"
#include "util/planar_image.h"
#include "util/resize_plane.h"

namespace {

using samples = std::vector<uint8_t>;

constexpr std::pair<qz_lx_scale_interp, ruk_interpolation> methods[] = {
    {qz_lx_scale_interp_nearest, ruk_interp_nearest},
    {qz_lx_scale_interp_bilinear, ruk_interp_linear},
    {qz_lx_scale_interp_bicubic, ruk_interp_cubic_bc},
    {qz_lx_scale_interp_super, ruk_interp_super},
    {qz_lx_scale_interp_lanczos, ruk_interp_lanczos},
};

lines error_of(const std::string& function, const std::string& message) {
  return {"[QZ_LX_WARP_ENGINE_REF:" + function + ":] " + message};
}

void expect_resized(yuv_planes<uint8_t> src, yuv_planes<uint8_t> dst, ruk_interpolation method,
                    int planes = 3) {
  dice roll;
  for (int index = 0; index < planes; index++) {
    // Starts out random, so pixels that a resize skips would show up as a difference.
    const test_plane expected(roll, dst[index].width, dst[index].height);
    // The reference is the library's own resize of one plane, so this tests the choice of planes
    // and method, not the resampling itself.
    ASSERT_EQ(qz_lx_resize_plane_8u(src[index], expected, method, ruk_border_repl), 0);
    EXPECT_EQ(samples_of(dst[index]), samples_of(expected)) << "plane " << index;
  }
}

TEST(frame_scaling, resizes_each_plane_of_a_frame) {
  dice roll;
  const test_frame nv12(roll, 45, 31, 50);
  const auto planar = [](const qz_frame& frame) {
    return qz_convert_frame(frame, qz_frame_format_yuv420);
  };
  const owned_frame yuv420 = planar(nv12);
  const owned_frame yuv444 = qz_convert_frame(*yuv420, qz_frame_format_yuv444);
  test_frame raw(roll, 45, 31, 47, qz_frame_format_raw);
  for (const auto& [interpolation, method] : methods) {
    for (const qz_frame* src : {yuv420.get(), yuv444.get(), static_cast<qz_frame*>(&raw)}) {
      const owned_frame dst(qz_alloc_frame(21, 13, src->format));
      ASSERT_EQ(qz_lx_scale_qz_frame(src, dst.get(), interpolation), 0);
      expect_resized(planes_of(*src), planes_of(*dst), method, src == &raw ? 1 : 3);
    }
    const test_frame dst(roll, 21, 13, 23);
    ASSERT_EQ(qz_lx_scale_qz_frame(&nv12, &dst, interpolation), 0);
    // The chroma pairs must come out as if each channel had been scaled alone, hence the
    // comparison of unpacked planes.
    expect_resized(planes_of(*yuv420), planes_of(*planar(dst)), method);
  }
}

TEST(frame_scaling, is_the_same_for_any_workers) {
  dice roll;
  const test_frame src(roll, 2050, 1030, 2051), blank(roll, 510, 258, 515);
  is_the_same_for_any_workers([&] {
    // A fresh copy for each run keeps the bytes between width and stride equal, as all of
    // dst.bytes is compared.
    const test_frame dst = blank;
    EXPECT_EQ(qz_lx_scale_qz_frame(&src, &dst, qz_lx_scale_interp_bilinear), 0);
    return dst.bytes;
  });
}

TEST(frame_scaling, says_why_a_frame_fails) {
  // Where a row is wrong twice, the message tells the order of the checks: format 4 with
  // interpolation 6 is blamed for the interpolation, and for the format once that is valid. Small
  // sizes make single planes fail: nv12 of size 1 has a chroma size of 1 / 2 = 0, and size 3 has
  // one chroma sample, too few for interpolation 2.
  const struct {
    int from, from_format, to, to_format, interpolation, status;
    const char *function, *message;
  } cases[] = {
      {8, 0, 4, 1, 2, -1, "qz_lx_scale_qz_frame", "Invalid input args!"},
      {8, 0, 4, 0, 1, -2, "qz_lx_scale_qz_frame", "Unknown interpolation mode."},
      {8, 4, 4, 4, 6, -2, "qz_lx_scale_qz_frame", "Unknown interpolation mode."},
      {8, 4, 4, 4, 2, 3, "qz_lx_scale_qz_frame", "Unsupported frame format."},
      {4, 3, 8, 3, 4, 1, "qz_lx_scale_qz_frame", "Failed to scale plane."},
      {3, 1, 8, 1, 2, 1, "qz_lx_scale_qz_frame", "Failed to scale plane."},
      {4, 0, 8, 0, 4, -1, "scale_nv12_frame", "Failed to scale Y plane."},
      {1, 0, 8, 0, 0, -1, "scale_nv12_frame", "Failed to allocate chroma plane."},
      {8, 0, 1, 0, 0, -1, "scale_nv12_frame", "Failed to allocate output chroma plane."},
      {3, 0, 8, 0, 2, 1, "scale_nv12_frame", "Failed to U scale plane."},
  };
  test_log log;
  for (const auto& it : cases) {
    const owned_frame src(qz_alloc_frame(it.from, it.from, it.from_format));
    const owned_frame dst(qz_alloc_frame(it.to, it.to, it.to_format));
    // The sign of the status tells little: for nv12 a failed resize gives -1 for luma but 1 for U.
    EXPECT_EQ(qz_lx_scale_qz_frame(src.get(), dst.get(), it.interpolation), it.status);
    EXPECT_EQ(log.take(), error_of(it.function, it.message));
  }
  EXPECT_NE(qz_lx_scale_qz_frame(nullptr, nullptr, 0), 0);
}

TEST(frame_scaling, resizes_each_plane_of_an_image) {
  dice roll;
  for (int type : {qz_lx_planar_yuv444, qz_lx_planar_yuv420, qz_lx_planar_rgb}) {
    for (const auto& [interpolation, method] : methods) {
      test_planar src(roll, {45, 31}, type), dst(roll, {21, 13}, type);
      ASSERT_EQ(qz_lx_scale_frame(&src, &dst, interpolation, 0), 0);
      expect_resized(planes_of(src), planes_of(dst), method);
    }
  }
}

TEST(frame_scaling, says_why_an_image_is_refused_and_leaves_it_alone) {
  // Model 0 leads to one scaler, 1 and 2 to the other, and 3 is refused before either. Formats are
  // compared before the interpolation is looked at: the row with types 4 and 3 also has the
  // interpolation 1 that the next row is refused for.
  const struct {
    int from_type, to_type, to_width, interpolation, model;
    const char *function, *message;
  } cases[] = {
      {4, 4, 4, 2, 3, "qz_lx_scale_frame", "Invalid gdc model value!"},
      {4, 3, 4, 1, 0, "scale_frame_ruk", "Formats of input and output frame differs!"},
      {5, 5, 4, 1, 0, "scale_frame_ruk", "Invalid interpolation type!"},
      {5, 5, 4, 2, 0, "scale_frame_ruk", "Frame format for scaling unsupported!"},
      {3, 3, 9, 4, 0, "scale_frame_ruk", "Scale plane failed for plane 0!"},
      {4, 5, 4, 2, 1, "scale_frame_gdc", "Formats of input and output frame differs!"},
      {3, 3, 4, 2, 2, "scale_frame_gdc", "Frame format for gdc scaling unsupported!"},
      {4, 4, 1, 2, 2, "scale_frame_gdc", "Invalid input args!"},
      {4, 4, 4, 1, 1, "get_scaled_pixel_gdc", "Invalid interpolation type for gdc!"},
      {4, 4, 4, 4, 2, "get_scaled_pixel_gdc", "Invalid interpolation type for gdc!"},
  };
  dice roll;
  test_log log;
  for (const auto& it : cases) {
    test_planar src(roll, {8, 8}, it.from_type), dst(roll, {it.to_width, 4}, it.to_type);
    const auto before = dst.bytes;
    EXPECT_EQ(qz_lx_scale_frame(&src, &dst, it.interpolation, it.model), 1);
    EXPECT_EQ(log.take(), error_of(it.function, it.message));
    // Each of these refusals must come before the first write to the output.
    EXPECT_EQ(dst.bytes, before);
  }
}

TEST(frame_scaling, refuses_broken_records_and_fails_without_memory) {
  dice roll;
  test_log log;
  test_planar image(roll, {8, 8}, qz_lx_planar_yuv420);
  // Copies of the record only: they point at the planes of image, and each gets one broken field,
  // a stride below the width of 8, a negative one or a missing plane.
  qz_lx_planar_image narrow = image, reversed = image, lacking = image;
  narrow.stride = 7;
  reversed.stride = -8;
  lacking.plane2 = nullptr;
  for (int model = 0; model <= 2; model++) {
    test_planar other(roll, {4, 4}, image.type);
    for (qz_lx_planar_image* broken :
         {&narrow, &reversed, &lacking, (qz_lx_planar_image*)nullptr}) {
      EXPECT_EQ(qz_lx_scale_frame(broken, &other, qz_lx_scale_interp_nearest, model), 1);
      EXPECT_EQ(qz_lx_scale_frame(&other, broken, qz_lx_scale_interp_nearest, model), 1);
      EXPECT_EQ(log.take().size(), 2u);
    }
    // Lives until the end of the round, so the next output image is made with memory again. Both
    // images are valid here, so the single message comes from the failed allocation.
    const without_memory none;
    EXPECT_EQ(qz_lx_scale_frame(&image, &other, qz_lx_scale_interp_nearest, model), 1);
    EXPECT_EQ(log.take().size(), 1u);
  }
}

// The address sanitizer is the judge.
TEST(frame_scaling, stays_inside_small_images) {
  dice roll;
  for (int round = 0; round < 6000; round++) {
    const int type = roll.between(qz_lx_planar_yuv444, qz_lx_planar_nv12);
    test_planar src(roll, {roll.between(1, 14), roll.between(1, 14)}, type);
    test_planar dst(roll, {roll.between(1, 14), roll.between(1, 14)}, type);
    const int interpolation = roll.between(0, 5);
    const int model = roll.between(0, 2);
    // Refused combinations are welcome too, so the status is ignored and only the memory accesses
    // count.
    with_both_builds([&] { qz_lx_scale_frame(&src, &dst, interpolation, model); });
  }
}

TEST(frame_scaling, traces_its_calls) {
  dice roll;
  // Without the module name nothing stands before the first colon. The numbers are compared as
  // text, so a change of what the library logs there breaks this test.
  test_log log({.log_level = QZ_LX_LOG_TRACE, .print_module_name = false, .print_line = true});
  test_planar src(roll, {8, 8}, qz_lx_planar_yuv420), dst(roll, {4, 4}, src.type);
  qz_lx_scale_frame(&src, &dst, qz_lx_scale_interp_nearest, 0);
  EXPECT_EQ(log.take(), (lines{"[:qz_lx_scale_frame:3132] { qz_lx_scale_frame",
                               "[:scale_frame_ruk:3041] { scale_frame_ruk",
                               "[:scale_frame_ruk:3124]   scale_frame_ruk : 3124 }",
                               "[:qz_lx_scale_frame:3149]   qz_lx_scale_frame : 3149 }"}));
}

// As the distortion correction --------------------------------------------------------------------

// The sample at (x, y) / unit by the formulas, in real numbers where they are exact.
int gdc_sample(plane<uint8_t> src, int x, int y, int unit, int interpolation) {
  // Only the far edges need a limit, as positions start at 0 and grow; beyond them the last row or
  // column repeats.
  const auto at = [&](int down, int right) {
    return src[std::min(y / unit + down, src.height - 1)]
              [std::min(x / unit + right, src.width - 1)];
  };
  if (interpolation <= qz_lx_scale_interp_lookup) return at(0, 0);
  if (interpolation == qz_lx_scale_interp_bilinear) {
    // The fraction is cut to sixteenths: x = 126 with unit 64 is pixel 1 and 62 * 16 / 64 = 15
    // sixteenths. Such fractions are exact in a double, and the return drops what is behind the
    // point.
    const double a = x % unit * 16 / unit / 16.0, b = y % unit * 16 / unit / 16.0;
    return std::lerp(std::lerp(at(0, 0), at(0, 1), a), std::lerp(at(1, 0), at(1, 1), a), b);
  }
  const auto spline = [&](int position, int p0, int p1, int p2, int p3) {
    const float t = float(position % unit) / unit, t2 = t * t, t3 = t2 * t;
    const int one = 4 * unit;
    // The weights are whole parts of 4 * unit, each cut toward zero. For t = 0.5 and unit 64 they
    // are 144, 144 and -16 of 256, and p0 gets the remaining -16, so the sum is exact and flat
    // areas keep their value.
    const int w1 = one * (1.5f * t3 - 2.5f * t2 + 1);
    const int w2 = one * (-1.5f * t3 + 2 * t2 + 0.5f * t);
    const int w3 = one * (0.5f * t3 - 0.5f * t2);
    return std::clamp(((one - w1 - w2 - w3) * p0 + w1 * p1 + w2 * p2 + w3 * p3) / one, 0, 255);
  };
  const auto row = [&](int i) { return spline(x, at(i, 0), at(i, 1), at(i, 2), at(i, 3)); };
  // Rows come first, each cut to a whole value from 0 to 255 before the column is formed; the
  // other order could round differently.
  return spline(y, row(0), row(1), row(2), row(3));
}

TEST(gdc_scale, samples_in_equal_steps) {
  // A step is (source - 1) * unit / result, rounded down, with an odd luma source counted as one
  // less. From 64 to 32 it is 63 * 64 / 32 = 126, and from 17 to 10 it is 15 * 1024 / 10 = 1536. A
  // chroma source of one sample gives a step of 0.
  const struct {
    int model, unit;
    ruk_size from, to;
    ruk_point luma_step, chroma_step;
  } cases[] = {
      {1, 64, {64, 32}, {32, 16}, {126, 124}, {124, 120}},
      {1, 64, {2, 3}, {5, 2}, {12, 32}, {0, 0}},
      {2, 1024, {17, 9}, {10, 23}, {1536, 311}, {1433, 279}},
  };
  dice roll;
  for (const auto& it : cases) {
    for (int type : {qz_lx_planar_yuv420, qz_lx_planar_nv12}) {
      for (int interpolation = 0; interpolation <= qz_lx_scale_interp_bicubic; interpolation++) {
        // Model 1 refuses this method, while model 2 takes it and must give the nearest sample.
        if (interpolation == qz_lx_scale_interp_lookup && it.model == 1) continue;
        test_planar src(roll, it.from, type), dst(roll, it.to, type);
        ASSERT_EQ(qz_lx_scale_frame(&src, &dst, interpolation, it.model), 0);
        // Both types are compared as yuv420, whose chroma planes can be read singly.
        const owned_planar_image from = qz_lx_planar_image_clone(src, qz_lx_planar_yuv420);
        const owned_planar_image to = qz_lx_planar_image_clone(dst, qz_lx_planar_yuv420);
        for (int index = 0; index < 3; index++) {
          const ruk_point step = index == 0 ? it.luma_step : it.chroma_step;
          const plane<uint8_t> result = plane_of(*to, index);
          samples expected;
          for (int y = 0; y < result.height; y++) {
            for (int x = 0; x < result.width; x++) {
              expected.push_back(gdc_sample(plane_of(*from, index), x * step.x, y * step.y, it.unit,
                                            interpolation));
            }
          }
          EXPECT_EQ(samples_of(result), expected) << it.model << " " << interpolation;
        }
      }
    }
  }
}

}  // namespace

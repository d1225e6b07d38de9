// The two blends of the reference target, against plain statements of their arithmetic.
#include <cmath>
#include <set>

#include "hdr/chroma_blend.h"
#include "hdr/chroma_blend_ref.h"
#include "hdr/luma_blend_ref.h"
#include "library_test.h"
#include "registration/gaussian_pyramid.h"
#include "registration/laplacian_pyramid.h"
#include "util/color_planes.h"
#include "util/plane_ops.h"

namespace {

// Checks the reference target's luma and chroma blends byte for byte against plain versions that
// share its integer steps. Both bursts start from random_burst, whose frames are noise and whose
// `blank` is copied for each output, so that bytes which a blend must not touch are compared as
// well. failures_of() drives either blend through its failing allocations and collects what is
// logged. The plain versions round with shifted(), which takes halves to the even neighbour under
// the default rounding mode: 3 shifted by 1 gives 2, and so does 5.
int shifted(int64_t value, int shift) { return int(std::nearbyint(std::ldexp(value, -shift))); }

test_frame planar(dice& roll, ruk_size size) {
  // The width is rounded up to even before an even padding is added, so half a stride is a whole
  // number: a width of 35 gives strides from 36 to 54.
  const int stride = (size.width + 1) / 2 * 2 + 2 * roll.between(0, 9);
  return {roll, size.width, size.height, stride, qz_frame_format_yuv420};
}

// Three frames of noise, each with its own stride, and an output before it is written.
struct random_burst {
  explicit random_burst(ruk_size size) : size(size) {}

  ruk_size size;
  // Members are initialised in the order of their declaration. The dice must come before the
  // frames that they fill, and a, b and c before the array made from them.
  dice roll;
  test_frame a = planar(roll, size), b = planar(roll, size), c = planar(roll, size);
  std::array<qz_frame, 3> frames = {a, b, c};
  const test_frame blank = planar(roll, size);
};

// Fails each allocation of blend(output) in turn. Returns the statuses and lines that this gave.
template <class Blend>
std::set<std::string> failures_of(const test_frame& blank, Blend blend) {
  test_log log;
  std::set<std::string> failures;
  for (int index = 0;; index++) {
    // The copy is made before the failure is armed, so that copying cannot be what fails.
    const test_frame output = blank;
    const failing_allocation failure(index);
    const int status = blend(output);
    // The first round without a failure has reached the end of the allocations. It returns before
    // the check below, as a blend that succeeds does change the output.
    if (!failure.happened()) return failures;
    EXPECT_TRUE(output.bytes == blank.bytes);
    for (const std::string& line : log.take()) {
      if (line.find("PYRAMID") != line.npos) continue;
      // Keeps what follows the first colon, behind the status. A line without a colon stays whole,
      // because npos + 1 is 0. The set drops repetitions, so it does not matter how many
      // allocations fail in the same way.
      failures.insert(std::to_string(status) + " " + line.substr(line.find(':') + 1));
    }
  }
}

// Luma --------------------------------------------------------------------------------------------

struct luma_burst : random_burst {
  luma_burst(ruk_size size, int levels, int kernel = 5)
      : random_burst(size), levels(levels), kernel(kernel) {
    qz_lx_weights_init(tables, 3, {.shadows_knee_high = 200});
  }

  int blend(const qz_frame& output) const {
    // The 2 and the 7 come back in blend_plainly() as the number of sharpened levels and the
    // addition to 16.
    return qz_lx_luma_blend(frames, levels, kernel, 2, 7, tables, output);
  }

  // Level by level, and in integers.
  void blend_plainly(const qz_frame& output) const {
    const pyramid_layout layout = pyramid_kernel(kernel).layout;
    owned_frame lumas[3], details[3];
    for (int i = 0; i < 3; i++) {
      lumas[i] = alloc_pyramid_frame(size, levels, layout);
      details[i] = alloc_pyramid_frame(size, levels, layout, qz_frame_format_raw16);
      qz_lx_build_gaussian_pyramid(frames[i], levels, kernel, 0, *lumas[i]);
      qz_lx_build_laplacian_pyramid(frames[i], levels, kernel, *details[i]);
    }
    for (int k = 0; k < levels; k++) {
      const ruk_rect place = pyramid_place(size, k, layout);
      const auto luma = [&](int i) { return luma_of(*lumas[i]).region(place); };
      const auto detail = [&](int i) {
        return pyramid_base<int16_t>(*details[i], size).region(place);
      };
      const auto mix = [&](int g0, int g1, int d0, int d1, int d2) {
        const int dark = tables.tables[0][g0], raw = tables.tables[1][g1];
        // Weights count in 8192ths. The dark frame takes its share first, the middle one gets its
        // own share of the rest, and raw ^ 8191 is 8191 - raw for the bright one. With dark = 0
        // and raw = 8191 the middle weight is 8190 and the bright one 0, so a middle detail of 100
        // comes out as 100.
        const int sum = d0 * dark + d1 * shifted(raw * (8191 - dark), 13) + d2 * (raw ^ 8191);
        // Sharpening multiplies by 23 / 16, which makes 144 of 100. The top level is left out,
        // since it holds no detail but the coarse picture itself: one level means no sharpening,
        // and two levels mean that only level 0 has it.
        return shifted(shifted(sum, 13) * (k < std::min(2, levels - 1) ? 16 + 7 : 16), 4);
      };
      // The middle frame's details are overwritten with the mix. That works because a sample
      // depends on nothing but the samples at its own place.
      transform_plane(detail(1), mix, luma(0), luma(1), detail(0), detail(1), detail(2));
    }
    qz_lx_reconstruct_laplacian_pyramid(*details[1], levels, kernel, output);
  }

  int levels, kernel;
  qz_lx_luma_weights tables;
};

TEST(luma_blend_ref, weighs_every_sample_of_every_level) {
  const struct {
    ruk_size size;
    int levels, kernel;
  } cases[] = {{{2, 2}, 1, 5},   {{3, 3}, 1, 5},   {{5, 7}, 2, 5},
               {{37, 19}, 4, 5}, {{70, 33}, 5, 3}, {{401, 131}, 7, 5}};
  for (const auto [size, levels, kernel] : cases) {
    SCOPED_TRACE(size.width);
    const luma_burst burst(size, levels, kernel);
    // Expected and made output start from the same bytes, so the comparison also covers the
    // padding between the rows.
    const test_frame expected = burst.blank;
    burst.blend_plainly(expected);
    const auto blended = [&] {
      const test_frame output = burst.blank;
      EXPECT_EQ(burst.blend(output), 0);
      return output.bytes;
    };
    with_both_builds([&] { EXPECT_TRUE(blended() == expected.bytes); });
    is_the_same_for_any_workers(blended);
  }
}

TEST(luma_blend_ref, a_failure_leaves_the_output_alone) {
  luma_burst burst({20, 10}, 2);
  const auto blend = [&](const qz_frame& output) { return burst.blend(output); };
  EXPECT_EQ(failures_of(burst.blank, blend),
            (std::set<std::string>{
                "-9 qz_lx_weights_compute:] Allocation failed.",
                "-9 qz_lx_luma_blend:] Allocation failed.",
                "-9 qz_lx_luma_blend:] Building Laplacian pyramid failed.",
                "-4 qz_lx_luma_blend:] Building Laplacian pyramid failed.",
                "-4 weight_blending_ruk:] Out of memory",
                "-4 qz_lx_luma_blend:] Weighted blending failed.",
                "-9 qz_lx_luma_blend:] Laplacian pyramid reconstruction failed.",
                "-4 qz_lx_luma_blend:] Laplacian pyramid reconstruction failed.",
            }));
  // A picture of 20 x 10 takes 2 levels, as above, but not 4.
  EXPECT_EQ(luma_burst({20, 10}, 4).blend(burst.blank), rukStsBadArgErr);
  // Changes the record alone. The frame now disagrees with the others in its height.
  burst.frames[2].height--;
  EXPECT_EQ(burst.blend(burst.blank), rukStsBadArgErr);
}

TEST(luma_blend_ref, dumps_the_weights_of_whole_pyramids) {
  // The dumped weights have 14 rows, the 9 of the picture and 5 more for the smaller levels.
  const luma_burst burst({20, 9}, 3);
  EXPECT_EQ(names_dumped_by(3, [&] { burst.blend(burst.blank); }),
            (std::set<std::string>{"luma_weight_0_20x14.pgm", "luma_weight_1_20x14.pgm",
                                   "luma_weight_2_20x14.pgm", "reconstructed_pyramid_20x5.pgm"}));
}

// Chroma ------------------------------------------------------------------------------------------

constexpr qz_lx_chroma_segment segments[] = {{234, 255, 50, 250, -205, 4},
                                             {80, 255, 0, 112, -255, 5}};
const tone_luts bt709 = {qz_lx_lut_gamma_bt709(), qz_lx_lut_inverse_gamma_bt709()};

// Over the luma that `output` has, and on the whole picture at once.
void blend_plainly(std::span<const qz_frame> frames, const qz_frame& output,
                   const tone_luts& tone) {
  // This is a view of the output, not a copy. The luma is needed for every frame, so the output
  // may be written only after the last one.
  const plane<uint8_t> luma = luma_of(output);
  const std::array reciprocal = qz_lx_hdr_reciprocal_lut();
  const owned_rgb_planes<uint8_t> codes(luma.size());
  std::vector<std::array<int, 3>> mix(luma.width * luma.height);
  for (size_t k = 0; k < frames.size(); k++) {
    qz_lx_yuv420_to_rgb(planes_of(frames[k]), codes);
    const weight_table shares = k > 0 ? ramp_weights(segments[k - 1]) : weight_table{};
    for (size_t i = 0; i < mix.size(); i++) {
      const int x = i % luma.width, y = i / luma.width;
      const auto linear = [&](int c) { return tone.inverse[codes[c][y][x]]; };
      // The factors add up to 8192, so a grey keeps its value.
      const int own = shifted(1742 * linear(0) + 5859 * linear(1) + 591 * linear(2), 13);
      const int gain = shifted(tone.inverse[luma[y][x]] * reciprocal[own], 11);
      // Together with the 11 of the gain, the products are shifted by 14 for an `own` of up to 2
      // and by 18 above 16.
      const int shift = own <= 2 ? 3 : own <= 4 ? 4 : own <= 8 ? 5 : own <= 16 ? 6 : 7;
      // The first frame has the full share of 256 and thereby sets the mix. Later ones go by their
      // brightest channel.
      const int share =
          k > 0 ? shares[std::max({codes.r[y][x], codes.g[y][x], codes.b[y][x]})] : 256;
      for (int c = 0; c < 3; c++) {
        const int value = std::min(shifted(gain * linear(c), shift), 1023);
        // Both products are rounded on their own, as a single rounding of the difference could be
        // off by one. A share of 128 takes a mix of 200 and a value of 1000 to 200 + 500 - 100 =
        // 600.
        mix[i][c] += shifted(share * value, 8) - shifted(share * mix[i][c], 8);
        // Writing into the codes is possible here because the gain and the share are already known
        // and linear(c) has been read. What the last frame leaves is the finished picture.
        codes[c][y][x] = uint8_t(tone.forward[std::min(mix[i][c], 1023)]);
      }
    }
  }
  qz_lx_rgb_to_yuv420(codes, planes_of(output));
}

TEST(chroma_blend_ref, brings_colours_to_the_fused_luma_and_mixes_them) {
  uint16_t steep[1024];
  for (int i = 0; i < 1024; i++) steep[i] = uint16_t(std::sqrt(i * 66.0));  // ends above 255
  const struct {
    ruk_size size;
    size_t count;
  } cases[] = {{{2, 2}, 3}, {{3, 3}, 2}, {{34, 5}, 1}, {{1081, 61}, 3}, {{16390, 4}, 2}};
  for (const auto [size, count] : cases) {
    SCOPED_TRACE(size.width);
    const random_burst burst(size);
    const std::span frames(burst.frames.data(), count);
    const tone_luts tone = count == 2 ? build_tone_luts(steep, 1024, {"", ""}) : bt709;
    const test_frame expected = burst.blank;
    blend_plainly(frames, expected, tone);
    const auto blended = [&] {
      const test_frame output = burst.blank;
      // The fused luma is read from the very frame that is written, so the blend has to work in
      // place.
      EXPECT_EQ(qz_lx_chroma_blend(frames, luma_of(output), output, segments, tone), 0);
      return output.bytes;
    };
    EXPECT_TRUE(blended() == expected.bytes);
    is_the_same_for_any_workers(blended);
  }
}

TEST(chroma_blend_ref, in_the_arithmetic_of_the_processor_an_odd_edge_has_the_fused_luma) {
  const random_burst burst({35, 7});
  const plane<uint8_t> luma = luma_of(burst.a);
  const test_frame output = burst.blank, expected = burst.blank;
  // A picture of 35 x 7 has a last column and row outside the 2 x 2 blocks. They are expected to
  // show the fused luma, so it is laid down before the host's blend.
  copy_plane(luma, luma_of(expected));
  qz_lx_chroma_blend_host(burst.frames, luma, expected, segments, bt709.forward);
  EXPECT_EQ(qz_lx_chroma_blend(burst.frames, luma, output, segments, bt709, chroma_mode::processor),
            0);
  EXPECT_EQ(output.bytes, expected.bytes);
}

TEST(chroma_blend_ref, a_failure_leaves_the_output_alone) {
  random_burst burst({20, 10});
  const auto blend = [&](const qz_frame& output) {
    return qz_lx_chroma_blend(burst.frames, luma_of(output), output, segments, bt709);
  };
  const std::string kit_line = "-9 qz_lx_chroma_blend:] RUK call failure ";
  EXPECT_EQ(failures_of(burst.blank, blend),
            (std::set<std::string>{"-9 chroma_blend:] Allocation failed.",
                                   kit_line + ruk_get_status_string(rukStsMemAllocErr)}));
  // A picture one row high and a frame in another format are refused, with different statuses.
  EXPECT_EQ(blend(planar(burst.roll, {20, 1})), rukStsErr);
  burst.frames[2].format = qz_frame_format_nv12;
  EXPECT_EQ(blend(burst.blank), -1);
}

TEST(chroma_blend_ref, dumps_show_the_whole_picture) {
  const random_burst burst({16390, 4});
  const std::span frames(burst.frames.data(), 2);
  const auto blend = [&] {
    qz_lx_chroma_blend(frames, luma_of(burst.c), burst.blank, segments, bt709);
  };
  // The mask and the blend are numbered 1 only, since the first of the two frames has nothing to
  // be mixed with.
  EXPECT_EQ(names_dumped_by(2, blend),
            (std::set<std::string>{"lin_RGB_frm0_16390x4.ppm", "lin_RGB_frm1_16390x4.ppm",
                                   "norm_RGB_frm0_16390x4.ppm", "norm_RGB_frm1_16390x4.ppm",
                                   "chroma_mask_1_16390x4.pgm", "blend_RGB_1_16390x4.ppm",
                                   "gamma_RGB_16390x4.ppm"}));
}

}  // namespace

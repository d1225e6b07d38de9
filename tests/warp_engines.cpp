// The nodes of a warp, and the two engines that stand on them.
#include <cmath>

#include "library_test.h"
#include "registration/fallback_engine.h"
#include "registration/warp_coords.h"
#include "registration/warp_engine.h"

namespace {

constexpr qz_lx_context context = {};
constexpr qz_lx_warp_config blended = {2, 3, 4};
constexpr qz_lx_warp_config repeated = {0, 3, 4};

// The matrix is row-major and leads from an output position to its source: shift(-20, 8) makes
// output pixel (160, 40) come from input pixel (140, 48).
qz_lx_motion shift(double x, double y) { return {{1, 0, x, 0, 1, y, 0, 0, 1}}; }

std::string line(const std::string& function, const std::string& message) {
  return "[QZ_LX_WARP_ENGINE_REF:" + function + ":] " + message;
}

// Nodes -------------------------------------------------------------------------------------------

// Null for a motion that is refused.
owned_warp_descr nodes_of(ruk_size size, const qz_lx_motion& motion, uint32_t variant = 0) {
  owned_warp_descr descr = qz_lx_warp_descr_alloc(&context, size.width, size.height, 5);
  // The margins come from the same size as the descriptor, which the calculation requires; a size
  // that differs from the descriptor's is refused.
  const warp_margins margins = qz_lx_warp_margins(size.width, size.height);
  if (qz_lx_calc_warp_coords(*descr, size, margins, motion, variant) != 0) return nullptr;
  return descr;
}

// A shear within the margins of 128 x 1080, by which a cell spans 32 + rows.
qz_lx_motion slope(double rows) { return {{1, 0, 0, rows / 64, 1, -rows, 0, 0, 1}}; }

TEST(warp_coords, are_the_sources_of_the_nodes_and_the_bands_left_uncovered) {
  const owned_warp_descr still = nodes_of({1920, 1080}, {}, 2);
  ASSERT_TRUE(still);
  // The first node has its source at (128, 64), the offset at which the frame's origin lies.
  // Variant 2 counts in 1/1024 pixel, so 128 * 1024 = 131072 and 64 * 1024 = 65536, whereas the
  // cases below use variant 0, which counts in 1/16.
  EXPECT_TRUE(still->x_coords[0] == 131072 && still->y_coords[0] == 65536);
  // Cells are 32 rows high, and 1080 / 32 = 33.75 is rounded up to 34, which needs 35 rows of
  // nodes.
  EXPECT_EQ(still->channel_height, 34);

  const struct {
    qz_lx_motion motion;
    // In the order top, bottom, left, right. Without motion each band is 10; a source above the
    // frame (y shift of -20.5) widens the top band, one beyond its right edge the right band.
    std::array<int, 4> extents;
    int last_x, last_y;
  } cases[] = {{{}, {10, 10, 10, 10}, 2048 * 16, 1152 * 16},
               {shift(1 / 32.0, -20.5), {32, 10, 10, 14}, 2048 * 16 + 1, 1152 * 16 - 328},
               {shift(-3.5, 20.5), {10, 32, 16, 10}, 2048 * 16 - 56, 1152 * 16 + 328},
               {{{1, 0, 0, 0, 1, 0, -1e-5, 0, 1}}, {10, 36, 10, 54}, 33369, 18773},
               {{{1, 0.01, 0, 0, 1, 0, 0, 0, 1}}, {10, 10, 10, 22}, 32942, 18432}};
  for (const auto& [motion, extents, last_x, last_y] : cases) {
    const owned_warp_descr it = nodes_of({1920, 1080}, motion);
    ASSERT_TRUE(it);
    EXPECT_EQ((std::array{it->extent_top, it->extent_bottom, it->extent_left, it->extent_right}),
              extents);
    // Rows of nodes are 128 entries apart, and this is node 30 of row 34, at pixel (30 * 64, 34 *
    // 32) = (1920, 1088). With the offset of (128, 64) that is (2048, 1152). A shift of -20.5 adds
    // -328 sixteenths, and 1/32 is half a sixteenth, rounded up to 1. With the projective motion,
    // 1920 / (1 - 0.0192) + 128 = 2085.6, or 33369 sixteenths.
    EXPECT_EQ(it->x_coords[34 * 128 + 30], last_x);
    EXPECT_EQ(it->y_coords[34 * 128 + 30], last_y);
  }
}

TEST(warp_coords, refuse_what_the_unit_cannot_warp) {
  EXPECT_TRUE(nodes_of({1800, 1080}, shift(70, 0)));
  EXPECT_FALSE(nodes_of({1800, 1080}, shift(71, 0)));  // the band is the frame's, not the blocks'
  // A cell's source may span 32 + 14 = 46 rows; 46.1 is already refused.
  EXPECT_TRUE(nodes_of({128, 1080}, slope(14)));
  EXPECT_FALSE(nodes_of({128, 1080}, slope(14.1)));
  // 8064 is 126 cells of 64 pixels, the widest frame accepted here; one pixel more would need
  // another cell.
  EXPECT_TRUE(nodes_of({8064, 100}, {}));
  EXPECT_FALSE(nodes_of({8065, 100}, {}));
  EXPECT_FALSE(nodes_of({1920, 1080}, {}, 3));
  EXPECT_FALSE(nodes_of({1920, 1080}, shift(NAN, 0)));
  // The inner braces zero the whole matrix, unlike a plain {}, which leaves the identity that the
  // motion has by default.
  EXPECT_FALSE(nodes_of({1920, 1080}, {{}}));
  // The descriptor itself is valid, being made for 1920 x 1080; the frame size that does not match
  // it causes the refusal.
  EXPECT_EQ(qz_lx_calc_warp_coords(*nodes_of({1920, 1080}, {}), {1280, 720},
                                   qz_lx_warp_margins(1920, 1080), {}, 0),
            1);
}

// The reference warp ------------------------------------------------------------------------------

qz_lx_err warp(const qz_frame& input, const qz_frame& output, const qz_lx_motion& motion,
               qz_lx_warp_config config = blended) {
  const owned_engine engine = qz_lx_warp_create_ref(&context, &input, &output, &motion, config);
  // Initialization has to come first, since process_start on a fresh engine fails with "Engine
  // isn't initialized." An error from init is passed on without starting.
  const qz_lx_err status = engine.init();
  return status ? status : engine.process_start();
}

TEST(warp_engine, moves_the_picture_and_fills_what_it_uncovers) {
  dice roll;
  // Odd dimensions and a stride wider than the picture, so that partial blocks and row padding
  // take part.
  const test_frame input(roll, 601, 331, 613);
  for (const qz_lx_warp_config config : {blended, repeated}) {
    const auto warped = [&] {
      // Input and output are the same frame, so the engine must not read pixels that it has
      // already overwritten. Each run gets its own copy, as the warp destroys the picture.
      const test_frame frame = input;
      EXPECT_EQ(warp(frame, frame, shift(-20, 8), config), QZ_LX_ERR_NONE);
      return frame;
    };
    is_the_same_for_any_workers([&] { return warped().bytes; });
    const test_frame output = warped();
    // These regions lie far from the borders, so both border modes must give the same pixels.
    EXPECT_TRUE(samples_of(luma_of(output).region(160, 40, 250, 230)) ==
                samples_of(luma_of(input).region(140, 48, 250, 230)));
    // Chroma columns are counted in interleaved bytes: 20 luma pixels are 10 pairs, which are
    // again 20 bytes, while 8 luma rows become 4.
    EXPECT_TRUE(samples_of(chroma_pairs_of(output).region(160, 20, 250, 115)) ==
                samples_of(chroma_pairs_of(input).region(140, 24, 250, 115)));
    // Columns below 20 have sources left of the picture. Stopping at row 320 keeps y + 8 at 327 or
    // less, inside the 331 rows.
    for (int y = 0; y < 320; y++) {
      for (int x = 0; x < 20; x++) {
        const int unmoved = std::max<int>(luma_of(input)[y][x], 1);
        // The blended border shows the unmoved pixel, with slight rounding: 0 becomes 1, 128 stays
        // 128 and 200 becomes 199. The repeated border takes the first pixel of the source row.
        const int expected = config.border_mode == warp_border_blended ? unmoved - (unmoved > 128)
                                                                       : luma_of(input)[y + 8][0];
        ASSERT_EQ(luma_of(output)[y][x], expected) << x << ", " << y;
      }
    }
  }
}

TEST(warp_engine, keeps_a_flat_picture_of_any_size_flat) {
  dice roll;
  for (const qz_lx_warp_config config : {blended, repeated}) {
    for (const int width : {2, 3, 4, 5, 26, 127, 129, 513, 515}) {
      for (const int height : {2, 3, 77, 129, 513}) {
        test_frame frame(roll, width, height, width + roll.between(0, 3));
        // Filling the padding too lets the check below notice writes outside the picture. As 90 is
        // not above 128, the blended border's loss of one level does not show.
        std::ranges::fill(frame.bytes, 90);
        const qz_lx_err status = warp(frame, frame, shift(width * 0.03, height * -0.03), config);
        // Heights 2 and 3 are refused at every width, and the frame must then still be flat.
        EXPECT_EQ(status, height < 77 ? QZ_LX_ERR_INTERNAL : QZ_LX_ERR_NONE)
            << width << " x " << height << " " << config.border_mode;
        const auto [darkest, brightest] = std::ranges::minmax(frame.bytes);
        EXPECT_TRUE(darkest == 90 && brightest == 90)
            << width << " x " << height << " " << +darkest << " " << +brightest << " "
            << config.border_mode;
      }
    }
  }
}

// At this size the margins are narrower than the largest shake.
TEST(warp_engine, finds_every_pixel_of_the_largest_shake) {
  dice roll;
  const test_frame frame(roll, 1664, 832, 1664);
  EXPECT_EQ(warp(frame, frame, shift(-64.8, -32.4), repeated), QZ_LX_ERR_NONE);
  // This starts from the picture that the first warp left, which does no harm, as the status alone
  // is checked.
  EXPECT_EQ(warp(frame, frame, shift(64.8, 29.4), repeated), QZ_LX_ERR_NONE);
}

TEST(warp_engine, copies_without_motion_and_reports_what_it_cannot_do) {
  dice roll;
  const test_frame input(roll, 128, 96, 128);
  const test_frame output(roll, 128, 96, 128);
  EXPECT_EQ(warp(input, output, {}), QZ_LX_ERR_NONE);
  EXPECT_TRUE(output.bytes == input.bytes);

  test_log log;
  // The status argument is evaluated before the body runs, so the log already holds the failure.
  // Comparing the whole log also rules out additional lines.
  const auto fails = [&](qz_lx_err status, qz_lx_err expected, const std::string& message) {
    EXPECT_EQ(status, expected) << message;
    EXPECT_EQ(log.take(), (lines{line("process_start", message),
                                 line("process_start", "Failed to compute warping output.")}));
  };
  const qz_lx_motion still;
  fails(qz_lx_warp_create_ref(&context, &input, &output, &still, blended).process_start(),
        QZ_LX_ERR_INTERNAL, "Engine isn't initialized.");
  // This engine is not initialized either, so the result shows that the arguments are checked
  // first. A missing motion is reported with the input frame's message.
  fails(qz_lx_warp_create_ref(&context, &input, &output, nullptr, blended).process_start(),
        QZ_LX_ERR_BAD_ARGUMENT, "Input frame is NULL.");
  fails(warp(input, output, shift(6, 0)), QZ_LX_ERR_INTERNAL,
        "Warping coordinates calculation failed.");

  const test_frame smaller(roll, 64, 96, 64);
  const test_frame deep(roll, 128, 96, 256, qz_frame_format_raw16);
  // The identity takes the copying path and the shift the warping one; both must refuse a mismatch
  // in size or format.
  for (const qz_lx_motion& motion : {still, shift(1, 0)}) {
    EXPECT_EQ(warp(input, smaller, motion), QZ_LX_ERR_INTERNAL);
    EXPECT_EQ(warp(input, deep, motion), QZ_LX_ERR_INTERNAL);
    EXPECT_EQ(warp(deep, output, motion), QZ_LX_ERR_INTERNAL);
  }
  EXPECT_EQ(warp(input, output, shift(1, 0), {2, 5, 4}), QZ_LX_ERR_INTERNAL);
  // The output still holds the copy made at the start, so none of the refused calls wrote to it.
  EXPECT_TRUE(output.bytes == input.bytes);
}

TEST(warp_engine, leaves_the_frame_as_it_was_without_memory) {
  dice roll;
  const test_frame input(roll, 128, 96, 128);
  for (const qz_lx_warp_config config : {blended, repeated}) {
    // Each round lets a later allocation fail. The loop ends at the first index beyond the number
    // that the warp makes, when it must succeed.
    for (int index = 0;; index++) {
      // The copy is made before the failure is armed, or its own allocation could be the one that
      // fails.
      const test_frame frame = input;
      const failing_allocation failure(index);
      const qz_lx_err status = warp(frame, frame, shift(2, -1), config);
      EXPECT_EQ(status != QZ_LX_ERR_NONE, failure.happened()) << index;
      if (!failure.happened()) break;
      EXPECT_TRUE(frame.bytes == input.bytes) << index;
    }
  }
}

// The fallback ------------------------------------------------------------------------------------

struct three_frames {
  three_frames(dice& roll, int width, int height)
      : input(roll, width, height, width),
        base(roll, width, height, width),
        output(roll, width, height, width) {}
  // The result points at the members, so this object must outlive an engine made from it.
  operator fallback_frames() const { return {&input, &base, &output}; }

  test_frame input, base, output;
};

TEST(fallback_engine, passes_the_input_on_or_takes_its_action) {
  // Pointers to members name the frame whose old contents the output must end up with, for large
  // frames and views alike. The output itself stands for "not written".
  constexpr auto input = &three_frames::input, base = &three_frames::base,
                 untouched = &three_frames::output;
  const struct {
    qz_lx_fallback_config config;
    qz_lx_motion motion;
    test_frame three_frames::* result;
    qz_lx_err status = QZ_LX_ERR_NONE;
  } cases[] = {
      {{0, 0}, shift(4.9, 0), input},   {{1, 0}, shift(4.9, 0), input},
      {{0, 0}, shift(5, 0), base},      {{1, 0}, shift(5, 0), base},
      {{0, 0}, slope(15), input},       {{1, 0}, slope(15), base},
      {{0, 0}, shift(0, NAN), base},    {{1, 0}, shift(0, NAN), base},
      {{1, 1}, shift(5, 0), untouched}, {{1, 2}, shift(5, 0), untouched, QZ_LX_ERR_INTERNAL}};
  dice roll;
  // The views are a mere 6 x 4, yet follow the decision made for the large frames: a shift of 4.9
  // still passes their input on.
  const three_frames old_frames(roll, 128, 1080), old_views(roll, 6, 4);
  test_log log;
  for (const auto& [config, estimate, result, status] : cases) {
    const three_frames frames = old_frames, views = old_views;
    qz_lx_motion motion = estimate;
    // Neither 0 nor 1, so a flag that was not written is noticed.
    int32_t flag = -1;
    const owned_engine engine =
        qz_lx_fallback_create(&context, frames, views, &motion, &flag, &config);
    ASSERT_EQ(engine.init(), QZ_LX_ERR_NONE);
    EXPECT_EQ(engine.process(), status);
    EXPECT_EQ(flag, result != input);
    // A fallback resets the motion to the identity. This also keeps the NaN cases comparable, as
    // NaN is unequal to itself.
    EXPECT_EQ(motion, flag ? qz_lx_motion() : estimate);
    EXPECT_TRUE(frames.output.bytes == (old_frames.*result).bytes);
    EXPECT_TRUE(views.output.bytes == (old_views.*result).bytes);

    const char* const start = config.mode ? "fallback_process_start_qve" : "fallback_process_start";
    lines expected;
    if (flag) expected.push_back(line(start, "Global motion is too large."));
    if (status) {
      expected.push_back(line(start, "Unknown fallback action required."));
      expected.push_back(line("fallback_process", "Failed to start warping processing"));
    }
    EXPECT_EQ(log.take(), expected);
  }
}

TEST(fallback_engine, needs_all_but_post_views_and_reports_a_failed_copy) {
  dice roll;
  const three_frames frames(roll, 128, 96);
  const test_frame small(roll, 6, 4, 6);
  constexpr qz_lx_fallback_config config = {1, 0};
  int32_t flag;
  const auto run = [&](fallback_frames large, fallback_frames views, qz_lx_motion motion) {
    const owned_engine engine =
        qz_lx_fallback_create(&context, large, views, &motion, &flag, &config);
    // The status is dropped on purpose of the checks below: process has to report the error itself
    // after a failed init.
    engine.init();
    return engine.process();
  };
  const fallback_frames unequal = {&frames.input, &frames.base, &small};
  // The first motion copies the input and the second the base, so a missing base is refused even
  // where it would not be copied.
  for (const qz_lx_motion& motion : {shift(1, 0), shift(9, 0)}) {
    // Views without input and base are skipped, even though an output is given.
    EXPECT_EQ(run(frames, {nullptr, nullptr, &small}, motion), QZ_LX_ERR_NONE);
    EXPECT_EQ(run({&frames.input, nullptr, &frames.output}, {}, motion), QZ_LX_ERR_BAD_ARGUMENT);
    EXPECT_EQ(run(unequal, {}, motion), QZ_LX_ERR_INTERNAL);
    EXPECT_EQ(run(frames, unequal, motion), QZ_LX_ERR_INTERNAL);
  }
  EXPECT_EQ(qz_lx_fallback_create(&context, frames, {}, nullptr, &flag, nullptr).init(),
            QZ_LX_ERR_BAD_ARGUMENT);
  // Declared this late because allocations fail from here to the end of the scope, and the frames
  // above need theirs.
  const without_memory none;
  EXPECT_EQ(run(frames, {}, {}), QZ_LX_ERR_NO_MEMORY);
}

}  // namespace

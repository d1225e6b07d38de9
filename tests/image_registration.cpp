// Bursts of the drawn scene, registered; and what becomes of them when something fails.
#include "registration/image_registration.h"

#include <set>

#include "library_test.h"
#include "scene.h"
#include "util/frame_convert.h"
#include "util/plane_ops.h"

namespace {

constexpr int width = 320;
constexpr int height = 240;

// Shot 1 is unmoved, and shot 3 has moved beyond the margins.
const std::vector<example::picture>& shots() {
  // The static is filled on the first call and shared from then on, so the scene is drawn once
  // however many bursts are made. Callers get it const, and a burst takes a copy of a shot before
  // it asks for its frame.
  static const std::vector<example::picture> all = [] {
    constexpr scene::shake shakes[] = {
        {3.4, -2.2, 0.3, 1.003}, {}, {-4.1, 1.6, -0.2, 0.998, 0.002, -0.001}, {0, 11.5}};
    std::vector<example::picture> drawn;
    for (const scene::shake& shake : shakes) {
      const scene::matrix motion = scene::motion_of(shake, width, height);
      // The size of the vector is read before the push, so the strides are 320, 326, 332 and 338.
      // As no two shots share a layout, code that took the stride of the base frame for another
      // one would be found out.
      drawn.push_back(scene::draw({width, height, 0, motion}, width + 6 * int(drawn.size())));
    }
    return drawn;
  }();
  return all;
}

// Frames with pixels of their own.
struct burst {
  std::vector<test_frame> frames;
  std::vector<int32_t> flags;

  burst() = default;
  explicit burst(int format) {
    dice roll;
    for (example::picture shot : shots()) {
      frames.emplace_back(roll, width, height, shot.stride, format);
      const qz_frame drawn = shot.frame();
      convert_nv12_to_yuv420(&drawn, &frames.back());
    }
  }

  // Registers the burst in place: the vector passed holds plain headers cut from the test frames,
  // and their data still point into this burst. The flags start at -1, which differs from both
  // values that the tests expect afterwards, 0 for a registered frame and 1 for one left as it
  // was.
  qz_lx_err align(int base) {
    flags.assign(frames.size(), -1);
    return qz_lx_image_registration(base, std::vector<qz_frame>(frames.begin(), frames.end()),
                                    flags);
  }

  std::vector<std::vector<uint8_t>> bytes() const {
    std::vector<std::vector<uint8_t>> all;
    for (const test_frame& frame : frames) all.push_back(frame.bytes);
    return all;
  }
};

// Y, U and V of a frame of either format.
std::vector<uint8_t> samples_of(const qz_frame& frame) {
  // Both formats are brought to planar order first, so that interleaved and separate chroma can be
  // compared sample by sample, whatever the stride of the source.
  const owned_frame planar = qz_convert_frame(frame, qz_frame_format_yuv420);
  std::vector<uint8_t> all;
  for (int channel = 0; channel < 3; channel++) {
    // The leading :: picks the function of the same name outside this namespace, the one that
    // takes a plane.
    std::ranges::copy(::samples_of(planes_of(*planar)[channel]), std::back_inserter(all));
  }
  return all;
}

// Away from the borders.
double mean_difference(plane<const uint8_t> one, plane<const uint8_t> other) {
  // The border follows the width of the plane: 10 pixels for luma 320 wide, 5 for its chroma. Luma
  // is thus averaged over 300 x 220 samples. The size comes from the first plane alone, so the
  // second must be at least as large.
  const int border = one.width / 32;
  double sum = 0;
  for (int y = border; y < one.height - border; y++) {
    for (int x = border; x < one.width - border; x++) sum += std::abs(one[y][x] - other[y][x]);
  }
  return sum / ((one.width - 2 * border) * (one.height - 2 * border));
}

std::string error(const std::string& message) {
  return "[QZ_LX_LOGGER:qz_lx_image_registration:] " + message;
}

TEST(image_registration, frames_come_to_match_the_base) {
  const burst before(qz_frame_format_yuv420);
  burst after = before;
  ASSERT_EQ(after.align(1), QZ_LX_ERR_NONE);
  EXPECT_EQ(after.flags, std::vector({0, 0, 0, 1}));
  // Frame 1 is the base and frame 3 the one that was flagged; both must keep their bytes, padding
  // included.
  for (const int i : {1, 3}) EXPECT_TRUE(after.frames[i].bytes == before.frames[i].bytes);

  const yuv_planes base = planes_of(before.frames[1]);
  for (const int i : {0, 2}) {
    for (int channel = 0; channel < 3; channel++) {
      const double was = mean_difference(planes_of(before.frames[i])[channel], base[channel]);
      const double is = mean_difference(planes_of(after.frames[i])[channel], base[channel]);
      EXPECT_LT(is, was / 4) << "frame " << i << ", channel " << channel;
    }
  }
  // Frame 0 has nothing for the top row, and keeps its own there.
  for (int channel = 0; channel < 3; channel++) {
    EXPECT_EQ(planes_of(after.frames[0])[channel][0][50],
              planes_of(before.frames[0])[channel][0][50]);
  }
}

TEST(image_registration, the_result_is_the_same_in_either_format) {
  burst pairs(qz_frame_format_nv12), planar(qz_frame_format_yuv420);
  ASSERT_EQ(pairs.align(1), QZ_LX_ERR_NONE);
  ASSERT_EQ(planar.align(1), QZ_LX_ERR_NONE);
  for (int i = 0; i < 4; i++) {
    EXPECT_TRUE(samples_of(pairs.frames[i]) == samples_of(planar.frames[i])) << i;
  }
}

TEST(image_registration, the_bytes_are_the_same_for_any_workers) {
  // What is compared includes the random padding of the rows, so the test also needs a fresh burst
  // to roll the same bytes on each run.
  is_the_same_for_any_workers([] {
    burst all(qz_frame_format_nv12);
    all.align(1);
    return all.bytes();
  });
}

// The frames show the same noise, so that all of them are warped where the size allows it.
TEST(image_registration, takes_any_size_stride_and_count) {
  struct {
    int width, height, count;
  } const cases[] = {{2, 2, 2},   {3, 3, 2},   {2, 90, 2},   {90, 2, 2},  {17, 9, 12},
                     {33, 81, 1}, {65, 83, 3}, {131, 86, 3}, {515, 79, 2}};
  dice roll;
  for (const auto [width, height, count] : cases) {
    for (const int format : {qz_frame_format_nv12, qz_frame_format_yuv420}) {
      SCOPED_TRACE(std::to_string(width) + " x " + std::to_string(height));
      burst all;
      // Frame i is i pixels wider and higher than the base: 65 x 83 is followed by 66 x 84 and 67
      // x 85. Larger frames are accepted, whereas a width of 318 beside a base of 320 is refused
      // in the next test.
      for (int i = 0; i < count; i++) {
        // The frames after the base are larger too.
        all.frames.emplace_back(roll, width + i, height + i, width + i + roll.between(0, 5),
                                format);
        copy_plane(luma_of(all.frames[0]), luma_of(all.frames[i]));
      }
      const test_frame base = all.frames[0];
      ASSERT_EQ(all.align(0), QZ_LX_ERR_NONE);
      EXPECT_EQ(all.frames[0].bytes, base.bytes);
      EXPECT_EQ(all.flags[0], 0);
      if (width > 2) {
        // A flagged frame does not make the call fail, so the count of flags tells what happened.
        // Below 77 rows every frame but the base is flagged: 17 x 9 with 12 frames gives 11, and
        // 515 x 79 gives none. Widths of 2 are left out of this count.
        EXPECT_EQ(std::ranges::count(all.flags, 1), height < 77 ? count - 1 : 0);
      }
    }
  }
}

TEST(image_registration, refuses_frames_before_it_touches_any) {
  struct {
    int32_t qz_frame::* field;
    int32_t value;
    qz_lx_err status;
    const char* message;
  } const cases[] = {
      {&qz_frame::format, 2, QZ_LX_ERR_BAD_ARGUMENT, "Input frame format not supported!"},
      {&qz_frame::width, 318, QZ_LX_ERR_BAD_ARGUMENT, "Frame (2) does not match the base frame."},
      {&qz_frame::height, 238, QZ_LX_ERR_BAD_ARGUMENT, "Frame (2) does not match the base frame."},
      {&qz_frame::size, 1000, QZ_LX_ERR_NO_MEMORY,
       "Failed to allocate input (2). frame container."},
  };
  const burst before(qz_frame_format_nv12);
  test_log log;
  for (const auto& [field, value, status, message] : cases) {
    burst all = before;
    // The fault sits in the third frame, after one that could already have been warped. That makes
    // the comparison of bytes below prove that the checks come before the work.
    all.frames[2].*field = value;
    EXPECT_EQ(all.align(1), status);
    EXPECT_EQ(log.take(), lines{error(message)});
    EXPECT_TRUE(all.bytes() == before.bytes());
  }
}

TEST(image_registration, a_frame_is_registered_or_untouched_whichever_allocation_fails) {
  const burst before(qz_frame_format_nv12);
  burst registered = before;
  registered.align(1);
  test_log log;
  // A set, because many allocations fail with the same status and message. The comparison at the
  // end then asks for exactly these outcomes, in no particular order.
  std::set<std::pair<qz_lx_err, lines>> outcomes;
  // The setting outlives this test, so it is put back after the loop. Nothing in the loop returns
  // early: its checks are EXPECTs, which go on after a failure.
  const int usual = platform::worker_count();
  platform::set_worker_count(0);
  // Fails the allocation with this index, one per round, until an index lies beyond the last
  // allocation and the call passes undisturbed. The copy is made before the failure is armed, so
  // that it is not what fails.
  for (int index = 0;; index++) {
    burst all = before;
    const failing_allocation failure(index);
    const qz_lx_err status = all.align(1);
    if (!failure.happened()) break;
    outcomes.emplace(status, log.take());
    for (int i = 0; i < 4; i++) {
      // A flag still at -1, from a call that gave up early, counts as untouched just as 1 does.
      const burst& expected = all.flags[i] == 0 ? registered : before;
      EXPECT_TRUE(all.frames[i].bytes == expected.frames[i].bytes) << index;
    }
  }
  platform::set_worker_count(usual);
  // The mask in the last two messages has one bit per frame: 0x01 is frame 0, and 0x04 is 1 << 2,
  // frame 2.
  const decltype(outcomes) expected = {
      {QZ_LX_ERR_INTERNAL, {error("Failed to convert (0). input frame format to YUV420.")}},
      {QZ_LX_ERR_NO_MEMORY, {error("Out of memory")}},
      {QZ_LX_ERR_NONE, {error("Out of memory")}},  // an estimate has failed: a frame is flagged
      {QZ_LX_ERR_INTERNAL, {error("Image registration failed for frame(s) 0x01.")}},
      {QZ_LX_ERR_INTERNAL, {error("Image registration failed for frame(s) 0x04.")}}};
  EXPECT_EQ(outcomes, expected);
}

TEST(image_registration, times_its_three_stages) {
  burst all(qz_frame_format_nv12);
  test_log log;
  qz_lx_set_diagnostics(true, 0);
  all.align(1);
  qz_lx_set_diagnostics(false, 0);
  lines stages = log.take();
  // The first 35 characters end with the number in brackets. The rest of the line is cut off, so
  // that the comparison rests on the names and their order.
  for (std::string& line : stages) line.resize(35);
  EXPECT_EQ(stages,
            (lines{"              Multires         (00)", "              AlignEst         (01)",
                   "               Warping         (02)"}));
}

}  // namespace

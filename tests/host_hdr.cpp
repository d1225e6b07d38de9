// HDR as a host meets it: through the dynamic library.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <random>
#include <string>
#include <utility>

#include "hdr_call.h"
#include "host.h"
#include "measures.h"
#include "tuning_blob.h"

namespace {

// The same exposures, had neither the camera nor the ball moved.
std::array<scene::shot, 3> still(std::array<scene::shot, 3> shots) {
  // The array came by value, so the caller's bracket keeps its motion. The middle shot is the
  // reference and is merely assigned to itself.
  for (scene::shot& shot : shots) {
    shot.motion = shots[1].motion;
    shot.ball = shots[1].ball;
  }
  return shots;
}

// Holds one host for the length of a test, by default for the host target; derived fixtures choose
// another. Tests compose through it and then read what it logged.
class hdr : public testing::Test {
 protected:
  explicit hdr(int target = QZ_LX_TARGET_HOST) : host(plain_log, nullptr, target) {}
  // The host is made in the constructor, after the listener has cleared the log, so whatever its
  // start logs has to be dropped here.
  void SetUp() override { take_host_lines(); }

  // Clears the log just before composing, so that a test can read the lines of this one run
  // afterwards. It uses EXPECT because ASSERT cannot leave a function that returns a value.
  picture composed(const std::array<scene::shot, 3>& shots) {
    hdr_call call(shots);
    take_host_lines();
    EXPECT_EQ(call.compose(host), QZ_LX_ERR_NONE);
    return call.output;
  }

  const hdr_host host;
};

// What the two targets on the processor have in common.
class hdr_picture : public hdr, public testing::WithParamInterface<int> {
 protected:
  // GoogleTest sets the parameter before it constructs the fixture, so the host can already be
  // made for it here.
  hdr_picture() : hdr(GetParam()) {}
};
// The tests are named after the number of the target, so a failure tells which of the two it was.
INSTANTIATE_TEST_SUITE_P(target, hdr_picture, testing::Values(QZ_LX_TARGET_HOST, QZ_LX_TARGET_REF),
                         testing::PrintToStringParamName());

// Fixes the target to the reference one, for behaviour that is checked on version 2 alone, such as
// a fallback that reports success.
class hdr_reference : public hdr {
 protected:
  hdr_reference() : hdr(QZ_LX_TARGET_REF) {}
};

// For tests of pictures, to which it does not matter what else is logged.
lines take_errors() {
  // Takes all lines and keeps those marked as errors; the others are gone afterwards. A test that
  // needs both kinds must call take_host_lines instead.
  lines taken = take_host_lines();
  std::erase_if(taken, [](const std::string& line) { return !line.starts_with("[E]"); });
  return taken;
}

// The errors of a composition that succeeds, after those that tell of a frame which is left out.
lines usual_errors(int target, lines before = {}) {
  // Without a gamma table of the caller's, even a good run logs this as an error. It comes after
  // the refusals, hence the push to the back. The padding and the line break belong to the text
  // that is compared.
  before.push_back(
      target == QZ_LX_TARGET_HOST
          ? "[E][QZ_LX_HDR_CPU::]          qz_lx_hdr_chroma_host: Using default gamma!!!\n"
          : "[E][QZ_LX_HDR_V2::]              compose_hdr_frame: Using default gamma!!!\n");
  return before;
}

std::string shaken(int frame) {
  return "[E][QZ_LX_HDR_CPU::]              compose_hdr_frame: Camera shake too large to register "
         "frame " +
         std::to_string(frame) + "\n";
}

// The errors that tell of such a frame.
lines refusal_by(int target, int frame, bool has_motion) {
  // has_motion tells whether the alignment still finds a motion, though one too large to use. The
  // host target then logs one line, and two if it finds none; the reference target logs nothing
  // for the former.
  if (target == QZ_LX_TARGET_HOST) {
    if (has_motion) return {shaken(frame)};
    return {"[E][QZ_LX_HDR_CPU::] Error in alignment estimation", shaken(frame)};
  }
  if (has_motion) return {};
  // The reference target counts the outer frames alone, so frame 2 is its second.
  return {std::string("[E][QZ_LX_HDR_V2::] Alignment estimation for the ") +
          (frame == 0 ? "1st" : "2nd") + " frame failed."};
}

TEST_P(hdr_picture, shows_lights_and_shadows_sharply_and_without_ghosts) {
  const std::array<scene::shot, 3> shots = scene::bracket(1024, 768);
  const auto [window, dark_corner, edge, flat] = scene::landmarks_of(1024, 768);
  hdr_call call(shots);
  // A copy made before the call, so that the comparisons below do not depend on what composing
  // does to its inputs.
  const picture middle = call.inputs[1];
  ASSERT_EQ(call.compose(host), QZ_LX_ERR_NONE);
  EXPECT_EQ(take_errors(), usual_errors(GetParam()));
  const picture& result = call.output;

  // The covariance of a picture with itself is its variance: below 1, the window is blank in the
  // middle exposure. Whatever texture the result has there must come from the dark one.
  EXPECT_LT(covariance(middle, middle, window), 1);
  EXPECT_GT(covariance(result, result, window), 25);
  // The dark shot is drawn with the motion of the middle one, because the result lies where the
  // middle frame does and a shifted drawing would not correlate.
  EXPECT_GT(correlation(result, scene::draw(still(shots)[0]), window), 0.9);
  EXPECT_GT(brightness(result, dark_corner), 1.3 * brightness(middle, dark_corner));
  EXPECT_GT(sharpness(result, edge), 0.95 * sharpness(middle, edge));

  // Wherever a frame has the ball, the result looks as if nothing had moved.
  const picture ideal = composed(still(shots));
  for (const scene::shot& shot : shots) {
    // The difference between the ideal and the bright exposure serves as the scale: a ghost of the
    // ball may make up less than a tenth of it.
    EXPECT_LT(mean_difference(result, ideal, scene::ball_area(shot)),
              0.1 * mean_difference(ideal, scene::draw(shots[2]), scene::ball_area(shot)));
  }
  // The output post view has a quarter of each side, 1024 x 768 becoming 256 x 192, and must show
  // the composed picture and not the middle frame.
  EXPECT_LT(mean_difference(call.output_pv, post_view(result, 256, 192), {0, 0, 256, 192}), 3);
}

TEST_F(hdr, keeps_the_shadows_of_a_bright_scene) {
  std::array<scene::shot, 3> shots = still(scene::bracket(320, 240));
  // Raising all three exposures alike keeps the distances between them, so the bracket is still a
  // regular one, only of a brighter scene.
  for (scene::shot& shot : shots) shot.ev += 3;
  hdr_call call(shots);
  const picture middle = call.inputs[1];
  ASSERT_EQ(call.compose(host), QZ_LX_ERR_NONE);
  int darkening = 0;
  for (int y = 0; y < 240; y++) {
    for (int x = 0; x < 320; x++) {
      const int before = middle.luma(y)[x];
      // Looks for the largest loss among pixels that were dark before. Starting from 0, it ignores
      // those that became brighter.
      if (before < 80) darkening = std::max(darkening, before - call.output.luma(y)[x]);
    }
  }
  EXPECT_LT(darkening, 16);
}

TEST_F(hdr, draws_nothing_out_where_the_dark_frame_ends) {
  // The window lies at the left edge, of which a shake leaves 13 columns uncovered.
  const auto texture = [&](double shake) {
    std::array<scene::shot, 3> shots = still(scene::bracket(640, 480));
    for (scene::shot& shot : shots) shot.motion = scene::motion_of({.right = -256}, 640, 480);
    // Only the dark frame gets the additional shake; the other two keep the window at the edge.
    shots[0].motion = scene::motion_of({.right = -256 - shake}, 640, 480);
    const picture result = composed(shots);
    // Columns 1 to 11 lie within the 13 uncovered ones, and starting at 1 keeps x - 1 inside the
    // picture. If the last covered column were drawn out over them, neighbours would be equal and
    // the mean close to 0.
    return mean_over({1, 96, 11, 120}, [&](int x, int y) {
      return std::abs(result.luma(y)[x] - result.luma(y)[x - 1]);
    });
  };
  EXPECT_GT(texture(13), 0.5 * texture(0));
}

TEST_F(hdr, lights_a_scene_alike_whichever_way_it_lies) {
  constexpr int width = 512, height = 384, side = 32;
  std::array<scene::shot, 3> shots = still(scene::bracket(width, height));
  const picture upright = composed(shots);
  // A half turn, as a matrix in rows: x becomes 511 - x and y becomes 383 - y.
  for (scene::shot& shot : shots) shot.motion = {-1, 0, width - 1, 0, -1, height - 1, 0, 0, 1};
  const picture turned = composed(shots);
  double apart = 0;
  for (int y = 0; y < height; y += side) {
    for (int x = 0; x < width; x += side) {
      // Where the block lies after the turn: the one at (0, 0) is found at (480, 352).
      const scene::area there = {width - side - x, height - side - y, side, side};
      // Keeps the worst block, since a light that leans to one side could vanish in a mean over
      // the picture.
      apart = std::max(
          apart, std::abs(brightness(upright, {x, y, side, side}) - brightness(turned, there)));
    }
  }
  EXPECT_LT(apart, 8);
}

// A tower in the haze, as dark as what lies at the edges. The bright exposure shows more or less of
// that if it is shaken, and the tower must not be taken for it.
TEST_F(hdr, lights_a_shaken_scene_like_a_still_one) {
  constexpr int width = 512, height = 384;
  constexpr scene::area tower = {200, 100, 40, 160};
  const auto photograph = [&](double gain, int right, int down) {
    picture made(width, height);
    std::fill(made.chroma(0), made.chroma(height / 2), 128);
    // x and y count in the scene and not in the frame, so that the shift moves the content and
    // brings other parts of the surroundings into view.
    for (int y = -down; y < height - down; y++) {
      for (int x = -right; x < width - right; x++) {
        const bool is_tower =
            x >= tower.x && x < tower.x + tower.width && y >= tower.y && y < tower.y + tower.height;
        // The haze ends 16 columns and 12 rows before the frame does, so even an unshifted picture
        // has black at the right and below. A shift of 16 to the right moves that out and shows 16
        // black columns at the left.
        const bool is_haze = x >= 0 && x < width - 16 && y >= 0 && y < height - 12;
        const double haze = (is_tower ? 28 : 38) + std::sin(x / 7.0) * std::cos(y / 9.0);
        // The brightest haze is 39, which a gain of 2.5 takes to 97.5, so no exposure is clipped
        // and the three differ by their gain alone.
        made.luma(y + down)[x + right] = is_haze ? gain * haze : 0;
      }
    }
    return made;
  };
  const auto light_of_tower = [&](int right, int down) {
    hdr_call call(scene::bracket(width, height));
    // The bracket merely gave the call its sizes; its drawings are replaced here. The bright
    // exposure alone is shifted.
    call.inputs = {photograph(0.4, 0, 0), photograph(1, 0, 0), photograph(2.5, right, down)};
    for (int i = 0; i < 3; i++) call.input_pvs[i] = post_view(call.inputs[i], 128, 96);
    EXPECT_EQ(call.compose(host), QZ_LX_ERR_NONE);
    return brightness(call.output, tower);
  };
  const double still = light_of_tower(0, 0);
  // The shifts are as wide as the black margins, so each direction either hides a margin or
  // doubles it.
  for (const auto& [right, down] : {std::pair{16, 0}, {-16, 0}, {0, 12}, {0, -12}}) {
    EXPECT_NEAR(light_of_tower(right, down), still, 3) << right << ", " << down;
  }
}

// The bright exposure has black edges, as a program leaves them that has aligned the frames before.
// What is dark must not be taken for that, nor the exposure for half empty.
TEST_P(hdr_picture, keeps_dark_things_though_an_exposure_has_black_edges) {
  constexpr int width = 512, height = 384;
  const auto composed_with = [&](int edge) {
    hdr_call call(still(scene::bracket(width, height)));
    picture& bright = call.inputs[2];
    for (int y = 0; y < height; y++) {
      const bool is_edge = y < edge || y >= height - edge;
      // Rows at the top and bottom are blackened whole, the others at their left end here and at
      // their right end below. An edge of 32 leaves 448 x 320 of 512 x 384 pixels, about 73
      // percent, and an edge of 0 changes nothing.
      std::fill_n(bright.luma(y), is_edge ? width : edge, 0);
      std::fill_n(bright.luma(y) + width - edge, edge, 0);
    }
    // The post view has to be made anew, or it would still show the frame without its edges.
    call.input_pvs[2] = post_view(bright, width / 4, height / 4);
    EXPECT_EQ(call.compose(host), QZ_LX_ERR_NONE);
    return call.output;
  };
  const scene::area dark_corner = scene::landmarks_of(width, height).dark_corner;
  EXPECT_LT(mean_difference(composed_with(32), composed_with(0), dark_corner), 2);
}

TEST_P(hdr_picture, leaves_out_a_frame_that_moved_too_far_or_shows_something_else) {
  const auto moved = [](const scene::shake& shake) {
    // Captures a copy of the shake, because the argument is a temporary that is gone by the time
    // the lambda runs.
    return [=](scene::shot& it) { it.motion = scene::motion_of(shake, it.width, it.height); };
  };
  const struct {
    const char* what;
    std::function<void(scene::shot&)> spoil;
    bool has_motion;
  } cases[] = {{"shaken", shake, true},
               {"swung away", moved({.right = 200}), false},
               {"upside down", moved({.turn = 180}), false},
               {"white", [](scene::shot& it) { it.ev = 20; }, false},
               {"black", [](scene::shot& it) { it.ev = -20; }, false},
               {"in the other's place", [](scene::shot& it) { it.ev = -it.ev; }, false}};
  const std::array<scene::shot, 3> sound = scene::bracket(544, 408);
  for (const int frame : {0, 2}) {
    std::array<scene::shot, 3> shots = sound;
    // With the middle shot in its place, the frame has nothing of its own to add. This is what the
    // result should look like when the frame is left out.
    shots[frame] = sound[1];
    const picture expected = composed(shots);
    for (const auto& [what, spoil, has_motion] : cases) {
      SCOPED_TRACE(testing::Message() << "frame " << frame << ", " << what);
      // Starts again from the sound shot, so that the spoiling of one case does not carry over to
      // the next.
      shots[frame] = sound[frame];
      spoil(shots[frame]);
      EXPECT_LT(mean_difference(composed(shots), expected, {0, 0, 544, 408}), 1);
      // Has to follow the composition in the line above, which cleared the log of the earlier
      // runs.
      EXPECT_EQ(take_errors(), usual_errors(GetParam(), refusal_by(GetParam(), frame, has_motion)));
    }
  }
}

// As a driver may leave it. Its colours would spoil those of the whole scene.
TEST_P(hdr_picture, leaves_out_a_bright_frame_of_which_half_is_missing) {
  const auto errors_without = [&](int rows) {
    hdr_call call(scene::bracket(544, 408));
    picture& bright = call.inputs[2];
    std::fill_n(bright.luma(408 - rows), rows * 544, 0);
    // Zero is a strong colour, as neutral chroma is 128. The chroma has half as many rows as the
    // luma: for 204 missing rows, 102 are filled, beginning at row 102.
    std::fill_n(bright.chroma((408 - rows) / 2), rows / 2 * 544, 0);
    call.input_pvs[2] = post_view(bright, call.output_pv.width, call.output_pv.height);
    EXPECT_EQ(call.compose(host), QZ_LX_ERR_NONE);
    return take_errors();
  };
  EXPECT_EQ(errors_without(204), usual_errors(GetParam(), refusal_by(GetParam(), 2, false)));
  // With 40 of 408 rows missing, about a tenth, the frame is still good enough to be used.
  EXPECT_EQ(errors_without(40), usual_errors(GetParam()));
}

// A plain wall, flat and with noise. One of its exposures may have come out black or white, but for
// a few specks or, where it is of use, for a lamp.
TEST_P(hdr_picture, composes_a_wall_without_its_blank_exposures) {
  // Made once for its buffers; errors_of fills all the inputs and their post views anew each time.
  hdr_call call(scene::bracket(1280, 960));
  const auto errors_of = [&](int noise, int blank_frame, int blank_luma, int side_of_light) {
    // A new generator with the default seed gives every call the same noise, so the cases differ
    // in their arguments alone.
    std::minstd_rand roll;
    for (int i = 0; i < 3; i++) {
      picture& wall = call.inputs[i];
      // The exposures have a luma of 60, 120 and 180 unless one is blank. A blank_frame of -1
      // matches none of them.
      const int luma = i == blank_frame ? blank_luma : 60 * (i + 1);
      // Makes the chroma neutral; the luma, which is filled as well, is overwritten in the next
      // step.
      std::ranges::fill(wall.bytes, 128);
      // The noise adds 0 to its maximum. With 3 on top of a blank luma of 252 the sum ends at 255,
      // so it cannot wrap around to black.
      std::generate_n(wall.luma(0), 1280 * 960, [&] { return luma + roll() % (noise + 1); });
      for (int y = 0; y < side_of_light; y++) {
        std::fill_n(wall.luma(400 + y) + 800, side_of_light, 200);
      }
      call.input_pvs[i] = post_view(wall, 320, 240);
    }
    EXPECT_EQ(call.compose(host), QZ_LX_ERR_NONE);
    return take_errors();
  };
  const lines all_used = usual_errors(GetParam());
  for (const int noise : {0, 3}) {
    SCOPED_TRACE(noise);
    EXPECT_EQ(errors_of(noise, -1, 0, 0), all_used);
    for (const int frame : {0, 2}) {
      const lines one_left_out = usual_errors(GetParam(), refusal_by(GetParam(), frame, false));
      // A light of 24 x 24 is 576 of some 1.2 million pixels, too few to make a blank frame worth
      // using, be it black or white.
      EXPECT_EQ(errors_of(noise, frame, 0, 24), one_left_out);
      EXPECT_EQ(errors_of(noise, frame, 252, 24), one_left_out);
    }
    // With a lamp of 100 x 100, nearly 1 percent of the picture, the black frame shows something
    // and must be kept.
    EXPECT_EQ(errors_of(noise, 0, 0, 100), all_used);
  }
}

// With both outer frames refused there is nothing to compose from. The host target then reports an
// internal error but still delivers the middle frame, and also fills the post view.
TEST_F(hdr, falls_back_to_the_middle_frame) {
  std::array<scene::shot, 3> shots = scene::bracket(640, 480);
  shake(shots[0]);
  shake(shots[2]);
  const struct {
    int input_stride;
    scene::area part;  // that the output has room for
    bool from_one_pool = false;
  } cases[] = {{640, {0, 0, 640, 480}},
               {651, {0, 0, 640, 480}},
               {640, {10, 4, 618, 470}},
               {640, {10, 4, 618, 470}, true}};
  for (const auto [stride, part, from_one_pool] : cases) {
    hdr_call call(shots, {stride, stride, stride});
    const picture middle = call.inputs[1];
    call.output = picture(part.width, part.height);
    // The output buffer is now as large as that of an input, although its picture is smaller, so
    // the size of the buffer says nothing about the size of the picture.
    if (from_one_pool) call.output.bytes.resize(middle.bytes.size());
    EXPECT_EQ(call.compose(host), QZ_LX_ERR_INTERNAL);
    EXPECT_TRUE(pixels_of(call.output) == pixels_of(middle, part));
    EXPECT_NEAR(brightness(call.output_pv, {0, 0, 160, 120}), brightness(middle, part), 1);
    // The gamma line is missing here, since the run ends before that step.
    EXPECT_EQ(take_errors(),
              (lines{shaken(0), shaken(2),
                     "[E][QZ_LX_HDR_CPU::] Camera shake too large for descent HDR composition",
                     "[E][QZ_LX_HDR_CPU::] Error in hdr processing"}));
  }
}

TEST_F(hdr, falls_back_on_frames_too_small_to_align) {
  for (const auto& [width, height] :
       {std::pair{1, 1}, {2, 2}, {7, 3}, {64, 48}, {300, 2}, {2, 300}, {200, 60}}) {
    // The scene is drawn with at least 2 pixels to a side, so the output of 1 x 1 is cut from a
    // larger input.
    hdr_call call(still(scene::bracket(std::max(width, 2), std::max(height, 2))));
    call.output = picture(width, height);
    const picture middle = call.inputs[1];
    EXPECT_EQ(call.compose(host), QZ_LX_ERR_INTERNAL) << width << " x " << height;
    EXPECT_TRUE(pixels_of(call.output) == pixels_of(middle, {0, 0, width, height}));
    EXPECT_EQ(std::ranges::count(take_host_lines(), "[I][QZ_LX_HDR_CPU::] HDR fallback!"), 1);
  }
}

TEST_F(hdr, falls_back_with_the_stride_of_the_middle_frame_where_that_fits) {
  hdr_call call(scene::bracket(60, 40), {64, 64, 64});
  call.output = picture(60, 40, 64);
  hdr_arguments arguments = call.arguments();
  // The frame claims a stride of 60 while its buffer has room for 64: 64 * 40 * 3 / 2 = 3840
  // bytes. The fallback may then copy with the stride of the input and writes 64 back, so a caller
  // must read the stride again after the call.
  arguments.output.stride = 60;
  EXPECT_EQ(arguments.pass_to(host), QZ_LX_ERR_INTERNAL);
  EXPECT_EQ(arguments.output.stride, 64);
  EXPECT_TRUE(call.output == call.inputs[1]);
}

TEST_P(hdr_picture, makes_whole_pictures_of_any_size) {
  const char* const done = GetParam() == QZ_LX_TARGET_HOST ? "[I][QZ_LX_HDR_CPU::] HDR done!"
                                                           : "[I][QZ_LX_HDR_V2::] HDR done!";
  for (const auto& [width, height] :
       {std::pair{322, 240}, {336, 528}, {336, 240}, {1080, 200}, {321, 243}, {320, 243}}) {
    SCOPED_TRACE(testing::Message() << width << " x " << height);
    const std::array<scene::shot, 3> shots = still(scene::bracket(width, height));
    const picture result = composed(shots);
    // A fallback would also give a whole picture, so the last line has to prove that the frames
    // were composed.
    EXPECT_EQ(take_host_lines().back(), done);
    const picture middle = scene::draw(shots[1]);
    // The last columns and rows go on as the middle frame does.
    const auto step = [](const picture& image, scene::area last, scene::area before) {
      // The mean difference between a strip and the one before it. A seam, or a border left
      // unwritten, shows up as a large step.
      return mean_over(last, [&](int x, int y) {
        return std::abs(image.luma(y)[x] -
                        image.luma(y - last.y + before.y)[x - last.x + before.x]);
      });
    };
    for (int i = 1; i <= 32; i++) {
      const scene::area column = {width - i, 0, 1, height}, left = {width - i - 1, 0, 1, height};
      const scene::area row = {0, height - i, width, 1}, above = {0, height - i - 1, width, 1};
      // The step natural to the scene, taken from the middle frame, sets the limit; the 1 keeps
      // the limit above zero where the middle frame is flat.
      ASSERT_LT(step(result, column, left), 2 * step(middle, column, left) + 1);
      ASSERT_LT(step(result, row, above), 2 * step(middle, row, above) + 1);
    }

    // Each frame has another padding, so a stride taken from the wrong frame would skew the
    // picture.
    hdr_call strided(shots, {width + 3, width + 64, width + 7});
    strided.output = picture(width, height, width + 1);
    // Filled with a value beforehand, so that pixels which are not written differ from the result
    // above.
    std::ranges::fill(strided.output.bytes, 200);
    ASSERT_EQ(strided.compose(host), QZ_LX_ERR_NONE);
    EXPECT_TRUE(pixels_of(strided.output) == pixels_of(result));
  }
}

TEST_F(hdr, composes_the_centres_of_larger_frames) {
  hdr_call large(scene::bracket(406, 300));
  hdr_call cut = large;
  large.output = cut.output = picture(320, 240);
  for (picture& input : cut.inputs) {
    // The centre begins at an even column: (406 - 320) / 2 = 43 becomes 42, and (300 - 240) / 2 is
    // 30.
    const std::vector<uint8_t> centre = pixels_of(input, {42, 30, 320, 240});
    // Takes over the size and stride of the output; the pixels follow in the next line.
    input = cut.output;
    input.bytes = centre;
  }
  // Makes the sizes of the inputs differ within one call, so each frame has to be centred by its
  // own size.
  large.inputs[2] = cut.inputs[2];
  ASSERT_EQ(large.compose(host), QZ_LX_ERR_NONE);
  ASSERT_EQ(cut.compose(host), QZ_LX_ERR_NONE);
  EXPECT_TRUE(large.output == cut.output);
}

TEST_F(hdr_reference, is_close_to_version_1) {
  // Version 2 has darker strong colours, less of what only the dark frame shows, and towards the
  // right and lower edges another light.
  const struct {
    int width, height;
    scene::area part;
  } cases[] = {{640, 480, {0, 0, 240, 480}},  // left of the window, and below it
               {640, 480, {0, 270, 480, 210}},
               {1700, 250, {0, 200, 1040, 50}}};
  for (const auto& [width, height, part] : cases) {
    const std::array shots = scene::bracket(width, height);
    hdr_call call(shots);
    // The fixture runs version 2, so version 1 needs a host of its own, which lasts for this
    // statement.
    ASSERT_EQ(call.compose(hdr_host(plain_log)), QZ_LX_ERR_NONE);
    EXPECT_LT(mean_difference(composed(shots), call.output, part), 3.5) << width;
  }
}

TEST_F(hdr_reference, takes_the_noise_of_a_dim_scene_for_no_motion) {
  std::array<scene::shot, 3> shots = scene::bracket(640, 480);
  for (scene::shot& shot : shots) {
    shot.ev -= 2;
    // If this noise passed for motion, the other frames would be shut out and the result would be
    // as noisy as the middle one. Less noise shows that they were merged.
    shot.noise.photon = 0.03;
  }
  const scene::area flat = scene::landmarks_of(640, 480).flat;
  EXPECT_LT(noise(composed(shots), flat), noise(scene::draw(shots[1]), flat));
}

TEST_F(hdr_reference, composes_a_burst_that_is_perfectly_still) {
  // One shot three times has neither motion nor any difference in exposure, so estimates that
  // measure such differences get zero everywhere.
  const scene::shot shot = scene::bracket(320, 240)[1];
  const picture result = composed({shot, shot, shot});
  EXPECT_EQ(take_errors(), usual_errors(QZ_LX_TARGET_REF));
  EXPECT_GT(correlation(result, scene::draw(shot), {0, 0, 320, 240}), 0.99);
}

TEST_F(hdr_reference, composes_at_the_size_of_the_middle_frame_and_cuts_the_centre) {
  hdr_call whole(scene::bracket(406, 300));
  hdr_call cut = whole;
  cut.output = picture(320, 240);
  picture larger(410, 300);
  // 450 rows are the 300 of luma and the 150 of chroma that follow them. The offset of 2 centres
  // 406 columns in 410 and, being even, keeps the chroma pairs together.
  for (int y = 0; y < 450; y++) std::copy_n(cut.inputs[0].luma(y), 406, larger.luma(y) + 2);
  cut.inputs[0] = larger;
  ASSERT_EQ(whole.compose(host), QZ_LX_ERR_NONE);
  ASSERT_EQ(cut.compose(host), QZ_LX_ERR_NONE);
  // The other target cuts its inputs first. Here the whole picture is composed before the cut, so
  // the result equals the same part of the full one.
  EXPECT_TRUE(pixels_of(cut.output) == pixels_of(whole.output, {42, 30, 320, 240}));
}

TEST_F(hdr_reference, falls_back_to_the_middle_frame_and_succeeds) {
  std::array<scene::shot, 3> shaky = scene::bracket(320, 240), unequal = shaky;
  shake(shaky[0]);
  shake(shaky[2]);
  // The output of this case is 238 rows high too, since an input smaller than the output would be
  // refused as a wrong call.
  unequal[2].height = 238;
  const std::pair<std::array<scene::shot, 3>, scene::area> cases[] = {
      {shaky, {0, 0, 320, 240}},
      {shaky, {10, 0, 300, 240}},
      {unequal, {0, 0, 320, 238}},
      {scene::bracket(64, 48), {0, 0, 64, 48}},
      {scene::bracket(2, 2), {0, 0, 2, 2}}};
  for (const auto& [shots, part] : cases) {
    hdr_call call(shots);
    const picture middle = call.inputs[1];
    call.output = picture(part.width, part.height, middle.stride);
    // Unlike the host target, this one reports success for a fallback, so the log line is what
    // tells it from a composition.
    EXPECT_EQ(call.compose(host), QZ_LX_ERR_NONE);
    EXPECT_EQ(std::ranges::count(take_host_lines(), "[I][QZ_LX_HDR_V2::] HDR fallback!"), 1);
    EXPECT_TRUE(pixels_of(call.output) == pixels_of(middle, part));
  }
}

// The same picture as Y U Y V; its buffer is kept as a picture of twice the width.
qz_frame pack(const picture& from, picture& buffer) {
  // The returned frame points into this buffer, so the caller must keep it until the frame is no
  // longer used.
  buffer = picture(2 * from.width, from.height);
  for (int y = 0; y < from.height; y++) {
    for (int x = 0; x < from.width; x++) {
      buffer.luma(y)[2 * x] = from.luma(y)[x];
      // Even columns get U and odd ones V, as NV12 stores them in the same order. Each chroma row
      // serves two rows of the picture, hence y / 2.
      buffer.luma(y)[2 * x + 1] = from.chroma(y / 2)[x];
    }
  }
  return {buffer.luma(0),
          buffer.stride * from.height,
          from.width,
          from.height,
          qz_frame_format_yuy2,
          buffer.stride,
          0};
}

TEST_P(hdr_picture, takes_packed_post_views) {
  const std::array<scene::shot, 3> shots = scene::bracket(320, 240);
  hdr_call call(shots);
  hdr_arguments arguments = call.arguments();
  picture buffers[2] = {{2, 2}, {2, 2}};
  // The third post view stays NV12, so one call mixes both formats. The tiny buffers are replaced
  // by pack.
  for (int i = 0; i < 2; i++) arguments.input_pvs[i] = pack(call.input_pvs[i], buffers[i]);
  ASSERT_EQ(arguments.pass_to(host), QZ_LX_ERR_NONE);
  EXPECT_TRUE(call.output == composed(shots));
}

TEST_P(hdr_picture, reads_a_gamma_table_only_if_it_is_whole) {
  const std::array<scene::shot, 3> shots = scene::bracket(320, 240);
  const picture usual = composed(shots);
  std::vector<uint16_t> table(1024);
  // A square root curve from 0 to 255 over 1024 entries, near enough to the default to give a
  // similar picture but not the same.
  for (int i = 0; i < 1024; i++) table[i] = uint16_t(255 * std::sqrt(i / 1023.0));
  const auto with = [&](const uint16_t* values, uint32_t count) {
    hdr_call call(shots);
    hdr_arguments arguments = call.arguments();
    arguments.params = {values, {}, count};
    take_host_lines();
    EXPECT_EQ(arguments.pass_to(host), QZ_LX_ERR_NONE);
    return call.output;
  };
  // The pointer leads to no table, so the count of 1023 must be refused before anything is read
  // through it.
  EXPECT_TRUE(with(reinterpret_cast<const uint16_t*>(0x3f800000), 1023) == usual);
  const picture own = with(table.data(), 1024);
  // With a table of its own the run has no default to report, so even the usual line is missing.
  EXPECT_EQ(take_errors(), lines{});
  EXPECT_FALSE(own == usual);
  EXPECT_LT(mean_difference(own, usual, {0, 0, 320, 240}), 8);
}

TEST_F(hdr, refuses_a_wrong_call_and_writes_nothing) {
  using change = std::function<void(hdr_arguments&)>;
  const std::pair<change, std::string> cases[] = {
      {[](auto& a) { a.count = 2; }, "Unsupported number of input frames (MAX = 3)"},
      {[](auto& a) { a.output.format = 3, a.output_pv.format = 1; },
       "Unsupported frame format (3), only NV12 acceptable\n"},
      {[](auto& a) { a.output_pv.format = 5; },
       "Unsupported frame format (5), only NV12 acceptable\n"},
      {[](auto& a) { a.inputs[2].format = 1; },
       "Unsupported frame format (1), only NV12 acceptable\n"},
      {[](auto& a) { a.inputs[0].width--; },
       "Input frame 0 width (15) is less than output frame width (16)\n"},
      {[](auto& a) { a.inputs[1].height--; },
       "Input frame 1 height (7) is less than output frame height (8)\n"},
      {[](auto& a) { a.inputs[2].stride--; },
       "Input frame 2 stride (15) is less than output frame stride (16)\n"},
      {[](auto& a) { a.inputs[2].size--; },
       "Input frame 2 size (191) is less than output frame size (192)\n"},
      {[](auto& a) { a.input_pvs[1].format = 1; }, "Unsupported postview frame format (1)\n"},
      {[](auto& a) { a.input_pvs[1].width++; },
       "Input postview frame 1 has different width (5) than output postview frame (4)\n"},
      {[](auto& a) { a.input_pvs[0].height++; },
       "Input postview frame 0 has different height (3) than output postview frame (2)\n"},
      {[](auto& a) { a.inputs[1].data = nullptr; }, "Invalid input args."},
      {[](auto& a) { a.output_pv.data = nullptr; }, "Invalid input args."},
      {[](auto& a) { a.output.size--; }, "Invalid input args."},
      {[](auto& a) { a.output.stride--; }, "Invalid input args."},
      {[](auto& a) { a.output.height = -8; }, "Invalid input args."},
      {[](auto& a) { a.inputs[0].height++; }, "Invalid input args."},
      {[](auto& a) { a.input_pvs[2].format = qz_frame_format_yuy2; }, "Invalid input args."},
      {[](auto& a) {
         // All post views shrink alike, so the comparisons between them pass and the height itself
         // has to be refused.
         a.output_pv.height = 1;
         for (qz_frame& it : a.input_pvs) it.height = 1;
       },
       "Invalid input args."},
  };
  const hdr_call before(scene::bracket(16, 8));
  hdr_call call = before;
  const auto expect_refusal = [](qz_lx_err status, const std::string& message) {
    EXPECT_EQ(status, QZ_LX_ERR_BAD_ARGUMENT);
    EXPECT_EQ(take_host_lines(),
              (lines{"[E][QZ_LX_HDR::] " + message, "[E][QZ_LX_HDR::] Invalid HDR inputs."}));
  };
  for (const auto& [spoil, message] : cases) {
    // New arguments for each case, so that exactly one change is in effect and the message can be
    // traced to it.
    hdr_arguments arguments = call.arguments();
    spoil(arguments);
    expect_refusal(arguments.pass_to(host), message);
  }
  const qz_lx_hdr_runtime_params params = {};
  // The three calls get one step further each: first the instance is missing, then the parameters,
  // then the frames. The order of the checks decides which message appears.
  expect_refusal(qz_lx_hdr_compose(nullptr, {}, {}, {}, {}, 3, {}), "HDR instance not set.");
  expect_refusal(qz_lx_hdr_compose(host.instance, {}, {}, {}, {}, 3, {}),
                 "HDR configuration not set.");
  expect_refusal(qz_lx_hdr_compose(host.instance, {}, {}, {}, {}, 3, &params),
                 "Invalid input args.");
  // The frames passed above pointed into this call, so a refusal that came after some writing
  // would show here.
  EXPECT_TRUE(call.inputs == before.inputs && call.output == before.output);
}

// Of a new process, such as ctest starts for each test.
TEST(hdr_without_a_context, composes_as_with_one) {
  hdr_call first(scene::bracket(320, 240)), second = first;
  qz_lx_hdr_instance* instance;
  ASSERT_EQ(qz_lx_hdr_init(&instance, nullptr, 320, 240, nullptr, QZ_LX_TARGET_HOST),
            QZ_LX_ERR_NONE);
  // Runs before any host is made in this test, since a context that had existed earlier could hide
  // what is missing without one.
  EXPECT_EQ(first.arguments().pass_to(instance), QZ_LX_ERR_NONE);
  qz_lx_hdr_uninit(instance);
  EXPECT_EQ(second.compose(hdr_host(plain_log)), QZ_LX_ERR_NONE);
  EXPECT_TRUE(first.output == second.output);
}

TEST_F(hdr, makes_instances_only_for_its_targets) {
  for (const int target : {-1, 2, 6}) {
    // Starts as a valid pointer, so that the null below proves the failed call has cleared it.
    qz_lx_hdr_instance* instance = host.instance;
    EXPECT_EQ(qz_lx_hdr_init(&instance, host.context, 16, 8, nullptr, target),
              QZ_LX_ERR_BAD_ARGUMENT);
    EXPECT_EQ(instance, nullptr);
    EXPECT_EQ(take_host_lines(), lines{"[E][QZ_LX_HDR::] Target not supported."});
  }
  EXPECT_EQ(qz_lx_hdr_init(nullptr, host.context, 16, 8, nullptr, 0), QZ_LX_ERR_BAD_ARGUMENT);
  EXPECT_EQ(qz_lx_hdr_uninit(nullptr), QZ_LX_ERR_BAD_ARGUMENT);
  // Aborting nothing counts as success, whereas the uninit above refuses a null instance.
  EXPECT_EQ(qz_lx_hdr_abort(nullptr), QZ_LX_ERR_NONE);
}

TEST(hdr_tuning, of_level_0_copies_the_middle_frame) {
  const tuning_blob blob(708, {0, 0, 1, 2, 3, 4, 5, 6, 7, 8});
  // The host logs its tuning as it is made, so the log must be emptied before that and not after.
  take_host_lines();
  const hdr_host host(plain_log, &blob.data);
  // The values after the first are 0 to 8 in order, so a field read from the wrong place would
  // show a wrong number.
  EXPECT_EQ(take_host_lines(),
            lines{"[I][QZ_LX_HDR::] HDR data: hdr_level (0), dg_luma_thr (1), dg_chroma_thr (2), "
                  "luma_highlights (3), luma_mid_tones (4), luma_shadows (5), luma_sharpness (6), "
                  "chroma_highlights_sat (7), chroma_transient_width (8)."});

  hdr_call call(scene::bracket(64, 48), {70, 70, 70});
  call.output.bytes.resize(call.inputs[1].bytes.size());
  hdr_arguments arguments = call.arguments();
  picture buffer(2, 2);
  // The middle post view is packed while the output wants NV12, so even a bypass has to convert
  // it.
  arguments.input_pvs[1] = pack(call.input_pvs[1], buffer);
  EXPECT_EQ(arguments.pass_to(host), QZ_LX_ERR_NONE);
  EXPECT_TRUE(pixels_of(call.output) == pixels_of(call.inputs[1]));
  EXPECT_TRUE(call.output_pv == call.input_pvs[1]);
  EXPECT_EQ(take_host_lines(), lines{"[I][QZ_LX_HDR::] Bypassing HDR."});

  // A bypass copies the frame whole and does not cut out the centre as composing does, so an
  // output two rows lower is refused.
  call.output = picture(64, 46);
  EXPECT_EQ(call.compose(host), QZ_LX_ERR_SIZE_MISMATCH);
  EXPECT_EQ(take_host_lines().back(), "[E][QZ_LX_HDR::] Input and output sizes do not match.");
}

}  // namespace

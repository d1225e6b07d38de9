// Copies and conversions of frames against their plain formulas.
#include "util/frame_convert.h"

#include <set>

#include "plain_colors.h"
#include "util/color_layouts_loops.h"

namespace {

constexpr int nv12 = qz_frame_format_nv12;
constexpr int yuv420 = qz_frame_format_yuv420;
constexpr int yuv444 = qz_frame_format_yuv444;
constexpr int raw = qz_frame_format_raw;
constexpr int rgba32 = qz_frame_format_rgba32;
constexpr int yuy2 = qz_frame_format_yuy2;

// Both tables are indexed by the number of the format, 0 to 10: bytes per pixel in a row, then the
// rows of all planes in halves of the height, where 3 stands for one and a half heights.
constexpr int pixel_sizes[] = {1, 1, 1, 1, 4, 2, 2, 2, 2, 2, 2};
constexpr int half_heights[] = {3, 3, 6, 2, 2, 2, 3, 3, 6, 2, 6};

// A frame of any format, with a random stride.
test_frame any_frame(dice& roll, ruk_size size, int format) {
  const int stride = size.width * pixel_sizes[format] + roll.between(0, 9);
  const int bytes = half_heights[format] * size.height * stride / 2;
  test_frame frame(roll, bytes, 1, bytes, raw);
  // Only the record is replaced; the random bytes, allocated as one long raw row, stay with the
  // test_frame.
  static_cast<qz_frame&>(frame) = {frame.data, bytes, size.width, size.height, format, stride, 0};
  return frame;
}

qz_frame as_format(qz_frame frame, int format) {
  // The frame comes by value but its data pointer is copied, so the result views the same pixels.
  // The tests of conversion in place depend on it.
  frame.format = format;
  return frame;
}

plain_picture picture_of(const qz_frame& frame, int red_byte = 0) {
  const plane<uint8_t> first = luma_of(frame);
  // The interleaved chroma starts in the row right after the luma, with the same stride.
  if (frame.format == nv12) return plain_picture::nv12(first, first[frame.height]);
  if (frame.format == rgba32) return plain_picture::packed(first, 4, red_byte);
  if (frame.format == raw) return {plain_picture::gray, {first, {}, {}}};
  // A format without a branch above ends up here as yuv444, so callers must keep others such as
  // yuy2 away.
  return {frame.format == yuv420 ? plain_picture::yuv420 : plain_picture::yuv444, planes_of(frame)};
}

// White, blue, red and their opposites are the extremes of every channel.
TEST(frame_convert, pixels_stay_within_a_byte) {
  const auto yuv_of = [](rgb_pixel pixel) {
    const auto [y, u, v] = qz_lx_rgb_to_yuv_pixel(pixel);
    return std::tuple(y, u, v);
  };
  // Chroma is signed and centred on 0. Blue has 0.114 * 255 = 29 as luma and takes u to 127, while
  // yellow reaches -128, the lowest that a signed byte holds.
  EXPECT_EQ(yuv_of({255, 255, 255}), std::tuple(255, 0, 0));
  EXPECT_EQ(yuv_of({0, 0, 255}), std::tuple(29, 127, -21));
  EXPECT_EQ(yuv_of({255, 255, 0}), std::tuple(226, -128, 21));
  EXPECT_EQ(yuv_of({255, 0, 0}), std::tuple(76, -43, 127));
  EXPECT_EQ(yuv_of({0, 255, 255}), std::tuple(179, 43, -127));
}

TEST(frame_convert, follows_the_formulas_and_refuses_other_pairs_silently) {
  const std::set<std::pair<int, int>> offered = {
      {nv12, nv12},     {yuv420, nv12},   {raw, nv12},   {yuy2, nv12},     {nv12, yuv420},
      {yuv420, yuv420}, {yuv444, yuv420}, {raw, yuv420}, {yuv444, yuv444}, {yuv420, yuv444},
      {rgba32, yuv444}, {yuv444, rgba32}, {nv12, yuy2}};
  dice roll;
  test_log log;
  for (const ruk_size size : conversion_sizes) {
    for (int from = 0; from <= 10; from++) {
      const test_frame src = any_frame(roll, size, from);
      for (int to = 0; to <= 10; to++) {
        SCOPED_TRACE(testing::Message() << from << " to " << to << ", width " << size.width);
        const test_frame dst = any_frame(roll, size, to);
        const bool converts = offered.contains({from, to});
        // In spite of its name the function picks the conversion from the two formats, so all 121
        // pairs go through it.
        ASSERT_EQ(convert_nv12_to_yuv420(&src, &dst), converts ? 0 : -1);
        if (!converts || from == yuy2 || to == yuy2) continue;
        // Red is the third byte of a source pixel but the first of a written one.
        EXPECT_TRUE(is_conversion(picture_of(src, 2), picture_of(dst, 0)));
      }
    }
  }
  EXPECT_EQ(log.take(), lines{});
}

TEST(frame_convert, makes_new_frames_to_packed_422_and_back) {
  dice roll;
  const test_frame src(roll, 34, 6, 37);
  const owned_frame packed = qz_convert_frame(src, yuy2);
  ASSERT_TRUE(packed);
  // Two pixels share four bytes, luma in the even ones, so byte 7 is the second chroma sample of
  // the second pair. Row 3 takes it from chroma row 3 / 2 = 1, where it is byte 3.
  EXPECT_EQ(luma_of(*packed)[3][7], chroma_pairs_of(src)[1][3]);
  EXPECT_TRUE(is_conversion(picture_of(src), picture_of(*qz_convert_frame(*packed, nv12))));
  EXPECT_FALSE(qz_convert_frame(src, raw));
  EXPECT_FALSE(qz_convert_frame(src, 11));

  const test_frame odd = any_frame(roll, {5, 3}, yuy2), unpacked = any_frame(roll, {5, 3}, nv12);
  ASSERT_EQ(convert_nv12_to_yuv420(&odd, &unpacked), 0);
  // With an odd width and height only the luma is compared, which is every second byte of the
  // packed row.
  for (int i = 0; i < 15; i++) {
    EXPECT_EQ(luma_of(unpacked)[i / 5][i % 5], luma_of(odd)[i / 5][i % 5 * 2]);
  }
}

TEST(frame_convert, in_place_is_the_same_for_any_size_and_stride) {
  dice roll;
  with_both_builds([&] {
    for (int height = 1; height <= 45; height++) {
      for (const int width : {1, 2, 3, 5, 70}) {
        for (const int stride : {width, width + 1}) {
          SCOPED_TRACE(testing::Message() << width << " x " << height << ", stride " << stride);
          const test_frame original(roll, width, height, stride);
          const test_frame frame = original;
          const qz_frame planar = as_format(frame, yuv420);
          // Both records share one block, so the chroma is rearranged over itself; converting back
          // must restore the samples.
          ASSERT_EQ(convert_nv12_to_yuv420(&frame, &planar), 0);
          ASSERT_TRUE(is_conversion(picture_of(original), picture_of(planar)));
          ASSERT_EQ(convert_nv12_to_yuv420(&planar, &frame), 0);
          ASSERT_TRUE(is_conversion(picture_of(original), picture_of(frame)));
        }
      }
    }
  });
}

TEST(frame_convert, in_place_without_memory_leaves_the_frame_alone) {
  dice roll;
  test_log log;
  const test_frame original(roll, 8, 8, 8);
  const test_frame frame = original;
  const qz_frame planar = as_format(frame, yuv420);
  const without_memory none;
  EXPECT_EQ(convert_nv12_to_yuv420(&frame, &planar), -1);
  EXPECT_EQ(convert_nv12_to_yuv420(&planar, &frame), -1);
  // Scratch memory has to be obtained before the first write, else a failure would leave the
  // samples half rearranged.
  EXPECT_EQ(frame.bytes, original.bytes);
  EXPECT_EQ(log.take(), (lines{"[QZ_LX_FRAME:convert_nv12_to_yuv420:] Out of memory",
                               "[QZ_LX_FRAME:convert_yuv420_to_nv12:] Out of memory"}));
}

TEST(frame_convert, is_the_same_for_any_workers) {
  dice roll;
  const test_frame src(roll, 1100, 1000, 1101);
  is_the_same_for_any_workers([&] {
    owned_frame frame = qz_convert_frame(src, yuv420);
    for (const int format : {yuv444, rgba32, yuv444, yuv420, nv12}) {
      // The new frame is complete before the assignment frees its source.
      frame = qz_convert_frame(*frame, format);
    }
    // 1000 rows of luma and 500 of chroma pairs.
    return samples_of(luma_of(*frame).band(0, 1500));
  });
}

TEST(frame_copy, takes_every_row_with_each_stride) {
  dice roll;
  for (const ruk_size size : conversion_sizes) {
    for (const int format : {0, 2, 3, 4, 5, 9, 10}) {
      const test_frame src = any_frame(roll, size, format);
      const test_frame dst = any_frame(roll, size, format);
      // Leaves out the padding after each row, which differs as the strides are drawn separately.
      const ruk_rect all = {0, 0, size.width * pixel_sizes[format],
                            half_heights[format] * size.height / 2};
      ASSERT_EQ(qz_copy_frame(&src, &dst), 0);
      EXPECT_EQ(samples_of(luma_of(dst).region(all)), samples_of(luma_of(src).region(all)));
    }
  }
}

TEST(frame_copy, moves_one_channel_and_leaves_the_others) {
  dice roll;
  const test_frame src(roll, 71, 7, 73);
  for (int channel = 0; channel < 3; channel++) {
    const test_frame before(roll, 71, 7, 72);
    const test_frame dst = before;
    const ruk_size size = picture_of(src).channels[channel].size();
    const test_plane samples(roll, size.width, size.height);
    ASSERT_EQ(qz_copy_nv12_channel(&src, samples, channel), 0);
    ASSERT_EQ(qz_copy_to_nv12_channel(samples, &dst, channel), 0);
    // The chroma channels have 7 / 2 = 3 rows, so row 2 is their last. The picture takes x before
    // y, the plane its row first.
    EXPECT_EQ(samples[2][33], picture_of(src).at(channel, 33, 2));
    // Expects the copied channel from src and the other two as they were in dst.
    const auto from = [&](int k) { return picture_of(k == channel ? src : before).channels[k]; };
    // The steps say that chroma samples of one kind lie 2 bytes apart.
    const plain_picture expected = {plain_picture::yuv420, {from(0), from(1), from(2)}, {1, 2, 2}};
    EXPECT_TRUE(is_conversion(expected, picture_of(dst)));
  }
}

TEST(frame_copy, says_why_it_refuses) {
  dice roll;
  test_log log;
  const test_frame frame(roll, 4, 4, 4), narrow(roll, 2, 2, 4), low(roll, 4, 2, 4);
  const qz_frame planar = as_format(frame, yuv420);
  const qz_frame deep = as_format(frame, qz_frame_format_planar16);
  const qz_frame hollow = {nullptr, 24, 4, 4, nv12, 4, 0};
  const test_plane samples(roll, 2, 2);
  const plane<uint8_t> none = {};
  const auto refuses = [&](int status, const std::string& message) {
    EXPECT_EQ(status, -1) << message;
    const lines logged = log.take();
    EXPECT_TRUE(logged.size() == 1 && logged[0].ends_with("] " + message)) << message;
  };
  refuses(qz_copy_frame(nullptr, nullptr), "Input frame is NULL.");
  refuses(qz_copy_frame(&frame, nullptr), "Output frame is NULL.");
  // Width and height differ too, but the format is compared first.
  refuses(qz_copy_frame(&planar, &narrow), "Frame format of the both frames should be the same.");
  refuses(qz_copy_frame(&frame, &narrow), "Width of the both frames should be the same.");
  refuses(qz_copy_frame(&frame, &low), "Height of the both frames should be the same.");
  refuses(qz_copy_frame(&deep, &deep), "Unsupported frame format (8)!");
  refuses(qz_copy_frame(&frame, &hollow), "Failed to copy image plane.");
  // The channel 3 is wrong in four calls but is blamed only once frame, format and plane are
  // right, so these are checked before it.
  refuses(qz_copy_nv12_channel(nullptr, none, 3), "Input frame is NULL.");
  refuses(qz_copy_nv12_channel(&planar, none, 3), "Incorrect frame format.");
  refuses(qz_copy_nv12_channel(&frame, none, 3), "Ouput plane is NULL.");
  refuses(qz_copy_nv12_channel(&frame, samples, 3), "Invalid YUV channel.");
  refuses(qz_copy_nv12_channel(&hollow, samples, 0), "Failed to copy Y plane.");
  refuses(qz_copy_to_nv12_channel(none, nullptr, -1), "Input plane is NULL.");
  refuses(qz_copy_to_nv12_channel(samples, nullptr, -1), "Ouput frame is NULL.");
  refuses(qz_copy_to_nv12_channel(samples, &planar, -1), "Incorrect frame format.");
  refuses(qz_copy_to_nv12_channel(samples, &frame, -1), "Invalid YUV channel.");
  // Bad arguments are logged, unlike a pair of formats that has no conversion, which just returns
  // -1.
  refuses(convert_nv12_to_yuv420(&hollow, &planar), "Invalid input arguments.");
  refuses(convert_nv12_to_yuv420(&planar, &low), "Invalid input arguments.");
}

}  // namespace

// Float images, and frames converted to them and back.
#include "util/float_image.h"

#include "plain_colors.h"
#include "plain_floats.h"

namespace {

// For NV12 the row after the last luma row is taken as the start of the interleaved chroma, so
// both must lie in one buffer with the same stride. A raw frame has only luma and becomes a gray
// picture with empty chroma planes.
plain_picture picture_of(const qz_frame& frame) {
  const plane<uint8_t> luma = luma_of(frame);
  if (frame.format == qz_frame_format_nv12) return plain_picture::nv12(luma, luma[luma.height]);
  if (frame.format == qz_frame_format_raw) return {plain_picture::gray, {luma, {}, {}}};
  return {plain_picture::yuv420, planes_of(frame)};
}

// The source has 3 bytes of padding in each row and the destination none, so a conversion that
// mixes up stride and width is noticed.
void converts_there_and_back(ruk_size size, int format) {
  dice roll;
  const test_frame src(roll, size.width, size.height, size.width + 3, format);
  const test_frame dst(roll, size.width, size.height, size.width, format);
  ovz_yuv_image image = image_for(src);
  ASSERT_EQ(qz_lx_convert_qz_frame_to_ovz_yuv_image(&src, &image), QZ_LX_ERR_NONE);
  const plain_picture bytes = picture_of(src);
  for (int k = 0; k < 3; k++) {
    const int width = image[k].width;
    for (int i = 0; i < width * image[k].height; i++) {
      // A byte over 256 is exact in a float, so no tolerance is needed. The samples are read as
      // one run, which holds only because the planes of the image have no padding. A raw source is
      // compared as YUV too, so its chroma is checked as well.
      ASSERT_EQ(image[k].data[i] * 256, bytes.as(plain_picture::yuv420, k, i % width, i / width));
    }
  }
  ASSERT_EQ(qz_lx_convert_ovz_yuv_image_to_qz_frame(&image, &dst), QZ_LX_ERR_NONE);
  EXPECT_TRUE(is_conversion(bytes, picture_of(dst)));
}

TEST(float_image, holds_the_bytes_over_256_and_gives_them_back) {
  with_both_builds([] {
    for (const int format : {qz_frame_format_nv12, qz_frame_format_yuv420, qz_frame_format_raw}) {
      for (const ruk_size size : conversion_sizes) converts_there_and_back(size, format);
    }
  });
  converts_there_and_back({1025, 1025}, qz_frame_format_nv12);  // in several bands
}

TEST(float_image, is_rounded_down_and_held_to_the_range_of_a_byte) {
  // 0.5039 * 256 is about 128.998 and gives 128, not 129. 1 would give 256 and is held to 255, and
  // NaN becomes 0.
  const std::pair<float, uint8_t> cases[] = {{0.5039f, 128}, {1, 255},    {1e20f, 255},
                                             {-0.01f, 0},    {-1e20f, 0}, {NAN, 0}};
  dice roll;
  const test_frame frame(roll, 70, 2, 70);
  const ovz_yuv_image image = image_for(frame);
  with_both_builds([&] {
    for (const auto& [sample, byte] : cases) {
      // At 70 by 2 the luma has 140 samples and each chroma plane 35 by 1, which add up to the 210
      // bytes compared below.
      for (int k = 0; k < 3; k++) std::fill_n(image[k].data, k == 0 ? 140 : 35, sample);
      qz_lx_convert_ovz_yuv_image_to_qz_frame(&image, &frame);
      EXPECT_EQ(frame.bytes, std::vector<uint8_t>(210, byte)) << sample;
    }
  });
}

TEST(float_image, has_no_planes_without_a_size_and_is_none_without_memory) {
  const without_memory none;
  // With 0 as the third argument no samples are needed, so an image comes back although memory is
  // refused. With 2 there, the result is null.
  const ovz_yuv_image image = *qz_lx_ovz_yuv_image_alloc(4, 4, 0, 2);
  EXPECT_TRUE(!image.y.data && !image.u.data && !image.v.data && image.y.width == 4);
  EXPECT_FALSE(qz_lx_ovz_yuv_image_alloc(4, 4, 2, 2));
}

TEST(float_image, says_why_it_refuses_and_writes_nothing) {
  dice roll;
  test_log log;
  const test_frame frame(roll, 4, 4, 4), low(roll, 4, 2, 4), thin(roll, 1, 4, 1);
  const test_frame deep(roll, 4, 4, 8, qz_frame_format_raw16);
  ovz_yuv_image image = image_for(frame), hollow = image_for(thin);
  // Taking the log each time leaves one line to judge per refusal. Only its end is compared, as
  // the start names the function.
  const auto refuses = [&](qz_lx_err status, const std::string& message) {
    EXPECT_EQ(status, QZ_LX_ERR_BAD_ARGUMENT) << message;
    const lines logged = log.take();
    EXPECT_TRUE(logged.size() == 1 && logged[0].ends_with("] " + message)) << message;
  };
  const auto there = qz_lx_convert_qz_frame_to_ovz_yuv_image;
  const auto back = qz_lx_convert_ovz_yuv_image_to_qz_frame;
  // With both pointers null, the complaint is about the input, so that is checked first.
  refuses(there(nullptr, nullptr), "Pointer to input qz_frame is NULL");
  refuses(there(&frame, nullptr), "Pointer to output ovz_yuv_image is NULL");
  // An image made for a frame one sample wide is refused in the same words as a null one.
  refuses(there(&thin, &hollow), "Pointer to output ovz_yuv_image is NULL");
  refuses(there(&low, &image), "Input and output image should be of equal dimensions.");
  refuses(there(&deep, &image), "Input frame format not supported");
  refuses(back(nullptr, nullptr), "Pointer to input ovz_yuv_image is NULL");
  refuses(back(&image, nullptr), "Pointer to output qz_frame is NULL");
  refuses(back(&image, &low), "Input and output image should be of equal dimensions.");
  refuses(back(&image, &deep), "Output frame format not supported");
  // All 16 luma samples are still 0 after the refused calls.
  EXPECT_EQ(samples_of(image.y), std::vector<float>(16));
}

TEST(float_image, statuses_become_those_of_the_host) {
  // The index is the algorithm's status and the value the host's error; statuses 1 and 4 share the
  // error 2.
  const int errors[] = {0, 2, 4, 32, 2};
  for (int k = 0; k < 5; k++) EXPECT_EQ(qz_lx_ovz_status_to_error(qz_lx_algo_status(k)), errors[k]);
}

}  // namespace

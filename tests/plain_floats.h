// What the plain statements of the noise filters share: whole images of floats, and new planes.
#pragma once

#include "library_test.h"
#include "ull/float_plane.h"
#include "ull/float_resample.h"
#include "util/float_image.h"

inline ovz_yuv_image image_for(const qz_frame& frame) {
  return *qz_lx_ovz_yuv_image_alloc(frame.width, frame.height, frame.width / 2, frame.height / 2);
}

inline ovz_yuv_image floats_of(const qz_frame& frame) {
  ovz_yuv_image image = image_for(frame);
  EXPECT_EQ(qz_lx_convert_qz_frame_to_ovz_yuv_image(&frame, &image), QZ_LX_ERR_NONE);
  return image;
}

inline owned_plane<float> resampled(float_source src, ruk_size size, resampling how) {
  owned_plane<float> dst(size);
  EXPECT_EQ(qz_lx_float_resample(src, dst, how), QZ_LX_ALGO_OK);
  return dst;
}

// An NV12 frame of any stride, whose bytes are sample(x, y): the chroma lies below the luma.
template <class Sample>
test_frame painted_frame(dice& roll, ruk_size size, Sample sample) {
  const test_frame frame(roll, size.width, size.height, size.width + roll.between(0, 9));
  for (int y = 0; y < size.height * 3 / 2; y++) {
    for (int x = 0; x < size.width; x++) luma_of(frame)[y][x] = std::clamp(sample(x, y), 0, 255);
  }
  return frame;
}

// Whichever allocation of run() fails, that is its status and `output` stays as it was.
template <class Run>
void fails_cleanly_without_memory(const test_frame& output, Run run) {
  const std::vector<uint8_t> before = output.bytes;
  for (int index = 0;; index++) {
    const failing_allocation failure(index);
    const qz_lx_err status = run();
    ASSERT_EQ(status, failure.happened() ? QZ_LX_ERR_NO_MEMORY : QZ_LX_ERR_NONE) << index;
    if (!failure.happened()) return;
    ASSERT_EQ(output.bytes, before) << index;
  }
}

// The strides, sizes and planes of frames.
#include "library_test.h"

namespace {

TEST(frame, has_aligned_rows_and_room_for_its_planes) {
  // The stride is the row's bytes rounded up, to 64 for nv12 (1030 to 1088) and to 128 for yuv420
  // (1030 to 1152). The size counts the rows of all planes, and an odd height keeps its half row:
  // 3 rows of nv12 make 4.5 * 4096 = 18432.
  const struct {
    int width, height, format, stride, size;
  } cases[] = {
      {1920, 1080, qz_frame_format_nv12, 1920, 1920 * 1620},
      {1030, 600, qz_frame_format_nv12, 1088, 1088 * 900},
      {4096, 3, qz_frame_format_nv12, 4096, 18432},
      {1030, 600, qz_frame_format_yuv420, 1152, 1152 * 900},
      {129, 3, qz_frame_format_yuv420, 256, 1152},
      {65, 5, qz_frame_format_yuv444, 128, 128 * 15},
      {17, 5, qz_frame_format_rgba32, 128, 128 * 5},
      {66, 4, qz_frame_format_yuv420_16, 256, 256 * 6},
      {33, 4, qz_frame_format_yuv444_16, 128, 128 * 12},
  };
  for (const auto [width, height, format, stride, size] : cases) {
    const owned_frame frame(qz_alloc_frame(width, height, format));
    ASSERT_TRUE(frame);
    EXPECT_EQ(frame->stride, stride);
    EXPECT_EQ(frame->size, size);
    EXPECT_EQ(reinterpret_cast<uintptr_t>(frame->data) % platform::page_size(), 0u);
    // Writing all of size makes a block shorter than its record claims likely to fault here.
    std::memset(frame->data, 0, frame->size);
  }
}

TEST(frame, that_cannot_be_is_null) {
  EXPECT_EQ(qz_alloc_frame(8, 8, 11), nullptr);
  EXPECT_EQ(qz_alloc_frame(8, 8, -1), nullptr);
  EXPECT_EQ(qz_alloc_frame(0, 8, qz_frame_format_raw), nullptr);
  EXPECT_EQ(qz_alloc_frame(8, 0, qz_frame_format_raw), nullptr);
  // 40000 * 40000 still fits 32 signed bits, but the chroma rows bring it to 2.4 billion, which
  // does not.
  EXPECT_EQ(qz_alloc_frame(40000, 40000, qz_frame_format_nv12), nullptr);
  EXPECT_EQ(qz_alloc_frame(INT32_MAX, INT32_MAX, qz_frame_format_rgba32), nullptr);
  // Comes last, so that the refusals above owe nothing to a lack of memory.
  const without_memory none;
  EXPECT_EQ(qz_alloc_frame(8, 8, qz_frame_format_raw), nullptr);
}

TEST(frame, planes_follow_each_other) {
  dice roll;
  test_frame frame(roll, 6, 5, 7, qz_frame_format_yuv420);
  const auto [y, u, v] = *qz_frame_get_planes(frame);
  EXPECT_EQ(u.data - y.data, 35);
  // The chroma planes start 8 bytes apart, which is 35 / 4, although two rows of step 3 fill only
  // 6.
  EXPECT_EQ(v.data - y.data, 43);
  EXPECT_TRUE(v.step == 3 && v.width == 3 && v.height == 2);
  frame.format = qz_frame_format_nv12;
  EXPECT_FALSE(qz_frame_get_planes(frame));
}

TEST(frame, over_another_buffer_must_fit) {
  test_log log;
  char byte;
  // Only the size in the record counts for the fit: the buffer is really one byte, so a view must
  // not touch the samples.
  qz_frame source = {&byte, 1920 * 1620, 1, 1, qz_frame_format_raw, 1, 0};
  EXPECT_EQ(qz_frame_alloc_view(source, 1900, 1080, qz_frame_format_nv12)->stride, 1920);
  EXPECT_FALSE(qz_frame_alloc_view(source, 1920, 1080, qz_frame_format_yuv420));
  source.size--;
  EXPECT_FALSE(qz_frame_alloc_view(source, 1920, 1080, qz_frame_format_nv12));

  EXPECT_EQ(qz_frame_alloc_container(100, 10, 0, nullptr, 0, qz_frame_format_yuv420)->size, 1920);
  // 15 rows of 101 are exactly 1515 bytes, so one byte less is refused. A stride given by the
  // caller is kept as it is.
  EXPECT_EQ(qz_frame_alloc_container(100, 10, 101, &byte, 1515, qz_frame_format_nv12)->stride, 101);
  EXPECT_FALSE(qz_frame_alloc_container(100, 10, 101, &byte, 1514, qz_frame_format_nv12));
  EXPECT_EQ(log.take(), lines{});
  EXPECT_FALSE(qz_frame_alloc_container(8, 8, 0, nullptr, 0, qz_frame_format_yuy2));
  EXPECT_EQ(log.take(), lines{"[QZ_LX_FRAME:qz_frame_alloc_container:] Invalid input args."});
}

TEST(frame, for_the_unit_lies_in_the_memory_of_the_host) {
  // Static, as lambdas that become plain function pointers cannot capture. It returns to 0 only if
  // the block is freed with the size it was requested with.
  static size_t held = 0;
  qz_lx_acc_api acc = {};
  const qz_lx_mem_callbacks mem = {[](void*, size_t size) { return std::malloc(held = size); },
                                   [](void*, void* block, size_t size, qz_lx_acc_api*) {
                                     held -= size;
                                     std::free(block);
                                   }};
  const qz_lx_context context = {&acc, nullptr, &mem};
  qz_frame_ext* record;
  const auto frame = qz_alloc_frame_ext(&context, 100, 10, qz_frame_format_yuv420, &record);
  ASSERT_TRUE(frame && record);
  EXPECT_TRUE(frame->stride == 128 && frame->size == 128 * 20 && held == 128 * 20);
  qz_free_frame_ext(&context, record);
  EXPECT_EQ(held, 0u);

  test_log log;
  EXPECT_FALSE(qz_alloc_frame_ext(&context, 100, 10, qz_frame_format_yuv444, &record));
  const qz_lx_context plain = {};
  const without_memory none;
  EXPECT_FALSE(qz_alloc_frame_ext(&plain, 100, 10, qz_frame_format_nv12, &record));
  // A failed call leaves null here, not the freed record of the first call.
  EXPECT_EQ(record, nullptr);
  EXPECT_EQ(log.take(), lines{"[QZ_LX_FRAME:qz_alloc_frame_ext:] Out of memory!"});
}

}  // namespace

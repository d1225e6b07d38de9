// Planar images: their memory, copies and crops, and conversions against their plain formulas.
#include "util/planar_image.h"

#include <set>

#include "plain_colors.h"

namespace {

// The planes returned are views, so the image must outlive them. Types without a case of their own
// are read as four packed channels, which would be wrong for 16-bit samples or for two_planes.
// Callers therefore come here only with types from a pair that converts.
plain_picture picture_of(const qz_lx_planar_image& image) {
  // Each plane has the image's one stride, even the chroma of 4:2:0, where only width and height
  // are halved, rounding down. A 4 x 1 image thus has chroma planes of no rows.
  const auto of = [&](void* data, int reduction = 1) {
    return plane{static_cast<uint8_t*>(data), image.stride, image.width / reduction,
                 image.height / reduction};
  };
  const plane<uint8_t> first = of(image.plane0);
  switch (image.type) {
    case qz_lx_planar_gray:
      return {plain_picture::gray, {first, {}, {}}};
    case qz_lx_planar_yuv444:
      return {plain_picture::yuv444, {first, of(image.plane1), of(image.plane2)}};
    case qz_lx_planar_yuv420:
      return {plain_picture::yuv420, {first, of(image.plane1, 2), of(image.plane2, 2)}};
    case qz_lx_planar_nv12:
      return plain_picture::nv12(first, of(image.plane1).data);
    case qz_lx_planar_rgb:
      return {plain_picture::rgb, {first, of(image.plane1), of(image.plane2)}};
    case qz_lx_planar_rgb_packed:
      return plain_picture::packed(first, 3, 0);
    default:
      return plain_picture::packed(first, 4, 2);
  }
}

// 65 is one more than 64, so each stride has to step up: 65 bytes a row become 128, 130 become
// 192, 195 become 256 and 260 become 320. The sizes are those strides times the 5 rows, times 1,
// 1.5, 2 or 3 for the further planes, as in 128 * 5 * 3 = 1920.
TEST(planar_image, has_planes_on_pages_and_the_size_of_its_type) {
  const struct {
    int stride, size, planes;
  } types[] = {{128, 640, 1}, {192, 960, 1}, {192, 960, 1},  {128, 1920, 3}, {128, 1280, 3},
               {128, 960, 2}, {128, 960, 2}, {128, 1920, 3}, {256, 1280, 1}, {320, 1600, 1}};
  for (int type = 0; type < 10; type++) {
    const owned_planar_image image(qz_lx_planar_image_alloc(65, 5, type));
    ASSERT_TRUE(image);
    EXPECT_EQ(image->stride, types[type].stride);
    EXPECT_EQ(image->size, types[type].size);
    // Counts the pointers that are set, so a plane the type does not have must be null. Null also
    // passes the page check below, as address 0 leaves no remainder.
    EXPECT_EQ(!!image->plane0 + !!image->plane1 + !!image->plane2, types[type].planes);
    for (const void* data : {image->plane0, image->plane1, image->plane2}) {
      EXPECT_EQ(reinterpret_cast<uintptr_t>(data) % platform::page_size(), 0u);
    }
  }
}

// Refused are types on either side of 0 to 9, an empty side and sizes beyond 32 bits. 30000 *
// 30000 * 3 is 2.7 billion, above INT32_MAX although each factor is small; in the last case a
// single row is already too long.
TEST(planar_image, that_cannot_be_is_null_and_leaves_no_memory) {
  EXPECT_EQ(qz_lx_planar_image_alloc(8, 8, 10), nullptr);
  EXPECT_EQ(qz_lx_planar_image_alloc(8, 8, -1), nullptr);
  EXPECT_EQ(qz_lx_planar_image_alloc(0, 8, qz_lx_planar_gray), nullptr);
  EXPECT_EQ(qz_lx_planar_image_alloc(30000, 30000, qz_lx_planar_rgb), nullptr);
  EXPECT_EQ(qz_lx_planar_image_alloc(INT32_MAX, INT32_MAX, qz_lx_planar_bgra_packed), nullptr);

  // Static, so that both lambdas can reach it without a capture.
  static int blocks = 0;
  const without_memory restores_the_hooks;
  // Two requests succeed and the next one gets null, so the allocation fails when it already holds
  // two blocks. It must give back both to bring the count to 0. Freeing a null pointer would count
  // too and leave the sum below 0.
  ruk_memory.malloc = [](size_t size) {
    return blocks < 2 ? blocks++, std::malloc(size) : nullptr;
  };
  ruk_memory.free = [](void* block) { blocks--, std::free(block); };
  EXPECT_EQ(qz_lx_planar_image_alloc(8, 8, qz_lx_planar_rgb), nullptr);
  EXPECT_EQ(blocks, 0);
}

// The view points into the frame's own bytes. With a stride of 13, the 4 luma rows take 52 bytes,
// where the chroma starts, and the 2 chroma rows bring the size to 78. For the other formats only
// the frame's format field is changed, while its buffer stays.
TEST(planar_image, views_frames_of_three_formats) {
  dice roll;
  test_frame frame(roll, 6, 4, 13);
  const qz_lx_planar_image view = *qz_lx_planar_image_from_frame(frame);
  EXPECT_TRUE(view.type == qz_lx_planar_nv12 && view.stride == 13 && view.size == 78);
  EXPECT_TRUE(view.plane0 == frame.data && view.plane1 == &frame.bytes[52]);
  frame.format = qz_frame_format_raw;
  EXPECT_EQ(qz_lx_planar_image_from_frame(frame)->type, qz_lx_planar_gray);
  frame.format = qz_frame_format_raw16;
  EXPECT_EQ(qz_lx_planar_image_from_frame(frame)->type, qz_lx_planar_raw16);
  frame.format = qz_frame_format_yuv420;
  EXPECT_FALSE(qz_lx_planar_image_from_frame(frame));
}

// Each of the three refused destinations differs from the source in one respect: the last
// argument, the height or the type, where type 9 wraps round to 0. The status is 1 for a refusal
// and 0 for a copy. Images of two_planes are refused even with an equal partner.
TEST(planar_image, is_copied_only_to_its_like) {
  dice roll;
  for (int type = 0; type < 10; type++) {
    const test_planar src(roll, {7, 5}, type, 3), dst(roll, {7, 5}, type, 3);
    EXPECT_EQ(qz_lx_planar_image_copy(src, test_planar(roll, {7, 5}, type, 4)), 1);
    EXPECT_EQ(qz_lx_planar_image_copy(src, test_planar(roll, {7, 4}, type, 3)), 1);
    EXPECT_EQ(qz_lx_planar_image_copy(src, test_planar(roll, {7, 5}, (type + 1) % 10, 3)), 1);
    ASSERT_EQ(qz_lx_planar_image_copy(src, dst), type == qz_lx_planar_two_planes);
    if (type == qz_lx_planar_two_planes) continue;
    for (int k = 0; k < 3; k++) {
      EXPECT_EQ(samples_of(plane_of(dst, k)), samples_of(plane_of(src, k)));
    }
  }
}

// The luma starts at the odd column 3; U and V of NV12 must keep their order all the same.
TEST(planar_image, is_cropped_around_its_centre) {
  // One row for each type up to 8, first the corner in plane 0, then the one in the chroma or
  // further planes. The crop starts at ((13 - 6) / 2, (9 - 4) / 2) = (3, 2). In samples of a row
  // that is column 6 with two bytes a pixel and 9 with three. Halved chroma starts at (1, 1), and
  // interleaved chroma at column 2, the start of a pair. Type 9 needs no row because its crop is
  // refused.
  const ruk_point corners[][2] = {{{3, 2}, {}},     {{6, 2}, {}},     {{6, 2}, {}},
                                  {{3, 2}, {3, 2}}, {{3, 2}, {1, 1}}, {{3, 2}, {2, 1}},
                                  {{3, 2}, {2, 1}}, {{3, 2}, {3, 2}}, {{9, 2}, {}}};
  dice roll;
  for (int type = 0; type < 10; type++) {
    const test_planar src(roll, {13, 9}, type, 1), dst(roll, {6, 4}, type, 2);
    EXPECT_EQ(qz_lx_planar_image_crop_copy(dst, src), 1);
    ASSERT_EQ(qz_lx_planar_image_crop_copy(src, dst), type == qz_lx_planar_bgra_packed);
    if (type == qz_lx_planar_bgra_packed) continue;
    // Stops at the first plane that is empty, so types with fewer planes end early.
    for (int k = 0; k < 3 && !plane_of(dst, k).empty(); k++) {
      const plane<uint8_t> crop = plane_of(dst, k);
      const auto [x, y] = corners[type][k > 0];
      EXPECT_EQ(samples_of(crop),
                samples_of(plane_of(src, k).region(x, y, crop.width, crop.height)));
    }
  }
}

// sources[to] holds the types that can be converted to that type. The table is not symmetric: 8
// can be made from 4, but 4 not from 8. Types 4 and 5 convert to themselves, while nothing
// converts to 0, 1, 2 or 6.
TEST(planar_convert, follows_the_formulas_with_each_stride_and_refuses_other_pairs) {
  const std::set<int> sources[] = {{},        {}, {},        {4, 7, 8, 9}, {0, 3, 4, 5},
                                   {0, 4, 5}, {}, {3, 8, 9}, {3, 4, 7, 9}, {3, 7, 8}};
  dice roll;
  with_both_builds([&] {
    for (const ruk_size size : conversion_sizes) {
      for (int from = 0; from < 10; from++) {
        const test_planar src(roll, size, from);
        for (int to = 0; to < 10; to++) {
          SCOPED_TRACE(testing::Message() << from << " to " << to << ", width " << size.width);
          test_planar dst(roll, size, to);
          const bool converts = sources[to].contains(from);
          ASSERT_EQ(qz_lx_planar_image_convert(&src, &dst), converts ? 0 : -1);
          // The clone brings its own destination, so the same pair is checked a second time with
          // memory that the library laid out. It is null exactly where the conversion returns -1.
          const owned_planar_image clone = qz_lx_planar_image_clone(src, to);
          ASSERT_EQ(bool(clone), converts);
          if (!converts) continue;
          EXPECT_TRUE(is_conversion(picture_of(src), picture_of(dst)));
          EXPECT_TRUE(is_conversion(picture_of(src), picture_of(*clone)));
        }
      }
    }
  });
}

// One destination is a column too narrow, one a row too low, and one has the right size but a
// negative stride. A larger one is accepted: the result then fills its top left 6 x 4 pixels, and
// only these are compared.
TEST(planar_convert, needs_a_destination_that_has_room) {
  dice roll;
  const test_planar src(roll, {6, 4}, qz_lx_planar_yuv444, 0);
  test_planar narrow(roll, {5, 4}, qz_lx_planar_yuv420, 1),
      low(roll, {6, 3}, qz_lx_planar_yuv420, 0), reversed(roll, {6, 4}, qz_lx_planar_yuv420, 0);
  reversed.stride = -6;
  EXPECT_EQ(qz_lx_planar_image_convert(&src, &narrow), -1);
  EXPECT_EQ(qz_lx_planar_image_convert(&src, &low), -1);
  EXPECT_EQ(qz_lx_planar_image_convert(&src, &reversed), -1);
  EXPECT_EQ(qz_lx_planar_image_convert(&src, nullptr), -1);
  EXPECT_EQ(qz_lx_planar_image_convert(nullptr, &low), -1);

  test_planar large(roll, {10, 8}, qz_lx_planar_yuv420, 0);
  ASSERT_EQ(qz_lx_planar_image_convert(&src, &large), 0);
  plain_picture top_left = picture_of(large);
  top_left.channels = top_left.channels.region({0, 0, 6, 4});
  EXPECT_TRUE(is_conversion(picture_of(src), top_left));
}

// Half of one row is no row, so there is no chroma to read and each pixel must come out with three
// equal channels. Byte x of the packed row belongs to pixel x / 3: bytes 3 to 5 all show luma
// sample 1.
TEST(planar_convert, shows_a_single_row_of_420_in_gray) {
  dice roll;
  const test_planar src(roll, {4, 1}, qz_lx_planar_yuv420, 0);
  const owned_planar_image rgb = qz_lx_planar_image_clone(src, qz_lx_planar_rgb_packed);
  for (int x = 0; x < 12; x++) EXPECT_EQ(plane_of(*rgb, 0)[0][x], plane_of(src, 0)[0][x / 3]);
}

}  // namespace

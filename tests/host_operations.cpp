// The operations table as a host meets it: through the dynamic library.
#include <gtest/gtest.h>

#include <cfenv>
#include <cstring>
#include <vector>

#include "lx.h"

namespace {

TEST(operations_table, holds_the_exports_and_the_calls_for_images) {
  const qz_lx_ops_table& ops = *GetLxLibrary();
  // The table is one shared object, so a second call must return the same address.
  EXPECT_EQ(&ops, GetLxLibrary());
  EXPECT_TRUE(ops.init == qz_lx_init && ops.uninit == qz_lx_uninit &&
              ops.hdr_init == qz_lx_hdr_init && ops.hdr_uninit == qz_lx_hdr_uninit &&
              ops.hdr_compose == qz_lx_hdr_compose && ops.ull_init == qz_lx_ull_init &&
              ops.ull_uninit == qz_lx_ull_uninit && ops.ull_compose == qz_lx_ull_compose);
  qz_frame* const frame = ops.frame_alloc(100, 10, qz_frame_format_nv12);
  // Rows are padded: 100 bytes of luma become a stride of 128.
  EXPECT_EQ(frame->stride, 128);
  ops.frame_free(frame);

  qz_lx_planar_image* const images[] = {ops.planar_image_alloc(8, 8, qz_lx_planar_gray),
                                        ops.planar_image_alloc(8, 8, qz_lx_planar_yuv420),
                                        ops.planar_image_alloc(4, 4, qz_lx_planar_yuv420)};
  // The gray level 77 must come through both the conversion and the halving to 4 by 4 unchanged,
  // seen in the last pixel of the first row.
  std::memset(images[0]->plane0, 77, images[0]->size);
  EXPECT_EQ(ops.planar_image_convert(images[0], images[1]), 0);
  EXPECT_EQ(ops.scale_frame(images[1], images[2], qz_lx_scale_interp_bilinear, 0), 0);
  uint8_t* const scaled = static_cast<uint8_t*>(images[2]->plane0);
  EXPECT_EQ(scaled[3], 77);

  uint8_t* const source = static_cast<uint8_t*>(images[1]->plane0);
  // Steep values, cut to a byte, let the bicubic sums fall between whole numbers, where a rounding
  // mode could show.
  for (int i = 0; i < 8 * images[1]->stride; i++) source[i] = uint8_t(7 * i * i);
  // Both runs write into the same image, so each returns a copy of its rows. The mode goes back to
  // nearest after each.
  const auto scaled_in = [&](int rounding_mode) {
    std::fesetround(rounding_mode);
    EXPECT_EQ(ops.scale_frame(images[1], images[2], qz_lx_scale_interp_bicubic, 0), 0);
    std::fesetround(FE_TONEAREST);
    return std::vector(scaled, scaled + 4 * images[2]->stride);
  };
  EXPECT_TRUE(scaled_in(FE_UPWARD) == scaled_in(FE_TONEAREST));
  for (qz_lx_planar_image* image : images) ops.planar_image_free(image);
}

}  // namespace

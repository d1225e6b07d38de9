// The border of a warped frame. Its bands follow the unit's blocks of 64 x 32 pixels.
#include "registration/frame_border.h"

#include <bit>

#include "base/status.h"
#include "base/trace.h"
#include "kit/filter/convolution.h"
#include "util/owned_plane.h"
#include "util/scalar_math.h"
#include "util/tiles.h"

namespace {

// Runs body(x, y) once for each pixel that lies in any of the bands.
template <class Body>
void each_border_pixel(ruk_size size, border_depths depths, const Body& body) {
  const int left_end = std::min(depths.left, size.width);
  const int right_start = std::max(size.width - depths.right, left_end);
  parallel_rows(size, [&](int y) {
    const bool whole_row = y < depths.top || y >= size.height - depths.bottom;
    for (int x = 0; x < left_end; x++) body(x, y);
    for (int x = whole_row ? left_end : right_start; x < size.width; x++) body(x, y);
  });
}

// The bands in whole blocks. A part of a block at the bottom or on the right comes on top of them.
border_depths blocks_within(ruk_point margin, ruk_size size) {
  const int columns = int(round_up(margin.x, 64));
  const int rows = int(round_up(margin.y, 32));
  return {rows, rows + size.height % 32, columns, columns + size.width % 64};
}

// A box filter over a band of the mask, along its columns or rows. Beyond the mask all is 255. The
// gain makes 255 of a box in which radius - 3 taps are 255, so the mask grows as it softens.
qz_lx_err qz_lx_filter_region_1d(plane<uint8_t> mask, ruk_rect band, plane<uint8_t> work,
                                 int radius, bool vertical) {
  if (radius <= 3) return QZ_LX_ERR_BAD_ARGUMENT;
  const int taps = 2 * radius + 1;
  const owned_array<int32_t> ones = new_array<int32_t>(taps);
  if (!ones) return QZ_LX_ERR_NO_MEMORY;
  std::fill_n(ones.get(), taps, 1);
  const int divisor = int(std::bit_floor(unsigned(taps)));
  const int gain = round_half_away(double(float(taps) / float(radius - 3)) * 1024 / divisor);
  const int shift = 10 - std::countr_zero(unsigned(divisor));

  const ruk_point reach = vertical ? ruk_point{0, radius} : ruk_point{radius, 0};
  const ruk_rect window = {band.x - reach.x, band.y - reach.y, band.width + 2 * reach.x,
                           band.height + 2 * reach.y};
  const plane<uint8_t> padded = qz_lx_get_roi(mask, window, {0, ruk_border_const, 255}, work);

  const auto& filter = vertical ? ruk_filter_column_8u_c1 : ruk_filter_row_8u_c1;
  const plane<uint8_t> smooth = mask.region(band);
  const ruk_status status = filter(padded[reach.y] + reach.x, padded.step, smooth.data, smooth.step,
                                   smooth.size(), ones.get(), taps, radius, divisor);
  if (status < 0) return QZ_LX_ERR_INTERNAL;
  const auto amplified = [=](int mean) {
    return std::min(qz_lx_round_shift(mean * gain, shift), 255);
  };
  transform_plane(smooth, amplified, smooth);
  return QZ_LX_ERR_NONE;
}

// Where bands cross, the later one filters what the earlier one has left.
ruk_status qz_lx_border_filter_mask_1d(plane<uint8_t> mask, border_depths depths, int radius) {
  const auto [top, bottom, left, right] = depths;
  const auto [width, height] = mask.size();
  const owned_plane<uint8_t> rows(width, std::max(top, bottom) + 2 * radius);
  const owned_plane<uint8_t> columns(std::max(left, right) + 2 * radius, height);
  LX_CHECK(rows && columns, rukStsMemAllocErr, QZ_LX_LOGGER, "Allocation failed.");

  const struct {
    ruk_rect band;
    bool vertical;
  } sides[] = {{{0, 0, width, top}, true},
               {{0, height - bottom, width, bottom}, true},
               {{0, 0, left, height}, false},
               {{width - right, 0, right, height}, false}};
  for (const auto [band, vertical] : sides) {
    const qz_lx_err status = qz_lx_filter_region_1d(mask, cut_to(band, mask.size()),
                                                    vertical ? rows : columns, radius, vertical);
    LX_CHECK(status == QZ_LX_ERR_NONE, rukStsErr, QZ_LX_LOGGER, "Filter region 1d failed.");
  }
  return rukStsNoErr;
}

// Mask and depths are the luma's; `halvings` is 1 for chroma. The weights add up to 255 / 256, so
// levels above 128 lose one in all of the bands.
void alfa_blend_border_plane(plane<uint8_t> warped, plane<const uint8_t> source,
                             plane<const uint8_t> mask, border_depths depths, int halvings) {
  LX_TRACE(QZ_LX_LOGGER);
  const border_depths own = {depths.top >> halvings, depths.bottom >> halvings,
                             depths.left >> halvings, depths.right >> halvings};
  each_border_pixel(warped.size(), own, [=](int x, int y) {
    const int weight = mask[y << halvings][x << halvings];
    warped[y][x] = qz_lx_round_shift(source[y][x] * weight + warped[y][x] * (255 - weight), 8);
  });
}

}  // namespace

ruk_status qz_lx_preproc_frame_border(const qz_frame& frame, ruk_point margin) {
  LX_TRACE(QZ_LX_LOGGER);
  LX_CHECK(frame.format == qz_frame_format_yuv420, rukStsBadArgErr, QZ_LX_LOGGER,
           "Invalid frame format.");
  const plane<uint8_t> luma = luma_of(frame);
  each_border_pixel(luma.size(), blocks_within({margin.x + 64, margin.y}, luma.size()),
                    [=](int x, int y) { luma[y][x] = std::max<uint8_t>(luma[y][x], 1); });
  return rukStsNoErr;
}

void qz_lx_border_create_mask(plane<const uint8_t> warped, plane<uint8_t> mask, ruk_point margin) {
  LX_TRACE(QZ_LX_LOGGER);
  fill_plane(mask, 0);
  each_border_pixel(mask.size(), blocks_within(margin, mask.size()),
                    [=](int x, int y) { mask[y][x] = warped[y][x] == 0 ? 255 : 0; });
  each_border_pixel(mask.size(), {2, 2, 2, 2}, [=](int x, int y) { mask[y][x] = 255; });
}

ruk_status qz_lx_border_process(yuv_planes<uint8_t> warped, yuv_planes<const uint8_t> source,
                                plane<uint8_t> mask, border_depths extents, int radius) {
  const ruk_status status = qz_lx_border_filter_mask_1d(mask, extents, radius);
  LX_CHECK(status == rukStsNoErr, status, QZ_LX_LOGGER, "Border filer mask failed.");

  const border_depths blended = {extents.top, extents.bottom, int(round_up(extents.left, 64)),
                                 int(round_up(extents.right, 64)) + mask.width % 64};
  for (int channel = 0; channel < 3; channel++) {
    alfa_blend_border_plane(warped[channel], source[channel], mask, blended, channel > 0);
  }
  return rukStsNoErr;
}

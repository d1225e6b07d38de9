// The colour conversions of planes, band by band.
#include "util/color_planes.h"

#include "util/color_planes_loops.h"
#include "util/plane_ops.h"

namespace {

// Hands the conversions to the row loops in bands that run in parallel. Both conversions with a
// status test their arguments first, because the loops test nothing. Each band gets the same
// planes and its own range of rows, and no two bands write the same row.
template <class Planes>
bool are_there(const Planes& planes) {
  return planes[0].data && planes[1].data && planes[2].data;
}

}  // namespace

void qz_lx_color_matrix_16s(rgb_planes<const int16_t> src, rgb_planes<int16_t> dst,
                            const color_matrix& matrix) {
  parallel_bands(src.r.size(),
                 [&](int first, int last) { color_matrix_rows(src, dst, matrix, first, last); });
}

qz_lx_algo_status qz_lx_yuv420_to_rgb(yuv_planes<const uint8_t> src, rgb_planes<uint8_t> dst) {
  LX_CHECK(are_there(src) && are_there(dst), QZ_LX_ALGO_BAD_ARGUMENT, QZ_LX_LOGGER,
           "NULL pointer passed as an argument");
  // Without chroma the loops would clamp to row or column -1.
  if (src.u.empty()) return QZ_LX_ALGO_FAILED;
  parallel_bands(src.y.size(),
                 [&](int first, int last) { yuv420_to_rgb_rows(src, dst, first, last); });
  return QZ_LX_ALGO_OK;
}

qz_lx_algo_status qz_lx_rgb_to_yuv420(rgb_planes<const uint8_t> src, yuv_planes<uint8_t> dst) {
  if (!are_there(src) || !are_there(dst)) return QZ_LX_ALGO_FAILED;
  if (src.r.width < 2 || src.r.height < 2) return QZ_LX_ALGO_FAILED;
  // A band may read the first row of the next one, as the lower half of a 2 x 2 block, but writes
  // no chroma for it.
  parallel_bands(src.r.size(),
                 [&](int first, int last) { rgb_to_yuv420_rows(src, dst, first, last); });
  return QZ_LX_ALGO_OK;
}

void qz_lx_yuv420_to_rgb_sse(yuv_planes<const uint8_t> src, rgb_planes<uint8_t> dst) {
  // Bands count rows of chroma here, each making two rows of pixels.
  parallel_bands(src.u.size(), [&](int first, int last) { blocks_to_rgb(src, dst, first, last); });
}

void qz_lx_rgb_to_yuv420_sse(rgb_planes<const uint8_t> src, yuv_planes<uint8_t> dst) {
  parallel_bands(dst.u.size(), [&](int first, int last) { blocks_to_yuv(src, dst, first, last); });
}

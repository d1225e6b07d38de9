// Resizing by the nearest pixel.
#include "kit/core/level.h"
#include "kit/core/rows.h"
#include "kit/resize/gather.h"
#include "kit/resize/resize.h"
#include "kit/resize/tile.h"

namespace LEVEL {
namespace {

// Copies one source pixel to each destination pixel, chosen by a table of rows and a table of
// columns, with no arithmetic on the values. The tile is cut first, because the pointers, tables
// and counts come from it. One gather then serves all rows; its shuffles lie in the work buffer,
// which must stay untouched until the last row is made.
template <class T>
ruk_status nearest(const ruk_resize_call& call) {
  ruk_resize_tile tile;
  if (ruk_status status = ruk_resize_cut_tile(call, sizeof(T), &tile)) return status;
  const rows src(static_cast<const T*>(tile.src), tile.srcStep);
  const rows dst(static_cast<T*>(tile.dst), tile.dstStep);
  const gather<T, T> pick(tile.x.axis->index + tile.x.first, tile.x.count, tile.buffer);
  const int32_t* const source_rows = tile.y.axis->index + tile.y.first;
  for (ptrdiff_t y = 0; y < tile.y.count; y++) {
    // The last row names itself as the coming one, which keeps the lookup inside the tile's part
    // of the row table.
    const ptrdiff_t next = min<ptrdiff_t>(y + 1, tile.y.count - 1);
    pick(dst[y], src[source_rows[y]], src[source_rows[next]]);
  }
  return tile.status;
}

}  // namespace

ruk_status ruk_resize_nearest_8u_c1(const uint8_t* src, int srcStep, uint8_t* dst, int dstStep,
                                    ruk_point dstOffset, ruk_size dstSize, const uint8_t* spec,
                                    uint8_t* buffer) {
  return nearest<uint8_t>(
      {ruk_interp_nearest, src, srcStep, dst, dstStep, dstOffset, dstSize, spec, buffer});
}
ruk_status ruk_resize_nearest_16u_c1(const uint16_t* src, int srcStep, uint16_t* dst, int dstStep,
                                     ruk_point dstOffset, ruk_size dstSize, const uint8_t* spec,
                                     uint8_t* buffer) {
  return nearest<uint16_t>(
      {ruk_interp_nearest, src, srcStep, dst, dstStep, dstOffset, dstSize, spec, buffer});
}

}  // namespace LEVEL

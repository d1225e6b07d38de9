// Linear, cubic and Lanczos resizing: one walk over the tile for filters of any number of taps.
//
// The frame of the tile, whose taps meet a replicated border, is made pixel by pixel. The block
// inside it is made in two passes: source rows are filtered across, and these are combined down.
// A filter offers
//
//   frame_pixel(window, tile, x, y)      the destination pixel (x, y) from its square of samples
//   Filter(tile, first, width, memory)   the passes for `width` destination columns from `first`,
//                                        with four bytes of memory for each
//   across(to, row, coming)              a source row, while a later one is prefetched
//   down(to, window, tile.y, y)          destination row y from the filtered rows of its taps
#include "kit/core/alloc.h"
#include "kit/core/level.h"
#include "kit/core/rows.h"
#include "kit/resize/fixed_filter.h"
#include "kit/resize/float_filter.h"
#include "kit/resize/resize.h"

namespace LEVEL {
namespace {

template <int Taps>
ptrdiff_t first_tap(const ruk_resize_span& span, ptrdiff_t position) {
  return ptrdiff_t(span.axis->index[position]) - (Taps / 2 - 1);
}

// Beyond a side that is not replicated the tap stays: it lies in memory.
ptrdiff_t replicate(const ruk_resize_span& span, ptrdiff_t tap) {
  if (span.before > 0) tap = max<ptrdiff_t>(tap, 0);
  if (span.after > 0) tap = min<ptrdiff_t>(tap, span.axis->srcLen - 1);
  return tap;
}

// Columns `begin` to `end` of row y, all counted in the tile.
template <class Filter, class T = typename Filter::sample>
void make_frame_row(const ruk_resize_tile& tile, ptrdiff_t y, ptrdiff_t begin, ptrdiff_t end) {
  constexpr int taps = Filter::taps;
  const rows src(static_cast<const T*>(tile.src), tile.srcStep);
  const rows dst(static_cast<T*>(tile.dst), tile.dstStep);
  const ptrdiff_t top = first_tap<taps>(tile.y, tile.y.first + y);
  for (ptrdiff_t x = begin; x < end; x++) {
    const ptrdiff_t left = first_tap<taps>(tile.x, tile.x.first + x);
    keep_scalar();
    T window[taps][taps];
    for (int j = 0; j < taps; j++) {
      const element<T>* const row = src[replicate(tile.y, top + j)];
      for (int i = 0; i < taps; i++) window[j][i] = row[replicate(tile.x, left + i)];
    }
    dst[y][x] = Filter::frame_pixel(window, tile, tile.x.first + x, tile.y.first + y);
  }
}

template <class Filter>
void make_frame(const ruk_resize_tile& tile) {
  const ptrdiff_t width = tile.x.count;
  for (ptrdiff_t y = 0; y < tile.y.count; y++) {
    const bool whole_row = y < tile.y.before || y >= tile.y.count - tile.y.after;
    const ptrdiff_t right = width - tile.x.after;
    make_frame_row<Filter>(tile, y, 0, whole_row ? right : tile.x.before);
    make_frame_row<Filter>(tile, y, right, width);
  }
}

// The filtered rows lie in a ring, source row r in slot r mod taps, so each is made only once.
template <class Filter, class T = typename Filter::sample>
void make_block(const ruk_resize_tile& tile) {
  using filtered = typename Filter::filtered;
  constexpr int taps = Filter::taps;
  const ptrdiff_t width = tile.x.count - tile.x.before - tile.x.after;
  if (width == 0) return;
  const rows src(static_cast<const T*>(tile.src), tile.srcStep);
  const rows dst(static_cast<T*>(tile.dst), tile.dstStep);
  const ptrdiff_t slot_size = round_up(width * sizeof(filtered), 32);
  const auto slot = [&](ptrdiff_t row) {
    return reinterpret_cast<filtered*>(tile.buffer + (row + taps) % taps * slot_size);
  };
  const Filter filter(tile, tile.x.first + tile.x.before, width, tile.buffer + taps * slot_size);

  ptrdiff_t next_row = -taps;  // the first that is not filtered yet
  const ptrdiff_t end = tile.y.count - tile.y.after;
  for (ptrdiff_t y = tile.y.before; y < end; y++) {
    const ptrdiff_t top = first_tap<taps>(tile.y, tile.y.first + y);
    const ptrdiff_t advance = first_tap<taps>(tile.y, tile.y.first + min(y + 1, end - 1)) - top;
    for (next_row = max(next_row, top); next_row < top + taps; next_row++) {
      filter.across(slot(next_row), src[next_row], src[next_row + advance]);
    }
    const filtered* window[taps];
    for (int k = 0; k < taps; k++) window[k] = slot(top + k);
    filter.down(dst[y] + tile.x.before, window, tile.y, tile.y.first + y);
  }
}

template <class Filter>
ruk_status resample(const ruk_resize_tile& tile) {
  make_frame<Filter>(tile);
  make_block<Filter>(tile);
  return tile.status;
}

template <class T>
ruk_status interpolate(const ruk_resize_call& call) {
  ruk_resize_tile tile;
  if (ruk_status status = ruk_resize_cut_tile(call, sizeof(T), &tile)) return status;
  if (call.interpolation == ruk_interp_linear) {
    if (tile.x.axis->weights) return resample<float_filter<2, T>>(tile);
    return sizeof(T) == 1 ? resample<fixed_filter>(tile) : rukStsContextMatchErr;
  }
  if (tile.lobes == 2) return resample<float_filter<4, T>>(tile);
  if (tile.lobes == 3) return resample<float_filter<6, T>>(tile);
  return rukStsNotSupportedModeErr;
}

}  // namespace

ruk_status ruk_resize_linear_8u_c1(const uint8_t* src, int srcStep, uint8_t* dst, int dstStep,
                                   ruk_point dstOffset, ruk_size dstSize, int borderType,
                                   const uint8_t*, const uint8_t* spec, uint8_t* buffer) {
  return interpolate<uint8_t>({ruk_interp_linear, src, srcStep, dst, dstStep, dstOffset, dstSize,
                               spec, buffer, borderType});
}
ruk_status ruk_resize_linear_16u_c1(const uint16_t* src, int srcStep, uint16_t* dst, int dstStep,
                                    ruk_point dstOffset, ruk_size dstSize, int borderType,
                                    const uint16_t*, const uint8_t* spec, uint8_t* buffer) {
  return interpolate<uint16_t>({ruk_interp_linear, src, srcStep, dst, dstStep, dstOffset, dstSize,
                                spec, buffer, borderType});
}

ruk_status ruk_resize_cubic_8u_c1(const uint8_t* src, int srcStep, uint8_t* dst, int dstStep,
                                  ruk_point dstOffset, ruk_size dstSize, int borderType,
                                  const uint8_t*, const uint8_t* spec, uint8_t* buffer) {
  return interpolate<uint8_t>({ruk_interp_cubic_bc, src, srcStep, dst, dstStep, dstOffset, dstSize,
                               spec, buffer, borderType});
}
ruk_status ruk_resize_cubic_16u_c1(const uint16_t* src, int srcStep, uint16_t* dst, int dstStep,
                                   ruk_point dstOffset, ruk_size dstSize, int borderType,
                                   const uint16_t*, const uint8_t* spec, uint8_t* buffer) {
  return interpolate<uint16_t>({ruk_interp_cubic_bc, src, srcStep, dst, dstStep, dstOffset, dstSize,
                                spec, buffer, borderType});
}

ruk_status ruk_resize_lanczos_8u_c1(const uint8_t* src, int srcStep, uint8_t* dst, int dstStep,
                                    ruk_point dstOffset, ruk_size dstSize, int borderType,
                                    const uint8_t*, const uint8_t* spec, uint8_t* buffer) {
  return interpolate<uint8_t>({ruk_interp_lanczos, src, srcStep, dst, dstStep, dstOffset, dstSize,
                               spec, buffer, borderType});
}
ruk_status ruk_resize_lanczos_16u_c1(const uint16_t* src, int srcStep, uint16_t* dst, int dstStep,
                                     ruk_point dstOffset, ruk_size dstSize, int borderType,
                                     const uint16_t*, const uint8_t* spec, uint8_t* buffer) {
  return interpolate<uint16_t>({ruk_interp_lanczos, src, srcStep, dst, dstStep, dstOffset, dstSize,
                                spec, buffer, borderType});
}

}  // namespace LEVEL

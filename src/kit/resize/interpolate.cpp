// Linear, cubic and Lanczos resizing: one walk over the tile for filters of any number of taps.
//
// Source rows are filtered across, and these are combined down. The frame of the tile, whose taps
// meet a replicated border, has other arithmetic than the block inside it. A filter offers
//
//   Filter(tile, first, width, memory)   the passes for `width` columns of the block from `first`,
//                                        with four bytes of memory for each
//   across(to, row, coming)              a source row, while a later one is prefetched
//   down(to, window, tile.y, y)          destination row y from the filtered rows of its taps
//   frame_across(samples, tile.x, x)     column x of a filtered row of the frame, from its taps
//   frame_down(to, window, tile.y, y, width)   as `down`, for a part of the frame
#include "kit/core/align.h"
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

// The passes of a filter for columns of the frame.
template <class Filter>
class frame_filter {
 public:
  using sample = typename Filter::sample;
  using filtered = typename Filter::frame_filtered;
  static constexpr int taps = Filter::taps;

  frame_filter(const ruk_resize_tile& tile, ptrdiff_t first, ptrdiff_t width, uint8_t*)
      : columns(tile.x), first(first), width(width) {}

  void across(filtered* to, const element<sample>* row, const element<sample>*) const {
    for (ptrdiff_t x = 0; x < width; x++) {
      keep_scalar();
      const ptrdiff_t left = first_tap<taps>(columns, first + x);
      sample samples[taps];
      for (int k = 0; k < taps; k++) samples[k] = row[replicate(columns, left + k)];
      to[x] = Filter::frame_across(samples, columns, first + x);
    }
  }

  void down(element<sample>* to, const filtered* const window[taps], const ruk_resize_span& rows,
            ptrdiff_t y) const {
    Filter::frame_down(to, window, rows, y, width);
  }

 private:
  ruk_resize_span columns;
  ptrdiff_t first, width;
};

// Makes a part of the tile. The filtered rows lie in a ring, source row r in slot r mod taps, so
// each is made only once.
template <class Filter, class T = typename Filter::sample>
[[gnu::noinline]] void make_part(const ruk_resize_tile& tile, ruk_rect part) {
  using filtered = typename Filter::filtered;
  constexpr int taps = Filter::taps;
  if (part.width == 0 || part.height == 0) return;
  const rows src(static_cast<const T*>(tile.src), tile.srcStep);
  const rows dst(static_cast<T*>(tile.dst), tile.dstStep);
  const ptrdiff_t slot_size = round_up(part.width * sizeof(filtered), 32);
  const auto slot = [&](ptrdiff_t row) {
    return reinterpret_cast<filtered*>(tile.buffer + (row + taps) % taps * slot_size);
  };
  const Filter filter(tile, tile.x.first + part.x, part.width, tile.buffer + taps * slot_size);

  ptrdiff_t next_row = -taps;  // the first that is not filtered yet
  const ptrdiff_t end = part.y + part.height;
  for (ptrdiff_t y = part.y; y < end; y++) {
    const ptrdiff_t top = first_tap<taps>(tile.y, tile.y.first + y);
    const ptrdiff_t advance = first_tap<taps>(tile.y, tile.y.first + min(y + 1, end - 1)) - top;
    for (next_row = max(next_row, top); next_row < top + taps; next_row++) {
      filter.across(slot(next_row), src[replicate(tile.y, next_row)], src[next_row + advance]);
    }
    const filtered* window[taps];
    for (int k = 0; k < taps; k++) window[k] = slot(top + k);
    filter.down(dst[y] + part.x, window, tile.y, tile.y.first + y);
  }
}

template <class Filter>
ruk_status resample(const ruk_resize_tile& tile) {
  const ruk_resize_span& x = tile.x;
  const ruk_resize_span& y = tile.y;
  const int width = x.count - x.before - x.after;
  const int height = y.count - y.before - y.after;
  make_part<Filter>(tile, {x.before, y.before, width, height});
  const ruk_rect frame[] = {{0, 0, x.count, y.before},
                            {0, y.before, x.before, height},
                            {x.before + width, y.before, x.after, height},
                            {0, y.before + height, x.count, y.after}};
  for (const ruk_rect& side : frame) make_part<frame_filter<Filter>>(tile, side);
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

// The checks of a resize call in their order, and the geometry of its tile.
#include "kit/resize/tile.h"

#include <algorithm>
#include <cstddef>

namespace {

// These bits hold the kind of border as one number, compared whole; the flags for single sides are
// tested bit by bit.
constexpr int border_kind_bits = 0x07;

// The order decides which status a call with several faults gets. An empty size returns before the
// spec is looked at, but a negative one is reported only once the id has matched.
ruk_status check(const ruk_resize_call& call, int sample_size) {
  const auto [width, height] = call.dstSize;
  const auto [x, y] = call.dstOffset;
  if (!call.src || !call.dst || !call.spec || !call.buffer) return rukStsNullPtrErr;
  if (width == 0 || height == 0) return rukStsNoOperation;
  const ruk_resize_spec& spec = ruk_resize_spec_in(call.spec);
  if (spec.id != ruk_resize_spec_id) return rukStsContextMatchErr;
  if (width < 0 || height < 0) return rukStsSizeErr;
  if (call.srcStep % sample_size || call.dstStep % sample_size) return rukStsStepErr;
  // Only the offset must lie inside the destination. A tile that reaches past the end is accepted
  // here and shortened by `cut`.
  if (x < 0 || y < 0 || x >= spec.axisX.dstLen || y >= spec.axisY.dstLen) {
    return rukStsOutOfRangeErr;
  }
  if (spec.antialiasing || spec.interpolation != call.interpolation) {
    return rukStsNotSupportedModeErr;
  }
  if (call.borderType & ~(border_kind_bits | ruk_border_in_mem_all_sides)) return rukStsBorderErr;
  const int kind = call.borderType & border_kind_bits;
  return kind == ruk_border_repl || kind == ruk_border_in_mem ? rukStsNoErr
                                                              : rukStsNotSupportedModeErr;
}

// The sides are the flags that put the border at either end of the axis in memory.
ruk_resize_span cut(const ruk_resize_call& call, const ruk_resize_axis& axis, int32_t first,
                    int32_t requested, int side_before, int side_after) {
  // `check` has made sure that `first` is below `dstLen` and the size positive, so at least one
  // position remains.
  const int32_t count = std::min(requested, axis.dstLen - first);
  const int32_t beyond = axis.dstLen - first - count;
  const auto replicated = [&](int side, int32_t positions) {
    const bool in_memory =
        (call.borderType & border_kind_bits) == ruk_border_in_mem || (call.borderType & side);
    // With `edgeBefore` 2, a tile from position 1 replicates for one position, and a tile from 5
    // gets -3, which becomes 0. Either end is clamped by itself, so nothing here keeps their sum
    // within `count`.
    return in_memory ? 0 : std::clamp(positions, 0, count);
  };
  return {.axis = &axis,
          .first = first,
          .count = count,
          .before = replicated(side_before, axis.edgeBefore - first),
          .after = replicated(side_after, axis.edgeAfter - beyond)};
}

// The source position that the caller's `src` points at.
ptrdiff_t origin(const ruk_resize_call& call, const ruk_resize_span& span) {
  if (call.interpolation == ruk_interp_super) {
    return ruk_resize_first_covered(*span.axis, span.first);
  }
  // The cast drops the fraction: a scale of 2.5 and `first` 3 give 7.
  return ptrdiff_t(span.first * ruk_resize_scale(*span.axis));
}

}  // namespace

// `tile` is written only when all checks pass. The size warning travels in its `status`, since
// returning it would end the call.
ruk_status ruk_resize_cut_tile(const ruk_resize_call& call, int sample_size,
                               ruk_resize_tile* tile) {
  if (ruk_status status = check(call, sample_size)) return status;
  const ruk_resize_spec& spec = ruk_resize_spec_in(call.spec);
  const auto [width, height] = call.dstSize;
  const ruk_resize_span x = cut(call, spec.axisX, call.dstOffset.x, width, ruk_border_in_mem_left,
                                ruk_border_in_mem_right);
  const ruk_resize_span y = cut(call, spec.axisY, call.dstOffset.y, height, ruk_border_in_mem_top,
                                ruk_border_in_mem_bottom);
  // In bytes: origins of row 4 and column 7, a step of 64 and samples of 2 bytes give 4 * 64 + 7 *
  // 2 = 270.
  const ptrdiff_t src_offset = origin(call, y) * call.srcStep + origin(call, x) * sample_size;
  const bool too_large = width > spec.axisX.dstLen || height > spec.axisY.dstLen;
  *tile = {.x = x,
           .y = y,
           .lobes = spec.lobesX,
           .src = static_cast<const char*>(call.src) - src_offset,
           .srcStep = call.srcStep,
           .dst = call.dst,
           .dstStep = call.dstStep,
           .buffer = align_up(call.buffer, ruk_resize_alignment),
           .cpu = ruk_cpu_column(int32_t(ruk_dispatch_index)),
           .status = too_large ? rukStsSizeWrn : rukStsNoErr};
  return rukStsNoErr;
}

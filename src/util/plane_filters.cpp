// The borders of filtered planes, and the bands that the workers share.
#include "util/plane_filters.h"

#include "kit/core/move.h"
#include "kit/filter/convolution.h"
#include "util/owned_plane.h"
#include "util/plane_filters_loops.h"
#include "util/plane_ops.h"

namespace {

// Runs one of the exact loops. `src` is a region that has its surroundings.
template <class T, class Loop>
void qz_lx_filter_plane_isp(plane<const T> src, plane<T> dst, const filter_kernel& kernel,
                            Loop filter_rows) {
  // Each band starts its source at the window of its first pixel, so the loops only add to the
  // position. With a 3 x 3 kernel anchored at (1, 1), the band from row 64 reads from row 63,
  // column -1.
  parallel_bands(src.size(), [&](int first, int last) {
    filter_rows(src.region(-kernel.anchor.x, first - kernel.anchor.y, src.width, last - first),
                dst.region(0, first, src.width, last - first), kernel);
  });
}

// The kit mirrors its kernel, so it is given the mirror image.
qz_lx_algo_status qz_lx_filter_plane_ruk(plane<const uint8_t> src, plane<uint8_t> dst,
                                         const filter_kernel& kernel) {
  const auto [columns, rows] = kernel.size;
  const owned_array<int32_t> mirrored = new_array<int32_t>(columns * rows);
  if (!mirrored) return QZ_LX_ALGO_NO_MEMORY;
  // Reversing the whole array turns the kernel by half a turn, which mirrors rows and columns at
  // once.
  std::reverse_copy(kernel.taps, kernel.taps + columns * rows, mirrored.get());
  // The anchor must move with its tap: in a kernel 5 wide, an anchor at 1 goes to 3.
  const ruk_point anchor = {columns - 1 - kernel.anchor.x, rows - 1 - kernel.anchor.y};
  shared_status status;
  parallel_bands(src.size(), [&](int first, int last) {
    status.report(ruk_filter_8u_c1(src[first], src.step, dst[first], dst.step,
                                   {src.width, last - first}, mirrored.get(), kernel.size, anchor,
                                   1 << kernel.shift));
  });
  // Only negative statuses count as failures here; a positive one still gives QZ_LX_ALGO_OK.
  return status.get() < 0 ? QZ_LX_ALGO_FAILED : QZ_LX_ALGO_OK;
}

}  // namespace

// Filters from a padded copy of `src`, never from `src` itself. That is why `dst` may be the same
// plane although the bands run side by side.
qz_lx_algo_status qz_lx_filter_plane_bordered(plane<const uint8_t> src, plane<uint8_t> dst,
                                              const filter_kernel& kernel, ruk_border_type border,
                                              uint8_t border_value, bool use_kit) {
  LX_CHECK(src.data && dst.data && kernel.taps, QZ_LX_ALGO_BAD_ARGUMENT, QZ_LX_LOGGER,
           "NULL pointer passed as an input!!!");
  // Room for what the taps reach beyond the edges: a 5 x 3 kernel on 100 x 50 pixels needs 104 x
  // 52.
  const owned_plane<uint8_t> bordered(src.width + kernel.size.width - 1,
                                      src.height + kernel.size.height - 1);
  if (!bordered) return QZ_LX_ALGO_NO_MEMORY;

  // An unknown type is no error: it goes on as a constant border, with the caller's value replaced
  // by 0.
  if (border != ruk_border_repl && border != ruk_border_const) {
    LX_LOG(WARNING, QZ_LX_LOGGER, "Unsupported border type!!! Padding with zeroes!");
    border_value = 0;
  }
  const auto [left, top] = kernel.anchor;
  // The top comes before the left in the kit's arguments. The pack is empty for the replicating
  // copy and holds the border value for the constant one.
  const auto copy_by = [&](auto copy, auto... value) {
    return copy(src.data, src.step, src.size(), bordered.data, bordered.step, bordered.size(), top,
                left, value...);
  };
  const ruk_status copied = border == ruk_border_repl
                                ? copy_by(ruk_copy_replicate_border_8u_c1)
                                : copy_by(ruk_copy_const_border_8u_c1, border_value);
  if (copied < 0) return QZ_LX_ALGO_FAILED;

  const plane<const uint8_t> inner = bordered.region(left, top, src.width, src.height);
  if (use_kit) return qz_lx_filter_plane_ruk(inner, dst, kernel);
  qz_lx_filter_plane_isp(inner, dst, kernel, filter_rows_8u);
  return QZ_LX_ALGO_OK;
}

void qz_lx_filter_plane_16u(plane<const uint16_t> src, plane<uint16_t> dst,
                            const filter_kernel& kernel) {
  qz_lx_filter_plane_isp(src, dst, kernel, filter_rows_16u);
}

void qz_lx_blend_8u(plane<const uint8_t> a, plane<const uint8_t> b, plane<const uint8_t> weight,
                    plane<uint8_t> dst, int shift) {
  // A row of the result depends on the same row of the sources alone, so rows can be done in any
  // order.
  parallel_rows(dst.size(),
                [&](int y) { blend_row(a[y], b[y], weight[y], dst[y], dst.width, shift); });
}

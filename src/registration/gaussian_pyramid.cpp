// The same two passes in either order. Each is worked out only for the rows or columns that stay.
#include "registration/gaussian_pyramid.h"

#include <bit>

#include "base/status.h"
#include "kit/core/move.h"
#include "util/plane_ops.h"

namespace {

// Halves 8-bit planes level after level, smoothing with symmetric taps given from the outermost to
// the middle one. One builder reads the caller's plane directly, keeps its levels in a buffer of
// its own and smooths down the columns first; the other copies luma into the pyramid frame and
// smooths along the rows first. In both, a level is read from the one before it, so the levels are
// made in order, while the rows of one level go through parallel_rows. 0 4 8 is 1 2 1 scaled to
// the sum 16 of 1 4 6 4 1, so both sets go through the same passes.
constexpr binomial_taps taps_121 = {0, 4, 8};
constexpr binomial_taps taps_14641 = {1, 4, 6};

// A reduction keeps the sample nearest to the centre of each new one: the even ones, but the odd
// ones where an odd side is rounded down.
int first_kept(int side, int half) { return side > 2 * half; }

ruk_status filter_gauss_8u(plane<const uint8_t> src, plane<uint8_t> dst, binomial_taps taps) {
  // It has a row for each source row, not just for the kept ones, because the column taps also
  // read the rows between. From width 5 to width 2, left is 1 and columns 1 and 3 stay.
  const owned_plane<uint8_t> narrow(dst.width, src.height);
  LX_CHECK(narrow, rukStsNoMemErr, QZ_LX_PYRAMID_ENGINE_CPU, "Out of memory error");
  const int left = first_kept(src.width, dst.width);
  const int top = first_kept(src.height, dst.height);
  parallel_rows(narrow.size(), [&](int y) {
    smooth_and_halve(src[y], src.width, left, taps, narrow[y], narrow.width);
  });
  parallel_rows(dst.size(), [&](int y) { smooth_down(narrow, top + 2 * y, taps, dst[y]); });
  return rukStsNoErr;
}

ruk_status my_pyr_down_gauss_8u(plane<const uint8_t> src, plane<uint8_t> dst, binomial_taps taps) {
  // A level that the kernel does not have is null and is refused here.
  LX_CHECK(dst.data, rukStsBadArgErr, QZ_LX_PYRAMID_ENGINE_CPU, "Bad arguments error");
  if (dst.empty()) return rukStsErr;
  LX_CHECK_KIT(filter_gauss_8u(src, dst, taps), QZ_LX_PYRAMID_ENGINE_CPU);
  return rukStsNoErr;
}

}  // namespace

void pyr_down_gauss_8u_sse(plane<const uint8_t> source, plane<uint8_t> destination) {
  // A row is made in pieces, so that what lies between the passes fits the stack at any width.
  constexpr int piece = 2048;
  parallel_rows(destination.size(), [&](int y) {
    // The last of 2048 centres lies 4094 samples after the first, and the taps reach 2 further on
    // either side: 4099 in all. Only the edges of the plane cut this short, so taps at a seam
    // between pieces find their real neighbours.
    alignas(64) uint8_t smooth[2 * piece + 3];
    for (int x = 0; x < destination.width; x += piece) {
      const int count = std::min(destination.width - x, piece);
      const int left = std::max(2 * x - 2, 0);
      const int width = std::min(2 * (x + count) + 1, source.width) - left;
      smooth_down(source.region(left, 0, width, source.height), 2 * y, taps_14641, smooth);
      smooth_and_halve(smooth, width, 2 * x - left, taps_14641, destination[y] + x, count);
    }
  });
}

ruk_status qz_lx_build_gaussian_pyramid_sse(plane<const uint8_t> source, int levels,
                                            gaussian_pyramid& pyramid) {
  pyramid = {};
  LX_CHECK(source.data && levels > 0, rukStsBadArgErr, QZ_LX_PYRAMID_ENGINE_CPU, "Bad argument.");
  constexpr pyramid_layout layout = pyramid_layout::reaching;
  const ruk_size half = {source.width / 2 + 1, source.height / 2 + 1};
  pyramid.buffer = owned_plane<uint8_t>(pyramid_extent(half, levels, layout));
  LX_CHECK(pyramid.buffer, rukStsNoMemErr, QZ_LX_PYRAMID_ENGINE_CPU, "Allocation failed.");

  pyramid.depth = levels + 1;
  pyramid.planes[0] = source;
  for (int k = 1; k < pyramid.depth; k++) {
    // Place k - 1, since the buffer begins with level 1. Level 0 stays the caller's plane and must
    // outlive the pyramid.
    const plane<uint8_t> level = pyramid.buffer.region(pyramid_place(half, k - 1, layout));
    pyr_down_gauss_8u_sse(pyramid[k - 1], level);
    pyramid.planes[k] = level;
  }
  return rukStsNoErr;
}

pyramid_kernel::pyramid_kernel(int size)
    : known(size >= 2 && size <= 5),
      layout(size < 4 ? pyramid_layout::three_taps : pyramid_layout::five_taps),
      taps(size < 4 ? taps_121 : taps_14641) {}

ruk_status buildPyrI(plane<const uint8_t> source, const pyramid_levels<uint8_t>& levels,
                     const pyramid_kernel& kernel) {
  for (int k = 1; k < levels.depth; k++) {
    LX_CHECK_KIT(my_pyr_down_gauss_8u(source, levels[k], kernel.taps), QZ_LX_PYRAMID_ENGINE_CPU);
    source = levels[k];
  }
  return rukStsNoErr;
}

ruk_status qz_lx_build_gaussian_pyramid(const qz_frame& source, int depth, int kernelSize,
                                        int extraDepth, const qz_frame& pyramid) {
  const plane<const uint8_t> luma = luma_of(source);
  // A shorter side of 1080 has a bit width of 11 and so 10 halvings. An empty plane gives -1, but
  // is refused before that counts.
  const int halvings = int(std::bit_width(unsigned(std::min(luma.width, luma.height)))) - 1;
  LX_CHECK(!luma.empty() && depth > 0 && depth - halvings <= extraDepth, rukStsBadArgErr,
           QZ_LX_PYRAMID_ENGINE_CPU, "Invalid input argument - 'depth'.");
  LX_CHECK(depth <= max_pyramid_depth, rukStsMemAllocErr, QZ_LX_PYRAMID_ENGINE_CPU,
           "Failed to allocate memory.");
  const plane<uint8_t> base = pyramid_base<uint8_t>(pyramid, luma.size());
  const ruk_status copied = ruk_copy_8u_c1(luma.data, luma.step, base.data, base.step, luma.size());
  if (copied != rukStsNoErr) return copied;
  const pyramid_kernel kernel(kernelSize);
  return buildPyrI(base, kernel.levels(base, depth), kernel);
}

// Building subtracts the expansion of a level from the next finer one, and reconstructing adds it.
#include "registration/laplacian_pyramid.h"

#include "base/status.h"
#include "kit/arith/scaled.h"
#include "kit/core/convert.h"
#include "registration/gaussian_pyramid.h"
#include "util/dumps.h"
#include "util/owned_plane.h"
#include "util/plane_ops.h"
#include "util/scalar_math.h"

namespace {

// With two fraction bits a sample of 255 is stored as 1020, and a difference of two such values
// still fits 16 bits with its sign.
constexpr int fraction_bits = 2;
constexpr int dump_level = 3;

// An expansion puts a zero between every two samples and filters that with twice the kernel. What
// is left of it at a position is three weights, in eighths, for the coarse samples around `centre`.
struct expansion_taps {
  // Finds the coarse sample at or just before a position of the finer level. With five taps
  // position 6 falls on sample 3, and position 7 lies between samples 3 and 4; with three taps
  // both move up by one position.
  expansion_taps(int position, const pyramid_kernel& kernel) {
    // With three taps the coarse samples fall on the odd positions, with five on the even ones.
    position -= kernel.layout == pyramid_layout::three_taps;
    const bool between = position & 1;
    // The shift rounds down, so position 0 with three taps, which is -1 by now, lies between
    // samples -1 and 0. The centre can thus be outside the level, and whoever uses it has to
    // clamp.
    centre = position >> 1;
    // Halfway between two samples only those two count, with equal weights, and the sample before
    // them gets none.
    before = between ? 0 : kernel.taps.outer;
    here = between ? kernel.taps.inner : kernel.taps.centre;
    after = between ? kernel.taps.inner : kernel.taps.outer;
  }

  int operator()(int16_t a, int16_t b, int16_t c) const {
    return qz_lx_round_shift(before * a + here * b + after * c, 3);
  }

  int centre;
  int16_t before, here, after;
};

// The expansion along a row, which gains its fraction bits here. Its ends are repeated.
template <class T>
void widen_row(const T* from, int width, const pyramid_kernel& kernel, int16_t* __restrict to,
               int count) {
  // The samples that come in are whole numbers, both from a Gaussian level and from a level that
  // is being reconstructed. Passing values that already have fraction bits would scale them twice.
  const auto expanded = [&](expansion_taps taps, int a, int b, int c) {
    return taps(from[a] << fraction_bits, from[b] << fraction_bits, from[c] << fraction_bits);
  };
  // Works for any position, since it clamps each column by itself. The loop further down leaves
  // that out, because its columns i - 1 to i + 1 always exist.
  const auto at_edge = [&](int x) {
    const expansion_taps taps(x, kernel);
    const auto column = [&](int offset) { return std::clamp(taps.centre + offset, 0, width - 1); };
    to[x] = expanded(taps, column(-1), column(0), column(1));
  };
  const int first = kernel.layout == pyramid_layout::three_taps ? 3 : 2;  // falls on column 1
  // The weights depend only on whether a position is on a sample or between two, so these two sets
  // serve the whole row; their centres are not used.
  const expansion_taps on(first, kernel);
  const expansion_taps between(first + 1, kernel);
  int x = 0;
  for (; x < std::min(first, count); x++) at_edge(x);
  // Writes two samples per inner column without looking at `count`, so the row must have room for
  // first + 2 * (width - 2) of them. With five taps and four columns that fills positions 2 to 5.
  for (int i = 1; i < width - 1; i++, x += 2) {
    to[x] = expanded(on, i - 1, i, i + 1);
    to[x + 1] = expanded(between, i - 1, i, i + 1);
  }
  // Fills what is left at the right end. If there are fewer than three columns, the loop above
  // does nothing and the whole row is made here.
  for (; x < count; x++) at_edge(x);
}

// Stores rule(sample of `fine`, sample of the expansion of `coarse`) for all of `result`.
template <class Coarse, class Fine, class Result, class Rule>
ruk_status my_pyr_up_gauss_16s(plane<Coarse> coarse, const pyramid_kernel& kernel, plane<Fine> fine,
                               plane<Result> result, Rule rule) {
  // The filter is separable: coarse rows are first widened to the full width, and the second pass
  // then combines them down the columns. This plane holds the rows in between, so it is as wide as
  // the result but only as high as the coarse level.
  const owned_plane<int16_t> wide(result.width, coarse.height);
  LX_CHECK(wide, rukStsNoMemErr, QZ_LX_PYRAMID_ENGINE_CPU, "Out of memory error");
  parallel_rows(wide.size(),
                [&](int y) { widen_row(coarse[y], coarse.width, kernel, wide[y], wide.width); });
  // The widening must be complete before this pass, as a row of the result may read three widened
  // rows, which other workers may have made.
  parallel_rows(result.size(), [&](int y) {
    const expansion_taps taps(y, kernel);
    const auto row = [&](int offset) {
      // Repeats the first and the last row beyond the edges, as widen_row does with the columns.
      return wide[std::clamp(taps.centre + offset, 0, wide.height - 1)];
    };
    const int16_t *const above = row(-1), *const middle = row(0), *const below = row(1);
    const Fine* const from = fine[y];
    Result* const to = result[y];
    for (int x = 0, width = result.width; x < width; x++) {
      to[x] = rule(from[x], taps(above[x], middle[x], below[x]));
    }
  });
  return rukStsNoErr;
}

// A sample of 100 over an expansion of 388, which is 97, leaves 400 - 388 = 12, a detail of 3.
ruk_status qz_lx_build_laplacian_pyramid_level(plane<const uint8_t> coarse,
                                               const pyramid_kernel& kernel,
                                               plane<const uint8_t> fine, plane<int16_t> detail) {
  const auto subtract = [](int sample, int expanded) {
    return (sample << fraction_bits) - expanded;
  };
  LX_CHECK_KIT(my_pyr_up_gauss_16s(coarse, kernel, fine, detail, subtract),
               QZ_LX_PYRAMID_ENGINE_CPU);
  return rukStsNoErr;
}

template <class T>
ruk_status qz_lx_reconstruct_laplacian_pyramid_level(plane<const int16_t> coarse,
                                                     const pyramid_kernel& kernel,
                                                     plane<const int16_t> detail, plane<T> fine) {
  // Undoes the subtraction: 12 + 388 = 400 gives 100 again. For unchanged details the sum is a
  // multiple of four, so nothing is lost in rounding. Rounding and the clamp matter once details
  // were changed: doubled to 24, the same detail gives 412 / 4 = 103.
  const auto add = [](int sample, int expanded) {
    return std::clamp<int16_t>(qz_lx_round_shift(sample + expanded, fraction_bits), 0, 255);
  };
  LX_CHECK_KIT(my_pyr_up_gauss_16s(coarse, kernel, detail, fine, add), QZ_LX_PYRAMID_ENGINE_CPU);
  return rukStsNoErr;
}

ruk_status buildLPyrI(plane<const uint8_t> source, const pyramid_kernel& kernel,
                      const pyramid_levels<int16_t>& details) {
  // The source serves as level 0, so the pages of that part of the buffer are never touched.
  const owned_plane<uint8_t> buffer(pyramid_extent(source.size(), details.depth, kernel.layout));
  if (!buffer) LX_LOG(ERROR, QZ_LX_PYRAMID_ENGINE_CPU.as("buildPyrI"), "Allocation failed.");
  LX_CHECK(buffer, rukStsMemAllocErr, QZ_LX_PYRAMID_ENGINE_CPU, "Building of pyramids failed");
  const pyramid_levels<uint8_t> reduced =
      kernel.levels(buffer.region(0, 0, source.width, source.height), details.depth);
  const ruk_status built = buildPyrI(source, reduced, kernel);
  LX_CHECK(built == rukStsNoErr, built, QZ_LX_PYRAMID_ENGINE_CPU, "Building of pyramids failed");
  pyramid_levels<const uint8_t> gaussian = reduced;
  // Level 0 of the buffer was never filled, so the views have to point to the source before the
  // finest details are computed from it.
  gaussian.planes[0] = source;

  const int top = details.depth - 1;
  // Each step reads two finished Gaussian levels and no details, so unlike in the reconstruction
  // the order does not matter.
  for (int k = top; k >= 1; k--) {
    LX_CHECK_KIT(
        qz_lx_build_laplacian_pyramid_level(gaussian[k], kernel, gaussian[k - 1], details[k - 1]),
        QZ_LX_PYRAMID_ENGINE_CPU);
  }
  // The top level has nothing coarser to be compared with and is stored whole, only scaled by
  // four. At depth 1 it is the source itself, and the loop above does not run.
  transform_plane(details[top], [](int sample) { return sample << fraction_bits; }, gaussian[top]);
  return rukStsNoErr;
}

ruk_status reconLPyrI(const pyramid_levels<int16_t>& details, const pyramid_kernel& kernel,
                      plane<uint8_t> output) {
  const owned_plane<int16_t> buffer(pyramid_extent(output.size(), details.depth, kernel.layout));
  LX_CHECK(buffer, rukStsMemAllocErr, QZ_LX_PYRAMID_ENGINE_CPU, "Allocation failed.");
  // Holds the reconstructed Gaussian levels as whole numbers. Level 0 is written here only if it
  // is also the top one; otherwise it goes straight to the output.
  const pyramid_levels<int16_t> work =
      kernel.levels(buffer.region(0, 0, output.width, output.height), details.depth);
  const plane<int16_t> dumped = buffer.region(0, output.height, output.width, work[1].height);
  if (qz_lx_log_get_frame_level() >= dump_level) fill_plane(dumped, 0);  // it shows the gaps too

  const int top = details.depth - 1;
  // Adding zero is only a means to scale: the last argument divides by four and so takes the
  // fraction bits off, as the expansion expects whole numbers.
  LX_CHECK_KIT(ruk_add_c_16s_c1_sfs(details[top].data, details[top].step, 0, work[top].data,
                                    work[top].step, work[top].size(), fraction_bits),
               QZ_LX_PYRAMID_ENGINE_CPU);
  if (top == 0) {
    LX_CHECK_KIT(
        ruk_convert_16s8u_c1(buffer.data, buffer.step, output.data, output.step, output.size()),
        QZ_LX_PYRAMID_ENGINE_CPU);
    return rukStsNoErr;
  }
  // `fine` is generic because the finest level is written as 8 bits and the others as 16.
  const auto refine = [&](int k, auto fine) {
    return qz_lx_reconstruct_laplacian_pyramid_level(work[k + 1], kernel, details[k], fine);
  };
  // Must run from coarse to fine, as each step expands the level that the step before it has just
  // written.
  for (int k = top - 1; k >= 0; k--) {
    LX_CHECK_KIT(k > 0 ? refine(k, work[k]) : refine(k, output), QZ_LX_PYRAMID_ENGINE_CPU);
  }
  qz_lx_log_pgm_frame_16u_p1(
      dump_level,
      {reinterpret_cast<uint16_t*>(dumped.data), dumped.step, dumped.width, dumped.height}, 0,
      "reconstructed_pyramid");
  return rukStsNoErr;
}

}  // namespace

ruk_status qz_lx_build_laplacian_pyramid(const qz_frame& source, int depth, int kernelSize,
                                         const qz_frame& pyramid) {
  LX_CHECK(depth > 0, rukStsBadArgErr, QZ_LX_PYRAMID_ENGINE_CPU,
           "Invalid input argument - 'depth'.");
  LX_CHECK(pyramid.format == qz_frame_format_raw16, rukStsBadArgErr, QZ_LX_PYRAMID_ENGINE_CPU,
           "Only 16 bit raw frame format supported for out frame.");
  LX_CHECK(source.format != qz_frame_format_rgba32, rukStsBadArgErr, QZ_LX_PYRAMID_ENGINE_CPU,
           "RGBA32 frame format is not supported for in frame.");
  // A depth beyond the limit is reported as a failed allocation and not as a bad argument.
  LX_CHECK(depth <= max_pyramid_depth, rukStsMemAllocErr, QZ_LX_PYRAMID_ENGINE_CPU,
           "Failed to allocate memory.");
  const plane<const uint8_t> luma = luma_of(source);
  const pyramid_kernel kernel(kernelSize);
  // The levels are laid out from the size of the source and not from that of the pyramid frame, so
  // reconstruction needs an output of the same size to find them again.
  return buildLPyrI(luma, kernel,
                    kernel.levels(pyramid_base<int16_t>(pyramid, luma.size()), depth));
}

ruk_status qz_lx_reconstruct_laplacian_pyramid(const qz_frame& pyramid, int depth, int kernelSize,
                                               const qz_frame& output) {
  LX_CHECK(depth > 0, rukStsBadArgErr, QZ_LX_PYRAMID_ENGINE_CPU,
           "Invalid input argument - 'depth'.");
  LX_CHECK(pyramid.format == qz_frame_format_raw16, rukStsBadArgErr, QZ_LX_PYRAMID_ENGINE_CPU,
           "Only 16 bit raw frame format supported for in frame.");
  LX_CHECK(output.format != qz_frame_format_rgba32, rukStsBadArgErr, QZ_LX_PYRAMID_ENGINE_CPU,
           "RGBA32 frame format is not supported for out frame.");
  LX_CHECK(depth <= max_pyramid_depth, rukStsMemAllocErr, QZ_LX_PYRAMID_ENGINE_CPU,
           "Allocation failed.");
  const plane<uint8_t> luma = luma_of(output);
  const pyramid_kernel kernel(kernelSize);
  return reconLPyrI(kernel.levels(pyramid_base<int16_t>(pyramid, luma.size()), depth), kernel,
                    luma);
}

ruk_status qz_lx_sharpening_apply(const qz_frame& pyramid, int depth, int kernelSize,
                                  int levelCount, uint32_t gain) {
  // Returns before anything else is looked at, so a call without levels succeeds whatever its
  // other arguments are.
  if (levelCount <= 0) return rukStsNoErr;
  // Leaves out the top level, which holds the picture and not details: of a pyramid of depth 3, at
  // most two levels are scaled. At depth 1 the count is 0 and nothing changes, while depth 0 gives
  // -1 and is refused below.
  const int count = std::min(levelCount, depth - 1);
  LX_CHECK(count >= 0 && count <= max_pyramid_depth, rukStsMemAllocErr, QZ_LX_PYRAMID_ENGINE_CPU,
           "Allocation failed.");
  const ruk_size base = pyramid_base_size(pyramid.width, pyramid.height);
  const pyramid_levels<int16_t> levels =
      pyramid_kernel(kernelSize).levels(pyramid_base<int16_t>(pyramid, base), count);
  shared_status status;
  for (int k = 0; k < count; k++) {
    const plane<int16_t> level = levels[k];
    // The factor is in sixteenths, and the scale of 4 bits divides them out: a gain of 8
    // multiplies by 24 / 16 = 1.5, and 0 changes nothing. The levels are overwritten, so a second
    // call adds to the effect. A failure does not stop the levels that follow.
    status.report(ruk_mul_c_16s_c1_sfs(level.data, level.step, int16_t(16 + gain), level.data,
                                       level.step, level.size(), 4));
  }
  return status.get();
}

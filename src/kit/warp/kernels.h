// Which map, sampler and clip rule make each warp at each level. The levels round differently.
#pragma once

#include <type_traits>

#include "kit/core/level.h"
#include "kit/warp/avx2.h"
#include "kit/warp/catmull_rom.h"
#include "kit/warp/cubic.h"
#include "kit/warp/walk.h"

namespace LEVEL {
namespace {

// The code that stands for Catmull-Rom interpolation, which no warp offers.
constexpr ruk_interpolation ruk_interp_catmull_rom = ruk_interp_cubic_bc;

// Both codes take the same path nearly everywhere; they part only in the rounding of linear_fixed
// in perspective_kernel.
constexpr bool is_linear(ruk_interpolation interpolation) {
  return interpolation == ruk_interp_linear || interpolation == ruk_interp_linear_half_up;
}

// Whether it is a kernel for bytes in one channel. These have rules of their own.
template <class T, template <class> class Rows>
constexpr bool is_8u_c1 = std::is_same_v<Rows<T>, rows<uint8_t>>;

// False for packed pixels and for rows<uint8_t>. Where it is false, the kernels that test it write
// nothing for Catmull-Rom.
template <class T, template <class> class Rows>
constexpr bool has_catmull_rom = std::is_same_v<Rows<T>, channel_rows<T>>;

// Where no other rule holds, an image is not extended by more than a pixel.
template <class Source>
Source within_a_pixel(Source src) {
  // A window that is already tested stays. Otherwise a source that ends at (99, 49) gets one from
  // (-1, -1) to (100, 50).
  if (!src.clip.tests) src.clip = {true, {-1, -1, src.last.x + 1.0, src.last.y + 1.0}};
  return src;
}

template <class Map, class T, template <class> class Rows>
void walk_cubic(const source<T, Rows>& src, const destination<T, Rows>& dst,
                const transform& to_source) {
  using Channel = typename channel_type<T>::type;
  // Chosen by channel, not by pixel, so that packed and single bytes share the fixed-point
  // weights.
  if constexpr (std::is_same_v<Channel, uint8_t>) {
    walk<Map>(cubic_fixed(), within_a_pixel(src), dst, to_source);
  } else {
    walk<Map>(cubic_wide<Channel>(), within_a_pixel(src), dst, to_source);
  }
}

template <class T, template <class> class Rows>
void affine_kernel(ruk_interpolation interpolation, source<T, Rows> src,
                   const destination<T, Rows>& dst, const transform& to_source) {
  using Channel = typename channel_type<T>::type;
  constexpr bool is_double = std::is_same_v<T, double>;
  // Doubles at level sse3 share the baseline's samplers. Of the sums below, rounded_sum differs
  // from one_sum for types other than double: its start rounds product and sum apart.
  constexpr bool is_plain = is_baseline || (is_double && cpu == ruk_cpu_sse3);
  using one_sum = affine_map<affine_sums{}>;
  using rounded_sum = affine_map<affine_sums{.fused = is_double}>;
  if (interpolation == ruk_interp_nearest) {
    if constexpr (is_plain) {
      walk<one_sum>(nearest<nearest_rule::half_up>(), src, dst, to_source);
    } else if constexpr (is_double) {
      walk<one_sum>(nearest<nearest_rule::half_even>(), src, dst, to_source);
    } else {
      using half_ahead = affine_map<affine_sums{.fused = false, .bias = 0.5}>;
      // The map's bias and the sampler's truncation belong together: 2.6 is walked as 3.1 and cut
      // off to 3. Changing one alone would shift the image.
      walk<half_ahead>(nearest<nearest_rule::truncate>(), src, dst, to_source);
    }
  } else if (is_linear(interpolation)) {
    if constexpr (is_plain) {
      walk<one_sum>(linear<T, double>(), src, dst, to_source);
    } else if constexpr (is_8u_c1<T, Rows> && cpu == ruk_cpu_sse3) {
      walk<one_sum>(linear<T, float>(), src, dst, to_source);
    } else if constexpr (is_8u_c1<T, Rows>) {
      using in_lanes = affine_map<affine_sums{.lanes = has_wide_floats ? 4 : 2}>;
      // With four lanes a span from column 10 starts sums at 10, 11, 12 and 13, each moving four
      // columns at a time. locate() fills whole groups of lanes, so their number must divide the
      // capacity of a batch.
      walk<in_lanes>(linear_in_float(), src, dst, to_source);
    } else if constexpr (std::is_same_v<Channel, uint8_t>) {
      // This must precede the test for packed pixels, since packed bytes would pass both.
      walk<rounded_sum>(linear_in_integers<double>{round_half_up}, src, dst, to_source);
    } else if constexpr (is_packed<T>) {
      walk<rounded_sum>(linear_wide<Channel, double>(), src, dst, to_source);
    } else if (!is_double && src.form.channels == 1) {
      // The channel count is known only at run time, so both this branch and the next are compiled
      // for T.
      const bool columns_first = std::is_same_v<T, uint16_t>;
      walk<rounded_sum>(linear_weighted<T, double>{columns_first}, src, dst, to_source);
    } else {
      walk<rounded_sum>(linear_wide<T, double>(), src, dst, to_source);
    }
  } else if (interpolation == ruk_interp_cubic) {
    if constexpr (is_plain) {
      // Unlike walk_cubic, this leaves the clip rule as it came.
      walk<one_sum>(cubic<T>(), src, dst, to_source);
    } else {
      walk_cubic<one_sum>(src, dst, to_source);
    }
  } else if constexpr (has_catmull_rom<T, Rows>) {
    walk<one_sum>(catmull_rom<T, double>(), src, dst, to_source);
  }
}

template <class T, template <class> class Rows>
void perspective_kernel(ruk_interpolation interpolation, source<T, Rows> src,
                        const destination<T, Rows>& dst, const transform& to_source) {
  using Channel = typename channel_type<T>::type;
  // The baseline divides for each pixel and keeps positions in double; the other levels share a
  // division between two pixels and give floats.
  if constexpr (is_baseline) {
    if (interpolation == ruk_interp_nearest) {
      walk<perspective_map>(nearest<nearest_rule::half_up>(), src, dst, to_source);
    } else if (is_linear(interpolation)) {
      walk<perspective_map>(linear_by_differences<T>(), src, dst, to_source);
    } else if (interpolation == ruk_interp_cubic) {
      walk<perspective_map>(cubic<T>(), src, dst, to_source);
    } else if constexpr (!is_8u_c1<T, Rows>) {
      // Bytes in one channel that come as rows are left out, so the small table pulls in no
      // Catmull-Rom; slot 3 of the full table comes as channel_rows.
      walk<perspective_map>(catmull_rom<T, double>(), src, dst, to_source);
    }
  } else if (interpolation == ruk_interp_nearest) {
    walk<paired_perspective_map>(nearest<nearest_rule::half_even, float>(), src, dst, to_source);
  } else if (is_linear(interpolation)) {
    // These taps end with the window, unless that leaves no room for two or is beyond the source.
    const box& window = src.clip.window;
    // With a source that ends at column 99, a window ending at 40 makes 40 the last column, one
    // ending at 0 gives 1, and one ending at 150 gives 99. The source needs two columns and rows,
    // or the bounds of clamp would cross.
    if (src.clip.tests) {
      src.last = {clamp(int(window.right), 1, src.last.x),
                  clamp(int(window.bottom), 1, src.last.y)};
    }
    if constexpr (std::is_same_v<Channel, uint8_t>) {
      // Only slot -1 asks for half_up; the linear slots of the full tables round down.
      const bool half_up = interpolation == ruk_interp_linear_half_up;
      walk<paired_perspective_map>(linear_fixed{half_up ? round_half_up : round_down}, src, dst,
                                   to_source);
    } else if constexpr (is_packed<T>) {
      walk<paired_perspective_map>(linear_wide<Channel, float>(), src, dst, to_source);
    } else if (src.form.channels == 1) {
      walk<paired_perspective_map>(linear_weighted<T, float>(), src, dst, to_source);
    } else {
      walk<paired_perspective_map>(linear_wide<T, float>(), src, dst, to_source);
    }
  } else if (interpolation == ruk_interp_cubic) {
    // This relies on there being no perspective slots for double: cubic_wide<double> takes
    // positions in double, but this map gives floats.
    walk_cubic<paired_perspective_map>(src, dst, to_source);
  } else if constexpr (has_catmull_rom<T, Rows>) {
    // No clipped slot has Catmull-Rom, so no window was given and this sets one.
    if constexpr (has_interior) src = within_a_pixel(src);
    walk<paired_perspective_map>(catmull_rom<T, float>(), src, dst, to_source);
  }
}

}  // namespace
}  // namespace LEVEL

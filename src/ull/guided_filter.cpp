// The coefficients are found at a low resolution, and enlarged band by band as they are applied.
#include "ull/guided_filter.h"

#include "ull/guided_filter_loops.h"
#include "util/owned_plane.h"
#include "util/tiles.h"

namespace {

// Filters an image tile by tile with itself as the guide. For each tile, tile_filter fetches the
// pixels with a margin, and qz_lx_guided_filter_roi gathers moments over cells, has
// find_coefficients turn them into a and b, and applies these to the pixels. Above scale shift 0
// the coefficients are enlarged in bands on the way. Each tile_filter keeps its scratch memory
// from tile to tile. Detail is added back last, over the whole image, and only if no tile failed.
constexpr log_source region_filter = QZ_LX_GUIDED_FILTER.as("qz_lx_guided_filter_roi");

// The last line of a filter that the kit or the memory has failed.
qz_lx_algo_status ended_by(ruk_status failure) {
  LX_LOG_KIT(failure, region_filter);
  return failure == rukStsMemAllocErr ? QZ_LX_ALGO_NO_MEMORY : QZ_LX_ALGO_FAILED;
}

ruk_status reserve(coarse_planes& planes, ruk_size size, int radius) {
  const ruk_status status = planes.reserve(2, size, radius);
  // Checked apart from other failures, so that a lack of memory gets a message of its own.
  LX_CHECK(status != rukStsMemAllocErr, status, region_filter, "Memory allocation failed.");
  LX_CHECK_KIT(status, region_filter);
  return rukStsNoErr;
}

// One name for the loops that differ in the types of their planes.
template <class... Loop>
struct overloaded : Loop... {
  using Loop::operator()...;
};
// The sample types of the planes in a call choose the loop.
constexpr overloaded find_moments = {guided_filter_moments_8u, guided_filter_moments_16u};
constexpr overloaded apply = {guided_filter_apply_8u, guided_filter_apply_8u16u,
                              guided_filter_apply_16u};

// Turns means of squares in plane 0 into a, and means in plane 1 into b, but for a radius along
// their edges, or two where the coefficients are smoothed.
ruk_status find_coefficients(const qz_lx_guided_filter_params& params,
                             const coarse_planes& planes) {
  const int radius = params.radius;
  const auto inner = [&](int index, int radii) {
    // Each averaging reads a radius beyond its part, so each round works on a part smaller by that
    // much. With radius 2, the first round leaves out 2 samples along each edge, and the second 4,
    // where its input was not averaged.
    return qz_lx_roi_shrink(planes.at<uint16_t>(index), radii * radius);
  };
  const auto average_both = [&](int radii) {
    const ruk_status status = planes.box_mean(inner(0, radii), radius);
    // Only a negative status keeps the second plane from being averaged.
    return status < 0 ? status : planes.box_mean(inner(1, radii), radius);
  };
  LX_CHECK_KIT(average_both(1), region_filter);
  // Works in place and needs both means, so it must follow the first averaging. A negative epsilon
  // counts as 0.
  guided_filter_coefficients(inner(0, 1), inner(1, 1), std::max(params.epsilon, 0));
  if (params.smooth_coefficients) {
    // This round averages a and b themselves, no longer the moments.
    LX_CHECK_KIT(average_both(2), region_filter);
  }
  return rukStsNoErr;
}

qz_lx_algo_status add_detail_back(const qz_lx_guided_filter_params& params,
                                  plane<const uint8_t> src, plane<uint8_t> dst) {
  const uint8_t low = params.detail_low, high = params.detail_high;
  // The first test keeps the divisor below positive. The second keeps the slope within 16 bits:
  // even a gain of 16 over a range of 1 would give 255 * 16 * 16 = 65280.
  if (low >= high || params.detail_gain >= 16) return QZ_LX_ALGO_BAD_ARGUMENT;
  const float cap = 255 * params.detail_gain;
  // In sixteenths: a gain of 2 over a range of 8 has the cap 510 and the slope 1020, which is
  // 63.75 per level.
  const double slope = cap * 16.0 / (params.detail_high - params.detail_low);
  const detail_ramp ramp = {low, uint16_t(int32_t(slope)), uint16_t(int32_t(cap))};
  parallel_bands(src.size(), [&](int first, int last) {
    guided_filter_detail_rows(src.band(first, last), dst.band(first, last), ramp);
  });
  return QZ_LX_ALGO_OK;
}

// Flat tiles need a fraction of the memory. But the margins of a low resolution are wide, and means
// of so many samples that their sums round show the tiles in the result.
ruk_size tile_size(const qz_lx_guided_filter_params& params, ruk_size image) {
  const ruk_size tile = qz_lx_roi_tile_size(image, 1, params.margin(), 0x40000, 64);
  const bool flat = params.scale_shift == 0 && params.radius <= 7;
  return {tile.width, flat ? std::min(tile.height, 96) : tile.height};
}

// What a worker needs for the tiles of one plane.
class tile_filter {
 public:
  // The copy has room for the largest tile after rounding to the grain, with the border around it,
  // so it serves every tile.
  tile_filter(const qz_lx_guided_filter_params& params, ruk_rect largest)
      : params(params), copy(border.around(size_of(in_multiples(largest, grain)))) {}
  explicit operator bool() const { return bool(copy); }

  qz_lx_algo_status run(plane<const uint8_t> src, ruk_rect tile, plane<uint8_t> dst) {
    // Only the input is widened to multiples of the grain. The output stays the exact tile, so
    // neighbouring tiles do not write over each other.
    const plane<uint8_t> in = qz_lx_get_roi<uint8_t>(src, in_multiples(tile, grain), border, copy);
    return qz_lx_guided_filter_roi(params, in, dst.region(tile), scratch);
  }

 private:
  const qz_lx_guided_filter_params& params;
  // The border and the grain stand before the copy because members are initialised in this order,
  // and its size depends on both.
  const tile_border border = {params.margin()};
  const int grain = guided_filter_grain(params.scale_shift);
  owned_plane<uint8_t> copy;
  guided_filter_scratch scratch;
};

}  // namespace

template <class In, class Out>
qz_lx_algo_status qz_lx_guided_filter_roi(const qz_lx_guided_filter_params& params, plane<In> in,
                                          plane<Out> out, guided_filter_scratch& scratch) {
  auto& [planes, enlarged_a, enlarged_b] = scratch;
  const int shift = params.scale_shift;
  // The margin counted in cells: 16 pixels at shift 1 are 8 cells. An input of 64 x 64 pixels then
  // needs planes of 48 x 48.
  const int margin = params.margin() >> shift;
  const ruk_size size = tile_border{margin}.around({in.width >> shift, in.height >> shift});
  if (ruk_status status = reserve(planes, size, params.radius)) return ended_by(status);
  // The negative shrink widens the view, so the caller's plane must have the margin in memory
  // around it. Plane 0 receives the means of squares and plane 1 the means.
  find_moments(qz_lx_roi_shrink(in, -params.margin()), 1 << shift, planes.at<uint16_t>(0),
               planes.at<uint16_t>(1));
  if (ruk_status status = find_coefficients(params, planes)) return ended_by(status);

  // Without the margin, the first coefficient belongs to the first pixel or cell of `in`.
  const plane<uint16_t> a = qz_lx_roi_shrink(planes.at<uint16_t>(0), margin);
  const plane<uint16_t> b = qz_lx_roi_shrink(planes.at<uint16_t>(1), margin);
  // At full resolution there is one coefficient per pixel, and nothing to enlarge.
  if (shift == 0) {
    apply(in, a, b, out);
    return QZ_LX_ALGO_OK;
  }
  LX_CHECK(
      enlarged_a.plan(a, in.size()) == rukStsNoErr && enlarged_b.plan(b, in.size()) == rukStsNoErr,
      QZ_LX_ALGO_FAILED, QZ_LX_GUIDED_FILTER, "Scale plain failed.");
  // Both coefficients are enlarged for just the rows that are applied next, so no full-size plane
  // of them is needed.
  banded_enlargement::each_band(out.height, [&](int first, int last) {
    apply(in.band(first, last), enlarged_a.band(first), enlarged_b.band(first),
          out.band(first, last));
  });
  return QZ_LX_ALGO_OK;
}

// The template's body is in this source file, so callers elsewhere need these explicit instances.
// The one from bytes to bytes comes from its use in tile_filter.
template qz_lx_algo_status qz_lx_guided_filter_roi(const qz_lx_guided_filter_params&,
                                                   plane<uint8_t>, plane<uint16_t>,
                                                   guided_filter_scratch&);
template qz_lx_algo_status qz_lx_guided_filter_roi(const qz_lx_guided_filter_params&,
                                                   plane<uint16_t>, plane<uint16_t>,
                                                   guided_filter_scratch&);

qz_lx_algo_status qz_lx_guided_filter(const qz_lx_guided_filter_params& params,
                                      plane<const uint8_t> src, plane<uint8_t> dst) {
  if (src.empty()) return QZ_LX_ALGO_OK;
  const tile_grid grid = {src.size(), tile_size(params, src.size())};
  if (grid.count() == 0) return QZ_LX_ALGO_NO_MEMORY;

  // Gathers the status of every tile, and stays 0 only if all succeed.
  std::atomic<int32_t> failures = 0;
  const auto make = [&] { return tile_filter(params, grid[0]); };
  const auto run = [&](tile_filter& filter, int index) {
    const ruk_rect tile = grid[index];
    const qz_lx_algo_status status = filter.run(src, tile, dst);
    // A failed tile shows the source, so `dst` has no holes.
    if (status != QZ_LX_ALGO_OK) copy_plane(src.region(tile), dst.region(tile));
    failures |= status;
  };
  if (!platform::all_or_none(grid.count(), make, run)) {
    LX_LOG(ERROR, region_filter, "Memory allocation failed.");
    // Without memory for the workers the whole picture is the source, and the caller still learns
    // of the failure.
    copy_plane(src, dst);
    return ended_by(rukStsMemAllocErr);
  }
  if (failures != 0) return qz_lx_algo_status(failures.load());
  // The detail settings are checked only here, so when they are refused `dst` already holds the
  // filtered picture.
  return params.detail_enable ? add_detail_back(params, src, dst) : QZ_LX_ALGO_OK;
}

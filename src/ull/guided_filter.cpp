// The coefficients are found at a low resolution, and enlarged band by band as they are applied.
#include "ull/guided_filter.h"

#include "ull/guided_filter_loops.h"
#include "util/owned_plane.h"
#include "util/tiles.h"

namespace {

constexpr log_source region_filter = QZ_LX_GUIDED_FILTER.as("qz_lx_guided_filter_roi");

// The last line of a filter that the kit or the memory has failed.
qz_lx_algo_status ended_by(ruk_status failure) {
  LX_LOG_KIT(failure, region_filter);
  return failure == rukStsMemAllocErr ? QZ_LX_ALGO_NO_MEMORY : QZ_LX_ALGO_FAILED;
}

ruk_status reserve(coarse_planes& planes, ruk_size size, int radius) {
  const ruk_status status = planes.reserve(2, size, radius);
  LX_CHECK(status != rukStsMemAllocErr, status, region_filter, "Memory allocation failed.");
  LX_CHECK_KIT(status, region_filter);
  return rukStsNoErr;
}

// Leaves a in plane 0 and b in plane 1, but for two radii along their edges.
ruk_status find_coefficients(const qz_lx_guided_filter_params& params, plane<const uint8_t> guide,
                             const coarse_planes& planes) {
  const int radius = params.radius;
  const auto inner = [&](int index, int radii) {
    return qz_lx_roi_shrink(planes.at<uint16_t>(index), radii * radius);
  };
  const auto average_both = [&](int radii) {
    const ruk_status status = planes.box_mean(inner(0, radii), radius);
    return status < 0 ? status : planes.box_mean(inner(1, radii), radius);
  };
  guided_filter_moments(guide, inner(0, 0), inner(1, 0));
  LX_CHECK_KIT(average_both(1), region_filter);
  guided_filter_coefficients(inner(0, 1), inner(1, 1), std::clamp(params.epsilon >> 1, 0, 65535));
  if (params.smooth_coefficients) {
    LX_CHECK_KIT(average_both(2), region_filter);
  }
  return rukStsNoErr;
}

qz_lx_algo_status add_detail_back(const qz_lx_guided_filter_params& params,
                                  plane<const uint8_t> src, plane<uint8_t> dst) {
  const uint8_t low = params.detail_low, high = params.detail_high;
  if (low >= high || params.detail_gain >= 16) return QZ_LX_ALGO_BAD_ARGUMENT;
  const float cap = 255 * params.detail_gain;
  const double slope = cap * 16.0 / (params.detail_high - params.detail_low);
  const detail_ramp ramp = {low, uint16_t(int32_t(slope)), uint16_t(int32_t(cap))};
  parallel_bands(src.size(), [&](int first, int last) {
    guided_filter_detail_rows(src.band(first, last), dst.band(first, last), ramp);
  });
  return QZ_LX_ALGO_OK;
}

// The tiles show in the result only through decimation, and through means of so many samples that
// their sums round. Otherwise flat ones serve as well, and need a fraction of the memory.
ruk_size tile_size(const qz_lx_guided_filter_params& params, ruk_size image) {
  const ruk_size tile = qz_lx_roi_tile_size(image, 1, params.margin(), 0x40000, 64);
  const bool tiles_show = params.scale_shift != 0 || params.radius > 7;
  return {tile.width, tiles_show ? tile.height : std::min(tile.height, 96)};
}

// What a worker needs for the tiles of one plane.
class tile_filter {
 public:
  tile_filter(const qz_lx_guided_filter_params& params, ruk_rect largest)
      : params(params), copy(border.around(size_of(at_least(largest, least_side)))) {}
  explicit operator bool() const { return bool(copy); }

  qz_lx_algo_status run(plane<const uint8_t> src, ruk_rect tile, plane<uint8_t> dst) {
    const plane<uint8_t> in = qz_lx_get_roi<uint8_t>(src, at_least(tile, least_side), border, copy);
    return qz_lx_guided_filter_roi(params, in, dst.region(tile), scratch);
  }

 private:
  const qz_lx_guided_filter_params& params;
  const tile_border border = {params.margin()};
  const int least_side = least_guided_side(params.scale_shift);
  owned_plane<uint8_t> copy;
  guided_filter_scratch scratch;
};

}  // namespace

qz_lx_algo_status qz_lx_guided_filter_roi(const qz_lx_guided_filter_params& params,
                                          plane<const uint8_t> in, plane<uint8_t> out,
                                          guided_filter_scratch& scratch) {
  auto& [planes, enlarged_a, enlarged_b] = scratch;
  const int shift = params.scale_shift;
  const int margin = params.margin() >> shift;
  const ruk_size size = tile_border{margin}.around({in.width >> shift, in.height >> shift});
  if (ruk_status status = reserve(planes, size, params.radius)) return ended_by(status);

  plane<const uint8_t> guide = qz_lx_roi_shrink(in, -params.margin());
  if (shift != 0) {
    LX_CHECK(decimate(guide, planes.at<uint8_t>(0)) == rukStsNoErr, QZ_LX_ALGO_FAILED,
             QZ_LX_GUIDED_FILTER, "Scale plane failed.");
    guide = planes.at<uint8_t>(0);
  }
  if (ruk_status status = find_coefficients(params, guide, planes)) return ended_by(status);

  const plane<uint16_t> a = qz_lx_roi_shrink(planes.at<uint16_t>(0), margin);
  const plane<uint16_t> b = qz_lx_roi_shrink(planes.at<uint16_t>(1), margin);
  if (shift == 0) {
    guided_filter_apply(in, a, b, out);
    return QZ_LX_ALGO_OK;
  }
  LX_CHECK(
      enlarged_a.plan(a, in.size()) == rukStsNoErr && enlarged_b.plan(b, in.size()) == rukStsNoErr,
      QZ_LX_ALGO_FAILED, QZ_LX_GUIDED_FILTER, "Scale plain failed.");
  banded_enlargement::each_band(out.height, [&](int first, int last) {
    guided_filter_apply(in.band(first, last), enlarged_a.band(first), enlarged_b.band(first),
                        out.band(first, last));
  });
  return QZ_LX_ALGO_OK;
}

qz_lx_algo_status qz_lx_guided_filter(const qz_lx_guided_filter_params& params,
                                      plane<const uint8_t> src, plane<uint8_t> dst) {
  if (src.empty()) return QZ_LX_ALGO_OK;
  const tile_grid grid = {src.size(), tile_size(params, src.size())};
  if (grid.count() == 0) return QZ_LX_ALGO_NO_MEMORY;

  std::atomic<int32_t> failures = 0;
  const auto make = [&] { return tile_filter(params, grid[0]); };
  const auto run = [&](tile_filter& filter, int index) {
    const ruk_rect tile = grid[index];
    const qz_lx_algo_status status = filter.run(src, tile, dst);
    if (status != QZ_LX_ALGO_OK) copy_plane(src.region(tile), dst.region(tile));
    failures |= status;
  };
  if (!platform::all_or_none(grid.count(), make, run)) {
    LX_LOG(ERROR, region_filter, "Memory allocation failed.");
    copy_plane(src, dst);
    return ended_by(rukStsMemAllocErr);
  }
  if (failures != 0) return qz_lx_algo_status(failures.load());
  return params.detail_enable ? add_detail_back(params, src, dst) : QZ_LX_ALGO_OK;
}

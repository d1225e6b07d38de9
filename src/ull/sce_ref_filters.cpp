// The two resampling rules of the unit's SCE, its box filter and its edge-aware filter.
#include "ull/sce_ref_filters.h"

namespace {

// Where a sample of an enlarged row or column lies between two of the small one.
struct between {
  // Position 5 at a scale of 0.25 lies at 1.25, which gives samples 1 and 2 and 4 sixteenths.
  // Rounding can give 16 sixteenths, and then the second sample counts alone.
  between(int position, float scale) {
    const float at = float(position) * scale;
    first = int(at);
    sixteenths = int((at - float(first)) * 16 + 0.5f);
    // On an exact hit the second sample is the first, so nothing beyond it is read.
    second = first + (sixteenths != 0);
  }

  int mix(int a, int b) const {
    return qz_lx_round_shift(a * (16 - sixteenths) + b * sixteenths, 4);
  }

  int first, second, sixteenths;
};

// The window starts at (x, y) instead of being centred there, so `dst` is smaller than `src` by
// the radius on each side. The multiplier and shift stand in for a division by the window's area:
// nine samples of 100 give 900 * 455 / 4096, or 99.98.
template <int Radius, int Multiplier, int Shift>
void box_means(sce_ref_plane src, sce_ref_plane dst) {
  generate_plane(dst, [=](int x, int y) {
    int sum = 0;
    for (int down = 0; down <= 2 * Radius; down++) {
      for (int right = 0; right <= 2 * Radius; right++) sum += src[y + down][x + right];
    }
    return times(sum, Multiplier, Shift);
  });
}

}  // namespace

sce_ref_plane decimate(sce_ref_plane region, int shift, int margin, sce_ref_plane room) {
  // The region grows by the margin in full-size pixels, so its plane must hold valid samples that
  // far around it.
  const sce_ref_plane all = qz_lx_roi_shrink(region, -(margin << shift));
  const sce_ref_plane low = room.region(0, 0, all.width >> shift, all.height >> shift);
  const float scale_x = float(all.width) / float(low.width);
  const float scale_y = float(all.height) / float(low.height);
  // Picks single samples without averaging. The scale is taken from the real sizes, as they need
  // not divide evenly: 70 pixels at a shift of 2 give 17 samples, the last one from pixel 65.
  generate_plane(low, [=](int x, int y) { return all[int(y * scale_y)][int(x * scale_x)]; });
  return low;
}

void enlarge(sce_ref_plane low, int shift, sce_ref_plane region) {
  // Finds the margin left in `low` from the widths and takes it off every side: a width of 20 for
  // a region of 64 at a shift of 2 leaves 2. Blending at the right and lower edges can reach one
  // sample past the core, so that margin is needed.
  const sce_ref_plane core = qz_lx_roi_shrink(low, (low.width - (region.width >> shift)) / 2);
  const float scale_x = float(core.width) / float(region.width);
  const float scale_y = float(core.height) / float(region.height);
  generate_plane(region, [=](int x, int y) {
    const between column(x, scale_x), row(y, scale_y);
    const auto along = [&](const int16_t* samples) {
      return column.mix(samples[column.first], samples[column.second]);
    };
    return row.mix(along(core[row.first]), along(core[row.second]));
  });
}

// The radius has to be 1, 2 or 4, the sizes for which a multiplier is given.
sce_ref_plane box_filter_isp_16s(sce_ref_plane src, int radius, sce_ref_plane room) {
  const sce_ref_plane dst = room.region(0, 0, src.width - 2 * radius, src.height - 2 * radius);
  if (radius == 1) box_means<1, 455, 12>(src, dst);
  if (radius == 2) box_means<2, 164, 12>(src, dst);
  if (radius == 4) box_means<4, 202, 14>(src, dst);
  return dst;
}

sce_ref_statistics decimated_statistics(sce_ref_plane region, int shift, int margin, int radius,
                                        const filter_rooms& rooms) {
  const sce_ref_plane low = decimate(region, shift, margin, rooms[0]);
  const sce_ref_plane mean = box_filter_isp_16s(low, radius, rooms[1]);
  // A view into `low`, lined up with `mean`. The distances overwrite the samples there, which is
  // possible only once their mean is taken, and leaves `rooms[0]` free for the caller.
  const sce_ref_plane distance = qz_lx_roi_shrink(low, radius);
  const auto apart = [](int a, int b) { return std::abs(a - b); };
  transform_plane(distance, apart, distance, mean);
  // The second box takes another radius off each side, so the mean is trimmed to match. A low
  // width of 20 at radius 1 gives means and distances of 18, and then statistics of 16.
  return {qz_lx_roi_shrink(mean, radius), box_filter_isp_16s(distance, radius, rooms[2])};
}

// out = a * in + b, with a slope a of 12 fraction bits and the offset b = (1 - a) * mean.
void edge_aware_filter_roi(const qz_lx_guided_filter_params& params, sce_ref_plane in,
                           sce_ref_plane out, const filter_rooms& rooms) {
  const auto slope = [&](int mean, int deviation) {
    const int g = params.linear_g0 + (params.linear_g1 - params.linear_g0) * mean;
    const int a = std::clamp(g, 0, 4096) * deviation;
    // If the thresholds are crossed, `linear_thr1` wins; std::clamp would have no defined result.
    return std::min(std::max(a, params.linear_thr0), params.linear_thr1);
  };
  // A slope above 4096 would make the offset negative: a mean of 100 and a slope of 5120 give 100
  // - 125, held to 0.
  const auto offset = [](int mean, int a) { return std::max(mean - times(mean, a, 12), 0); };
  const auto line = [](int x, int a, int b) { return std::clamp(times(x, a, 12) + b, 0, 255); };

  const int shift = params.scale_shift, radius = params.radius;
  const auto [mean, deviation] =
      decimated_statistics(in, shift, edge_aware_margin(shift, radius) >> shift, radius, rooms);
  const sce_ref_plane low_a = deviation, low_b = mean;
  // The slopes replace the deviations and the offsets then replace the means. The order is fixed,
  // since the slopes still need the means.
  transform_plane(low_a, slope, mean, deviation);
  transform_plane(low_b, offset, mean, low_a);

  // No further planes are needed: `out` holds the slopes until the last pass overwrites each with
  // its pixel, and the offsets go where the decimated samples were. So `in` and `out` must not
  // overlap, and `rooms[0]` must be at least as large as `out`.
  const sce_ref_plane a = out, b = rooms[0].region(0, 0, out.width, out.height);
  enlarge(low_a, shift, a);
  enlarge(low_b, shift, b);
  // With a mean of 80 and a slope of 2048 the offset is 40, and an input of 100 becomes 50 + 40 =
  // 90, halfway to the mean.
  transform_plane(out, line, in, a, b);
}

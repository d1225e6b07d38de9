// The picture is filtered band by band, each from a copy with its border that stays in the cache.
#include "ull/sfnr_luma.h"

#include "ull/float_plane.h"
#include "ull/float_resample.h"
#include "ull/sfnr_luma_loops.h"

namespace {

constexpr int band_height = 16;

// Sample k of a line, from -radius to radius, lies k * dx / 2 to the right of the pixel and
// k * dy / 2 below it, both cut toward zero. The auxiliary lines take every other k.
constexpr struct {
  int dx, dy, every;
} directions[] = {{2, 0, 1}, {0, 2, 1},  {2, 2, 1}, {-2, 2, 1},
                  {1, 2, 2}, {1, -2, 2}, {2, 1, 2}, {2, -1, 2}};

// The sets among rows that lie `pitch` samples apart. Their offsets are written to `next`.
sfnr_luma_sets lay_out_sets(int radius, int line_count, int pitch, int* next) {
  sfnr_luma_sets sets = {{next, (2 * radius + 1) * (2 * radius + 1)}, {}, line_count};
  for (int y = -radius; y <= radius; y++) {
    for (int x = -radius; x <= radius; x++) *next++ = y * pitch + x;
  }
  for (int i = 0; i < line_count; i++) {
    const auto [dx, dy, every] = directions[i];
    sets.lines[i] = {next, 2 * radius / every + 1};
    for (int k = -radius; k <= radius; k += every) *next++ = k * dy / 2 * pitch + k * dx / 2;
  }
  return sets;
}

// What one thread needs. It tests false without memory.
class band_filter {
 public:
  band_filter(const qz_lx_sfnr_luma_settings& settings, int width, plane<const float> noise_map)
      : settings(settings),
        margin(whole_grains(settings.radius)),
        side(2 * settings.radius + 1),
        window(whole_grains(width) + 2 * margin, band_height + side - 1),
        work(window.width, 3),
        noise(noise_map, whole_grains(width), {.ratio = settings.noise_map_ratio, .up = true}),
        offsets(new_array<int>(side * (side + std::ssize(directions)))) {
    if (!*this) return;
    sets = lay_out_sets(settings.radius, settings.use_aux_dirs ? 8 : 4,
                        window.step / int(sizeof(float)), offsets.get());
  }

  explicit operator bool() const { return window && work && noise && offsets; }

  void filter(plane<const uint8_t> src, int top, int bottom, plane<uint8_t> dst) {
    copy_window(src, {-margin, top - settings.radius}, window);
    for (int y = top; y < bottom; y++) {
      filter_luma_row(settings, sets,
                      {window[settings.radius + y - top] + margin, noise[y], work[0] + margin,
                       work[1] + margin, work[2] + margin, dst[y], dst.width, y});
    }
  }

 private:
  static int whole_grains(int pixels) { return int(round_up(pixels, sfnr_luma_row::grain)); }

  const qz_lx_sfnr_luma_settings& settings;
  int margin, side;
  owned_plane<float> window, work;
  enlarged_rows noise;
  owned_array<int> offsets;
  sfnr_luma_sets sets = {};
};

}  // namespace

qz_lx_algo_status qz_lx_sfnr_luma_run(const qz_lx_sfnr_luma_settings& settings,
                                      plane<const uint8_t> src, plane<const float> noise_map,
                                      plane<uint8_t> dst) {
  if (src.empty() || !have_one_size(src, dst) || noise_map.empty() ||
      settings.noise_map_ratio < 2 || settings.radius < 0 ||
      (settings.lnorm != 1 && settings.lnorm != 2)) {
    return QZ_LX_ALGO_BAD_ARGUMENT;
  }

  owned_plane<float> deviations;
  if (settings.lnorm == 1) {
    deviations = owned_plane<float>(noise_map.size());
    if (!deviations) return QZ_LX_ALGO_NO_MEMORY;
    qz_lx_float_sqrt(noise_map, deviations);
    noise_map = deviations;
  }
  owned_plane<uint8_t> original;
  if (src.data == dst.data) {
    original = owned_plane<uint8_t>(src.size());
    if (!original) return QZ_LX_ALGO_NO_MEMORY;
    copy_plane(src, original);
    src = original;
  }
  const auto make = [&] { return band_filter(settings, src.width, noise_map); };
  const auto filter = [&](band_filter& own, int top, int bottom) {
    own.filter(src, top, bottom, dst);
  };
  return all_bands_or_none(src.height, band_height, make, filter) ? QZ_LX_ALGO_OK
                                                                  : QZ_LX_ALGO_NO_MEMORY;
}

// First the weights of all frames on the grid, then one pass over the pixels, which enlarges the
// weights as it goes. Values are rounded as the words of a fixed-point merge would hold them.
#include "ull/wfb.h"

#include <bit>

#include "ull/float_plane.h"
#include "ull/float_resample.h"
#include "ull/wfb_loops.h"
#include "util/frame.h"

namespace {

// A plane of the grid for each frame.
using frame_grids = plane_stack<float>;

// The bits before the point that a sum over so many frames takes.
int whole_bits(int frame_count) { return std::bit_width(unsigned(frame_count)); }

// Runs step(frame) side by side. The result is one of their failures.
template <class Step>
qz_lx_algo_status for_each_frame(int count, const Step& step) {
  std::atomic<qz_lx_algo_status> status = QZ_LX_ALGO_OK;
  platform::parallel_each(count, [&](int frame) {
    if (const qz_lx_algo_status failure = step(frame)) status.store(failure);
  });
  return status;
}

// The weights -------------------------------------------------------------------------------------

// The squared difference of two samples of the grid that noise explains.
float noise_limit(const qz_lx_wfb_settings& settings) {
  const int ratio = settings.downscale_ratio;
  return settings.noise_threshold * (2 * settings.noise_variance / float(ratio * ratio));
}

// What texture explains on top of that, in units of it.
qz_lx_algo_status measure_texture(const qz_lx_wfb_settings& settings, float_source luma,
                                  plane<float> texture) {
  const int window = settings.shift_threshold_width;
  if (const auto failure = qz_lx_float_local_variance(luma, texture, window)) return failure;
  qz_lx_float_scale(texture, settings.shift_threshold / noise_limit(settings), texture);
  return QZ_LX_ALGO_OK;
}

// From votes of 1 for rest and -1 for motion to weights of 0 to 1 that keep clear of what moves.
qz_lx_algo_status clean_mask(const qz_lx_wfb_settings& settings, plane<float> mask) {
  if (const auto failure = box_filter(mask, mask, settings.median_width, 1)) return failure;
  const auto majority = [](float votes) { return votes > 0 ? 1.0f : 0.0f; };
  transform_plane(mask, majority, mask);
  qz_lx_algo_status status = qz_lx_float_min_max_filter(mask, mask, settings.min_width, false);
  if (!status) status = qz_lx_float_min_max_filter(mask, mask, settings.max_width, true);
  return status ? status : box_filter(mask, mask, settings.box_width, 1.0f / settings.box_width);
}

// Turns the texture of a frame into its weights, and uses up its luma.
qz_lx_algo_status weigh_frame(const qz_lx_wfb_settings& settings, float_source base_luma,
                              float_source base_texture, plane<float> luma, plane<float> texture) {
  const plane<float> difference = luma, mask = texture;
  qz_lx_float_sqr_diff(luma, base_luma, difference);
  qz_lx_float_min(base_texture, texture, texture);
  const auto vote = [limit = noise_limit(settings)](float squared, float by_texture) {
    return squared <= (by_texture + 1) * limit ? 1.0f : -1.0f;
  };
  transform_plane(mask, vote, difference, texture);
  return clean_mask(settings, mask);
}

// The base frame weighs 1 everywhere: its place among the weights takes the sum of all, which
// needs no rounding. Of the lumas only its own is left.
qz_lx_algo_status find_weights(const qz_lx_wfb_settings& settings, std::span<const qz_frame> frames,
                               const frame_grids& lumas, const frame_grids& weights) {
  const int count = int(frames.size()), base = settings.base_frame;
  const frame_grids& textures = weights;
  const auto measure = [&](int i) {
    const resampling down = {.ratio = settings.downscale_ratio, .up = false};
    const qz_lx_algo_status failure = qz_lx_float_resample(luma_of(frames[i]), lumas[i], down);
    return failure ? failure : measure_texture(settings, lumas[i], textures[i]);
  };
  if (const auto failure = for_each_frame(count, measure)) return failure;
  qz_lx_float_plane_quantize(16, 16, lumas[base]);
  qz_lx_float_plane_quantize(16, 8, textures[base]);

  const auto weigh = [&](int i) {
    if (i == base) return QZ_LX_ALGO_OK;
    const auto status = weigh_frame(settings, lumas[base], textures[base], lumas[i], textures[i]);
    qz_lx_float_plane_quantize(8, 8 - whole_bits(count), weights[i]);
    return status;
  };
  if (const auto failure = for_each_frame(count, weigh)) return failure;

  fill_plane(weights[base], 1);
  for (int i = 0; i < count; i++) {
    if (i != base) qz_lx_float_add(weights[base], weights[i], weights[base]);
  }
  return QZ_LX_ALGO_OK;
}

// The pixels --------------------------------------------------------------------------------------

// What one thread needs to merge rows of the luma (1 channel) or of the chroma (2).
class row_merger {
 public:
  row_merger(const frame_grids& grids, int ratio, int width, int channels)
      : count(grids.count()), channels(channels), sums(width, 1) {
    weights.reset(new (std::nothrow) std::optional<enlarged_rows>[count]);
    for (int i = 0; weights && i < count; i++) {
      const resampling up = {.ratio = ratio / channels, .up = true};
      if (!weights[i].emplace(grids[i], width / channels, up)) weights.reset();
    }
  }
  explicit operator bool() const { return sums && weights; }

  void merge(std::span<const qz_frame> frames, int base, const qz_frame& output, int y) {
    const auto row_of = [&](const qz_frame& frame) {
      return (channels == 1 ? luma_of(frame) : chroma_pairs_of(frame))[y];
    };
    const wfb_sums row = {sums.data, sums.width / channels, channels, 16 - whole_bits(count)};
    wfb_begin_row(row, row_of(frames[base]));
    for (int i = 0; i < count; i++) {
      if (i != base) wfb_add_row(row, row_of(frames[i]), (*weights[i])[y]);
    }
    wfb_finish_row(row, (*weights[base])[y], row_of(output));
  }

 private:
  int count, channels;
  owned_plane<float> sums;
  std::unique_ptr<std::optional<enlarged_rows>[]> weights;
};

// False without memory.
bool merge_frames(const qz_lx_wfb_settings& settings, std::span<const qz_frame> frames,
                  const frame_grids& weights, const qz_frame& output) {
  struct mergers {
    row_merger luma, chroma;
    explicit operator bool() const { return luma && chroma; }
  };
  const int ratio = settings.downscale_ratio, base = settings.base_frame;
  const auto make = [&] {
    return mergers{{weights, ratio, output.width, 1}, {weights, ratio, output.width, 2}};
  };
  return all_bands_or_none(output.height, 64, make, [&](mergers& own, int first, int last) {
    for (int y = first; y < last; y++) own.luma.merge(frames, base, output, y);
    for (int y = first / 2; y < last / 2; y++) own.chroma.merge(frames, base, output, y);
  });
}

// The noise that is left --------------------------------------------------------------------------

float luma_factor(const std::array<float, 17>& knots, float luma) {
  const float place = 16 * std::clamp(luma, 0.0f, 1.0f);
  const int knot = std::min(int(place), 15);
  const float beyond = place - knot;
  return (1 - beyond) * knots[knot] + beyond * knots[knot + 1];
}

float radial_factor(float gain, ruk_size grid, int x, int y) {
  const float right = x - (grid.width * 0.5f - 0.5f), down = y - (grid.height * 0.5f - 0.5f);
  const float growth = (right * right + down * down) / (float(grid.width) * grid.width) * gain + 1;
  return growth * growth;
}

void map_noise(const qz_lx_wfb_settings& settings, float_source weight_sums, float_source base_luma,
               plane<float> variances) {
  const float strength = settings.temporal_nr_strength;
  generate_plane(variances, heavy_work, [&](int x, int y) {
    const float merged = weight_sums[y][x];
    const float left = settings.noise_variance / (merged * (strength * merged + 1 - strength));
    return left * luma_factor(settings.luma_noise_lut, base_luma[y][x]) *
           radial_factor(settings.radial_noise_gain, variances.size(), x, y);
  });
}

}  // namespace

qz_lx_algo_status qz_lx_wfb_run(const qz_lx_wfb_settings& settings,
                                std::span<const qz_frame> frames, const qz_frame& output,
                                qz_lx_matrix& noise_map) {
  const int count = int(frames.size()), base = settings.base_frame;
  const int ratio = settings.downscale_ratio;
  const auto fits = [&](const qz_frame& frame) { return have_one_size(frame, output); };
  if (!has_even_sides(output) || !std::ranges::all_of(frames, fits)) return QZ_LX_ALGO_BAD_ARGUMENT;
  if (base < 0 || base >= count || count > 255 || ratio < 1) return QZ_LX_ALGO_BAD_ARGUMENT;

  const ruk_size grid = grid_of(output, ratio);
  noise_map.cols = grid.width;
  noise_map.rows = grid.height;
  if (!noise_map.data) return QZ_LX_ALGO_OK;
  if (ratio / 2 < 2) return QZ_LX_ALGO_BAD_ARGUMENT;

  const frame_grids lumas(grid, count), weights(grid, count);
  if (!lumas || !weights) return QZ_LX_ALGO_NO_MEMORY;
  if (const auto failure = find_weights(settings, frames, lumas, weights)) return failure;
  if (!merge_frames(settings, frames, weights, output)) return QZ_LX_ALGO_NO_MEMORY;
  map_noise(settings, weights[base], lumas[base], variances_of(noise_map));
  return QZ_LX_ALGO_OK;
}

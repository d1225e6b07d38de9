// The deviations around a register of pixels, and the mix that follows from them.
//
// Pixels are whole numbers, so that up to a radius of 7 floats hold their sums and sums of squares
// exactly, in any order. Means are true quotients: the variance of equal samples must be 0, for one
// just below would turn the least weight into the greatest.
#include "ull/sfnr_luma_loops.h"

#include "ull/float_plane.h"
#include "util/lanes.h"

namespace LEVEL {
namespace {

static_assert(sfnr_luma_row::grain % float_lanes == 0);

constexpr float level = 1.0f / 256;  // of a pixel, in the unit of the settings

typedef double doubles __attribute__((vector_size(2 * register_size)));

// What is no number, as 0 / 0 in a flat place without noise, becomes `low`.
floats limited(floats value, float low, float high) {
  return value > high ? high : value > low ? value : low;
}

struct sums {
  floats plain, squares;
};

sums sums_of(const float* centre, sample_set set) {
  sums total = {};
  for (int i = 0; i < set.count; i++) {
    const floats sample = load<floats>(centre + set.offsets[i]);
    total.plain += sample;
    total.squares += sample * sample;
  }
  return total;
}

// The norms ---------------------------------------------------------------------------------------
//
// Each describes a set around some pixels: its mean, its deviation from any value, and the weight
// that a pixel keeps where a deviation exceeds the noise by so much.

struct variances {
  floats mean, mean_square;

  variances(sums total, int count)
      : mean(total.plain / float(count)), mean_square(total.squares / float(count)) {}
  variances(const float* centre, sample_set set) : variances(sums_of(centre, set), set.count) {}

  // Neighbours share the sums of their boxes' columns.
  static variances of_box(const sfnr_luma_sets& sets, const sfnr_luma_row& row, ptrdiff_t x) {
    const sample_set across = sets.lines[sets.horizontal];
    const auto total = [&](const float* columns) { return sums_of(columns + x, across).plain; };
    return variances({total(row.column_sums), total(row.column_squares)}, sets.box.count);
  }

  // From a value other than the mean this is no variance, and may be negative.
  floats deviation(floats from) const { return (mean_square - from * from) * (level * level); }

  static floats keep_weight(floats excess, floats noise) { return excess / (noise + excess); }
};

struct distances {
  const float* centre;
  sample_set set;
  floats mean = sums_of(centre, set).plain / float(set.count);

  static distances of_box(const sfnr_luma_sets& sets, const sfnr_luma_row& row, ptrdiff_t x) {
    return {row.pixels + x, sets.box};
  }

  floats deviation(floats from) const {
    floats sum = {};
    for (int i = 0; i < set.count; i++) {
      sum += absolute(load<floats>(centre + set.offsets[i]) - from);
    }
    return sum / float(set.count) * level;
  }

  static floats keep_weight(floats excess, floats noise) {
    constexpr struct {
      float noise, slope;
    } knots[] = {{0.01f, 1024}, {0.04f, 142}, {0.08f, 27}, {0.4f, 4}, {1, 1}};
    floats slope = floats{} + knots[0].slope;
    for (int i = 0; i < 4; i++) {
      const auto from = knots[i], to = knots[i + 1];
      const floats part = (noise - from.noise) / (to.noise - from.noise);
      slope = noise > from.noise ? from.slope + part * (to.slope - from.slope) : slope;
    }
    return excess * (noise >= 1 ? 1 : slope);
  }
};

// The filter --------------------------------------------------------------------------------------

struct spread {
  floats mean, deviation;
};

// The first of those that are equally flat.
template <class Norm>
spread flattest_line(const float* centre, const sfnr_luma_sets& sets) {
  spread flattest = {{}, floats{} + highest<float>};
  for (int i = 0; i < sets.line_count; i++) {
    const Norm line = {centre, sets.lines[i]};
    const floats deviation = line.deviation(line.mean);
    flattest.mean = deviation < flattest.deviation ? line.mean : flattest.mean;
    flattest.deviation = min(flattest.deviation, deviation);
  }
  return flattest;
}

// The line's share against the box, by the box's deviations from its mean and from the pixel.
floats edge_weight(const qz_lx_sfnr_luma_settings& settings, floats from_mean, floats from_pixel,
                   floats noise) {
  const doubles gap = __builtin_convertvector(absolute(from_mean - from_pixel), doubles);
  const doubles quotient = (gap + settings.detail_level_offset) / settings.detail_thr;
  const floats detail = limited(__builtin_convertvector(quotient, floats), 0, 1);
  const floats deviation = from_mean * (1 - detail) + from_pixel * detail;
  return limited((deviation - noise) * float(settings.gain_dir), 0, 1);
}

template <class Norm>
floats mix(const qz_lx_sfnr_luma_settings& settings, const sfnr_luma_sets& sets,
           const sfnr_luma_row& row, ptrdiff_t x) {
  const floats pixel = load<floats>(row.pixels + x);
  const floats noise = load<floats>(row.noise + x) * settings.nr_boost;
  const spread line = flattest_line<Norm>(row.pixels + x, sets);
  const Norm box = Norm::of_box(sets, row, x);
  const floats box_deviation = box.deviation(box.mean);
  const floats edge = edge_weight(settings, box_deviation, box.deviation(pixel), noise);

  const auto kept = [&](floats deviation, float least, float most) {
    const floats excess = deviation - settings.var_coeff_offset * noise;
    return limited(Norm::keep_weight(excess, noise), least, most);
  };
  const floats by_line =
      kept(line.deviation, settings.var_thr_min_dir, settings.var_thr_max_dir) * edge;
  const floats by_box =
      kept(box_deviation, settings.var_thr_min_avg, settings.var_thr_max_avg) * (1 - edge);
  const floats smooth = edge * line.mean + (1 - edge) * box.mean;
  return (by_line + by_box) * pixel + (1 - by_line - by_box) * smooth;
}

// What each pixel of 8 x 8 is raised by before it is rounded, by the orders of a Bayer matrix. If
// all were rounded alike, a smooth sky would get steps, of which the contrast stage makes rings.
struct dither_matrix {
  constexpr dither_matrix() {
    constexpr int orders[2][2] = {{0, 2}, {3, 1}};
    for (int y = 0; y < 8; y++) {
      for (int x = 0; x < 8; x++) {
        const int order =
            16 * orders[y % 2][x % 2] + 4 * orders[y / 2 % 2][x / 2 % 2] + orders[y / 4][x / 4];
        raise[y][x] = (order - 31.5f) / 64;
      }
    }
  }

  float raise[8][8] = {};
};

constexpr dither_matrix dither;

}  // namespace

[[gnu::flatten]] void filter_luma_row(const qz_lx_sfnr_luma_settings& settings,
                                      const sfnr_luma_sets& sets, sfnr_luma_row row) {
  const ptrdiff_t reach = (settings.radius + float_lanes - 1) / float_lanes * float_lanes;
  for (ptrdiff_t x = -reach; x < row.width + reach; x += float_lanes) {
    const sums column = sums_of(row.pixels + x, sets.lines[sets.vertical]);
    store(row.column_sums + x, column.plain);
    store(row.column_squares + x, column.squares);
  }
  for (ptrdiff_t x = 0; x < row.width; x += float_lanes) {
    const floats mixed = settings.lnorm == 1 ? mix<distances>(settings, sets, row, x)
                                             : mix<variances>(settings, sets, row, x);
    store(row.mixed + x, mixed + load<floats>(&dither.raise[row.y % 8][x % 8]));
  }
  for (ptrdiff_t x = 0; x < row.width; x++) {
    row.result[x] = uint8_t(qz_lx_float_quantize(8, 0, row.mixed[x]));
  }
}

}  // namespace LEVEL

// Shrinks the picture to the grid, filters its chroma there, and enlarges that again.
#include "ull/sfnr_chroma.h"

#include "ull/float_plane.h"
#include "ull/float_resample.h"
#include "ull/sfnr_chroma_loops.h"
#include "util/frame.h"

namespace {

// Also repeats the ends of each row `margin` times.
qz_lx_algo_status shrink(plane<const uint8_t> src, int ratio, plane<float> dst, int margin) {
  const resampling down = {.ratio = ratio, .up = false, .cubic = true};
  if (const auto failure = qz_lx_float_resample(src, dst, down)) return failure;
  // Rounded before the ends are repeated, so that the margins hold the same rounded values as the
  // ends.
  qz_lx_float_plane_quantize(8, 8, dst);
  // The filter clamps rows to the grid but not columns: left and right it simply reads on into
  // these margins.
  for (int y = 0; y < dst.height; y++) repeat_ends(dst[y], dst.width, margin);
  return QZ_LX_ALGO_OK;
}

qz_lx_algo_status make_guide(const qz_frame& input, int ratio, yuv_planes<float> guide,
                             int margin) {
  // The filter takes U and V as planes of their own, while NV12 interleaves them. These two are
  // needed only until they are shrunk.
  const plane_stack<uint8_t, 2> chroma({input.width / 2, input.height / 2});
  if (!chroma) return QZ_LX_ALGO_NO_MEMORY;
  split_chroma(chroma_pairs_of(input), chroma[0], chroma[1]);
  // Luma shrinks twice as much as chroma, which already has half its sides, so all three meet on
  // one grid. With a ratio of 2, luma of 1920x1080 and chroma of 960x540 both become 480x270.
  qz_lx_algo_status status = shrink(luma_of(input), 2 * ratio, guide.y, margin);
  if (!status) status = shrink(chroma[0], ratio, guide.u, margin);
  return status ? status : shrink(chroma[1], ratio, guide.v, margin);
}

// This and the next are false without memory.
bool filter(const qz_lx_sfnr_chroma_settings& settings, yuv_planes<const float> guide,
            float_source noise_map, plane<float> u, plane<float> v) {
  // From blocks of the noise map to positions of the grid, which are 2 * ds_ratio pixels apart.
  // Blocks of 16 pixels and a ds_ratio of 2 give 16 / 4 = 4.
  const resampling up = {.ratio = settings.var_ds_ratio / (2 * settings.ds_ratio), .up = true};
  // The last register of a row may load noise from behind its end, hence the wider rows.
  const auto make = [&] { return enlarged_rows(noise_map, u.width + sfnr_chroma_overrun, up); };
  // Each band writes only its own rows of `u` and `v` and reads a guide that no longer changes, so
  // the order of the bands doesn't matter.
  return all_bands_or_none(u.height, 16, make, [&](enlarged_rows& noise, int first, int last) {
    for (int y = first; y < last; y++) sfnr_chroma_row(settings, guide, y, noise[y], u[y], v[y]);
  });
}

bool enlarge(float_source u, float_source v, int ratio, yuv_planes<uint8_t> output) {
  // Pairs the two sources of rows, so that a band counts as ready only when both have their
  // memory.
  struct chroma_rows {
    enlarged_rows u, v;
    explicit operator bool() const { return u && v; }
  };
  const int width = output.u.width;
  const resampling up = {.ratio = ratio, .up = true, .cubic = true};
  const auto make = [&] { return chroma_rows{{u, width, up}, {v, width, up}}; };
  return all_bands_or_none(output.u.height, 64, make, [&](chroma_rows& rows, int first, int last) {
    for (int y = first; y < last; y++) {
      round_to_bytes(rows.u[y], output.u[y], width);
      round_to_bytes(rows.v[y], output.v[y], width);
    }
  });
}

}  // namespace

qz_lx_algo_status qz_lx_sfnr_chroma_run(const qz_lx_sfnr_chroma_settings& settings,
                                        const qz_frame& input, plane<const float> noise_map,
                                        const qz_frame& output) {
  const int ratio = settings.ds_ratio;
  if (!has_even_sides(input) || !have_one_size(input, output)) return QZ_LX_ALGO_BAD_ARGUMENT;
  if (!noise_map.data || noise_map.empty()) return QZ_LX_ALGO_BAD_ARGUMENT;
  // The first test also keeps the division from meeting a zero. With a ds_ratio of 2, a
  // var_ds_ratio of 8 passes as 8 / 4 = 2, and 7 is refused as 1.
  if (ratio < 2 || settings.var_ds_ratio / (2 * ratio) < 2 || settings.filter_radius < 0) {
    return QZ_LX_ALGO_BAD_ARGUMENT;
  }

  const ruk_size grid = grid_of(input, 2 * ratio);
  const int margin = settings.filter_radius + sfnr_chroma_overrun;
  // Three planes of guide and two of results. The margins of the results catch what the last
  // register of a row stores behind its end.
  const plane_stack<float, 5> planes({grid.width + 2 * margin, grid.height});
  if (!planes) return QZ_LX_ALGO_NO_MEMORY;
  const auto inner = [&](int i) { return planes[i].region(margin, 0, grid.width, grid.height); };
  const yuv_planes<float> guide = {inner(0), inner(1), inner(2)};
  const plane<float> u = inner(3), v = inner(4);

  if (const auto failure = make_guide(input, ratio, guide, margin)) return failure;
  if (!filter(settings, guide, noise_map, u, v)) return QZ_LX_ALGO_NO_MEMORY;
  if (!enlarge(u, v, ratio, planes_of(output))) return QZ_LX_ALGO_NO_MEMORY;
  // Comes last, when nothing can fail any more, so that a failed run leaves the luma of the output
  // alone too.
  copy_plane(luma_of(input), luma_of(output));
  return QZ_LX_ALGO_OK;
}

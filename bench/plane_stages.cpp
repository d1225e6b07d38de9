// The colour conversions, filters and blend of whole planes, as the workers share them.
#include "bench.h"
#include "util/color_planes.h"
#include "util/owned_plane.h"
#include "util/plane_filters.h"
#include "util/plane_ops.h"

namespace {

// Times image stages on planes of the `large` size. Two sets of three planes are filled from
// picture() and handed to a captured lambda, with 8-bit samples unless the wide or signed variant
// picks another type. The lambda takes the planes it needs, and a status it returns goes on to
// measure().
template <class T>
owned_rgb_planes<T> three_pictures() {
  std::vector<T> samples = picture<T>(large);
  owned_rgb_planes<T> planes(large);
  for (int channel = 0; channel < 3; channel++) {
    // The step between rows is in bytes but the width in samples, so 16-bit planes step by twice
    // their width.
    copy_plane({samples.data(), large.width * int(sizeof(T)), large.width, large.height},
               planes[channel]);
  }
  return planes;
}

// Views the three full-size planes as 4:2:0, whose chroma needs only a quarter of the room that g
// and b have.
yuv_planes<uint8_t> as_yuv420(rgb_planes<uint8_t> planes) {
  return yuv_planes{planes.r, planes.g, planes.b}.region({0, 0, large.width, large.height});
}

// Times stage(from, to), each three planes.
template <class T = uint8_t, class Stage>
void planes(benchmark::State& state, Stage stage) {
  const auto from = three_pictures<T>(), to = three_pictures<T>();
  measure(state, large, [&] { return stage(from, to); });
}

template <class Stage>
void wide_planes(benchmark::State& state, Stage stage) {
  planes<uint16_t>(state, stage);
}

template <class Stage>
void signed_planes(benchmark::State& state, Stage stage) {
  planes<int16_t>(state, stage);
}

// Enough weights for the largest kernel here, 9 x 9 = 81. The 2 x 2 filter needs just the first
// four.
const std::vector<int32_t> ones(81, 1);

BENCHMARK_CAPTURE(planes, copy, [](auto& from, auto& to) { copy_plane(from.r, to.r); })
    -> UseRealTime();
BENCHMARK_CAPTURE(planes, yuv420_to_rgb, [](auto& from, auto& to) {
  return qz_lx_yuv420_to_rgb(as_yuv420(from), to);
}) -> UseRealTime();
BENCHMARK_CAPTURE(planes, rgb_to_yuv420, [](auto& from, auto& to) {
  return qz_lx_rgb_to_yuv420(from, as_yuv420(to));
}) -> UseRealTime();
BENCHMARK_CAPTURE(signed_planes, color_matrix, [](auto& from, auto& to) {
  qz_lx_color_matrix_16s(from, to, rgb_to_yuv_matrix);
}) -> UseRealTime();
BENCHMARK_CAPTURE(planes, blend, [](auto& from, auto& to) {
  qz_lx_blend_8u(from.r, from.g, from.b, to.r, 7);
}) -> UseRealTime();
BENCHMARK_CAPTURE(planes, filter_2x2, [](auto& from, auto& to) {
  return qz_lx_filter_plane_bordered(from.r, to.r, {ones.data(), {2, 2}, {0, 0}, 2},
                                     ruk_border_repl, 0, false);
}) -> UseRealTime();
// A 9 x 9 kernel anchored at (4, 4) reaches four samples to every side. The inset source keeps
// that inside the plane: its first column, 4, reaches back to 0, and its last, width - 5, reaches
// width - 1.
BENCHMARK_CAPTURE(wide_planes, filter_9x9, [](auto& from, auto& to) {
  qz_lx_filter_plane_16u(from.r.region(4, 4, large.width - 8, large.height - 8), to.r,
                         {ones.data(), {9, 9}, {4, 4}, 6});
}) -> UseRealTime();

}  // namespace

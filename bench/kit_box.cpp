// The box filter, over masks of growing size.
#include "bench.h"

namespace {

// A square mask of the side given as the argument over a region inside a larger picture.
template <class T, class Filter>
void box(benchmark::State& state, Filter filter, ruk_size roi, int border, bool in_place) {
  const int side = int(state.range(0));
  const ruk_size padded = {roi.width + side - 1, roi.height + side - 1};
  const int step = padded.width * sizeof(T);
  std::vector<T> image = picture<T>(padded);
  std::vector<T> result(image.size());
  T* const src = &image[side / 2 * (padded.width + 1)];
  T* const dst = in_place ? src : result.data();
  int size = 0;
  ruk_filter_box_border_get_buffer_size(roi, {side, side}, ruk_16u, 1, &size);
  uint8_t* const buffer = ruk_malloc_8u(size);
  measure(state, roi,
          [&] { return filter(src, step, dst, step, roi, {side, side}, border, nullptr, buffer); });
  ruk_vector_free(buffer);
}

void box_16u_in_place(benchmark::State& state) {
  box<uint16_t>(state, ruk_filter_box_border_16u_c1, tile, ruk_border_in_mem, true);
}
BENCHMARK(box_16u_in_place)->Arg(3)->Arg(9)->Arg(15)->Arg(17)->Arg(31)->Arg(63);

void box_8u(benchmark::State& state) {
  box<uint8_t>(state, ruk_filter_box_border_8u_c1, full_hd, ruk_border_repl, false);
}
BENCHMARK(box_8u)->Arg(3)->Arg(11);

}  // namespace

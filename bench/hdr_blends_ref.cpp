// The two blends of the reference target on three frames of 12 megapixels. The argument is the
// number of workers.
#include "bench.h"
#include "hdr/chroma_blend_ref.h"
#include "hdr/luma_blend_ref.h"
#include "util/frame.h"

namespace {

// Times the luma blend and the chroma blend separately, each reading three planar frames and
// writing a fourth. Both go through measure_on_burst, which cuts the frames from one block of
// noise, while each benchmark prepares its tables before the loop.
constexpr ruk_size size = {4096, 3072};

// Measures call(inputs, output) on planar frames of noise.
template <class Call>
void measure_on_burst(benchmark::State& state, Call call) {
  // Six bytes a pixel make four frames of 1.5 bytes a pixel: 75497472 bytes in all, 18874368 for
  // each frame.
  std::vector<uint8_t> bytes = picture<uint8_t>(size, 6);
  qz_frame frames[4];
  for (int i = 0; i < 4; i++) {
    uint8_t* const data = &bytes[i * bytes.size() / 4];
    // The frames only point into `bytes`, which must outlive the measurement.
    frames[i] = {data, 0, size.width, size.height, qz_frame_format_yuv420, size.width, 0};
  }
  measure_with_workers(state, 0, size,
                       [&] { return call(std::span<const qz_frame, 3>(frames, 3), frames[3]); });
}

void luma_blend_ref(benchmark::State& state) {
  constexpr int levels = 11, kernel_size = 5;
  qz_lx_luma_weights tables;
  check(qz_lx_weights_init(tables, 3, {}));
  measure_on_burst(state, [&](std::span<const qz_frame, 3> inputs, const qz_frame& output) {
    return qz_lx_luma_blend(inputs, levels, kernel_size, 4, 8, tables, output);
  });
}
BENCHMARK(luma_blend_ref)->Apply(alone_and_shared);

void chroma_blend_ref(benchmark::State& state) {
  const qz_lx_chroma_segment segments[] = {{234, 255, 50, 250, -205, 4},
                                           {80, 255, 0, 112, -255, 5}};
  const tone_luts tone = {qz_lx_lut_gamma_bt709(), qz_lx_lut_inverse_gamma_bt709()};
  measure_on_burst(state, [&](std::span<const qz_frame> inputs, const qz_frame& output) {
    // The output's own luma is an input here. It is the noise of the fourth frame, not the result
    // of a luma blend.
    return qz_lx_chroma_blend(inputs, luma_of(output), output, segments, tone);
  });
}
BENCHMARK(chroma_blend_ref)->Apply(alone_and_shared);

}  // namespace

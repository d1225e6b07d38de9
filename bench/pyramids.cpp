// The pyramids of a 12-megapixel plane. The argument is the number of workers.
#include "bench.h"
#include "registration/gaussian_pyramid.h"
#include "registration/laplacian_pyramid.h"
#include "registration/multires_pyramid.h"
#include "util/histogram.h"

namespace {

// Times the building of image pyramids from one plane of noise and, for the Laplacian kind, also
// the way back to a plane. A shared helper owns the samples, wraps them in a frame and measures
// the call it is given. Some calls reuse a pyramid allocated beforehand, while others create
// theirs within the measured time.
constexpr ruk_size size = {4096, 3072};

// Measures call(frame) on a frame of noise.
template <class Call>
void measure_on_frame(benchmark::State& state, Call call) {
  std::vector<uint8_t> luma = picture<uint8_t>(size);
  const qz_frame frame = {luma.data(),         0,          size.width, size.height,
                          qz_frame_format_raw, size.width, 0};
  measure_with_workers(state, 0, size, [&] { return call(frame); });
}

void pyramid_multires_mapped(benchmark::State& state) {
  const owned_frame pyramid = alloc_pyramid_frame(size, 6, pyramid_layout::three_taps);
  const qz_lx_hist256 mapping = {};
  measure_on_frame(state, [&](const qz_frame& frame) {
    return qz_lx_build_multires_pyramid(&frame, &mapping, 6, pyramid.get());
  });
}

// The pyramid is a temporary, so both its construction and its destruction count in the time.
void pyramid_multires_over_plane(benchmark::State& state) {
  measure_on_frame(state, [](const qz_frame& frame) { multires_pyramid(luma_of(frame), 4); });
}

// Each run starts with a new pyramid object, so storage that the build gives it is part of the
// time.
void pyramid_gaussian_over_plane(benchmark::State& state) {
  measure_on_frame(state, [](const qz_frame& frame) {
    gaussian_pyramid pyramid;
    return qz_lx_build_gaussian_pyramid_sse(luma_of(frame), 8, pyramid);
  });
}

// The reconstruction is given the input frame as its target, so a later run starts from what the
// one before restored and not from the first noise.
void pyramid_laplacian_and_back(benchmark::State& state) {
  const owned_frame pyramid =
      alloc_pyramid_frame(size, 8, pyramid_layout::five_taps, qz_frame_format_raw16);
  measure_on_frame(state, [&](const qz_frame& frame) {
    check(qz_lx_build_laplacian_pyramid(frame, 8, 5, *pyramid));
    return qz_lx_reconstruct_laplacian_pyramid(*pyramid, 8, 5, frame);
  });
}

BENCHMARK(pyramid_multires_mapped)->Apply(alone_and_shared);
BENCHMARK(pyramid_multires_over_plane)->Apply(alone_and_shared);
BENCHMARK(pyramid_gaussian_over_plane)->Apply(alone_and_shared);
BENCHMARK(pyramid_laplacian_and_back)->Apply(alone_and_shared);

}  // namespace

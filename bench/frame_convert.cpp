// Conversions of a frame of 12 megapixels. The argument is the number of workers beside the caller,
// who works alone where a frame is converted in place.
#include "util/frame_convert.h"

#include "bench.h"
#include "util/float_image.h"

namespace {

// Times conversions between frame formats and between NV12 frames and float images, on buffers of
// noise. Frames are allocated and filled before the timed loop. The benchmarks of shared work set
// the worker count from their argument, while the one in place leaves it as it is.
constexpr ruk_size photo = {4096, 3072};

owned_frame noise_frame(int format) {
  owned_frame frame(qz_alloc_frame(photo.width, photo.height, format));
  // The whole buffer is treated as one row of frame->size bytes, so a single copy starting at the
  // luma fills every plane, whatever the format.
  const std::vector<uint8_t> noise = picture<uint8_t>({frame->size, 1});
  std::copy(noise.begin(), noise.end(), luma_of(*frame).data);
  return frame;
}

void nv12_to_planar_and_back_in_place(benchmark::State& state) {
  const owned_frame nv12 = noise_frame(qz_frame_format_nv12);
  // This copies the descriptor and not the pixels: both frames point at the same memory, which
  // makes the conversions work in place.
  qz_frame planar = *nv12;
  planar.format = qz_frame_format_yuv420;
  measure(state, photo, [&] {
    // Checked here because measure() sees only the status that the lambda returns. The second
    // conversion restores the NV12 layout for the next iteration, and the time of a pixel covers
    // both.
    check(convert_nv12_to_yuv420(nv12.get(), &planar));
    return convert_nv12_to_yuv420(&planar, nv12.get());
  });
}
BENCHMARK(nv12_to_planar_and_back_in_place)->Unit(benchmark::kMillisecond);

// The same function is called for each pair of formats, so the formats of the two frames alone
// decide the conversion.
void convert_frame(benchmark::State& state, int from, int to) {
  const owned_frame src = noise_frame(from);
  const owned_frame dst = noise_frame(to);
  measure_with_workers(state, 0, photo,
                       [&] { return convert_nv12_to_yuv420(src.get(), dst.get()); });
}
BENCHMARK_CAPTURE(convert_frame, nv12_copy, qz_frame_format_nv12, qz_frame_format_nv12)
    ->Apply(alone_and_shared);
BENCHMARK_CAPTURE(convert_frame, planar_to_nv12, qz_frame_format_yuv420, qz_frame_format_nv12)
    ->Apply(alone_and_shared);
BENCHMARK_CAPTURE(convert_frame, rgba_to_yuv444, qz_frame_format_rgba32, qz_frame_format_yuv444)
    ->Apply(alone_and_shared);
BENCHMARK_CAPTURE(convert_frame, yuv444_to_rgba, qz_frame_format_yuv444, qz_frame_format_rgba32)
    ->Apply(alone_and_shared);

auto new_float_image() {
  return qz_lx_ovz_yuv_image_alloc(photo.width, photo.height, photo.width / 2, photo.height / 2);
}

void nv12_to_new_floats(benchmark::State& state) {
  const owned_frame frame = noise_frame(qz_frame_format_nv12);
  measure_with_workers(state, 0, photo, [&] {
    // Allocated inside the timed call on purpose: its cost and that of the release count, unlike
    // in floats_to_nv12, which reuses one image.
    auto image = new_float_image();
    return qz_lx_convert_qz_frame_to_ovz_yuv_image(frame.get(), &*image);
  });
}
BENCHMARK(nv12_to_new_floats)->Apply(alone_and_shared);

void floats_to_nv12(benchmark::State& state) {
  const owned_frame frame = noise_frame(qz_frame_format_nv12);
  const auto image = new_float_image();
  measure_with_workers(state, 0, photo, [&] {
    return qz_lx_convert_ovz_yuv_image_to_qz_frame(&*image, frame.get());
  });
}
BENCHMARK(floats_to_nv12)->Apply(alone_and_shared);

}  // namespace

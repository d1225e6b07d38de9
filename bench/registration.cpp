// The registration of a hand-held burst.
#include "bench.h"
#include "registration/image_registration.h"
#include "scene.h"

namespace {

// Times the registration of six drawn pictures of one scene, each with its own shake. The pictures
// are drawn once and kept as they are, and the benchmark works on copies that it refills from them
// after each run while the clock is paused. The flags of the frames are checked along with the
// status.
constexpr ruk_size twelve_megapixels = {4096, 3072};

const std::vector<example::picture>& burst() {
  static const std::vector<example::picture> pictures = [] {
    constexpr scene::shake shakes[] = {{},
                                       {11.3, -6.8, 0.08, 1.001, 0.0004, -0.0003},
                                       {-17.6, 9.2, -0.15, 0.999, -0.0006, 0.0002},
                                       {24.1, 15.7, 0.21, 1.002, 0.0008, 0.0005},
                                       {-8.4, -27.5, -0.3, 1.001, -0.0003, -0.0009},
                                       {33.9, -19.4, 0.12, 0.998, 0.0011, -0.0006}};
    const auto [width, height] = twelve_megapixels;
    std::vector<example::picture> drawn;
    for (const scene::shake& shake : shakes) {
      // The number of pictures drawn so far, 0 to 5, goes into the noise settings, so no two
      // frames have the same ones.
      drawn.push_back(scene::draw({.width = width,
                                   .height = height,
                                   .motion = scene::motion_of(shake, width, height),
                                   .noise = {0.02, 0.003, uint32_t(drawn.size())}}));
    }
    return drawn;
  }();
  return pictures;
}

void registration_of_6_frames(benchmark::State& state) {
  std::vector<example::picture> pictures = burst();
  qz_frame frames[6];
  int32_t flags[6];
  for (int i = 0; i < 6; i++) frames[i] = pictures[i].frame();

  measure_with_workers(state, 0, twelve_megapixels, [&] {
    check(qz_lx_image_registration(0, frames, flags));
    state.PauseTiming();
    check(std::ranges::count(flags, 1));  // frames that were not registered
    // Puts back the samples, so that a run does not start from frames the last one changed.
    // Copying into the existing bytes keeps the pointers in `frames` valid.
    for (int i = 0; i < 6; i++) std::ranges::copy(burst()[i].bytes, pictures[i].bytes.begin());
    state.ResumeTiming();
  });
}
BENCHMARK(registration_of_6_frames)->Apply(alone_and_shared);

}  // namespace

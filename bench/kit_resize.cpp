// Whole planes resized as one tile; the time is that of a pixel of the result.
#include "bench.h"

namespace {

// Times each interpolation on whole planes or tiles, reducing and enlarging. All benchmarks go
// through resizes(), which follows a fixed order: ask for sizes, fill the spec, ask for the work
// buffer, then resize in the loop. Wrappers adapt the initialisers that need extra parameters.
constexpr ruk_size half_plane = {large.width / 2, large.height / 2};
constexpr ruk_size quarter_tile = {tile.width / 4, tile.height / 4};
constexpr ruk_size eighth_tile = {tile.width / 8, tile.height / 8};

// Times resize(src, srcStep, dst, dstStep, {0, 0}, to, border..., spec, buffer) with the spec that
// init(from, to, spec, init buffer) fills.
template <class T, class Init, class Resize, class... Border>
void resizes(benchmark::State& state, ruk_interpolation interpolation, ruk_size from, ruk_size to,
             Init init, Resize resize, Border... border) {
  int spec_size = 0, init_size = 0, buffer_size = 0;
  // The 8u query sizes the spec for 16u benchmarks as well. The interpolation must match the
  // initialiser that fills the spec below.
  ruk_resize_get_size_8u(from, to, interpolation, 0, &spec_size, &init_size);
  std::vector<uint8_t> spec(spec_size), init_buffer(init_size);
  // Nearest, linear and super initialisers take no scratch buffer, while the cubic and Lanczos
  // ones do. The signature decides at compile time, so the call that does not fit is never
  // compiled.
  if constexpr (std::is_invocable_v<Init, ruk_size, ruk_size, uint8_t*>) {
    init(from, to, spec.data());
  } else {
    init(from, to, spec.data(), init_buffer.data());
  }
  // Must follow the initialisation, since the size is read from the filled spec.
  ruk_resize_get_buffer_size(spec.data(), to, 1, &buffer_size);
  std::vector<uint8_t> buffer(buffer_size);
  const std::vector<T> src = picture<T>(from);
  std::vector<T> dst(pixels(to));
  measure(state, to, [&] {
    // The border arguments expand to nothing for nearest and super, and to the border type and a
    // null pointer for the others. The offset {0, 0} with the full size makes the result a single
    // tile.
    return resize(src.data(), from.width * sizeof(T), dst.data(), to.width * sizeof(T), {0, 0}, to,
                  border..., spec.data(), buffer.data());
  });
}

void resize_nearest_8u_to_half(benchmark::State& state) {
  resizes<uint8_t>(state, ruk_interp_nearest, large, half_plane, ruk_resize_nearest_init_8u,
                   ruk_resize_nearest_8u_c1);
}
BENCHMARK(resize_nearest_8u_to_half);

void resize_linear_8u(benchmark::State& state) {
  // The literal nullptr keeps its own type through the parameter pack, so it still converts to the
  // pointer that the function expects. A plain 0 would arrive as an int and not compile.
  resizes<uint8_t>(state, ruk_interp_linear, large, full_hd, ruk_resize_linear_init_8u,
                   ruk_resize_linear_8u_c1, ruk_border_repl, nullptr);
}
BENCHMARK(resize_linear_8u);

void resize_linear_16u_enlarging(benchmark::State& state, ruk_size from) {
  resizes<uint16_t>(state, ruk_interp_linear, from, tile, ruk_resize_linear_init_16u,
                    ruk_resize_linear_16u_c1, ruk_border_repl, nullptr);
}
// A source of 112x112 fills the tile of 448x448. The next one starts from 56x56.
BENCHMARK_CAPTURE(resize_linear_16u_enlarging, 4_times, quarter_tile);
BENCHMARK_CAPTURE(resize_linear_16u_enlarging, 8_times, eighth_tile);

// Fixes B = 0 and C = 0.5, the cubic known as Catmull-Rom, and so gives the initialiser the four
// parameters that resizes() passes.
void catmull_rom(ruk_size from, ruk_size to, uint8_t* spec, uint8_t* buffer) {
  ruk_resize_cubic_init_8u(from, to, 0, 0.5f, spec, buffer);  // for 16u too
}

void resize_cubic_16u_enlarging(benchmark::State& state) {
  resizes<uint16_t>(state, ruk_interp_cubic_bc, eighth_tile, tile, catmull_rom,
                    ruk_resize_cubic_16u_c1, ruk_border_repl, nullptr);
}
BENCHMARK(resize_cubic_16u_enlarging);

void resize_cubic_8u(benchmark::State& state) {
  resizes<uint8_t>(state, ruk_interp_cubic_bc, large, full_hd, catmull_rom, ruk_resize_cubic_8u_c1,
                   ruk_border_repl, nullptr);
}
BENCHMARK(resize_cubic_8u);

void resize_lanczos_8u(benchmark::State& state) {
  // Binds the number of lobes for the same reason as catmull_rom.
  const auto three_lobes = [](ruk_size from, ruk_size to, uint8_t* spec, uint8_t* buffer) {
    ruk_resize_lanczos_init_8u(from, to, 3, spec, buffer);
  };
  resizes<uint8_t>(state, ruk_interp_lanczos, large, full_hd, three_lobes, ruk_resize_lanczos_8u_c1,
                   ruk_border_repl, nullptr);
}
BENCHMARK(resize_lanczos_8u);

void resize_super_8u(benchmark::State& state) {
  // The factors are not whole here, 4160 / 1920 = 2.17 across and 3120 / 1080 = 2.89 down, whereas
  // the next benchmark reduces by exactly 2.
  resizes<uint8_t>(state, ruk_interp_super, large, full_hd, ruk_resize_super_init_8u,
                   ruk_resize_super_8u_c1);
}
BENCHMARK(resize_super_8u);

void resize_super_8u_to_half(benchmark::State& state) {
  resizes<uint8_t>(state, ruk_interp_super, large, half_plane, ruk_resize_super_init_8u,
                   ruk_resize_super_8u_c1);
}
BENCHMARK(resize_super_8u_to_half);

}  // namespace

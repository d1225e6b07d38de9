// A caller of the resize functions, for their tests.
#pragma once

#include <tuple>

#include "kit_test.h"

// Runs one resize from sizes to pixels, with the method and the sample type chosen by the caller.
// resized() passes a whole image to resize_tile(), which moves to the tile's first source pixel,
// has make_spec() size and fill the spec, asks that spec for the size of the work buffer and ends
// in call_resize(). The order is fixed, as each step needs the result of the one before. A status
// other than rukStsNoErr is recorded by EXPECT and does not stop the call.
struct resize_method {
  ruk_interpolation interpolation;
  // Half the taps along an axis for linear, cubic and Lanczos; 0 where the taps are found in
  // another way.
  int lobes;
  // Read for the cubic method alone.
  float b = 0, c = 0;
};

constexpr resize_method nearest = {ruk_interp_nearest, 0};
constexpr resize_method linear = {ruk_interp_linear, 1};
constexpr resize_method catmull_rom = {ruk_interp_cubic_bc, 2, 0, 0.5f};
constexpr resize_method lanczos2 = {ruk_interp_lanczos, 2};
constexpr resize_method lanczos3 = {ruk_interp_lanczos, 3};
constexpr resize_method super = {ruk_interp_super, 0};

// So many bytes at an odd address and at the very end of their allocation.
class odd_buffer {
 public:
  // The 0xFF filling keeps a function from profiting from zeroed memory.
  explicit odd_buffer(int size) : bytes(1 + size, 0xFF) {}
  uint8_t* data() { return bytes.data() + 1; }

 private:
  std::vector<uint8_t> bytes;
};

// The function for samples of type T.
template <class T>
auto of_depth(auto for_8u, auto for_16u) {
  // Index 0 is for one byte and 1 for two; a sample of another size does not compile.
  return std::get<sizeof(T) - 1>(std::tuple(for_8u, for_16u));
}

template <class T>
ruk_status init_spec(resize_method method, ruk_size from, ruk_size to, uint8_t* spec,
                     uint8_t* buffer) {
  // Only cubic and Lanczos use the buffer.
  switch (method.interpolation) {
    case ruk_interp_nearest:
      return of_depth<T>(ruk_resize_nearest_init_8u, ruk_resize_nearest_init_16u)(from, to, spec);
    case ruk_interp_linear:
      return of_depth<T>(ruk_resize_linear_init_8u, ruk_resize_linear_init_16u)(from, to, spec);
    case ruk_interp_cubic_bc:
      return of_depth<T>(ruk_resize_cubic_init_8u, ruk_resize_cubic_init_16u)(
          from, to, method.b, method.c, spec, buffer);
    case ruk_interp_lanczos:
      return of_depth<T>(ruk_resize_lanczos_init_8u, ruk_resize_lanczos_init_16u)(
          from, to, method.lobes, spec, buffer);
    default:
      return of_depth<T>(ruk_resize_super_init_8u, ruk_resize_super_init_16u)(from, to, spec);
  }
}

template <class T>
odd_buffer make_spec(resize_method method, ruk_size from, ruk_size to) {
  int spec_size = 0, init_size = 0;
  const auto get_size = of_depth<T>(ruk_resize_get_size_8u, ruk_resize_get_size_16u);
  EXPECT_EQ(get_size(from, to, method.interpolation, 0, &spec_size, &init_size), rukStsNoErr);
  odd_buffer spec(spec_size);
  // The temporary buffer lives until init_spec returns, so the spec must stand without it.
  EXPECT_EQ(init_spec<T>(method, from, to, spec.data(), odd_buffer(init_size).data()), rukStsNoErr);
  return spec;
}

template <class T>
ruk_status call_resize(resize_method method, const T* src, int srcStep, T* dst, int dstStep,
                       ruk_rect tile, int border, const uint8_t* spec, uint8_t* buffer) {
  // The pack `border` hides the parameter of that name. It is empty for nearest and super, and
  // holds the border and a null pointer for the others.
  const auto call = [&](auto for_8u, auto for_16u, auto... border) {
    return of_depth<T>(for_8u, for_16u)(src, srcStep, dst, dstStep, {tile.x, tile.y},
                                        {tile.width, tile.height}, border..., spec, buffer);
  };
  switch (method.interpolation) {
    case ruk_interp_nearest:
      return call(ruk_resize_nearest_8u_c1, ruk_resize_nearest_16u_c1);
    case ruk_interp_linear:
      return call(ruk_resize_linear_8u_c1, ruk_resize_linear_16u_c1, border, nullptr);
    case ruk_interp_cubic_bc:
      return call(ruk_resize_cubic_8u_c1, ruk_resize_cubic_16u_c1, border, nullptr);
    case ruk_interp_lanczos:
      return call(ruk_resize_lanczos_8u_c1, ruk_resize_lanczos_16u_c1, border, nullptr);
    default:
      return call(ruk_resize_super_8u_c1, ruk_resize_super_16u_c1);
  }
}

// Makes one tile. `src` is the first pixel of the whole source, `dst` that of the tile.
template <class T>
void resize_tile(resize_method method, const T* src, int srcStep, ruk_size from, T* dst,
                 int dstStep, ruk_size to, ruk_rect tile, int border = ruk_border_repl) {
  const auto origin = [&](int64_t offset, int src_length, int dst_length) -> ptrdiff_t {
    // Whole-number division matches the first tap in taps_of: at 5 to 3, offset 2 starts at 10 / 3
    // = 3.
    if (method.interpolation == ruk_interp_super) return offset * src_length / dst_length;
    return offset * (double(src_length) / dst_length);
  };
  // The step counts bytes. Without the cast to int, a negative step would turn into a huge
  // unsigned number.
  src += origin(tile.y, from.height, to.height) * (srcStep / int(sizeof(T)));
  src += origin(tile.x, from.width, to.width);
  odd_buffer spec = make_spec<T>(method, from, to);
  int size = 0;
  // Reads the spec, so it must follow make_spec.
  EXPECT_EQ(ruk_resize_get_buffer_size(spec.data(), {tile.width, tile.height}, 1, &size),
            rukStsNoErr);
  EXPECT_EQ(call_resize(method, src, srcStep, dst, dstStep, tile, border, spec.data(),
                        odd_buffer(size).data()),
            rukStsNoErr);
}

// A whole image without gaps or margins.
template <class T>
std::vector<T> resized(resize_method method, const std::vector<T>& src, ruk_size from,
                       ruk_size to) {
  std::vector<T> dst(size_t(to.width) * to.height);
  resize_tile(method, src.data(), from.width * sizeof(T), from, dst.data(), to.width * sizeof(T),
              to, {0, 0, to.width, to.height});
  return dst;
}

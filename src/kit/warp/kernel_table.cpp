// The tables of the row kernels: for each slot, the warp of its form, channel by channel.
#include "kit/warp/kernel_table.h"

#include <tuple>
#include <utility>

#include "kit/warp/kernels.h"

namespace LEVEL {
namespace {

constexpr ruk_interpolation interpolations[] = {ruk_interp_nearest, ruk_interp_linear,
                                                ruk_interp_cubic, ruk_interp_catmull_rom};
constexpr layout layouts[] = {c1, c3, ac4, p3, c4, p4};

// Calls use<T, Rows>(interpolation, layout) for a slot of a table that has `Count` interpolations.
template <int Slot, int Count, class Use>
void with_form(Use use) {
  constexpr int type = Slot / Count / 6;
  constexpr ruk_interpolation interpolation = interpolations[Slot % Count];
  constexpr layout pixels = layouts[Slot / Count % 6];
  if constexpr (Slot < 3) {  // the kernels of the public warps
    use.template operator()<uint8_t, rows>(interpolation, pixels);
  } else {
    using T = std::tuple_element_t<type, std::tuple<uint8_t, float, uint16_t, double>>;
    use.template operator()<T, channel_rows>(interpolation, pixels);
  }
}

// The images as all kernels are given them.
struct warp_images {
  const void* src;
  int src_step;
  void* dst;
  int dst_step;
  span ys;
  const span* spans;
};

// A channel of an image that is given by the address of its pixels, or by those of its planes.
template <class T, template <class> class Rows, class Address>
Rows<T> find_channel(Address image, int step, channel of) {
  T* const first =
      of.is_plane() ? static_cast<T* const*>(image)[of.index] : static_cast<T*>(image) + of.index;
  if constexpr (is_public<T, Rows>) {
    return {first, step};
  } else {
    return {{first, of.pixels.stride}, step};
  }
}

// Not inlined into every slot.
template <class T, template <class> class Rows>
[[gnu::noinline]] void warp_channels(kernel<T, Rows> run, ruk_interpolation interpolation,
                                     layout pixels, const warp_images& images,
                                     const transform& to_source, ruk_point last, clip_rule clip) {
  for (int i = 0; i < pixels.channels; i++) {
    const channel of = {pixels, i};
    const auto from = find_channel<const T, Rows>(images.src, images.src_step, of);
    const auto to = find_channel<T, Rows>(images.dst, images.dst_step, of);
    run(interpolation, {from, last, clip}, {to, images.ys, images.spans}, to_source, of);
  }
}

template <int Slot>
void affine_slot(const void* src, void* dst, int srcStep, int dstStep, int yFirst, int yLast,
                 const ruk_warp_row_span* rowSpans, const double coeffs[2][3], int xMax, int yMax,
                 void*) {
  const warp_images images = {src, srcStep, dst, dstStep, {yFirst, yLast}, rowSpans};
  with_form<Slot, 4>([&]<class T, template <class> class Rows>(auto... form) {
    warp_channels<T, Rows>(affine_kernel, form..., images, transform_of(coeffs, 2), {xMax, yMax},
                           {});
  });
}

template <int Slot>
void plain_slot(const void* src, void* dst, int srcStep, int dstStep, int yFirst, int yLast,
                const ruk_warp_row_span* spans, const double coeffs[3][3], void*, int lastX,
                int lastY) {
  const warp_images images = {src, srcStep, dst, dstStep, {yFirst, yLast}, spans};
  with_form<Slot, 4>([&]<class T, template <class> class Rows>(auto... form) {
    warp_channels<T, Rows>(perspective_kernel, form..., images, transform_of(coeffs, 3),
                           {lastX, lastY}, {});
  });
}

template <int Slot>
void clipped_slot(const void* src, void* dst, int srcStep, int dstStep, int yFirst, int yLast,
                  const ruk_warp_row_span* spans, const double coeffs[3][3], void*, int roiX0,
                  int roiY0, int roiX1, int roiY1, int lastX, int lastY) {
  const warp_images images = {src, srcStep, dst, dstStep, {yFirst, yLast}, spans};
  const box roi = {double(roiX0), double(roiY0), double(roiX1), double(roiY1)};
  with_form<Slot, 3>([&]<class T, template <class> class Rows>(auto... form) {
    warp_channels<T, Rows>(perspective_kernel, form..., images, transform_of(coeffs, 3),
                           {lastX, lastY}, {true, roi});
  });
}

template <int... Affine, int... Plain, int... Clipped>
constexpr ruk_warp_kernels fill_slots(std::integer_sequence<int, Affine...>,
                                      std::integer_sequence<int, Plain...>,
                                      std::integer_sequence<int, Clipped...>) {
  return {{affine_slot<Affine>...}, {plain_slot<Plain>...}, {clipped_slot<Clipped>...}};
}

constexpr ruk_warp_kernels kernels =
    fill_slots(std::make_integer_sequence<int, 96>(), std::make_integer_sequence<int, 72>(),
               std::make_integer_sequence<int, 54>());

}  // namespace

const ruk_warp_kernels& ruk_warp_kernel_table() { return kernels; }

}  // namespace LEVEL

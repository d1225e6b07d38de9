// The bitwise kernels: the rules of the public functions, channel by channel.
#include "kit/core/rows.h"
#include "kit/stat/logical_rules.h"

namespace LEVEL {
namespace {

// Templates behind the bitwise kernels, which the header included at the end names in its entries.
// Those with constants all end in `constant_last`, the others only rearranging their arguments for
// it. Right shifts stop at 16, which already moves every bit out of a 16-bit pixel and stays
// within the width of the promoted integer.
constexpr auto shift_right = [](auto x, uint32_t count) { return x >> min(count, 16u); };

template <layout pixels, auto operation, class T, class Constant>
void constant_last(const T* src, int srcStep, T* dst, int dstStep, uint32_t width, uint32_t height,
                   Constant constant) {
  map_channels<pixels>(width, height, channel_rules<pixels, with<operation>>(constant),
                       rows(dst, dstStep), rows(src, srcStep));
}

template <layout pixels, auto operation, class T, class Constant>
void constant_first(Constant constant, const T* src, int srcStep, T* dst, int dstStep,
                    uint32_t width, uint32_t height) {
  constant_last<pixels, operation>(src, srcStep, dst, dstStep, width, height, constant);
}

template <layout pixels, auto operation, class T>
void uniform(const T* src, int srcStep, T* dst, int dstStep, uint32_t width, uint32_t height,
             const uint32_t* constant) {
  constant_last<pixels, operation>(src, srcStep, dst, dstStep, width, height,
                                   constant_at(constant));
}

// Without constants all channels share one rule, so a row is treated as width times stride
// elements. The cast comes first, or 2 to the power of 30 pixels of stride 4 would wrap to 0.
template <layout pixels, auto operation, class T>
void two_images(const T* src1, int src1Step, const T* src2, int src2Step, T* dst, int dstStep,
                uint32_t width, uint32_t height) {
  map_elements<pixels>(ptrdiff_t(width) * pixels.stride, height, operation, rows(dst, dstStep),
                       rows(src1, src1Step), rows(src2, src2Step));
}

}  // namespace
}  // namespace LEVEL

#include "kit/stat/logical_kernels.h"

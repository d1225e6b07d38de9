// The kernels that move pixels: the rules of the public functions, for pixels of several channels.
#include "kit/core/move_rules.h"

namespace LEVEL {
namespace {

template <int Channels>
void const_border(const uint8_t* src, int srcStep, int srcWidth, int srcHeight, uint8_t* dst,
                  int dstStep, int dstWidth, int dstHeight, int topBorderHeight,
                  int leftBorderWidth, const uint8_t* value) {
  using whole = pixel<uint8_t, Channels>;
  const rows from(reinterpret_cast<const whole*>(src), srcStep);
  const rows to(reinterpret_cast<whole*>(dst), dstStep);
  surround(from, {srcWidth, srcHeight}, to, {dstWidth, dstHeight}, topBorderHeight, leftBorderWidth,
           reinterpret_cast<const whole*>(value));
}

}  // namespace
}  // namespace LEVEL

#define KIT_DEFINE_KERNELS
#include "kit/core/move_kernels.h"

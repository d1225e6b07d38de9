// The look-up table kernels.
#include "kit/core/rounding.h"
#include "kit/core/rows.h"

namespace LEVEL {
namespace {

template <layout pixels, class T>
void look_up(const T* src, int srcStep, T* dst, int dstStep, uint32_t width, uint32_t height,
             const T* table) {
  constexpr int table_size = highest<T> - lowest<T> + 1;
  const auto of_channel = [=](int c) {
    // Shifted so that a signed pixel can index it directly. For int16_t, lowest<T> is -32768, so
    // the pointer lies 32768 entries into the table of channel c, and x = -32768 reads its first
    // entry.
    const T* const entry_of_zero = table + c * table_size - lowest<T>;
    return [=](T x) {
      if (sizeof(T) == 1 || pixels.stride > 1) keep_scalar();  // only 16-bit c1 gains from vectors
      return entry_of_zero[x];
    };
  };
  map_channels<pixels>(width, height, of_channel, rows(dst, dstStep), rows(src, srcStep));
}

template <layout pixels, class T>
void look_up_in_place(T* srcDst, int srcDstStep, uint32_t width, uint32_t height, const T* table) {
  look_up<pixels>(srcDst, srcDstStep, srcDst, srcDstStep, width, height, table);
}

void look_up_vector(const uint8_t* src, uint8_t* dst, int len, const uint8_t* table) {
  // With a height of 1 the vector is a single row: there is no next row to step to, and both steps
  // can be 0.
  look_up<c1>(src, 0, dst, 0, len, 1, table);
}

}  // namespace
}  // namespace LEVEL

#include "kit/stat/lut_kernels.h"

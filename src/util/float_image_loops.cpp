// Rows between bytes and floats.
#include "util/float_image_loops.h"

#include <cstddef>

#include "kit/core/level.h"

namespace LEVEL {
namespace {

// Divides bytes by 256 and multiplies floats by it, for single rows and for interleaved pairs.
// Dividing by a power of two is exact, so each byte survives the way there and back: 200 becomes
// 0.78125 and then 200 again.
float to_float(uint8_t byte) { return byte * (1.0f / 256); }

// What is not a number becomes 0.
uint8_t to_byte(float sample) { return uint8_t(int(min(max(0.0f, sample * 256), 255.0f))); }

}  // namespace

void row_to_floats(const uint8_t* __restrict bytes, float* __restrict floats, int count) {
  for (ptrdiff_t x = 0; x < count; x++) floats[x] = to_float(bytes[x]);
}

// A sample of 0.5 gives 128; 1.0 would give 256 and is held to 255.
void row_from_floats(uint8_t* __restrict bytes, const float* __restrict floats, int count) {
  for (ptrdiff_t x = 0; x < count; x++) bytes[x] = to_byte(floats[x]);
}

// `count` is in pairs, so twice as many bytes are read.
void pairs_to_floats(const uint8_t* __restrict pairs, float* __restrict u, float* __restrict v,
                     int count) {
  for (ptrdiff_t x = 0; x < count; x++) {
    u[x] = to_float(pairs[2 * x]);
    v[x] = to_float(pairs[2 * x + 1]);
  }
}

void pairs_from_floats(uint8_t* __restrict pairs, const float* __restrict u,
                       const float* __restrict v, int count) {
  for (ptrdiff_t x = 0; x < count; x++) {
    pairs[2 * x] = to_byte(u[x]);
    pairs[2 * x + 1] = to_byte(v[x]);
  }
}

}  // namespace LEVEL

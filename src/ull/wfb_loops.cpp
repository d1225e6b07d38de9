// Sums of weighted rows. A byte counts as its 256th part.
#include "ull/wfb_loops.h"

#include "ull/float_plane.h"

namespace LEVEL {
namespace {

// Calls step(sample, position) along the row. A step reads nothing that another has written.
template <class Step>
void each_sample(const wfb_sums& sums, Step step) {
  const ptrdiff_t positions = sums.positions;
  if (sums.channels == 1) {
#pragma GCC ivdep
    for (ptrdiff_t x = 0; x < positions; x++) step(x, x);
  } else {
#pragma GCC ivdep
    for (ptrdiff_t x = 0; x < positions; x++) {
      step(2 * x, x);
      step(2 * x + 1, x);
    }
  }
}

}  // namespace

void wfb_begin_row(const wfb_sums& sums, const uint8_t* base) {
  each_sample(sums, [=](ptrdiff_t x, ptrdiff_t) { sums.values[x] = base[x] / 256.0f; });
}

void wfb_add_row(const wfb_sums& sums, const uint8_t* samples, const float* weights) {
  each_sample(sums, [=](ptrdiff_t x, ptrdiff_t position) {
    const float sum = sums.values[x] + samples[x] / 256.0f * weights[position];
    sums.values[x] = qz_lx_float_quantize(16, sums.fraction_bits, sum);
  });
}

void wfb_finish_row(const wfb_sums& sums, const float* weight_sums, uint8_t* means) {
  each_sample(sums, [=](ptrdiff_t x, ptrdiff_t position) {
    means[x] = nearest_byte(sums.values[x] / weight_sums[position]);
  });
}

}  // namespace LEVEL

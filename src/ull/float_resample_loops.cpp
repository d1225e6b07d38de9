// The resampling down the columns, two taps at a time.
#include "ull/float_resample_loops.h"

#include <cstddef>

namespace LEVEL {
namespace {

// Combines two rows by their weights and either starts a row of sums with the result or adds to
// it, so a filter of any even length is a series of calls. For bytes the two weights are divided
// by 256, which spares dividing each sample.
template <class T>
void weigh(const T* a, const T* b, float of_a, float of_b, bool adds, float* __restrict sums,
           int count) {
  for (ptrdiff_t x = 0; x < count; x++) {
    const float pair = a[x] * of_a + b[x] * of_b;
    sums[x] = adds ? sums[x] + pair : pair;
  }
}

}  // namespace

void weigh_float_rows(const float* a, const float* b, const float* weights, bool adds, float* sums,
                      int count) {
  weigh(a, b, weights[0], weights[1], adds, sums, count);
}

void weigh_byte_rows(const uint8_t* a, const uint8_t* b, const float* weights, bool adds,
                     float* sums, int count) {
  weigh(a, b, weights[0] / 256, weights[1] / 256, adds, sums, count);
}

}  // namespace LEVEL

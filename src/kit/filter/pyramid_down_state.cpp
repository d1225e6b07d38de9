// The states that pyramids make their levels with.
#include <cmath>
#include <limits>

#include "kit/core/alloc.h"
#include "kit/filter/pyramid.h"
#include "kit/filter/pyramid_down.h"

namespace {

// A state with its arrays behind it, in one block. Those with the widest elements come first.
ruk_pyramid_down_state* allocate(int64_t width, int64_t kernel_size) {
  // Besides the taps, the 4-byte part holds kernel_size filtered rows, one row of columns and one
  // of fractions. A width of 100 with 5 taps gives 5 + 7 * 100 = 705 words. The 64-bit parameters
  // keep these products from overflowing an int.
  const int64_t words = kernel_size + (kernel_size + 2) * width;
  const int64_t halfwords = 3 * width;
  const int64_t bytes = width + kernel_size;
  auto* const state = static_cast<ruk_pyramid_down_state*>(
      ruk_aligned_malloc(sizeof(ruk_pyramid_down_state) + 4 * words + 2 * halfwords + bytes));
  if (!state) return nullptr;
  // Each tap gets four bytes, enough for a float; int16_t taps fill only the front half of this
  // space. Going from wide to narrow elements keeps every array aligned without padding.
  float* const taps = reinterpret_cast<float*>(state + 1);
  state->taps = taps;
  state->filtered_rows = reinterpret_cast<int32_t*>(taps + kernel_size);
  state->columns = state->filtered_rows + kernel_size * width;
  state->column_fractions = reinterpret_cast<float*>(state->columns + width);
  state->smoothed_row = reinterpret_cast<int16_t*>(state->column_fractions + width);
  state->reduced_rows = state->smoothed_row + width;
  state->source_row = reinterpret_cast<uint8_t*>(state->reduced_rows + 2 * width);
  return state;
}

// Stores scaled(tap, sum) for the taps of the left half and the centre, and mirrors them. What is
// no larger than `zero` counts as 0.
template <class Tap, class Sum, class Scaled>
ruk_status store_taps(const void* kernel, int size, void* stored, Sum zero, Scaled scaled) {
  const Tap* const given = static_cast<const Tap*>(kernel);
  Tap* const taps = static_cast<Tap*>(stored);
  const int centre = size / 2;
  const int last = size - 1;
  Sum half = 0;
  ruk_status status = rukStsNoErr;
  for (int i = 0; i < centre; i++) {
    half += given[i];
    // A mismatch is only noted. The loop goes on, because `half` must be complete for the scaling
    // below.
    if (std::abs(Sum(given[i]) - Sum(given[last - i])) > zero) status = rukStsSymKernelExpected;
  }
  // The right half is not read for the sum: 1 4 6 4 1 gives half = 5 and sum = 6 + 2 * 5 = 16.
  const Sum sum = given[centre] + 2 * half;
  for (int i = 0; i <= centre; i++) {
    // At the centre both indices are the same. A sum that counts as 0 would be no divisor, so the
    // taps are then stored as given.
    taps[i] = taps[last - i] = std::abs(sum) > zero ? scaled(given[i], sum) : given[i];
  }
  return status;
}

// Integer taps are cut to 14 bits first and then to those that their sum has.
ruk_status store_integer_taps(const void* kernel, int size, void* stored, int sum_bits) {
  constexpr int bits = 14;
  const auto scaled = [=](int64_t tap, int64_t sum) {
    // With 13 bits, a tap of 6 in a sum of 16 becomes 6144, then 3072. Both steps drop remainders,
    // so three equal taps become 2730 each and sum to 8190, not 8192.
    return int16_t((tap << bits) / sum >> (bits - sum_bits));
  };
  return store_taps<int16_t, int64_t>(kernel, size, stored, 0, scaled);
}

ruk_status store_float_taps(const void* kernel, int size, void* stored) {
  const auto scaled = [](float tap, float sum) { return tap / sum; };
  return store_taps<float>(kernel, size, stored, std::numeric_limits<float>::min(), scaled);
}

}  // namespace

ruk_status ruk_pyramid_layer_down_init_8u_c1(ruk_pyramid_down_state** state, ruk_size srcRoi,
                                             float rate, const int16_t* kernel, int kernelSize,
                                             int mode) {
  return ruk_pyramid_layer_down_init(state, srcRoi, rate, ruk_8u, 1, kernel, kernelSize, mode);
}

ruk_status ruk_pyramid_layer_down_init(ruk_pyramid_down_state** state, ruk_size srcRoi, float rate,
                                       int dataType, int numChannels, const void* kernel,
                                       int kernelSize, int mode) {
  if (!state || !kernel) return rukStsNullPtrErr;
  ruk_size next;
  // Called for its checks of size and rate; `next` itself is not used.
  if (ruk_status status = ruk_pyramid_get_down_roi(srcRoi, &next, rate)) return status;
  if (mode != 2 || kernelSize < 3 || kernelSize % 2 == 0) return rukStsBadArgErr;
  if (numChannels != 1 && numChannels != 3) return rukStsNumChannelsErr;
  if (dataType != ruk_8u && dataType != ruk_16u && dataType != ruk_32f) return rukStsDataTypeErr;

  ruk_pyramid_down_state* const made = allocate(srcRoi.width, kernelSize);
  if (!made) return rukStsMemAllocErr;
  made->kernel_size = kernelSize;
  made->src_width = srcRoi.width;
  made->src_height = srcRoi.height;
  made->rate = rate;
  *state = made;
  // The caller already owns the state here, so it has to be freed even when the status is
  // rukStsSymKernelExpected.
  if (dataType == ruk_32f) return store_float_taps(kernel, kernelSize, made->taps);
  return store_integer_taps(kernel, kernelSize, made->taps, dataType == ruk_8u ? 13 : 12);
}

ruk_status ruk_pyramid_layer_down_free_8u_c1(ruk_pyramid_down_state* state) {
  if (!state) return rukStsNullPtrErr;
  // The arrays lie in the same block as the record, so this releases them too.
  ruk_vector_free(state);
  return rukStsNoErr;
}

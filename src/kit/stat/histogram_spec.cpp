// The record that holds the levels of a histogram: its size, its making and its reading.
#include <algorithm>
#include <cmath>
#include <optional>

#include "kit/stat/histogram.h"

namespace {

// Computes the size of a histogram spec, fills it and reads its levels back. The spec is one
// block: a header of 64 bytes, which the assertion pins down, and then the levels of each channel
// in turn. The caller asks for the size, allocates, and has the block filled; the tag is written
// last, and reading refuses a block without it. Levels are integers or floats according to the
// stored data type, and both take 4 bytes, so one size formula serves both.
static_assert(sizeof(ruk_histogram_spec) == 64);

// One counter for each value of a pixel; nothing for a type that has no histograms.
std::optional<int> counters_of(ruk_data_type type) {
  // Zero and nothing differ: floats are a valid type that needs no counters, while an unknown type
  // is an error.
  switch (type) {
    case ruk_8u:
      return 1 << 8;
    case ruk_16u:
    case ruk_16s:
      return 1 << 16;
    case ruk_32f:
      return 0;
    default:
      return std::nullopt;
  }
}

bool is_channel_count(int count) { return count == 1 || count == 3 || count == 4; }

// Levels may lie at any address, which `auto` would forget.
typedef int32_t integer_level __attribute__((aligned(1), may_alias));
// As wide as `integer_level`, so the same place can be seen as either type.
typedef float real_level __attribute__((aligned(1), may_alias));

// Towards zero and saturated; what is not a number is the lowest.
int32_t truncated(double level) {
  // The limits are applied before the cast, which is undefined for a value out of range. 2.7 gives
  // 2, -2.7 gives -2 and 3e9 gives 2147483647.
  return level > INT32_MIN ? int32_t(std::min<double>(level, INT32_MAX)) : INT32_MIN;
}

// Returns the distance of the levels before they are truncated.
double spread_integers(integer_level* levels, int count, double lower, double upper) {
  // A fused operation rounds once instead of twice. The last bit may differ, and truncation can
  // turn that into a whole level.
  const bool fused = ruk_dispatch_index == ruk_cpu_avx2;
  // Needs a count of at least 2, which the caller has checked. From 0 to 256 with 5 levels the
  // step is 64.
  const double step = (upper - lower) / (count - 1);
  levels[0] = truncated(lower);
  for (int k = 1; k < count - 1; k++) {
    levels[k] = truncated(fused ? std::fma(k, step, lower) : k * step + lower);
  }
  // The last level comes from the bound itself, so that rounding of the steps cannot move it.
  levels[count - 1] = truncated(upper);
  return step;
}

void spread_floats(real_level* levels, int count, float lower, float upper) {
  // The step is rounded to a float here, but the products below are taken in double. Changing
  // either precision can change the levels.
  const float step = (upper - lower) / float(count - 1);
  levels[0] = lower;
  for (int k = 1; k < count - 1; k++) levels[k] = k * double(step) + lower;
  levels[count - 1] = upper;
}

}  // namespace

ruk_status ruk_histogram_get_buffer_size(ruk_data_type dataType, ruk_size roi,
                                         const int32_t* nLevels, int numChannels, int /*uniform*/,
                                         int32_t* specSize, int32_t* bufferSize) {
  if (!nLevels || !specSize || !bufferSize) return rukStsNullPtrErr;
  if (roi.width <= 0 || roi.height <= 0) return rukStsSizeErr;
  if (!is_channel_count(numChannels)) return rukStsNumChannelsErr;
  size_t size = sizeof(ruk_histogram_spec);
  for (int c = 0; c < numChannels; c++) {
    if (nLevels[c] < 2) return rukStsHistoNofLevelsErr;
    // For 3 channels of 5 levels this ends at 64 + 3 * 20 = 124 bytes.
    size += nLevels[c] * sizeof(integer_level);
  }
  // Checked before the size is stored in 32 bits.
  if (size > INT32_MAX) return rukStsSizeErr;

  // An unknown type still gets both sizes, with an empty buffer, along with its error. Three
  // channels of 8u need 3 * 256 * 4 = 3072 bytes.
  const std::optional<int> counters = counters_of(dataType);
  *specSize = size;
  *bufferSize = numChannels * counters.value_or(0) * sizeof(uint32_t);
  return counters ? rukStsNoErr : rukStsDataTypeErr;
}

ruk_status ruk_histogram_uniform_init(ruk_data_type dataType, const float* lowerLevel,
                                      const float* upperLevel, const int32_t* nLevels,
                                      int numChannels, ruk_histogram_spec* spec) {
  if (!counters_of(dataType)) return rukStsDataTypeErr;
  if (!lowerLevel || !upperLevel || !nLevels || !spec) return rukStsNullPtrErr;
  if (!is_channel_count(numChannels)) return rukStsNumChannelsErr;
  // All channels are checked before anything is written, so an error leaves the spec as it was.
  for (int c = 0; c < numChannels; c++) {
    if (nLevels[c] < 2) return rukStsHistoNofLevelsErr;
    if (lowerLevel[c] >= upperLevel[c]) return rukStsRangeErr;
  }

  *spec = {};
  spec->dataType = dataType;
  spec->numChannels = numChannels;
  spec->uniform = 1;
  ruk_status status = rukStsNoErr;
  // The first level lies directly behind the header.
  integer_level* levels = reinterpret_cast<integer_level*>(spec + 1);
  for (int c = 0; c < numChannels; c++) {
    spec->nLevels[c] = nLevels[c];
    spec->levels[c] = levels;
    if (dataType == ruk_32f) {
      spread_floats(reinterpret_cast<real_level*>(levels), nLevels[c], lowerLevel[c],
                    upperLevel[c]);
    } else if (spread_integers(levels, nLevels[c], lowerLevel[c], upperLevel[c]) < 1) {
      // Only noted, so that the other channels are still filled. From 0 to 100 with 201 levels the
      // step is 0.5, neighbouring levels coincide, and some bins stay empty.
      status = rukStsSizeWrn;
    }
    levels += nLevels[c];
  }
  // Last, when all that it vouches for is in place.
  spec->tag = ruk_histogram_tag;
  return status;
}

ruk_status ruk_histogram_get_levels(const ruk_histogram_spec* spec, float* const levels[]) {
  if (!spec || !levels) return rukStsNullPtrErr;
  if (spec->tag != ruk_histogram_tag) return rukStsBadArgErr;
  for (int c = 0; c < spec->numChannels; c++) {
    const integer_level* const integers = static_cast<integer_level*>(spec->levels[c]);
    const real_level* const reals = static_cast<real_level*>(spec->levels[c]);
    real_level* const to = levels[c];
    for (int k = 0; k < spec->nLevels[c]; k++) {
      // Integers beyond 2 to the power of 24 may be rounded, as a float cannot hold them all.
      to[k] = spec->dataType == ruk_32f ? reals[k] : integers[k];
    }
  }
  return rukStsNoErr;
}

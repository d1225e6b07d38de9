// Histograms. Ask for the sizes, allocate a spec and a work buffer, fill the spec, and count with
// it as often as wanted. Bin i counts the pixels from level i up to, not including, level i + 1: to
// count white, the last level must be 256, or 65536 for 16u.
#pragma once

#include "kit/core/entry.h"
#include "kit/core/types.h"

constexpr int ruk_histogram_channels = 4;
constexpr uint32_t ruk_histogram_tag = 'h' | 'i' << 8 | 's' << 16 | 't' << 24;

// The levels follow this header, channel by channel. It may lie at any address, but points into
// itself and so cannot be moved.
struct __attribute__((packed)) ruk_histogram_spec {
  ruk_data_type dataType;
  int32_t numChannels;
  int32_t uniform;
  uint32_t tag;  // ruk_histogram_tag once it is complete; without it rukStsBadArgErr
  int32_t nLevels[ruk_histogram_channels];
  void* levels[ruk_histogram_channels];  // floats for ruk_32f, else 32-bit integers
};

// For 8u, 16u, 16s and 32f pixels of 1, 3 or 4 channels, with `nLevels` of 2 or more for each. The
// sizes depend neither on `roi` nor on `uniform`.
ruk_status ruk_histogram_get_buffer_size(ruk_data_type dataType, ruk_size roi,
                                         const int32_t* nLevels, int numChannels, int uniform,
                                         int32_t* specSize, int32_t* bufferSize);

// Spaces each channel's levels evenly. Those of integer pixels are rounded towards zero; where they
// are less than 1 apart the answer is rukStsSizeWrn, and the spec is usable all the same.
ruk_status ruk_histogram_uniform_init(ruk_data_type dataType, const float* lowerLevel,
                                      const float* upperLevel, const int32_t* nLevels,
                                      int numChannels, ruk_histogram_spec* spec);

// Stores the levels of channel c at levels[c].
ruk_status ruk_histogram_get_levels(const ruk_histogram_spec* spec, float* const levels[]);

// Store one count for each bin of the spec's first channel. Calls may share a spec, not a buffer.
// Both must be made for the type of the pixels, which is not checked.
KIT_FUNCTION(ruk_status, ruk_histogram_8u_c1, const uint8_t* src, int srcStep, ruk_size roi,
             uint32_t* hist, const ruk_histogram_spec* spec, uint8_t* buffer);
KIT_FUNCTION(ruk_status, ruk_histogram_16u_c1, const uint16_t* src, int srcStep, ruk_size roi,
             uint32_t* hist, const ruk_histogram_spec* spec, uint8_t* buffer);
